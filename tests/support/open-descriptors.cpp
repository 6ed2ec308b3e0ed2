/*
 * Reads the links in /proc/self/fd into a map from number to target; a link that can't be read
 * stays in, with an empty target.
 */
#include "tests/support/open-descriptors.h"

#include <filesystem>

std::map<int, std::string> open_descriptors() {
    std::map<int, std::string> found;
    std::error_code gone;
    for (const auto &entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        const auto target = std::filesystem::read_symlink(entry, gone);
        if (!target.string().ends_with("/fd")) // the listing itself
            found[std::stoi(entry.path().filename())] = target;
    }
    return found;
}
