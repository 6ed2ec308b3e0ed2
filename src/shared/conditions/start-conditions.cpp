/*
 * Makes, tests, prints and frees conditions and the lists they are linked into. Testing a list
 * runs each condition through the test that condition_test_of gives for its type, applies the
 * negation, stores the result in the condition and hands it to the logger if there is one. The
 * stored result is what the dump functions print, so a dump shows the last test or "untested".
 * Conditions and asserts share all of this code; the caller's type_name function decides which
 * word is printed.
 */
#include "shared/conditions/start-conditions.h"

#include "basic/files/served-file-systems.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "shared/conditions/condition-tests.h"

#include <string.h>

DEFINE_NAMES(condition_type, ConditionType, condition_types);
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
    // The copy has its own owner until the condition exists, so it is freed if the second
    // allocation fails. After that the condition owns it, and condition_free gives it back.
    OwnedString copy(strdup(parameter));
    if (!copy)
        return nullptr;
    Condition *condition = make_object(Condition{type, trigger, negate, CONDITION_UNTESTED, copy.get(), {}});
    if (condition)
        (void) copy.release();
    return condition;
}

// Doesn't unlink: a condition that is still in a list has to be taken out first, as
// condition_free_list_type does.
Condition *condition_free(Condition *condition) {
    if (condition)
        free(condition->parameter);
    return destroy_object(condition);
}

Condition *condition_free_list_type(Condition *head, ConditionType type) {
    // The loop frees the element it stands on, so the iteration must not read that element's links
    // afterwards.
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
    // With negate set, a test answer of 1 becomes false and 0 becomes true. Errors have left above
    // and never get here.
    const bool holds = (r > 0) != condition->negate;
    condition->result = holds ? CONDITION_SUCCEEDED : CONDITION_FAILED;
    return holds;
}

static const char *trigger_mark(const Condition *condition) { return condition->trigger ? "|" : ""; }
static const char *negate_mark(const Condition *condition) { return condition->negate ? "!" : ""; }

// An error is passed along as the logger's error argument for %m and gets a warning; ordinary
// outcomes are debug messages.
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
    // Both are needed to tell "no trigger conditions at all" from "some, but none held".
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
    // An empty list holds. So does a list of plain conditions that all held, while with triggers
    // at least one of them must have held too.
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
