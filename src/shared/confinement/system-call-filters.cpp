/*
 * Turns a map from system calls to actions into one filter program for each entry of
 * seccomp_local_archs. Parsing fills the map, and load_map() brings it together with the known
 * calls and loads the programs, passing over an architecture whose program fails for a reason of
 * its own. Filters built with the library go another way: they are loaded one by one, or gathered
 * in CollectedFilters until its load(). seccomp_restrict_archs() changes the shared list of
 * architectures, so it also decides which entries later loads still serve.
 */
#include "shared/confinement/system-call-filters.h"

#include "basic/collections/hash-containers.h"
#include "basic/log/log-records.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/environment-block.h"
#include "basic/text/string-vector.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/confinement/system-call-names.h"
#include "shared/confinement/system-call-program.h"

#include <initializer_list>
#include <iterator>
#include <linux/seccomp.h>
#include <sys/prctl.h>

// The position of an entry is also its index in CollectedFilters::filters, so entries are zeroed
// in place and not moved up, and a fourth architecture would need a fourth slot there.
uint32_t seccomp_local_archs[] = {SCMP_ARCH_X86, SCMP_ARCH_X32, SCMP_ARCH_X86_64, UINT32_MAX};

// ---- What there is ----

bool is_seccomp_available(void) {
    // -1 until the first call. The answer then holds for the whole process, so a later change of
    // the environment has no effect.
    static int available = -1;
    if (available < 0) {
        // Only a clear no, 0, switches filters off: -ENXIO and values that can't be parsed are
        // negative and count as yes.
        const int wanted = getenv_bool_secure("CORVANE_SECCOMP");
        if (wanted < 0 && wanted != -ENXIO)
            log_debug_errno(wanted, "Failed to parse $CORVANE_SECCOMP value, ignoring.");
        // A kernel that filters calls misses the program.
        available = wanted != 0 && prctl(PR_GET_SECCOMP, 0, 0, 0, 0) >= 0 &&
                    prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, nullptr, 0, 0) < 0 && errno == EFAULT;
    }
    return available;
}

uint32_t scmp_act_kill_process(void) {
    // Below this level of the library's API SCMP_ACT_KILL has to do, which ends only the calling
    // thread.
    constexpr unsigned KILLS_PROCESSES = 3;
    return seccomp_api_get() >= KILLS_PROCESSES ? SCMP_ACT_KILL_PROCESS : SCMP_ACT_KILL;
}

// ---- Parsing ----

int parse_syscall_and_errno(const char *in, char **ret_name, int *ret_error) {
    check(in && ret_name && ret_error);
    // Without a colon this points to the final zero, so colon - in is the length of the name
    // either way: 4 for "read" and for "read:EPERM". An empty name, as in ":EPERM", is refused.
    const char *const colon = strchrnul(in, ':');
    if (colon == in)
        return -EINVAL;
    // The action is parsed before the name is copied, so a bad one returns with nothing to free
    // and both results untouched.
    int error = -1;
    if (*colon)
        error = streq(colon + 1, "kill") ? SECCOMP_ERRNO_KILL : TRY(parse_errno(colon + 1));
    *ret_name = TRY_NEW(strndup(in, static_cast<size_t>(colon - in)));
    *ret_error = error;
    return 0;
}

int parse_syscall_archs(char **names, Set **ret) {
    check(ret);
    OwnedSet architectures;
    for (const char *name : each_string(names)) {
        uint32_t arch;
        TRY(seccomp_arch_from_string(name, &arch));
        // The + 1 belongs to the key: seccomp_restrict_archs() has to look up the same sum.
        TRY(set_ensure_put(InOut(architectures), nullptr, number_pointer(arch + 1)));
    }
    *ret = architectures.release();
    return 0;
}

int seccomp_parse_syscall_filter(const char *name, int errno_num, Hashmap *filter, SeccompParseFlags flags,
                                 const char *unit, const char *filename, unsigned line) {
    check(name && filter);
    const bool invert = flags & SECCOMP_PARSE_INVERT, allow_list = flags & SECCOMP_PARSE_ALLOW_LIST;
    const int level = flags & SECCOMP_PARSE_LOG ? LOG_WARNING : LOG_DEBUG;
    // An action of its own, "kill" included, is taken only from an entry of a "~" list;
    // "read:EPERM" elsewhere is an error.
    if (!invert && errno_num >= 0)
        return -EINVAL;

    if (*name == '@') {
        const SyscallFilterSet *const set = syscall_filter_set_find(name);
        if (!set) {
            if (!(flags & SECCOMP_PARSE_PERMISSIVE))
                return -EINVAL;
            log_syntax(unit, level, filename, line, 0, "Unknown system call group, ignoring: %s", name);
            return 0;
        }
        // Members take the same path, so groups may hold groups. Without SECCOMP_PARSE_LOG an
        // unknown member is noted only for debugging, as the settings didn't name it themselves.
        // When a member fails, the changes made by those before it stay in the map.
        for (const char *member : each_nulstr(set->value))
            TRY(seccomp_parse_syscall_filter(member, errno_num, filter, flags & ~SECCOMP_PARSE_LOG, unit,
                                             filename, line));
        return 0;
    }

    // The number is that of the native architecture. A call that only other architectures have
    // gets a negative pseudo number, which is kept like any other; just __NR_SCMP_ERROR means that
    // the library doesn't know the name.
    const int number = seccomp_syscall_resolve_name(name);
    if (number == __NR_SCMP_ERROR) {
        if (!(flags & SECCOMP_PARSE_PERMISSIVE))
            return -EINVAL;
        log_syntax(unit, level, filename, line, 0, "System call %s is not known, ignoring.", name);
        return 0;
    }
    // A call that is taken off a list of allowed ones may stay there with an errno value of its own.
    if (invert == allow_list && !(invert && errno_num >= 0)) {
        // "~read" with an allow list ends here, and so does "read" with a list of what is refused:
        // both take the call off. "~read:EPERM" with an allow list goes on below instead and is
        // stored with its errno value.
        hashmap_remove(filter, number_pointer(number + 1));
        return 0;
    }
    const int r = hashmap_replace(filter, number_pointer(number + 1), number_pointer(errno_num));
    // Positive results become 0. Lack of memory is logged only for an entry that was written as a
    // single call, since members of groups come without SECCOMP_PARSE_LOG.
    return r == -ENOMEM && flags & SECCOMP_PARSE_LOG ? log_oom() : r < 0 ? r : 0;
}

// Unknown calls are skipped here whatever the caller wants, while an unknown nested group ends the
// walk with -ENXIO and leaves the map half changed. Added calls get -1, which action_of_entry()
// later turns into the filter's action.
int seccomp_filter_set_add(Hashmap *filter, bool add, const SyscallFilterSet *set) {
    check(filter && set);
    for (const char *name : each_nulstr(set->value)) {
        if (*name == '@') {
            const SyscallFilterSet *const nested = syscall_filter_set_find(name);
            if (!nested)
                return -ENXIO;
            TRY(seccomp_filter_set_add(filter, add, nested));
            continue;
        }
        const int number = seccomp_syscall_resolve_name(name);
        if (number == __NR_SCMP_ERROR)
            log_debug("System call %s is not known, ignoring.", name);
        else if (add)
            TRY(hashmap_replace(filter, number_pointer(number + 1), number_pointer(-1)));
        else
            hashmap_remove(filter, number_pointer(number + 1));
    }
    return 0;
}

// ---- Building ----

static bool shall_log_refusals() { return getenv_bool_secure("CORVANE_LOG_SECCOMP") > 0; }

static int set_up_filter(scmp_filter_ctx filter, uint32_t arch) {
    // The library starts a filter with the native architecture. For another one it is taken out,
    // so that each filter covers exactly one.
    if (arch != SCMP_ARCH_NATIVE && arch != seccomp_arch_native()) {
        TRY(seccomp_arch_remove(filter, seccomp_arch_native()));
        TRY(seccomp_arch_add(filter, arch));
    }
    // Calls made through another architecture pass here and are left to that one's own filter. By
    // default the library would kill them, so the filter for x86 would end 64-bit callers.
    TRY(seccomp_attr_set(filter, SCMP_FLTATR_ACT_BADARCH, SCMP_ACT_ALLOW));
    // The library would otherwise set no_new_privs when it loads, and setuid programs started
    // later would gain nothing. Without that bit the kernel wants CAP_SYS_ADMIN from a thread that
    // loads a filter.
    TRY(seccomp_attr_set(filter, SCMP_FLTATR_CTL_NNP, 0));
    // Otherwise a refusal by the kernel looks like any other failure, and is passed over.
    TRY(seccomp_attr_set(filter, SCMP_FLTATR_API_SYSRAWRC, 1));
    if (shall_log_refusals()) {
        // Logging is an extra: where it can't be had, the filter is still built.
        const int r = seccomp_attr_set(filter, SCMP_FLTATR_CTL_LOG, 1);
        if (r < 0)
            log_debug_errno(r, "Failed to enable seccomp event logging: %m");
    }
    return 0;
}

int seccomp_init_for_arch(scmp_filter_ctx *ret, uint32_t arch, uint32_t default_action) {
    check(ret);
    // Until release() the filter is owned here, so a failure while setting it up frees it and
    // leaves *ret alone.
    OwnedFilter filter(TRY_NEW(seccomp_init(default_action)));
    TRY(set_up_filter(filter.get(), arch));
    *ret = filter.release();
    return 0;
}

// The library refuses a rule that asks for what happens anyway.
static int add_rule(scmp_filter_ctx filter, uint32_t action, int number) {
    uint32_t default_action;
    TRY(seccomp_attr_get(filter, SCMP_FLTATR_ACT_DEFAULT, &default_action));
    return action == default_action ? 0 : seccomp_rule_add_exact(filter, action, number, 0);
}

// Without the call on the filter's architecture there is nothing to do.
static int add_rule_if_there(scmp_filter_ctx filter, uint32_t action, int number, const char *name,
                             bool log_missing) {
    const int r = add_rule(filter, action, number);
    // A call that is missing on the architecture is mentioned only on request; other errors are
    // logged in any case and returned.
    if (r < 0 && (r != -EDOM || log_missing))
        log_debug_errno(r, "Failed to add rule for system call %s() / %d%s: %m", name, number,
                        r == -EDOM ? ", ignoring" : "");
    return r == -EDOM ? 0 : r;
}

int seccomp_add_syscall_filter_item(scmp_filter_ctx seccomp, const char *name, uint32_t action,
                                    char **exclude, bool log_missing, char ***added) {
    check(seccomp && name);
    // This comes before groups are opened, so exclude may name a whole group, such as "@mount", or
    // a single member of one.
    if (strv_contains(exclude, name))
        return 0;
    if (*name == '@') {
        const SyscallFilterSet *const set = syscall_filter_set_find(name);
        if (!set)
            return log_debug_errno(synthetic_errno(EINVAL), "Filter set %s is not known!", name);
        for (const char *member : each_nulstr(set->value))
            TRY(seccomp_add_syscall_filter_item(seccomp, member, action, exclude, log_missing, added));
        return 0;
    }
    const int number = seccomp_syscall_resolve_name(name);
    if (number == __NR_SCMP_ERROR) {
        if (log_missing)
            log_debug("System call %s is not known, ignoring.", name);
        return 0;
    }
    TRY(add_rule_if_there(seccomp, action, number, name, log_missing));
    // By now -EDOM has become 0, so a name is also appended when this architecture lacks the call.
    // Names that the library doesn't know never get this far.
    return added ? strv_extend(added, name) : 0;
}

// ---- Loading ----

// Only these mean that the kernel refuses any filter.
static int note_failure(int r, uint32_t arch, const char *message) {
    if (IN_SET(r, -EPERM, -ENOMEM, -EACCES, -EFAULT))
        return r;
    // Any other error concerns this architecture alone: it is logged, and the caller goes on with
    // the next.
    if (r < 0)
        log_debug_errno(r, message, seccomp_arch_to_string(arch));
    return 0;
}

int load_filter(scmp_filter_ctx filter, uint32_t arch, const char *message) {
    // The test for fatal errors works because filters are set up with SCMP_FLTATR_API_SYSRAWRC:
    // without it the library gives -ECANCELED for a failed system call, and even -EPERM would be
    // passed over.
    return note_failure(seccomp_load(filter), arch, message);
}

// One for each thread, as a filter is loaded into the calling thread. While it is null,
// load_filters() loads what it builds at once.
thread_local CollectedFilters *CollectedFilters::current;

int CollectedFilters::load() {
    // Collecting ends before the first load, even if that fails, so later calls of load_filters()
    // in this thread load their own filters again.
    current = nullptr;
    // Slots that nothing was added to are null and are skipped. A filter moves into a variable of
    // the loop's turn, which releases it after loading; the architecture at the same index serves
    // only for the message.
    for (size_t i = 0; i < std::size(filters); i++)
        if (const OwnedFilter filter = static_cast<OwnedFilter &&>(filters[i]))
            TRY(load_filter(filter.get(), seccomp_local_archs[i],
                            "Failed to install restrictions for architecture %s, skipping: %m"));
    return 0;
}

static uint32_t action_for_newer_calls(uint32_t default_action) {
    // If the default were SCMP_ACT_ERRNO(EPERM), a library that tries a new call first would take
    // the refusal as final. ENOSYS makes it fall back to an older call.
    return IN_SET(default_action, SCMP_ACT_ALLOW, SCMP_ACT_LOG) ? default_action : SCMP_ACT_ERRNO(ENOSYS);
}

// The library finds numbers by their names at once, but names by their numbers only slowly.
static int name_calls(Hashmap **ret) {
    // The values point into the constant tables, so the map must not free them. "@known" has
    // "@obsolete" as a member, which is no call and doesn't resolve, hence the walk through that
    // group as well.
    OwnedHashmap names(TRY_NEW(hashmap_new(nullptr)));
    for (const SyscallFilterSetIndex group : {SYSCALL_FILTER_SET_KNOWN, SYSCALL_FILTER_SET_OBSOLETE})
        for (const char *name : each_nulstr(syscall_filter_sets[group].value))
            if (const int number = seccomp_syscall_resolve_name(name); number != __NR_SCMP_ERROR)
                TRY(hashmap_replace(names.get(), number_pointer(number + 1), const_cast<char *>(name)));
    *ret = names.release();
    return 0;
}

static uint32_t action_of_entry(int entry, uint32_t action) {
    // This value isn't negative either, so it has to be tested before the errno values. It kills
    // even if the filter's action is only to log.
    if (entry == SECCOMP_ERRNO_KILL)
        return scmp_act_kill_process();
    // With SCMP_ACT_ERRNO(EPERM) as the action, an entry of -1 gives just that and one of ENOSYS
    // gives SCMP_ACT_ERRNO(ENOSYS). SCMP_ACT_LOG outweighs both, so nothing is refused.
    return action == SCMP_ACT_LOG || entry < 0 ? action : SCMP_ACT_ERRNO(static_cast<uint32_t>(entry));
}

static void set_actions(SystemCallActions &actions, const Hashmap *names, const Hashmap *filter,
                        uint32_t action, bool log_missing) {
    for (const auto &[key, value] : entries<const void, void>(filter)) {
        const int number = pointer_number<int>(key) - 1;
        // The map of names has the same keys, number + 1, so the key is used as it is. Only calls
        // outside the known groups need the slow search that follows.
        const char *const name = hashmap_get<const char>(names, key);
        const OwnedString unusual(name ? nullptr : system_call_name(number));
        const uint32_t own = action_of_entry(pointer_number<int>(value), action);
        // The call is passed on by name because its number differs between architectures: read is
        // 0 on x86-64 and 3 on 32-bit x86, while the key has the native one.
        if (!((name || unusual) && actions.set(name ?: unusual.get(), own)) && log_missing)
            log_debug("There is no system call %s() / %d on one of the architectures, ignoring.",
                      name ?: or_none(unusual.get()), number);
    }
}

static int load_map(uint32_t default_action, const Hashmap *filter, uint32_t action, bool log_missing,
                    const char *message) {
    const uint32_t newer = action_for_newer_calls(default_action);
    OwnedHashmap names;
    TRY(name_calls(Out(names)));
    for (const uint32_t *arch = seccomp_local_archs; *arch != UINT32_MAX; arch++) {
        if (*arch == 0)
            continue;
        // The steps go from the general to the particular, and their order counts: first
        // everything gets the action for newer calls, then known calls with a native number get
        // the default, then the map's entries get theirs. With a default of EPERM and read
        // allowed, an unknown call gives ENOSYS, mount gives EPERM and read passes.
        SystemCallActions actions(*arch, newer);
        if (default_action != newer)
            for (const char *name : each_nulstr(syscall_filter_sets[SYSCALL_FILTER_SET_KNOWN].value))
                if (seccomp_syscall_resolve_name(name) >= 0)
                    actions.set(name, default_action);
        set_actions(actions, names.get(), filter, action, log_missing);
        SystemCallProgram program;
        actions.write(&program);
        // If this returns an error for the second architecture, the first one's filter stays in
        // force, as the kernel has no way to take one off.
        TRY(note_failure(load_system_call_program(program, shall_log_refusals()), *arch, message));
    }
    return 0;
}

int seccomp_load_syscall_filter_set(uint32_t default_action, const SyscallFilterSet *set, uint32_t action,
                                    bool log_missing) {
    check(set);
    // The set becomes a map whose entries are all -1, so each of its calls gets the action.
    OwnedHashmap filter(TRY_NEW(hashmap_new(nullptr)));
    const int r = seccomp_filter_set_add(filter.get(), true, set);
    if (r < 0)
        return log_debug_errno(r, "Failed to add filter set: %m");
    return load_map(default_action, filter.get(), action, log_missing,
                    "Failed to install filter set for architecture %s, skipping: %m");
}

int seccomp_load_syscall_filter_set_raw(uint32_t default_action, Hashmap *filter, uint32_t action,
                                        bool log_missing) {
    // Such a filter would let everything through. With another default an empty map is still
    // loaded, because the default itself does something.
    if (hashmap_isempty(filter) && default_action == SCMP_ACT_ALLOW)
        return 0;
    return load_map(default_action, filter, action, log_missing,
                    "Failed to install system call filter for architecture %s, skipping: %m");
}

int seccomp_restrict_archs(Set *archs) {
    // What isn't added here ends the process that calls it.
    const OwnedFilter filter(TRY_NEW(seccomp_init(SCMP_ACT_ALLOW)));
    bool blocked = false;
    for (uint32_t *arch = seccomp_local_archs; *arch != UINT32_MAX; arch++) {
        // The native architecture is in the filter from the start and stays allowed, whatever
        // archs has.
        if (*arch == 0 || *arch == seccomp_arch_native())
            continue;
        // The zero makes load_map() and load_filters() pass this entry over from now on.
        if (!set_contains(archs, number_pointer(*arch + 1))) {
            *arch = 0;
            blocked = true;
        } else if (const int r = seccomp_arch_add(filter.get(), *arch); r < 0 && r != -EEXIST)
            return r;
    }
    // Nothing was newly ruled out. A second call with the same set ends here too, since the
    // entries it would block are already 0.
    if (!blocked)
        return 0;
    // SCMP_FLTATR_ACT_BADARCH keeps the library's default here. Allowing such calls, as
    // set_up_filter() does, would let through just what is to be blocked.
    TRY(seccomp_attr_set(filter.get(), SCMP_FLTATR_CTL_NNP, 0));
    TRY(seccomp_attr_set(filter.get(), SCMP_FLTATR_API_SYSRAWRC, 1));
    return load_filter(filter.get(), seccomp_arch_native(),
                       "Failed to restrict system call architectures, skipping: %m");
}
