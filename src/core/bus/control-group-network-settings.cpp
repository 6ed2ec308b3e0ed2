// Which part of the network a unit's processes reach, set over the bus.
#include "basic/net/ip-address.h"
#include "basic/net/socket-helpers.h"
#include "basic/system/kernel-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "basic/text/text-stream.h"
#include "core/bus/control-group-settings.h"
#include "core/control-groups/cgroup-dump.h"
#include "core/control-groups/cgroup-realization.h"
#include "shared/confinement/bpf-programs.h"
#include "shared/net/address-prefixes.h"

#include <netinet/in.h>
#include <span>

// ---- Addresses, ports and interfaces ----

// 1: there was one, 0: there is none left.
static int read_prefix(const TransientSetting &setting, InAddrPrefix *ret) {
    // At the end of the array there is no further struct to enter, and the 0 from here ends the
    // loop in set_addresses().
    const int r = cv_bus_message_enter_container(setting.message, 'r', "iayu");
    if (r <= 0)
        return r;
    int family;
    const void *bytes;
    size_t size;
    uint32_t length;
    TRY(cv_bus_message_read(setting.message, "i", &family));
    if (family != AF_INET && family != AF_INET6)
        return setting.refuse("%s= expects IPv4 or IPv6 addresses only.", setting.name);
    TRY(cv_bus_message_read_array(setting.message, 'y', &bytes, &size));
    // 4 bytes for IPv4 and 16 for IPv6. The family comes from the client, so the bytes that follow
    // have to agree with it before they are copied.
    const size_t expected = FAMILY_ADDRESS_SIZE(family);
    if (size != expected)
        return setting.refuse("IP address has wrong size for family (%s, expected %zu, got %zu)",
                              af_to_name(family), expected, size);
    TRY(cv_bus_message_read(setting.message, "u", &length));
    // The limit is 4 * 8 = 32 bits for IPv4 and 16 * 8 = 128 for IPv6, so an IPv4 prefix of 33 is
    // refused. It also makes the cast to uint8_t below lossless.
    if (length > expected * 8)
        return setting.refuse("Prefix length %u too large for address family %s.", length,
                              af_to_name(family));
    TRY(cv_bus_message_exit_container(setting.message));
    *ret = {family, static_cast<uint8_t>(length), {}};
    // bytes points into the message, so the address is copied to outlive it. size equals the
    // family's own size here and can't run over the field.
    memcpy(&ret->address, bytes, size);
    return 1;
}

// Returns 0 if the setting has another name, 1 if it was dealt with, and a negative error
// otherwise; the chain in set_network_access() rests on this. The whole array is read into a set
// of its own first, so a bad entry late in the list leaves the unit's prefixes untouched.
static int set_addresses(const TransientSetting &setting, const char *own, Set *&prefixes, bool &reduced) {
    if (!setting.is(own))
        return 0;
    OwnedSet added;
    InAddrPrefix prefix;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(iayu)"));
    while (TRY(read_prefix(setting, &prefix)) > 0)
        TRY(in_addr_prefix_add(InOut(added), &prefix));
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    // added is still null if the array had no entries. That is a request to clear the list, while
    // entries are merged with those already there.
    reduced = !added;
    if (added)
        TRY(in_addr_prefixes_merge(&prefixes, added.get()));
    else
        prefixes = set_free(prefixes);
    // The lines are written from the whole merged set, not only from what this call brought.
    SettingLines lines(setting, own);
    for (const InAddrPrefix *p : values<InAddrPrefix>(prefixes)) {
        // INET6_ADDRSTRLEN has room for the longest address and its final null; the 4 more are for
        // a suffix as long as "/128".
        char text[INET6_ADDRSTRLEN + 4];
        TRY(in_addr_prefix_to_string(p->family, &p->address, p->prefixlen, text, sizeof text));
        TRY(lines.add(text));
    }
    TRY(lines.write());
    return 1;
}

static int check_bind_rule(const TransientSetting &setting, const CGroupSocketBindItem &rule) {
    if (!IN_SET(rule.address_family, AF_UNSPEC, AF_INET, AF_INET6))
        return setting.refuse("%s= expects INET or INET6 family, if specified.", setting.name);
    if (!IN_SET(rule.ip_protocol, 0, IPPROTO_TCP, IPPROTO_UDP))
        return setting.refuse("%s= expects TCP or UDP protocol, if specified.", setting.name);
    // Both numbers were read as 16 bits and are added as int, so the sum can't wrap. The last port
    // is port_min + nr_ports - 1: 65000 with 536 ports gives 65536 and passes, ending at port
    // 65535, and one port more is refused.
    if (rule.port_min + rule.nr_ports > 65536)
        return setting.refuse("%s= expects maximum port value lesser than 65536.", setting.name);
    // Port 0 is accepted only together with a count of 0, which stands for a rule without a range.
    if (rule.nr_ports > 0 && rule.port_min == 0)
        return setting.refuse("%s= expects port range starting with positive value.", setting.name);
    return 0;
}

// Uses the same text as the dump of a control group, so that both show a rule alike. The caller
// owns the string.
static int bind_rule_to_string(const CGroupSocketBindItem *rule, char **ret) {
    MemStream text;
    cgroup_context_dump_socket_bind_item(rule, TRY_NEW(memstream_init(&text)));
    return memstream_finalize(&text, ret, nullptr);
}

// Unlike the addresses, each rule goes into the unit's list as soon as it is checked. It is put at
// the front, so rules sent as A, B are kept, and written out, as B, A.
static int set_bind_rules(const TransientSetting &setting, const char *own, CGroupSocketBindItem *&rules) {
    if (!setting.is(own))
        return 0;
    constexpr auto links = &CGroupSocketBindItem::socket_bind_items;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(iiqq)"));
    bool any = false;
    CGroupSocketBindItem rule = {};
    while (TRY(cv_bus_message_read(setting.message, "(iiqq)", &rule.address_family, &rule.ip_protocol,
                                   &rule.nr_ports, &rule.port_min)) > 0) {
        any = true;
        TRY(check_bind_rule(setting, rule));
        if (setting.applies())
            list_prepend<links>(rules, TRY_NEW(make_object(CGroupSocketBindItem(rule))));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    // An empty array clears the list. Where the kernel lacks support, the rules are kept all the
    // same and only a debug message tells of it.
    if (!any)
        cgroup_context_remove_socket_bind(&rules);
    else if (!(setting.unit->manager->cgroup_supported & CGROUP_MASK_BPF_SOCKET_BIND))
        log_debug("Unit %s configures source compiled BPF programs but the local system does not support "
                  "that.\nStarting this unit will fail!",
                  setting.unit->id);
    SettingLines lines(setting, own);
    for (const CGroupSocketBindItem *item : each_in_list<links>(rules)) {
        OwnedString text;
        TRY(bind_rule_to_string(item, Out(text)));
        TRY(lines.add(text.get()));
    }
    TRY(lines.write());
    return 1;
}

static int set_interfaces(const TransientSetting &setting, CGroupContext *c) {
    if (!setting.is("RestrictNetworkInterfaces"))
        return 0;
    // A boolean of the bus is read into an int, which is why it is compared as !!allow further
    // down.
    int allow;
    OwnedStrings names;
    TRY(cv_bus_message_enter_container(setting.message, 'r', "bas"));
    TRY(cv_bus_message_read(setting.message, "b", &allow));
    TRY(cv_bus_message_read_strv(setting.message, Out(names)));
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;

    Set *&interfaces = c->restrict_network_interfaces;
    bool &is_allow_list = c->restrict_network_interfaces_is_allow_list;
    // The set is either a list of allowed interfaces or one of denied ones, never both. An empty
    // message clears it and goes back to the deny kind; an empty set takes the kind of the
    // message.
    if (strv_is_empty(names.get())) {
        interfaces = set_free(interfaces);
        is_allow_list = false;
    } else if (set_isempty(interfaces))
        is_allow_list = allow;
    // Names of the same kind are added, those of the other kind are taken out. With eth0 and eth1
    // denied, a message that allows eth1 leaves a deny list with only eth0. The set owns its
    // strings, so a removed one is freed here.
    for (const char *name : each_string(names))
        if (!ifname_valid(name))
            log_warning("Invalid interface name, ignoring: %s", name);
        else if (is_allow_list != !!allow)
            free(set_remove(interfaces, name));
        else
            TRY(set_put_strdup(&interfaces, name));

    SettingLines lines(setting, setting.name);
    OwnedString list;
    // All names go into one line, separated by spaces, with "~" before the first if they are
    // denied: "~eth0 eth1".
    for (const char *name : values<const char>(interfaces)) {
        const OwnedString word(TRY_NEW(setting_word(name)));
        TRY_NEW(strextend_with_separator(InOut(list), " ", word.get()));
    }
    if (list)
        TRY(lines.add(is_allow_list ? "" : "~", list.get()));
    TRY(lines.write());
    return 1;
}

// The refused name can have any bytes, so it is escaped before it gets into the error text. format
// must have exactly one %s.
static int refuse_identifier(const TransientSetting &setting, const char *format, const char *name) {
    const OwnedString escaped(cescape(name));
    return setting.refuse(format, or_none(escaped.get()));
}

static int set_firewall_sets(const TransientSetting &setting, CGroupContext *c) {
    if (!setting.is("NFTSet"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(iiss)"));
    bool any = false;
    int source, family;
    const char *table, *name;
    while (TRY(cv_bus_message_read(setting.message, "(iiss)", &source, &family, &table, &name)) > 0) {
        any = true;
        // The number comes from the client and is cast to NFTSetSource below, so it must first be
        // within the range of the enum.
        if (source < NFT_SET_SOURCE_CGROUP || source > NFT_SET_SOURCE_GROUP)
            return setting.refuse("Invalid source %d.", source);
        if (!nfproto_to_string(family))
            return setting.refuse("Invalid protocol %d.", family);
        if (!nft_identifier_valid(table))
            return refuse_identifier(setting, "Invalid NFT table name %s.", table);
        if (!nft_identifier_valid(name))
            return refuse_identifier(setting, "Invalid NFT set name %s.", name);
        if (setting.applies())
            TRY(nft_set_add(&c->nft_set_context, static_cast<NFTSetSource>(source), family, table, name));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    if (!setting.applies())
        return 1;
    // unit_modify_nft_set() is called while the context still lists the sets; after the clearing
    // nothing would tell which ones they were.
    if (!any) {
        unit_modify_nft_set(setting.unit, false);
        nft_set_context_clear(&c->nft_set_context);
    }
    SettingLines lines(setting, setting.name);
    // Each set makes a line of its own in the form source:protocol:table:set, with names for the
    // first two where the message has numbers.
    for (const NFTSet &set : std::span(c->nft_set_context.sets, c->nft_set_context.n_sets))
        TRY(lines.add(nft_set_source_to_string(set.source), ":", nfproto_to_string(set.nfproto), ":",
                      set.table, ":", set.set));
    TRY(lines.write());
    return 1;
}

// ---- Programs that the client brings ----

static int check_program_path(const TransientSetting &setting, const char *path) {
    // The path ends up as text in a setting, so besides being absolute and normalized it must be
    // something that can be written there.
    return path_is_absolute(path) && path_is_normalized(path) && is_setting_text(path)
               ? 0
               : setting.refuse("%s= expects a normalized absolute path.", setting.name);
}

// Here nothing is stored in a control group context: each path is handed to take() as if it were a
// setting's value. An empty array is passed on as one empty value.
static int set_filters(const TransientSetting &setting) {
    if (!setting.is("IPIngressFilterPath", "IPEgressFilterPath"))
        return 0;
    OwnedStrings paths;
    TRY(cv_bus_message_read_strv(setting.message, Out(paths)));
    for (const char *path : each_string(paths)) {
        TRY(check_program_path(setting, path));
        TRY(setting.take(path, UNIT_ESCAPE_SPECIFIERS));
    }
    return strv_is_empty(paths.get()) ? setting.take("") : 1;
}

// Works like set_filters(), with type and path joined to one value by a colon. The type must be
// known by name, and the path must pass the same check.
static int set_programs(const TransientSetting &setting) {
    if (!setting.is("BPFProgram"))
        return 0;
    TRY(cv_bus_message_enter_container(setting.message, 'a', "(ss)"));
    bool any = false;
    const char *type, *path;
    while (TRY(cv_bus_message_read(setting.message, "(ss)", &type, &path)) > 0) {
        any = true;
        if (bpf_cgroup_attach_type_from_string(type) < 0)
            return setting.refuse("%s expects a valid BPF attach type, got '%s'.", setting.name, type);
        TRY(check_program_path(setting, path));
        TRY(setting.take(TRY_NEW(strjoin(type, ":", path)).get(), UNIT_ESCAPE_SPECIFIERS));
    }
    TRY(cv_bus_message_exit_container(setting.message));
    return any ? 1 : setting.take("");
}

// ---- The whole ----

static int applied(const TransientSetting &set, int r) {
    // Only a setting that was recognised and really applied changes what the unit's BPF programs
    // must do. A 0 or an error passes through as it is, so callers can go on with their own chain.
    if (r > 0 && set.applies())
        unit_invalidate_cgroup_bpf(set.unit);
    return r;
}

// With ?: the first result other than 0 ends the chain, whether it is success or an error. For
// SocketBindDeny the first three calls return 0 for a foreign name, the fourth deals with it, and
// the last two are never called.
int set_network_access(const TransientSetting &set, CGroupContext *c) {
    return applied(
        set, set_addresses(set, "IPAddressAllow", c->ip_address_allow, c->ip_address_allow_reduced)
                 ?: set_addresses(set, "IPAddressDeny", c->ip_address_deny, c->ip_address_deny_reduced)
                 ?: set_bind_rules(set, "SocketBindAllow", c->socket_bind_allow)
                 ?: set_bind_rules(set, "SocketBindDeny", c->socket_bind_deny) ?: set_interfaces(set, c)
                 ?: set_firewall_sets(set, c));
}

// Needs no CGroupContext, because both setters pass their values on through take().
int set_network_programs(const TransientSetting &set) {
    return applied(set, set_filters(set) ?: set_programs(set));
}
