/*
 * Describes a generic netlink family and the calls around it. The cv_ functions take family names
 * from callers, while the genl_ ones work on GenlFamily records, which the connection caches and
 * owns once they are resolved. A record handed out as const is borrowed and ends with
 * genl_clear_family().
 */
#pragma once
// Generic netlink: kernel families that are addressed by name, and the numbers that the kernel gives them.
#include "fundamental/api.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/netlink-message.h"

struct Hashmap;

struct GenlFamily {
    cv_netlink *owner; // whose caches hold it
    // May be null, as it is for the controller's fixed record; the set is then looked up by the
    // family's name.
    const NetlinkPolicySet *policy_set;
    uint16_t id; // 0: the kernel doesn't have it
    char *name;
    // Read as 32 bits from the controller, but cut to 8 in the header of a message.
    uint32_t version;
    uint32_t header_size;      // after the generic header
    Hashmap *multicast_groups; // numbers by name
};

CV_API_BEGIN
int cv_genl_socket_open(cv_netlink **ret);
int cv_genl_message_new(cv_netlink *nl, const char *family_name, uint8_t command, cv_netlink_message **ret);
int cv_genl_message_get_family_name(cv_netlink *nl, cv_netlink_message *m, const char **ret);
int cv_genl_message_get_command(cv_netlink *nl, cv_netlink_message *m, uint8_t *ret);
int cv_genl_add_match(cv_netlink *nl, cv_netlink_slot **ret_slot, const char *family_name,
                      const char *group_name, uint8_t command, cv_netlink_message_handler callback,
                      cv_netlink_destroy destroy_callback, void *userdata, const char *description);

int genl_get_policy_set_and_header_size(cv_netlink *nl, uint16_t id, const NetlinkPolicySet **ret_set,
                                        size_t *ret_header_size);
int genl_family_get_by_id(cv_netlink *nl, uint16_t id, const GenlFamily **ret);
int genl_family_get_by_name(cv_netlink *nl, const char *name, const GenlFamily **ret);
int genl_family_get_by_name_internal(cv_netlink *nl, const GenlFamily *controller, const char *name,
                                     const GenlFamily **ret);
int genl_family_new(cv_netlink *nl, const char *name, const NetlinkPolicySet *set, cv_netlink_message *reply,
                    const GenlFamily **ret);
// Also takes the family out of its owner's maps; returns null.
GenlFamily *genl_family_free(GenlFamily *family);
void genl_clear_family(cv_netlink *nl);
int genl_message_new(cv_netlink *nl, const GenlFamily *family, uint8_t command, cv_netlink_message **ret);
CV_API_END
