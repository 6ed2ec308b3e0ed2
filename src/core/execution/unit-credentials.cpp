/*
 * Builds the directory in which the processes of a unit find their credentials.
 * exec_setup_credentials() makes the directory, locks it, and lets a child with its own mount
 * namespace do the work; where that is refused, the same steps run in this process.
 * CredentialSetUp prepares a writable workspace, has a CredentialWriter fill it, and then moves it
 * read-only to its final place. The writer takes loaded credentials first, then imported ones,
 * then those set in the unit's settings, and the last kind gives way to names already written. The
 * final directory's lock is held throughout, since commands of one unit may come here together.
 */
#include "core/execution/unit-credentials.h"

#include "basic/files/directory-entries.h"
#include "basic/files/file-opening.h"
#include "basic/files/file-reading.h"
#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/temporary-names.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/random/random-source.h"
#include "basic/text/path-patterns.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/units/unit-names.h"
#include "basic/users/user-identity.h"
#include "core/execution/short-names.h"
#include "core/manager/manager.h"
#include "core/unit-types/mount.h"
#include "core/units/unit-dependencies.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/credentials/credential-names.h"
#include "shared/files/tree-removal.h"
#include "shared/labels/file-acls.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/credentials-filesystem.h"
#include "shared/mounts/mounting.h"
#include "shared/secrets/encrypted-credentials.h"

#include <algorithm>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// The directory limit is both the size asked of the credentials file system and the writer's
// budget. The limit for encrypted input is 128 KiB higher, 1179648 bytes, because cipher text is
// larger than the plain text in it.
static constexpr size_t DIRECTORY_SIZE_MAX = 1024 * 1024, PLAIN_SIZE_MAX = 1024 * 1024,
                        ENCRYPTED_SIZE_MAX = PLAIN_SIZE_MAX + 128 * 1024;

// ---- Records ----

ExecSetCredential *exec_set_credential_free(ExecSetCredential *credential) {
    // Null is accepted. The data may be a secret in plain text, so it is erased before its memory
    // is given back; the id is no secret and is simply freed.
    if (credential) {
        free(credential->id);
        erase_and_free(credential->data);
        free(credential);
    }
    return nullptr;
}

// Nothing is erased here: the record holds the place of a secret, not the secret. It returns null
// so that a caller can clear its pointer in the same statement.
ExecLoadCredential *exec_load_credential_free(ExecLoadCredential *credential) {
    if (credential) {
        free(credential->id);
        free(credential->path);
        free(credential);
    }
    return nullptr;
}

// The keys are the records' own names.
const hash_ops exec_set_credential_hash_ops =
    typed_hash_ops<string_hash_func, strcmp, nullptr, exec_set_credential_free>;
// Neither table frees its keys by themselves. The key is the id inside the record, which goes with
// the record, so a function for keys would free it twice.
const hash_ops exec_load_credential_hash_ops =
    typed_hash_ops<string_hash_func, strcmp, nullptr, exec_load_credential_free>;

// Import patterns count even if no file matches them later. The directory is then prepared for
// nothing, and exec_setup_credentials() removes it again at its end.
bool exec_context_has_credentials(const ExecContext *c) {
    check(c);
    return !hashmap_isempty(c->set_credentials) || !hashmap_isempty(c->load_credentials) ||
           !hashmap_isempty(c->import_credentials);
}

// Looks at the flags of the loaded and set records. Import patterns carry no such flag and don't
// count here, though import() searches the encrypted stores for them too.
bool exec_context_has_encrypted_credentials(const ExecContext *c) {
    check(c);
    for (const ExecLoadCredential *credential : values<ExecLoadCredential>(c->load_credentials))
        if (credential->encrypted)
            return true;
    for (const ExecSetCredential *credential : values<ExecSetCredential>(c->set_credentials))
        if (credential->encrypted)
            return true;
    return false;
}

// ---- The directory ----

int get_credential_directory(const char *runtime_prefix, const char *unit, char **ret) {
    check(ret);
    // A null prefix or unit is a normal case and means that there is no directory: callers get 0
    // and a null string, and must test for 0 before they use the path. For "/run" and "a.service"
    // the result is 1 and "/run/credentials/a.service".
    if (!runtime_prefix || !unit) {
        *ret = nullptr;
        return 0;
    }
    *ret = TRY_NEW(path_join(runtime_prefix, "credentials", unit)).release();
    return 1;
}

// The whole table of prefixes may be missing, not just one entry of it.
static const char *runtime_prefix(const ExecParameters *p) {
    return p->prefix ? p->prefix[EXEC_DIRECTORY_RUNTIME] : nullptr;
}

// Without credentials the prefix is replaced by null, so that get_credential_directory() takes its
// path for "there is none" and the caller gets 0 instead of a directory that nobody makes.
int exec_context_get_credential_directory(const ExecContext *c, const ExecParameters *p, const char *unit,
                                          char **ret) {
    check(c);
    check(p);
    return get_credential_directory(exec_context_has_credentials(c) ? runtime_prefix(p) : nullptr, unit, ret);
}

// Orders the unit after the mount unit that stands for its credentials directory. This is an order
// and no requirement: the unit can start where the directory isn't a mount of its own.
int unit_add_default_credential_dependencies(Unit *u, const ExecContext *c) {
    check(u);
    check(c);
    if (!exec_context_has_credentials(c))
        return 0;
    OwnedString directory, mount;
    if (TRY(get_credential_directory(u->manager->prefix[EXEC_DIRECTORY_RUNTIME], u->id, Out(directory))) == 0)
        return 0;
    TRY(unit_name_from_path(directory.get(), ".mount", Out(mount)));
    TRY(unit_add_dependency_by_name(u, UNIT_AFTER, mount.get(), true, UNIT_DEPENDENCY_FILE));
    return 0;
}

// Must build the same path as exec_setup_credentials(), from the manager's prefix and the unit's
// id. Failures to unmount or remove are ignored, as there may be nothing to clean up.
int exec_context_destroy_credentials(Unit *u) {
    check(u);
    OwnedString directory;
    if (TRY(get_credential_directory(u->manager->prefix[EXEC_DIRECTORY_RUNTIME], u->id, Out(directory))) == 0)
        return 0;
    // A lazy unmount succeeds even while some process still has a file open there. It comes before
    // the removal, because a mount point can't be removed. After success the manager's own record
    // of that mount is out of date and has to be invalidated.
    if (umount_verbose(LOG_DEBUG, directory.get(), MNT_DETACH | UMOUNT_NOFOLLOW) >= 0)
        (void) mount_invalidate_state_by_path(u->manager, directory.get());
    // Where nothing could be mounted the secrets may lie on a disk.
    (void) rm_rf_at(AT_FDCWD, directory.get(), REMOVE_TOP | REMOVE_FIX_MODE | REMOVE_ON_DISK);
    return 0;
}

// ---- Where credentials come from ----

enum class Stores { Trusted, Encrypted };

// The order is a ranking: read_from_stores() stops at the first directory that has the name, so
// what the manager received goes before /etc, then /run, /usr/local and /usr. Null means that
// memory ran out.
static OwnedStrings credential_search_path(const ExecParameters *p, Stores stores) {
    const char *encrypted[] = {"/etc/credstore.encrypted", "/run/credstore.encrypted",
                               "/usr/local/lib/credstore.encrypted", "/usr/lib/credstore.encrypted", nullptr};
    const char *trusted[] = {"/etc/credstore", "/run/credstore", "/usr/local/lib/credstore",
                             "/usr/lib/credstore", nullptr};
    OwnedStrings all = strv_new();
    // The received directory may be null. The list made from it is then empty and adds nothing, so
    // no special case is needed.
    const auto add = [&](const char *received, strv_view more) {
        const char *first[] = {received, nullptr};
        return strv_extend_strv(InOut(all), first, true) >= 0 &&
               strv_extend_strv(InOut(all), more, true) >= 0;
    };
    if (!all || !(stores == Stores::Encrypted ? add(p->received_encrypted_credentials_directory, encrypted)
                                              : add(p->received_credentials_directory, trusted)))
        return nullptr;
    // The joined text serves the log alone, so a failure to make it isn't an error and prints as
    // an empty path.
    if (log_max_level >= LOG_DEBUG) {
        const OwnedString text = strv_join(all.get(), ":");
        log_debug("Credential search path is: %s", text.get() ?: "");
    }
    return all;
}

// ---- Filling the directory ----

namespace {

// Says whether files may be given to the unit's user when an access list can't be set. An owner
// can change the mode of a file and write to it, which is acceptable only on a mount that becomes
// read-only.
enum class Ownership { Keep, MayChange };

struct Secret {
    OwnedSecret data;
    size_t size = 0;
};

// Serves one run of fill(), which opens the directory that the other methods work in; none of them
// may be called before it. The context, parameters and unit name are borrowed and must outlive the
// writer.
struct CredentialWriter {
    const ExecContext &context;
    const ExecParameters &params;
    const char *unit;
    uid_t uid;
    gid_t gid;
    Ownership ownership;
    OwnedFd directory{};
    // What may still be written in this run, counted as the length of each name plus its plain
    // data.
    size_t left = DIRECTORY_SIZE_MAX;

    int fill(const char *path);

private:
    int let_user(int fd, unsigned permission) const;
    int write_file(const char *id, const void *data, size_t size) const;
    int write(const char *id, const void *data, size_t size, bool encrypted);
    int exists(const char *id) const;

    int read(const char *path, const char *id, bool encrypted, Secret *ret) const;
    int read_from_stores(const char *name, bool encrypted, Secret *ret) const;
    int load(const char *id, const char *path, bool encrypted, bool may_be_missing);
    int load_tree_or_file(const ExecLoadCredential &credential);
    int load_entry(const char *name, const char *path, bool encrypted);
    int import(const char *glob, Stores stores);
    int set(const ExecSetCredential &credential);
};

} // namespace

// The processes of the unit read as this user, while the files belong to the manager.
int CredentialWriter::let_user(int fd, unsigned permission) const {
    // With no valid user, or when the manager itself is that user, the mode bits for the owner are
    // enough.
    if (!uid_is_valid(uid) || uid == getuid())
        return 0;
    const int r = fd_add_uid_acl_permission(fd, uid, permission);
    if (r >= 0)
        return 0;
    // Changing the owner is the second choice, for file systems without access lists or managers
    // without the right to set them. Other errors go back to the caller, as does every error under
    // Ownership::Keep.
    if (ownership == Ownership::Keep || !(ERRNO_IS_NOT_SUPPORTED(r) || ERRNO_IS_PRIVILEGE(r)))
        return r;
    return fchown(fd, uid, gid) < 0 ? -errno : 0;
}

// Writes under a temporary name in the same directory and renames at the end. Readers see the
// complete credential or none, and a file that already has the name is replaced in one step.
int CredentialWriter::write_file(const char *id, const void *data, size_t size) const {
    OwnedString temporary;
    TRY(tempfn_random_child("", "cred", Out(temporary)));
    const OwnedFd fd(openat(directory.get(), temporary.get(),
                            O_CREAT | O_RDWR | O_CLOEXEC | O_EXCL | O_NOFOLLOW | O_NOCTTY, 0600));
    if (!fd)
        return -errno;
    // Set up only once the file exists, so that a failed open removes nothing. From here each
    // early return takes the partial file away.
    OnExit remove_file([&] { (void) unlinkat(directory.get(), temporary.get(), 0); });
    TRY(loop_write(fd.get(), data, size));
    // The mode has to change before let_user() adds an access list. On a file with such a list,
    // chmod sets its mask from the group bits, and 0400 afterwards would cut the user off again.
    if (fchmod(fd.get(), 0400) < 0)
        return -errno;
    TRY(let_user(fd.get(), ACL_READ));
    if (renameat(directory.get(), temporary.get(), directory.get(), id) < 0)
        return -errno;
    // After the rename the temporary name is gone and the file must stay.
    remove_file.dismiss();
    return 0;
}

// The one way into the directory for all sources: it decrypts where needed, keeps to the budget
// and stores the result under the id.
int CredentialWriter::write(const char *id, const void *data, size_t size, bool encrypted) {
    OwnedSecret plain;
    if (encrypted) {
        void *opened;
        TRY(decrypt_credential_and_warn(id, now(CLOCK_REALTIME), nullptr, nullptr, data, size, &opened,
                                        &size));
        // From here data and size describe the plain text, so the budget counts what is really
        // stored. The owner keeps the buffer alive until the function returns.
        plain.reset(static_cast<char *>(opened));
        data = opened;
    }
    // The name "db.password" with 32 bytes of data costs 11 + 32 = 43. A credential that uses up
    // the budget exactly still fits, and because of the test the subtraction below can't wrap
    // around.
    const size_t needed = strlen(id) + size;
    if (needed > left)
        return -E2BIG;
    const int r = write_file(id, data, size);
    if (r < 0)
        return log_debug_errno(r, "Failed to write credential '%s': %m", id);
    left -= needed;
    return 0;
}

// 1 or 0.
int CredentialWriter::exists(const char *id) const {
    // A symbolic link counts as present even if its target is missing. Errors other than ENOENT
    // come back negative, so callers wrap this in TRY.
    if (faccessat(directory.get(), id, F_OK, AT_SYMLINK_NOFOLLOW) >= 0)
        return 1;
    return errno == ENOENT ? 0 : log_debug_errno(errno, "Failed to test if credential %s exists: %m", id);
}

// A server behind a socket learns from the name of our end which credential is wanted.
static OwnedString name_of_client(const char *unit, const char *id) {
    // The address must fit into sun_path. On Linux that has 108 bytes; 24 go to the fixed text
    // with 16 digits and one to the end of the string, which leaves 83. The id may take 67 of
    // them, so at least 16 remain for the unit; an id of 10 leaves the unit 73. The random number
    // keeps the addresses of simultaneous connections apart.
    const size_t room = sizeof sockaddr_un::sun_path - strlen("@0123456789abcdef/unit//") - 1, hash = 16;
    const OwnedString short_id = shorten_name(id, room - hash);
    const OwnedString short_unit =
        short_id ? shorten_name(unit, room - strlen(short_id.get())) : OwnedString();
    return short_unit ? format_text("@%lx/unit/%s/%s", random_u64(), short_unit.get(), short_id.get())
                      : OwnedString();
}

// An id allows the path to be a socket and names our end of the connection. Callers that pass
// null, the stores and import(), read files alone.
int CredentialWriter::read(const char *path, const char *id, bool encrypted, Secret *ret) const {
    const OwnedString client = id ? name_of_client(unit, id) : OwnedString();
    if (id && !client)
        return -ENOMEM;
    OwnedFd place;
    // The path is resolved once, and the reading then goes through the descriptor found. Another
    // file put at the path in between can't be read by mistake.
    TRY(chase(path, nullptr, CHASE_TO_READ, nullptr, Out(place)));
    char *data;
    // Too large an input is an error rather than a shortened secret. Encrypted input is decoded
    // from Base64 here, but write() does the decryption.
    TRY(read_full_file_full(
        AT_FDCWD, ProcFdPath(place.get()), UINT64_MAX, encrypted ? ENCRYPTED_SIZE_MAX : PLAIN_SIZE_MAX,
        READ_FULL_FILE_WIPE | READ_FULL_FILE_FAIL_WHEN_LARGER | flag_if(encrypted, READ_FULL_FILE_UNBASE64) |
            flag_if(id, READ_FULL_FILE_SOCKET),
        client.get(), &data, &ret->size));
    ret->data.reset(data);
    return 0;
}

// First where the wanted kind is kept: nobody can use the cipher text of a credential.
int CredentialWriter::read_from_stores(const char *name, bool encrypted, Secret *ret) const {
    // Only the order of the stores changes between the two rounds, not how the file is read. An
    // encrypted credential is looked for in the encrypted stores, then in the plain ones, and is
    // decrypted in either case.
    for (const bool sealed : {encrypted, !encrypted}) {
        const OwnedStrings directories =
            TRY_NEW(credential_search_path(&params, sealed ? Stores::Encrypted : Stores::Trusted));
        for (const char *directory : each_string(directories)) {
            const OwnedString path = TRY_NEW(path_join(directory, name));
            const int r = read(path.get(), nullptr, encrypted, ret);
            // An error other than a missing file ends the search. Otherwise an unreadable file in
            // /etc would silently be replaced by one of lower rank from /usr/lib.
            if (r != -ENOENT)
                return r;
        }
    }
    return -ENOENT;
}

// From an absolute path, or a name in the stores.
int CredentialWriter::load(const char *id, const char *path, bool encrypted, bool may_be_missing) {
    // The result starts as -ENOENT, so a path that is neither absolute nor a valid credential name
    // is treated like a missing file.
    Secret secret;
    int r = -ENOENT;
    if (path_is_absolute(path))
        r = path_is_valid(path) ? read(path, id, encrypted, &secret) : -EINVAL;
    else if (credential_name_valid(path))
        r = read_from_stores(path, encrypted, &secret);
    // Only absence is forgiven. A file that exists but can't be read, or is too large, still makes
    // the whole set-up fail.
    if (r == -ENOENT && may_be_missing) {
        log_debug_errno(r, "Couldn't read inherited credential '%s', skipping: %m", path);
        return 0;
    }
    if (r < 0)
        return log_error_errno(r, "Failed to read credential '%s': %m", path);
    return write(id, secret.data.get(), secret.size, encrypted);
}

// The name begins with that of the source and goes on below its directory.
int CredentialWriter::load_entry(const char *name, const char *path, bool encrypted) {
    // Credentials lie flat in one directory, so slashes become underscores: "certs/tls/key.pem" is
    // stored as "certs_tls_key.pem".
    const OwnedString id = TRY_NEW(strjoin(name));
    std::replace(id.get(), id.get() + strlen(id.get()), '/', '_');
    // The negative value ends the walk and with it the set-up, although the message is only for
    // debugging.
    if (!credential_name_valid(id.get()))
        return log_debug_errno(-EINVAL, "Credential would get ID %s, which is not valid, refusing", id.get());
    // Different paths can give one id: "certs/a/b" and "certs/a_b" both become "certs_a_b". The
    // one that comes first stays.
    if (TRY(exists(id.get()))) {
        log_debug("Skipping credential with duplicated ID %s at %s", id.get(), path);
        return 0;
    }
    // The file may vanish between the listing of its directory and this read, so its absence is
    // accepted.
    return load(id.get(), path, encrypted, true);
}

int CredentialWriter::load_tree_or_file(const ExecLoadCredential &credential) {
    // A relative path names an entry in the stores and can't be a tree. Giving it -ENOTDIR sends
    // it down the same way as an absolute path to a file or socket.
    const bool is_path = path_is_absolute(credential.path);
    OwnedDirectory tree;
    const int r =
        is_path ? chase_and_opendir(credential.path, nullptr, CHASE_TO_READ, nullptr, Out(tree)) : -ENOTDIR;
    // A missing absolute path comes here as well, and load() decides about it. It is accepted if
    // the unit also sets a value under that id, which set() then writes as the default; a missing
    // name from the stores is accepted in any case.
    if (IN_SET(r, -ENOENT, -ENOTDIR))
        return load(credential.id, credential.path, credential.encrypted,
                    !is_path || hashmap_contains(context.set_credentials, credential.id));
    if (r < 0)
        return log_error_errno(r, "Failed to open '%s': %m", credential.path);

    auto load_one = [&](const char *name, const struct dirent64 *entry) {
        if (!IN_SET(entry->d_type, DT_REG, DT_SOCK))
            return 0;
        // The walk starts with the id as its path, so cutting off the id leaves the part below the
        // source. With id "certs" and source "/etc/tls", the name "certs/a/b.pem" leads to
        // "/etc/tls/a/b.pem" and the id "certs_a_b.pem".
        const OwnedString path = TRY_NEW(path_join(credential.path, name + strlen(credential.id)));
        return load_entry(name, path.get(), credential.encrypted);
    };
    using LoadOne = decltype(load_one);
    // The walker takes a plain function, which can't capture anything, so load_one travels through
    // the userdata pointer.
    const RecurseDirFunc visit = [](RecurseDirEvent event, const char *name, int, int,
                                    const struct dirent64 *entry, const struct statx *, void *userdata) {
        return event == RECURSE_DIR_ENTRY ? (*static_cast<LoadOne *>(userdata))(name, entry)
                                          : RECURSE_DIR_CONTINUE;
    };
    constexpr unsigned any_depth = RECURSE_DIR_DEFAULT_DEPTH - 1;
    // Sorting makes it predictable which of two files with the same id comes first. The type has
    // to be ensured because some file systems don't report it in the listing, and load_one would
    // skip such entries.
    return recurse_dir(dirfd(tree.get()), credential.id, 0, any_depth,
                       RECURSE_DIR_SORT | RECURSE_DIR_IGNORE_DOT | RECURSE_DIR_ENSURE_TYPE, visit, &load_one);
}

// Takes every match of the pattern in each directory of the stores and keeps the file's own name
// as the id. A pattern without a match is no error, but a match that can't be read ends the
// import.
int CredentialWriter::import(const char *glob, Stores stores) {
    const bool encrypted = stores == Stores::Encrypted;
    const OwnedStrings directories = TRY_NEW(credential_search_path(&params, stores));
    for (char **directory = directories.get(); *directory; directory++) {
        const OwnedString pattern = TRY_NEW(path_join(*directory, glob));
        glob_t matches = {};
        // Set up before the search, so that the matches are released on every way out of this
        // round.
        const OnExit free_matches([&] { globfree(&matches); });
        int r = safe_glob(pattern.get(), 0, &matches);
        if (r == -ENOENT)
            continue;
        TRY(r);
        for (size_t i = 0; i < matches.gl_pathc; i++) {
            const char *path = matches.gl_pathv[i];
            Secret secret;
            OwnedString id;
            r = read(path, nullptr, encrypted, &secret);
            if (r < 0)
                return log_debug_errno(r, "Failed to read credential '%s': %m", path);
            r = path_extract_filename(path, Out(id));
            if (r < 0)
                return log_debug_errno(r, "Failed to extract filename from '%s': %m", path);
            TRY(write(id.get(), secret.data.get(), secret.size, encrypted));
        }
    }
    return 0;
}

// Only what nobody loaded.
int CredentialWriter::set(const ExecSetCredential &credential) {
    // A value in the settings is thus a default for a loaded or imported credential. When a later
    // command of the unit fills the same directory again, the value written first stays.
    return TRY(exists(credential.id))
               ? 0
               : write(credential.id, credential.data, credential.size, credential.encrypted);
}

// The order of the three loops is the ranking of the sources: set() tests what the others have
// left in the directory, so it must come last.
int CredentialWriter::fill(const char *path) {
    directory.reset(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!directory)
        return -errno;
    // An earlier command of the unit may have filled this directory and left it read-only.
    TRY(fd_acl_make_writable(directory.get()));
    for (const ExecLoadCredential *credential : values<ExecLoadCredential>(context.load_credentials))
        TRY(load_tree_or_file(*credential));
    for (const char *glob : values<char>(context.import_credentials))
        for (Stores stores : {Stores::Trusted, Stores::Encrypted})
            TRY(import(glob, stores));
    for (const ExecSetCredential *credential : values<ExecSetCredential>(context.set_credentials))
        TRY(set(*credential));
    TRY(fd_acl_make_read_only(directory.get()));
    // The user needs read permission to list the directory and execute permission to enter it.
    // This follows the change to read-only so that the entry is added to the final permissions.
    return let_user(directory.get(), ACL_READ | ACL_EXECUTE);
}

// ---- Setting the directory up ----

namespace {

enum class Workspace { OwnNamespace, Shared }; // in the shared one a mount may be left, or none possible

// Carries what both ways of setting up share, so that the child and this process can run the same
// steps. The pointers and references belong to exec_setup_credentials().
struct CredentialSetUp {
    const ExecContext &context;
    const ExecParameters &params;
    const char *unit;
    uid_t uid;
    gid_t gid;
    const char *final;

    int run(const char *workspace, Workspace kind) const; // 1: there are credentials

private:
    int bind_final(const char *workspace) const;
    int mount_workspace(const char *workspace, Workspace kind, bool final_is_mounted) const;
    int publish(const char *workspace, bool final_is_mounted) const;
};

} // namespace

// A bind remount changes the flags of this one mount, not of the file system. The same files can
// be writable in the workspace while they are read-only at their final place.
static int remount(const char *path, bool read_only) {
    return mount_verbose_full(LOG_DEBUG, nullptr, path, nullptr,
                              MS_BIND | MS_REMOUNT | credentials_fs_mount_flags(read_only), nullptr, false);
}

// Two calls are needed, as the kernel ignores other flags while it makes a bind mount.
int CredentialSetUp::bind_final(const char *workspace) const {
    TRY(mount_verbose_full(LOG_DEBUG, final, workspace, nullptr, MS_BIND | MS_REC, nullptr, false));
    return remount(workspace, false);
}

// 1: something is mounted there, 0: it isn't allowed.
int CredentialSetUp::mount_workspace(const char *workspace, Workspace kind, bool final_is_mounted) const {
    // In a namespace of our own this isn't asked: /dev/shm is normally a mount point already, and
    // would be mistaken for a workspace left by an earlier run.
    if (kind == Workspace::Shared && TRY(path_is_mount_point(workspace, nullptr, 0)) > 0)
        return 1;
    // An earlier command has published its directory. Binding it here lets the writer add to the
    // same file system.
    if (final_is_mounted) {
        TRY(bind_final(workspace));
        return 1;
    }
    if (mount_credentials_fs(workspace, DIRECTORY_SIZE_MAX, false) >= 0)
        return 1;
    // Without a new file system, the plain directory at the final place is bound instead. If that
    // is forbidden in the shared workspace, 0 makes run() write to the final directory directly;
    // in the child the error goes back and ends as REFUSED.
    const int r = bind_final(workspace);
    if (r < 0 && !(kind == Workspace::Shared && ERRNO_IS_PRIVILEGE(r)))
        return r;
    return r >= 0;
}

int CredentialSetUp::publish(const char *workspace, bool final_is_mounted) const {
    // Writes through a bind have reached the published directory already, so only the second mount
    // has to go. An empty workspace is dropped, and 0 tells that there are no credentials.
    if (final_is_mounted || TRY(dir_is_empty_at(AT_FDCWD, workspace, false)) > 0) {
        TRY(umount_verbose(LOG_DEBUG, workspace, MNT_DETACH | UMOUNT_NOFOLLOW));
        return final_is_mounted;
    }
    // Read-only comes before the move, so the unit can't find a writable directory. The move then
    // shows the complete content in one step.
    TRY(remount(workspace, true));
    TRY(mount_verbose_full(LOG_DEBUG, workspace, final, nullptr, MS_MOVE, nullptr, false));
    return 1;
}

int CredentialSetUp::run(const char *workspace, Workspace kind) const {
    const bool final_is_mounted = TRY(path_is_mount_point(final, nullptr, 0)) > 0;
    const bool is_mounted = TRY(mount_workspace(workspace, kind, final_is_mounted)) > 0;
    const char *filled = is_mounted ? workspace : final;
    (void) label_fix_full(AT_FDCWD, filled, final, {});
    {
        // The files may be given to the user only on a mount. The surrounding block ends the
        // writer, and closes its directory, before the mount is published.
        CredentialWriter writer{context, params, unit,
                                uid,     gid,    is_mounted ? Ownership::MayChange : Ownership::Keep};
        TRY(writer.fill(filled));
    }
    if (is_mounted)
        return publish(workspace, final_is_mounted);
    // Without a mount the files lie in the plain directory, and the unit's user must be able to
    // pass through its parent. That may have existed with another mode, which make_directory()
    // leaves alone.
    OwnedString parent;
    TRY(path_extract_directory(final, Out(parent)));
    return chmod(parent.get(), 0755) < 0 ? -errno : 1;
}

static int make_directory(const char *path, mode_t mode) {
    const int r = mkdirat_label(AT_FDCWD, path, mode);
    return r == -EEXIST ? 0 : r;
}

// The workspace sits below a directory with mode 0700, so other users can't reach it while it is
// filled. Its removal fails if a mount is left on it, and mount_workspace() takes up such a mount
// the next time.
static int set_up_without_namespace(const CredentialSetUp &set_up, const char *prefix) {
    const OwnedString parent = TRY_NEW(path_join(prefix, "corvane/temporary-credentials")),
                      workspace = TRY_NEW(path_join(parent.get(), set_up.unit));
    TRY(make_directory(parent.get(), 0700));
    TRY(make_directory(workspace.get(), 0700));
    const OnExit remove_workspace([&] { (void) rmdir(workspace.get()); });
    return set_up.run(workspace.get(), Workspace::Shared);
}

namespace {
enum SetUpStatus : int { EMPTY, FAILED, MOUNTED, REFUSED }; // how the child below ends
} // namespace

// Mounts below /dev stay with this process; the finished directory goes to everybody.
static SetUpStatus mount_for_everybody(const CredentialSetUp &set_up) {
    // As a slave, /dev still receives mounts from outside but passes none back, so the work on
    // /dev/shm stays hidden. The final directory isn't below /dev and keeps its own propagation.
    int r = mount_verbose_full(LOG_DEBUG, nullptr, "/dev", nullptr, MS_SLAVE | MS_REC, nullptr, false);
    if (r >= 0)
        r = set_up.run("/dev/shm", Workspace::OwnNamespace);
    return r > 0 ? MOUNTED : r == 0 ? EMPTY : ERRNO_IS_PRIVILEGE(r) ? REFUSED : FAILED;
}

// Returns 0 also when there are no credentials, and then touches nothing. With credentials but no
// runtime prefix there is no place for them, which is an error.
int exec_setup_credentials(const ExecContext *c, const ExecParameters *p, const char *unit, uid_t uid,
                           gid_t gid) {
    check(c);
    check(p);
    check(unit);
    if (!exec_context_has_credentials(c))
        return 0;
    const char *prefix = runtime_prefix(p);
    if (!prefix)
        return -EINVAL;
    const OwnedString parent = TRY_NEW(path_join(prefix, "credentials")),
                      final = TRY_NEW(path_join(parent.get(), unit));
    // Commands of a unit may start together, and each removes what stays empty.
    int r;
    // Between making the directory and getting its lock, another command may have removed it as
    // empty. The lock then reports -ENOENT and both directories are made again.
    do {
        TRY(make_directory(parent.get(), 0755));
        r = xopenat_lock(AT_FDCWD, final.get(), O_RDONLY | O_DIRECTORY | O_CREAT | O_CLOEXEC, XOPEN_LABEL,
                         0700, LOCK_TYPE_BSD, LOCK_EX);
    } while (r == -ENOENT);
    // Keeps the lock until the function returns, past the last rmdir(), so that no other command
    // sees a half-finished state.
    const OwnedFd turn(TRY(r));

    const CredentialSetUp set_up{*c, *p, unit, uid, gid, final.get()};
    constexpr char name[] = "(cv-mkdcreds)";
    pid_t child;
    r = safe_fork(name, FORK_DEATHSIG_SIGTERM | FORK_NEW_MOUNTNS, &child);
    if (r == 0)
        _exit(mount_for_everybody(set_up));
    // If the namespace is refused or not supported, work goes on below without a child. Other
    // failures to fork are final.
    if (r < 0 && !ERRNO_IS_NOT_SUPPORTED(r) && !ERRNO_IS_PRIVILEGE(r))
        return r;
    // EMPTY needs nothing more than the rmdir() at the end, which fails without harm on a
    // directory that is mounted or has files in it.
    const int status = r < 0 ? REFUSED : wait_for_terminate_and_check(name, child, {});
    if (status < 0 || status == FAILED)
        return -EPROTO;
    // In many containers mounts don't pass from one namespace to another.
    if (status == REFUSED || (status == MOUNTED && TRY(path_is_mount_point(final.get(), nullptr, 0)) == 0))
        TRY(set_up_without_namespace(set_up, prefix));
    (void) rmdir(final.get()); // when there was nothing to write
    return 0;
}
