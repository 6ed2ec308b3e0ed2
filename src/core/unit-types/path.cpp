#include "core/unit-types/path.h"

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
