/*
 * Resolves generic netlink families by name, and builds and reads messages for them. A name is
 * looked up in the connection's cache first; on a miss the controller is asked, and its reply
 * becomes a GenlFamily that sits in two maps of the connection, by name and by number. A family
 * that the kernel lacks is kept by name alone with the number 0, so the refusal is cached too.
 * Received messages go from the number in their header to the family, which works only for the
 * controller and for families resolved earlier on the same connection.
 */
#include "libcorvane/cv-netlink/generic-netlink.h"

#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-netlink/netlink-object.h"
#include "libcorvane/cv-netlink/netlink-policy.h"

#include <string.h>

#include <linux/genetlink.h>

#define CONTROLLER_NAME "nlctrl"

// The family that knows the others has a fixed number.
static char controller_name[] = CONTROLLER_NAME;
// Starts the lookup off: a question about a name needs a family to send it to, and this record
// stands for the controller until its real entry is cached. It has no owner and isn't on the heap,
// so it must not reach genl_family_free().
static constinit const GenlFamily controller_family = {
    .owner = nullptr,
    .policy_set = nullptr,
    .id = GENL_ID_CTRL,
    .name = controller_name,
    .version = 1,
    .header_size = 0,
    .multicast_groups = nullptr,
};

// Two statements, the second without its semicolon: not for the body of an if without braces.
#define check_generic(nl)                                                                                    \
    check_return(nl, -EINVAL);                                                                               \
    check_return((nl)->protocol == NETLINK_GENERIC, -EINVAL)

int cv_genl_socket_open(cv_netlink **ret) { return netlink_open_family(ret, NETLINK_GENERIC); }

// Leaves the owner's maps before the name is freed, since the name map uses that very string as
// its key. A family that was never remembered has no owner and skips this step.
GenlFamily *genl_family_free(GenlFamily *family) {
    if (!family)
        return nullptr;
    if (family->owner) {
        hashmap_remove_value(family->owner->genl_by_name, family->name, family);
        hashmap_remove_value(family->owner->genl_by_id, number_pointer(family->id), family);
    }
    hashmap_free(family->multicast_groups);
    free(family->name);
    free(family);
    return nullptr;
}
using OwnedFamily = Owned<GenlFamily, genl_family_free>;

// Each round frees one family, which takes itself out of both maps, so the loop ends. Walking the
// names is enough because a family stays in the number map only if it is in the name map as well.
// The maps themselves go last, as genl_family_free() still needs them.
void genl_clear_family(cv_netlink *nl) {
    check(nl);
    while (auto *family = hashmap_first<GenlFamily>(nl->genl_by_name))
        genl_family_free(family);
    nl->genl_by_name = hashmap_free(nl->genl_by_name);
    nl->genl_by_id = hashmap_free(nl->genl_by_id);
}

static int new_family(const char *name, const NetlinkPolicySet *set, GenlFamily **ret) {
    OwnedFamily family(TRY_NEW(allocate_zeroed<GenlFamily>()));
    family->name = TRY_NEW(strdup(name));
    family->policy_set = set;
    *ret = family.release();
    return 0;
}

// The owner is set only once the map holds the family. If the put fails, the family is freed as an
// ownerless one and the maps aren't touched.
static int remember_by_name(cv_netlink *nl, OwnedFamily family, const GenlFamily **ret) {
    TRY(hashmap_ensure_put(&nl->genl_by_name, &string_hash_ops, family->name, family.get()));
    family->owner = nl;
    *ret = family.release();
    return 0;
}

static int read_multicast_group(cv_netlink_message *m, GenlFamily *family) {
    uint32_t id;
    const char *name;
    TRY(cv_netlink_message_read_u32(m, CTRL_ATTR_MCAST_GRP_ID, &id));
    TRY(cv_netlink_message_read_string(m, CTRL_ATTR_MCAST_GRP_NAME, &name));
    // 0 can't be stored as a number: cv_genl_add_match() reads it as "no such group".
    if (id == 0) {
        log_debug("cv-netlink: received multicast group '%s' for generic netlink family '%s' with id == 0, "
                  "ignoring",
                  name, family->name);
        return 0;
    }
    OwnedString copy(TRY_NEW(strdup(name)));
    // The map takes over the copied name only when it made a new entry; otherwise the copy is
    // freed here.
    if (TRY(hashmap_ensure_put(&family->multicast_groups, &string_hash_ops_free, copy.get(),
                               number_pointer(id))) > 0)
        (void) copy.release();
    return 0;
}

static int read_multicast_groups(cv_netlink_message *m, GenlFamily *family) {
    int r = cv_netlink_message_enter_container(m, CTRL_ATTR_MCAST_GROUPS);
    // Groups are optional; a family without them keeps a null map.
    if (r == -ENODATA)
        return 0;
    if (r < 0)
        return r;
    // The entries are numbered from 1 and the first missing number ends the list. The counter is
    // wider than 16 bits, so it can pass UINT16_MAX and stop.
    for (unsigned i = 1; i <= UINT16_MAX; i++) {
        r = cv_netlink_message_enter_array(m, static_cast<uint16_t>(i));
        if (r == -ENODATA)
            break;
        if (r < 0)
            return r;
        TRY(read_multicast_group(m, family));
        TRY(cv_netlink_message_exit_container(m));
    }
    return cv_netlink_message_exit_container(m);
}

// Turns the controller's reply into a cached family. What comes back through ret belongs to the
// connection and must not be freed by the caller.
int genl_family_new(cv_netlink *nl, const char *name, const NetlinkPolicySet *set, cv_netlink_message *reply,
                    const GenlFamily **ret) {
    check(nl && nl->protocol == NETLINK_GENERIC && name && set && reply && ret);
    const char *sender, *received_name;
    uint8_t command;
    // Resolves the message type through genl_family_get_by_id(), which knows the controller even
    // while its own entry is being made here.
    TRY(cv_genl_message_get_family_name(nl, reply, &sender));
    TRY(cv_genl_message_get_command(nl, reply, &command));
    if (!streq(sender, CONTROLLER_NAME) || command != CTRL_CMD_NEWFAMILY)
        return -EINVAL;

    OwnedFamily family;
    TRY(new_family(name, set, Out(family)));
    TRY(cv_netlink_message_read_u16(reply, CTRL_ATTR_FAMILY_ID, &family->id));
    TRY(cv_netlink_message_read_string(reply, CTRL_ATTR_FAMILY_NAME, &received_name));
    if (!streq(received_name, name))
        return -EINVAL;
    TRY(cv_netlink_message_read_u32(reply, CTRL_ATTR_VERSION, &family->version));
    TRY(cv_netlink_message_read_u32(reply, CTRL_ATTR_HDRSIZE, &family->header_size));
    TRY(read_multicast_groups(reply, family.get()));

    // Kept apart from the family, because the call below gives the family away and the number is
    // still needed to undo this entry.
    void *id = number_pointer(family->id);
    TRY(hashmap_ensure_put(&nl->genl_by_id, &trivial_hash_ops, id, family.get()));
    const int r = remember_by_name(nl, static_cast<OwnedFamily &&>(family), ret);
    if (r < 0)
        hashmap_remove(nl->genl_by_id, id);
    return r;
}

int genl_family_get_by_name_internal(cv_netlink *nl, const GenlFamily *controller, const char *name,
                                     const GenlFamily **ret) {
    check(nl && controller && name && ret);
    const NetlinkPolicySet *set = genl_get_policy_set_by_name(name);
    if (!set)
        return -EOPNOTSUPP;
    OwnedNetlinkMessage question, reply;
    TRY(genl_message_new(nl, controller, CTRL_CMD_GETFAMILY, Out(question)));
    TRY(cv_netlink_message_append_string(question.get(), CTRL_ATTR_FAMILY_NAME, name));
    const int r = cv_netlink_call(nl, question.get(), 0, Out(reply));
    if (r == -ENOENT) { // remembered, so that nobody asks again
        OwnedFamily unavailable;
        const GenlFamily *remembered;
        if (new_family(name, set, Out(unavailable)) >= 0)
            (void) remember_by_name(nl, static_cast<OwnedFamily &&>(unavailable), &remembered);
    }
    // Other failures of the call end up here as well, with the same error, but they aren't
    // remembered: the next lookup asks again.
    if (!reply)
        return -EOPNOTSUPP;
    return genl_family_new(nl, name, set, reply.get(), ret);
}

// The first lookup of, say, "nl80211" calls itself once for the controller, which is asked about
// itself by way of the fixed record. That inner call has the controller's name and goes no deeper.
int genl_family_get_by_name(cv_netlink *nl, const char *name, const GenlFamily **ret) {
    check(nl && nl->protocol == NETLINK_GENERIC && name && ret);
    if (const auto *family = hashmap_get<GenlFamily>(nl->genl_by_name, name)) {
        if (family->id == 0)
            return -EOPNOTSUPP;
        *ret = family;
        return 0;
    }
    const GenlFamily *controller = &controller_family;
    if (!streq(name, CONTROLLER_NAME))
        TRY(genl_family_get_by_name(nl, CONTROLLER_NAME, &controller));
    return genl_family_get_by_name_internal(nl, controller, name, ret);
}

int genl_family_get_by_id(cv_netlink *nl, uint16_t id, const GenlFamily **ret) {
    check(nl && nl->protocol == NETLINK_GENERIC && ret);
    const GenlFamily *family = hashmap_get<GenlFamily>(nl->genl_by_id, number_pointer(id));
    // The controller must be known before anything is cached, or its first reply couldn't be read.
    if (!family && id == GENL_ID_CTRL)
        family = &controller_family;
    if (!family)
        return -ENOENT;
    *ret = family;
    return 0;
}

static const NetlinkPolicySet *family_attributes(const GenlFamily *family) {
    return family->policy_set ? family->policy_set : genl_get_policy_set_by_name(family->name);
}

int genl_get_policy_set_and_header_size(cv_netlink *nl, uint16_t id, const NetlinkPolicySet **ret_set,
                                        size_t *ret_header_size) {
    const GenlFamily *family;
    TRY(genl_family_get_by_id(nl, id, &family));
    const NetlinkPolicySet *set = family_attributes(family);
    if (!set)
        return -EOPNOTSUPP;
    if (ret_set)
        *ret_set = set;
    // Covers the generic header and the family's own: 4 + 0 bytes for a family without one.
    if (ret_header_size)
        *ret_header_size = sizeof(genlmsghdr) + family->header_size;
    return 0;
}

int genl_message_new(cv_netlink *nl, const GenlFamily *family, uint8_t command, cv_netlink_message **ret) {
    check(nl && nl->protocol == NETLINK_GENERIC && family && ret);
    const NetlinkPolicySet *set = family_attributes(family);
    if (!set)
        return -EOPNOTSUPP;
    // Room for the family's own header is reserved behind the generic one, but only the generic
    // one is filled in below.
    TRY(message_new_full(nl, family->id, set, sizeof(genlmsghdr) + family->header_size, ret));
    *static_cast<genlmsghdr *>(NLMSG_DATA((*ret)->header)) = {command, static_cast<uint8_t>(family->version),
                                                              0};
    return 0;
}

int cv_genl_message_new(cv_netlink *nl, const char *family_name, uint8_t command, cv_netlink_message **ret) {
    check_generic(nl);
    check_return(family_name, -EINVAL);
    check_return(ret, -EINVAL);
    const GenlFamily *family;
    TRY(genl_family_get_by_name(nl, family_name, &family));
    return genl_message_new(nl, family, command, ret);
}

// The name is lent from the family and lasts as long as its cache entry.
int cv_genl_message_get_family_name(cv_netlink *nl, cv_netlink_message *m, const char **ret) {
    check_generic(nl);
    check_return(m, -EINVAL);
    check_return(ret, -EINVAL);
    const GenlFamily *family;
    TRY(genl_family_get_by_id(nl, m->header->nlmsg_type, &family));
    *ret = family->name;
    return 0;
}

int cv_genl_message_get_command(cv_netlink *nl, cv_netlink_message *m, uint8_t *ret) {
    check_generic(nl);
    check_return(m && m->protocol == NETLINK_GENERIC, -EINVAL);
    check_return(ret, -EINVAL);
    size_t header_size;
    TRY(genl_get_policy_set_and_header_size(nl, m->header->nlmsg_type, nullptr, &header_size));
    // Without a family header this asks for 16 + 4 = 20 bytes, so the command below lies inside
    // the message.
    if (m->header->nlmsg_len < NLMSG_LENGTH(header_size))
        return -EBADMSG;
    *ret = static_cast<const genlmsghdr *>(NLMSG_DATA(m->header))->cmd;
    return 0;
}

// Resolves the family, then the group's number in it, and matches on the family's number and the
// command. It may therefore send a question to the kernel and wait for the answer.
int cv_genl_add_match(cv_netlink *nl, cv_netlink_slot **ret_slot, const char *family_name,
                      const char *group_name, uint8_t command, cv_netlink_message_handler callback,
                      cv_netlink_destroy destroy_callback, void *userdata, const char *description) {
    check_generic(nl);
    check_return(family_name, -EINVAL);
    check_return(group_name, -EINVAL);
    check_return(callback, -EINVAL);
    // The connection can't be used in a forked child.
    check_return(!netlink_pid_changed(nl), -ECHILD);
    const GenlFamily *family;
    TRY(genl_family_get_by_name(nl, family_name, &family));
    const auto group = pointer_number<uint32_t>(hashmap_get(family->multicast_groups, group_name));
    if (group == 0)
        return -ENOENT;
    return netlink_add_match_internal(nl, ret_slot, &group, 1, family->id, command, callback,
                                      destroy_callback, userdata, description);
}
