/*
 * Checks that architecture names and numbers translate both ways, and that the version banner
 * comes out right with and without colours. The banner is captured from standard output.
 */
#include "basic/system/build-identity.h"
#include "tests/support/isolated-case.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

namespace {

TEST(BuildIdentity, Architectures) {
    for (int i = 0; i < _ARCHITECTURE_MAX; i++) {
        const auto architecture = static_cast<Architecture>(i);
        EXPECT_EQ(architecture_from_string(architecture_to_string(architecture)), architecture);
    }
    EXPECT_STREQ(architecture_to_string(ARCHITECTURE_X86_64), "x86-64");
    EXPECT_EQ(architecture_to_string(_ARCHITECTURE_MAX), nullptr);
    // The spelling with an underscore, which the kernel uses, is not one of the names.
    EXPECT_EQ(architecture_from_string("x86_64"), -EINVAL);
    EXPECT_EQ(uname_architecture(), ARCHITECTURE_X86_64);
}

TEST(BuildIdentity, Banner) {
    const auto banner = [](const char *colors) {
        setenv("CORVANE_COLORS", colors, true);
        testing::internal::CaptureStdout();
        EXPECT_EQ(version(), 0);
        fflush(stdout);
        return testing::internal::GetCapturedStdout();
    };
    // Each banner gets its own child, so the colour setting of one cannot reach the other.
    run_in_child([&] {
        EXPECT_EQ(banner("no"), std::string("corvane 255 (255-34.hfx26)\n") + corvane_features + "\n");
    });
    run_in_child([&] {
        const std::string text = banner("yes");
        // Features built in are shown in green with a plus, those left out in red with a minus.
        // The closing setting stays uncoloured.
        EXPECT_THAT(text,
                    testing::StartsWith(
                        "\033[0;1;39mcorvane 255\033[0m (255-34.hfx26)\n\033[0;1;32m+\033[0;32mPAM\033[0m "));
        EXPECT_THAT(text, testing::HasSubstr(" \033[0;1;31m-\033[0;31mIDN\033[0m "));
        EXPECT_THAT(text, testing::EndsWith("\033[0m default-hierarchy=unified\n"));
    });
}

} // namespace
