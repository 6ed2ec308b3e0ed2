/*
 * Finds user and group records in JSON files, by name or number, and puts them together with the
 * privileged part kept in a second file beside each. The four public functions turn their argument
 * into an AccountKey, and the type of their result selects the template instance. find_record()
 * opens the file, then load_file() parses it, merges the privileged part and checks that the
 * record is the one asked for.
 */
#include "shared/users/account-files.h"

#include "basic/files/file-search.h"
#include "basic/io/streams.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-read.h"
#include "shared/users/account-kinds.h"

static OwnedString file_name(const AccountKey &key, const char *suffix) {
    // A key has either a name or a number; a null name means that the number counts, as in "1000"
    // followed by the suffix.
    return key.name ? strjoin(key.name, suffix) : format_text("%u%s", key.id, suffix);
}

// Adds what the file beside the record holds. 1: the record is complete, 0: the caller may not read all of
// it.
static int merge_privileged(JsonVariant **record, const char *record_path, const char *name) {
    // A path given by the caller skips the check in find_record(), so a name with a slash in it is
    // stopped here.
    if (!filename_is_valid(name))
        return -EINVAL;
    OwnedString directory;
    TRY(path_extract_directory(record_path, Out(directory)));
    const OwnedString path = TRY_NEW(path_join(directory.get(), name));
    OwnedJson privileged;
    const int r = json_parse_file_at(nullptr, AT_FDCWD, path.get(), JSON_PARSE_SENSITIVE, Out(privileged),
                                     nullptr, nullptr);
    // Having no such file is normal: there is nothing privileged to miss, and the record is
    // complete.
    if (r == -ENOENT)
        return 1;
    if (ERRNO_IS_PRIVILEGE(r))
        return 0;
    if (r < 0)
        return r;
    TRY(json_variant_merge_object(record, privileged.get()));
    return 1;
}

template <typename Record>
static int load_file(FILE *f, const char *path, const AccountKey &key, UserdbFlags flags, Record **ret) {
    using Kind = AccountKind<Record>;
    OwnedJson json;
    TRY(json_parse_file_at(f, AT_FDCWD, path, {}, Out(json), nullptr, nullptr));
    const bool complete =
        !(flags & USERDB_NO_SHADOW) &&
        TRY(merge_privileged(InOut(json), path, TRY_NEW(file_name(key, Kind::privileged_suffix)).get()));

    typename Kind::Owner record;
    TRY(load_account(json.get(),
                     USER_RECORD_REQUIRE_REGULAR | USER_RECORD_ALLOW_PER_MACHINE | USER_RECORD_ALLOW_BINDING |
                         USER_RECORD_ALLOW_SIGNATURE | USER_RECORD_PERMISSIVE |
                         flag_if(complete, USER_RECORD_ALLOW_PRIVILEGED),
                     Out(record)));
    // The file's name isn't proof enough: the record inside must bear the name or number that was
    // asked for.
    if (!key.is(Kind::name(record.get()), Kind::id(record.get())))
        return -EINVAL;
    record->incomplete = !complete;
    // Without ret the call just tests whether a valid record exists; the record is freed on
    // return.
    if (ret)
        *ret = record.release();
    return 0;
}

template <typename Record>
static int find_record(const AccountKey &key, const char *path, UserdbFlags flags, Record **ret) {
    OwnedStream f;
    OwnedString found_path;
    if (path) {
        f.reset(fopen(path, "re"));
        if (!f)
            return errno == ENOENT ? -ESRCH : -errno;
    } else {
        const OwnedString name = TRY_NEW(file_name(key, AccountKind<Record>::suffix));
        // No file can have such a name, so the answer is the same as for an unknown account.
        if (!filename_is_valid(name.get()))
            return -ESRCH;
        const int r = search_and_fopen_nulstr(name.get(), "re", nullptr, USERDB_DROPIN_DIRECTORIES, Out(f),
                                              Out(found_path));
        if (r < 0)
            return r == -ENOENT ? -ESRCH : r;
        // The privileged file is looked for in the directory where this one was found. The string
        // belongs to found_path, which has to live until load_file() returns.
        path = found_path.get();
    }
    return load_file(f.get(), path, key, flags, ret);
}

int dropin_user_record_by_name(const char *name, const char *path, UserdbFlags flags, UserRecord **ret) {
    check(name);
    return find_record({.name = name}, path, flags, ret);
}
int dropin_user_record_by_uid(uid_t uid, const char *path, UserdbFlags flags, UserRecord **ret) {
    check(uid_is_valid(uid));
    return find_record({.id = uid}, path, flags, ret);
}
int dropin_group_record_by_name(const char *name, const char *path, UserdbFlags flags, GroupRecord **ret) {
    check(name);
    return find_record({.name = name}, path, flags, ret);
}
int dropin_group_record_by_gid(gid_t gid, const char *path, UserdbFlags flags, GroupRecord **ret) {
    check(gid_is_valid(gid));
    return find_record({.id = gid}, path, flags, ret);
}
