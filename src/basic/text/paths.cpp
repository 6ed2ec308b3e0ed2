/*
 * Takes paths apart, compares, joins and rewrites them as texts. Most of it walks with
 * path_find_first_component() or path_find_last_component(), which step over slashes and lone
 * dots, so "/a//./b/" and "/a/b" count as the same path there. Both hand out pointers into the
 * caller's text together with a length, not terminated copies, hence the many calls of memcmp().
 */
#include "basic/text/paths.h"

#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <limits.h>
#include <stdarg.h>
#include <sys/syscall.h>
#include <unistd.h>

// Gives -1, 0 or 1 without a subtraction that could overflow: order(3, 5) is 0 - 1.
static int order(long a, long b) { return (a > b) - (a < b); }

// Slashes separate components; so does a "." that is a component of its own.
static const char *skip_separators(const char *p) {
    // p must stand on a separator or at the start of a component; inside "a." the dot would pass
    // for one of its own. In "./../x" the walk stops at "..", whose first dot is followed by
    // another.
    while (*p == '/' || (*p == '.' && (!p[1] || p[1] == '/')))
        p++;
    return p;
}

static const char *skip_separators_backwards(const char *path, const char *end) {
    // Here the character to the left decides: "a/." loses both its last characters, "a." loses
    // none. The comparison with path comes first so that nothing before the text is read.
    while (end > path && (end[-1] == '/' || (end[-1] == '.' && (end - 1 == path || end[-2] == '/'))))
        end--;
    return end;
}

static int component_length(const char *start, const char *end, bool accept_dot_dot) {
    if (end - start > NAME_MAX || (!accept_dot_dot && end - start == 2 && start[0] == '.' && start[1] == '.'))
        return -EINVAL;
    return static_cast<int>(end - start);
}

// An error leaves *p where it was, and path_compare() and path_simplify_full() go on from there.
// For "//usr/./lib" the first call returns 3, with *ret at "usr/./lib" and *p at "lib".
int path_find_first_component(const char **p, bool accept_dot_dot, const char **ret) {
    check(p);
    const char *start = *p ? skip_separators(*p) : nullptr;
    if (is_empty(start)) {
        *p = start;
        if (ret)
            *ret = nullptr;
        return 0;
    }
    const char *end = strchrnul(start, '/');
    const int length = TRY(component_length(start, end, accept_dot_dot));
    *p = skip_separators(end);
    if (ret)
        *ret = start;
    return length;
}

// For "/usr//lib/" the first call returns 3 for "lib" and leaves *next at "//lib/", the second
// returns 3 for "usr" and leaves *next at the beginning, the third returns 0.
int path_find_last_component(const char *path, bool accept_dot_dot, const char **next, const char **ret) {
    const char *end = path ? path + strlen(path) : nullptr;
    if (next && *next) {
        // Any other position would cut a component in two: *next has to be the beginning, a slash
        // or the terminator.
        if (*next < path || *next > end || (*next > path && **next && **next != '/'))
            return -EINVAL;
        end = *next;
    }
    end = skip_separators_backwards(path, end);
    if (end == path) {
        if (next)
            *next = path;
        if (ret)
            *ret = nullptr;
        return 0;
    }
    const char *start = end;
    while (start > path && start[-1] != '/')
        start--;
    const int length = TRY(component_length(start, end, accept_dot_dot));
    // The separators before the component are dropped at once, so *next equals path as soon as no
    // component is left. path_extract_directory() relies on that.
    if (next)
        *next = skip_separators_backwards(path, start);
    if (ret)
        *ret = start;
    return length;
}

bool path_is_valid_full(const char *path, bool accept_dot_dot) {
    if (is_empty(path))
        return false;
    const char *at = path;
    int length;
    while ((length = path_find_first_component(&at, accept_dot_dot, nullptr)) > 0)
        ;
    // After a 0, at stands on the terminator, so the difference is the length of the whole text
    // with its separators. PATH_MAX includes the terminator, hence "less than".
    return length == 0 && at - path < PATH_MAX;
}

bool path_is_normalized(const char *path) {
    // path_is_safe() skips lone dots and repeated slashes, so the text itself is searched for
    // them. A single slash at the end passes: "/usr/" is normalized, "/usr/." isn't.
    return path_is_safe(path) && !streq(path, ".") && !startswith(path, "./") && !endswith(path, "/.") &&
           !strstr(path, "/./") && !strstr(path, "//");
}

bool filename_part_is_valid(const char *name) {
    // An empty text, "." and ".." pass here; filename_is_valid() refuses them.
    return name && !strchr(name, '/') && strnlen(name, NAME_MAX + 1) <= NAME_MAX;
}

bool filename_is_valid(const char *name) {
    return !is_empty(name) && !dot_or_dot_dot(name) && filename_part_is_valid(name);
}

bool dot_or_dot_dot(const char *name) { return streq_any(name, ".", ".."); }

// Comparing by components makes "//" and "/./" the root as well.
bool empty_or_root(const char *path) { return is_empty(path) || path_equal(path, "/"); }

bool path_is_absolute(const char *path) {
    check(path);
    return *path == '/';
}

// NULL sorts first, then relative paths, then absolute ones, and a folder comes before what lies
// in it. "/a/b" comes before "/a-b", because "a" is shorter than "a-b"; strcmp() would put them
// the other way round.
int path_compare(const char *a, const char *b) {
    if (!a || !b)
        return order(a != nullptr, b != nullptr);
    if (path_is_absolute(a) != path_is_absolute(b))
        return path_is_absolute(a) ? 1 : -1;
    for (;;) {
        const char *name_a, *name_b;
        const int length_a = path_find_first_component(&a, true, &name_a);
        const int length_b = path_find_first_component(&b, true, &name_b);
        // As ".." is accepted, only a component longer than NAME_MAX fails. Neither pointer has
        // moved past it, so strcmp() compares the texts from there on.
        if (length_a < 0 && length_b < 0)
            return strcmp(a, b);
        if (length_a < 0 || length_b < 0)
            return length_a < 0 ? 1 : -1;
        // A side that has ended has a NULL name, so this must come before memcmp().
        if (!length_a || !length_b)
            return order(length_a, length_b);
        if (const int r =
                memcmp(name_a, name_b, static_cast<size_t>(length_a < length_b ? length_a : length_b)))
            return r;
        if (length_a != length_b)
            return order(length_a, length_b);
    }
}

// The last component without a copy. Returns its length.
static int file_name(const char *path, const char **ret) {
    if (!path_is_valid(path))
        return -EINVAL;
    // A ".." at the end passes path_is_valid() but is no name: "a/.." gives -EINVAL here, while
    // "/" and "." give -EADDRNOTAVAIL.
    const int length = TRY(path_find_last_component(path, false, nullptr, ret));
    return length > 0 ? length : -EADDRNOTAVAIL;
}

int path_compare_filename(const char *a, const char *b) {
    if (!a || !b)
        return order(a != nullptr, b != nullptr);
    const char *name_a, *name_b;
    const int length_a = file_name(a, &name_a), length_b = file_name(b, &name_b);
    // Folders don't count: "/a/x" and "/b/x" are equal, and "/b/ab" comes before "/a/abc", as 2 is
    // less than 3 after two equal bytes.
    if (length_a > 0 && length_b > 0) {
        const int r = memcmp(name_a, name_b, static_cast<size_t>(length_a < length_b ? length_a : length_b));
        return r ? r : order(length_a, length_b);
    }
    // "/" and its likes come first, paths that aren't valid last.
    const auto rank = [](int length) { return length == -EADDRNOTAVAIL ? 0 : length > 0 ? 1 : 2; };
    const int r = order(rank(length_a), rank(length_b));
    // Two paths of the same rank are ordered by their whole text, so they are equal only when they
    // are identical.
    return r ? r : strcmp(a, b);
}

bool path_strv_contains(strv_view list, const char *path) {
    check(path);
    for (const char *element : each_string(list))
        if (path_equal(element, path))
            return true;
    return false;
}

bool prefixed_path_strv_contains(strv_view list, const char *path) {
    check(path);
    for (const char *element : each_string(list)) {
        // The signs are skipped in this order only: "-+/usr" becomes "/usr", but "+-/usr" becomes
        // "-/usr".
        element += *element == '-';
        element += *element == '+';
        if (path_equal(element, path))
            return true;
    }
    return false;
}

// The result points into path. "/usr/lib/x" with the prefix "/usr" gives "lib/x"; "/usrlocal"
// gives NULL, since whole components are compared and 8 isn't 3.
const char *path_startswith_full(const char *path, const char *prefix, PathPrefixFlags flags) {
    check(path && prefix);
    if (path_is_absolute(path) != path_is_absolute(prefix))
        return nullptr;
    const bool accept_dot_dot = !(flags & PATH_STARTSWITH_NO_DOTDOT);
    const char *at = path, *rest, *wanted;
    for (;;) {
        // The path is read one component further than the prefix, so rest is at the first
        // component below it when the prefix ends.
        const int length = path_find_first_component(&at, accept_dot_dot, &rest);
        const int wanted_length = path_find_first_component(&prefix, accept_dot_dot, &wanted);
        if (length < 0 || wanted_length < 0)
            return nullptr;
        if (wanted_length == 0)
            break;
        if (length != wanted_length || memcmp(rest, wanted, static_cast<size_t>(length)) != 0)
            return nullptr;
    }
    // Both ended together; at is on the terminator and serves as the empty rest.
    if (!rest)
        rest = at;
    // A ".." further on leads out of the prefix just as well.
    if (!accept_dot_dot && *rest && !path_is_safe(rest))
        return nullptr;
    // One step back turns "lib/x" into "/lib/x". "/usr" with the prefix "/usr" has no slash to
    // step back to and gives NULL.
    if (flags & PATH_STARTSWITH_KEEP_SLASH)
        return rest > path && rest[-1] == '/' ? rest - 1 : nullptr;
    return rest;
}

const char *path_startswith_strv(const char *path, strv_view prefixes) {
    // The first prefix in the list that fits wins, even if a later one is longer.
    for (const char *prefix : each_string(prefixes))
        if (const char *rest = path_startswith(path, prefix))
            return rest;
    return nullptr;
}

// fnmatch() for one component of each side. Returns 1, 0 or -EINVAL.
static int component_matches(const char *pattern, int pattern_length, const char *name, int name_length) {
    // Equal bytes match before any wildcard is considered, so a folder really named "a[1]" matches
    // the pattern "a[1]", which fnmatch() would take for "a1".
    if (pattern_length == name_length && memcmp(pattern, name, static_cast<size_t>(name_length)) == 0)
        return 1;
    char pattern_text[NAME_MAX + 1], name_text[NAME_MAX + 1];
    // fnmatch() needs terminated texts. Both lengths come from path_find_first_component() and are
    // at most NAME_MAX, which leaves room for the terminator.
    strnscpy_full(pattern_text, sizeof(pattern_text), pattern, static_cast<size_t>(pattern_length), nullptr);
    strnscpy_full(name_text, sizeof(name_text), name, static_cast<size_t>(name_length), nullptr);
    if (!strpbrk(pattern_text, "*?["))
        return 0;
    const int r = fnmatch(pattern_text, name_text, 0);
    return r == 0 ? 1 : r == FNM_NOMATCH ? 0 : -EINVAL;
}

int path_glob_can_match(const char *pattern, const char *prefix, char **ret) {
    check(pattern && prefix);
    const char *at = prefix, *wanted, *name;
    for (;;) {
        const int wanted_length = TRY(path_find_first_component(&pattern, false, &wanted));
        const int length = TRY(path_find_first_component(&at, false, &name));
        if (length == 0)
            break;
        // A pattern that ends before the prefix can't match anything that deep.
        if (wanted_length == 0 || !TRY(component_matches(wanted, wanted_length, name, length))) {
            if (ret)
                *ret = nullptr;
            return 0;
        }
    }
    // When the pattern ends together with the prefix, wanted is NULL and the join skips it, which
    // leaves a copy of the prefix.
    if (ret)
        *ret = TRY_NEW(path_join(prefix, wanted)).release();
    return 1;
}

// The first pass measures and the second writes, so one realloc() is enough. No piece may point
// into *path, because realloc() can move that text.
char *path_extend_internal(char **path, ...) {
    const char *old_text = path ? *path : nullptr;
    const size_t old_length = strlen(or_empty(old_text));

    // Both passes decide about the slash by the last character so far.
    const auto needs_slash = [](char last, const char *piece) {
        // last is 0 while the text is empty, so the first piece gets no slash before it. "/usr"
        // and "lib" need one, "/usr/" and "lib" don't.
        return last && last != '/' && *piece != '/';
    };
    va_list pieces, again;
    va_start(pieces, path);
    // A va_list can be walked only once, so the second pass gets its own copy.
    va_copy(again, pieces);
    size_t size = old_length + 1;
    char last = old_length ? old_text[old_length - 1] : 0;
    bool fits = true;
    for (const char *piece; fits && (piece = va_arg(pieces, const char *)) != PATH_END;)
        if (!is_empty(piece)) {
            const size_t length = strlen(piece);
            // A sum that doesn't fit ends the pass, and realloc() isn't called.
            fits = add_fits(size, length + needs_slash(last, piece), &size);
            last = piece[length - 1];
        }
    va_end(pieces);

    char *extended =
        fits ? static_cast<char *>(realloc(path ? *path : nullptr, growing_size(size))) : nullptr;
    if (extended) {
        char *end = extended + old_length;
        for (const char *piece; (piece = va_arg(again, const char *)) != PATH_END;)
            if (!is_empty(piece)) {
                // The last character is read from the new block, since old_text may be gone after
                // realloc().
                if (needs_slash(end > extended ? end[-1] : 0, piece))
                    *end++ = '/';
                end = stpcpy(end, piece);
            }
        *end = 0;
        if (path)
            *path = extended;
    }
    va_end(again);
    return extended;
}

// Works in place: what is written never overtakes the component being read, and memmove() copes
// with the overlap. "/../a//b/./" becomes "/a/b".
char *path_simplify_full(char *path, PathSimplifyOptions flags) {
    if (is_empty(path))
        return path;
    const bool absolute = path_is_absolute(path);
    const bool keep_slash = (flags & PATH_SIMPLIFY_TRAILING_SLASH) && endswith(path, "/");

    // The slash of an absolute path stays where it is, so end == start means that no component has
    // been kept yet.
    char *const start = path + absolute, *end = start;
    const char *at = path, *name;
    for (;;) {
        const int length = path_find_first_component(&at, true, &name);
        if (length == 0)
            break;
        // A ".." behind a name is kept, because "/a/../b" needn't be "/b" when "a" is a symbolic
        // link.
        if (absolute && end == start && length == 2 && name[0] == '.' && name[1] == '.')
            continue; // nothing is above the root
        if (end > start)
            *end++ = '/';
        if (length < 0) { // too long to be a name: stays as it is
            // The failed call hasn't moved at, so everything from the long component on is taken
            // over, with its terminator.
            const char *rest = skip_separators(at);
            memmove(end, rest, strlen(rest) + 1);
            return path;
        }
        memmove(end, name, static_cast<size_t>(length));
        end += length;
    }
    // Only a relative path without components, such as "./", is empty here; an absolute one still
    // has its slash.
    if (end == path)
        *end++ = '.';
    // There is room for this slash, since the text ended with one before.
    if (keep_slash && end[-1] != '/')
        *end++ = '/';
    *end = 0;
    return path;
}

char *path_make_absolute(const char *path, const char *prefix) {
    check(path);
    // Without a prefix, a relative path is copied as it is and stays relative.
    return path_is_absolute(path) || is_empty(prefix) ? strdup(path) : path_join(prefix, path).release();
}

int safe_getcwd(char **ret) {
    // The C library would search for a name of an unreachable directory; the kernel says that it is one.
    char directory[PATH_MAX];
    if (syscall(SYS_getcwd, directory, sizeof(directory)) < 0)
        return -errno;
    // The kernel puts "(unreachable)" before a directory outside the process's root, so the first
    // character tells.
    if (!path_is_absolute(directory))
        return -ENOMEDIUM;
    if (ret)
        *ret = TRY_NEW(strdup(directory));
    return 0;
}

int path_make_absolute_cwd(const char *path, char **ret) {
    check(path && ret);
    OwnedString directory;
    // For an absolute path the current directory isn't asked for, so this works even where
    // safe_getcwd() would fail.
    if (!path_is_absolute(path))
        TRY(safe_getcwd(Out(directory)));
    *ret = TRY_NEW(path_make_absolute(path, directory.get()));
    return 0;
}

int path_strv_make_absolute_cwd(strv list) {
    // A string is freed only once its replacement exists. After an error the list is still whole:
    // absolute up to the failing string, unchanged from there on.
    for (strv at = list; !strv_is_empty(at); at++) {
        char *absolute;
        TRY(path_make_absolute_cwd(*at, &absolute));
        free(*at);
        *at = path_simplify(absolute);
    }
    return 0;
}

// With "/home" as the current directory, "lib:/usr//x" gives "/home/lib" and "/usr/x".
int path_split_and_make_absolute(const char *text, strv *ret) {
    check(text && ret);
    OwnedStrings list;
    TRY(strv_split(Out(list), text, ":"));
    TRY(path_strv_make_absolute_cwd(list.get()));
    *ret = list.release();
    return 0;
}

// From "/usr/lib" to "/usr/share/doc", "usr" is common, one component is left to climb out of, and
// the result is "../share/doc".
int path_make_relative(const char *from, const char *to, char **ret) {
    check(from && to && ret);
    if (!path_is_absolute(from) || !path_is_absolute(to))
        return -EINVAL;

    const char *left, *rest;
    for (;;) { // leave out what both have in common
        const int from_length = TRY(path_find_first_component(&from, true, &left));
        const int length = TRY(path_find_first_component(&to, true, &rest));
        // left and rest now hold the first components that differ, or NULL for a side that has
        // ended.
        if (from_length == 0 || from_length != length || memcmp(left, rest, static_cast<size_t>(length)) != 0)
            break;
    }

    size_t up = 0;
    // Starts at left, so the first differing component counts too. A ".." among them is an error,
    // because the text doesn't tell which folder leads back from it.
    while (TRY(path_find_first_component(&left, false, nullptr)) > 0)
        up++;
    if (up == 0 && !rest) {
        *ret = TRY_NEW(strdup("."));
        return 0;
    }
    // Every step up takes the three characters of "../", so a result that is bound to be too long
    // isn't built.
    if (3 * up > PATH_MAX)
        return -EINVAL;
    OwnedString relative(TRY_NEW(strrep("../", static_cast<unsigned>(up))));
    if (!path_extend(InOut(relative), rest))
        return -ENOMEM;
    // From "/a/b" to "/a" nothing follows "../", and path_simplify() makes it "..".
    if (!path_is_valid(path_simplify(relative.get())))
        return -EINVAL;
    *ret = relative.release();
    return 0;
}

// The way starts at the folder that holds from_child: from "/a/b/link" to "/a/c" it is "../c".
int path_make_relative_parent(const char *from_child, const char *to, char **ret) {
    OwnedString from;
    TRY(path_extract_directory(from_child, Out(from)));
    return path_make_relative(from.get(), to, ret);
}

int path_extract_filename(const char *path, char **ret) {
    const char *name;
    const int length = TRY(file_name(path, &name));
    if (ret)
        *ret = TRY_NEW(strndup(name, static_cast<size_t>(length)));
    // For "/usr/lib/" the name is "lib" and the slash behind it gives O_DIRECTORY.
    return name[length] ? O_DIRECTORY : 0;
}

int path_extract_directory(const char *path, char **ret) {
    if (is_empty(path))
        return -EINVAL;
    const char *end = nullptr;
    if (TRY(path_find_last_component(path, false, &end, nullptr)) == 0)
        return -EADDRNOTAVAIL;
    // "./foo" counts as a bare name as well, because the walk backwards drops the "./".
    if (end == path && !path_is_absolute(path))
        return -EDESTADDRREQ;
    // end == path means that only the root lies above: "/usr" gives "/", "a/b/" gives "a".
    OwnedString directory(
        TRY_NEW(end == path ? strdup("/") : strndup(path, static_cast<size_t>(end - path))));
    if (!path_is_valid(path_simplify(directory.get())))
        return -EINVAL;
    if (ret)
        *ret = directory.release();
    return 0;
}

// Slashes at the end stay, and "." counts as a name, unlike in path_extract_filename():
// "/usr/lib//" gives "lib//". The result points into path.
const char *last_path_component(const char *path) {
    if (is_empty(path))
        return path;
    const char *end = path + strlen(path), *start = end;
    while (start > path && start[-1] == '/')
        start--;
    // The path is nothing but slashes, and the last one stands for it.
    if (start == path)
        return end - 1;
    while (start > path && start[-1] != '/')
        start--;
    return start;
}

int file_in_same_dir(const char *path, const char *filename, char **ret) {
    check(path && filename && ret);
    OwnedString directory;
    if (!path_is_absolute(filename)) {
        const int r = path_extract_directory(path, Out(directory));
        // For a bare name directory stays empty, so filename is copied without a folder.
        if (r < 0 && r != -EDESTADDRREQ)
            return r;
    }
    *ret = TRY_NEW(path_make_absolute(filename, directory.get()));
    return 0;
}
