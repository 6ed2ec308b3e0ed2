/*
 * Checks the Wi-Fi queries against answers made up in this program, and then the name tables and
 * the parsing of VLAN numbers. A recvmsg defined here lets the real kernel answer first and
 * rewrites its refusals into replies, whose attributes come from wifi_answer. A test therefore
 * sets that text before it asks, and the change holds for the queries that follow. The later tests
 * are plain look-ups and conversions that don't depend on it.
 */
#include "shared/interfaces/wifi-queries.h"

#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-netlink/generic-netlink.h"
#include "shared/interfaces/link-kinds.h"
#include "shared/net/vlan-ids.h"
#include "tests/support/captured-output.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <linux/genetlink.h>
#include <linux/nl80211.h>
#include <net/ethernet.h>
#include <sys/socket.h>

using namespace std::string_literals;
using std::string;
using testing::HasSubstr;

// The test's kernel has no Wi-Fi, and refuses the requests. Its refusals are turned into the answers of one
// that has.
static constexpr uint16_t WIFI_FAMILY = 999;
static string wifi_answer; // attributes, or "" to leave the refusals

// The length in the header covers the header and the payload but not the padding, which resize
// adds as zeros. A payload of 3 bytes gives a length of 7 and a text of 8, so the next attribute
// starts aligned.
static string attribute(uint16_t type, const string &payload) {
    const nlattr header = {static_cast<uint16_t>(sizeof(nlattr) + payload.size()), type};
    string text = string(reinterpret_cast<const char *>(&header), sizeof header) + payload;
    text.resize(NLA_ALIGN(text.size()));
    return text;
}
// Netlink carries integers as the machine's own four bytes, so no byte order is applied.
static string number(uint32_t value) { return string(reinterpret_cast<const char *>(&value), sizeof value); }

extern "C" ssize_t recvmsg(int fd, msghdr *message, int flags) {
    static const auto real = reinterpret_cast<ssize_t (*)(int, msghdr *, int)>(dlsym(RTLD_NEXT, "recvmsg"));
    const ssize_t length = real(fd, message, flags);
    if (length < 0 || wifi_answer.empty())
        return length;
    // A peek is how the caller learns how large its buffer must be. The made-up reply can be
    // longer than the refusal, so at least 1000 is claimed, and an answer has to stay within that.
    if (flags & MSG_PEEK)
        return std::max<ssize_t>(length, 1000); // room for the answer
    auto *header = static_cast<nlmsghdr *>(message->msg_iov[0].iov_base);
    const auto *refusal = static_cast<nlmsgerr *>(NLMSG_DATA(header));
    // An error of 0 is an acknowledgement and not a refusal, so it is passed on unchanged.
    if (header->nlmsg_type != NLMSG_ERROR || refusal->error == 0)
        return length;
    // A refusal carries the header of the request it answers. That tells the search for the family
    // from a Wi-Fi request, which then uses the family number given out here.
    const bool about_family = refusal->msg.nlmsg_type == GENL_ID_CTRL;
    const genlmsghdr generic = {static_cast<uint8_t>(about_family ? CTRL_CMD_NEWFAMILY : 1), 1, 0};
    // The bytes e7 and 03 are 999 in little-endian order, the same as WIFI_FAMILY. The two have to
    // agree, or the replies would come from another family than the one that was announced.
    const string body =
        string(reinterpret_cast<const char *>(&generic), sizeof generic) +
        (about_family ? attribute(CTRL_ATTR_FAMILY_ID, string("\xe7\3", 2)) +
                            attribute(CTRL_ATTR_FAMILY_NAME, "nl80211\0"s) +
                            attribute(CTRL_ATTR_VERSION, number(1)) + attribute(CTRL_ATTR_HDRSIZE, number(0))
                      : wifi_answer);
    // Just the type, flags and length change. The sequence number stays as the kernel set it, so
    // the reply still belongs to its request.
    header->nlmsg_type = about_family ? GENL_ID_CTRL : WIFI_FAMILY;
    header->nlmsg_flags = 0;
    header->nlmsg_len = static_cast<uint32_t>(NLMSG_LENGTH(body.size()));
    memcpy(NLMSG_DATA(header), body.data(), body.size());
    return header->nlmsg_len;
}

namespace {

TEST(WifiQueries, ReadTheKernelsAnswers) {
    const string station = attribute(NL80211_ATTR_IFTYPE, number(NL80211_IFTYPE_STATION));
    struct Case {
        string answer;
        int result, type;
        const char *ssid;
    };
    // 32 bytes is the longest SSID. One with a zero byte inside, an empty one or a missing one
    // gives no name, yet the query still succeeds. The interface type is required: a payload of 1
    // byte instead of 4 gives -EIO, and its absence gives -ENODATA.
    for (const auto &[answer, result, type, ssid] :
         std::initializer_list<Case>{{station + attribute(NL80211_ATTR_SSID, "home"), 1, 2, "home"},
                                     {station + attribute(NL80211_ATTR_SSID, string(32, 'x')), 1, 2,
                                      "xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx"},
                                     {station + attribute(NL80211_ATTR_SSID, "a\0b"s), 1, 2, nullptr},
                                     {station + attribute(NL80211_ATTR_SSID, ""), 1, 2, nullptr},
                                     {station, 1, 2, nullptr},
                                     {attribute(NL80211_ATTR_IFTYPE, "\2"), -EIO, -1, nullptr},
                                     {attribute(NL80211_ATTR_SSID, "home"), -ENODATA, -1, nullptr}}) {
        wifi_answer = answer;
        OwnedNetlink genl;
        ASSERT_EQ(cv_genl_socket_open(Out(genl)), 0);
        // A value that no type has, which shows that a failed query leaves the variable alone.
        int found = -1;
        OwnedString name;
        EXPECT_EQ(wifi_get_interface(genl.get(), 1, &found, Out(name)), result);
        EXPECT_EQ(found, type);
        EXPECT_STREQ(name.get(), ssid);
        // Both outputs may be left out, and the result stays the same.
        EXPECT_EQ(wifi_get_interface(genl.get(), 1, nullptr, nullptr), result);
    }

    OwnedNetlink genl;
    ASSERT_EQ(cv_genl_socket_open(Out(genl)), 0);
    ether_addr bssid;
    wifi_answer = attribute(NL80211_ATTR_MAC, "\2\0\0\0\0\1"s);
    EXPECT_EQ(wifi_get_station(genl.get(), 1, &bssid), 1);
    EXPECT_EQ(memcmp(&bssid, "\2\0\0\0\0\1", sizeof bssid), 0);
    // A reply without an address is no error but gives 0. The address found before has to be
    // zeroed, or the caller could take it for the current one.
    wifi_answer = station;
    EXPECT_EQ(wifi_get_station(genl.get(), 1, &bssid), 0);
    EXPECT_TRUE(memeqbyte(0, &bssid, sizeof bssid));
}

TEST(WifiQueries, NameTypesAndCommands) {
    EXPECT_EQ(nl80211_iftype_to_string(0), nullptr);
    EXPECT_EQ(nl80211_iftype_to_string(13), nullptr);
    EXPECT_EQ(nl80211_iftype_from_string("station"), NL80211_IFTYPE_STATION);
    // The rows with names include both ends of the table, 1 and 145, and the null ones lie just
    // outside it, along with a negative number that must not be used as an index.
    for (const auto &[command, name] :
         std::initializer_list<std::pair<int, const char *>>{{0, nullptr},
                                                             {1, "get_wiphy"},
                                                             {17, "get_station"},
                                                             {48, "disconnect"},
                                                             {145, "color_change_completed"},
                                                             {146, nullptr},
                                                             {-1, nullptr}})
        EXPECT_STREQ(nl80211_cmd_to_string(command), name) << command;
}

TEST(LinkKinds, HaveTheKernelsNumbers) {
    // The modes are single bits, so 3 lies within their range without being one of them. A look-up
    // has to cope with such gaps.
    EXPECT_EQ(macvlan_mode_to_string(static_cast<MacVlanMode>(3)), nullptr);
    EXPECT_EQ(macvlan_mode_from_string("source"), 16);
    EXPECT_EQ(ipvlan_mode_from_string("l2"), -EINVAL);
    EXPECT_EQ(bond_mode_from_string("802.3ad"), 4);
    EXPECT_STREQ(bond_xmit_hash_policy_to_string(NETDEV_BOND_XMIT_HASH_POLICY_ENCAP34), "encap3+4");
}

TEST(VlanIds, EndAt4094) {
    // 4095 is a number but out of range, while x is no number at all, and the two errors differ.
    // Hexadecimal is read as well, so 0x10 is 16.
    for (const auto &[text, result] : std::initializer_list<std::pair<const char *, int>>{
             {"0", 0}, {"0x10", 16}, {"4094", 4094}, {"4095", -ERANGE}, {"x", -EINVAL}}) {
        uint16_t id;
        const int r = parse_vlanid(text, &id);
        // The number is read just after a success, since nothing sets it before the call.
        EXPECT_EQ(r < 0 ? r : id, result) << text;
    }
    uint16_t first = 0, last = 0;
    // A range must not run backwards, and both of its ends have to be valid. A single number
    // counts as a range that starts and ends there.
    EXPECT_EQ(parse_vid_range("10-5", &first, &last), -EINVAL);
    EXPECT_EQ(parse_vid_range("1-4095", &first, &last), -EINVAL);
    EXPECT_EQ(parse_vid_range("4094", &first, &last), 0);
    EXPECT_EQ(first, 4094);
    EXPECT_EQ(last, 4094);

    const auto parse = [&](const char *value) {
        return errors_of([&] {
            EXPECT_EQ(config_parse_default_port_vlanid(nullptr, "a", 1, "Bridge", 1, "PVID", 0, value, &first,
                                                       nullptr),
                      0);
        });
    };
    // The bad value leaves the 4094 from the range above in place, while "none" is accepted and
    // stored as 0.
    EXPECT_THAT(parse("5000"), HasSubstr("VLAN identifier outside of valid range 0…4094, ignoring: 5000"));
    EXPECT_EQ(first, 4094);
    EXPECT_EQ(parse("none"), "");
    EXPECT_EQ(first, 0);
}

} // namespace
