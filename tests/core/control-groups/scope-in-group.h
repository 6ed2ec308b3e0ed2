#pragma once
// What the tests of kernel programs restrict: a scope that is nothing but its settings and its control group
// "/a", and a network of its own.
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/cgroup-settings.h"
#include "core/manager/manager.h"
#include "core/unit-types/scope.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

struct ScopeInGroup : Scope {
    Manager manager = {};

    ScopeInGroup() : Scope{} {
        manager.runtime_scope = RUNTIME_SCOPE_SYSTEM;
        meta.manager = &manager;
        meta.type = UNIT_SCOPE;
        meta.id = const_cast<char *>("a-name-longer-than-maps-take.scope");
        meta.cgroup_path = const_cast<char *>("/a");
        meta.cgroup_realized = true;
        cgroup_context_init(&cgroup_context);
    }
    ~ScopeInGroup() {
        unit_release_bpf(&meta);
        cgroup_context_done(&cgroup_context);
    }
};

inline void enter_network_of_its_own() {
    ASSERT_EQ(unshare(CLONE_NEWNET), 0);
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request = {};
    strcpy(request.ifr_name, "lo");
    request.ifr_flags = IFF_UP;
    ASSERT_EQ(ioctl(fd, SIOCSIFFLAGS, &request), 0);
    close(fd);
}
