/*
 * Checks how the fields of a JSON object are written into a C++ structure. json_dispatch_full
 * looks up each field in a table that gives the expected type, a callback and the offset of the
 * member to fill, and returns how many fields it accepted or a negative errno. The first tests run
 * whole objects through such tables, the middle ones call single callbacks through dispatched(),
 * and the last compares the logged messages.
 */
#include "shared/json/json-fields.h"

#include "basic/text/string-vector.h"
#include "basic/users/user-identity.h"
#include "tests/shared/json/json-text.h"
#include "tests/support/captured-output.h"

#include <stddef.h>
#include <sys/uio.h>

namespace {

struct Record {
    uint64_t number = 0;
    OwnedString name;
    int choice = 7;
    // Borrowed: take_rest stores the pointer without taking a reference, so it is valid only while
    // the parsed object lives.
    JsonVariant *rest = nullptr;
};

// Handles fields that the table does not list. Its target is the whole Record, since no table
// entry supplies an offset.
int take_rest(const char *name, JsonVariant *variant, JsonDispatchFlags, void *target) {
    if (strcmp(name, "refused") == 0)
        return -ENOANO;
    static_cast<Record *>(target)->rest = variant;
    return 0;
}

// Offsets count from the start of the Record passed to the dispatcher, and the empty entry ends
// the table. The invalid type for "choice" leaves the type check to the callback, which refuses 1.
// A null callback accepts and counts the field but stores nothing.
const JsonDispatch fields[] = {
    {"number", JSON_VARIANT_UNSIGNED, json_dispatch_uint64, offsetof(Record, number), {}},
    {"name", JSON_VARIANT_STRING, json_dispatch_string, offsetof(Record, name), JSON_MANDATORY},
    {"choice", _JSON_VARIANT_TYPE_INVALID, json_dispatch_tristate, offsetof(Record, choice), {}},
    {"ignored", JSON_VARIANT_BOOLEAN, nullptr, 0, {}},
    {},
};

// Without JSON_PERMISSIVE the first problem ends the run and its field is named. With it, bad
// fields are skipped and not counted: for number 1, number 2 and name "x" the result is 2, and
// number keeps the 1 that came first. A missing mandatory field no longer fails then.
TEST(JsonDispatch, FillsARecord) {
    const struct {
        const char *json;
        int result;
        const char *bad_field;
        int permissive_result;
        uint64_t number; // with JSON_PERMISSIVE
    } cases[] = {
        {R"({"number":1,"name":"x","ignored":true})", 3, nullptr, 3, 1},
        {R"({"number":2.0,"name":"x"})", 2, nullptr, 2, 2},
        {R"({"number":1,"number":2,"name":"x"})", -ENOTUNIQ, "number", 2, 1},
        {R"({"number":1,"number":"2","name":"x"})", -EINVAL, "number", 2, 1},
        {R"({"name":"x","number":-1})", -EINVAL, "number", 1, 0},
        {R"({"name":"x","choice":1,"number":3})", -EINVAL, "choice", 2, 3},
        {R"({"name":"x","other":1,"number":3})", -EADDRNOTAVAIL, "other", 2, 3},
        {R"({"number":4})", -ENXIO, "name", 1, 4},
        {"[]", -EINVAL, nullptr, 0, 0},
    };
    for (const auto &[json, result, bad_field, permissive_result, number] : cases) {
        const OwnedJson v = parsed(json);
        Record record, permissive;
        // Stays null where no single field is to blame, as for "[]", which is not an object at
        // all.
        const char *bad = nullptr;
        EXPECT_EQ(json_dispatch_full(v.get(), fields, nullptr, {}, &record, &bad), result) << json;
        EXPECT_STREQ(bad, bad_field) << json;
        EXPECT_EQ(json_dispatch_full(v.get(), fields, nullptr, JSON_PERMISSIVE, &permissive, nullptr),
                  permissive_result)
            << json;
        EXPECT_EQ(permissive.number, number) << json;
    }
}

TEST(JsonDispatch, OtherFields) {
    const OwnedJson v = parsed(R"({"name":"x","other":5})"), refused = parsed(R"({"name":"x","refused":5})");
    Record record;
    EXPECT_EQ(json_dispatch_full(v.get(), fields, take_rest, {}, &record, nullptr), 2);
    EXPECT_EQ(json_variant_integer(record.rest), 5);
    // The error of the callback comes out unchanged. In permissive mode the field is dropped
    // instead, which leaves only the name to count.
    EXPECT_EQ(json_dispatch_full(refused.get(), fields, take_rest, {}, &record, nullptr), -ENOANO);
    EXPECT_EQ(json_dispatch_full(refused.get(), fields, take_rest, JSON_PERMISSIVE, &record, nullptr), 1);

    // The wildcard entry takes names not listed before it, but its type still applies. The error
    // names the real field, not the wildcard.
    const JsonDispatch any[] = {{"name"}, {JSON_ANY_FIELD, JSON_VARIANT_STRING}, {}};
    const char *bad;
    EXPECT_EQ(json_dispatch_full(v.get(), any, nullptr, {}, nullptr, &bad), -EINVAL);
    EXPECT_STREQ(bad, "other");
}

// Calls one callback without a table. The parsed value is gone when this returns, so whatever a
// callback leaves in the target must not depend on it.
template <typename Target>
int dispatched(JsonDispatchCallback callback, const char *json, Target *target,
               JsonDispatchFlags flags = {}) {
    const OwnedJson v = parsed(json);
    return callback("field", v.get(), flags, target);
}

TEST(JsonDispatch, Integers) {
    const struct {
        JsonDispatchCallback callback;
        const char *json;
        int result;
        int64_t value;
    } cases[] = {
        {json_dispatch_int64, "-5", 0, -5},
        {json_dispatch_int64, "\"-12\"", 0, -12},
        {json_dispatch_int64, "1.5", -EINVAL, 0},
        {json_dispatch_int32, "2147483647", 0, INT32_MAX},
        {json_dispatch_int32, "2147483648", -ERANGE, 0},
        {json_dispatch_int16, "-32769", -ERANGE, 0},
        {json_dispatch_uint64, "\"0x10\"", 0, 16},
        {json_dispatch_uint64, "\"-1\"", -EINVAL, 0},
        {json_dispatch_uint64, "null", -EINVAL, 0},
        {json_dispatch_uint32, "4294967296", -ERANGE, 0},
        {json_dispatch_uint16, "65535", 0, 65535},
    };
    for (const auto &[callback, json, result, value] : cases) {
        int64_t target = 0;
        EXPECT_EQ(dispatched(callback, json, &target), result) << json;
        // The callback writes only four of the eight bytes, so the sign has to be extended again:
        // on a little-endian machine -5 would otherwise read as 4294967291.
        if (callback == json_dispatch_int32)
            target = static_cast<int32_t>(target);
        EXPECT_EQ(target, value) << json;
    }
}

// A refused value leaves the old target as it was, while null clears a string. A single string is
// taken as a list of one, and an empty array gives a null pointer, not an empty list.
TEST(JsonDispatch, Texts) {
    OwnedString text(strdup("old"));
    EXPECT_EQ(dispatched(json_dispatch_string, "5", InOut(text)), -EINVAL);
    EXPECT_STREQ(text.get(), "old");
    EXPECT_EQ(dispatched(json_dispatch_string, "\"don't\"", InOut(text), JSON_SAFE), -EINVAL);
    EXPECT_EQ(dispatched(json_dispatch_string, "\"don't\"", InOut(text)), 0);
    EXPECT_STREQ(text.get(), "don't");
    EXPECT_EQ(dispatched(json_dispatch_string, "null", InOut(text)), 0);
    EXPECT_EQ(text.get(), nullptr);

    OwnedStrings texts;
    EXPECT_EQ(dispatched(json_dispatch_strv, "\"x\"", InOut(texts)), 0);
    EXPECT_STREQ(strv_join(texts.get(), "|").get(), "x");
    EXPECT_EQ(dispatched(json_dispatch_strv, R"(["y","z"])", InOut(texts)), 0);
    for (const char *bad : {R"(["x",1])", "5"})
        EXPECT_EQ(dispatched(json_dispatch_strv, bad, InOut(texts)), -EINVAL);
    EXPECT_EQ(dispatched(json_dispatch_strv, R"(["a\nb"])", InOut(texts), JSON_SAFE), -EINVAL);
    EXPECT_STREQ(strv_join(texts.get(), "|").get(), "y|z");
    EXPECT_EQ(dispatched(json_dispatch_strv, "[]", InOut(texts)), 0);
    EXPECT_EQ(texts.get(), nullptr);
}

TEST(JsonDispatch, OtherTargets) {
    bool yes = false;
    EXPECT_EQ(dispatched(json_dispatch_boolean, "true", &yes), 0);
    EXPECT_TRUE(yes);
    EXPECT_EQ(dispatched(json_dispatch_boolean, "null", &yes), -EINVAL);
    int tristate = 7;
    EXPECT_EQ(dispatched(json_dispatch_tristate, "null", &tristate), 0);
    EXPECT_EQ(tristate, -1);

    uid_t uid = 5;
    // The first two are -1 cut to 16 and to 32 bits, which cannot serve as IDs. Even 4294967296
    // gives -EINVAL here, where the integer callbacks report -ERANGE.
    for (const char *bad : {"65535", "4294967295", "4294967296", "-1", "\"root\""})
        EXPECT_EQ(dispatched(json_dispatch_uid_gid, bad, &uid), -EINVAL) << bad;
    EXPECT_EQ(uid, 5u);
    EXPECT_EQ(dispatched(json_dispatch_uid_gid, "null", &uid), 0);
    EXPECT_EQ(uid, UID_INVALID);

    OwnedString name;
    EXPECT_EQ(dispatched(json_dispatch_user_group_name, "\"some one\"", InOut(name)), -EINVAL);
    EXPECT_EQ(dispatched(json_dispatch_user_group_name, "\"some one\"", InOut(name), JSON_RELAX), 0);
    EXPECT_STREQ(name.get(), "some one");

    cv_id128_t id;
    EXPECT_EQ(dispatched(json_dispatch_id128, "\"b61fdac6-12e9-4b91-8228-5b998843061f\"", &id), 0);
    EXPECT_EQ(id.bytes[0], 0xb6);
    EXPECT_EQ(dispatched(json_dispatch_id128, "\"b61f\"", &id), -EINVAL);

    // Starts empty because the callback replaces what is there: 3 bytes from the first text, then
    // 4 from the second. An iovec does not free its memory, so the test does.
    iovec bytes = {};
    EXPECT_EQ(dispatched(json_dispatch_unbase64_iovec, "\"AQL/\"", &bytes), 0);
    EXPECT_EQ(dispatched(json_dispatch_unbase64_iovec, "\"AQL/AQ==\"", &bytes), 0);
    EXPECT_EQ(bytes.iov_len, 4u);
    EXPECT_LT(dispatched(json_dispatch_unbase64_iovec, "\"?\"", &bytes), 0);
    free(bytes.iov_base);

    OwnedJson kept;
    EXPECT_EQ(dispatched(json_dispatch_variant, "[1]", InOut(kept)), 0);
    EXPECT_EQ(dispatched(json_dispatch_variant, "[\"a long text\"]", InOut(kept)), 0);
    EXPECT_EQ(text_of(kept), "[\"a long text\"]");
    EXPECT_EQ(dispatched(json_dispatch_unsupported, "1", &kept), -EINVAL);
}

TEST(JsonLog, NamesThePlace) {
    log_set_target(LOG_TARGET_CONSOLE);
    OwnedJson v;
    ASSERT_EQ(json_parse_with_source("{\n\n     \"a\":\"x\"}", "some.json", {}, Out(v), nullptr, nullptr), 0);
    const JsonDispatch table[] = {{"a", JSON_VARIANT_UNSIGNED}, {}};
    EXPECT_EQ(errors_of([&] { json_dispatch_full(v.get(), table, nullptr, JSON_LOG, nullptr, nullptr); }),
              "some.json:3:10: Object field 'a' has wrong type string, expected unsigned.\n");
    EXPECT_EQ(errors_of([&] { json_dispatch_full(v.get(), table, nullptr, {}, nullptr, nullptr); }), "");
    // The doubled percent sign must come out as a plain %m, while the real %m is filled from the
    // error passed in. Text without a source name is shown as (string).
    EXPECT_EQ(errors_of([&] { json_log(parsed("5").get(), JSON_LOG, -ENOENT, "No %s: %%m: %m", "luck"); }),
              "(string):1:1: No luck: %m: No such file or directory\n");
    EXPECT_EQ(errors_of([&] { EXPECT_EQ(json_log(nullptr, JSON_LOG, synthetic_errno(EIO), "Bare"), -EIO); }),
              "Bare\n");
}

} // namespace
