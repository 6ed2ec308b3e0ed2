/*
 * Exercises loading user and group records from JSON: which sections the load flags admit, which
 * values are refused and with which error, and what is derived when a field is absent. Fields
 * settle in the order top level, matching perMachine entries, binding, status, so a later section
 * wins, and lists may be merged instead. Cases that change the environment run in a child process,
 * so that the home root seen by the other tests stays as it was.
 */
#include "shared/users/account-record.h"

#include "shared/json/json-build.h"
#include "shared/users/account-sections.h"
#include "tests/shared/users/account-json.h"
#include "tests/support/captured-output.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"

#include <unistd.h>

namespace {

constexpr UserRecordLoadFlags FULL = USER_RECORD_LOAD_FULL;

// Stripping a section also lets it through where it isn't allowed: with regular required and
// secret stripped, the secret is dropped and the mask holds the regular bit alone. A record that
// breaks the flags gives -EBADMSG, while flags that admit nothing, or strip all they admit, give
// -EINVAL.
TEST(AccountSections, AreDemandedAllowedAndStripped) {
    const char *both = R"({"userName":"x","secret":{"password":["p"]}})";
    const struct {
        const char *json;
        UserRecordLoadFlags flags;
        int result;
        const char *message_or_rest; // of a record that loads: its JSON
        unsigned mask = 0;
    } cases[] = {
        {R"({"userName":"x"})", FULL, 0, R"({"userName":"x"})", USER_RECORD_REGULAR},
        {R"(["x"])", FULL, -EBADMSG, "Record is not a JSON object, refusing."},
        {"{}", USER_RECORD_ALLOW_REGULAR, -EBADMSG, "Record is empty."},
        {"{}", USER_RECORD_ALLOW_REGULAR | USER_RECORD_EMPTY_OK, 0, "{}"},
        {R"({"privileged":{}})", FULL, -EBADMSG, "Record lacks basic identity fields, which are required."},
        {both, USER_RECORD_REQUIRE_REGULAR, -EBADMSG,
         "Record contains 'secret' field, which is not allowed."},
        {both, USER_RECORD_ALLOW_SECRET, -EBADMSG, "Record contains 'userName' field, which is not allowed."},
        {both, USER_RECORD_REQUIRE_REGULAR | USER_RECORD_STRIP_SECRET, 0, R"({"userName":"x"})",
         USER_RECORD_REGULAR},
        {both, USER_RECORD_ALLOW_SECRET | USER_RECORD_STRIP_REGULAR, 0, R"({"secret":{"password":["p"]}})",
         USER_RECORD_SECRET},
        {both, FULL | USER_RECORD_REQUIRE_BINDING, -EBADMSG,
         "Record lacks 'binding' field, which is required."},
        {both, {}, -EINVAL, "Nothing allowed in record, refusing."},
        {both, FULL | USER_RECORD_ALLOW(_USER_RECORD_MASK_MAX) | static_cast<UserRecordLoadFlags>(127u << 21),
         -EINVAL, "Stripping everything from record, refusing."},
    };
    for (const auto &[json, flags, result, expected, mask] : cases) {
        OwnedUserRecord record;
        const std::string messages =
            errors_of([&] { EXPECT_EQ(load_user(json, &record, flags | USER_RECORD_LOG), result) << json; });
        if (result < 0) {
            EXPECT_NE(messages.find(expected), std::string::npos) << json << "\n" << messages;
            continue;
        }
        EXPECT_EQ(text_of(record->json), expected);
        EXPECT_EQ(record->mask, mask) << json;
    }
    OwnedUserRecord record;
    // A bare section bit, not turned into an ALLOW, REQUIRE or STRIP flag, is a caller's mistake
    // and ends the process instead of returning an error. The death test runs the call in a child.
    EXPECT_DEATH(load_user("{}", &record, static_cast<UserRecordLoadFlags>(USER_RECORD_REGULAR)), "");
}

// Rows sit at the edges of the ranges: umask ends at 511 (0777), accessMode at 4095 (07777),
// niceLevel runs from -20 to 19 and weights stop at 10000. Limits and weights out of range give
// -ERANGE, but modes give -EINVAL, as do wrong types and malformed text. 18446744073709551615 is
// refused for memoryMax, though one less is accepted for tasksMax. Null is accepted for diskSize,
// luksDiscard and niceLevel, but not for locked.
TEST(UserRecord, ValuesHaveLimits) {
    const struct {
        const char *field;
        int result;
    } cases[] = {
        {R"("umask":511)", 0},
        {R"("umask":512)", -EINVAL},
        {R"("accessMode":4095)", 0},
        {R"("accessMode":4096)", -EINVAL},
        {R"("niceLevel":-20)", 0},
        {R"("niceLevel":19)", 0},
        {R"("niceLevel":20)", -ERANGE},
        {R"("niceLevel":-21)", -ERANGE},
        {R"("niceLevel":"1")", -EINVAL},
        {R"("tasksMax":0)", -ERANGE},
        {R"("tasksMax":18446744073709551614)", 0},
        {R"("memoryMax":18446744073709551615)", -ERANGE},
        {R"("cpuWeight":0)", -ERANGE},
        {R"("cpuWeight":10000)", 0},
        {R"("ioWeight":10001)", -ERANGE},
        {R"("rebalanceWeight":10001)", -ERANGE},
        {R"("autoResizeMode":"sometimes")", -EINVAL},
        {R"("storage":"tape")", -EINVAL},
        {R"("disposition":"friendly")", -EINVAL},
        {R"("shell":"../sh")", -EINVAL},
        {R"("skeletonDirectory":"etc/skel")", -EINVAL},
        {R"("homeDirectory":"home")", -EINVAL},
        {R"("environment":["A=1","B"])", -EINVAL},
        {R"("environment":["A=1",2])", -EINVAL},
        {R"("memberOf":["wheel","a:b"])", -EINVAL},
        {R"("uid":65535)", -EINVAL},
        {R"("emailAddress":"a\nb")", -EINVAL},
        {R"("pkcs11TokenUri":["pkcs11:token=a b"])", -EINVAL},
        {R"("fido2HmacCredential":["&"])", -EINVAL},
        {R"("resourceLimits":{"RLIMIT_NOFILE":{"cur":1}})", -EINVAL},
        {R"("resourceLimits":{"RLIMIT_NOFILE":{"cur":1,"min":2}})", -EINVAL},
        {R"("resourceLimits":{"RLIMIT_NOFILE":{"cur":18446744073709551615,"max":null}})", -ERANGE},
        {R"("resourceLimits":{"NOFILE":{"cur":1,"max":1}})", -EINVAL},
        {R"("userName":"y")", -ENOTUNIQ},
        {R"("surprise":1)", -EADDRNOTAVAIL},
        {R"("privileged":{"recoveryKey":[{"type":"modhex64"}]})", -ENXIO},
        {R"("privileged":{"pkcs11EncryptedKey":[{"uri":"pkcs11:a=b","data":"&","hashedPassword":"x"}]})",
         -EINVAL},
        {R"("perMachine":[1])", -EINVAL},
        {R"("diskSize":null,"luksDiscard":null,"niceLevel":null)", 0},
        {R"("locked":null)", -EINVAL},
    };
    for (const auto &[field, result] : cases) {
        // userName comes first, so the row that adds userName y makes a duplicate key, which gives
        // -ENOTUNIQ.
        const std::string json = std::string(R"({"userName":"x",)") + field + "}";
        OwnedUserRecord record;
        EXPECT_EQ(load_user(json, &record), result) << field;
        // A permissive reader skips what it doesn't like, but for broken sections.
        EXPECT_EQ(load_user(json, &record, FULL | USER_RECORD_PERMISSIVE),
                  strstr(field, "perMachine") ? -EINVAL : 0)
            << field;
        // An entry that fails halfway, such as a recovery key without its hash, must not stay in
        // the list. The perMachine row gets here after an error, so load_user() has to leave a
        // record behind even then.
        EXPECT_EQ(record->recovery_key.size() + record->pkcs11_encrypted_key.size(), 0u);
    }
}

// The first perMachine entry matches because one element of its ID list is this machine; the
// others, even a number, are passed over. The second matches by neither ID nor host name, the
// third matches by host name, and the last has no match field and is ignored, or the shell would
// be /bin/d. The uid goes from 1000 to 1001 by host name and to 1002 by the binding; the binding
// of the other machine doesn't count.
TEST(UserRecord, LaterSectionsOverride) {
    char hostname[HOST_NAME_MAX + 1];
    ASSERT_EQ(gethostname(hostname, sizeof(hostname)), 0);
    const OwnedUserRecord h = user(std::string(R"({
        "userName": "lena", "realName": "Lena: M", "shell": "/bin/a", "uid": 1000, "memberOf": ["a", "b"],
        "environment": ["A=1", "B=2", "A=3"], "storage": "luks", "diskSize": 5, "rebalanceWeight": true,
        "resourceLimits": {"RLIMIT_NOFILE": {"cur": 1, "max": null}, "RLIMIT_CORE": {"cur": 0, "max": 0}},
        "fido2HmacCredential": ["YWE="], "pkcs11TokenUri": ["pkcs11:token=a"], "mountNoSuid": false,
        "perMachine": [
            {"matchMachineId": ["x", 1, "@MACHINE@"], "shell": "/bin/b", "memberOf": ["b", "c"], "timeZone": "UTC",
             "resourceLimits": {"RLIMIT_CORE": {"cur": 7, "max": 8}}, "fido2HmacCredential": ["YmI="],
             "pkcs11TokenUri": ["pkcs11:token=b"]},
            {"matchMachineId": "00000000000000000000000000000001", "matchHostname": ["no such host", 1],
             "shell": "/bin/c"},
            {"matchHostname": ")") +
                                   hostname + R"(", "iconName": "face", "uid": 1001},
            {"shell": "/bin/d"}
        ],
        "binding": {"@MACHINE@": {"uid": 1002, "imagePath": "/dev/sdx"}, "other": {"uid": 1003}},
        "status": {"@MACHINE@": {"diskSize": 6, "state": "active", "removable": true, "service": "tests"}},
        "privileged": {
            "passwordHint": "hint", "hashedPassword": "$y$1", "sshAuthorizedKeys": ["k1", "k2"],
            "pkcs11EncryptedKey": [{"uri": "pkcs11:token=a", "data": "a2V5", "hashedPassword": "h"}],
            "fido2HmacSalt": [{"credential": "YWE=", "salt": "c2FsdA==", "hashedPassword": "h", "up": true}],
            "recoveryKey": [{"type": "t", "hashedPassword": "h"}]},
        "secret": {"password": ["p1", "p2"], "pkcs11Pin": "1", "tokenPin": ["2", "3"]},
        "signature": []})");
    // Every section is present, and the empty signature list counts as one too.
    EXPECT_EQ(h->mask, _USER_RECORD_MASK_MAX);
    // A colon would split a passwd line, so it is replaced with a space; the space already after
    // it makes two.
    EXPECT_STREQ(h->real_name.get(), "Lena  M");
    EXPECT_STREQ(h->shell.get(), "/bin/b");
    EXPECT_STREQ(h->time_zone.get(), "UTC");
    EXPECT_STREQ(h->icon_name.get(), "face");
    EXPECT_STREQ(h->image_path.get(), "/dev/sdx");
    EXPECT_STREQ(h->state.get(), "active");
    EXPECT_EQ(h->uid, 1002u);
    EXPECT_EQ(h->disk_size, 6u);
    EXPECT_EQ(h->rebalance_weight, 100u);
    EXPECT_EQ(h->removable, 1);
    EXPECT_FALSE(h->mount_no_suid);
    // Lists differ in how they combine. Group names are joined without duplicates, so a b and b c
    // give a b c. A later A=3 replaces A=1 in its place, ahead of B=2. The machine entry's token
    // URIs replace the top-level ones, whereas its FIDO2 credential is appended, giving two.
    EXPECT_EQ(joined(h->member_of), "a b c");
    EXPECT_EQ(joined(h->environment), "A=3 B=2");
    EXPECT_EQ(joined(h->pkcs11_token_uri), "pkcs11:token=b");
    EXPECT_EQ(joined(h->token_pin), "2 3");
    EXPECT_EQ(joined(h->password), "p1 p2");
    EXPECT_EQ(joined(h->ssh_authorized_keys), "k1 k2");
    EXPECT_EQ(h->rlimits[RLIMIT_NOFILE]->rlim_max, RLIM_INFINITY);
    EXPECT_EQ(h->rlimits[RLIMIT_CORE]->rlim_cur, 7u);
    EXPECT_FALSE(h->rlimits[RLIMIT_CPU]);
    ASSERT_EQ(h->fido2_hmac_credential.size(), 2u);
    EXPECT_EQ(memcmp(h->fido2_hmac_credential[1].data.get(), "bb", 2), 0);
    ASSERT_EQ(h->pkcs11_encrypted_key.size(), 1u);
    EXPECT_EQ(h->pkcs11_encrypted_key[0].data.size, 3u);
    ASSERT_EQ(h->fido2_hmac_salt.size(), 1u);
    EXPECT_EQ(h->fido2_hmac_salt[0].up, 1);
    // -1 marks a flag the JSON doesn't mention, so that it isn't mistaken for one that was set to
    // false.
    EXPECT_EQ(h->fido2_hmac_salt[0].uv, -1);
    ASSERT_EQ(h->recovery_key.size(), 1u);

    // What is secret in the JSON is erased with it.
    for (const char *section : {"secret", "privileged"})
        EXPECT_TRUE(json_variant_is_sensitive(json_variant_by_key(h->json.get(), section))) << section;
    EXPECT_FALSE(json_variant_is_sensitive(h->json.get()));

    OwnedUserRecord copy;
    ASSERT_EQ(user_record_clone(h.get(), FULL, Out(copy)), 0);
    EXPECT_EQ(joined(copy->member_of), "a b c");
}

// Neighbouring rows pin range edges: 61183 is still regular and 61184 is dynamic, 1878982656 is a
// container UID and the next one is regular again. Only a regular user gets a derived home
// directory; for the others the pointer stays null.
TEST(UserRecord, DispositionAndPathsFollowFromTheRest) {
    const struct {
        unsigned uid;
        const char *disposition;
    } cases[] = {{0, "intrinsic"},        {500, "system"},         {1000, "regular"},
                 {61183, "regular"},      {61184, "dynamic"},      {65519, "dynamic"},
                 {65534, "intrinsic"},    {524288, "container"},   {1878982656, "container"},
                 {1878982657, "regular"}, {2147483648, "reserved"}};
    for (const auto &[uid, disposition] : cases) {
        OwnedUserRecord h;
        ASSERT_EQ(user_record_build(Out(h), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("userName", "x"),
                                                              JSON_BUILD_PAIR_UNSIGNED("uid", uid))),
                  0);
        EXPECT_STREQ(user_disposition_to_string(user_record_disposition(h.get())), disposition) << uid;
        EXPECT_STREQ(h->home_directory_auto.get(), streq(disposition, "regular") ? "/home/x" : nullptr)
            << uid;
    }
    // Without a UID there is nothing to classify, so a negative error comes back in place of a
    // disposition.
    EXPECT_EQ(user_record_disposition(user(R"({"userName":"x"})").get()), -EINVAL);

    // The storage decides the suffix: .home for luks, .homedir for fscrypt. A changed root takes
    // effect within the same process, so it must not be cached, and a path with .. in it is not
    // accepted, which leaves /home.
    run_in_child([] {
        EXPECT_STREQ(user(R"({"userName":"x","uid":1000,"storage":"luks"})")->image_path_auto.get(),
                     "/home/x.home");
        setenv("CORVANE_HOME_ROOT", "/srv/people", true);
        const OwnedUserRecord h = user(R"({"userName":"x","uid":1000,"storage":"fscrypt"})");
        EXPECT_STREQ(h->image_path_auto.get(), "/srv/people/x.homedir");
        EXPECT_STREQ(h->home_directory_auto.get(), "/srv/people/x");
        setenv("CORVANE_HOME_ROOT", "/srv/../people", true);
        EXPECT_STREQ(get_home_root(), "/home");
    });
}

// The realm becomes part of the image path as well as of the name. A realm with an empty label, as
// between the dots of a..b, is refused.
TEST(UserRecord, CarriesItsRealm) {
    const OwnedUserRecord h =
        user(R"({"userName":"x","uid":1000,"realm":"example.com","storage":"directory"})");
    EXPECT_STREQ(user_record_user_name_and_realm(h.get()), "x@example.com");
    EXPECT_STREQ(h->image_path_auto.get(), "/home/x@example.com.homedir");
    EXPECT_STREQ(group_record_group_name_and_realm(group(R"({"groupName":"g","realm":"example.com"})").get()),
                 "g@example.com");
    OwnedUserRecord bad;
    EXPECT_EQ(load_user(R"({"userName":"x","realm":"a..b"})", &bad), -EINVAL);
}

// Repeats load and clone while allocations are made to fail. A round may end in -ENOMEM or
// succeed, but success must mean a complete record. The JSON is parsed before the loop, so that
// parsing is not part of what is tried.
TEST(UserRecord, EndsWhenMemoryIsShort) {
    const OwnedJson json =
        record_json(R"({"userName":"x","realm":"home","uid":1000,"storage":"luks","memberOf":["a"],
        "environment":["A=1"],"resourceLimits":{"RLIMIT_CPU":{"cur":1,"max":2}},"realName":"a:b",
        "perMachine":[{"matchMachineId":"@MACHINE@","memberOf":["b"],"fido2HmacCredential":["YWE="]}],
        "privileged":{"hashedPassword":["h"],"recoveryKey":[{"type":"t","hashedPassword":"h"}],
            "pkcs11EncryptedKey":[{"uri":"pkcs11:token=a","data":"a2V5","hashedPassword":"h"}]}})");
    for (FailingAllocation nth; nth.again();) {
        OwnedUserRecord copy, h(user_record_new());
        int r = h ? user_record_load(h.get(), json.get(), FULL | USER_RECORD_STRIP_SIGNATURE) : -ENOMEM;
        if (r >= 0)
            r = user_record_clone(h.get(), FULL | USER_RECORD_STRIP_PRIVILEGED, Out(copy));
        // r is negative here, so expecting 0 makes the check fail when an error comes without a
        // failed allocation.
        if (r < 0)
            EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        else { // nothing was left out
            EXPECT_EQ(strv_length(copy->member_of.get()), 2u);
            EXPECT_STREQ(copy->image_path_auto.get(), "/home/x@home.home");
            // The keys are checked on h because the clone was made without the privileged section.
            // One credential, one recovery key and one PKCS#11 key make 3.
            EXPECT_EQ(h->fido2_hmac_credential.size() + h->recovery_key.size() +
                          h->pkcs11_encrypted_key.size(),
                      3u);
            EXPECT_TRUE(h->rlimits[RLIMIT_CPU] && h->real_name && h->environment && h->hashed_password);
        }
    }
}

// Groups override in the same order: gid 1000 becomes 1001 for this machine and then 100 from the
// binding, which makes the group a system one.
TEST(GroupRecord, Loads) {
    const OwnedGroupRecord h = group(R"({
        "groupName": "crew", "description": "a:b", "gid": 1000, "members": ["a", "b"], "administrators": ["a"],
        "privileged": {"hashedPassword": ["$y$1"]},
        "perMachine": [{"matchMachineId": "@MACHINE@", "members": ["b", "c"], "gid": 1001}],
        "binding": {"@MACHINE@": {"gid": 100}}, "status": {"@MACHINE@": {"service": "tests"}}})");
    EXPECT_EQ(joined(h->members), "a b c");
    EXPECT_EQ(joined(h->administrators), "a");
    EXPECT_EQ(joined(h->hashed_password), "$y$1");
    EXPECT_STREQ(h->description.get(), "a b");
    EXPECT_STREQ(h->service.get(), "tests");
    EXPECT_EQ(h->gid, 100u);
    EXPECT_EQ(group_record_disposition(h.get()), USER_SYSTEM);
    EXPECT_EQ(group_record_disposition(group(R"({"groupName":"g","gid":1000})").get()), USER_REGULAR);

    // Groups don't take a secret section. Full flags let it past the section check, but it is then
    // refused with -EINVAL unless reading is permissive or the section is stripped. Where the
    // flags don't allow it, the section check answers first with -EBADMSG. The last row fails for
    // want of a groupName.
    const char *with_secret = R"({"groupName":"g","secret":{},"privileged":{}})";
    const struct {
        const char *json;
        UserRecordLoadFlags flags;
        int result;
    } cases[] = {
        {with_secret, FULL, -EINVAL},
        {with_secret, FULL | USER_RECORD_PERMISSIVE, 0},
        {with_secret, FULL | USER_RECORD_STRIP_SECRET, 0},
        {with_secret, USER_RECORD_REQUIRE_REGULAR | USER_RECORD_ALLOW_PRIVILEGED, -EBADMSG},
        {with_secret, FULL | USER_RECORD_REQUIRE_PRIVILEGED, -EINVAL},
        {R"({"gid":1})", FULL, -EINVAL},
    };
    for (const auto &[json, flags, result] : cases) {
        OwnedGroupRecord record;
        EXPECT_EQ(load_group(json, &record, flags), result) << json << flags;
    }
}

} // namespace
