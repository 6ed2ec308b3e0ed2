/*
 * Checks the text printed for user and group records. JSON becomes a record, the record is shown
 * while standard output is captured, and the text is compared whole, which pins labels, alignment
 * and line order, or searched for single lines. Dates depend on the TZ variable, which the
 * capturing helper sets to UTC before printing. Colours are switched on in a child process only,
 * so the plain-text comparisons stay free of escape sequences.
 */
#include "shared/users/account-print.h"

#include "basic/terminal/terminal-output.h"
#include "tests/shared/users/account-json.h"
#include "tests/support/isolated-case.h"

namespace {

// GoogleTest allows one stdout capture at a time, so show() must not call this function again. TZ
// stays set to UTC afterwards; without it the expected dates would depend on the machine's zone.
template <typename Show> std::string printed(Show show) {
    setenv("TZ", "UTC", true);
    testing::internal::CaptureStdout();
    show();
    fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

// The record is built before the capture starts, so nothing printed while loading gets into the
// result, and it is owned here until the text has been copied out.
std::string shown(const std::string &json) {
    const OwnedUserRecord h = user(json);
    return printed([&] { user_record_show(h.get(), false); });
}

// The GID is taken from the UID, and the home directory, shell and storage are filled in though
// the JSON names none of them.
TEST(AccountPrint, SmallRecord) {
    EXPECT_EQ(shown(R"({"userName":"x","uid":1000,"privileged":{"hashedPassword":["$6$x"]}})"),
              R"(   User name: x
 Disposition: regular
    Login OK: yes
 Password OK: yes
         UID: 1000
         GID: 1000
   Directory: /home/x
     Storage: classic
       Shell: /usr/bin/bash
   Passwords: 1
)");
}

// Many values print in another unit or base than they are stored in: umask 18 is octal 0022,
// access mode 448 is 0700, and a 64-byte volume key is 512bit. Disk usage of 1000000000 bytes is
// 953.67 MiB and prints as 953.6M, so it is cut off, while its share of 10737418240 bytes, 9.31%,
// prints as 9.4%, rounded up. The escape character in the location must come out as visible text,
// and UUIDs get dashes even where the JSON has none.
TEST(AccountPrint, EverythingSet) {
    // LUKS Discard and Mount Flags appear although the JSON sets neither, so the text also pins
    // their defaults. No hashedPassword is given, hence no passwords are counted.
    EXPECT_EQ(shown(R"({
        "userName": "lena", "realm": "home", "realName": "Lena M", "emailAddress": "l@m", "iconName": "face",
        "location": "here\u001b[2J", "disposition": "regular", "lastChangeUSec": 1000000000000000,
        "lastPasswordChangeUSec": 1100000000000000, "shell": "/bin/s", "umask": 18, "environment": ["A=1", "B=2"],
        "timeZone": "UTC", "preferredLanguage": "de", "niceLevel": 5, "locked": true, "notBeforeUSec": 1000000,
        "resourceLimits": {"RLIMIT_NOFILE": {"cur": 1, "max": 2}}, "notAfterUSec": 4000000000000000,
        "storage": "luks", "diskSize": 10737418240, "skeletonDirectory": "/skel", "accessMode": 448, "tasksMax": 9,
        "memoryHigh": 1024, "memoryMax": 1536, "cpuWeight": 1, "ioWeight": 2, "cifsDomain": "d", "cifsUserName": "u",
        "imagePath": "/dev/sdx", "uid": 1000, "gid": 1001, "capabilityBoundingSet": ["cap_chown"],
        "capabilityAmbientSet": ["cap_chown"], "fileSystemType": "ext4",
        "partitionUuid": "00112233-4455-6677-8899-aabbccddeeff", "luksUuid": "00112233445566778899aabbccddeeff",
        "fileSystemUuid": "00112233445566778899aabbccddeeff", "luksCipher": "c", "luksCipherMode": "m",
        "luksVolumeKeySize": 64, "luksPbkdfHashAlgorithm": "h", "luksPbkdfType": "t", "luksPbkdfForceIterations": 3,
        "luksPbkdfTimeCostUSec": 1500000, "luksPbkdfMemoryCost": 2048, "luksPbkdfParallelThreads": 4,
        "luksSectorSize": 4096, "luksExtraMountOptions": "o", "dropCaches": true, "autoResizeMode": "grow",
        "rebalanceWeight": 7, "service": "tests", "rateLimitIntervalUSec": 90000000, "rateLimitBurst": 3,
        "enforcePasswordPolicy": false, "autoLogin": true, "stopDelayUSec": 1000000, "killProcesses": true,
        "passwordChangeMinUSec": 86400000000, "passwordChangeMaxUSec": 172800000000,
        "passwordChangeWarnUSec": 3600000000, "passwordChangeInactiveUSec": 60000000, "passwordChangeNow": true,
        "pkcs11TokenUri": ["pkcs11:token=a", "pkcs11:token=b"], "fido2HmacCredential": ["YWE="],
        "recoveryKeyType": ["modhex64"],
        "status": {"@MACHINE@": {"diskUsage": 1000000000, "diskFree": 536870912, "diskCeiling": 2048,
            "diskFloor": 1024, "state": "active", "signedLocally": true, "goodAuthenticationCounter": 1,
            "badAuthenticationCounter": 2, "lastGoodAuthenticationUSec": 1000000,
            "lastBadAuthenticationUSec": 2000000, "rateLimitBeginUSec": 1, "rateLimitCount": 1, "removable": false}},
        "privileged": {"passwordHint": "hint", "sshAuthorizedKeys": ["k"]}})"),
              R"(   User name: lena@home
       State: active
 Disposition: regular
 Last Change: Sun 2001-09-09 01:46:40 UTC
 Last Passw.: Tue 2004-11-09 11:33:20 UTC
    Login OK: no (record is locked)
 Password OK: change now
         UID: 1000
         GID: 1001
   Real Name: Lena M
   Directory: /home/lena
     Storage: luks (strong encryption)
  Image Path: /dev/sdx
   Removable: no
       Shell: /bin/s
       Email: l@m
    Location: here\x1b[2J
 Passw. Hint: hint
   Icon Name: face
   Time Zone: UTC
    Language: de
 Environment: A=1
              B=2
      Locked: yes
  Not Before: Thu 1970-01-01 00:00:01 UTC
   Not After: Tue 2096-10-02 07:06:40 UTC
       UMask: 0022
        Nice: 5
       Limit: RLIMIT_NOFILE=1:2
   Tasks Max: 9
 Memory High: 1.0K
  Memory Max: 1.5K
  CPU Weight: 1
   IO Weight: 2
 Access Mode: 0700
 Bound. Caps: cap_chown
Ambient Caps: cap_chown
LUKS Discard: online=yes offline=yes
   LUKS UUID: 00112233-4455-6677-8899-aabbccddeeff
   Part UUID: 00112233-4455-6677-8899-aabbccddeeff
     FS UUID: 00112233-4455-6677-8899-aabbccddeeff
 File System: ext4
LUKS MntOpts: o
 LUKS Cipher: c
 Cipher Mode: m
  Volume Key: 512bit
  PBKDF Type: t
  PBKDF Hash: h
 PBKDF Iters: 3
  PBKDF Time: 1.500000s
 PBKDF Bytes: 2.0K
PBKDF Thread: 4
 Sector Size: 4096
   CIFS User: u
 CIFS Domain: d
 Mount Flags: nosuid nodev exec
  Skel. Dir.: /skel
   Disk Size: 10.0G
  Disk Usage: 953.6M (= 9.4%)
   Disk Free: 512.0M (= 5.0%)
  Disk Floor: 1.0K
Disk Ceiling: 2.0K
  Good Auth.: 1
   Last Good: Thu 1970-01-01 00:00:01 UTC
   Bad Auth.: 2
    Last Bad: Thu 1970-01-01 00:00:02 UTC
    Next Try: anytime
 Auth. Limit: 3 attempts per 1min 30s
 Passwd Pol.: no
 Passwd Chg.: min 1d … max 2d/warn 1h/inactive 1min
Pas. Ch. Now: yes
 Drop Caches: yes
 Auto Resize: grow
   Rebalance: weight 7
SSH Pub. Key: 1
PKCS11 Token: pkcs11:token=a
              pkcs11:token=b
 FIDO2 Token: 1
Recovery Key: 1
   Passwords: none
  Local Sig.: yes
  Stop Delay: 1s
Autom. Login: yes
  Kill Proc.: yes
     Service: tests
)");
}

// Each row adds fields to a record named x and looks for one piece of output. 18446744073709551614
// is one below the largest 64-bit value: as both disk size and usage it must still give 100.0%,
// without the arithmetic wrapping around. A disk size of 0 prints the usage with no share, as
// there is nothing to divide by.
TEST(AccountPrint, SingleLines) {
    const struct {
        const char *fields, *line;
    } cases[] = {
        {R"("privileged":{"hashedPassword":["!"]})", " Password OK: no (locked)\n"},
        {R"("privileged":{"hashedPassword":["$6$x",""]})", " Password OK: no (empty set)\n"},
        {R"("uid":1)", " Password OK: no (none set)\n"},
        {R"("uid":1)", "    Login OK: no (nologin shell)\n"},
        {R"("notBeforeUSec":18446744073709551614)", "    Login OK: no (record not valid yet))\n"},
        {R"("shell":"/bin/sh")", " Disposition: n/a\n"},
        {R"("status":{"@MACHINE@":{"diskSize":0,"diskUsage":5}})", "  Disk Usage: 5B\n"},
        {R"("status":{"@MACHINE@":{"diskSize":18446744073709551614,"diskUsage":18446744073709551614}})",
         " (= 100.0%)\n"},
        {R"("shell":"/\u001b]0;x")", "       Shell: /\\x1b]0;x\n"},
        {R"("rebalanceWeight":false)", "   Rebalance: off\n"},
        {R"("uid":1)", "   Passwords: none\n"},
    };
    for (const auto &[fields, line] : cases) {
        const std::string text = shown(std::string(R"({"userName":"x",)") + fields + "}");
        EXPECT_NE(text.find(line), std::string::npos) << line << "\nin\n" << text;
    }
    // A new record without any JSON loaded must print too. glibc's printf writes a null string as
    // (null), so finding that text would mean a missing value was printed unchecked.
    EXPECT_EQ(
        printed([] { user_record_show(OwnedUserRecord(user_record_new()).get(), false); }).find("(null)"),
        std::string::npos);
}

TEST(AccountPrint, Groups) {
    const OwnedGroupRecord h =
        group(R"({"groupName":"g","gid":1000,"description":"The crew","members":["a","b"],
        "administrators":["a"],"lastChangeUSec":1000000,"service":"tests","privileged":{"hashedPassword":"$6$x"}})");
    EXPECT_EQ(printed([&] { group_record_show(h.get(), false); }), R"(  Group name: g
 Disposition: regular
 Last Change: Thu 1970-01-01 00:00:01 UTC
         GID: 1000
     Members: a
              b
      Admins: a
 Description: The crew
   Passwords: 1
     Service: tests
)");
    // The mount namespace confines the emptied /run to this case. Even with the second argument
    // true, the output must be just these three lines, with no Members line for a group that has
    // none.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] { // without an account service
        const OwnedGroupRecord empty = group(R"({"groupName":"empty","gid":1000})");
        EXPECT_EQ(printed([&] { group_record_show(empty.get(), true); }),
                  "  Group name: empty\n Disposition: regular\n         GID: 1000\n");
    });
}

TEST(AccountPrint, Colours) {
    EXPECT_STREQ(user_record_state_color("active"), "");
    EXPECT_STREQ(user_record_state_color("asleep"), nullptr);
    // The environment and the cached terminal features change only in the child. The caches are
    // dropped first because the calls above may have stored that colours are off, and the variable
    // would then go unnoticed.
    run_in_child([] {
        reset_terminal_feature_caches();
        setenv("CORVANE_COLORS", "256", true);
        EXPECT_STREQ(user_record_state_color("dirty"), "\033[0;1;38;5;185m");
        EXPECT_STREQ(user_record_state_color("absent"), "\033[0;38;5;245m");
        const std::string text = shown(R"({"userName":"x","uid":1000,"diskSize":10737418240,
            "status":{"@MACHINE@":{"diskFree":536870912}}})");
        // Only the value is wrapped in escapes, with the reset before the newline. Free space of
        // 536870912 out of 10737418240 bytes is exactly 5.0% and already shows in red.
        for (const char *line :
             {"    Login OK: \033[0;1;32myes\033[0m\n", "   Disk Free: \033[0;1;31m512.0M (= 5.0%)\033[0m\n",
              "   Passwords: \033[0;1;38;5;185mnone\033[0m\n"})
            EXPECT_NE(text.find(line), std::string::npos) << line << text;
    });
}

} // namespace
