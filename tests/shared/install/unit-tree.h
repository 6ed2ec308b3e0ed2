#pragma once
// A small system to install units in. Names begin with a short word for the directory: "etc/a.service" is
// /etc/corvane/system/a.service there.
#include "shared/install/unit-enablement.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <functional>
#include <gtest/gtest.h>
#include <set>
#include <string>
#include <unistd.h>

class UnitTree {
public:
    UnitTree() {
        for (const auto &[word, folder] : folders)
            root.folder(folder);
        root.folder("dev");
        root.file("dev/null");
    }

    static std::string full_name(const std::string &name) {
        for (const auto &[word, folder] : folders)
            if (name.starts_with(std::string(word) + "/"))
                return folder + name.substr(strlen(word));
        return name;
    }
    void file(const std::string &name, const std::string &text = "[Unit]\n") {
        root.file(full_name(name), text);
    }
    void install(const std::string &name, const std::string &rules) {
        file(name, "[Install]\n" + rules + "\n");
    }
    // A target that begins with a word for a directory is an absolute path there, any other is taken as it
    // is.
    void link(const std::string &name, const std::string &target) {
        const std::string full = full_name(target);
        root.link(full_name(name), full == target ? target : "/" + full);
    }
    bool has(const std::string &name) const { return root.has(full_name(name)); }

    // Runs the piece once with the tree as the root directory of the calls, and once in it.
    void both_ways(const std::function<void(const char *root_dir)> &piece) const {
        piece(root.path().c_str());
        run_in_child([&] {
            if (chroot(root.path().c_str()) < 0)
                GTEST_SKIP() << "no right to change the root directory";
            ASSERT_EQ(chdir("/"), 0);
            piece(nullptr);
        });
    }

    ScratchFolder root;

private:
    static constexpr struct {
        const char *word, *folder;
    } folders[] = {{"etc", "etc/corvane/system"},
                   {"run", "run/corvane/system"},
                   {"usr", "usr/lib/corvane/system"},
                   {"local", "usr/local/lib/corvane/system"},
                   {"attached", "etc/corvane/system.attached"},
                   {"control", "etc/corvane/system.control"},
                   {"transient", "run/corvane/transient"},
                   {"early", "run/corvane/generator.early"},
                   {"generator", "run/corvane/generator"},
                   {"late", "run/corvane/generator.late"},
                   {"preset", "usr/lib/corvane/system-preset"},
                   {"etc-preset", "etc/corvane/system-preset"}};
};

// What an operation noted, one change a line, with the root directory taken off the paths.
class Changes {
public:
    Changes() = default;
    Changes(const Changes &) = delete;
    ~Changes() { install_changes_free(list, n); }

    std::string text(const UnitTree &tree) const {
        std::string lines;
        for (size_t i = 0; i < n; i++) {
            const InstallChange &change = list[i];
            lines += change.type < 0
                         ? strerrorname_np(-change.type)
                         : install_change_type_to_string(static_cast<InstallChangeType>(change.type));
            lines += " " + shortened(tree, change.path);
            lines += change.source ? " < " + shortened(tree, change.source) + "\n" : "\n";
        }
        return lines;
    }

    InstallChange *list = nullptr;
    size_t n = 0;

private:
    static std::string shortened(const UnitTree &tree, std::string path) {
        if (path.starts_with(tree.root.path()))
            path.erase(0, tree.root.path().size());
        for (const auto &[full, word] : {std::pair{"/etc/corvane/system/", "etc/"},
                                         {"/run/corvane/system/", "run/"},
                                         {"/usr/lib/corvane/system/", "usr/"}})
            if (path.starts_with(full))
                path.replace(0, strlen(full), word);
        return path;
    }
};
