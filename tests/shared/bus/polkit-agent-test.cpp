/*
 * Puts a script in place of pkttyagent and checks when an agent is started, that a second request
 * doesn't start another, and that closing ends it. The root check has to come first, since the
 * switch to an ordinary user can't be undone.
 */
#include "shared/bus/polkit-agent.h"

#include "tests/support/isolated-case.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

TEST(PolkitAgent, AsksForPeopleAtATerminal) {
    const ScratchFolder folder;
    // The agent runs as user 65534 and must be able to create its file here.
    ASSERT_EQ(chmod(folder.path().c_str(), 0777), 0);
    run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/usr/bin"}}, [&] {
        // Says how it was started, then that it is ready, and stays.
        std::ofstream("/usr/bin/pkttyagent")
            << "#!/bin/bash\n[ \"$1 $3\" = '--notify-fd --fallback' ] || exit 1\n"
            << "echo $$ >> " << folder.path("agents") << "\neval \"exec $2>&-\"\n"
            << "exec sleep 60\n";
        ASSERT_EQ(chmod("/usr/bin/pkttyagent", 0755), 0);
        const PseudoTerminal terminal;
        ASSERT_EQ(dup2(terminal.terminal(), STDIN_FILENO), STDIN_FILENO);
        EXPECT_EQ(polkit_agent_open(), 0);
        EXPECT_FALSE(folder.has("agents")) << "root needs no password";

        ASSERT_EQ(setresuid(65534, 65534, 65534), 0);
        EXPECT_EQ(polkit_agent_open_if_enabled(BUS_TRANSPORT_REMOTE, true), 0);
        EXPECT_EQ(polkit_agent_open_if_enabled(BUS_TRANSPORT_LOCAL, false), 0);
        EXPECT_FALSE(folder.has("agents"));
        EXPECT_EQ(polkit_agent_open_if_enabled(BUS_TRANSPORT_LOCAL, true), 0);
        EXPECT_EQ(polkit_agent_open(), 0);
        const std::string agents = text_of_file(folder.path("agents"));
        // The script's exec keeps its process id, so the number it wrote is that of the running
        // agent.
        const pid_t agent = atoi(agents.c_str());
        ASSERT_EQ(agents, std::to_string(agent) + "\n") << "one is enough";
        EXPECT_EQ(kill(agent, 0), 0);
        polkit_agent_close();
        // An ended child that nobody has waited for would still accept signal 0, so closing must
        // also have reaped it.
        EXPECT_EQ(kill(agent, 0), -1);
        polkit_agent_close();
    });
}

} // namespace
