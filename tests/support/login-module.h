#pragma once
// Where the module in modules/login-module.cpp was built to.
#include <filesystem>
#include <string>

inline std::string login_module() {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename("login-module.so");
}
