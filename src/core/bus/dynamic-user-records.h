#pragma once
// Dynamic users as the user database sees them. The manager's Varlink server offers these methods; their user
// data is the manager.
#include "shared/varlink/varlink-link.h"

#define DYNAMIC_USER_SERVICE "io.corvane.DynamicUser"

int varlink_method_get_user_record(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                                   void *manager);
int varlink_method_get_group_record(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                                    void *manager);
int varlink_method_get_memberships(Varlink *link, JsonVariant *parameters, VarlinkMethodFlags flags,
                                   void *manager);
