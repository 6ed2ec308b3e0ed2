#include "shared/disks/disk-encryption.h"

#include "basic/log/log.h"
#include "shared/json/json-read.h"
#include "tests/support/captured-output.h"
#include "tests/support/test-modules.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

// The test's own library is found by the name of the real one.
static void *open_library() {
    return dlopen(test_module("libcryptsetup.so.12").c_str(), RTLD_NOW | RTLD_GLOBAL);
}

static OwnedJson json(const char *text) {
    OwnedJson value;
    EXPECT_EQ(json_parse(text, {}, Out(value)), 0) << text;
    return value;
}

TEST(DiskEncryption, FindsKeySlotsOfTokens) {
    const std::pair<const char *, int> cases[] = {
        {R"({"keyslots":["7"]})", 7},          {R"({"keyslots":["7","8"]})", -EMEDIUMTYPE},
        {R"({"keyslots":[7]})", -EMEDIUMTYPE}, {R"({"keyslots":["-1"]})", -EINVAL},
        {R"({"keyslots":"7"})", -EMEDIUMTYPE}, {R"({"keyslots":["x"]})", -EINVAL},
        {R"({"type":"x"})", -ENOENT},
    };
    for (const auto &[token, slot] : cases)
        EXPECT_EQ(cryptsetup_get_keyslot_from_token(json(token).get()), slot) << token;
}

TEST(DiskEncryption, KeepsTokensAndPassesMessagesOn) {
    void *library = open_library();
    ASSERT_TRUE(library) << dlerror();
    ASSERT_EQ(dlopen_cryptsetup(), 1);
    EXPECT_EQ(dlopen_cryptsetup(), 0);
    int volume;
    auto *cd = reinterpret_cast<crypt_device *>(&volume);
    EXPECT_EQ(cryptsetup_add_token_json(cd, json(R"({"type":"mine","keyslots":["1"]})").get()), 0);
    EXPECT_EQ(cryptsetup_add_token_json(cd, json(R"({"keyslots":["1"]})").get()), 0);
    OwnedJson token;
    EXPECT_EQ(cryptsetup_get_token_as_json(cd, 0, "mine", Out(token)), 0);
    EXPECT_EQ(cryptsetup_get_keyslot_from_token(token.get()), 1);
    EXPECT_EQ(cryptsetup_get_token_as_json(cd, 0, "other", nullptr), -EMEDIUMTYPE);
    EXPECT_EQ(cryptsetup_get_token_as_json(cd, 1, "mine", nullptr), -EINVAL);
    EXPECT_EQ(cryptsetup_get_token_as_json(cd, 2, nullptr, nullptr), -EINVAL);
    EXPECT_EQ(cryptsetup_set_minimal_pbkdf(cd), 0);
    EXPECT_STREQ(static_cast<const char *>(dlsym(library, "volume_calls")), "pbkdf2 sha512\n");

    auto &log = **static_cast<void (**)(int, const char *, void *)>(dlsym(library, "volume_log"));
    const std::string written = errors_of([&] {
        log(CRYPT_LOG_ERROR, "100% broken", nullptr);
        log(-7, "odd", nullptr);
        log(CRYPT_LOG_DEBUG, "detail", nullptr);
    });
    EXPECT_EQ(written, "100% broken\nUnknown libcryptsetup log level: -7\nodd\n");
}
