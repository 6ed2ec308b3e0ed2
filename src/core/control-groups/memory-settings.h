#pragma once
// What protects and limits the memory of a unit's control group: a row for each setting, which unit files,
// the bus, the defaults and the dump go by.
#include "core/control-groups/cgroup-settings.h"

enum class MemoryKind {
    Protection, // none without a value
    Swap,
    Limit, // nobody can live with none at all
};
struct MemorySetting {
    const char *name;
    const char *attribute; // the kernel's file, if it has one
    MemoryKind kind;
    uint64_t CGroupContext::*value;
    bool (*is_set)(const CGroupContext *c); // bits have no address
    void (*mark_set)(CGroupContext *c);
    bool at_startup = false;
};

#define MARKED(field)                                                                                        \
    &CGroupContext::field, [](const CGroupContext *c) -> bool { return c->field##_set; },                    \
        [](CGroupContext *c) { c->field##_set = true; }
#define UNMARKED(field)                                                                                      \
    &CGroupContext::field, [](const CGroupContext *c) { return c->field != CGROUP_LIMIT_MAX; },              \
        [](CGroupContext *) {}
inline constexpr MemorySetting memory_settings[] = {
    {"DefaultMemoryMin", nullptr, MemoryKind::Protection, MARKED(default_memory_min)},
    {"DefaultMemoryLow", nullptr, MemoryKind::Protection, MARKED(default_memory_low)},
    {"DefaultStartupMemoryLow", nullptr, MemoryKind::Protection, MARKED(default_startup_memory_low), true},
    {"MemoryMin", "memory.min", MemoryKind::Protection, MARKED(memory_min)},
    {"MemoryLow", "memory.low", MemoryKind::Protection, MARKED(memory_low)},
    {"StartupMemoryLow", "memory.low", MemoryKind::Protection, MARKED(startup_memory_low), true},
    {"MemoryHigh", "memory.high", MemoryKind::Limit, UNMARKED(memory_high)},
    {"StartupMemoryHigh", "memory.high", MemoryKind::Limit, MARKED(startup_memory_high), true},
    {"MemoryMax", "memory.max", MemoryKind::Limit, UNMARKED(memory_max)},
    {"StartupMemoryMax", "memory.max", MemoryKind::Limit, MARKED(startup_memory_max), true},
    {"MemorySwapMax", "memory.swap.max", MemoryKind::Swap, UNMARKED(memory_swap_max)},
    {"StartupMemorySwapMax", "memory.swap.max", MemoryKind::Swap, MARKED(startup_memory_swap_max), true},
    {"MemoryZSwapMax", "memory.zswap.max", MemoryKind::Swap, UNMARKED(memory_zswap_max)},
    {"StartupMemoryZSwapMax", "memory.zswap.max", MemoryKind::Swap, MARKED(startup_memory_zswap_max), true},
    {"MemoryLimit", nullptr, MemoryKind::Limit, UNMARKED(memory_limit)}, // of the older layout
};
#undef MARKED
#undef UNMARKED
