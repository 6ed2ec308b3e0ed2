/*
 * Declares the kinds of conditions, their names and the record that carries one condition with its
 * last result. The enum values tie the parts together: they index the name tables, choose the test
 * and, by their order, tell which parameters are paths. A caller makes conditions with
 * condition_new, links them into a list, tests the list and may dump it, then frees it by type or
 * as a whole. Conditions and asserts use the same types and functions and differ in the name
 * function passed in.
 */
#pragma once
// Conditions and asserts: what a unit file wants to be true of the system before the unit starts.
// A condition that doesn't hold skips the start, an assert that doesn't hold fails it.
#include "basic/collections/linked-list.h"
#include "basic/text/name-table.h"
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <errno.h>
#include <stdio.h>

// The values run from 0 without gaps, so that _CONDITION_TYPE_MAX is their count and sizes the
// name tables. A new kind needs a line in CONDITION_NAMES too.
enum ConditionType : int {
    CONDITION_ARCHITECTURE,
    CONDITION_FIRMWARE,
    CONDITION_VIRTUALIZATION,
    CONDITION_HOST,
    CONDITION_KERNEL_COMMAND_LINE,
    CONDITION_KERNEL_VERSION,
    CONDITION_CREDENTIAL,
    CONDITION_SECURITY,
    CONDITION_CAPABILITY,
    CONDITION_AC_POWER,
    CONDITION_MEMORY,
    CONDITION_CPUS,
    CONDITION_ENVIRONMENT,
    CONDITION_CPU_FEATURE,
    CONDITION_OS_RELEASE,
    CONDITION_MEMORY_PRESSURE,
    CONDITION_CPU_PRESSURE,
    CONDITION_IO_PRESSURE,
    CONDITION_NEEDS_UPDATE,
    CONDITION_FIRST_BOOT,
    // First of the run that condition_takes_path tests as a range. A kind whose parameter isn't a
    // path must not be put between here and CONDITION_FILE_IS_EXECUTABLE.
    CONDITION_PATH_EXISTS,
    CONDITION_PATH_EXISTS_GLOB,
    CONDITION_PATH_IS_DIRECTORY,
    CONDITION_PATH_IS_SYMBOLIC_LINK,
    CONDITION_PATH_IS_MOUNT_POINT,
    CONDITION_PATH_IS_READ_WRITE,
    CONDITION_PATH_IS_ENCRYPTED,
    CONDITION_DIRECTORY_NOT_EMPTY,
    CONDITION_FILE_NOT_EMPTY,
    // Last of the run of path kinds; a new path kind added behind it would be missed by
    // condition_takes_path.
    CONDITION_FILE_IS_EXECUTABLE,
    CONDITION_USER,
    CONDITION_GROUP,
    CONDITION_CONTROL_GROUP_CONTROLLER,
    _CONDITION_TYPE_MAX,
    // Negative, so one comparison with 0 tells it from a real kind. condition_free_list_type takes
    // any negative type as "all", this one included.
    _CONDITION_TYPE_INVALID = -EINVAL,
};

// Those of files stand side by side.
constexpr bool condition_takes_path(ConditionType type) {
    // CONDITION_NEEDS_UPDATE takes a path as well but stands outside the run, so it is named by
    // itself.
    return type == CONDITION_NEEDS_UPDATE ||
           (type >= CONDITION_PATH_EXISTS && type <= CONDITION_FILE_IS_EXECUTABLE);
}

// Both tables bear the same names behind their first word.
#define CONDITION_NAMES(word)                                                                                \
    {                                                                                                        \
        {CONDITION_ARCHITECTURE, word "Architecture"}, {CONDITION_FIRMWARE, word "Firmware"},                \
            {CONDITION_VIRTUALIZATION, word "Virtualization"}, {CONDITION_HOST, word "Host"},                \
            {CONDITION_KERNEL_COMMAND_LINE, word "KernelCommandLine"},                                       \
            {CONDITION_KERNEL_VERSION, word "KernelVersion"}, {CONDITION_CREDENTIAL, word "Credential"},     \
            {CONDITION_SECURITY, word "Security"}, {CONDITION_CAPABILITY, word "Capability"},                \
            {CONDITION_AC_POWER, word "ACPower"}, {CONDITION_MEMORY, word "Memory"},                         \
            {CONDITION_CPUS, word "CPUs"}, {CONDITION_ENVIRONMENT, word "Environment"},                      \
            {CONDITION_CPU_FEATURE, word "CPUFeature"}, {CONDITION_OS_RELEASE, word "OSRelease"},            \
            {CONDITION_MEMORY_PRESSURE, word "MemoryPressure"},                                              \
            {CONDITION_CPU_PRESSURE, word "CPUPressure"}, {CONDITION_IO_PRESSURE, word "IOPressure"},        \
            {CONDITION_NEEDS_UPDATE, word "NeedsUpdate"}, {CONDITION_FIRST_BOOT, word "FirstBoot"},          \
            {CONDITION_PATH_EXISTS, word "PathExists"}, {CONDITION_PATH_EXISTS_GLOB, word "PathExistsGlob"}, \
            {CONDITION_PATH_IS_DIRECTORY, word "PathIsDirectory"},                                           \
            {CONDITION_PATH_IS_SYMBOLIC_LINK, word "PathIsSymbolicLink"},                                    \
            {CONDITION_PATH_IS_MOUNT_POINT, word "PathIsMountPoint"},                                        \
            {CONDITION_PATH_IS_READ_WRITE, word "PathIsReadWrite"},                                          \
            {CONDITION_PATH_IS_ENCRYPTED, word "PathIsEncrypted"},                                           \
            {CONDITION_DIRECTORY_NOT_EMPTY, word "DirectoryNotEmpty"},                                       \
            {CONDITION_FILE_NOT_EMPTY, word "FileNotEmpty"},                                                 \
            {CONDITION_FILE_IS_EXECUTABLE, word "FileIsExecutable"}, {CONDITION_USER, word "User"},          \
            {CONDITION_GROUP, word "Group"},                                                                 \
            {CONDITION_CONTROL_GROUP_CONTROLLER, word "ControlGroupController"},                             \
    }

// One macro fills both tables, which keeps them in step: CONDITION_PATH_EXISTS is
// "ConditionPathExists" in the first and "AssertPathExists" in the second.
inline constexpr NameTable<ConditionType, _CONDITION_TYPE_MAX> condition_types{CONDITION_NAMES("Condition")},
    assert_types{CONDITION_NAMES("Assert")};
#undef CONDITION_NAMES

enum ConditionResult : int {
    // The state condition_new sets. A condition can stay in it after a list test, if an earlier
    // one ended the test.
    CONDITION_UNTESTED,
    CONDITION_SUCCEEDED,
    CONDITION_FAILED,
    // The test gave a negative errno value. For the list this counts as not holding, but it is
    // kept apart from CONDITION_FAILED for logs and dumps.
    CONDITION_ERROR,
    _CONDITION_RESULT_MAX,
    _CONDITION_RESULT_INVALID = -EINVAL,
};

// Owned by whoever holds the list. The small fields are bit-fields, so their addresses can't be
// taken, and new enum values must fit the widths given here.
struct Condition {
    ConditionType type : 8;
    bool trigger : 1; // one of these has to hold, and all of the others
    bool negate : 1;
    ConditionResult result : 6; // of the last test
    // A heap copy made by condition_new, owned by the condition and freed with it. Never null
    // there, as condition_new checks its argument.
    char *parameter;
    // Links within the list itself, so a condition can be in one list at a time.
    ListLinks<Condition> links;
};

// condition_type_to_string or assert_type_to_string.
typedef const char *(*ConditionTypeName)(ConditionType type);
// Shaped like a log function: error is 0 or a negative errno value, and the format attribute lets
// the compiler check the arguments from the eighth on against the seventh.
typedef int (*ConditionLogger)(void *userdata, int level, int error, const char *file, int line,
                               const char *func, const char *format, ...)
    __attribute__((format(printf, 7, 8)));

CV_API_BEGIN
// The caller links the new condition into its list. NULL when memory is short.
Condition *condition_new(ConditionType type, const char *parameter, bool trigger, bool negate);
// Frees the parameter as well, but leaves the neighbours in a list pointing at it; unlink first.
Condition *condition_free(Condition *condition);
// Returns the new head. A negative type means all.
Condition *condition_free_list_type(Condition *head, ConditionType type);

// 1: it holds, 0: it doesn't, or a negative errno value, which no negation changes.
int condition_test(Condition *condition, char **environment);
// True if all conditions without trigger hold and, where there are any with trigger, at least one
// of those. Errors count as not holding. The logger may be null; if it isn't, type_name is
// required.
bool condition_test_list(Condition *head, char **environment, ConditionTypeName type_name,
                         ConditionLogger logger, void *userdata);

// Writes one line with the stored result and doesn't test again. The prefix may be null, f and
// type_name may not.
void condition_dump(const Condition *condition, FILE *f, const char *prefix, ConditionTypeName type_name);
void condition_dump_list(const Condition *head, FILE *f, const char *prefix, ConditionTypeName type_name);

DECLARE_NAMES(condition_type, ConditionType); // "ConditionPathExists"
DECLARE_NAMES(assert_type, ConditionType);    // "AssertPathExists"
DECLARE_NAMES(condition_result, ConditionResult);
CV_API_END

using OwnedCondition = Owned<Condition, condition_free>;
