/*
 * Keeps the records of shared temporary directories and namespace sockets in a table of the
 * manager, counts their users and carries them over a reload. A unit acquires a record by id,
 * which finds or creates it, and gives it back by unref or destroy; the last reference frees the
 * record. Over a reload each record becomes one line, with its sockets duplicated into a
 * descriptor set. Records read back have no references until a unit acquires them, so the vacuum
 * may run only after the units have had their chance.
 */
#include "core/execution/shared-runtime.h"

#include "basic/collections/key-hashing.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "core/execution/execution-queries.h"
#include "core/sandbox/private-folders.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

#include <algorithm>
#include <iterator>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- One record ----

// The record leaves the manager's table; directories stay.
static ExecSharedRuntime *release_record(ExecSharedRuntime *rt) {
    // Must come before the texts are freed, as the table uses rt->id itself as its key. A record
    // that never got into the table has no manager and skips this.
    if (rt->manager)
        hashmap_remove_value(rt->manager->exec_shared_runtime_by_id, rt->id, rt);
    for (char *text : {rt->id, rt->tmp_dir, rt->var_tmp_dir})
        free(text);
    safe_close_pair(rt->netns_storage_socket);
    safe_close_pair(rt->ipcns_storage_socket);
    free(rt);
    return nullptr;
}
using OwnedRecord = Owned<ExecSharedRuntime, release_record>;

// The length lets the id be cut from the front of a longer line. Null means that memory ran out.
static OwnedRecord new_record(const char *id, size_t id_length) {
    OwnedString copy(strndup(id, id_length));
    OwnedRecord rt(copy ? allocate_zeroed<ExecSharedRuntime>() : nullptr);
    // Zeroed memory would make the sockets descriptor 0, which is a valid one that release_record
    // would close. -EBADF marks them as not open.
    if (rt) {
        *rt = {.netns_storage_socket = {-EBADF, -EBADF}, .ipcns_storage_socket = {-EBADF, -EBADF}};
        rt->id = copy.release();
    }
    return rt;
}

static int add_to_manager(Manager *m, ExecSharedRuntime *rt) {
    // The manager is set only after this succeeds, so releasing a record that was refused doesn't
    // touch the table.
    TRY(hashmap_ensure_put(&m->exec_shared_runtime_by_id, &string_hash_ops, rt->id, rt));
    rt->manager = m;
    return 0;
}

ExecSharedRuntime *exec_shared_runtime_unref(ExecSharedRuntime *rt) {
    if (!rt)
        return nullptr;
    check(rt->n_ref > 0);
    // The result is null in either case, so a caller can assign it to its own pointer.
    return --rt->n_ref > 0 ? nullptr : release_record(rt);
}

// Only one that is as good as new: at most the folder for the files is in there. On some disks a folder stays
// as large as it once was, and the kernel takes long to see that it is empty.
static bool remove_unused_directory(const char *directory) {
    constexpr off_t USUAL_SIZE = 4096;
    // This path is no directory of the unit's own, so it counts as done and is left in place.
    if (path_equal(directory, "/run/corvane/empty"))
        return true;
    struct stat status;
    // rmdir takes only empty folders, so no files are lost here. If "tmp" is left, being larger or
    // not empty, the rmdir of its parent fails too and the caller learns that the tree is still
    // there.
    if (const OwnedString inner = path_join(directory, "tmp");
        inner && lstat(inner.get(), &status) >= 0 && status.st_size <= USUAL_SIZE)
        (void) rmdir(inner.get());
    return rmdir(directory) >= 0;
}

ExecSharedRuntime *exec_shared_runtime_destroy(ExecSharedRuntime *rt) {
    if (!rt)
        return nullptr;
    check(rt->n_ref > 0);
    if (--rt->n_ref > 0)
        return nullptr;
    // A process for each would hold the manager up when many services end at once.
    for (char **directory : {&rt->tmp_dir, &rt->var_tmp_dir})
        if (*directory && !remove_unused_directory(*directory)) {
            // The pointer is cleared after this, so that release_record doesn't free the path
            // handed over here.
            remove_tree_later(*directory);
            *directory = nullptr;
        }
    return release_record(rt);
}

void exec_shared_runtime_vacuum(Manager *m) {
    check(m);
    // release_record takes the current entry out of the table during the walk, so the iteration
    // has to allow for that. The directories stay.
    for (ExecSharedRuntime *rt : values<ExecSharedRuntime>(m->exec_shared_runtime_by_id))
        if (rt->n_ref == 0)
            release_record(rt);
}

// ---- Acquiring ----

static void remove_new_directory(char *&directory) {
    if (directory)
        (void) remove_unused_directory(directory);
    // The caller's own pointer is cleared as well, or release_record would free the text a second
    // time.
    free(directory);
    directory = nullptr;
}

static bool needs_directories(const ExecContext *c) {
    const auto is_hidden = [&](const char *path) {
        return prefixed_path_strv_contains(const_cast<strv_view>(c->inaccessible_paths), path);
    };
    // The directories are made as a pair, so they are spared only if both places are hidden: /tmp
    // together with /var is enough, /tmp alone is not.
    return c->private_tmp && !(is_hidden("/tmp") && (is_hidden("/var/tmp") || is_hidden("/var")));
}

static int new_pair(int pair[2]) {
    return socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, pair) < 0 ? -errno : 0;
}

// May be called again on the same record, since each part is made only if missing. When a later
// step fails, the parts made before stay in the record.
int exec_shared_runtime_complete(ExecSharedRuntime *rt, const ExecContext *c) {
    if (needs_directories(c) && !rt->tmp_dir)
        TRY(setup_tmp_dirs(rt->id, &rt->tmp_dir, &rt->var_tmp_dir));
    if (exec_needs_network_namespace(c) && rt->netns_storage_socket[0] < 0)
        TRY(new_pair(rt->netns_storage_socket));
    if (exec_needs_ipc_namespace(c) && rt->ipcns_storage_socket[0] < 0)
        TRY(new_pair(rt->ipcns_storage_socket));
    return 0;
}

int exec_shared_runtime_acquire(Manager *m, const ExecContext *c, const char *id, bool create,
                                ExecSharedRuntime **ret) {
    check(m);
    check(id);
    check(ret);
    if (auto *known = hashmap_get<ExecSharedRuntime>(m->exec_shared_runtime_by_id, id)) {
        // Completed before it is counted, so a failure leaves the number of references as it was.
        // Without a context the record is taken as it stands.
        if (c)
            TRY(exec_shared_runtime_complete(known, c));
        known->n_ref++;
        *ret = known;
        return 1;
    }
    *ret = nullptr;
    if (!create)
        return 0;
    // A context may be null only for a lookup: with create set and no known record it is required.
    check(c);
    if (!(exec_needs_network_namespace(c) || exec_needs_ipc_namespace(c) || c->private_tmp))
        return 0;

    OwnedRecord rt = TRY_NEW(new_record(id, strlen(id)));
    // Declared after rt, so on a failure it runs first, while the record and its paths still
    // exist. It has to be dismissed before rt is released below, as it reaches the paths through
    // rt.
    OnExit remove_directories([&] {
        remove_new_directory(rt->tmp_dir);
        remove_new_directory(rt->var_tmp_dir);
    });
    TRY(exec_shared_runtime_complete(rt.get(), c));
    TRY(add_to_manager(m, rt.get()));
    remove_directories.dismiss();
    rt->n_ref = 1;
    *ret = rt.release();
    return 1;
}

// ---- Over a reload of the manager ----

// The fields of a line, in the order in which they stand there. All but the id may be missing.
struct RecordField {
    // Holds the "=" too, so the value begins right after it. Of text and pair exactly one is set
    // in each entry, and end picks the socket of the pair.
    const char *key;
    char *ExecSharedRuntime::*text;
    int (ExecSharedRuntime::*pair)[2];
    int end;
};
// Writer and reader both walk this table, so its order is part of the format of the line.
static constexpr RecordField fields[] = {
    {"tmp-dir=", &ExecSharedRuntime::tmp_dir, nullptr, 0},
    {"var-tmp-dir=", &ExecSharedRuntime::var_tmp_dir, nullptr, 0},
    {"netns-socket-0=", nullptr, &ExecSharedRuntime::netns_storage_socket, 0},
    {"netns-socket-1=", nullptr, &ExecSharedRuntime::netns_storage_socket, 1},
    {"ipcns-socket-0=", nullptr, &ExecSharedRuntime::ipcns_storage_socket, 0},
    {"ipcns-socket-1=", nullptr, &ExecSharedRuntime::ipcns_storage_socket, 1},
};

static int write_record(const ExecSharedRuntime *rt, FILE *f, FDSet *fds) {
    OwnedString line = TRY_NEW(strjoin(rt->id));
    for (const RecordField &field : fields) {
        if (field.text) {
            if (const char *text = rt->*field.text)
                TRY_NEW(strextend(InOut(line), " ", field.key, text));
        } else if (const int fd = (rt->*field.pair)[field.end]; fd >= 0)
            TRY(strextendf(InOut(line), " %s%i", field.key, TRY(fdset_put_dup(fds, fd))));
    }
    return serialize_item(f, "exec-runtime", line.get());
}

int exec_shared_runtime_serialize(Manager *m, FILE *f, FDSet *fds) {
    check(m);
    check(f);
    check(fds);
    for (const ExecSharedRuntime *rt : values<ExecSharedRuntime>(m->exec_shared_runtime_by_id))
        TRY(write_record(rt, f, fds));
    return 0;
}

static int read_field(ExecSharedRuntime *rt, const RecordField &field, const char *value, FDSet *fds) {
    if (field.text)
        return free_and_strdup(&(rt->*field.text), value) < 0 ? log_oom() : 0;
    // Fetched before the old end is closed, so a bad value leaves the record as it was.
    const int fd = TRY(deserialize_fd(fds, value));
    int &end = (rt->*field.pair)[field.end];
    safe_close(end);
    end = fd;
    return 0;
}

int exec_shared_runtime_deserialize_one(Manager *m, const char *value, FDSet *fds) {
    check(m);
    check(value);
    check(fds);
    size_t length = strcspn(value, " ");
    OwnedRecord rt = new_record(value, length);
    if (!rt)
        return log_oom();
    // A word that is none of the fields to come ends the line.
    const RecordField *next = fields;
    while (value[length] == ' ') {
        value += length + 1;
        length = strcspn(value, " ");
        // The search only moves forward, which passes over missing fields. After "var-tmp-dir=" a
        // "tmp-dir=" is no longer found and ends the line, but the record is kept with what was
        // read so far.
        while (next != std::end(fields) && !startswith(value, next->key))
            next++;
        if (next == std::end(fields))
            break;
        const size_t key_length = strlen(next->key);
        // For "tmp-dir=/x" the word has 10 characters and the key 8, so the 2 of "/x" are copied.
        const OwnedString text(strndup(value + key_length, length - key_length));
        if (!text)
            return log_oom();
        TRY(read_field(rt.get(), *next++, text.get(), fds));
    }
    // On failure the record is released on return: its sockets are closed, but its directories
    // stay.
    const int r = add_to_manager(m, rt.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to add exec-runtime: %m");
    (void) rt.release(); // a unit claims it, or the vacuum takes it
    return 0;
}

int exec_shared_runtime_deserialize_compat(Unit *u, const char *key, const char *value, FDSet *fds) {
    check(u && u->manager);
    check(key && value);
    check(fds);
    if (!u->id) {
        log_unit_debug(u, "Invocation ID not found. Dropping runtime parameter.");
        return 0;
    }
    const RecordField *field =
        std::find_if(std::begin(fields), std::end(fields), [&](const RecordField &known) {
            // Here the key comes without "=", so that must be all that is left: "tmp-dir" matches,
            // while "netns-socket-" leaves "0=" and doesn't.
            const char *rest = startswith(known.key, key);
            return rest && streq(rest, "=");
        });
    if (field == std::end(fields) || field->pair == &ExecSharedRuntime::ipcns_storage_socket)
        return 0; // the older form has no such line

    Manager *m = u->manager;
    auto *known = hashmap_get<ExecSharedRuntime>(m->exec_shared_runtime_by_id, u->id);
    // Each line brings one field only. The first one for a unit makes the record, and later ones
    // find it in the table and add to it.
    OwnedRecord added = known ? OwnedRecord() : new_record(u->id, strlen(u->id));
    if (!known && !added)
        return log_oom();
    int r = read_field(known ? known : added.get(), *field, value, fds);
    // A text fails only for lack of memory, which is passed on. A bad descriptor just gives 0, and
    // a record made for it is released.
    if (r < 0)
        return field->text ? r : 0;
    if (!added)
        return 1;
    r = add_to_manager(m, added.get());
    if (r < 0) {
        log_unit_debug_errno(u, r, "Failed to put runtime parameter to manager's storage: %m");
        return 0;
    }
    (void) added.release();
    return 1;
}
