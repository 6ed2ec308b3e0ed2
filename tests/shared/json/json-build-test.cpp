/*
 * Checks json_build(), which reads a list of commands from its arguments and makes one JSON value
 * of them. BUILT turns the outcome into text, either the JSON or the name of the error, so that
 * most cases are a single comparison. The cases go from plain values to pairs that are left out,
 * commands in the wrong place and changes to existing values. The last one repeats a build while
 * allocations fail.
 */
#include "shared/json/json-build.h"

#include "basic/collections/hash-containers.h"
#include "basic/net/ip-address.h"
#include "basic/net/link-address.h"
#include "tests/shared/json/json-text.h"
#include "tests/support/failing-allocations.h"

#include <arpa/inet.h>
#include <math.h>
#include <netinet/ether.h>
#include <sys/uio.h>

namespace {

// The text of what is built, or the error.
#define BUILT(...)                                                                                           \
    ({                                                                                                       \
        OwnedJson macro_value;                                                                               \
        const int macro_result = json_build(Out(macro_value), __VA_ARGS__);                                  \
        macro_result < 0 ? std::string(strerrorname_np(-macro_result)) : text_of(macro_value);               \
    })

// Shows what a callback was given. It fails if there is user data, else it returns the pair's name
// as a string. Without a name it returns 0 and leaves the value unset, which is built as null.
int name_of_pair(JsonVariant **ret, const char *name, void *userdata) {
    return userdata ? -ENOANO : name ? json_variant_new_string(ret, name) : 0;
}

TEST(JsonBuild, Values) {
    const char *const texts[] = {"a", "longer than that", nullptr};
    // Names and values alternate, and B has no value before the end of the list.
    const char *const environment[] = {"A", "1", "B", nullptr};
    const uint8_t bytes[] = {1, 2, 255};
    const iovec vector = {const_cast<uint8_t *>(bytes), 3};
    const cv_id128_t id = CV_ID128("b61fdac612e94b9182285b998843061f");
    const hw_addr_data address = {.length = 6, .bytes = {1, 2, 3, 4, 5, 6}};
    // Filled in the order b, a, while the array comes out sorted.
    OwnedSet set;
    set_put_strdup(InOut(set), "b");
    set_put_strdup(InOut(set), "a");
    JsonVariant *values[] = {JSON_VARIANT_CONST_TRUE, nullptr};

    // Null pointers and NAN become null instead of an error. Any boolean other than 0 is true, and
    // the largest unsigned number keeps all its digits.
    EXPECT_EQ(
        BUILT(JSON_BUILD_ARRAY(JSON_BUILD_STRING("text"), JSON_BUILD_STRING(nullptr), JSON_BUILD_INTEGER(-1),
                               JSON_BUILD_UNSIGNED(UINT64_MAX), JSON_BUILD_REAL(NAN), JSON_BUILD_BOOLEAN(2),
                               JSON_BUILD_NULL, JSON_BUILD_VARIANT(values[0]), JSON_BUILD_VARIANT(nullptr),
                               JSON_BUILD_VARIANT_ARRAY(values, 2), JSON_BUILD_LITERAL("[1, {}]"),
                               JSON_BUILD_LITERAL(nullptr))),
        R"(["text",null,-1,18446744073709551615,null,true,null,true,null,[true,null],[1,{}],null])");
    // The name B without a value is dropped, and a missing set gives an empty array, not null.
    EXPECT_EQ(BUILT(JSON_BUILD_ARRAY(JSON_BUILD_STRV(texts), JSON_BUILD_STRV_ENV_PAIRS(environment),
                                     JSON_BUILD_STRING_SET(set.get()), JSON_BUILD_STRING_SET(nullptr))),
              R"([["a","longer than that"],["A=1"],["a","b"],[]])");
    // The bytes 01 02 ff in each encoding. Their 24 bits split into the base64 digits 0, 16, 11
    // and 63, which gives "AQL/". Base32hex takes five bits at a time, fills the last group with a
    // zero bit and adds no padding. The backslashes of the octal escapes are doubled by JSON.
    EXPECT_EQ(BUILT(JSON_BUILD_ARRAY(JSON_BUILD_BASE64(bytes, 3), JSON_BUILD_IOVEC_BASE64(&vector),
                                     JSON_BUILD_BASE32HEX(bytes, 3), JSON_BUILD_HEX(bytes, 3),
                                     JSON_BUILD_OCTESCAPE(bytes, 2), JSON_BUILD_BYTE_ARRAY(bytes, 3))),
              R"(["AQL/","AQL/","041FU","0102ff","\\001\\002",[1,2,255]])");
    EXPECT_EQ(
        BUILT(JSON_BUILD_ARRAY(JSON_BUILD_ID128(&id), JSON_BUILD_UUID(&id), JSON_BUILD_HW_ADDR(&address))),
        R"(["b61fdac612e94b9182285b998843061f","b61fdac6-12e9-4b91-8228-5b998843061f",[1,2,3,4,5,6]])");
    // The name of the pair reaches the first element of the array only, so the second callback
    // gets none and gives null. No callback at all gives null, too.
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT(
                  JSON_BUILD_PAIR("k", JSON_BUILD_ARRAY(JSON_BUILD_CALLBACK(name_of_pair, nullptr),
                                                        JSON_BUILD_CALLBACK(name_of_pair, nullptr),
                                                        JSON_BUILD_CALLBACK(nullptr, nullptr))))),
              R"({"k":["k",null,null]})");
    // The set serves merely as a pointer that isn't null. The callback's error is passed on
    // unchanged.
    EXPECT_EQ(BUILT(JSON_BUILD_CALLBACK(name_of_pair, set.get())), "ENOANO");
    // Reading ends with the first complete value.
    EXPECT_EQ(BUILT(JSON_BUILD_INTEGER(7), JSON_BUILD_STRING("never read")), "7");
    // The byte is not valid UTF-8.
    EXPECT_EQ(BUILT(JSON_BUILD_STRING("\xff")), "EUCLEAN");
}

TEST(JsonBuild, LeavesOutPairs) {
    // Never read, only its address is used.
    int anything;
    // When a pair is left out, all the arguments nested in it must still be consumed, or the
    // commands for c and e would be read from the wrong place. The value of b therefore has an
    // array, an object and another omitted pair in it.
    for (const bool wanted : {false, true})
        EXPECT_EQ(
            BUILT(JSON_BUILD_OBJECT(
                JSON_BUILD_PAIR_INTEGER("a", 1),
                JSON_BUILD_PAIR_IF(wanted, "b",
                                   JSON_BUILD_OBJECT(JSON_BUILD_PAIR("x", JSON_BUILD_ARRAY(JSON_BUILD_NULL)),
                                                     JSON_BUILD_PAIR_IF(false, "y", JSON_BUILD_OBJECT()),
                                                     JSON_BUILD_PAIR_UNSIGNED_NONZERO("z", 2))),
                JSON_BUILD_PAIR_IF(wanted, "c", JSON_BUILD_STRING("d")), JSON_BUILD_PAIR_STRING("e", "f"))),
            wanted ? R"({"a":1,"b":{"x":[null],"z":2},"c":"d","e":"f"})" : R"({"a":1,"e":"f"})");
    // A literal is parsed even if its pair is left out, so broken text is still an error.
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT(JSON_BUILD_PAIR_IF(false, "a", JSON_BUILD_LITERAL("[1")))), "EINVAL");
    // A callback is not called for a pair that is left out, as it would fail with ENOANO here.
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT(
                  JSON_BUILD_PAIR_IF(false, "a", JSON_BUILD_CALLBACK(name_of_pair, &anything)))),
              "{}");
}

TEST(JsonBuild, PairsWithSomethingInThem) {
    // The first is an empty list, not a missing one.
    const char *const none[] = {nullptr}, *const some[] = {"x", nullptr};
    const in_addr any4 = {}, local4 = {htonl(0x0A000001)};
    const in6_addr any6 = {}, local6 = IN6ADDR_LOOPBACK_INIT;
    // The union doesn't know its family, so each use has to name it.
    const in_addr_union both = {.in = local4};
    const ether_addr no_ether = {}, ether = {{1, 0, 0, 0, 0, 2}};
    const hw_addr_data no_link = {.length = 3, .bytes = {}}, link = {.length = 3, .bytes = {0, 0, 7}};

    // Each pair has a value that counts as nothing: zero, infinite time, an empty or missing text,
    // an empty list, a null value, an address of zeros or none. The union holds a real address,
    // but AF_UNIX is not a family of IP addresses. Names may repeat because none of the pairs gets
    // in.
    EXPECT_EQ(
        BUILT(JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR_UNSIGNED_NONZERO("a", 0), JSON_BUILD_PAIR_FINITE_USEC("b", UINT64_MAX),
            JSON_BUILD_PAIR_STRING_NONEMPTY("c", ""), JSON_BUILD_PAIR_STRING_NONEMPTY("c", nullptr),
            JSON_BUILD_PAIR_STRV_NONEMPTY("d", none),
            JSON_BUILD_PAIR_VARIANT_NONNULL("e", JSON_VARIANT_CONST_NULL),
            JSON_BUILD_PAIR_IN4_ADDR_NONNULL("f", &any4), JSON_BUILD_PAIR_IN6_ADDR_NONNULL("g", &any6),
            JSON_BUILD_PAIR_IN_ADDR_NONNULL("h", &both, AF_UNIX),
            JSON_BUILD_PAIR_IN_ADDR_NONNULL("h", nullptr, AF_INET),
            JSON_BUILD_PAIR_ETHER_ADDR_NONNULL("i", &no_ether),
            JSON_BUILD_PAIR_HW_ADDR_NONNULL("j", &no_link), JSON_BUILD_PAIR_HW_ADDR_NONNULL("j", nullptr))),
        "{}");
    // The same kinds of pairs with something in them. A time of 0 is finite and stays, unlike the
    // unsigned 0 above, and one byte other than zero is enough for a hardware address.
    EXPECT_EQ(
        BUILT(JSON_BUILD_OBJECT(
            JSON_BUILD_PAIR_UNSIGNED_NONZERO("a", 1), JSON_BUILD_PAIR_FINITE_USEC("b", 0),
            JSON_BUILD_PAIR_STRING_NONEMPTY("c", "x"), JSON_BUILD_PAIR_STRV_NONEMPTY("d", some),
            JSON_BUILD_PAIR_VARIANT_NONNULL("e", JSON_VARIANT_CONST_TRUE),
            JSON_BUILD_PAIR_IN4_ADDR_NONNULL("f", &local4), JSON_BUILD_PAIR_IN6_ADDR_NONNULL("g", &local6),
            JSON_BUILD_PAIR_IN_ADDR_NONNULL("h", &both, AF_INET),
            JSON_BUILD_PAIR_ETHER_ADDR_NONNULL("i", &ether), JSON_BUILD_PAIR_HW_ADDR_NONNULL("j", &link))),
        R"({"a":1,"b":0,"c":"x","d":["x"],"e":true,"f":[10,0,0,1],"g":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,1],)"
        R"("h":[10,0,0,1],"i":[1,0,0,0,0,2],"j":[0,0,7]})");
}

TEST(JsonBuild, RefusesMisplacedCommands) {
    // The object ends where the value of a still has to come.
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT_BEGIN, JSON_BUILD_PAIR("a", JSON_BUILD_OBJECT_END)), "EINVAL");
    // An array's end can't close an object.
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT_BEGIN, JSON_BUILD_ARRAY_END), "EINVAL");
    EXPECT_EQ(BUILT(JSON_BUILD_ARRAY(JSON_BUILD_PAIR("a", JSON_BUILD_NULL))), "EINVAL");
    // The number is not zero, so the pair would be written, and an array has no place for it.
    EXPECT_EQ(BUILT(JSON_BUILD_ARRAY(JSON_BUILD_PAIR_UNSIGNED_NONZERO("a", 1))), "EINVAL");
    // In an object a value needs a name before it.
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT(JSON_BUILD_NULL)), "EINVAL");
    EXPECT_EQ(BUILT(JSON_BUILD_OBJECT(JSON_BUILD_PAIR(nullptr, JSON_BUILD_NULL))), "EINVAL");
    EXPECT_EQ(json_build(nullptr, JSON_BUILD_NULL), -EINVAL);
}

TEST(JsonBuild, EditsInPlace) {
    OwnedJson v;
    // Nothing is there yet, so an object is made first. A change is reported with 1.
    EXPECT_EQ(json_variant_set_fieldb(InOut(v), "a", JSON_BUILD_INTEGER(1)), 1);
    EXPECT_EQ(json_variant_merge_objectb(InOut(v), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("b", "c"))), 1);
    // The new value is built before the old one is touched, so after the failure a is still 1.
    EXPECT_EQ(json_variant_set_fieldb(InOut(v), "a", JSON_BUILD_STRING("\xff")), -EUCLEAN);
    EXPECT_EQ(text_of(v), R"({"a":1,"b":"c"})");
    OwnedJson list;
    // Starts an array from nothing, too, but reports success with 0.
    EXPECT_EQ(json_variant_append_arrayb(InOut(list), JSON_BUILD_STRING("x")), 0);
    EXPECT_EQ(json_variant_append_arrayb(InOut(list), JSON_BUILD_INTEGER(2)), 0);
    EXPECT_EQ(text_of(list), R"(["x",2])");
}

// Repeats a build of nested arrays and objects under failing allocations. Each round must end in
// success or in -ENOMEM, and the latter counts only if an allocation did fail.
TEST(JsonBuild, FreesEverythingOnFailure) {
    const char *const texts[] = {"A longer name", "a longer value", nullptr};
    for (FailingAllocation nth; nth.again();) {
        OwnedJson v;
        // As environment pairs the two texts make the single string "A longer name=a longer
        // value". The hex command reads eight raw bytes of the pointer array, which differ between
        // runs, so just the result is compared and not the text.
        const int r = json_build(
            Out(v), JSON_BUILD_OBJECT(JSON_BUILD_PAIR("a longer name", JSON_BUILD_STRV_ENV_PAIRS(texts)),
                                      JSON_BUILD_PAIR_STRV_NONEMPTY("another longer name", texts),
                                      JSON_BUILD_PAIR("c", JSON_BUILD_ARRAY(JSON_BUILD_STRV(texts),
                                                                            JSON_BUILD_HEX(texts, 8)))));
        EXPECT_TRUE(r == 0 || (nth.failed() && r == -ENOMEM)) << r; // giving memory back may fail, too
    }
}

} // namespace
