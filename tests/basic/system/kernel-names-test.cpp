/*
 * Checks the tables that translate address families, ARP hardware types and capabilities between
 * numbers and names. Whole ranges are converted to names and back, then single cases cover
 * aliases, letter case and refused input. Capability sets are also written as text, in plain and
 * in negated form, and read back. What a set may contain depends on the running kernel, so those
 * expectations are computed from cap_last_cap().
 */
#include "basic/system/kernel-names.h"

#include "basic/process/last-capability.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/socket.h>

namespace {

TEST(KernelNames, BothWays) {
    // The range goes one step beyond both ends on purpose: names exist for 1 up to af_max() - 1,
    // while -1, 0 and af_max() itself must give null.
    for (int family = -1; family <= af_max(); family++) {
        const char *name = af_to_name(family);
        EXPECT_EQ(name != nullptr, family > 0 && family < af_max()) << family;
        if (name) {
            EXPECT_EQ(af_from_name(name), family);
        }
    }
    // Hardware types are scattered over 16 bits, so all values are tried and those without a name
    // skipped. The count notices entries that get lost, and it has to change along with the table.
    int n_types = 0;
    for (int type = 0; type <= 0xffff; type++)
        if (const char *name = arphrd_to_name(type)) {
            n_types++;
            EXPECT_EQ(arphrd_from_name(name), type) << name;
        }
    EXPECT_EQ(n_types, 67);
    for (int capability = 0; capability < capability_list_length(); capability++)
        EXPECT_EQ(capability_from_name(capability_to_name(capability)), capability);
}

TEST(KernelNames, KnownNumbersAndAliases) {
    // Letter case doesn't matter, but a part of a name such as "AF_IN" is not enough. Several
    // names may lead to one number, while the way back gives a single one: AF_LOCAL and AF_FILE
    // read back as "AF_UNIX".
    for (const auto &[name, family] :
         std::initializer_list<std::pair<const char *, int>>{{"AF_INET", AF_INET},
                                                             {"af_inet6", AF_INET6},
                                                             {"AF_LOCAL", AF_UNIX},
                                                             {"AF_FILE", AF_UNIX},
                                                             {"AF_ROUTE", AF_NETLINK},
                                                             {"AF_VSOCK", AF_VSOCK},
                                                             {"AF_MCTP", 45},
                                                             {"AF_IN", -EINVAL},
                                                             {"", -EINVAL}})
        EXPECT_EQ(af_from_name(name), family) << name;
    EXPECT_STREQ(af_to_name(1), "AF_UNIX");
    EXPECT_STREQ(af_to_ipv4_ipv6(AF_INET6), "ipv6");
    EXPECT_EQ(af_to_ipv4_ipv6(AF_UNIX), nullptr);
    EXPECT_EQ(af_from_ipv4_ipv6("ipv4"), AF_INET);
    // Unlike af_from_name, this lookup minds letter case, accepts null and answers AF_UNSPEC
    // instead of a negative error.
    EXPECT_EQ(af_from_ipv4_ipv6("IPv4"), AF_UNSPEC);
    EXPECT_EQ(af_from_ipv4_ipv6(nullptr), AF_UNSPEC);

    // The names come without the "ARPHRD_" prefix, and with it they are refused. "HDLC" is an
    // alias, as 513 reads back as "CISCO".
    for (const auto &[name, type] : std::initializer_list<std::pair<const char *, int>>{
             {"ether", 1}, {"HDLC", 513}, {"6LOWPAN", 825}, {"NONE", 0xfffe}, {"ARPHRD_ETHER", -EINVAL}})
        EXPECT_EQ(arphrd_from_name(name), type) << name;
    EXPECT_STREQ(arphrd_to_name(513), "CISCO");
    EXPECT_EQ(arphrd_to_hw_addr_len(32), 20u);
    EXPECT_EQ(arphrd_to_hw_addr_len(823), 16u);
    EXPECT_EQ(arphrd_to_hw_addr_len(772), 0u);
}

TEST(Capabilities, OneByOne) {
    // Numbers are accepted up to 62, even where no name exists. 63 is refused although a 64-bit
    // mask would have room for it. Names need their "cap_" prefix, in either case.
    for (const auto &[text, capability] :
         std::initializer_list<std::pair<const char *, int>>{{"CAP_CHOWN", 0},
                                                             {"cap_chown", 0},
                                                             {"0", 0},
                                                             {"62", 62},
                                                             {"63", -EINVAL},
                                                             {"-1", -EINVAL},
                                                             {"99999999999", -EINVAL},
                                                             {"CAP_FOO", -EINVAL},
                                                             {"chown", -EINVAL},
                                                             {"", -EINVAL}})
        EXPECT_EQ(capability_from_name(text), capability) << text;
    char buffer[CAPABILITY_TO_STRING_MAX];
    EXPECT_STREQ(capability_to_string(40, buffer), "cap_checkpoint_restore");
    // A capability without a name is written in hexadecimal: 41 is 2 * 16 + 9, so "0x29". The
    // buffer must have room for that text.
    EXPECT_STREQ(capability_to_string(41, buffer), "0x29");
    EXPECT_STREQ(capability_to_string(62, buffer), "0x3e");
    EXPECT_EQ(capability_to_string(63, buffer), nullptr);
    EXPECT_EQ(capability_to_string(-1, buffer), nullptr);
}

TEST(Capabilities, Sets) {
    // Sets the bits from 0 to the last capability: if that is 40, 2 << 40 is bit 41 alone, and
    // subtracting 1 fills bits 0 to 40.
    const uint64_t all = (uint64_t(2) << cap_last_cap()) - 1;
    uint64_t set = 77;
    // The result is 1 if all words were understood and 0 if some were skipped. The known ones are
    // stored either way, so 0 is not a failure.
    EXPECT_EQ(capability_set_from_string("cap_chown 'CAP_KILL'", &set), 1);
    EXPECT_EQ(set, 1u << 0 | 1u << 5);
    EXPECT_EQ(capability_set_from_string("cap_chown cap_foo", &set), 0);
    EXPECT_EQ(set, 1u);
    EXPECT_EQ(capability_set_from_string("", &set), 1);
    EXPECT_EQ(set, 0u);

    // A null in the second column means that the plain text depends on the running kernel and
    // isn't compared. The negated form lists what is missing after "~", so a full set is "~"
    // alone, but small sets keep the plain form.
    for (const auto &[mask, plain, negative] :
         std::initializer_list<std::tuple<uint64_t, const char *, const char *>>{
             {0, "", ""},
             {1 << 5 | 1, "cap_chown cap_kill", "cap_chown cap_kill"},
             {all & ~(uint64_t(1) << 21), nullptr, "~cap_sys_admin"},
             {all, nullptr, "~"},
             {uint64_t(1) << 63, "", ""}}) {
        OwnedString text;
        EXPECT_EQ(capability_set_to_string(mask, Out(text)), 0);
        if (plain) {
            EXPECT_STREQ(text.get(), plain);
        }
        EXPECT_EQ(capability_set_from_string(text.get(), &set), 1);
        // Bits above the last capability are lost on the way through text: bit 63 becomes an empty
        // string and reads back as 0.
        EXPECT_EQ(set, mask & all);
        EXPECT_EQ(capability_set_to_string_negative(mask, Out(text)), 0);
        EXPECT_STREQ(text.get(), negative);
    }
    OwnedStrings names;
    EXPECT_EQ(capability_set_to_strv(0, Out(names)), 0);
    // An empty set succeeds without creating a list, so callers must expect an empty holder.
    EXPECT_FALSE(names);
}

} // namespace
