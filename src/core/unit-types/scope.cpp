#include "core/unit-types/scope.h"

static constexpr NameTable<ScopeResult, _SCOPE_RESULT_MAX> results{{
    {SCOPE_SUCCESS, "success"},
    {SCOPE_FAILURE_RESOURCES, "resources"},
    {SCOPE_FAILURE_TIMEOUT, "timeout"},
    {SCOPE_FAILURE_OOM_KILL, "oom-kill"},
}};
DEFINE_NAMES(scope_result, ScopeResult, results);
