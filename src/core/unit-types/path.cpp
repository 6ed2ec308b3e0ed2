#include "core/unit-types/path.h"

#include "basic/io/descriptor.h"
#include "fundamental/check.h"

static constexpr NameTable<PathType, _PATH_TYPE_MAX> types{{
    {PATH_EXISTS, "PathExists"},
    {PATH_EXISTS_GLOB, "PathExistsGlob"},
    {PATH_DIRECTORY_NOT_EMPTY, "DirectoryNotEmpty"},
    {PATH_CHANGED, "PathChanged"},
    {PATH_MODIFIED, "PathModified"},
}};
DEFINE_NAMES(path_type, PathType, types);

static constexpr NameTable<PathResult, _PATH_RESULT_MAX> results{{
    {PATH_SUCCESS, "success"},
    {PATH_FAILURE_RESOURCES, "resources"},
    {PATH_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
    {PATH_FAILURE_UNIT_START_LIMIT_HIT, "unit-start-limit-hit"},
    {PATH_FAILURE_TRIGGER_LIMIT_HIT, "trigger-limit-hit"},
}};
DEFINE_NAMES(path_result, PathResult, results);

void path_spec_unwatch(PathSpec *s) {
    s->event_source = cv_event_source_disable_unref(s->event_source);
    s->inotify_fd = safe_close(s->inotify_fd);
}

void path_spec_done(PathSpec *s) {
    check(s->inotify_fd == -EBADF);
    free(s->path);
}

void path_free_specs(Path *p) {
    while (PathSpec *s = p->specs) {
        path_spec_unwatch(s);
        list_remove<&PathSpec::spec>(p->specs, s);
        path_spec_done(s);
        free(s);
    }
}
