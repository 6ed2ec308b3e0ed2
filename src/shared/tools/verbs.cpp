#include "shared/tools/verbs.h"

#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"

#include <getopt.h>

bool running_in_chroot_or_offline(void) {
    int r = getenv_bool("CORVANE_OFFLINE");
    if (r >= 0)
        return r;
    if (r != -ENXIO)
        log_debug_errno(r, "Failed to parse $CORVANE_OFFLINE: %m");
    r = running_in_chroot();
    if (r < 0)
        log_debug_errno(r, "running_in_chroot(): %m");
    return r > 0;
}

const Verb *verbs_find_verb(const char *name, const Verb verbs[]) {
    check(verbs);
    for (const Verb *verb = verbs; verb->dispatch; verb++)
        if (name ? streq(name, verb->verb) : (verb->flags & VERB_DEFAULT) != 0)
            return verb;
    return nullptr;
}

// The shortest verb that begins with the name.
static const char *completed(const char *name, const Verb verbs[]) {
    const char *best = nullptr;
    for (const Verb *verb = verbs; verb->dispatch; verb++)
        if (startswith(verb->verb, name) && (!best || strlen(verb->verb) < strlen(best)))
            best = verb->verb;
    return best;
}

// The verb that most likely was meant.
static const char *corrected(const char *name, const Verb verbs[]) {
    const char *best = nullptr;
    ssize_t best_distance = 6; // what is further away is another word
    for (const Verb *verb = verbs; verb->dispatch; verb++) {
        const ssize_t distance = strlevenshtein(verb->verb, name);
        if (distance < 0) {
            log_debug_errno(static_cast<int>(distance),
                            "Failed to determine Levenshtein distance between %s and %s: %m", verb->verb,
                            name);
            return nullptr;
        }
        if (distance < best_distance) {
            best_distance = distance;
            best = verb->verb;
        }
    }
    return best;
}

static int refuse_verb(const char *name, const Verb verbs[]) {
    if (!name)
        return log_error_errno(synthetic_errno(EINVAL), "Command verb required.");
    const char *suggestion = completed(name, verbs);
    if (!suggestion)
        suggestion = corrected(name, verbs);
    return suggestion ? log_error_errno(synthetic_errno(EINVAL),
                                        "Unknown command verb '%s', did you mean '%s'?", name, suggestion)
                      : log_error_errno(synthetic_errno(EINVAL), "Unknown command verb '%s'.", name);
}

int dispatch_verb(int argc, char *argv[], const Verb verbs[], void *userdata) {
    check(verbs && verbs[0].dispatch);
    check(argc >= optind);
    const char *name = argv[optind];
    char **arguments = argv + optind;
    int count = argc - optind;
    optind = 0; // verbs may parse options of their own

    const Verb *verb = verbs_find_verb(name, verbs);
    if (!verb)
        return refuse_verb(name, verbs);
    char *only_verb[] = {const_cast<char *>(verb->verb), nullptr};
    if (!name) {
        arguments = only_verb;
        count = 1;
    }
    if (verb->min_args != VERB_ANY && static_cast<unsigned>(count) < verb->min_args)
        return log_error_errno(synthetic_errno(EINVAL), "Too few arguments.");
    if (verb->max_args != VERB_ANY && static_cast<unsigned>(count) > verb->max_args)
        return log_error_errno(synthetic_errno(EINVAL), "Too many arguments.");
    if ((verb->flags & VERB_ONLINE_ONLY) && running_in_chroot_or_offline()) {
        log_info("Running in chroot, ignoring command '%s'", arguments[0]);
        return 0;
    }
    return verb->dispatch(count, arguments, userdata);
}
