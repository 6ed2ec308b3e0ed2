#pragma once
// Where a module from modules/ was built to.
#include <filesystem>
#include <string>

inline std::string test_module(const char *name) {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
}
