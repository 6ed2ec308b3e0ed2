#include "basic/system/kernel-names.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/last-capability.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"

#include <linux/if_arp.h>
#include <sys/socket.h>

static constexpr const char *address_families[] = {
    nullptr,       "AF_UNIX",       "AF_INET",    "AF_AX25",      "AF_IPX",     "AF_APPLETALK", "AF_NETROM",
    "AF_BRIDGE",   "AF_ATMPVC",     "AF_X25",     "AF_INET6",     "AF_ROSE",    "AF_DECnet",    "AF_NETBEUI",
    "AF_SECURITY", "AF_KEY",        "AF_NETLINK", "AF_PACKET",    "AF_ASH",     "AF_ECONET",    "AF_ATMSVC",
    "AF_RDS",      "AF_SNA",        "AF_IRDA",    "AF_PPPOX",     "AF_WANPIPE", "AF_LLC",       "AF_IB",
    "AF_MPLS",     "AF_CAN",        "AF_TIPC",    "AF_BLUETOOTH", "AF_IUCV",    "AF_RXRPC",     "AF_ISDN",
    "AF_PHONET",   "AF_IEEE802154", "AF_CAIF",    "AF_ALG",       "AF_NFC",     "AF_VSOCK",     "AF_KCM",
    "AF_QIPCRTR",  "AF_SMC",        "AF_XDP",     "AF_MCTP",
};
constexpr int n_address_families = ELEMENTSOF(address_families);

const char *af_to_name(int family) {
    return family > 0 && family < n_address_families ? address_families[family] : nullptr;
}

int af_from_name(const char *name) {
    check(name);
    for (int family = 1; family < n_address_families; family++)
        if (strcaseeq(name, address_families[family]))
            return family;
    if (strcaseeq(name, "AF_LOCAL") || strcaseeq(name, "AF_FILE"))
        return AF_UNIX;
    return strcaseeq(name, "AF_ROUTE") ? AF_NETLINK : -EINVAL;
}

int af_max() { return n_address_families; }

const char *af_to_ipv4_ipv6(int family) {
    return family == AF_INET ? "ipv4" : family == AF_INET6 ? "ipv6" : nullptr;
}

int af_from_ipv4_ipv6(const char *text) {
    return streq(text, "ipv4") ? AF_INET : streq(text, "ipv6") ? AF_INET6 : AF_UNSPEC;
}

static constexpr struct {
    int type;
    const char *name;
} link_types[] = {
    {ARPHRD_NETROM, "NETROM"},
    {ARPHRD_ETHER, "ETHER"},
    {ARPHRD_EETHER, "EETHER"},
    {ARPHRD_AX25, "AX25"},
    {ARPHRD_PRONET, "PRONET"},
    {ARPHRD_CHAOS, "CHAOS"},
    {ARPHRD_IEEE802, "IEEE802"},
    {ARPHRD_ARCNET, "ARCNET"},
    {ARPHRD_APPLETLK, "APPLETLK"},
    {ARPHRD_DLCI, "DLCI"},
    {ARPHRD_ATM, "ATM"},
    {ARPHRD_METRICOM, "METRICOM"},
    {ARPHRD_IEEE1394, "IEEE1394"},
    {ARPHRD_EUI64, "EUI64"},
    {ARPHRD_INFINIBAND, "INFINIBAND"},
    {ARPHRD_SLIP, "SLIP"},
    {ARPHRD_CSLIP, "CSLIP"},
    {ARPHRD_SLIP6, "SLIP6"},
    {ARPHRD_CSLIP6, "CSLIP6"},
    {ARPHRD_RSRVD, "RSRVD"},
    {ARPHRD_ADAPT, "ADAPT"},
    {ARPHRD_ROSE, "ROSE"},
    {ARPHRD_X25, "X25"},
    {ARPHRD_HWX25, "HWX25"},
    {ARPHRD_CAN, "CAN"},
    {ARPHRD_MCTP, "MCTP"},
    {ARPHRD_PPP, "PPP"},
    {ARPHRD_CISCO, "CISCO"},
    {ARPHRD_LAPB, "LAPB"},
    {ARPHRD_DDCMP, "DDCMP"},
    {ARPHRD_RAWHDLC, "RAWHDLC"},
    {ARPHRD_RAWIP, "RAWIP"},
    {ARPHRD_TUNNEL, "TUNNEL"},
    {ARPHRD_TUNNEL6, "TUNNEL6"},
    {ARPHRD_FRAD, "FRAD"},
    {ARPHRD_SKIP, "SKIP"},
    {ARPHRD_LOOPBACK, "LOOPBACK"},
    {ARPHRD_LOCALTLK, "LOCALTLK"},
    {ARPHRD_FDDI, "FDDI"},
    {ARPHRD_BIF, "BIF"},
    {ARPHRD_SIT, "SIT"},
    {ARPHRD_IPDDP, "IPDDP"},
    {ARPHRD_IPGRE, "IPGRE"},
    {ARPHRD_PIMREG, "PIMREG"},
    {ARPHRD_HIPPI, "HIPPI"},
    {ARPHRD_ASH, "ASH"},
    {ARPHRD_ECONET, "ECONET"},
    {ARPHRD_IRDA, "IRDA"},
    {ARPHRD_FCPP, "FCPP"},
    {ARPHRD_FCAL, "FCAL"},
    {ARPHRD_FCPL, "FCPL"},
    {ARPHRD_FCFABRIC, "FCFABRIC"},
    {ARPHRD_IEEE802_TR, "IEEE802_TR"},
    {ARPHRD_IEEE80211, "IEEE80211"},
    {ARPHRD_IEEE80211_PRISM, "IEEE80211_PRISM"},
    {ARPHRD_IEEE80211_RADIOTAP, "IEEE80211_RADIOTAP"},
    {ARPHRD_IEEE802154, "IEEE802154"},
    {ARPHRD_IEEE802154_MONITOR, "IEEE802154_MONITOR"},
    {ARPHRD_PHONET, "PHONET"},
    {ARPHRD_PHONET_PIPE, "PHONET_PIPE"},
    {ARPHRD_CAIF, "CAIF"},
    {ARPHRD_IP6GRE, "IP6GRE"},
    {ARPHRD_NETLINK, "NETLINK"},
    {ARPHRD_6LOWPAN, "6LOWPAN"},
    {ARPHRD_VSOCKMON, "VSOCKMON"},
    {ARPHRD_NONE, "NONE"},
    {ARPHRD_VOID, "VOID"},
};

const char *arphrd_to_name(int type) {
    for (const auto &entry : link_types)
        if (entry.type == type)
            return entry.name;
    return nullptr;
}

int arphrd_from_name(const char *name) {
    check(name);
    for (const auto &entry : link_types)
        if (strcaseeq(name, entry.name))
            return entry.type;
    return strcaseeq(name, "HDLC") ? ARPHRD_HDLC : -EINVAL;
}

size_t arphrd_to_hw_addr_len(uint16_t type) {
    switch (type) {
    case ARPHRD_ETHER:
        return 6;
    case ARPHRD_INFINIBAND:
        return 20;
    case ARPHRD_TUNNEL:
    case ARPHRD_SIT:
    case ARPHRD_IPGRE:
        return 4;
    case ARPHRD_TUNNEL6:
    case ARPHRD_IP6GRE:
        return 16;
    default:
        return 0;
    }
}

static constexpr const char *capabilities[] = {
    "cap_chown",
    "cap_dac_override",
    "cap_dac_read_search",
    "cap_fowner",
    "cap_fsetid",
    "cap_kill",
    "cap_setgid",
    "cap_setuid",
    "cap_setpcap",
    "cap_linux_immutable",
    "cap_net_bind_service",
    "cap_net_broadcast",
    "cap_net_admin",
    "cap_net_raw",
    "cap_ipc_lock",
    "cap_ipc_owner",
    "cap_sys_module",
    "cap_sys_rawio",
    "cap_sys_chroot",
    "cap_sys_ptrace",
    "cap_sys_pacct",
    "cap_sys_admin",
    "cap_sys_boot",
    "cap_sys_nice",
    "cap_sys_resource",
    "cap_sys_time",
    "cap_sys_tty_config",
    "cap_mknod",
    "cap_lease",
    "cap_audit_write",
    "cap_audit_control",
    "cap_setfcap",
    "cap_mac_override",
    "cap_mac_admin",
    "cap_syslog",
    "cap_wake_alarm",
    "cap_block_suspend",
    "cap_audit_read",
    "cap_perfmon",
    "cap_bpf",
    "cap_checkpoint_restore",
};

int capability_list_length() { return ELEMENTSOF(capabilities); }

const char *capability_to_name(int capability) {
    return capability >= 0 && capability < capability_list_length() ? capabilities[capability] : nullptr;
}

const char *capability_to_string(int capability, char buffer[CAPABILITY_TO_STRING_MAX]) {
    if (capability < 0 || capability > CAP_LIMIT)
        return nullptr;
    const char *name = capability_to_name(capability);
    return name ? name : snprintf_ok(buffer, CAPABILITY_TO_STRING_MAX, "0x%x", capability);
}

int capability_from_name(const char *text) {
    check(text);
    int number;
    const int r = safe_atoi(text, &number);
    if (r >= 0 || r == -ERANGE)
        return r >= 0 && number >= 0 && number <= CAP_LIMIT ? number : -EINVAL;
    for (number = 0; number < capability_list_length(); number++)
        if (strcaseeq(text, capabilities[number]))
            return number;
    return -EINVAL;
}

int capability_set_from_string(const char *text, uint64_t *ret) {
    check(text);
    uint64_t set = 0;
    bool all_known = true;
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&text, Out(word), nullptr, EXTRACT_UNQUOTE | EXTRACT_RELAX)) == 0)
            break;
        const int capability = capability_from_name(word.get());
        if (capability >= 0) {
            set |= uint64_t(1) << capability;
        } else {
            log_debug_errno(capability, "Failed to parse capability '%s', ignoring: %m", word.get());
            all_known = false;
        }
    }
    if (ret)
        *ret = set;
    return all_known;
}

int capability_set_to_strv(uint64_t set, strv *ret) {
    check(ret);
    OwnedStrings names;
    for (int capability = 0; capability <= static_cast<int>(cap_last_cap()); capability++) {
        char buffer[CAPABILITY_TO_STRING_MAX];
        if (set & uint64_t(1) << capability)
            TRY(strv_extend(InOut(names), capability_to_string(capability, buffer)));
    }
    *ret = names.release();
    return 0;
}

int capability_set_to_string(uint64_t set, char **ret) {
    check(ret);
    OwnedStrings names;
    TRY(capability_set_to_strv(set, Out(names)));
    *ret = TRY_NEW(strv_join(names.get(), " ")).release();
    return 0;
}

int capability_set_to_string_negative(uint64_t set, char **ret) {
    check(ret);
    OwnedString plain, missing;
    TRY(capability_set_to_string(set, Out(plain)));
    TRY(capability_set_to_string(~set, Out(missing)));
    if (1 + strlen(missing.get()) < strlen(plain.get()))
        plain = TRY_NEW(strjoin("~", missing.get()));
    *ret = plain.release();
    return 0;
}
