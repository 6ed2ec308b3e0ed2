/*
 * Checks how values travel between objects and bus messages: getters that write fields as
 * properties, maps that fill a record, printing as text, the reading of DNS servers, and log
 * settings changed through a broker. Apart from the last, the tests need no broker: a Letter is
 * filled first and then opened, which seals and rewinds it for the code under test. Filling must
 * therefore be finished before the first call of opened().
 */
#include "shared/bus/log-control.h"
#include "shared/bus/network-arguments.h"
#include "shared/bus/property-maps.h"
#include "shared/bus/property-printing.h"
#include "shared/bus/property-values.h"

#include "libcorvane/cv-id128/identifier.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/bus-peer.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/private-bus.h"

#include <sys/resource.h>

namespace {

// A message that is written first and then read.
class Letter {
public:
    Letter() {
        EXPECT_EQ(cv_bus_message_new_method_call(pair_.client.get(), Out(m_), nullptr, "/", "x.Y", "Z"), 0);
    }
    operator cv_bus_message *() const { return m_.get(); }
    // Sealing ends the writing and is done once, hence the check. Rewinding lets the same letter
    // be read again from the start, as the printing tests do.
    cv_bus_message *opened() const {
        if (!m_->sealed) {
            EXPECT_GE(cv_bus_message_seal(m_.get(), 1, 0), 0);
        }
        EXPECT_GE(cv_bus_message_rewind(m_.get(), true), 0);
        return m_.get();
    }

private:
    // Stands before m_ so that the message is released before the buses it was made on.
    BusPair pair_;
    OwnedMessage m_;
};

// Calls a getter with field as its userdata and reads the written value back. Value must have the
// size that the reading function uses for type: a 'b' needs an int, not a bool, and a 't' needs 64
// bits.
template <typename Value>
Value got(cv_bus_property_getter getter, const char *property, char type, void *field) {
    const Letter letter;
    EXPECT_GE(getter(nullptr, "/", "x.Y", property, letter, field, nullptr), 0) << property;
    Value value{};
    EXPECT_GT(cv_bus_message_read_basic(letter.opened(), type, &value), 0) << property;
    return value;
}

TEST(PropertyValues, AreFieldsOfTheObject) {
    bool yes = true;
    // On the bus -1 becomes false, just as 0 does.
    int tristates[] = {-1, 0, 1};
    EXPECT_EQ(got<int>(bus_property_get_bool, "B", 'b', &yes), 1);
    for (int &value : tristates)
        EXPECT_EQ(got<int>(bus_property_get_tristate, "T", 'b', &value), value > 0);

    // The getter receives the address of a pointer to the limits. The ending Soft picks rlim_cur,
    // a name without it rlim_max, and infinity goes out as UINT64_MAX.
    struct rlimit stored = {3, RLIM_INFINITY}, own, *limit = &stored;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &own), 0);
    EXPECT_EQ(got<uint64_t>(bus_property_get_rlimit, "LimitNOFILESoft", 't', &limit), 3u);
    EXPECT_EQ(got<uint64_t>(bus_property_get_rlimit, "LimitNOFILE", 't', &limit), UINT64_MAX);
    // Without stored limits the process's own ones are reported. The prefix Default does not
    // change which resource is meant.
    limit = nullptr;
    EXPECT_EQ(got<uint64_t>(bus_property_get_rlimit, "LimitNOFILESoft", 't', &limit), own.rlim_cur);
    EXPECT_EQ(got<uint64_t>(bus_property_get_rlimit, "DefaultLimitNOFILE", 't', &limit), own.rlim_max);

    for (cv_id128_t id : {cv_id128_t{}, CV_ID128("0123456789abcdef0123456789abcdef")}) {
        const Letter letter;
        ASSERT_GE(bus_property_get_id128(nullptr, "/", "x.Y", "Id", letter, &id, nullptr), 0);
        // Starts with all bits set, so that the zero id must really have been written to compare
        // equal.
        cv_id128_t back = CV_ID128("ffffffffffffffffffffffffffffffff");
        ASSERT_EQ(bus_map_id128(nullptr, "Id", letter.opened(), nullptr, &back), 0);
        EXPECT_TRUE(cv_id128_equal(id, back));
    }
    OwnedSet set;
    for (const char *text : {"b", "c", "a"})
        ASSERT_GE(set_put_strdup(InOut(set), text), 0);
    Set *field = set.get();
    const Letter letter;
    ASSERT_GE(bus_property_get_string_set(nullptr, "/", "x.Y", "S", letter, &field, nullptr), 0);
    OwnedStrings texts;
    ASSERT_EQ(bus_map_strv_sort(nullptr, "S", letter.opened(), nullptr, InOut(texts)), 0);
    EXPECT_STREQ(strv_join(texts.get(), " ").get(), "a b c");
}

TEST(PropertyMaps, FillARecord) {
    struct Record {
        OwnedString name, empty;
        OwnedStrings words;
        int count = 0, untouched = 4;
        bool flag = false;
        uint64_t size = 0;
        double ratio = 0;
    } record;
    // An empty string in the message must replace this old text with null.
    record.empty.reset(strdup("old"));
    // Values are written straight to these offsets, so a field must have room for the type in its
    // row. The empty row ends the table. Missing does not occur in the message, so its field keeps
    // the 4.
    const BusPropertiesMap map[] = {
        {"Name", "s", nullptr, offsetof(Record, name)},
        {"Empty", "s", nullptr, offsetof(Record, empty)},
        {"Words", "as", nullptr, offsetof(Record, words)},
        {"Count", "u", nullptr, offsetof(Record, count)},
        {"Flag", "b", nullptr, offsetof(Record, flag)},
        {"Size", "t", nullptr, offsetof(Record, size)},
        {"Ratio", "d", nullptr, offsetof(Record, ratio)},
        {"Missing", "i", nullptr, offsetof(Record, untouched)},
        {},
    };
    const Letter letter;
    // Other has no row in the map and is skipped with its whole structure. An object path is
    // accepted for "s" and a signed number for "u".
    ASSERT_GE(cv_bus_message_append(letter, "a{sv}", 8u, "Name", "o", "/n", "Other", "(su)", "x", 1u, "Empty",
                                    "s", "", "Words", "as", 2u, "a", "b", "Count", "i", -3, "Flag", "b", 1,
                                    "Size", "t", uint64_t(1) << 40, "Ratio", "d", 0.5),
              0);
    // BUS_MAP_STRDUP gives the record copies that it can own and free. BUS_MAP_BOOLEAN_AS_BOOL is
    // needed because a bus boolean is read as an int, while flag is a bool with less room.
    ASSERT_EQ(bus_message_map_all_properties(letter.opened(), map, BUS_MAP_STRDUP | BUS_MAP_BOOLEAN_AS_BOOL,
                                             nullptr, &record),
              0);
    EXPECT_STREQ(record.name.get(), "/n");
    EXPECT_FALSE(record.empty);
    EXPECT_STREQ(strv_join(record.words.get(), " ").get(), "a b");
    EXPECT_EQ(record.count, -3);
    EXPECT_TRUE(record.flag);
    EXPECT_EQ(record.size, uint64_t(1) << 40);
    EXPECT_EQ(record.ratio, 0.5);
    EXPECT_EQ(record.untouched, 4);

    // A peer's types don't decide how much is written.
    const Letter wide, number;
    // Eight bytes for the four of count would run into the next field, and a number where text
    // belongs would be taken for a pointer. Both are refused and the record keeps its former
    // values.
    ASSERT_GE(cv_bus_message_append(wide, "a{sv}", 1u, "Count", "t", UINT64_MAX), 0);
    ASSERT_GE(cv_bus_message_append(number, "a{sv}", 1u, "Name", "t", uint64_t(1)), 0);
    for (const Letter *odd : {&wide, &number})
        EXPECT_EQ(bus_message_map_all_properties(odd->opened(), map, BUS_MAP_STRDUP, nullptr, &record),
                  -EINVAL);
    EXPECT_EQ(record.count, -3);
    EXPECT_STREQ(record.name.get(), "/n");
}

std::string printed(const Letter &letter, std::vector<const char *> filter = {},
                    BusPrintPropertyFlags flags = {}, bus_message_print_t func = nullptr,
                    Set **found = nullptr) {
    // Must be worked out before the closing null goes in, because afterwards the vector is never
    // empty. Without a filter a null pointer is passed, not an empty list.
    const bool filtered = !filter.empty();
    filter.push_back(nullptr);
    testing::internal::CaptureStdout();
    EXPECT_EQ(bus_message_print_all_properties(letter.opened(), func,
                                               filtered ? const_cast<char **>(filter.data()) : nullptr, flags,
                                               found),
              0);
    return testing::internal::GetCapturedStdout();
}

TEST(PropertyPrinting, NamesTellWhatNumbersMean) {
    // The highest value means no limit, not set or no data depending on the property's name, and
    // is printed as a plain number when the name has no special meaning.
    constexpr uint64_t MAX = UINT64_MAX;
    // 90000000 microseconds are 90 seconds, 18 is octal 0022, and capabilities 3 are bits 0 and 1.
    // The namespace mask holds the permitted kinds, so 0 is full restriction and prints yes,
    // 0x7e020000 prints no, and 0x48000000 is 0x08000000 for ipc plus 0x40000000 for net.
    const struct {
        const char *name;
        char type;
        uint64_t value;
        const char *text;
    } cases[] = {
        {"MemoryMax", 't', MAX, "infinity"},
        {"EffectiveMemoryMax", 't', MAX, "infinity"},
        {"MemoryMax", 't', 5, "5"},
        {"MemoryCurrent", 't', MAX, "[not set]"},
        {"MemorySwapPeak", 't', MAX, "[not set]"},
        {"CPUUsageNSec", 't', MAX, "[not set]"},
        {"IPIngressBytes", 't', MAX, "[no data]"},
        {"IOReadBytes", 't', MAX, "[not set]"},
        {"LimitNOFILESoft", 't', MAX, "infinity"},
        {"Other", 't', MAX, "18446744073709551615"},
        {"CPUWeight", 't', 0, "idle"},
        {"CPUWeight", 't', MAX, "[not set]"},
        {"TimeoutStartUSec", 't', 90000000, "1min 30s"},
        {"TimeoutStopUSec", 't', MAX, "infinity"},
        {"ExecMainStartTimestamp", 't', 1700000000000000, "Tue 2023-11-14 22:13:20 UTC"},
        {"ExecMainStartTimestampMonotonic", 't', 17, "17"},
        {"CoredumpFilter", 't', 0x33, "0x33"},
        {"RestrictNamespaces", 't', 0, "yes"},
        {"RestrictNamespaces", 't', 0x7e020000, "no"},
        {"RestrictNamespaces", 't', 0x48000000, "ipc net"},
        {"MountFlags", 't', 1 << 20, "shared"},
        {"AmbientCapabilities", 't', 3, "cap_chown cap_dac_override"},
        {"UMask", 'u', 18, "0022"},
        {"UID", 'u', UINT32_MAX, "[not set]"},
        {"MainPID", 'u', 7, "7"},
        {"Status", 'i', uint32_t(-4), "-4"},
        {"Running", 'b', 1, "yes"},
    };
    run_in_child([&] {
        setenv("TZ", "UTC", true);
        for (const auto &[name, type, value, text] : cases) {
            const Letter letter;
            const char signature[] = {type, 0};
            ASSERT_GE(cv_bus_message_open_container(letter, 'a', "{sv}"), 0);
            ASSERT_GE(cv_bus_message_open_container(letter, 'e', "sv"), 0);
            ASSERT_GE(cv_bus_message_append_basic(letter, 's', name), 0);
            ASSERT_GE(cv_bus_message_open_container(letter, 'v', signature), 0);
            // For 'u', 'i' and 'b' four bytes are read from the 64-bit value, which is its low
            // half on a little-endian machine; there uint32_t(-4) reads as -4.
            ASSERT_GE(cv_bus_message_append_basic(letter, type, &value), 0);
            for (int i = 0; i < 3; ++i)
                ASSERT_GE(cv_bus_message_close_container(letter), 0);
            EXPECT_EQ(printed(letter), std::string(name) + "=" + text + "\n");
        }
    });
}

TEST(PropertyPrinting, SelectsAndLists) {
    const Letter letter;
    ASSERT_GE(cv_bus_message_append(letter, "a{sv}", 7u, "Id", "s", "a.service", "Names", "as", 2u, "a b",
                                    "c", "Empty", "s", "", "Lines", "s", "a\nb", "Key", "ay", 2u, 0xab, 0x01,
                                    "Words", "au", 1u, 255u, "Pair", "(uu)", 1u, 2u),
              0);
    // Text with a space is quoted, text with a line break is not shown, bytes become hex pairs and
    // 32-bit numbers eight digits, so 255 is 000000ff. Empty and Pair are left out of the plain
    // listing.
    const std::string all = "Id=a.service\nNames=\"a b\" c\nLines=[unprintable]\nKey=ab01\nWords=000000ff\n";
    OwnedSet found;
    // Returning 0 leaves a property to the usual printing. A positive result says it was handled,
    // and then the value must have been consumed, as the skip does here, or reading would go on in
    // the middle of it.
    const auto own_way = [](const char *name, const char *, cv_bus_message *m, BusPrintPropertyFlags) {
        if (strcmp(name, "Pair") != 0)
            return 0;
        printf("own %s\n", name);
        return cv_bus_message_skip(m, "(uu)") < 0 ? -EBADMSG : 1;
    };
    EXPECT_EQ(printed(letter, {}, {}, nullptr, InOut(found)), all);
    // Names are collected for unprinted properties too: five lines above, seven names here.
    EXPECT_EQ(set_size(found.get()), 7u);
    EXPECT_EQ(printed(letter, {}, {}, own_way), all + "own Pair\n");
    EXPECT_EQ(printed(letter, {"Empty", "Pair"}, BUS_PRINT_PROPERTY_SHOW_EMPTY),
              "Empty=\nPair=[unprintable]\n");
    EXPECT_EQ(printed(letter, {"Id"}, BUS_PRINT_PROPERTY_ONLY_VALUE), "a.service\n");
    EXPECT_EQ(printed(letter, {"Id=a.service"}), "Id=a.service\n");
    EXPECT_EQ(printed(letter, {"Id=b.service", "I"}), "");
}

TEST(NetworkArguments, AreChecked) {
    const struct {
        int family;
        std::vector<uint8_t> bytes;
        int port, result, stored_port;
    } cases[] = {
        {AF_INET, {192, 0, 2, 1}, 53, 0, 0},       {AF_INET, {192, 0, 2, 1}, 5353, 0, 5353},
        {AF_INET, {127, 0, 0, 53}, 0, -EINVAL, 0}, {AF_INET, {0, 0, 0, 0}, 0, -EINVAL, 0},
        {AF_INET, {1, 2, 3}, 0, -EINVAL, 0},       {AF_INET6, {1, 2, 3, 4}, 0, -EINVAL, 0},
        {AF_UNIX, {1, 2, 3, 4}, 0, -EINVAL, 0},
    };
    for (const auto &[family, bytes, port, result, stored_port] : cases) {
        const Letter letter;
        ASSERT_GE(cv_bus_message_open_container(letter, 'a', "(iayqs)"), 0);
        ASSERT_GE(cv_bus_message_open_container(letter, 'r', "iayqs"), 0);
        ASSERT_GE(cv_bus_message_append(letter, "i", family), 0);
        ASSERT_GE(cv_bus_message_append_array(letter, 'y', bytes.data(), bytes.size()), 0);
        ASSERT_GE(cv_bus_message_append(letter, "qs", port, "name"), 0);
        ASSERT_GE(cv_bus_message_close_container(letter), 0);
        ASSERT_GE(cv_bus_message_close_container(letter), 0);
        InAddrFull **servers = nullptr;
        size_t count = 0;
        BusError error;
        EXPECT_EQ(bus_message_read_dns_servers(letter.opened(), &error, true, &servers, &count), result)
            << family << " " << port;
        EXPECT_EQ(cv_bus_error_has_name(&error, BUS_ERROR_INVALID_ARGS) > 0, result < 0);
        if (result == 0) {
            ASSERT_EQ(count, 1u);
            EXPECT_EQ(servers[0]->port, stored_port);
            EXPECT_STREQ(servers[0]->server_name, "name");
            // The caller owns the entries and the array, and frees them separately.
            in_addr_full_free(servers[0]);
            free(servers);
        }
    }
}

TEST(LogControl, IsReadAndChangedOverTheBus) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    run_in_child([&] {
        const BusPeer daemon(
            broker.address(), {"test.Daemon"}, [](cv_bus_message *) { return 0; },
            [](cv_bus *bus) { EXPECT_EQ(bus_add_implementation(bus, &log_control_object, nullptr), 0); });
        const OwnedBus bus = connect_to(broker.address());
        // The rows build on each other: then is what a query prints afterwards, so a refused
        // change shows the value set before it, as 8 leaves warning. Levels may be given by name
        // or by number, 4 being warning.
        const struct {
            const char *verb, *value;
            int result;
            const char *then, *message;
        } cases[] = {
            {"log-level", "notice", 0, "notice\n", ""},
            {"service-log-level", "4", 0, "warning\n", ""},
            {"log-level", "8", -EINVAL, "warning\n", "\"8\" is not a valid log level.\n"},
            {"log-level", "info", 0, "info\n", ""},
            {"log-target", "nowhere", -EINVAL, "console\n",
             "Failed to set log target of test.Daemon to nowhere: Invalid log target 'nowhere'\n"},
            {"log-target", "null", 0, "null\n", ""},
            {"log-target", "console", 0, "console\n", ""},
        };
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_CONSOLE), 0);
        for (const auto &[verb, value, result, then, message] : cases) {
            const std::string told = errors_of(
                [&] { EXPECT_EQ(verb_log_control_common(bus.get(), "test.Daemon", verb, value), result); });
            EXPECT_NE(told.find(message), told.npos) << told;
            testing::internal::CaptureStdout();
            // With a null value the same verb reads the setting and prints it.
            EXPECT_EQ(verb_log_control_common(bus.get(), "test.Daemon", verb, nullptr), 0);
            EXPECT_EQ(testing::internal::GetCapturedStdout(), then) << verb << " " << value;
        }
    });
}

} // namespace
