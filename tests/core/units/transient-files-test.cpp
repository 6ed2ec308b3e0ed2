#include "core/units/transient-files.h"

#include <sys/stat.h>

#include "tests/core/units/units-by-name.h"

struct TransientFiles : UnitsByName {
    TransientFiles() {
        LookupPaths &paths = m->lookup_paths;
        paths.transient = strdup(folder.path("transient").c_str());
        paths.persistent_control = strdup(folder.path("persistent").c_str());
        paths.runtime_control = strdup(folder.path("runtime").c_str());
    }
};

TEST_F(TransientFiles, EscapeWhatReadersWouldTakeForMore) {
    for (const auto &[value, flags, escaped] :
         std::initializer_list<std::tuple<const char *, UnitWriteFlags, const char *>>{
             {"5% $a \"b\"", UNIT_RUNTIME, "5% $a \"b\""},
             {"5%", UNIT_ESCAPE_SPECIFIERS, "5%%"},
             {"5% $a \"b\"", UNIT_ESCAPE_SPECIFIERS | UNIT_ESCAPE_EXEC_SYNTAX_ENV, "5%% $$a \\\"b\\\""},
             {"$a \"b\"", UNIT_ESCAPE_EXEC_SYNTAX, "$a \\\"b\\\""},
             {"a\nb", UNIT_ESCAPE_C, "a\\nb"}}) {
        OwnedString buffer;
        EXPECT_STREQ(unit_escape_setting(value, flags, Out(buffer)), escaped);
    }
    const OwnedStrings list = strv_new("a", "b %c");
    EXPECT_STREQ(OwnedString(unit_concat_strv(list.get(), UNIT_ESCAPE_SPECIFIERS)).get(), "\"a\" \"b %%c\"");
    EXPECT_STREQ(OwnedString(unit_concat_strv(nullptr, UNIT_RUNTIME)).get(), "");
}

TEST_F(TransientFiles, HoldOneSectionAfterTheOther) {
    Unit *u = make("a.service", UNIT_STUB);
    for (int round = 0; round < 2; round++) { // the second time begins anew
        ASSERT_EQ(unit_make_transient(u), 0);
        EXPECT_EQ(unit_write_setting(u, UNIT_ESCAPE_C, "X", "X=1"), 0); // for nowhere
        EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME, "Wants", "Wants=b.service\n"), 0);
        EXPECT_EQ(unit_write_settingf(u, UNIT_RUNTIME, "After", "After=%s", "b.service"), 0);
        EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME | UNIT_PRIVATE, "Type", "Type=oneshot"), 0);
        EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME | UNIT_PRIVATE, "User", "User=nobody"), 0);
        fflush(u->transient_file);
        EXPECT_EQ(
            text_of_file(folder.path("transient/a.service")),
            "# This is a transient unit file, created programmatically via the corvane API. Do not edit.\n"
            "[Unit]\nWants=b.service\nAfter=b.service\n\n[Service]\nType=oneshot\nUser=nobody\n");
    }
    struct stat status;
    EXPECT_TRUE(stat(folder.path("transient/a.service").c_str(), &status) == 0 && status.st_mode & 0004);
    EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME | UNIT_PRIVATE, "SetCredential", "SetCredential=a:b"), 0);
    EXPECT_TRUE(stat(folder.path("transient/a.service").c_str(), &status) == 0 && !(status.st_mode & 0077));
    EXPECT_EQ(unit_make_transient(make("a.target")), -EOPNOTSUPP);
}

TEST_F(TransientFiles, ExtendUnitsThatHaveFiles) {
    Unit *u = make("a.service");
    EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME, "CPUWeight", "X=1"), 0); // hidden by the next
    for (const char *data : {"CPUWeight=1", "CPUWeight=2"})
        EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME | UNIT_PERSISTENT | UNIT_PRIVATE, "CPUWeight", data), 0);
    EXPECT_EQ(text_of_file(folder.path("persistent/a.service.d/50-CPUWeight.conf")),
              "# This is a drop-in unit file extension, created via \"corvanectl set-property\"\n"
              "# or an equivalent operation. Do not edit.\n[Service]\nCPUWeight=2\n");
    EXPECT_EQ(strv_length(u->dropin_paths), 1u);
    EXPECT_FALSE(folder.has("runtime/a.service.d/50-CPUWeight.conf"));
    // Until the next boot another value may hold, for which the file for good makes room.
    const char *const over_lasting = "runtime/a.service.d/51-CPUWeight.conf";
    EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME, "CPUWeight", "CPUWeight=3"), 0);
    EXPECT_TRUE(folder.has(over_lasting));
    EXPECT_EQ(unit_write_setting(u, UNIT_PERSISTENT, "CPUWeight", "CPUWeight=4"), 0);
    EXPECT_FALSE(folder.has(over_lasting));
    EXPECT_EQ(strv_length(u->dropin_paths), 1u);
    EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME, "Description", "Description=x"), 0);
    EXPECT_TRUE(folder.has("runtime/a.service.d/50-Description.conf"));
    u->dropin_mtime = USEC_INFINITY; // another was written before the clock was set back
    EXPECT_EQ(unit_write_setting(u, UNIT_RUNTIME, "Description", "Description=y"), 0);
    EXPECT_EQ(u->dropin_mtime, USEC_INFINITY);

    Unit *transient = make("t.service");
    transient->transient = true;
    EXPECT_EQ(unit_write_setting(transient, UNIT_PERSISTENT, "Description", "Description=x"), 0);
    EXPECT_TRUE(folder.has("transient/t.service.d/50-Description.conf"));
    EXPECT_EQ(unit_write_setting(make("a.target"), UNIT_RUNTIME | UNIT_PRIVATE, "X", "X=1"), -EINVAL);
}
