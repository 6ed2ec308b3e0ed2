#pragma once
// A machine whose UEFI firmware keeps the variables that the test stores. Folders stand in for the kernel's.
#include "basic/system/firmware-variables.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

// The content begins with the four bytes of the attributes.
inline void store(const std::string &variable, const std::string &content) {
    std::ofstream file(EFI_VARIABLES + variable, std::ios::binary);
    file << content;
    ASSERT_TRUE(file.flush()) << variable;
}

inline std::string utf16(const std::string &ascii) {
    std::string units;
    for (const char c : ascii)
        units += {c, '\0'};
    return units;
}
inline void store_text(const std::string &variable, const std::string &ascii) {
    store(variable, std::string("\7\0\0\0", 4) + utf16(ascii) + std::string(2, '\0'));
}

// Process 1 takes its environment's word for it that this is no container, where firmware means nothing.
inline void with_firmware(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/sys/firmware", "/run"}}, [&] {
        setenv("container", "", 1);
        ASSERT_EQ(mkdir("/sys/firmware/efi", 0755) + mkdir("/sys/firmware/efi/efivars", 0755), 0);
        body();
    });
}
