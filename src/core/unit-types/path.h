#pragma once
// A path unit starts another unit when something happens to a file or directory.
#include "basic/time/rate-limit.h"
#include "core/units/activation-details.h"
#include "core/units/unit.h"
#include "libcorvane/cv-event/event-loop.h"

enum PathType : int {
    PATH_EXISTS,
    PATH_EXISTS_GLOB,
    PATH_DIRECTORY_NOT_EMPTY,
    PATH_CHANGED,
    PATH_MODIFIED,
    _PATH_TYPE_MAX,
    _PATH_TYPE_INVALID = -EINVAL,
};
enum PathResult : int {
    PATH_SUCCESS,
    PATH_FAILURE_RESOURCES,
    PATH_FAILURE_START_LIMIT_HIT,
    PATH_FAILURE_UNIT_START_LIMIT_HIT,
    PATH_FAILURE_TRIGGER_LIMIT_HIT,
    _PATH_RESULT_MAX,
    _PATH_RESULT_INVALID = -EINVAL,
};

// One condition and its watches on the path and all directories above it.
struct PathSpec {
    Unit *unit;
    char *path; // simplified
    PathType type;
    int inotify_fd; // kept while nothing is watched, as the kernel takes long to close it; -EBADF: none yet
    cv_event_source *event_source;
    int *watches;
    size_t n_watches;
    int primary_wd; // of the full path; 0: it isn't there
    bool previous_exists;
    ListLinks<PathSpec> spec;
};

struct Path {
    static constexpr UnitType unit_type = UNIT_PATH;
    Unit meta;

    PathSpec *specs; // the newest first
    PathState state, deserialized_state;
    bool make_directory;
    mode_t directory_mode;
    PathResult result;
    RateLimit trigger_limit; // USEC_INFINITY, UINT_MAX: unset
    usec_t triggered;        // when the other unit should have started
    usec_t check_duration;   // in folders with any number of files
    cv_event_source *pause_event_source;
};

// What the started unit learns.
struct ActivationDetailsPath {
    ActivationDetails meta;
    char *trigger_path_filename;
};

CV_API_BEGIN
// Sets the watches, or changes them to what is there now. What they have told already isn't lost.
int path_spec_watch(PathSpec *s, cv_event_io_handler handler);
void path_spec_unwatch(PathSpec *s); // for now
void path_spec_close(PathSpec *s);
// 1: something happened to the path itself.
int path_spec_fd_event(PathSpec *s, uint32_t events);
void path_spec_done(PathSpec *s);
void path_free_specs(Path *p);

DECLARE_NAMES(path_type, PathType);
DECLARE_NAMES(path_result, PathResult);
CV_API_END
