#pragma once
// Decides whether the sender of a method call may do something privileged: because the caller names the user,
// because the sender has the right anyway, or because the polkit authority allows it.
//
//     const int r = bus_verify_polkit_async(m, CAP_SYS_ADMIN, "org.example.open", nullptr, false,
//     UID_INVALID,
//                                           &manager->polkit_registry, error);
//     if (r <= 0)
//         return r < 0 ? r : 1; // 0: the handler is called again with the same message once polkit has
//         answered
#include "basic/collections/hash-containers.h"
#include "libcorvane/cv-bus/cv-bus.h"

#include <sys/types.h>

CV_API_BEGIN
// 1: allowed, 0: asked, negative: refused or failed. The capability is negative where only the user counts;
// details are names and values in turns.
int bus_verify_polkit_async(cv_bus_message *call, int capability, const char *action,
                            const char *const *details, bool interactive, uid_t good_user, Hashmap **registry,
                            cv_bus_error *ret_error);
// Forgets all calls that wait for an answer.
Hashmap *bus_verify_polkit_async_registry_free(Hashmap *registry);

// The same for programs that may block. 0: a person could allow it, which is asked only with ret_challenge.
int bus_test_polkit(cv_bus_message *call, int capability, const char *action, const char *const *details,
                    uid_t good_user, bool *ret_challenge, cv_bus_error *ret_error);
CV_API_END
