/*
 * Makes a folder under /tmp which tests fill with files, folders and links, named relative to it.
 * The destructor removes it all and ignores errors.
 */
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <set>
#include <sstream>
#include <stdlib.h>

ScratchFolder::ScratchFolder() {
    char name[] = "/tmp/scratch-XXXXXX";
    EXPECT_NE(mkdtemp(name), nullptr);
    path_ = name;
}

ScratchFolder::~ScratchFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

std::string ScratchFolder::file(const std::string &name, const std::string &text) const {
    const std::filesystem::path file = path(name);
    // With this, "a/b/c" needs no call of folder() before; folders that are there already are no
    // error.
    std::filesystem::create_directories(file.parent_path());
    EXPECT_TRUE(std::ofstream(file) << text) << file;
    return file;
}

std::string ScratchFolder::folder(const std::string &name) const {
    std::filesystem::create_directories(path(name));
    return path(name);
}

std::string ScratchFolder::link(const std::string &name, const std::string &target) const {
    const std::filesystem::path link = path(name);
    std::filesystem::create_directories(link.parent_path());
    // The target is stored as it is given: it needn't exist, and a relative one counts from the
    // folder of the link. A name that is taken makes this throw.
    std::filesystem::create_symlink(target, link);
    return link;
}

bool ScratchFolder::has(const std::string &name) const {
    // symlink_status doesn't follow a link, so one that leads nowhere counts as present too.
    return std::filesystem::exists(std::filesystem::symlink_status(path(name)));
}

std::string ScratchFolder::names(const std::string &folder) const {
    // The iterator promises no order; the set sorts, so files "b" and "a" give "a b".
    std::set<std::string> sorted;
    for (const auto &entry : std::filesystem::directory_iterator(path(folder)))
        sorted.insert(entry.path().filename());
    std::string text;
    for (const std::string &name : sorted)
        text += (text.empty() ? "" : " ") + name;
    return text;
}

std::string text_of_file(const std::string &path) {
    std::stringstream text;
    // A file that can't be opened gives an empty text, just like an empty one.
    text << std::ifstream(path).rdbuf();
    return text.str();
}
