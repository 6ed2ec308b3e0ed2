// Arrays and string vectors that grow by one element at a time: the cost of an element stays the same.
#include "basic/text/string-vector.h"

#include <benchmark/benchmark.h>
#include <climits>
#include <malloc.h>
#include <string>
#include <vector>

namespace {

// Each of the four functions starts with an empty array, appends n elements one by one and frees
// the array again, so growing and freeing are both measured. main runs them with 1000 and with
// 1,000,000 elements and reports the rate for each element, which shows whether the cost grows
// with the length. They read the last element at the end, so n has to be at least 1.
constexpr const char *text = "a text that is too long to be kept inside of its object";

void numbers_ours(size_t n) {
    uint64_t *numbers = nullptr;
    size_t count = 0;
    for (uint64_t i = 0; i < n; i++)
        if (!greedy_append(numbers, count, i))
            abort();
    benchmark::DoNotOptimize(numbers[n - 1]);
    free(numbers);
}

void numbers_std(size_t n) {
    std::vector<uint64_t> numbers;
    for (uint64_t i = 0; i < n; i++)
        numbers.push_back(i);
    benchmark::DoNotOptimize(numbers[n - 1]);
}

void texts_ours(size_t n) {
    OwnedStrings texts;
    // Carried from call to call beside the vector, so the length needn't be counted anew for each
    // element.
    size_t count = 0;
    for (size_t i = 0; i < n; i++)
        if (strv_extend_with_size(InOut(texts), &count, text) < 0)
            abort();
    benchmark::DoNotOptimize(texts[n - 1]);
}

void texts_std(size_t n) {
    std::vector<std::string> texts;
    for (size_t i = 0; i < n; i++)
        texts.emplace_back(text);
    benchmark::DoNotOptimize(texts[n - 1]);
}

} // namespace

int main(int argc, char **argv) {
    // Freed memory stays with the process: what the kernel takes to hand out new pages isn't asked for here.
    mallopt(M_MMAP_THRESHOLD, 1 << 30);
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    const struct {
        const char *work, *whose;
        void (*append)(size_t n);
    } cases[] = {{"append/numbers", "ours", numbers_ours},
                 {"append/numbers", "std", numbers_std},
                 {"append/texts", "ours", texts_ours},
                 {"append/texts", "std", texts_std}};
    for (const int64_t n : {1000, 1000000})
        for (const auto &c : cases) {
            const std::string name = std::string(c.work) + "/" + std::to_string(n) + "/" + c.whose;
            // The lambda runs after this loop has ended, so it holds copies of n and of the
            // function pointer, not c.
            benchmark::RegisterBenchmark(name.c_str(), [n, append = c.append](benchmark::State &state) {
                for (auto _ : state)
                    append(static_cast<size_t>(n));
                state.SetItemsProcessed(state.iterations() * n);
            });
        }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
