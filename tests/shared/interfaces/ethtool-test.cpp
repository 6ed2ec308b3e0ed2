/*
 * Tests the ethtool helpers against a pretended card and, in one test, a real tap interface. The
 * ioctl() defined here stands in front of the library's: ethtool requests for "card0" end in the
 * global card, others go on to the real function. Most tests fill the card's records, call a
 * setter through writes(), and check both how many writes arrived and what they left. The card
 * outlives a test, so what one test leaves there is still present for a later one in the same
 * process. The last tests cover the name tables and the parsers for settings.
 */
#include "shared/interfaces/ethtool.h"

#include "basic/io/descriptor.h"
#include "fundamental/memory-blocks.h"
#include "shared/interfaces/ethtool-settings.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <cstring>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <linux/ethtool.h>
#include <linux/if_tun.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <stdarg.h>
#include <sys/ioctl.h>

using std::string;
using testing::HasSubstr;

namespace {

// A card with everything that virtual ones lack: the requests for "card0" end here.
struct Card {
    ethtool_ringparam ring{};
    ethtool_channels channels{};
    ethtool_pauseparam pause{};
    ethtool_coalesce coalesce{};
    ethtool_wolinfo wol{};
    ethtool_cmd link{}; // an old driver
    string permanent_address;
    int n_writes = 0;

    // The record comes by value, so the caller's command can be put into the copy without touching
    // the card. The buffer behind the request must have room for the whole record.
    template <typename Record> int read(void *to, Record record) {
        record.cmd = *static_cast<uint32_t *>(to);
        memcpy(to, &record, sizeof record);
        return 0;
    }
    // The whole record is replaced, so a setter has to send back the values it read for whatever
    // it doesn't mean to change. A write counts even if it changes nothing, which lets the tests
    // catch needless ones.
    template <typename Record> int write(const void *from, Record &record) {
        memcpy(static_cast<void *>(&record), from, sizeof record);
        n_writes++;
        return 0;
    }
    // Every ethtool request begins with its command as a 32-bit number, so that can be read before
    // the type of the rest is known.
    int answer(void *request) {
        switch (*static_cast<uint32_t *>(request)) {
        case ETHTOOL_GRINGPARAM:
            return read(request, ring);
        case ETHTOOL_SRINGPARAM:
            return write(request, ring);
        case ETHTOOL_GCHANNELS:
            return read(request, channels);
        case ETHTOOL_SCHANNELS:
            return write(request, channels);
        case ETHTOOL_GPAUSEPARAM:
            return read(request, pause);
        case ETHTOOL_SPAUSEPARAM:
            return write(request, pause);
        case ETHTOOL_GCOALESCE:
            return read(request, coalesce);
        case ETHTOOL_SCOALESCE:
            return write(request, coalesce);
        case ETHTOOL_GWOL:
            return read(request, wol);
        case ETHTOOL_SWOL:
            return write(request, wol);
        case ETHTOOL_GSET:
            return read(request, link);
        case ETHTOOL_SSET:
            return write(request, link);
        // The bytes go right behind the fixed part of the record, so the caller must have reserved
        // room for them. An empty string gives size 0, which stands for a card without a permanent
        // address.
        case ETHTOOL_GPERMADDR: {
            auto *address = static_cast<ethtool_perm_addr *>(request);
            address->size = static_cast<uint32_t>(permanent_address.size());
            memcpy(address->data, permanent_address.data(), permanent_address.size());
            return 0;
        }
        default:
            // ETHTOOL_GLINKSETTINGS ends here too, which makes the link helpers fall back on the
            // older GSET and SSET.
            errno = EOPNOTSUPP;
            return -1;
        }
    }
} card;

} // namespace

// C linkage and the same name let calls from the tested code resolve to this function. RTLD_NEXT
// then finds the definition that would have been used without it, and the static keeps that lookup
// to a single time.
extern "C" int ioctl(int fd, unsigned long request, ...) {
    static const auto real = reinterpret_cast<int (*)(int, unsigned long, ...)>(dlsym(RTLD_NEXT, "ioctl"));
    va_list arguments;
    va_start(arguments, request);
    void *argument = va_arg(arguments, void *);
    va_end(arguments);
    const auto *interface = static_cast<ifreq *>(argument);
    // The request is compared first, because only then is the argument known to be an ifreq. For
    // other requests it may be a number or point to something else, and its name must not be read.
    return request == SIOCETHTOOL && strcmp(interface->ifr_name, "card0") == 0
               ? card.answer(interface->ifr_data)
               : real(fd, request, argument);
}

namespace {

// MAX is a zero that counts as set. Ring sizes and channel counts take it as "as many as the card
// has"; for coalescing the same value is a plain 0.
constexpr OptionalU32 UNSET = {}, MAX = {0, true};
constexpr OptionalU32 wanted(uint32_t value) { return {value, true}; }

class Ethtool : public testing::Test {
protected:
    // The helpers open the socket on first use and store it in fd, so one socket serves the whole
    // test and is closed here.
    ~Ethtool() { safe_close(fd); }
    // How often the card was written to.
    int writes(const std::function<int()> &body) {
        // Starting from zero makes the result the writes of this body alone. An error takes the
        // place of the count.
        card.n_writes = 0;
        const int r = body();
        return r < 0 ? r : card.n_writes;
    }
    int fd = -EBADF;
};

TEST_F(Ethtool, CountsStayWithinWhatTheCardHas) {
    card.ring = {.cmd = 0,
                 .rx_max_pending = 4096,
                 .rx_mini_max_pending = 0,
                 .rx_jumbo_max_pending = 0,
                 .tx_max_pending = 256,
                 .rx_pending = 512,
                 .rx_mini_pending = 0,
                 .rx_jumbo_pending = 0,
                 .tx_pending = 256};
    const auto resize = [&](OptionalU32 rx, OptionalU32 tx) {
        const EthtoolRingSizes sizes = {.rx = rx, .rx_mini = {}, .rx_jumbo = {}, .tx = tx};
        return writes([&] { return ethtool_set_nic_buffer_size(&fd, "card0", &sizes); });
    };
    // With nothing to set no socket is even opened, so fd keeps its starting value.
    EXPECT_EQ(resize(UNSET, UNSET), 0);
    EXPECT_EQ(fd, -EBADF);
    EXPECT_EQ(resize(MAX, UNSET), 1);
    EXPECT_EQ(card.ring.rx_pending, 4096u);
    // 9000 is cut to 4096 and 300 to 256. Both are what the card already has, so nothing is
    // written.
    EXPECT_EQ(resize(wanted(9000), wanted(300)), 0);
    // Only rx differs, since tx already stands at its maximum of 256. One write carries both.
    EXPECT_EQ(resize(wanted(100), MAX), 1);
    EXPECT_EQ(card.ring.rx_pending, 100u);
    EXPECT_EQ(card.ring.tx_pending, 256u);

    card.channels.max_combined = 8;
    const EthtoolChannels channels = {.rx = {}, .tx = {}, .other = {}, .combined = wanted(9)};
    // 9 is cut to the 8 channels that the card offers; it has 0 in use, so a write is due.
    EXPECT_EQ(writes([&] { return ethtool_set_channels(&fd, "card0", &channels); }), 1);
    EXPECT_EQ(card.channels.combined_count, 8u);
}

TEST_F(Ethtool, OnlyDifferencesAreWritten) {
    card.pause = {.cmd = 0, .autoneg = 1, .rx_pause = 0, .tx_pause = 1};
    // The three numbers are rx, tx and autonegotiation, and -1 leaves a value alone. The two given
    // here match the card.
    EXPECT_EQ(writes([&] { return ethtool_set_flow_control(&fd, "card0", -1, 1, 1); }), 0);
    // tx is left at 1, while rx and autonegotiation both change in a single write.
    EXPECT_EQ(writes([&] { return ethtool_set_flow_control(&fd, "card0", 1, -1, 0); }), 1);
    EXPECT_EQ(card.pause.rx_pause, 1u);
    EXPECT_EQ(card.pause.tx_pause, 1u);
    EXPECT_EQ(card.pause.autoneg, 0u);

    EthtoolCoalesce coalesce = {};
    // These two need -1 for "leave alone", as the 0 from the empty braces would mean "off". The
    // optional numbers are unset by default.
    coalesce.use_adaptive_rx_coalesce = coalesce.use_adaptive_tx_coalesce = -1;
    const auto write = [&] {
        return writes([&] { return ethtool_set_nic_coalesce_settings(&fd, "card0", &coalesce); });
    };
    EXPECT_EQ(write(), 0);
    coalesce.use_adaptive_tx_coalesce = 1;
    coalesce.tx_coalesce_usecs_high = wanted(7);
    // The setting is in microseconds and the card's field in seconds, rounded up: 1000001 becomes
    // 2.
    coalesce.rate_sample_interval = wanted(1000001);
    EXPECT_EQ(write(), 1);
    // The same settings again find no difference, which also shows that the rounded interval is
    // compared after its conversion.
    EXPECT_EQ(write(), 0);
    EXPECT_EQ(card.coalesce.use_adaptive_tx_coalesce, 1u);
    EXPECT_EQ(card.coalesce.tx_coalesce_usecs_high, 7u);
    EXPECT_EQ(card.coalesce.rate_sample_interval, 2u);
}

TEST_F(Ethtool, WakesWithAPasswordWhereItCan) {
    const uint8_t password[] = {1, 2, 3, 4, 5, 6};
    const auto set = [&](uint32_t options, const uint8_t *secret) {
        return writes([&] { return ethtool_set_wol(&fd, "card0", options, secret); });
    };
    card.wol.supported = WAKE_MAGIC | WAKE_PHY;
    EXPECT_EQ(set(WOL_UNSET, nullptr), 0);
    // A password alone is no reason to write as long as the card can't use one.
    EXPECT_EQ(set(WOL_UNSET, password), 0);
    // The card supports neither ARP nor passwords at this point, so both are dropped and only the
    // magic packet is left. The password must not reach the record either.
    EXPECT_EQ(set(WOL_MAGIC | WOL_ARP | WOL_SECUREON, password), 1);
    EXPECT_EQ(card.wol.wolopts, uint32_t(WAKE_MAGIC));
    EXPECT_EQ(card.wol.sopass[0], 0);
    card.wol.supported |= WAKE_MAGICSECURE;
    // Now that the card supports it, the password alone adds the secure option and keeps the magic
    // packet that was already on.
    EXPECT_EQ(set(WOL_UNSET, password), 1);
    EXPECT_EQ(card.wol.wolopts, uint32_t(WAKE_MAGIC | WAKE_MAGICSECURE));
    EXPECT_EQ(memcmp(card.wol.sopass, password, sizeof password), 0);
    EXPECT_EQ(set(WOL_UNSET, password), 0);
    // The options equal those on the card, and a missing password means that the stored one stays,
    // so there is nothing to write.
    EXPECT_EQ(set(WOL_MAGIC | WOL_SECUREON, nullptr), 0);
    // 0 turns everything off, unlike WOL_UNSET, which asks for nothing.
    EXPECT_EQ(set(0, nullptr), 1);
    EXPECT_EQ(card.wol.wolopts, 0u);
}

TEST_F(Ethtool, OldDriversKnowTheFirstLinkModes) {
    card.link = {};
    card.link.autoneg = 1;
    // The old record has one 32-bit word for the advertised modes, so the test keeps to bits of
    // the first word.
    const uint32_t none[N_ADVERTISE] = {}, some[N_ADVERTISE] = {0x30};
    const auto set = [&](int autonegotiation, const uint32_t *advertise, uint64_t speed, int duplex = -1,
                         uint8_t mdi = 0) {
        return writes([&] {
            return ethtool_set_glinksettings(&fd, "card0", autonegotiation, advertise, speed, duplex, -1,
                                             mdi);
        });
    };
    // Nothing is asked for: -1, no modes and speed 0 leave the card alone.
    EXPECT_EQ(set(-1, none, 0), 0);
    // A fixed speed with no modes to advertise switches autonegotiation off. 100001 Mb/s is 1 *
    // 65536 + 34465, so the record's high half has to be used as well.
    EXPECT_EQ(set(-1, none, 100000000001), 1); // more than 16 bits of Mb/s, rounded up
    EXPECT_EQ(card.link.autoneg, 0);
    EXPECT_EQ(ethtool_cmd_speed(&card.link), 100001u);
    // Modes to advertise win over the 0 given for autonegotiation. It is switched on, and the
    // speed of 10 Mb/s and the full duplex are passed over, so the card keeps 100001 and duplex 0.
    EXPECT_EQ(set(0, some, 10000000, 1), 1);
    EXPECT_EQ(card.link.autoneg, 1);
    EXPECT_EQ(card.link.advertising, 0x30u);
    EXPECT_EQ(card.link.duplex, 0);
    EXPECT_EQ(ethtool_cmd_speed(&card.link), 100001u);
    EXPECT_EQ(set(1, some, 0), 0);
    // The control field is still 0, which means that the driver can't set the wiring, so the wish
    // is dropped. Once the field holds a real mode the same call writes.
    EXPECT_EQ(set(-1, none, 0, -1, ETH_TP_MDI_X), 0);
    card.link.eth_tp_mdix_ctrl = ETH_TP_MDI_AUTO;
    EXPECT_EQ(set(-1, none, 0, -1, ETH_TP_MDI_X), 1);
    EXPECT_EQ(card.link.eth_tp_mdix_ctrl, ETH_TP_MDI_X);

    uint64_t speed;
    // Unknown is a marker and not a number of Mb/s. It must come back as UINT64_MAX and not be
    // multiplied into bits per second. Results that aren't wanted are passed as null.
    ethtool_cmd_speed_set(&card.link, static_cast<uint32_t>(SPEED_UNKNOWN));
    EXPECT_EQ(ethtool_get_link_info(&fd, "card0", nullptr, &speed, nullptr, nullptr), 0);
    EXPECT_EQ(speed, UINT64_MAX);
}

TEST_F(Ethtool, PermanentAddressesMayBeMissing) {
    hw_addr_data address;
    // A null in place of the descriptor is allowed here. The card has no address yet, hence
    // -ENODATA.
    EXPECT_EQ(ethtool_get_permanent_hw_addr(nullptr, "card0", &address), -ENODATA);
    // Interface names hold at most 15 characters. A longer one must be refused, or a cut-off name
    // could reach some other interface.
    EXPECT_EQ(ethtool_get_permanent_hw_addr(nullptr, "a-name-that-would-be-cut-off", &address), -ENODEV);
    // The length is given because the bytes contain zeros; without it the string would end after
    // the first byte.
    card.permanent_address = string("\2\0\0\0\0\1", 6);
    EXPECT_EQ(ethtool_get_permanent_hw_addr(nullptr, "card0", &address), 0);
    EXPECT_STREQ(hw_addr_text(&address).text, "02:00:00:00:00:01");
}

TEST_F(Ethtool, ChangesARealInterface) {
    // A network namespace of its own keeps the name tap0 free and the machine's interfaces
    // untouched. The helpers' socket is opened in here too, which matters because a socket belongs
    // to the namespace it was made in.
    run_isolated({.namespaces = CLONE_NEWNET}, [&] {
        // The interface lives only as long as this descriptor is open.
        const OwnedFd tap(open("/dev/net/tun", O_RDWR | O_CLOEXEC));
        ifreq request = {};
        strcpy(request.ifr_name, "tap0");
        request.ifr_flags = IFF_TAP | IFF_NO_PI;
        if (!tap || ioctl(tap.get(), TUNSETIFF, &request) < 0)
            GTEST_SKIP() << "no tap interfaces here: " << strerror(errno);

        OwnedString driver;
        EXPECT_EQ(ethtool_get_driver(&fd, "tap0", Out(driver)), 0);
        EXPECT_STREQ(driver.get(), "tun");
        EXPECT_EQ(ethtool_get_driver(&fd, "nothing", Out(driver)), -ENODEV);

        // Bit 15 of the second word is link mode 47, beyond the 32 that the old record can hold,
        // so this needs the newer request.
        const uint32_t none[N_ADVERTISE] = {}, some[N_ADVERTISE] = {0, 1u << 15};
        EXPECT_EQ(
            ethtool_set_glinksettings(&fd, "tap0", -1, none, 2500000000, DUP_HALF, NET_DEV_PORT_FIBRE, 0), 0);
        int autonegotiation;
        uint64_t speed;
        Duplex duplex;
        EthernetPort port;
        const auto read = [&] {
            return ethtool_get_link_info(&fd, "tap0", &autonegotiation, &speed, &duplex, &port);
        };
        EXPECT_EQ(read(), 0);
        EXPECT_EQ(autonegotiation, 0);
        EXPECT_EQ(speed, 2500000000u);
        EXPECT_EQ(duplex, DUP_HALF);
        EXPECT_EQ(port, NET_DEV_PORT_FIBRE);
        // Advertising a mode turns autonegotiation on again after the fixed speed had turned it
        // off.
        EXPECT_EQ(ethtool_set_glinksettings(&fd, "tap0", -1, some, 0, -1, -1, 0), 0);
        EXPECT_EQ(read(), 0);
        EXPECT_EQ(autonegotiation, 1);

        // The tun driver lets checksum offload be switched on only after the tap's owner has
        // agreed to take packets without checksums.
        ASSERT_EQ(ioctl(tap.get(), TUNSETOFFLOAD, TUN_F_CSUM), 0);
        // Scattered packets, and checksums under whatever name this kernel has for them.
        const auto is_on = [&](uint32_t command) {
            // 2 is neither on nor off, so an answer that was never filled in fails either
            // comparison. The request still carries the name tap0.
            ethtool_value value = {command, 2};
            request.ifr_data = reinterpret_cast<char *>(&value);
            EXPECT_EQ(ioctl(fd, SIOCETHTOOL, &request), 0);
            return value.data;
        };
        int features[N_ETHTOOL_FEATURES];
        // -1 leaves a feature alone, so the first call has nothing to change.
        std::fill(std::begin(features), std::end(features), -1);
        EXPECT_EQ(ethtool_set_features(&fd, "tap0", features), 0);
        features[0] = features[5] = 0;
        EXPECT_EQ(ethtool_set_features(&fd, "tap0", features), 0);
        EXPECT_EQ(is_on(ETHTOOL_GSG), 0u);
        // Entry 0 switches scattering, as ETHTOOL_GSG shows. Entry 62 reaches the checksum feature
        // through a prefix of its name.
        features[0] = features[62] = 1;
        EXPECT_EQ(ethtool_set_features(&fd, "tap0", features), 0);
        EXPECT_EQ(is_on(ETHTOOL_GSG), 1u);
        EXPECT_EQ(is_on(ETHTOOL_GTXCSUM), 1u);
        features[62] = 0;
        EXPECT_EQ(ethtool_set_features(&fd, "tap0", features), 0);
        EXPECT_EQ(is_on(ETHTOOL_GTXCSUM), 0u);
        // Entry 62 still says off at this point, and the exact name goes before it.
        features[2] = 1; // by its own name: the prefix leaves it alone
        EXPECT_EQ(ethtool_set_features(&fd, "tap0", features), 0);
        EXPECT_EQ(is_on(ETHTOOL_GTXCSUM), 1u);
    });
}

TEST(EthtoolNames, AreThoseOfTheKernel) {
    EXPECT_STREQ(ethtool_link_mode_bit_to_string(ETHTOOL_LINK_MODE_100000baseCR2_Full_BIT),
                 "100000basecr2-full");
    EXPECT_STREQ(ethtool_link_mode_bit_to_string(ETHTOOL_LINK_MODE_10baseT1L_Full_BIT), "10baset1l-full");
    // 98 is the last bit that has a name, so 99 gives null.
    EXPECT_EQ(ethtool_link_mode_bit_from_string("800000basevr8-full"), 98);
    EXPECT_EQ(ethtool_link_mode_bit_to_string(99), nullptr);
    EXPECT_EQ(ethtool_link_mode_bit_from_string("1baset"), -EINVAL);
    EXPECT_STREQ(mdi_to_string(ETH_TP_MDI_X), "mdi-x");
    EXPECT_EQ(port_from_string("fibre"), NET_DEV_PORT_FIBRE);
    // 0x21 is 0x01 for phy and 0x20 for magic. No options at all read "off", while unset options
    // give no text and the return value 0.
    for (const auto &[options, text] : std::initializer_list<std::pair<uint32_t, const char *>>{
             {0x21, "phy,magic"}, {0, "off"}, {WOL_UNSET, nullptr}}) {
        OwnedString names;
        EXPECT_EQ(wol_options_to_string_alloc(options, Out(names)), text != nullptr);
        EXPECT_STREQ(names.get(), text);
    }
}

// Gives a parser several lines, and the messages that it has for them.
template <typename Target>
string parse(ConfigParserCallback parser, Target *target, std::initializer_list<const char *> values,
             const char *setting = "Setting") {
    return errors_of([&] {
        // The parser must return 0 for bad values as well: they are reported in a message and
        // passed over, so one wrong line doesn't stop the reading.
        for (const char *value : values)
            EXPECT_EQ(parser(nullptr, "test", 1, "Link", 1, setting, 0, value, target, nullptr), 0);
    });
}

TEST(EthtoolSettings, AreRead) {
    uint32_t wol = WOL_UNSET;
    // The lines add up: magic 0x20 and unicast 0x02, then arp 0x10, make 0x32.
    EXPECT_EQ(parse(config_parse_wol, &wol, {"magic unicast", "arp"}), "");
    EXPECT_EQ(wol, 0x32u);
    // The unknown word is skipped but phy from the same line is kept, which adds 0x01.
    EXPECT_THAT(parse(config_parse_wol, &wol, {"phy none"}),
                HasSubstr("Unknown wake-on-lan mode 'none', ignoring."));
    EXPECT_EQ(wol, 0x33u);
    // "off" clears what earlier lines gathered.
    EXPECT_EQ(parse(config_parse_wol, &wol, {"off"}), "");
    EXPECT_EQ(wol, 0u);

    uint32_t modes[N_ADVERTISE] = {};
    // The first name is bit 0 of word 0. The last is bit 98, and 98 = 3 * 32 + 2 puts it into word
    // 3 as the value 4. The bad word between them costs neither.
    EXPECT_THAT(parse(config_parse_advertise, modes, {"10baset-half bad", "800000basevr8-full"}),
                HasSubstr("Failed to parse advertise mode, ignoring: bad"));
    EXPECT_EQ(modes[0], 1u);
    EXPECT_EQ(modes[3], 4u);
    // An empty value clears the modes gathered so far.
    EXPECT_EQ(parse(config_parse_advertise, modes, {""}), "");
    EXPECT_EQ(modes[3], 0u);

    uint8_t mdi = 9;
    // "crossover" is another name for mdi-x. Names are compared with their case, so "MDI" is
    // refused and the earlier value stays.
    EXPECT_THAT(parse(config_parse_mdi, &mdi, {"crossover", "MDI"}),
                HasSubstr("Failed to parse Setting= setting, ignoring assignment: MDI"));
    EXPECT_EQ(mdi, ETH_TP_MDI_X);
    Duplex duplex = _DUP_INVALID;
    // An empty value is no reset here: it is reported, and "full" stays.
    EXPECT_THAT(parse(config_parse_duplex, &duplex, {"full", ""}),
                HasSubstr("Failed to parse duplex setting, ignoring: "));
    EXPECT_EQ(duplex, DUP_FULL);
}

TEST(EthtoolSettings, NumbersHaveTheirBounds) {
    struct Case {
        ConfigParserCallback parser;
        const char *setting, *value;
        OptionalU32 result;
        const char *message;
    };
    // A value that differs from the other results, so a refused setting can be seen to leave its
    // target as it was.
    constexpr OptionalU32 OLD = {5, true};
    constexpr auto count = config_parse_ring_buffer_or_channel, number = config_parse_coalesce_u32,
                   time = config_parse_coalesce_sec;
    // A count of 0 is refused because a set 0 already means "max". Times are stored as
    // microseconds in 32 bits: 5s is 5000000, while 2h would be 7200000000 and exceeds 4294967295.
    // A time of 0 is fine for RxCoalesceSec but not for the statistics interval.
    for (const auto &[parser, setting, value, result, message] : std::initializer_list<Case>{
             {count, "Rx", "max", MAX, ""},
             {count, "Rx", "0x10", wanted(16), ""},
             {count, "Rx", "0", OLD, "Invalid Rx= value, ignoring: 0"},
             {count, "Rx", "x", OLD, "Failed to parse Rx=, ignoring: x"},
             {count, "Rx", "", UNSET, ""},
             {number, "Frames", "0", wanted(0), ""},
             {time, "RxCoalesceSec", "5s", wanted(5000000), ""},
             {time, "RxCoalesceSec", "0", wanted(0), ""},
             {time, "RxCoalesceSec", "2h", OLD, "Too large RxCoalesceSec= value, ignoring: 2h"},
             {time, "StatisticsBlockCoalesceSec", "0", OLD,
              "Invalid StatisticsBlockCoalesceSec= value, ignoring: 0"}}) {
        OptionalU32 target = OLD;
        EXPECT_THAT(parse(parser, &target, {value}, setting), HasSubstr(message));
        EXPECT_EQ(target.set, result.set) << setting << value;
        EXPECT_EQ(target.value, result.value) << setting << value;
    }
}

} // namespace
