/*
 * Writes a configuration into a fresh folder, starts dbus-daemon with it and waits until the
 * daemon prints its address. If nothing comes, the daemon is stopped and address_ stays empty. The
 * destructor ends the broker before it removes the folder with the socket.
 */
#include "tests/support/private-bus.h"
#include "basic/io/descriptor.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

PrivateBus::PrivateBus(const std::string &policy) {
    char folder[] = "/tmp/private-bus-XXXXXX";
    if (!mkdtemp(folder)) {
        ADD_FAILURE() << "no folder for the broker";
        return;
    }
    folder_ = folder;
    std::ofstream(folder_ + "/configuration")
        << "<busconfig><type>session</type><listen>unix:path=" << folder_
        << "/socket</listen><auth>EXTERNAL</auth>"
        << "<policy context='default'>" << policy << "</policy></busconfig>";

    OwnedFdPair ready;
    if (pipe2(ready.fds, O_CLOEXEC) < 0)
        return;
    const std::string configuration = "--config-file=" + folder_ + "/configuration";
    const char *arguments[] = {"dbus-daemon", "--nofork", "--print-address=3", configuration.c_str(),
                               nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // The copy at 3 has no close-on-exec flag, so it stays open in the broker, where
    // --print-address writes to it.
    posix_spawn_file_actions_adddup2(&actions, ready[1], 3);
    if (posix_spawnp(&pid_, arguments[0], &actions, nullptr, const_cast<char **>(arguments), environ) != 0)
        pid_ = 0;
    posix_spawn_file_actions_destroy(&actions);
    // Without this the read below would never see the end of the pipe if the broker exits without
    // a word.
    ready.close(1);

    char line[512];
    const ssize_t n = pid_ > 0 ? read(ready[0], line, sizeof line) : 0;
    if (n <= 0)
        stop();
    else
        address_ = "unix:path=" + folder_ + "/socket";
}

void PrivateBus::stop() {
    if (pid_ <= 0)
        return;
    (void) kill(pid_, SIGKILL);
    (void) waitpid(pid_, nullptr, 0);
    // The destructor calls this again after a test did; with 0 it can't kill a later process that
    // got the same number.
    pid_ = 0;
}

PrivateBus::~PrivateBus() {
    stop();
    std::error_code ignored;
    if (!folder_.empty())
        std::filesystem::remove_all(folder_, ignored);
}
