// The index of unit files, and the list with their states, beside merely reading the directories that they
// lie in.
#include "basic/collections/hash-containers.h"
#include "basic/units/unit-file-index.h"
#include "basic/units/unit-search-paths.h"
#include "shared/install/unit-enablement.h"

#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>

namespace {

constexpr size_t n_files = 5000;

// Unit files spread over the directories of a system, with a drop-in directory for every tenth.
class Tree {
public:
    Tree() {
        std::string pattern = (std::filesystem::temp_directory_path() / "units-XXXXXX").string();
        // The final name is written into pattern, which is why that is a string of its own and not
        // a temporary.
        path_ = mkdtemp(pattern.data());
        // With the new folder as root, the search path lists directories below it, so the system's
        // own unit files stay out of the count.
        lookup_paths_init(&paths, RUNTIME_SCOPE_SYSTEM, {}, path_.c_str());
        const size_t n_directories = strv_length(paths.search_path);
        for (size_t i = 0; i < n_files; i++) {
            // Files are dealt out in turn, so every directory gets some as long as there are fewer
            // directories than files. read_directories() depends on that, as it opens each of
            // them.
            const std::filesystem::path directory = paths.search_path[i % n_directories];
            // The number makes each name unique across the directories, so no file hides another
            // and exactly n_files units must be found.
            const std::string name = "some-service-" + std::to_string(i) + ".service";
            std::filesystem::create_directories(directory);
            std::ofstream(directory / name) << "[Unit]\nDescription=One of many\n";
            if (i % 10 == 0)
                std::filesystem::create_directory(directory / (name + ".d"));
        }
    }
    ~Tree() { std::filesystem::remove_all(path_); }
    OwnedLookupPaths paths;

private:
    std::filesystem::path path_;
};

void index_units(benchmark::State &state) {
    const Tree tree;
    for (auto _ : state) {
        // New and empty in every round: nothing can be carried over from the round before, and the
        // index has to be built from the start. A result of 1 together with the full count is what
        // passes for success.
        OwnedHashmap ids, names;
        OwnedSet cache;
        if (unit_file_build_name_map(&tree.paths, nullptr, InOut(ids), InOut(names), InOut(cache)) != 1 ||
            hashmap_size(names.get()) != n_files)
            state.SkipWithError("the index is incomplete");
    }
}
BENCHMARK(index_units)->Name("index/5000/ours");

void list_units(benchmark::State &state) {
    const Tree tree;
    for (auto _ : state) {
        // Filled by the call below and released with its entries when the round ends, so both
        // belong to the measured time.
        const OwnedHashmap files(hashmap_new(&unit_file_list_hash_ops_free));
        if (unit_file_get_list(RUNTIME_SCOPE_SYSTEM, tree.paths.root_dir, files.get(), nullptr, nullptr) <
                0 ||
            hashmap_size(files.get()) != n_files)
            state.SkipWithError("the list is incomplete");
    }
}
BENCHMARK(list_units)->Name("list/5000/ours");

// Every entry with its type and size, as any program needs them that tells empty files from others.
void read_directories(benchmark::State &state) {
    const Tree tree;
    for (auto _ : state) {
        off_t size = 0;
        for (const char *path : each_string(tree.paths.search_path)) {
            DIR *directory = opendir(path);
            while (const dirent *entry = readdir(directory)) {
                struct stat status;
                // Looks up the name relative to the open directory, which spares the kernel the
                // whole path, and takes links as they are. Entries that can't be examined add
                // nothing.
                if (fstatat(dirfd(directory), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
                    size += status.st_size;
            }
            closedir(directory);
        }
        // The sum has no other use; without this line the compiler could drop the adding.
        benchmark::DoNotOptimize(size);
    }
}
// Shares the prefix index/5000 with the index benchmark, so that the two appear as a pair.
BENCHMARK(read_directories)->Name("index/5000/reading");

} // namespace

BENCHMARK_MAIN();
