/*
 * Checks that a new recovery key has its dashed form and that it is accepted without dashes or in
 * capitals, but not with wrong characters or length.
 */
#include "shared/secrets/recovery-keys.h"

#include "fundamental/memory-blocks.h"

#include <algorithm>
#include <errno.h>
#include <gtest/gtest.h>

TEST(RecoveryKeys, AreReadBackInEveryFormThatPeopleType) {
    OwnedSecret made, typed;
    ASSERT_EQ(make_recovery_key(Out(made)), 0);
    const std::string key = made.get();
    // The constant counts the terminating null as well.
    ASSERT_EQ(key.size(), RECOVERY_KEY_MODHEX_FORMATTED_LENGTH - 1);
    for (size_t i = 0; i < key.size(); i++)
        EXPECT_EQ(key[i] == '-', i % 9 == 8) << key;

    std::string plain = key, capitals = key;
    std::erase(plain, '-');
    std::ranges::transform(capitals, capitals.begin(), toupper);
    for (const std::string &form : {key, plain, capitals}) {
        ASSERT_EQ(normalize_recovery_key(form.c_str(), Out(typed)), 0) << form;
        EXPECT_EQ(typed.get(), key);
    }
    std::string blank = key, foreign = key;
    // Position 8 holds the first dash, so this tries another separator; 'a' isn't in the modhex
    // alphabet.
    blank[8] = ' ';
    foreign[0] = 'a';
    for (const std::string &form : {blank, foreign, key.substr(1), key + "c", std::string()})
        EXPECT_EQ(normalize_recovery_key(form.c_str(), Out(typed)), -EINVAL) << form;
}
