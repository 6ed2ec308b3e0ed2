#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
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
    std::filesystem::create_directories(file.parent_path());
    EXPECT_TRUE(std::ofstream(file) << text) << file;
    return file;
}

std::string text_of_file(const std::string &path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}
