/*
 * Checks the maps that keep a vector of strings under each key, and the packing of a set into one
 * list of NUL-ended strings. The first test repeats its puts with allocations made to fail, then
 * goes on with the map that the last, unfailed round left.
 */
#include "basic/text/string-vector-maps.h"

#include "basic/collections/hash-containers.h"
#include "basic/text/string-vector.h"
#include "tests/support/failing-allocations.h"

#include <gtest/gtest.h>
#include <string>

namespace {

TEST(StringVectorMap, CollectsValuesOfAKey) {
    OwnedOrderedHashmap map;
    for (FailingAllocation nth; nth.again();) {
        map.reset();
        int r = 0;
        // A negative r is kept and stops further puts. In a whole round the second "a" is a
        // duplicate, so the last put makes r 0.
        for (const char *value : {"a", "b", "a"})
            r = r < 0 ? r : string_strv_put(InOut(map), "key", value);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
    EXPECT_EQ(string_strv_put(InOut(map), "other", "a"), 1);
    EXPECT_EQ(string_strv_put(InOut(map), "key", "c"), 1);
    std::string all;
    for (auto &[key, vector] : entries<char, char *>(map.get()))
        all += std::string(key) + "=" + strv_join(vector, ",").get() + ";";
    EXPECT_EQ(all, "key=a,b,c;other=a;");

    OwnedHashmap plain;
    EXPECT_EQ(string_strv_put(InOut(plain), "key", "a"), 1);
    EXPECT_EQ(string_strv_put(InOut(plain), "key", "a"), 0);
}

TEST(StringVectorMap, SetAsPackedList) {
    OwnedString list;
    size_t size;
    EXPECT_EQ(set_make_nulstr(nullptr, Out(list), &size), 0);
    EXPECT_EQ(size, 0u);
    OwnedSet set;
    EXPECT_EQ(set_put_strdup(InOut(set), "a"), 1);
    EXPECT_EQ(set_put_strdup(InOut(set), "bc"), 1);
    EXPECT_EQ(set_make_nulstr(set.get(), Out(list), &size), 0);
    // Two bytes for "a" and three for "bc", each with its NUL. A set has no fixed order, so its
    // members are looked up.
    EXPECT_EQ(size, 5u);
    EXPECT_TRUE(nulstr_get(list.get(), "a") && nulstr_get(list.get(), "bc"));
}

} // namespace
