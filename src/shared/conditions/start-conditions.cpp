#include "shared/conditions/start-conditions.h"

#include "basic/files/served-file-systems.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "shared/conditions/condition-tests.h"

#include <string.h>

// Both tables bear the same names behind their first word.
#define SETTINGS(word)                                                                                       \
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

static constexpr NameTable<ConditionType, _CONDITION_TYPE_MAX> condition_types{SETTINGS("Condition")};
DEFINE_NAMES(condition_type, ConditionType, condition_types);

static constexpr NameTable<ConditionType, _CONDITION_TYPE_MAX> assert_types{SETTINGS("Assert")};
DEFINE_NAMES(assert_type, ConditionType, assert_types);

static constexpr NameTable<ConditionResult, _CONDITION_RESULT_MAX> results{{
    {CONDITION_UNTESTED, "untested"},
    {CONDITION_SUCCEEDED, "succeeded"},
    {CONDITION_FAILED, "failed"},
    {CONDITION_ERROR, "error"},
}};
DEFINE_NAMES(condition_result, ConditionResult, results);

Condition *condition_new(ConditionType type, const char *parameter, bool trigger, bool negate) {
    check(type >= 0 && type < _CONDITION_TYPE_MAX);
    check(parameter);
    OwnedString copy(strdup(parameter));
    if (!copy)
        return nullptr;
    Condition *condition = make_object(Condition{type, trigger, negate, CONDITION_UNTESTED, copy.get(), {}});
    if (condition)
        (void) copy.release();
    return condition;
}

Condition *condition_free(Condition *condition) {
    if (condition)
        free(condition->parameter);
    return destroy_object(condition);
}

Condition *condition_free_list_type(Condition *head, ConditionType type) {
    for (Condition *condition : each_in_list<&Condition::links>(head))
        if (type < 0 || condition->type == type) {
            list_remove<&Condition::links>(head, condition);
            condition_free(condition);
        }
    return head;
}

int condition_test(Condition *condition, char **environment) {
    check(condition);
    const int r =
        look_in_time([&] { return condition_test_of(condition->type)(condition->parameter, environment); });
    if (r < 0) {
        condition->result = CONDITION_ERROR;
        return r;
    }
    const bool holds = (r > 0) != condition->negate;
    condition->result = holds ? CONDITION_SUCCEEDED : CONDITION_FAILED;
    return holds;
}

static const char *trigger_mark(const Condition *condition) { return condition->trigger ? "|" : ""; }
static const char *negate_mark(const Condition *condition) { return condition->negate ? "!" : ""; }

static void report(const Condition *condition, int outcome, ConditionTypeName type_name,
                   ConditionLogger logger, void *userdata) {
    if (outcome < 0)
        (void) logger(userdata, LOG_WARNING, outcome, __FILE__, __LINE__, __func__,
                      "Couldn't determine result for %s=%s%s%s, assuming failed: %m",
                      type_name(condition->type), trigger_mark(condition), negate_mark(condition),
                      condition->parameter);
    else
        (void) logger(userdata, LOG_DEBUG, 0, __FILE__, __LINE__, __func__, "%s=%s%s%s %s.",
                      type_name(condition->type), trigger_mark(condition), negate_mark(condition),
                      condition->parameter, condition_result_to_string(condition->result));
}

bool condition_test_list(Condition *head, char **environment, ConditionTypeName type_name,
                         ConditionLogger logger, void *userdata) {
    check(!logger || type_name);
    bool triggers = false, triggered = false;
    for (Condition *condition : each_in_list<&Condition::links>(head)) {
        const int outcome = condition_test(condition, environment);
        if (logger)
            report(condition, outcome, type_name, logger, userdata);
        if (condition->trigger) {
            triggers = true;
            triggered |= outcome > 0;
        } else if (outcome <= 0)
            return false;
    }
    return triggered || !triggers;
}

void condition_dump(const Condition *condition, FILE *f, const char *prefix, ConditionTypeName type_name) {
    check(condition && f && type_name);
    fprintf(f, "%s\t%s: %s%s%s %s\n", or_empty(prefix), type_name(condition->type), trigger_mark(condition),
            negate_mark(condition), condition->parameter, condition_result_to_string(condition->result));
}

void condition_dump_list(const Condition *head, FILE *f, const char *prefix, ConditionTypeName type_name) {
    for (const Condition *condition = head; condition; condition = condition->links.next)
        condition_dump(condition, f, prefix, type_name);
}
