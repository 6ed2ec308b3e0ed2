#include "core/unit-types/swap.h"

static constexpr NameTable<SwapExecCommand, _SWAP_EXEC_COMMAND_MAX> commands{{
    {SWAP_EXEC_ACTIVATE, "ExecActivate"},
    {SWAP_EXEC_DEACTIVATE, "ExecDeactivate"},
}};
DEFINE_NAMES(swap_exec_command, SwapExecCommand, commands);

static constexpr NameTable<SwapResult, _SWAP_RESULT_MAX> results{{
    {SWAP_SUCCESS, "success"},
    {SWAP_FAILURE_RESOURCES, "resources"},
    {SWAP_FAILURE_TIMEOUT, "timeout"},
    {SWAP_FAILURE_EXIT_CODE, "exit-code"},
    {SWAP_FAILURE_SIGNAL, "signal"},
    {SWAP_FAILURE_CORE_DUMP, "core-dump"},
    {SWAP_FAILURE_START_LIMIT_HIT, "start-limit-hit"},
}};
DEFINE_NAMES(swap_result, SwapResult, results);
