/*
 * Checks the table that maps a key such as "Unit.After" to its parser, type argument and offset.
 * The first test walks the list of all keys and looks each one up again, so that list and lookup
 * can't drift apart. The second compares chosen entries field by field, and the third reads what
 * unit_dump_config_items() prints for people. Adding, renaming or removing a setting changes the
 * counts in the first test.
 */
#include "core/settings/settings-table.h"

#include "core/settings/setting-parsers.h"
#include "core/unit-types/service.h"

#include <gmock/gmock.h>
#include <map>
#include <string>

using namespace std::string_literals;

// The lookup takes a length beside the pointer, so callers can ask for shortened or lengthened
// keys. The result is null when there is no such key.
static const ConfigPerfItem *find(const std::string &key) {
    return load_fragment_gperf_lookup(key.c_str(), key.size());
}

TEST(SettingsTable, FindsEveryKeyOfItsListAndNothingElse) {
    std::map<std::string, int> sections;
    for (const char *key : each_nulstr(load_fragment_gperf_nulstr)) {
        const ConfigPerfItem *item = find(key);
        ASSERT_TRUE(item) << key;
        EXPECT_STREQ(item->key, key);
        // The section is what stands before the first dot: "Unit.After" counts for "Unit". Every
        // key in the list needs a dot, since the string is built from the range that ends there.
        sections[std::string(key, strchr(key, '.'))]++;
        // One character more or less must miss, which shows that the whole key is compared and not
        // just its hash or its beginning.
        EXPECT_FALSE(find(key + "x"s)) << key;
        EXPECT_FALSE(find(std::string(key, strlen(key) - 1))) << key;
    }
    // The maps must be equal, so an unexpected section fails as well as a wrong count. The numbers
    // add up to 1319 keys.
    EXPECT_EQ(sections, (std::map<std::string, int>{{"Unit", 116},
                                                    {"Service", 273},
                                                    {"Socket", 286},
                                                    {"Mount", 234},
                                                    {"Automount", 4},
                                                    {"Swap", 228},
                                                    {"Timer", 15},
                                                    {"Path", 10},
                                                    {"Slice", 68},
                                                    {"Scope", 79},
                                                    {"Install", 6}}));
    // "Unit.After" has 10 characters, so the "=" lies just behind the given length and must not be
    // looked at.
    EXPECT_TRUE(load_fragment_gperf_lookup("Unit.After=", 10)); // the key needs no end of its own
    EXPECT_FALSE(find(""));
    // Case counts: "Unit.After" is found above, "Unit.after" is not.
    EXPECT_FALSE(find("Unit.after"));
}

TEST(SettingsTable, LeadsEachSettingToItsPlace) {
    // Parsers are shared, and ltype tells them which setting is meant, as RLIMIT_NPROC does for
    // config_parse_rlimit. Service.StartLimitBurst stands in the section of services, yet its
    // offset is one within Unit. Install.WantedBy is a known key without a parser.
    const struct {
        const char *key;
        ConfigParserCallback parse;
        int ltype;
        size_t offset;
    } cases[] = {
        {"Unit.BindTo", config_parse_unit_deps, UNIT_BINDS_TO, 0},
        {"Service.Nice", config_parse_exec_nice, 0, offsetof(Service, exec_context)},
        {"Service.Slice", config_parse_unit_slice, 0, 0},
        {"Service.LimitNPROC", config_parse_rlimit, RLIMIT_NPROC, offsetof(Service, exec_context.rlimit)},
        {"Service.MemoryMax", config_parse_memory_limit, 0, offsetof(Service, cgroup_context)},
        {"Service.StartLimitBurst", config_parse_unsigned, 0, offsetof(Unit, start_ratelimit.burst)},
        {"Install.WantedBy", nullptr, 0, 0},
    };
    for (const auto &[key, parse, ltype, offset] : cases) {
        const ConfigPerfItem *item = find(key);
        ASSERT_TRUE(item) << key;
        EXPECT_EQ(item->parse, parse) << key;
        EXPECT_EQ(item->ltype, ltype) << key;
        EXPECT_EQ(item->offset, offset) << key;
    }
}

TEST(SettingsTable, PrintsWhatEachSettingTakes) {
    char *text = nullptr;
    size_t size = 0;
    FILE *f = open_memstream(&text, &size);
    unit_dump_config_items(f);
    // Closing comes before reading: text points to the finished, terminated buffer only after a
    // flush or close. The buffer belongs to the caller, who frees it once it is copied.
    fclose(f);
    const std::string list = text;
    free(text);
    EXPECT_THAT(list, testing::StartsWith("[Unit]\nDescription=STRING\n"));
    EXPECT_THAT(list,
                testing::HasSubstr("\n\n[Service]\nPIDFile=OTHER\nExecCondition=PATH [ARGUMENT [...]]\n"));
    EXPECT_THAT(list, testing::HasSubstr("\nAppArmorProfile=NOTSUPPORTED\n"));
    // Two neighbours in one string pin their order, too. The newline in front makes the match
    // begin at the start of a line, so a longer name with the same ending doesn't count.
    EXPECT_THAT(list, testing::HasSubstr("\nAssertIOPressure=CONDITION\nCollectMode=OTHER\n"));
    EXPECT_THAT(list, testing::HasSubstr("\nMemoryAccounting=BOOLEAN\nMemoryMin=LIMIT\n"));
    EXPECT_THAT(list, testing::Not(testing::HasSubstr("\nCapabilities=")));
}
