// Paths inside images and foreign trees are looked up step by step, beside the kernel's own confined lookup,
// which makes one call of it but checks no owners, tells no path and makes no directories.
#include <benchmark/benchmark.h>

#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"

#include <fcntl.h>
#include <filesystem>
#include <linux/openat2.h>
#include <stdlib.h>
#include <string>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

struct Tree {
    std::string path;
    OwnedFd root;

    Tree() {
        char folder[] = "/tmp/bench-lookup-XXXXXX";
        if (!mkdtemp(folder))
            abort();
        path = folder;
        std::filesystem::create_directories(path + "/usr/lib/services/one/two/three/four/five");
        // The target is absolute on purpose. A confined lookup has to take it from the tree's
        // root, so lib/services ends at usr/lib/services in the tree; an ordinary open() would
        // leave for the system's own /usr/lib.
        std::filesystem::create_symlink("/usr/lib", path + "/lib");
        // O_PATH gives a handle that serves as a starting point for lookups without opening the
        // folder for reading.
        root.reset(open(folder, O_PATH | O_DIRECTORY | O_CLOEXEC));
    }
    ~Tree() { std::filesystem::remove_all(path); }
};

template <typename LookUp> void run(benchmark::State &state, LookUp look_up) {
    for (auto _ : state) {
        // The descriptor is closed at the end of each round, so closing counts for both sides
        // alike and descriptors don't pile up.
        const OwnedFd fd(look_up());
        if (!fd)
            return state.SkipWithError("nothing was found");
    }
}

int open_confined(int root_fd, const char *path) {
    // RESOLVE_IN_ROOT treats root_fd as the root directory: absolute links start there and ".."
    // can't climb above it.
    const open_how how = {.flags = O_PATH | O_CLOEXEC, .mode = 0, .resolve = RESOLVE_IN_ROOT};
    // Called by number, with the size of the structure, by which the kernel tells how much of it
    // the caller knows. Failure gives -1.
    return static_cast<int>(syscall(SYS_openat2, root_fd, path, &how, sizeof how));
}

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    const Tree tree;
    // The lambdas below copy this pointer and the descriptor, not what they refer to. Both belong
    // to tree, which lives until main() ends and so outlasts the benchmarks.
    const char *root = tree.path.c_str();
    const int root_fd = tree.root.get();

    // Steps count the components after links are followed: lib/services has two, but the link
    // stands for usr/lib, which makes three.
    for (const auto &[name, path] : {std::pair{"1 step", "usr"}, std::pair{"3 steps", "usr/lib/services"},
                                     std::pair{"8 steps", "usr/lib/services/one/two/three/four/five"},
                                     std::pair{"3 steps and a link", "lib/services"}}) {
        const std::string at = std::string(name) + " below a folder",
                          below = std::string(name) + " below a path";
        benchmark::RegisterBenchmark((at + "/ours").c_str(), [=](benchmark::State &state) {
            run(state, [=] {
                // Starts as no descriptor, because the call's own result is ignored: a failed
                // lookup is noticed by run().
                int fd = -EBADF;
                (void) chaseat(root_fd, path, CHASE_AT_RESOLVE_IN_ROOT, nullptr, &fd);
                return fd;
            });
        });
        benchmark::RegisterBenchmark((at + "/openat2").c_str(), [=](benchmark::State &state) {
            run(state, [=] { return open_confined(root_fd, path); });
        });
        benchmark::RegisterBenchmark((below + "/ours").c_str(), [=](benchmark::State &state) {
            run(state, [=] {
                int fd = -EBADF;
                (void) chase(path, root, CHASE_PREFIX_ROOT, nullptr, &fd);
                return fd;
            });
        });
        benchmark::RegisterBenchmark((below + "/openat2").c_str(), [=](benchmark::State &state) {
            run(state, [=] {
                // The kernel's lookup needs a descriptor of the root, so this variant opens one in
                // every round, as a caller who has just a path would have to.
                const OwnedFd opened(open(root, O_PATH | O_DIRECTORY | O_CLOEXEC));
                return open_confined(opened.get(), path);
            });
        });
    }
    benchmark::RunSpecifiedBenchmarks();
}
