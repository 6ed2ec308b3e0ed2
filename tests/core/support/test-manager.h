#pragma once
// A manager with nothing but its data, whose unit files lie in a folder of the test's own:
//     struct Things : TestManager {};
//     TEST_F(Things, Start) {
//         Unit *u = load("a.target", "[Unit]\nDescription=A\n");
//         ASSERT_GE(manager_add_job(m, JOB_START, u, JOB_REPLACE, nullptr, nullptr, nullptr), 0);
//         turn();
// An isolated part of a test, which is a process of its own, needs its own: ManagerInFolder in; in.load(…)
#include "core/manager/manager-jobs.h"
#include "libcorvane/cv-bus/bus-error.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

struct ManagerInFolder {
    ScratchFolder folder;
    Manager *m = nullptr;

    explicit ManagerInFolder(RuntimeScope scope = RUNTIME_SCOPE_SYSTEM) {
        log_set_max_level(LOG_ERR);
        sigset_t child_signal; // as in a real one, which waits for it
        sigemptyset(&child_signal);
        sigaddset(&child_signal, SIGCHLD);
        sigprocmask(SIG_BLOCK, &child_signal, nullptr);
        setenv("XDG_RUNTIME_DIR", folder.folder("run").c_str(), 1);
        setenv("CORVANE_UNIT_PATH", folder.folder("units").c_str(), 1);
        if (manager_new(scope, TEST_RUN_MINIMAL | TEST_RUN_NO_EXECUTOR, &m) < 0 ||
            lookup_paths_init(&m->lookup_paths, scope, LOOKUP_PATHS_EXCLUDE_GENERATED, nullptr) < 0)
            abort();
        // Units that are made or changed at run time stay in the folder, too.
        place(m->lookup_paths.transient, "transient");
        place(m->lookup_paths.runtime_control, "run.control");
        place(m->lookup_paths.persistent_control, "etc.control");
        if (getpid() != 1)
            keep_off_groups();
        m->no_console_output = true;
        m->objective = MANAGER_OK;
    }
    ~ManagerInFolder() { manager_free(m); }
    ManagerInFolder(const ManagerInFolder &) = delete;

    // A unit as its file makes it; without a text the file is there already, or there is none.
    Unit *load(const std::string &name, const std::string &text = {}) {
        if (!text.empty())
            folder.file("units/" + name, text);
        BusError error;
        Unit *u = nullptr;
        const int r = manager_load_unit(m, name.c_str(), nullptr, &error, &u);
        EXPECT_GE(r, 0) << name << ": " << BusErrorText(&error, r).text;
        return u;
    }
    void add_file(const std::string &name, const std::string &text) { folder.file("units/" + name, text); }

    // Whatever is queued happens: jobs run, and events are heard.
    void turn() {
        while (cv_event_run(m->event, 0) > 0)
            ;
    }

private:
    // Units that start would make control groups on this machine. No group can have a name as long as this;
    // in run_in_own_groups(), where the process is the first, they get theirs.
    void keep_off_groups() {
        free(m->cgroup_root);
        m->cgroup_root = strdup(("/" + std::string(300, 'x')).c_str());
    }

    void place(char *&path, const char *name) {
        free(path);
        path = strdup(folder.folder(name).c_str());
    }
};

struct TestManager : testing::Test, ManagerInFolder {
    explicit TestManager(RuntimeScope scope = RUNTIME_SCOPE_SYSTEM) : ManagerInFolder(scope) {}
};
