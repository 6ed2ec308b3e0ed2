// How a unit's processes run, as clients see it.
#include "core/bus/object-tables.h"
#include "core/execution/execution-queries.h"
#include "tests/core/bus/bus-settings.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

using testing::HasSubstr;

// Checks the execution properties that a client gets for a service, against the settings in its
// unit file. properties() loads the unit and turns its whole table of properties into one text,
// from which value() cuts the part of a single name. The tests look in that part for types
// followed by values, first for settings that are given, then for those left out, and last for
// secrets asked for by a client that isn't root.
struct ExecutionProperties : BusSettings {
    // The value of a property, as in "s{STRING"x";}".
    std::string value(const std::string &all, const std::string &name) {
        const std::string key = "STRING\"" + name + "\";VARIANT";
        // The search for the end starts at the key, behind the property's own DICT_ENTRY, and so
        // stops at the next property. The last property has none after it; substr() then cuts at
        // the end of the text.
        const size_t start = all.find(key), end = all.find("DICT_ENTRY", start);
        EXPECT_NE(start, std::string::npos) << name;
        return all.substr(start + key.size(), end - start - key.size());
    }
    std::string properties(const std::string &settings) {
        // The text is appended behind ExecStart=, so it must consist of whole lines for the
        // [Service] section.
        Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\n" + settings);
        return shown(u, bus_exec_vtable, unit_get_exec_context(u));
    }
};

TEST_F(ExecutionProperties, WhatTheFileSays) {
    const std::string all = properties("WorkingDirectory=-~\n"
                                       "EnvironmentFile=-/etc/x\n"
                                       "BindPaths=/a:/b\n"
                                       "BindReadOnlyPaths=-/c:/d:norbind\n"
                                       "SystemCallFilter=~read:EPERM write\n"
                                       "RestrictAddressFamilies=AF_UNIX\n"
                                       "SetCredential=a:b\\x01\n"
                                       "LoadCredentialEncrypted=c:/d\n"
                                       "LogFilterPatterns=~no\n"
                                       "SyslogFacility=mail\n"
                                       "StateDirectory=x:y\n"
                                       "RootImageOptions=root:ro\n"
                                       "StandardOutput=fd:\n"
                                       "MountImages=/i:/j:usr:ro\n");
    // Types and values stand side by side: INT322 is the 32-bit number 2, and UINT6416384 is
    // 16384, the flag for recursive binds, which norbind turns to 0. Prefixes become values of
    // their own: a minus is a true boolean or, for WorkingDirectory, an exclamation mark, and a
    // tilde is a false one.
    for (const auto &[name, part] : std::initializer_list<std::pair<const char *, const char *>>{
             {"WorkingDirectory", "STRING\"!~\";"},
             {"EnvironmentFiles", "STRING\"/etc/x\";BOOLEANtrue;"},
             {"BindPaths", "{STRUCT\"ssbt\"{STRING\"/a\";STRING\"/b\";BOOLEANfalse;UINT6416384;};};"},
             {"BindReadOnlyPaths", "{STRUCT\"ssbt\"{STRING\"/c\";STRING\"/d\";BOOLEANtrue;UINT640;};};"},
             {"SystemCallFilter", "BOOLEANfalse;ARRAY\"s\"{STRING\"read:EPERM\";STRING\"write\";"},
             {"RestrictAddressFamilies", "BOOLEANtrue;ARRAY\"s\"{STRING\"AF_UNIX\";};"},
             {"SetCredential", "STRING\"a\";ARRAY\"y\"{BYTE98;BYTE1;};"},
             {"LoadCredentialEncrypted", "STRING\"c\";STRING\"/d\";"},
             {"LogFilterPatterns", "BOOLEANfalse;STRING\"no\";"},
             {"SyslogFacility", "INT322;"},
             {"StateDirectorySymlink", "STRING\"x\";STRING\"y\";UINT640;"},
             {"RootImageOptions", "STRING\"root\";STRING\"ro\";"},
             {"StandardOutputFileDescriptorName", "STRING\"stdout\";"},
             {"MountImages",
              "STRING\"/i\";STRING\"/j\";BOOLEANfalse;ARRAY\"(ss)\"{STRUCT\"ss\"{STRING\"usr\";"},
         })
        EXPECT_THAT(value(all, name), HasSubstr(part)) << name;
}

TEST_F(ExecutionProperties, WhatProcessesGetWithoutASetting) {
    const std::string all = properties("");
    // Without a setting, the limits and the nice value are those of the asking process itself, so
    // they are looked up here rather than written down. The plain name has the hard limit, the one
    // with Soft the soft limit.
    struct rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    EXPECT_THAT(value(all, "LimitNOFILE"), HasSubstr("UINT64" + std::to_string(files.rlim_max) + ";"));
    EXPECT_THAT(value(all, "LimitNOFILESoft"), HasSubstr("UINT64" + std::to_string(files.rlim_cur) + ";"));
    EXPECT_THAT(value(all, "Nice"), HasSubstr("INT32" + std::to_string(getpriority(PRIO_PROCESS, 0)) + ";"));
    EXPECT_THAT(value(all, "TTYRows"), HasSubstr("UINT1665535;"));
    EXPECT_THAT(value(all, "NUMAPolicy"), HasSubstr("INT32-1;"));
    EXPECT_THAT(value(all, "Personality"), HasSubstr("STRING\"\";"));
    EXPECT_THAT(value(all, "SetLoginEnvironment"), HasSubstr("BOOLEANfalse;"));
    EXPECT_THAT(value(all, "IOSchedulingPriority"), HasSubstr("INT324;"));
}

TEST_F(ExecutionProperties, SecretsAreForPrivilegedClients) {
    if (getuid() != 0)
        GTEST_SKIP() << "only root can be somebody else";
    // The buses are torn down and made again in place while the effective user is 65534, so that
    // the client connects as somebody else. Root's identity has to be back before the unit is
    // loaded.
    std::destroy_at(&buses);
    ASSERT_EQ(seteuid(65534), 0);
    std::construct_at(&buses);
    ASSERT_EQ(seteuid(0), 0);
    const std::string all = properties("SetCredential=a:b\nSetCredentialEncrypted=c:eHl6\n");
    // The credential's name is still shown, but its data is an empty array. The encrypted one
    // keeps its bytes, as they tell nothing without the key.
    EXPECT_THAT(value(all, "SetCredential"), HasSubstr("STRING\"a\";ARRAY\"y\"{};"));
    EXPECT_THAT(value(all, "SetCredentialEncrypted"), HasSubstr("STRING\"c\";ARRAY\"y\"{BYTE120;"));
}
