// A boot reads thousands of small unit files: parsing them has to cost little beside reading them.
#include <benchmark/benchmark.h>

#include "basic/io/descriptor.h"
#include "shared/config/config-files.h"

#include <fstream>
#include <stdlib.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// Writes 5000 small unit files into a new folder below /tmp and compares parsing them all with
// merely opening and reading them; the difference is what the parser costs. unit_files makes the
// files at its first call and hands out the same list afterwards, to both benchmarks and to
// remove_files, which main calls after the last run.
constexpr int n_files = 5000, n_settings = 20;

const std::vector<std::string> &unit_files() {
    static const std::vector<std::string> paths = [] {
        char folder[] = "/tmp/bench-units-XXXXXX";
        if (!mkdtemp(folder))
            abort();
        std::vector<std::string> made;
        for (int i = 0; i < n_files; i++) {
            made.push_back(std::string(folder) + "/" + std::to_string(i) + ".service");
            std::ofstream file(made.back());
            file << "# One of many\n[Unit]\nDescription=A service\n\n[Service]\n";
            // Starts at 1 because Description counts as a setting, too: 19 lines from here and
            // that one make 20.
            for (int n = 1; n < n_settings; n++)
                file << "Setting" << n << "=/usr/lib/program-" << n << " --option value\n";
        }
        return made;
    }();
    return paths;
}

CONFIG_PARSER(count_setting) {
    ++*static_cast<long *>(userdata);
    return 0;
}

void parse_ours(benchmark::State &state) {
    // Any name that isn't empty finds the same item, so count_setting runs for each setting in
    // both sections. One round over the files thus has to add 5000 * 20 = 100,000 to n_seen.
    const ConfigPerfItemLookup find = [](const char *, size_t length) -> const ConfigPerfItem * {
        static constexpr ConfigPerfItem item = {"Service.Setting", count_setting, 0, 0};
        return length > 0 ? &item : nullptr;
    };
    long n_seen = 0;
    for (auto _ : state)
        for (const std::string &path : unit_files())
            (void) config_parse(nullptr, path.c_str(), nullptr, "Unit\0Service\0", config_item_perf_lookup,
                                perf_table(find), CONFIG_PARSE_WARN, &n_seen, nullptr);
    if (n_seen != state.iterations() * n_files * n_settings)
        state.SkipWithError("settings are missing");
    state.SetItemsProcessed(state.iterations() * n_files);
}

void parse_reading_only(benchmark::State &state) {
    for (auto _ : state)
        for (const std::string &path : unit_files()) {
            // A file has less than 1 KiB, so one read takes all of it and a second one returns 0.
            char text[4096];
            const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
            while (read(fd.get(), text, sizeof text) > 0)
                benchmark::DoNotOptimize(text);
        }
    state.SetItemsProcessed(state.iterations() * n_files);
}

void remove_files() {
    for (const std::string &path : unit_files())
        unlink(path.c_str());
    rmdir(unit_files()[0].substr(0, unit_files()[0].rfind('/')).c_str());
}

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    benchmark::RegisterBenchmark("parse a unit file/ours", parse_ours);
    benchmark::RegisterBenchmark("parse a unit file/reading only", parse_reading_only);
    benchmark::RunSpecifiedBenchmarks();
    remove_files();
}
