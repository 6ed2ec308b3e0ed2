/*
 * Builds user and group records from short JSON texts. A text goes through record_json(), which
 * fills in the machine's identifier and parses it, and then into a new record; the load functions
 * return the result for tests of failures, while user() and group() expect success.
 */
#pragma once
// Records from JSON texts, for tests.
#include "libcorvane/cv-id128/identifier.h"
#include "shared/users/account-group.h"
#include "shared/users/account-record.h"
#include "tests/shared/json/json-text.h"

// "@MACHINE@" in the text stands for this machine's identifier.
inline OwnedJson record_json(std::string text) {
    cv_id128_t machine{};
    EXPECT_GE(cv_id128_get_machine(&machine), 0);
    // Ends because an identifier's text never contains the marker, whose length is the 9.
    for (size_t at; (at = text.find("@MACHINE@")) != std::string::npos;)
        text.replace(at, 9, id128_text(machine).text);
    return parsed(text.c_str());
}

inline int load_user(const std::string &text, OwnedUserRecord *ret,
                     UserRecordLoadFlags flags = USER_RECORD_LOAD_FULL) {
    // Starts from a new record, so nothing from an earlier load remains in ret.
    ret->reset(user_record_new());
    return user_record_load(ret->get(), record_json(text).get(), flags);
}
inline int load_group(const std::string &text, OwnedGroupRecord *ret,
                      UserRecordLoadFlags flags = USER_RECORD_LOAD_FULL) {
    ret->reset(group_record_new());
    return group_record_load(ret->get(), record_json(text).get(), flags);
}

inline OwnedUserRecord user(const std::string &text) {
    OwnedUserRecord record;
    EXPECT_EQ(load_user(text, &record), 0) << text;
    return record;
}
inline OwnedGroupRecord group(const std::string &text) {
    OwnedGroupRecord record;
    EXPECT_EQ(load_group(text, &record), 0) << text;
    return record;
}

// A null join reads as empty text.
inline std::string joined(const OwnedStrings &texts) {
    const OwnedString text = strv_join(texts.get(), " ");
    return text ? text.get() : "";
}
inline std::string joined(const OwnedSecrets &texts) {
    const OwnedString text = strv_join(texts.get(), " ");
    return text ? text.get() : "";
}
