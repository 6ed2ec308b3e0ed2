/*
 * Checks, edits and merges vectors of NAME=VALUE strings, expands $ references against them and
 * reads or changes the environment of the running process. Hash tables, duplicate searches and the
 * setter compare a name together with the "=" or NUL that ends it, so A never passes for AB.
 * Unsetting, cleaning and setting work on the vector in place and free what they drop, while
 * strv_env_delete and _strv_env_merge build new vectors. Setters that store a value end in
 * strv_env_replace_consume. Expansion runs from replace_env_argv or replace_env_full into
 * Expansion, whose expand and replace call each other for nested arguments.
 */
#include "basic/text/environment-block.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/key-hashing.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/text/paths.h"
#include "basic/text/text-builder.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <limits.h>
#include <stdarg.h>
#include <stdio.h>
#include <unistd.h>

#define NAME_CHARACTERS DIGITS LETTERS "_"

size_t sc_arg_max() {
    const long size = sysconf(_SC_ARG_MAX);
    // sysconf answers -1 when it has no limit to give, and the cast would turn that into an
    // enormous size.
    check(size > 0);
    return static_cast<size_t>(size);
}

// Every system takes the smallest limit that POSIX allows, so the kernel is asked only about longer texts.
static bool is_short_enough(size_t length, size_t reserved) {
    // The reserved characters are those that must still fit beside the counted ones. With one
    // reserved for the NUL, up to 4095 characters pass without a system call, as _POSIX_ARG_MAX is
    // 4096.
    return length <= _POSIX_ARG_MAX - reserved || length <= sc_arg_max() - reserved;
}

static bool is_name_character(char c) { return is_letter(c) || is_digit(c) || c == '_'; }

// SIZE_MAX stands for a name that ends at its NUL; a null name then has length 0 and is refused.
// Null with any other nonzero length is a caller's error.
bool env_name_is_valid_n(const char *name, size_t length) {
    if (length == SIZE_MAX)
        length = name ? strlen(name) : 0;
    check(name || length == 0);
    // The length is tested first, because the name may be null here. A1 passes, 1A doesn't.
    if (length == 0 || is_digit(*name))
        return false;
    for (size_t i = 0; i < length; i++)
        if (!is_name_character(name[i]))
            return false;
    // Reserves the "=" and the NUL that an assignment adds to the name.
    return is_short_enough(length, 2);
}

bool env_name_is_valid(const char *name) { return env_name_is_valid_n(name, SIZE_MAX); }

bool env_value_is_valid(const char *value) {
    // Reserves the shortest company a value can have: a name of one character, "=" and NUL.
    return value && utf8_is_valid(value) && is_short_enough(strlen(value), 3);
}

bool env_assignment_is_valid(const char *assignment) {
    check(assignment);
    const char *equals = strchr(assignment, '=');
    // The first "=" divides, so A=b=c assigns "b=c" to A, and "=b" fails for its empty name. The
    // last test is needed because name and value may each fit while both together don't.
    return equals && env_name_is_valid_n(assignment, static_cast<size_t>(equals - assignment)) &&
           env_value_is_valid(equals + 1) && is_short_enough(strlen(assignment), 1);
}

// The length of the name together with what ends it, "=" or NUL.
static size_t name_size(const char *entry) { return strcspn(entry, "=") + 1; }

// Blocks may come from files that anybody wrote, with any number of entries: their names are the keys of
// hash tables.
static void hash_name(const char *entry, SiphashState *state) {
    // Leaves out the character that ends the name. A and A=1 therefore share a hash and are told
    // apart by compare_names.
    siphash24_compress(entry, name_size(entry) - 1, state);
}
// The size includes the end of the name in a: A=1 and A=2 agree in "A=", while AB=1 differs at the
// second character.
static int compare_names(const char *a, const char *b) { return strncmp(a, b, name_size(a)); }
static constexpr hash_ops name_hash_ops = typed_hash_ops<hash_name, compare_names>;

// The size has to come from name_size; without the closing "=" in it, A would be found in AB=1.
static bool has_name(strv_view block, const char *name, size_t size) {
    for (const char *entry : each_string(block))
        if (strncmp(entry, name, size) == 0)
            return true;
    return false;
}

bool strv_env_is_valid(strv_view block) {
    OwnedSet names;
    for (; block && *block; block++) {
        if (!env_assignment_is_valid(*block))
            return false;
        // Zero means that the name is in the set already. A negative result says nothing about
        // duplicates, and a bool can't report it, so the rest of the block is searched for the
        // name instead. That is slower but needs no memory.
        const int r = set_ensure_put(InOut(names), &name_hash_ops, *block);
        if (r == 0 || (r < 0 && has_name(block + 1, *block, name_size(*block))))
            return false;
    }
    return true;
}

bool strv_env_name_is_valid(strv_view names) {
    for (const char *name : each_string(names))
        if (!env_name_is_valid(name))
            return false;
    return strv_is_uniq(names);
}

bool strv_env_name_or_assignment_is_valid(strv_view entries) {
    for (const char *entry : each_string(entries))
        if (!env_name_is_valid(entry) && !env_assignment_is_valid(entry))
            return false;
    return strv_is_uniq(entries);
}

// Pattern A matches A=1, but not AB=1, where "B" follows the common part. A pattern with "="
// matches by equality alone: A=1 leaves A=2 in place.
bool env_match(const char *entry, const char *pattern) {
    check(entry && pattern);
    if (streq(entry, pattern))
        return true;
    const char *rest = strchr(pattern, '=') ? nullptr : startswith(entry, pattern);
    return rest && *rest == '=';
}

// Frees the entries that the condition holds for and closes the gaps.
template <typename Condition> static strv drop_entries(strv block, Condition condition) {
    if (!block)
        return nullptr;
    // Entries move down within the same array, and kept never passes at. The condition gets the
    // slot rather than the text so that it can look at the entries behind it, which haven't moved
    // yet. It must not look at earlier slots, which may still hold freed pointers.
    strv kept = block;
    for (strv at = block; *at; at++)
        if (condition(at))
            free(*at);
        else
            *kept++ = *at;
    *kept = nullptr;
    return block;
}

strv strv_env_unset(strv block, const char *pattern) {
    check(pattern);
    return drop_entries(block, [&](strv entry) { return env_match(*entry, pattern); });
}

// Null ends the patterns. The array stays where it is, so the result of each single call can be
// ignored.
strv strv_env_unset_many(strv block, ...) {
    va_list patterns;
    va_start(patterns, block);
    while (const char *pattern = va_arg(patterns, const char *))
        strv_env_unset(block, pattern);
    va_end(patterns);
    return block;
}

// Uses up the va_list, and stops in the middle of it at a match, so the caller has to start a new
// one for the next entry.
static bool matches_any(const char *entry, size_t n_lists, va_list lists) {
    for (size_t i = 0; i < n_lists; i++)
        for (const char *pattern : each_string(va_arg(lists, strv_view)))
            if (env_match(entry, pattern))
                return true;
    return false;
}

strv strv_env_delete(strv_view block, size_t n_lists, ...) {
    // The zeroed array is terminated after each added copy, so an early return can free what is
    // there. Its size assumes that no entry gets dropped.
    OwnedStrings result(allocate_zeroed<char *>(strv_length(block) + 1));
    if (!result)
        return nullptr;
    size_t count = 0;
    for (const char *entry : each_string(block)) {
        va_list lists;
        va_start(lists, n_lists);
        const bool matches = matches_any(entry, n_lists, lists);
        va_end(lists);
        if (!matches && !(result[count++] = strdup(entry)))
            return nullptr;
    }
    return result.release();
}

// Goes through the arguments twice, first to count and then to copy. The end marker differs from
// null, so a null block among the arguments doesn't cut the list short.
strv _strv_env_merge(strv_view first, ...) {
    size_t length = 0;
    va_list blocks;
    va_start(blocks, first);
    for (strv_view block = first; block != STRV_ENV_MERGE_END; block = va_arg(blocks, strv_view))
        length += strv_length(block);
    va_end(blocks);

    OwnedStrings result(allocate_zeroed<char *>(length + 1));
    if (!result)
        return nullptr;
    // Maps a name to its slot in the result. A later assignment overwrites that slot, so the name
    // keeps its first position with its last value: A=1, B=2 merged with A=3 gives A=3, B=2.
    OwnedHashmap slots;
    strv end = result.get();
    va_start(blocks, first);
    const OnExit guard([&] { va_end(blocks); });
    for (strv_view block = first; block != STRV_ENV_MERGE_END; block = va_arg(blocks, strv_view))
        for (const char *entry : each_string(block)) {
            strv slot = hashmap_get<char *>(slots.get(), entry);
            if (!slot) {
                slot = end++;
                // The key is the caller's entry and not the copy in the result: free_and_strdup
                // frees that copy when the name comes again, and the table would be left with a
                // dangling key.
                if (hashmap_ensure_put(InOut(slots), &name_hash_ops, entry, slot) < 0)
                    return nullptr;
            }
            if (free_and_strdup(slot, entry) < 0)
                return nullptr;
        }
    return result.release();
}

// The value when the entry assigns to this name, or NULL.
static const char *value_of(const char *entry, const char *name, size_t length) {
    // The character at the given length is read only after all before it matched, so it lies
    // within the entry or is its NUL. For the name A, AB=1 has "B" there and yields null.
    return strncmp(entry, name, length) == 0 && entry[length] == '=' ? entry + length + 1 : nullptr;
}

// Returns a pointer into the block or the process environment, not a copy, so it lasts only as
// long as that entry does.
const char *strv_env_get_n(strv_view block, const char *name, size_t length, ReplaceEnvFlags flags) {
    check(name);
    if (length == SIZE_MAX)
        length = strlen(name);
    // An empty name would otherwise match an entry that begins with "=".
    if (length == 0)
        return nullptr;

    // Goes on after a match, since a later assignment of the name overrides an earlier one.
    const char *found = nullptr;
    for (const char *entry : each_string(block))
        if (const char *value = value_of(entry, name, length))
            found = value;
    if (found || !(flags & REPLACE_ENV_PROCESS_FALLBACK))
        return found;

    // Here the first match counts, as with getenv, unlike in the block above.
    for (const char *entry : each_string(environ))
        if (const char *value = value_of(entry, name, length))
            return value;
    return nullptr;
}

// Returns 1 with a value and 0 with null in *ret. A failure to note the name is negative and
// leaves *ret as it was.
int strv_env_get_n_validated(strv_view block, const char *name, size_t length, ReplaceEnvFlags flags,
                             const char **ret, strv *unset, strv *bad) {
    check(name && ret);
    if (length == SIZE_MAX)
        length = strlen(name);

    const bool is_valid = env_name_is_valid_n(name, length);
    const char *value = is_valid ? strv_env_get_n(block, name, length, flags) : nullptr;
    // A name is noted only when there is no value: a valid one as unset, any other as bad. A
    // caller who passes null for that list gets no note and no error.
    if (strv *list = value ? nullptr : is_valid ? unset : bad)
        TRY(strv_take(list, OwnedString(strndup(name, length))));
    *ret = value;
    return value != nullptr;
}

// Keys and values alternate in the vector, and the last pair with the key wins.
const char *strv_env_pairs_get(strv_view pairs, const char *name) {
    check(name);
    const char *found = nullptr;
    for (auto [key, value] : each_pair(pairs))
        if (streq(key, name))
            found = value;
    return found;
}

int strv_env_replace_consume(strv *block, char *assignment) {
    // Takes ownership before anything can return, so that the text is freed on the error path,
    // too.
    OwnedString owned(assignment);
    check(block && assignment);
    if (!strchr(assignment, '='))
        return -EINVAL;

    // Covers the name and its "=", so setting A leaves AB=1 alone.
    const size_t size = name_size(assignment);
    for (strv at = *block; at && *at; at++)
        if (strncmp(*at, assignment, size) == 0) {
            // The new text must not be the entry that is freed here. After the release the block
            // owns it, and the raw pointer stays usable for the comparisons below.
            free(*at);
            *at = owned.release();
            // The last assignment of a name counts, so no other one may follow.
            drop_entries(at + 1, [&](strv entry) { return strncmp(*entry, assignment, size) == 0; });
            return 0;
        }
    TRY(strv_consume(block, owned.release()));
    return 1;
}

int strv_env_replace_strdup(strv *block, const char *assignment) {
    check(block && assignment);
    return strv_env_replace_consume(block, TRY_NEW(strdup(assignment)));
}

int strv_env_replace_strdup_passthrough(strv *block, const char *assignment_or_name) {
    check(block && assignment_or_name);
    if (strchr(assignment_or_name, '='))
        return env_assignment_is_valid(assignment_or_name)
                   ? strv_env_replace_strdup(block, assignment_or_name)
                   : -EINVAL;
    // A name without "=" takes its value from this process. A variable that is missing there is
    // set to empty, because null would make strv_env_assign remove it from the block.
    return strv_env_assign(block, assignment_or_name, or_empty(secure_getenv(assignment_or_name)));
}

int strv_env_assign(strv *block, const char *name, const char *value) {
    check(block && name);
    if (!env_name_is_valid(name))
        return -EINVAL;
    // Removing succeeds with 0 even if the block had no such variable. The name was checked
    // before, so the pattern can't be a whole assignment.
    if (!value) {
        strv_env_unset(*block, name);
        return 0;
    }
    OwnedString assignment = TRY_NEW(strjoin(name, "=", value));
    return strv_env_replace_consume(block, assignment.release());
}

int _strv_env_assign_many(strv *block, ...) {
    va_list pairs;
    va_start(pairs, block);
    const OnExit guard([&] { va_end(pairs); });
    // Only a null name ends the list; a null value removes its variable and the loop goes on. At
    // the first failure it stops, and the pairs before that remain applied.
    while (const char *name = va_arg(pairs, const char *))
        TRY(strv_env_assign(block, name, va_arg(pairs, const char *)));
    return 0;
}

strv strv_env_clean_with_callback(strv block, void (*invalid)(const char *assignment, void *userdata),
                                  void *userdata) {
    // The invalid ones go first: they must not push out a valid assignment of the same name.
    drop_entries(block, [&](strv entry) {
        // The callback runs before drop_entries frees the entry, so the text is valid during the
        // call only.
        const bool drop = !env_assignment_is_valid(*entry);
        if (drop && invalid)
            invalid(*entry, userdata);
        return drop;
    });
    // Ends up with the last entry of each name, as each later one replaces the one before.
    OwnedHashmap last;
    bool all_known = hashmap_ensure_allocated(InOut(last), &name_hash_ops) >= 0;
    for (char *entry : each_string(block))
        all_known = all_known && hashmap_replace(last.get(), entry, entry) >= 0;
    // Compares pointers, not texts: of two equal entries A=1 only the later one stays. Entries are
    // freed while lookups go on, so the table must refer to the surviving entry of a name and to
    // no dropped one. Without a complete table, an entry goes when its name appears again further
    // on, which gives the same result in quadratic time. A=1, B=2, A=3 becomes B=2, A=3.
    return drop_entries(block, [&](strv entry) {
        return all_known ? hashmap_get<char>(last.get(), *entry) != *entry
                         : has_name(entry + 1, *entry, name_size(*entry));
    });
}

namespace {

// What stands in the braces of a reference: NAME, NAME:-argument or NAME:+argument.
struct Reference {
    // These point into the text that is being expanded; nothing is copied or terminated.
    const char *name, *name_end;
    char test = 0;
    const char *argument = nullptr, *argument_end = nullptr;
    const char *after; // where the text goes on

    // False when it is no reference after all, and stays as it is written.
    bool read(const char *at, const char *end, bool extended) {
        name = at;
        while (at < end && *at != '}' && *at != ':')
            at++;
        name_end = at;
        // Set before each return, since the caller goes on from here even when the braces hold no
        // reference. A text that ends before the "}" returns false.
        after = at < end ? at + 1 : end;
        if (at == end || *at == '}')
            return at < end;
        // Only the part up to the colon is skipped, so references behind it still count. Without
        // the extended flag, ${A:-${B}} keeps "${A:-" and the last "}" as they are and replaces
        // ${B}.
        if (!extended)
            return false;

        at = after;
        after = at < end ? at + 1 : end;
        if (at == end || (*at != '-' && *at != '+'))
            return false;
        test = *at;
        argument = at = after;
        // Finds the brace that closes the reference itself. In ${A:-${B}} the depth goes to 2 at
        // the inner "{", to 1 at the first "}" and to 0 at the second, so the argument is ${B}.
        // Each "{" counts, with or without a "$" before it.
        for (int depth = 1; at < end; at++)
            if (*at == '{')
                depth++;
            else if (*at == '}' && --depth == 0)
                break;
        argument_end = at;
        after = at < end ? at + 1 : end;
        return at < end;
    }
};

// Replaces the references of one text. Arguments are texts of their own.
class Expansion {
public:
    Expansion(strv_view block, ReplaceEnvFlags flags) : block_(block), flags_(flags) {}

    // Appends to the shared result and reads from text up to end, which needn't be a NUL, as
    // arguments end at a brace.
    int expand(const char *text, const char *end, strv *unset, strv *bad, int depth = 0) {
        static constexpr int max_depth = 100; // the stack is finite, and texts come from files
        // Arguments nested deeper than that are copied with their references unexpanded, and the
        // call still succeeds.
        if (depth > max_depth)
            return result.add(text, static_cast<size_t>(end - text));

        const char *literal = text; // copied up to here
        auto flush = [&](const char *to) { return result.add(literal, static_cast<size_t>(to - literal)); };
        for (const char *at = text; at < end;) {
            const char *dollar = static_cast<const char *>(memchr(at, '$', static_cast<size_t>(end - at)));
            // A "$" at the very end has nothing to refer to, and the last flush copies it.
            if (!dollar || dollar + 1 == end)
                break;
            // Skips the "$" and the character after it. As literal stays behind, anything that
            // turns out to be no reference is copied by a later flush.
            at = dollar + 2;
            const char next = dollar[1];
            if (next == '$') {
                // Copies the first "$" of the two and continues behind the second: a$$b becomes
                // a$b.
                TRY(flush(dollar + 1));
                literal = at;
            } else if (next == '{') {
                Reference reference;
                const bool complete = reference.read(at, end, flags_ & REPLACE_ENV_ALLOW_EXTENDED);
                at = reference.after;
                if (complete) {
                    TRY(flush(dollar));
                    TRY(replace(reference, unset, bad, depth));
                    literal = at;
                }
            } else if (flags_ & REPLACE_ENV_ALLOW_BRACELESS && is_name_character(next)) {
                // The first character passed the test above, but it may be a digit: $1 is taken as
                // a reference, replaced by nothing and noted as a bad name.
                while (at < end && is_name_character(*at))
                    at++;
                TRY(flush(dollar));
                // Its test stays 0, which replace takes as a plain reference without an argument.
                Reference reference;
                reference.name = dollar + 1;
                reference.name_end = at;
                TRY(replace(reference, unset, bad, depth));
                literal = at;
            }
        }
        return flush(end);
    }

    // Nested calls add to this builder as well, so the text of an argument lands where its
    // reference stood.
    TextBuilder result;

private:
    int replace(const Reference &reference, strv *unset, strv *bad, int depth) {
        const char *value;
        const bool found = TRY(strv_env_get_n_validated(
            block_, reference.name, static_cast<size_t>(reference.name_end - reference.name), flags_, &value,
            unset, bad));
        // The argument is used for "-" when there is no value and for "+" when there is one. An
        // empty value counts as found: with A= in the block, ${A:-b} gives nothing, where a shell
        // gives b. The name was noted by the lookup, so A is listed as unset even when its default
        // steps in.
        if (reference.test == (found ? '+' : '-')) {
            OwnedStrings more_unset, more_bad;
            TRY(expand(reference.argument, reference.argument_end, unset ? InOut(more_unset) : nullptr,
                       bad ? InOut(more_bad) : nullptr, depth + 1));
            if (unset)
                TRY(strv_extend_strv(unset, more_unset.get(), true));
            if (bad)
                TRY(strv_extend_strv(bad, more_bad.get(), true));
            return 0;
        }
        // The value goes in as it is; references within it are not expanded again, so a value
        // can't cause endless recursion.
        return found ? result.add(value) : 0;
    }

    strv_view block_;
    ReplaceEnvFlags flags_;
};

} // namespace

int replace_env_full(const char *text, size_t length, strv_view block, ReplaceEnvFlags flags, char **ret,
                     strv *ret_unset, strv *ret_bad) {
    check(text);
    OwnedStrings unset, bad;
    Expansion expansion(block, flags);
    // strnlen makes the length an upper bound, so SIZE_MAX means the whole text.
    TRY(expansion.expand(text, text + strnlen(text, length), ret_unset ? InOut(unset) : nullptr,
                         ret_bad ? InOut(bad) : nullptr));
    // The last step that can fail. The lists are handed over after it, so the caller gets all the
    // requested results or none.
    if (ret)
        *ret = TRY_NEW(expansion.result.release());
    if (ret_unset)
        *ret_unset = unset.release();
    if (ret_bad)
        *ret_bad = bad.release();
    return 0;
}

int replace_env_argv(strv_view arguments, strv_view block, strv *ret, strv *ret_unset, strv *ret_bad) {
    check(ret);
    // Starts as an allocated, empty vector, so *ret isn't null even when no argument is left.
    OwnedStrings result = TRY_NEW(OwnedStrings(allocate_zeroed<char *>())), unset, bad;
    strv *const unset_list = ret_unset ? InOut(unset) : nullptr, *const bad_list =
                                                                     ret_bad ? InOut(bad) : nullptr;

    for (const char *argument : each_string(arguments)) {
        // An argument that is wholly $NAME turns into as many arguments as its value has words,
        // none if it is unset. With A set to "x y", $A gives x and y, while ${A} gives the single
        // argument "x y". In a$A nothing is replaced, because the flags below don't allow
        // references without braces.
        if (argument[0] == '$' && argument[1] != '$' && argument[1] != '{') {
            const char *value;
            if (TRY(strv_env_get_n_validated(block, argument + 1, SIZE_MAX, ReplaceEnvFlags{}, &value,
                                             unset_list, bad_list)))
                TRY(strv_split_and_extend_full(InOut(result), value, WHITESPACE, false,
                                               EXTRACT_RELAX | EXTRACT_UNQUOTE));
            continue;
        }
        OwnedStrings more_unset, more_bad;
        OwnedString text;
        TRY(replace_env_full(argument, SIZE_MAX, block, ReplaceEnvFlags{}, Out(text),
                             unset_list ? Out(more_unset) : nullptr, bad_list ? Out(more_bad) : nullptr));
        TRY(strv_consume(InOut(result), text.release()));
        TRY(strv_extend_strv(InOut(unset), more_unset.get(), true));
        TRY(strv_extend_strv(InOut(bad), more_bad.get(), true));
    }

    *ret = result.release();
    // Several arguments may name the same variable. Each name is listed once, in sorted order
    // instead of the order of the arguments.
    if (ret_unset)
        *ret_unset = strv_uniq(strv_sort(unset.release()));
    if (ret_bad)
        *ret_bad = strv_uniq(strv_sort(bad.release()));
    return 0;
}

int getenv_bool(const char *name) {
    const char *value = getenv(name);
    return value ? parse_boolean(value) : -ENXIO;
}

int getenv_bool_secure(const char *name) {
    const char *value = secure_getenv(name);
    return value ? parse_boolean(value) : -ENXIO;
}

// Leaves *ret alone when the variable isn't set, so a default stored there beforehand survives
// -ENXIO.
int getenv_uint64_secure(const char *name, uint64_t *ret) {
    const char *value = secure_getenv(name);
    return value ? safe_atollu(value, ret) : -ENXIO;
}

// Has to wrap the libc call directly, as any call in between could change errno.
static int errno_result(int result) { return result < 0 ? -errno : 0; }

// A null value unsets the variable, whatever overwrite says. With overwrite false an existing
// value stays, and the result is 0 all the same.
int set_unset_env(const char *name, const char *value, bool overwrite) {
    check(name);
    return errno_result(value ? setenv(name, value, overwrite) : unsetenv(name));
}

// Unlike putenv, which puts the caller's own string into the environment, this goes through
// setenv, which copies. The assignment may be freed afterwards.
int putenv_dup(const char *assignment, bool overwrite) {
    check(assignment);
    const char *equals = strchr(assignment, '=');
    if (!equals)
        return -EINVAL;
    OwnedString name = TRY_NEW(OwnedString(strndup(assignment, static_cast<size_t>(equals - assignment))));
    return set_unset_env(name.get(), equals + 1, overwrite);
}

int setenv_corvane_exec_pid(bool update_only) {
    static constexpr char variable[] = "CORVANE_EXEC_PID";
    const char *value = secure_getenv(variable);
    // A value of "*" is left alone, and any other value is overwritten with the current PID. An
    // unset variable is created unless update_only is given.
    if (value ? streq(value, "*") : update_only)
        return 0;

    // A byte takes at most three decimal digits. For a pid_t of 4 bytes that makes 13 characters,
    // enough for ten digits, a sign and the NUL.
    char pid[3 * sizeof(pid_t) + 1];
    snprintf(pid, sizeof(pid), "%i", getpid_cached());
    TRY(set_unset_env(variable, pid, true));
    return 1;
}

int getenv_path_list(const char *name, strv *ret) {
    check(name && ret);
    const char *value = secure_getenv(name);
    if (!value)
        return -ENXIO;

    // Separators aren't merged, so /a::/b has an empty part in the middle, which fails below as
    // not absolute instead of being passed over.
    OwnedStrings paths;
    const int r =
        strv_split(Out(paths), value, ":", EXTRACT_DONT_COALESCE_SEPARATORS | EXTRACT_RETAIN_ESCAPE);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse $%s: %m", name);
    for (const char *path : each_string(paths)) {
        // The first problem found is the one reported. A single bad path refuses the whole list,
        // and *ret stays untouched.
        const char *problem = !path_is_absolute(path)     ? "not absolute"
                              : !path_is_normalized(path) ? "not normalized"
                              : path_equal(path, "/")     ? "the root fs"
                                                          : nullptr;
        if (problem)
            return log_debug_errno(synthetic_errno(EINVAL), "Path '%s' is %s, refusing.", path, problem);
    }
    if (strv_is_empty(paths.get()))
        return log_debug_errno(synthetic_errno(EINVAL), "No paths specified, refusing.");
    *ret = paths.release();
    return 1;
}

int getenv_steal_erase(const char *name, char **ret) {
    check(name);
    char *value = getenv(name);
    if (!value) {
        if (ret)
            *ret = nullptr;
        return 0;
    }
    // The copy comes before the wiping: if memory runs out here, the variable is still intact.
    OwnedSecret copy;
    if (ret)
        copy = TRY_NEW(OwnedSecret(strdup(value)));
    // The pointer leads into the environment itself, and unsetenv would merely drop the entry and
    // leave the secret in memory. Only the value is wiped; the name in front of it remains, so
    // that the entry can still be found and removed.
    explicit_bzero(value, strlen(value));
    TRY(set_unset_env(name, nullptr, true));
    if (ret)
        *ret = copy.release();
    return 1;
}

int set_full_environment(strv_view block) {
    // There is no way back from here: if an entry fails, the environment keeps just those set
    // before it. The block must not be environ itself, which this call empties.
    clearenv();
    for (const char *entry : each_string(block)) {
        OwnedString name, value;
        TRY(split_pair(entry, "=", Out(name), Out(value)));
        // Overwriting lets the last assignment of a name win, as elsewhere in blocks.
        TRY(set_unset_env(name.get(), value.get(), true));
    }
    return 0;
}
