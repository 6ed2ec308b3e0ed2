/*
 * Follows the [SR-IOV] settings from parsing, through the dropping of bad sections, to the two
 * ways they reach a card: a netlink link request and the sriov_numvfs attribute. The fixture owns
 * one map of sections, looked up by file name and line, which the parsers fill and the tests read
 * back. An openat defined here comes before the C library's, so that writes to the attribute can
 * be recorded and one of them refused. Link requests are built, sealed and read back without being
 * sent, and the attributes belong to a device tree made for the test.
 */
#include "shared/interfaces/virtual-functions.h"

#include "libcorvane/cv-device/device.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/route-messages.h"
#include "tests/support/captured-output.h"
#include "tests/support/device-tree.h"
#include "tests/support/scratch-folder.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/if_link.h>
#include <stdarg.h>

using std::string;
using testing::HasSubstr;

// What the attribute for the number of functions held whenever it was about to be written. A card can't go
// from one number to another: the first attempt fails.
static string numbers;
// True once the failure has been given, so that the retry gets through. Setting it beforehand
// means that no attempt fails.
static bool refused;

// The program's own definition is found before the C library's, so calls from the code under test
// land here. RTLD_NEXT looks past this one for the real function.
extern "C" int openat(int dir_fd, const char *path, int flags, ...) {
    static const auto real =
        reinterpret_cast<int (*)(int, const char *, int, ...)>(dlsym(RTLD_NEXT, "openat"));
    va_list arguments;
    va_start(arguments, flags);
    const unsigned mode = va_arg(arguments, unsigned);
    va_end(arguments);
    // Opens for reading pass unrecorded. The old content is taken before the real call, which may
    // truncate the file, and as one digit, so the numbers used in the tests have to stay below 10.
    if ((flags & O_ACCMODE) == O_WRONLY && string(path).ends_with("/sriov_numvfs")) {
        const string current = text_of_file(path).substr(0, 1);
        numbers += current;
        // The refused attempt has been recorded already, so it appears in numbers as a digit of
        // its own.
        if (!current.empty() && current != "0" && !refused) {
            refused = true;
            errno = EBUSY;
            return -1;
        }
    }
    return real(dir_fd, path, flags, mode);
}

namespace {

class VirtualFunctions : public testing::Test {
protected:
    ~VirtualFunctions() {
        // The loop ends because sr_iov_free takes the section out of the map. The map itself has
        // to go last, since freeing a section still uses it.
        while (auto *sr_iov = hashmap_first<SriovSection>(sections))
            sr_iov_free(sr_iov);
        hashmap_free(sections);
    }
    // The section's line identifies the section, so calls with the same number add to the same
    // one, and a new number starts another. The result is what was logged; the parser has to
    // return 0 even for a bad value.
    string parse(unsigned section, ConfigParserCallback parser, const char *setting, const char *value) {
        return errors_of([&] {
            EXPECT_EQ(parser(nullptr, "a.network", section + 1, "SR-IOV", section, setting, 0, value,
                             &sections, nullptr),
                      0);
        });
    }
    void function(unsigned section, const char *number) {
        EXPECT_EQ(parse(section, config_parse_sr_iov_uint32, "VirtualFunction", number), "");
    }
    // Gives the section that the parsers made for this line, with its marks and values.
    SriovSection *at(unsigned line) {
        SriovSection *sr_iov = nullptr;
        EXPECT_EQ(sr_iov_new_static(&sections, "a.network", line, &sr_iov), 0);
        return sr_iov;
    }
    // The lines of the sections that stay.
    string kept(uint32_t num_vfs, string *messages = nullptr) {
        // Dropping changes the map itself, so what is listed below is what is left in it.
        const string errors =
            errors_of([&] { EXPECT_EQ(sr_iov_drop_invalid_sections(num_vfs, sections), 0); });
        if (messages)
            *messages = errors;
        string lines;
        for (const SriovSection *sr_iov : values<SriovSection>(sections))
            lines += std::to_string(sr_iov->section->line) + " ";
        return lines;
    }
    OrderedHashmap *sections = nullptr;
};

TEST_F(VirtualFunctions, BadValuesSpoilTheirSection) {
    struct Case {
        ConfigParserCallback parser;
        const char *setting, *good, *bad, *message;
    };
    unsigned line = 0;
    // Each row gets a section of its own, because one bad value spoils the whole section, good
    // settings included. The good value goes first to show that the section was valid until then.
    // Several pairs sit at a limit: 2147483646 is the highest function number accepted, and
    // 4294967295 still fits a QualityOfService of 32 bits.
    for (const auto &[parser, setting, good, bad, message] : std::initializer_list<Case>{
             {config_parse_sr_iov_uint32, "VirtualFunction", "2147483646", "2147483647",
              "Invalid SR-IOV virtual function: 2147483647"},
             {config_parse_sr_iov_uint32, "VLANId", "4095", "0", "Invalid SR-IOV VLANId: 0"},
             {config_parse_sr_iov_uint32, "QualityOfService", "4294967295", "-1",
              "Failed to parse SR-IOV 'QualityOfService=', ignoring assignment: -1"},
             {config_parse_sr_iov_vlan_proto, "VLANProtocol", "802.1ad", "802.1q",
              "Invalid SR-IOV 'VLANProtocol=', ignoring assignment: 802.1q"},
             {config_parse_sr_iov_boolean, "Trust", "yes", "auto",
              "Failed to parse 'Trust=', ignoring: auto"},
             {config_parse_sr_iov_link_state, "LinkState", "auto", "up",
              "Failed to parse SR-IOV 'LinkState=', ignoring assignment: up"},
             {config_parse_sr_iov_mac, "MACAddress", "02:00:00:00:00:01", "02:00",
              "Failed to parse SR-IOV 'MACAddress=', ignoring assignment: 02:00"}}) {
        line++;
        // A number of its own for each section, so that none lacks one or shares it with another.
        function(line, std::to_string(line).c_str());
        EXPECT_EQ(parse(line, parser, setting, good), "");
        EXPECT_FALSE(at(line)->section->invalid);
        EXPECT_THAT(parse(line, parser, setting, bad), HasSubstr(message));
        EXPECT_TRUE(at(line)->section->invalid);
    }
    string messages;
    // Sections already marked invalid go without a message, since their fault was logged when it
    // was parsed. UINT32_MAX stands for a number that isn't set, so it sets no limit here.
    EXPECT_EQ(kept(UINT32_MAX, &messages), "");
    EXPECT_EQ(messages, "");

    uint32_t count = 1;
    const auto parse_count = [&](const char *value) {
        return config_parse_sr_iov_num_vfs(nullptr, "a", 1, "Link", 1, "SR-IOVVirtualFunctions", 0, value,
                                           &count, nullptr);
    };
    // One more than an int can hold: the value is ignored and the count stays 1. An empty value
    // then puts it back to not set.
    EXPECT_EQ(parse_count("2147483648"), 0);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(parse_count(""), 0);
    EXPECT_EQ(count, UINT32_MAX);
}

TEST_F(VirtualFunctions, LaterSectionsWin) {
    function(10, "3");
    function(20, "3");
    function(30, "4");
    function(40, "2");
    EXPECT_EQ(parse(50, config_parse_sr_iov_boolean, "Trust", "yes"), "");
    string messages;
    EXPECT_EQ(kept(4, &messages), "20 40 ");
    EXPECT_THAT(messages, HasSubstr("a.network: Conflicting [SR-IOV] section is specified at line 20 and 10, "
                                    "dropping the [SR-IOV] section specified at line 10."));
    EXPECT_THAT(messages, HasSubstr("VirtualFunction= must be smaller than"));
    EXPECT_THAT(messages, HasSubstr("Ignoring [SR-IOV] section from line 30."));
    EXPECT_THAT(
        messages,
        HasSubstr("without VirtualFunction= field configured. Ignoring [SR-IOV] section from line 50."));
}

TEST_F(VirtualFunctions, BecomeALinkRequest) {
    function(1, "5");
    EXPECT_EQ(parse(1, config_parse_sr_iov_mac, "MACAddress", "02:00:00:00:00:01"), "");
    EXPECT_EQ(parse(1, config_parse_sr_iov_uint32, "VLANId", "7"), "");
    EXPECT_EQ(parse(1, config_parse_sr_iov_uint32, "QualityOfService", "2"), "");
    EXPECT_EQ(parse(1, config_parse_sr_iov_vlan_proto, "VLANProtocol", "802.1ad"), "");
    EXPECT_EQ(parse(1, config_parse_sr_iov_boolean, "Trust", "no"), "");
    EXPECT_EQ(parse(1, config_parse_sr_iov_link_state, "LinkState", "no"), "");
    function(2, "6");

    OwnedNetlink nl;
    ASSERT_EQ(cv_netlink_open(Out(nl)), 0);
    // A message has to be sealed before it can be read, and rewinding starts the reading at its
    // beginning. The two containers are entered here and not left, so the caller can ask for the
    // attributes of the one function straight away.
    const auto request = [&](unsigned line) {
        OwnedNetlinkMessage m;
        EXPECT_EQ(cv_rtnl_message_new_link(nl.get(), Out(m), RTM_SETLINK, 1), 0);
        EXPECT_EQ(sr_iov_set_netlink_message(at(line), m.get()), 0);
        message_seal(m.get());
        EXPECT_EQ(cv_netlink_message_rewind(m.get(), nl.get()), 0);
        EXPECT_EQ(cv_netlink_message_enter_container(m.get(), IFLA_VFINFO_LIST), 0);
        EXPECT_EQ(cv_netlink_message_enter_container(m.get(), IFLA_VF_INFO), 0);
        return m;
    };
    // The data comes as an allocated copy, which is freed here once the string has its own. An
    // attribute that isn't there gives "none".
    const auto bytes = [](const OwnedNetlinkMessage &m, uint16_t type) -> string {
        size_t size;
        void *data;
        if (cv_netlink_message_read_data(m.get(), type, &size, &data) < 0)
            return "none";
        const string result(static_cast<char *>(data), size);
        free(data);
        return result;
    };
    using namespace std::string_literals;
    const OwnedNetlinkMessage full = request(1), empty = request(2);
    // The payloads are the kernel's structs byte for byte, so the integers are expected in
    // little-endian order. Each begins with the function number, 5 in four bytes. The address
    // field has room for 32 bytes, so 6 of address are followed by 26 zeros. The s suffix keeps
    // the zero bytes that would otherwise end the text.
    EXPECT_EQ(bytes(full, IFLA_VF_MAC), "\5\0\0\0\2\0\0\0\0\1"s + string(26, '\0'));
    EXPECT_EQ(bytes(full, IFLA_VF_TRUST), "\5\0\0\0\0\0\0\0"s);
    // LinkState=no becomes 2, the kernel's value for disabled, while Trust=no above is a plain 0.
    EXPECT_EQ(bytes(full, IFLA_VF_LINK_STATE), "\5\0\0\0\2\0\0\0"s);
    // A setting that was never given is left out of the request and not sent as a default.
    EXPECT_EQ(bytes(full, IFLA_VF_SPOOFCHK), "none");
    ASSERT_EQ(cv_netlink_message_enter_container(full.get(), IFLA_VF_VLAN_LIST), 0);
    // Function 5, VLAN 7 and quality of service 2, then 802.1ad as 0x88a8. The protocol is in
    // network byte order, unlike the numbers before it, and two bytes of padding follow.
    EXPECT_EQ(bytes(full, IFLA_VF_VLAN_INFO), "\5\0\0\0\7\0\0\0\2\0\0\0\x88\xa8\0\0"s);
    for (const uint16_t type : {IFLA_VF_MAC, IFLA_VF_TRUST, IFLA_VF_LINK_STATE, IFLA_VF_VLAN_LIST})
        EXPECT_EQ(bytes(empty, type), "none") << type;
}

TEST_F(VirtualFunctions, AreMadeByTheCard) {
    // The highest function is 5 and counting starts at 0, so these sections need 6 functions when
    // no number is given.
    function(1, "0");
    function(2, "5");
    run_with_devices([&] {
        // The numbers that a card has one after another.
        const auto steps = [&](const string &name, const char *current, uint32_t wanted,
                               bool with_sections = true) {
            // Without a current number the device has neither attribute, like a card that can't
            // make functions.
            DeviceFacts facts = {.subsystem = "net"};
            if (current)
                facts.attributes = {{"device/sriov_numvfs", current}, {"device/sriov_totalvfs", "9"}};
            const string path = make_device("/devices/" + name, facts);
            OwnedDevice device;
            EXPECT_EQ(cv_device_new_from_syspath(Out(device), path.c_str()), 0);
            numbers.clear();
            // Going to 0 is the one change that a card allows directly, so those cases switch the
            // failure off.
            refused = wanted == 0;
            const int r = sr_iov_set_num_vfs(device.get(), wanted, with_sections ? sections : nullptr);
            // The digits are the content before each write, followed by what the file holds in the
            // end.
            return r < 0 ? strerrorname_np(-r)
                         : numbers + text_of_file(path + "/device/sriov_numvfs").substr(0, 1);
        };
        // Going from 2 to the needed 6: the first write finds 2 and is refused, writing 0 finds 2
        // again, writing 6 finds 0, and 6 remains, which gives 2206. A card that already has 8 is
        // left alone, since that is enough.
        EXPECT_EQ(steps("a", "2", UINT32_MAX), "2206");
        EXPECT_EQ(steps("b", "8", UINT32_MAX), "8");
        EXPECT_EQ(steps("c", "0", UINT32_MAX, false), "0");
        EXPECT_EQ(steps("d", "4", 8), "4408");
        EXPECT_EQ(steps("e", "4", 0), "40");
        // The card has at most 9. Asking for 0 works without the attributes, but needing 6
        // doesn't.
        EXPECT_EQ(steps("f", "0", 10), "ERANGE");
        EXPECT_EQ(steps("g", nullptr, 0), "");
        EXPECT_EQ(steps("h", nullptr, UINT32_MAX), "ENOENT");
    });
}

} // namespace
