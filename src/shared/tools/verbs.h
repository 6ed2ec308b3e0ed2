#pragma once
// Command lines with a verb: after the options stands what to do, and behind it the verb's own arguments.
#include "fundamental/api.h"
#include "fundamental/flags.h"

enum VerbFlags : unsigned {
    VERB_DEFAULT = 1u << 0,     // for a command line without a verb
    VERB_ONLINE_ONLY = 1u << 1, // does nothing in a system that isn't running
};
CV_FLAGS(VerbFlags);

constexpr unsigned VERB_ANY = ~0u;

// A table of verbs ends with an entry that has no function.
struct Verb {
    const char *verb;
    unsigned min_args, max_args; // with the verb itself; VERB_ANY: no limit
    VerbFlags flags;
    int (*dispatch)(int argc, char *argv[], void *userdata);
};

CV_API_BEGIN
// Runs the verb that getopt_long() left at optind, and returns its result. -EINVAL: wrong usage.
int dispatch_verb(int argc, char *argv[], const Verb verbs[], void *userdata);
const Verb *verbs_find_verb(const char *name, const Verb verbs[]); // no name: the default
bool running_in_chroot_or_offline(void);
CV_API_END
