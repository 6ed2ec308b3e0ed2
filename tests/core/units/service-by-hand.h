/*
 * Sets up a service in memory, marked as loaded and with its execution and cgroup contexts
 * initialised, and releases those contexts again at the end.
 */
#pragma once
// A service that nobody loaded: its fields are its settings.
#include "core/manager/manager.h"
#include "core/unit-types/service.h"

struct ServiceByHand : Service {
    ServiceByHand(Manager *m, const char *id) : Service{} {
        meta.manager = m;
        meta.type = UNIT_SERVICE;
        meta.load_state = UNIT_LOADED;
        // The name is only borrowed, so it must outlive the service.
        meta.id = const_cast<char *>(id);
        meta.ref_uid = UINT32_MAX;
        meta.ref_gid = UINT32_MAX;
        exec_context_init(&exec_context);
        cgroup_context_init(&cgroup_context);
    }
    ServiceByHand(const ServiceByHand &) = delete;
    ~ServiceByHand() {
        free(status_text);
        exec_context_done(&exec_context);
        cgroup_context_done(&cgroup_context);
    }
};
