/*
 * Translates between names and numbers of users and groups, and answers questions about the ids,
 * groups, home and shell of the calling process. Text that parse_uid() accepts is looked up by
 * number, other text by name. Root and nobody are mostly answered from constants before the C
 * library's database is asked; synthesize_nobody() settles once per process whether that holds for
 * nobody. Names and paths from get_user_creds() and get_group_creds() are borrowed, partly from
 * the library's static storage, while uid_to_name(), get_home_dir() and their like hand out heap
 * copies.
 */
#include "basic/users/user-identity.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/line-reading.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/text/word-split.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <grp.h>
#include <limits.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#define NOLOGIN "/usr/sbin/nologin"

// Both ways in which "no change" is written, for ids of 32 and of 16 bits.
static bool id_is_valid(unsigned id) { return !IN_SET(id, UINT32_MAX, uint32_t{UINT16_MAX}); }

bool uid_is_valid(uid_t uid) { return id_is_valid(uid); }
bool gid_is_valid(gid_t gid) { return id_is_valid(gid); }

// Signs, leading zeros and leading spaces are refused: "7" passes, "07" and "+7" don't. "65535" is
// one of the two marks for none and gives -ENXIO. On failure *ret keeps its value.
int parse_uid(const char *text, uid_t *ret) {
    uid_t uid;
    TRY(safe_atou_full(text, 10 | SAFE_ATO_NO_SIGN | SAFE_ATO_NO_LEADING_ZERO | SAFE_ATO_NO_LEADING_SPACE,
                       &uid));
    if (!uid_is_valid(uid))
        return -ENXIO;
    if (ret)
        *ret = uid;
    return 0;
}

int parse_uid_range(const char *text, uid_t *ret_lower, uid_t *ret_upper) {
    check(text);
    check(ret_lower);
    check(ret_upper);
    OwnedString word;
    if (TRY(extract_first_word(&text, Out(word), "-", EXTRACT_DONT_COALESCE_SEPARATORS)) == 0)
        return -EINVAL;
    uid_t lower, upper;
    TRY(parse_uid(word.get(), &lower));
    // With nothing after the first number text is null, so "7" gives the range 7 to 7. "1-2-3"
    // leaves "2-3" here, which parse_uid() refuses.
    if (text)
        TRY(parse_uid(text, &upper));
    else
        upper = lower;
    if (upper < lower)
        return -EINVAL;
    *ret_lower = lower;
    *ret_upper = upper;
    return 0;
}

static bool name_is_strict(const char *name) {
    if (!is_letter(*name) && *name != '_')
        return false;
    if (!only_characters(name, LETTERS DIGITS "_-"))
        return false;
    // The name field of a utmp record has 32 bytes. A lower limit of the system wins; a sysconf()
    // result of 0 or -1 leaves 31.
    constexpr long utmp_field = 31;
    const long longest = sysconf(_SC_LOGIN_NAME_MAX);
    return strlen(name) <= static_cast<size_t>(longest > 0 && longest < utmp_field ? longest : utmp_field);
}

// Everything but what would break the database's lines, a path or a number's meaning.
static bool name_is_relaxed(const char *name) {
    // Needs a non-empty name, since it reads the last character. A leading dash is skipped before
    // the digit test, so "-12" is refused while "-a1" passes.
    return *name != ' ' && name[strlen(name) - 1] != ' ' && utf8_is_valid(name) &&
           !string_has_cc(name, nullptr) && !strpbrk(name, ":/") &&
           !only_characters(name + (*name == '-'), DIGITS) && !dot_or_dot_dot(name);
}

bool valid_user_group_name(const char *name, ValidUserFlags flags) {
    if (is_empty(name))
        return false;
    // "65535" doesn't count as a number here, because parse_uid() fails on it. Both sets of name
    // rules then turn it down, so it is invalid even with VALID_USER_ALLOW_NUMERIC.
    if (parse_uid(name, nullptr) >= 0)
        return flags & VALID_USER_ALLOW_NUMERIC;
    if (!(flags & VALID_USER_RELAX))
        return name_is_strict(name);
    if (!name_is_relaxed(name))
        return false;
    // Reached only with VALID_USER_RELAX, so VALID_USER_WARN alone has no effect.
    if ((flags & VALID_USER_WARN) && !name_is_strict(name))
        log_struct(
            LOG_NOTICE,
            LOG_MESSAGE("Accepting user/group name '%s', which does not match strict user/group name rules.",
                        name),
            "USER_GROUP_NAME=%s", name, "MESSAGE_ID=b61fdac612e94b9182285b998843061f");
    return true;
}

bool synthesize_nobody(void) {
    // -1 means not asked yet. The first answer holds for the life of the process, so a marker file
    // made or removed later changes nothing.
    static int cached = -1;
    if (cached < 0)
        cached = access("/etc/corvane/dont-synthesize-nobody", F_OK) < 0;
    return cached;
}

// Asks the database with the given call, in a buffer that grows until the entry fits.
template <typename Entry, auto find, char *Entry::*name>
static char *name_of_id(unsigned id, int size_setting) {
    const long usual_size = sysconf(size_setting);
    for (size_t size = usual_size > 0 ? static_cast<size_t>(usual_size) : 4096;; size *= 2) {
        const OwnedString buffer(static_cast<char *>(malloc(size)));
        if (!buffer)
            return nullptr;
        Entry entry, *found = nullptr;
        // The _r calls return their error instead of setting errno. A return of 0 with found still
        // null means no entry; that ends as the number in text form, as do errors other than
        // ERANGE.
        const int error = find(id, &entry, buffer.get(), size, &found);
        // The name lies inside buffer, which is freed on return, hence the copy.
        if (error == 0 && found)
            return strdup(found->*name);
        if (error != ERANGE)
            return format_text("%u", id).release();
        // Keeps the doubled size within LONG_MAX.
        if (size > LONG_MAX / 2)
            return nullptr;
    }
}

char *uid_to_name(uid_t uid) {
    if (uid == 0)
        return strdup("root");
    if (uid == UID_NOBODY && synthesize_nobody())
        return strdup("nobody");
    if (!uid_is_valid(uid))
        return format_text("%u", uid).release();
    return name_of_id<struct passwd, getpwuid_r, &passwd::pw_name>(uid, _SC_GETPW_R_SIZE_MAX);
}

char *gid_to_name(gid_t gid) {
    if (gid == 0)
        return strdup("root");
    if (gid == GID_NOBODY && synthesize_nobody())
        return strdup("nobody");
    if (!gid_is_valid(gid))
        return format_text("%u", gid).release();
    return name_of_id<struct group, getgrgid_r, &group::gr_name>(gid, _SC_GETGR_R_SIZE_MAX);
}

char *getusername_malloc(void) {
    // secure_getenv() returns null in secure execution, as in a set-user-ID program, and then the
    // real uid decides.
    const char *name = secure_getenv("USER");
    return name ? strdup(name) : uid_to_name(getuid());
}

char *getlogname_malloc(void) {
    struct stat terminal;
    if (isatty(STDIN_FILENO) && fstat(STDIN_FILENO, &terminal) >= 0)
        return uid_to_name(terminal.st_uid);
    return uid_to_name(getuid());
}

const char *default_root_shell_at(int dir_fd) {
    const char *shell = "/usr/bin/bash";
    // Symbolic links resolve as if dir_fd were the root directory. Only success counts: the result
    // is a literal that names the path as seen from inside that root, so callers must not free it.
    const int r = chaseat(dir_fd, shell, CHASE_AT_RESOLVE_IN_ROOT, nullptr, nullptr);
    if (r >= 0)
        return shell;
    if (r != -ENOENT)
        log_debug_errno(r, "Failed to look up shell '%s': %m", shell);
    return "/bin/sh";
}

const char *default_root_shell(const char *root) {
    const OwnedFd fd(open(is_empty(root) ? "/" : root, O_PATH | O_DIRECTORY | O_CLOEXEC));
    return fd ? default_root_shell_at(fd.get()) : "/bin/sh";
}

bool is_nologin_shell(const char *shell) {
    return path_strv_contains((const char *const[]){"/bin/nologin", "/sbin/nologin", "/usr/bin/nologin",
                                                    "/usr/sbin/nologin", "/bin/false", "/usr/bin/false",
                                                    "/bin/true", "/usr/bin/true", nullptr},
                              shell);
}

// Why a call of the C library found no entry; errno was 0 before it.
static int lookup_error() { return errno == 0 || errno == ENOENT ? -ESRCH : -errno; }

static bool is_usable_path(const char *path) {
    return !is_empty(path) && path_is_valid(path) && path_is_absolute(path);
}

namespace {
struct UserCreds {
    // These point at literals, at the caller's own text or into the storage of getpwuid() and
    // getpwnam(), so they are not freed here and a later lookup may overwrite them.
    const char *name;
    uid_t uid;
    gid_t gid;
    const char *home, *shell;
};
} // namespace

// The users that need no database.
static bool known_user(const char *name, bool with_shell, bool clean, UserCreds *ret) {
    // Name and number give the same canonical name. with_shell saves the file lookup when no shell
    // is wanted.
    if (streq_any(name, "root", "0")) {
        *ret = {"root", 0, 0, "/root", with_shell ? default_root_shell(nullptr) : nullptr};
        return true;
    }
    if (streq_any(name, "nobody", "65534") && synthesize_nobody()) {
        *ret = {"nobody", UID_NOBODY, GID_NOBODY, clean ? nullptr : "/", clean ? nullptr : NOLOGIN};
        return true;
    }
    return false;
}

// A number is never looked up as a name.
static int find_user(const char *name, bool number_is_enough, bool clean, UserCreds *ret) {
    uid_t uid;
    const bool by_number = parse_uid(name, &uid) >= 0;
    // The library returns null both for a missing entry and for a failure. Only errno tells them
    // apart, so it must be cleared for lookup_error().
    errno = 0;
    const struct passwd *entry = by_number ? getpwuid(uid) : getpwnam(name);
    if (!entry) {
        if (!by_number || !number_is_enough)
            return lookup_error();
        *ret = {name, uid, GID_INVALID, nullptr, nullptr};
        return 0;
    }
    *ret = {by_number ? entry->pw_name : name, entry->pw_uid, entry->pw_gid, entry->pw_dir, entry->pw_shell};
    if (clean && (!is_usable_path(ret->home) || empty_or_root(ret->home)))
        ret->home = nullptr;
    if (clean && (!is_usable_path(ret->shell) || is_nologin_shell(ret->shell)))
        ret->shell = nullptr;
    return 0;
}

int get_user_creds(const char **name, uid_t *ret_uid, gid_t *ret_gid, const char **ret_home,
                   const char **ret_shell, UserCredsFlags flags) {
    check(name);
    check(*name);
    const bool clean = flags & USER_CREDS_CLEAN;
    const bool details = ret_home || ret_shell;
    UserCreds user;
    // With USER_CREDS_PREFER_NSS and a home or shell asked for, the database goes first and the
    // constants are the fallback once it has failed. "root" with ret_uid alone comes from the
    // constants despite that flag.
    if (((flags & USER_CREDS_PREFER_NSS) && details) || !known_user(*name, ret_shell, clean, &user)) {
        // Without an entry there is no group, home or shell to give, so asking for one of them
        // makes the entry necessary even with USER_CREDS_ALLOW_MISSING.
        const bool number_is_enough = (flags & USER_CREDS_ALLOW_MISSING) && !ret_gid && !details;
        const int r = find_user(*name, number_is_enough, clean, &user);
        if (r < 0 && !((flags & USER_CREDS_PREFER_NSS) && known_user(*name, ret_shell, clean, &user)))
            return r;
    }
    // Only ids that were asked for are checked, so the GID_INVALID of a user without an entry
    // doesn't spoil a pure uid lookup. Up to here no output, *name included, has been touched.
    if ((ret_uid && !uid_is_valid(user.uid)) || (ret_gid && !gid_is_valid(user.gid)))
        return -EBADMSG;

    *name = user.name;
    if (ret_uid)
        *ret_uid = user.uid;
    if (ret_gid)
        *ret_gid = user.gid;
    if (ret_home)
        *ret_home = user.home;
    if (ret_shell)
        *ret_shell = user.shell;
    return 0;
}

static int find_group(const char **name, bool allow_missing, gid_t *ret) {
    gid_t gid;
    const bool by_number = parse_uid(*name, &gid) >= 0;
    errno = 0;
    const struct group *entry = by_number ? getgrgid(gid) : getgrnam(*name);
    if (!entry) {
        if (!by_number || !allow_missing)
            return lookup_error();
        *ret = gid;
        return 0;
    }
    // A caller who gave a name keeps that pointer; only a number is replaced by text from the
    // entry.
    if (by_number)
        *name = entry->gr_name;
    *ret = entry->gr_gid;
    return 0;
}

int get_group_creds(const char **name, gid_t *ret_gid, UserCredsFlags flags) {
    check(name);
    check(*name);
    const char *canonical = *name;
    gid_t gid;
    if (streq_any(*name, "root", "0")) {
        canonical = "root";
        gid = 0;
    } else if (streq_any(*name, "nobody", "65534") && synthesize_nobody()) {
        canonical = "nobody";
        gid = GID_NOBODY;
    } else
        TRY(find_group(&canonical, flags & USER_CREDS_ALLOW_MISSING, &gid));
    if (ret_gid && !gid_is_valid(gid))
        return -EBADMSG;

    *name = canonical;
    if (ret_gid)
        *ret_gid = gid;
    return 0;
}

int is_this_me(const char *name) {
    uid_t uid;
    // The parameter is this function's own copy of the pointer, so its change doesn't reach the
    // caller. An unknown name gives a negative error, not 0.
    TRY(get_user_creds(&name, &uid, nullptr, nullptr, nullptr, USER_CREDS_ALLOW_MISSING));
    return uid == getuid();
}

// A field of the caller's entry, unless the value is known already.
static int copy_own_path(const char *known, char *passwd::*field, char **ret) {
    check(ret);
    if (!known) {
        errno = 0;
        const struct passwd *entry = getpwuid(getuid());
        if (!entry)
            return errno ? -errno : -ESRCH;
        known = entry->*field;
        if (!is_usable_path(known))
            return -EINVAL;
    }
    OwnedString copy = TRY_NEW(copy_text(known));
    path_simplify(copy.get());
    *ret = copy.release();
    return 0;
}

int get_home_dir(char **ret) {
    const uid_t uid = getuid();
    const char *home = secure_getenv("HOME");
    // An unusable HOME, such as a relative path, is passed over without an error. If null remains
    // for other users, copy_own_path() asks the database.
    if (!is_usable_path(home))
        home = uid == 0 ? "/root" : uid == UID_NOBODY && synthesize_nobody() ? "/" : nullptr;
    return copy_own_path(home, &passwd::pw_dir, ret);
}

int get_shell(char **ret) {
    const uid_t uid = getuid();
    const char *shell = secure_getenv("SHELL");
    if (!is_usable_path(shell))
        shell = uid == 0                                   ? default_root_shell(nullptr)
                : uid == UID_NOBODY && synthesize_nobody() ? NOLOGIN
                                                           : nullptr;
    return copy_own_path(shell, &passwd::pw_shell, ret);
}

int getgroups_alloc(gid_t **ret) {
    check(ret);
    int size = 8;
    // The list can grow between asking for its length and reading it.
    for (int tries = 12; tries > 0; tries--) {
        OwnedBlock<gid_t> groups(TRY_NEW(allocate<gid_t>(static_cast<size_t>(size))));
        const int n = getgroups(size, groups.get());
        // An empty list leaves *ret as it was, so callers set it to null beforehand. With 20
        // groups the first call fails with EINVAL, the length comes back as 20 and the second try
        // fits.
        if (n > 0)
            *ret = groups.release();
        if (n >= 0)
            return n;
        if (errno != EINVAL)
            return -errno;
        size = getgroups(0, nullptr);
        // A size of 0 must not go round again: getgroups() would then report a length instead of
        // filling the block.
        if (size <= 0)
            return size < 0 ? -errno : 0;
    }
    return -EINVAL;
}

int in_gid(gid_t gid) {
    // The list from getgroups() need not contain the effective group, so it is compared
    // separately.
    if (gid == getgid() || gid == getegid())
        return true;
    if (!gid_is_valid(gid))
        return -EINVAL;
    gid_t *list = nullptr;
    const int n = TRY(getgroups_alloc(&list));
    const OwnedBlock<gid_t> groups(list);
    for (int i = 0; i < n; i++)
        if (groups[i] == gid)
            return true;
    return false;
}

int in_group(const char *name) {
    gid_t gid;
    // No flag is set, so a number needs an entry, except for 0 and, when nobody is synthesized,
    // 65534.
    TRY(get_group_creds(&name, &gid, UserCredsFlags{}));
    return in_gid(gid);
}

int merge_gid_lists(const gid_t first[], size_t n_first, const gid_t second[], size_t n_second, gid_t **ret) {
    check(ret);
    size_t n;
    // The count is returned as int, so a larger total fails before anything is allocated.
    if (!add_fits(n_first, n_second, &n) || n > INT_MAX)
        return -ENOBUFS;
    OwnedBlock<gid_t> merged(TRY_NEW(allocate<gid_t>(n)));
    OwnedSet seen;
    int count = 0;
    for (size_t i = 0; i < n; i++) {
        const gid_t gid = i < n_first ? first[i] : second[i - n_first];
        // Adding one keeps group 0 from becoming a null pointer, and 64 bits keep 4294967295 from
        // wrapping to 0. Duplicates are dropped in order: {5, 7} and {7, 9} give 5, 7, 9 and a
        // count of 3.
        if (TRY(set_ensure_put(InOut(seen), nullptr, number_pointer(uint64_t{gid} + 1))) > 0)
            merged[count++] = gid;
    }
    *ret = merged.release();
    return count;
}

int maybe_setgroups(size_t n, const gid_t groups[]) {
    if (n == 0) {
        OwnedString allowed;
        const int r = read_one_line_file("/proc/self/setgroups", Out(allowed));
        if (r < 0 && r != -ENOENT)
            return r;
        // Under "deny" the kernel refuses even an empty list. The supplementary groups then stay
        // as they are and the result is still 0, whereas a non-empty list skips this test and gets
        // the kernel's error.
        if (r >= 0 && !streq(allowed.get(), "allow")) {
            log_debug("Skipping setgroups(), /proc/self/setgroups is set to 'deny'");
            return 0;
        }
    }
    return setgroups(n, groups) < 0 ? -errno : 0;
}

int reset_uid_gid(void) {
    TRY(maybe_setgroups(0, nullptr));
    // Real, effective and saved ids all change, the group first. The || stops at the first
    // failure, so errno belongs to the call that failed.
    return setresgid(0, 0, 0) < 0 || setresuid(0, 0, 0) < 0 ? -errno : 0;
}
