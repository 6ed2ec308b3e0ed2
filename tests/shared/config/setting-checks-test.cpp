#include "shared/config/setting-checks.h"
#include "tests/support/captured-output.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <string>

namespace {

TEST(SettingChecks, Paths) {
    const std::string too_long = "/" + std::string(256, 'x');
    const struct {
        std::string path;
        PathCheckFlags flags;
        std::string result, message = "";
    } cases[] = {
        {"//a/./b/", PATH_CHECK_ABSOLUTE, "/a/b"},
        {"//a/./b/", PATH_CHECK_ABSOLUTE | PATH_KEEP_TRAILING_SLASH, "/a/b/"},
        {"a//b", {}, "a/b"},
        {"a/b", PATH_CHECK_ABSOLUTE, "a/b", "Key= path is not absolute, ignoring: a/b"},
        {"a/b", PATH_CHECK_ABSOLUTE | PATH_CHECK_FATAL, "a/b", "Key= path is not absolute: a/b"},
        {"/a", PATH_CHECK_RELATIVE, "/a", "Key= path is absolute, ignoring: /a"},
        {"/a/../b", {}, "/a/../b", "Key= path is not normalized, ignoring: /a/../b"},
        {"", {}, "", "Key= path has invalid length (0 bytes), ignoring."},
        {too_long, PATH_CHECK_FATAL, too_long, "Key= path has invalid length (257 bytes)."},
        {"/\xff", {}, "/\xff", "String is not UTF-8 clean, ignoring assignment: /\xef\xbf\xbd"},
    };
    for (auto [path, flags, result, message] : cases) {
        int r = 0;
        EXPECT_EQ(
            errors_of([&] { r = path_simplify_and_warn(path.data(), flags, "a.service", "f", 7, "Key"); }),
            message.empty() ? "" : "f:7: " + message + "\n");
        EXPECT_EQ(r, message.empty() ? 0 : -EINVAL) << path;
        EXPECT_STREQ(path.c_str(), result.c_str());
    }
}

} // namespace
