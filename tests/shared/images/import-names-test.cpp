/*
 * Checks how names for images are derived from URLs, file names and paths, purely on text. Each
 * case goes through outcome(), which turns a result or an error into one string, so that good and
 * bad inputs can share a table.
 */
#include "shared/images/import-names.h"

#include "fundamental/memory-blocks.h"

#include <gtest/gtest.h>

// The text that a call writes, or its error.
static std::string outcome(auto function, auto... arguments) {
    OwnedString text;
    // The output parameter has to be the last one of the function under test. A negative result
    // becomes its decimal text, and the output is then not looked at.
    const int r = function(arguments..., Out(text));
    return r < 0 ? std::to_string(r) : text.get();
}

// Query, fragment and trailing slashes are cut off before the last component is taken. A URL with
// a host but no path has no name to give, which is another error than text that is no URL.
TEST(ImportNames, ComeFromUrls) {
    const std::pair<const char *, std::string> names[] = {{"https://host/a/b/c.raw?x=1", "c.raw"},
                                                          {"https://host/a/b/c.raw//#top", "c.raw"},
                                                          {"file:///x/y", "y"},
                                                          {"https://host", std::to_string(-EADDRNOTAVAIL)},
                                                          {"https://host/", std::to_string(-EADDRNOTAVAIL)},
                                                          {"host/a", std::to_string(-EINVAL)},
                                                          {":/x", std::to_string(-EINVAL)}};
    for (const auto &[url, name] : names)
        EXPECT_EQ(outcome(import_url_last_component, url), name) << url;
    // Here drop counts the components taken from the end before the suffix is added. Asking for 5
    // where there is one stops at the host, and a null suffix adds nothing.
    const struct {
        const char *url;
        size_t drop;
        const char *suffix, *changed;
    } changes[] = {
        {"https://host/a/b/c.raw?x=1", 1, "SHA256SUMS", "https://host/a/b/SHA256SUMS"},
        {"https://host/a/b/c.raw/", 1, "SHA256SUMS", "https://host/a/b/SHA256SUMS"},
        {"https://host/a", 5, nullptr, "https://host/"},
        {"https://host/a", 0, "b", "https://host/a/b"},
    };
    for (const auto &[url, drop, suffix, changed] : changes)
        EXPECT_EQ(outcome(import_url_change_suffix, url, drop, suffix), changed) << url;
}

TEST(ImportNames, LoseTheirSuffixes) {
    EXPECT_EQ(outcome(raw_strip_suffixes, "foo.sysext.raw"), "foo");
    EXPECT_EQ(outcome(raw_strip_suffixes, "foo.img.gz"), "foo");
    // A suffix that belongs to the other kind of image is left alone.
    EXPECT_EQ(outcome(raw_strip_suffixes, "foo.tar"), "foo.tar");
    EXPECT_EQ(outcome(tar_strip_suffixes, "foo.tar.xz"), "foo");
    // Nothing would remain of this name, so it is an error and not an empty string.
    EXPECT_EQ(outcome(tar_strip_suffixes, ".tgz"), std::to_string(-EINVAL));
    // The folder goes first, then ".raw", then ".sysext". The next case lacks ".raw" and is
    // refused.
    EXPECT_EQ(outcome(extract_pretty, "/var/lib/machines/foo.sysext.raw", ".sysext", ".raw"), "foo");
    EXPECT_EQ(outcome(extract_pretty, "/var/lib/machines/foo.sysext", ".sysext", ".raw"),
              std::to_string(-EINVAL));
}
