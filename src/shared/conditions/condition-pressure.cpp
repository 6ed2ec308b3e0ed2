// Whether the system, or a slice, waits for memory, processors or disks less than a limit.
#include "shared/conditions/condition-tests.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/placement.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/result.h"

namespace {

// Ties the name of a time span to the member that holds its average, so the span can be chosen
// before any pressure has been read.
struct Window {
    const char *name;
    uint64_t ResourcePressure::*average;
};
constexpr Window windows[] = {{"10sec", &ResourcePressure::avg10},
                              {"1min", &ResourcePressure::avg60},
                              {"5min", &ResourcePressure::avg300}};

} // namespace

// A percentage, and behind "/" the time over which the pressure is averaged.
static int parse_threshold(const char *text, const char *parameter, uint64_t *ret_limit,
                           uint64_t ResourcePressure::**ret_average) {
    OwnedString percentage, window;
    // A text without "/" can't be split; it is then the percentage as a whole.
    const int r = split_pair(text, "/", Out(percentage), Out(window));
    if (r == -ENOMEM)
        return r;
    if (r < 0)
        percentage = TRY_NEW(copy_text(text));
    // No time given means five minutes. A given one starts as null and stays so unless a name
    // matches, which is how an unknown span is noticed below.
    uint64_t ResourcePressure::*average = window ? nullptr : &ResourcePressure::avg300;
    for (const Window &known : windows)
        if (window && startswith(skip_whitespace(window.get()), known.name))
            average = known.average;
    if (!average)
        return log_debug_errno(synthetic_errno(EINVAL), "Failed to parse condition parameter %s: %m",
                               parameter);

    strstrip(percentage.get());
    const int permyriad = parse_permyriad(percentage.get());
    if (permyriad < 0)
        return log_debug_errno(permyriad, "Failed to parse permyriad: %s", parameter);
    // The limit is brought into the fixed-point form of the averages: "12.5%" is 1250 hundredths
    // of a percent, stored as 12 whole and 50 hundredths.
    const unsigned hundredths = static_cast<unsigned>(permyriad);
    const int stored = store_loadavg_fixed_point(hundredths / 100, hundredths % 100, ret_limit);
    if (stored < 0)
        return log_debug_errno(stored, "Failed to parse loadavg: %s", parameter);
    *ret_average = average;
    return 0;
}

// The slice lies below the group that the manager itself was started in.
static int path_of_slice(const char *slice, const char *file, char **ret) {
    OwnedString slice_path, root;
    int r = cg_slice_to_path(slice, Out(slice_path));
    if (r < 0)
        return log_debug_errno(r, "Cannot determine slice \"%s\" cgroup path: %m", slice);
    r = cg_pid_get_path(MANAGER_HIERARCHY, 0, Out(root));
    if (r < 0)
        return log_debug_errno(r, "Failed to get root cgroup path: %m");
    // The manager may sit in a scope of its own below the group that holds the slices. Cutting
    // that off "/init.scope" leaves an empty text, which the join below leaves out.
    if (char *own_scope = endswith(root.get(), "/init.scope"))
        *own_scope = 0;
    const OwnedString path =
        TRY_NEW(path_join(empty_or_root(root.get()) ? nullptr : root.get(), slice_path.get()));
    r = cg_get_path(MANAGER_HIERARCHY, path.get(), file, ret);
    return r < 0 ? log_debug_errno(r, "Error getting cgroup pressure path from %s: %m", path.get()) : 0;
}

// 1 when groups have pressure files for the resource.
static int slices_have_pressure(const char *resource) {
    // 0 means that the question can't be asked on this system, which the caller treats as a
    // condition that holds; negative values are real errors.
    int r = cg_all_unified();
    if (r < 0)
        return log_debug_errno(r, "Failed to determine whether the unified cgroups hierarchy is used: %m");
    if (r == 0) {
        log_debug("PSI condition check requires the unified cgroups hierarchy, skipping.");
        return 0;
    }
    CGroupMask supported, needed;
    r = cg_mask_supported(&supported);
    if (r < 0)
        return log_debug_errno(r, "Failed to get supported cgroup controllers: %m");
    // The resource's name is also the name of its controller, so one word serves for both.
    TRY(cg_mask_from_string(resource, &needed));
    if (!FLAGS_SET(supported, needed)) {
        log_debug("Cgroup %s controller not available, skipping PSI condition check.", resource);
        return 0;
    }
    return 1;
}

// Prefers the "full" figure and falls back to "some" only when the first read gives -ENODATA.
// Other errors, -ENOENT among them, go to the caller.
static int read_pressure(const char *path, ResourcePressure *ret) {
    const int r = read_resource_pressure(path, PRESSURE_TYPE_FULL, ret);
    return r == -ENODATA ? read_resource_pressure(path, PRESSURE_TYPE_SOME, ret) : r;
}

// Takes "20%/1min" for the whole system or "user.slice:20%/1min" for one slice. Where pressure
// can't be measured the condition holds, so a missing kernel feature doesn't hold anything back.
int condition_test_psi(const char *resource, const char *parameter) {
    if (is_pressure_supported() <= 0) {
        log_debug("Pressure Stall Information (PSI) is not supported, skipping.");
        return true;
    }
    OwnedString first, second, path;
    const char *rest = parameter;
    int r = extract_many_words(&rest, ":", EXTRACT_RETAIN_ESCAPE, Out(first), Out(second), nullptr);
    if (r == -ENOMEM)
        return r;
    if (r > 1)
        strstrip(first.get());
    // An empty parameter gives 0 and brings no error code of its own, so -EINVAL stands in. An
    // empty slice name before the colon is refused likewise.
    if (r <= 0 || (r > 1 && is_empty(first.get())))
        return log_debug_errno(r < 0 ? r : synthetic_errno(EINVAL),
                               "Failed to parse condition parameter %s: %m", parameter);
    const char *threshold = first.get();
    // Two words mean a slice and its threshold; a single word is the threshold, and the
    // system-wide file is read.
    if (r > 1) {
        if (TRY(slices_have_pressure(resource)) == 0)
            return true;
        const OwnedString file = TRY_NEW(strjoin(resource, ".pressure"));
        TRY(path_of_slice(first.get(), file.get(), Out(path)));
        threshold = second.get();
    } else
        path = TRY_NEW(path_join("/proc/pressure", resource));

    uint64_t limit;
    uint64_t ResourcePressure::*average;
    TRY(parse_threshold(threshold, parameter, &limit, &average));

    ResourcePressure pressure;
    r = read_pressure(path.get(), &pressure);
    // A slice that doesn't exist has no pressure file, and the condition holds for it.
    if (r == -ENOENT) {
        log_debug("\"%s\" not found, skipping PSI check.", path.get());
        return true;
    }
    if (r < 0)
        return log_debug_errno(r, "Error parsing pressure from %s: %m", path.get());
    // The limit itself is still allowed: an average of exactly 20.00 passes a limit of 20%.
    return limit >= pressure.*average;
}
