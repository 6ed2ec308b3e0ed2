/*
 * Wraps the bpf() system call to build small programs, load them into the kernel, attach them to
 * the directory of a control group and pin them, and to create and read maps. A program gathers
 * instructions until kernel_fd is valid; from then on loading it again does nothing. attached_path
 * records both the place of attachment and the duty to detach: attaching and deserializing set it,
 * detaching and serializing clear it. Serializing thus hands a live attachment to the next process
 * through a text line and a descriptor. The last part opens libbpf on demand, and its sym_
 * pointers mustn't be called before dlopen_bpf() has succeeded.
 */
#include "shared/confinement/bpf-programs.h"

#include "basic/io/descriptor.h"
#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-escape.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

// Programs are told apart by their address, so two objects for the same kernel program are two
// entries.
const hash_ops bpf_program_hash_ops = {trivial_hash_func, trivial_compare_func,
                                       untyped_free<bpf_program_free>, nullptr};

// Types without a name here don't belong to control groups.
static constexpr NameTable<int, BPF_SK_REUSEPORT_SELECT_OR_MIGRATE + 3> attach_types{{
    {BPF_CGROUP_INET_INGRESS, "ingress"},
    {BPF_CGROUP_INET_EGRESS, "egress"},
    {BPF_CGROUP_INET_SOCK_CREATE, "sock_create"},
    {BPF_CGROUP_SOCK_OPS, "sock_ops"},
    {BPF_CGROUP_DEVICE, "device"},
    {BPF_CGROUP_INET4_BIND, "bind4"},
    {BPF_CGROUP_INET6_BIND, "bind6"},
    {BPF_CGROUP_INET4_CONNECT, "connect4"},
    {BPF_CGROUP_INET6_CONNECT, "connect6"},
    {BPF_CGROUP_INET4_POST_BIND, "post_bind4"},
    {BPF_CGROUP_INET6_POST_BIND, "post_bind6"},
    {BPF_CGROUP_UDP4_SENDMSG, "sendmsg4"},
    {BPF_CGROUP_UDP6_SENDMSG, "sendmsg6"},
    {BPF_CGROUP_SYSCTL, "sysctl"},
    {BPF_CGROUP_UDP4_RECVMSG, "recvmsg4"},
    {BPF_CGROUP_UDP6_RECVMSG, "recvmsg6"},
    {BPF_CGROUP_GETSOCKOPT, "getsockopt"},
    {BPF_CGROUP_SETSOCKOPT, "setsockopt"},
}};
DEFINE_NAMES_WITH_GAPS(bpf_cgroup_attach_type, int, attach_types);

// Turns the -1 and errno of the system call into a negative error; other results are 0 or a new
// descriptor. The whole union is passed, and the kernel refuses stray bytes in fields that a
// command doesn't use, so callers start from a zeroed one.
static int call(bpf_cmd command, bpf_attr &attributes) {
    const long r = syscall(__NR_bpf, command, &attributes, sizeof attributes);
    return r < 0 ? -errno : static_cast<int>(r);
}
// The kernel takes pointers as 64-bit numbers whatever the word size; going through uintptr_t
// fills the upper half with zeros on 32-bit machines.
static uint64_t address(const void *pointer) { return reinterpret_cast<uintptr_t>(pointer); }

// ---- Programs ----

int bpf_program_new(uint32_t prog_type, const char *prog_name, BPFProgram **ret) {
    check(ret);
    OwnedString name;
    if (prog_name) {
        // The limit of 16 includes the terminating zero: 15 characters pass, 16 are refused rather
        // than cut.
        if (strlen(prog_name) >= BPF_OBJ_NAME_LEN)
            return -ENAMETOOLONG;
        name = OwnedString(TRY_NEW(strdup(prog_name)));
    }
    BPFProgram *p = TRY_NEW(allocate_zeroed<BPFProgram>());
    // Zeroed memory would say descriptor 0, which is a valid one; the tests for kernel_fd >= 0
    // need a negative number to mean "not loaded".
    p->kernel_fd = -EBADF;
    p->prog_type = prog_type;
    p->prog_name = name.release();
    *ret = p;
    return 0;
}

BPFProgram *bpf_program_free(BPFProgram *p) {
    if (!p)
        return nullptr;
    // Detaching names the program by kernel_fd, so it has to come before the descriptor is closed.
    // A failure is ignored, and the object goes away regardless.
    if (p->attached_path)
        (void) bpf_program_cgroup_detach(p);
    safe_close(p->kernel_fd);
    free(p->prog_name);
    free(p->instructions);
    free(p->attached_path);
    free(p);
    return nullptr;
}

// The kernel also reads some of these fields as requests for more data, so they have to be zero
// beforehand. Fields that an older kernel doesn't know stay zero.
static int read_info(int fd, bpf_prog_info *ret) {
    *ret = {};
    bpf_attr attributes = {};
    attributes.info.bpf_fd = static_cast<uint32_t>(fd);
    attributes.info.info_len = sizeof *ret;
    attributes.info.info = address(ret);
    return call(BPF_OBJ_GET_INFO_BY_FD, attributes);
}

int bpf_program_new_from_bpffs_path(const char *path, BPFProgram **ret) {
    check(path);
    check(ret);
    OwnedBPFProgram p;
    // The type isn't known until the pinned program is open, so it starts as unspecified and is
    // filled in from what the kernel reports.
    TRY(bpf_program_new(BPF_PROG_TYPE_UNSPEC, nullptr, Out(p)));
    TRY(bpf_program_load_from_bpf_fs(p.get(), path));
    bpf_prog_info info;
    TRY(read_info(p->kernel_fd, &info));
    p->prog_type = info.type;
    *ret = p.release();
    return 0;
}

int bpf_program_add_instructions(BPFProgram *p, const bpf_insn *insns, size_t count) {
    check(p);
    // The kernel has its own copy after loading, and instructions added here would never reach it.
    if (p->kernel_fd >= 0)
        return -EBUSY;
    TRY_NEW(greedy_realloc_append(p->instructions, p->n_instructions, insns, count));
    return 0;
}

int bpf_program_load_kernel(BPFProgram *p, char *log_buf, size_t log_size) {
    check(p);
    // Loading twice counts as success; the log is cleared so that the caller doesn't take old
    // bytes for the verifier's text.
    if (p->kernel_fd >= 0) {
        if (log_size > 0)
            memset(log_buf, 0, log_size);
        return 0;
    }
    bpf_attr attributes = {};
    attributes.prog_type = p->prog_type;
    attributes.insns = address(p->instructions);
    attributes.insn_cnt = static_cast<uint32_t>(p->n_instructions);
    // Some kernel helpers can be called only by programs that declare a license compatible with
    // the GPL.
    attributes.license = address("GPL");
    // 1 asks the verifier for its text, 0 for none. It follows the buffer, because the kernel
    // refuses a buffer together with level 0.
    attributes.log_level = log_buf != nullptr;
    attributes.log_buf = address(log_buf);
    attributes.log_size = static_cast<uint32_t>(log_size);
    if (p->prog_name)
        strscpy(attributes.prog_name, p->prog_name);
    // On failure kernel_fd stays negative, so the caller can load again, for instance with a log
    // buffer to learn the reason.
    p->kernel_fd = TRY(call(BPF_PROG_LOAD, attributes));
    return 0;
}

// Fills in just the descriptor; the type and the instructions stay as they were, which is why
// bpf_program_new_from_bpffs_path() asks for the type afterwards.
int bpf_program_load_from_bpf_fs(BPFProgram *p, const char *path) {
    check(p);
    check(path);
    if (p->kernel_fd >= 0)
        return -EBUSY;
    bpf_attr attributes = {};
    attributes.pathname = address(path);
    p->kernel_fd = TRY(call(BPF_OBJ_GET, attributes));
    return 0;
}

int bpf_program_cgroup_attach(BPFProgram *p, int type, const char *path, uint32_t flags) {
    check(p);
    check(type >= 0);
    check(path);
    if (!IN_SET(flags, 0u, BPF_F_ALLOW_OVERRIDE, BPF_F_ALLOW_MULTI))
        return -EINVAL;
    // One object stands for one attachment. Repeating the same request with flags 0 or
    // BPF_F_ALLOW_MULTI returns 0 without a system call, while another path, type or flag gives
    // -EBUSY until the program is detached.
    if (p->attached_path) {
        if (!path_equal(p->attached_path, path) || p->attached_type != type || p->attached_flags != flags)
            return -EBUSY;
        if (flags != BPF_F_ALLOW_OVERRIDE) // there another program may have taken its place
            return 0;
    }
    TRY(bpf_program_load_kernel(p, nullptr, 0));
    // Copied before attaching, so that nothing can fail between the kernel's success and the
    // record of it. It also keeps the text alive if the caller passed attached_path itself, which
    // is freed below.
    OwnedString copy(TRY_NEW(strdup(path)));
    const OwnedFd directory(open(path, O_DIRECTORY | O_RDONLY | O_CLOEXEC));
    if (directory.get() < 0)
        return -errno;
    bpf_attr attributes = {};
    attributes.attach_type = static_cast<uint32_t>(type);
    attributes.target_fd = static_cast<uint32_t>(directory.get());
    attributes.attach_bpf_fd = static_cast<uint32_t>(p->kernel_fd);
    attributes.attach_flags = flags;
    TRY(call(BPF_PROG_ATTACH, attributes));
    free(p->attached_path);
    p->attached_path = copy.release();
    p->attached_type = type;
    p->attached_flags = flags;
    return 0;
}

int bpf_program_cgroup_detach(BPFProgram *p) {
    check(p);
    // Lets a caller tell "was not attached" from a failure of the kernel.
    if (!p->attached_path)
        return -EUNATCH;
    const OwnedFd directory(open(p->attached_path, O_DIRECTORY | O_RDONLY | O_CLOEXEC));
    if (directory.get() < 0 && errno != ENOENT) // a group takes its programs along
        return -errno;
    if (directory.get() >= 0) {
        bpf_attr attributes = {};
        attributes.attach_type = static_cast<uint32_t>(p->attached_type);
        attributes.target_fd = static_cast<uint32_t>(directory.get());
        // With BPF_F_ALLOW_MULTI a group can have several programs of one type, and the descriptor
        // picks the one to remove. If this fails the path is kept, so detaching can be tried
        // again.
        attributes.attach_bpf_fd = static_cast<uint32_t>(p->kernel_fd);
        TRY(call(BPF_PROG_DETACH, attributes));
    }
    free(p->attached_path);
    p->attached_path = nullptr;
    return 0;
}

// The pinned file holds its own reference: the program stays loaded after prog_fd is closed, until
// the file is removed. An existing file isn't replaced but gives -EEXIST.
int bpf_program_pin(int prog_fd, const char *bpffs_path) {
    check(bpffs_path);
    bpf_attr attributes = {};
    attributes.pathname = address(bpffs_path);
    attributes.bpf_fd = static_cast<uint32_t>(prog_fd);
    return call(BPF_OBJ_PIN, attributes);
}

// The id is the same for all descriptors of one loaded program, so it can show whether two of them
// mean the same one.
int bpf_program_get_id_by_fd(int prog_fd, uint32_t *ret_id) {
    check(ret_id);
    bpf_prog_info info;
    TRY(read_info(prog_fd, &info));
    *ret_id = info.id;
    return 0;
}

// ---- Maps ----

int bpf_map_new(const char *name, bpf_map_type type, size_t key_size, size_t value_size, size_t max_entries,
                uint32_t flags) {
    check(name);
    bpf_attr attributes = {};
    attributes.map_type = type;
    attributes.key_size = static_cast<uint32_t>(key_size);
    attributes.value_size = static_cast<uint32_t>(value_size);
    attributes.max_entries = static_cast<uint32_t>(max_entries);
    attributes.map_flags = flags;
    // The kernel refuses names with other characters, so "my-map" becomes "my_map". Long names are
    // cut to 15 characters, and the last byte stays zero from the initialization above.
    for (size_t i = 0; name[i] && i < sizeof attributes.map_name - 1; i++)
        attributes.map_name[i] = is_letter(name[i]) || is_digit(name[i]) || name[i] == '.' ? name[i] : '_';
    return call(BPF_MAP_CREATE, attributes);
}

// The kernel takes the sizes from the map and not from the caller, so both buffers must be at
// least as large as the map was created with.
static int map_element(bpf_cmd command, int fd, const void *key, void *value) {
    bpf_attr attributes = {};
    attributes.map_fd = static_cast<uint32_t>(fd);
    attributes.key = address(key);
    attributes.value = address(value);
    return call(command, attributes);
}
// The flags stay 0, which means that a missing key is added and an existing one is overwritten.
int bpf_map_update_element(int fd, const void *key, void *value) {
    return map_element(BPF_MAP_UPDATE_ELEM, fd, key, value);
}
int bpf_map_lookup_element(int fd, const void *key, void *value) {
    return map_element(BPF_MAP_LOOKUP_ELEM, fd, key, value);
}
// The field for the next key shares its place with the value in the kernel's union, so
// map_element() serves here too.
int bpf_map_next_key(int fd, const void *key, void *ret) {
    return map_element(BPF_MAP_GET_NEXT_KEY, fd, key, ret);
}
// Returns a new descriptor that the caller has to close.
int bpf_map_open_by_id(uint32_t id) {
    bpf_attr attributes = {};
    attributes.map_id = id;
    return call(BPF_MAP_GET_FD_BY_ID, attributes);
}

// ---- Handing attachments on: "12 device /sys/fs/cgroup/…" ----

int bpf_program_serialize_attachment(FILE *f, FDSet *fds, const char *key, BPFProgram *p) {
    if (!p || !p->attached_path)
        return 0;
    // Escaping keeps blanks and line breaks in the path from breaking up the line.
    const OwnedString path(TRY_NEW(cescape(p->attached_path)));
    // The line carries the number of the duplicate in the set; the program keeps its own
    // descriptor, which bpf_program_free() closes later.
    const int copy = fdset_put_dup(fds, p->kernel_fd);
    if (copy < 0)
        return log_error_errno(copy, "Failed to add BPF kernel fd to serialize: %m");
    TRY(serialize_item_format(f, key, "%i %s %s", copy, bpf_cgroup_attach_type_to_string(p->attached_type),
                              path.get()));
    // From now on the next program is responsible for it.
    free(p->attached_path);
    // Without a path, bpf_program_free() closes the descriptor but leaves the program attached.
    // Any failure above returns before this, with the duty to detach still here.
    p->attached_path = nullptr;
    return 0;
}

// Stops at the first failure: the programs written before it have given up their attachment, the
// others still have theirs.
int bpf_program_serialize_attachment_set(FILE *f, FDSet *fds, const char *key, Set *set) {
    for (BPFProgram *p : values<BPFProgram>(set))
        TRY(bpf_program_serialize_attachment(f, fds, key, p));
    return 0;
}

int bpf_program_deserialize_attachment(const char *v, FDSet *fds, BPFProgram **program) {
    check(v);
    check(program);
    OwnedString number, name, path;
    // Each call moves v behind the word it took. From "12 device /sys/fs/cgroup/a" come "12" and
    // "device", and v is left at the path, which is unescaped as a whole.
    if (TRY(extract_first_word(&v, Out(number))) == 0 || TRY(extract_first_word(&v, Out(name))) == 0 ||
        is_empty(v))
        return -EINVAL;
    const int fd = TRY(parse_fd(number.get())), type = TRY(bpf_cgroup_attach_type_from_string(name.get()));
    TRY(cunescape_length_with_prefix(v, strlen(v), nullptr, UnescapeFlags{}, Out(path)));

    OwnedBPFProgram p;
    TRY(bpf_program_new(BPF_PROG_TYPE_UNSPEC, nullptr, Out(p)));
    // Taking the descriptor out of the set makes the program its owner. The path is set after
    // this, so that a failure here frees a program that has nothing to detach.
    p->kernel_fd = TRY(fdset_remove(fds, fd));
    p->attached_path = path.release();
    p->attached_type = type;
    // What the caller had before is freed, and detached if it was attached, but not until the new
    // one is complete. *program must therefore be NULL or a valid program.
    bpf_program_free(*program);
    *program = p.release();
    return 0;
}

int bpf_program_deserialize_attachment_set(const char *v, FDSet *fds, Set **programs) {
    check(programs);
    // Has to be NULL, because bpf_program_deserialize_attachment() frees what it finds there.
    BPFProgram *p = nullptr;
    TRY(bpf_program_deserialize_attachment(v, fds, &p));
    return set_ensure_consume(programs, &bpf_program_hash_ops, p);
}

// ---- The optional library ----

#define FOR_EACH_COMMON_SYMBOL(use)                                                                          \
    use(bpf_link__destroy) use(bpf_link__fd) use(bpf_map__fd) use(bpf_map__name)                             \
        use(bpf_map__set_max_entries) use(bpf_map_update_elem) use(bpf_map_delete_elem)                      \
            use(bpf_map__set_inner_map_fd) use(bpf_object__open_skeleton) use(bpf_object__load_skeleton)     \
                use(bpf_object__attach_skeleton) use(bpf_object__detach_skeleton)                            \
                    use(bpf_object__destroy_skeleton) use(bpf_program__attach_cgroup)                        \
                        use(bpf_program__attach_lsm) use(bpf_program__name) use(libbpf_set_print)            \
                            use(libbpf_get_error)

// Takes the type from the declaration in the header, so the two can't drift apart.
#define DEFINE_SYMBOL(name) decltype(sym_##name) sym_##name;
// These four stay out of the common list, since dlopen_bpf() looks up just the pair that belongs
// to the version it found.
DEFINE_SYMBOL(bpf_map_create)
DEFINE_SYMBOL(libbpf_probe_bpf_prog_type)
DEFINE_SYMBOL(bpf_create_map)
DEFINE_SYMBOL(bpf_probe_prog_type)
FOR_EACH_COMMON_SYMBOL(DEFINE_SYMBOL)

[[gnu::format(printf, 2, 0)]] static int log_message(int level, const char *format, va_list arguments) {
    // Lower levels are more urgent: 0 and 1 go to the debug log, 2 and above are dropped.
    constexpr int debug = 2;
    return level >= debug ? 0 : log_internalv(LOG_DEBUG, errno, nullptr, 0, nullptr, format, arguments);
}

// Tries the newer library first. The handle is never closed, because the pointers lead into the
// library.
int dlopen_bpf() {
    void *library = dlopen("libbpf.so.1", RTLD_LAZY);
    if (library)
        TRY(dlsym_many_or_warn_sentinel(library, LOG_DEBUG, &sym_bpf_map_create, "bpf_map_create",
                                        &sym_libbpf_probe_bpf_prog_type, "libbpf_probe_bpf_prog_type",
                                        nullptr));
    else {
        library = dlopen("libbpf.so.0", RTLD_LAZY);
        if (!library) {
            log_debug("neither libbpf.so.1 nor libbpf.so.0 are installed: %s", dlerror());
            return -EOPNOTSUPP;
        }
        // The newer pair stays NULL on this path, so callers can tell by the pointers which
        // version they have.
        TRY(dlsym_many_or_warn_sentinel(library, LOG_DEBUG, &sym_bpf_create_map, "bpf_create_map",
                                        &sym_bpf_probe_prog_type, "bpf_probe_prog_type", nullptr));
    }
// Turns bpf_link__fd into the pair &sym_bpf_link__fd, "bpf_link__fd"; the final nullptr ends the
// argument list.
#define SYMBOL_AND_NAME(name) &sym_##name, #name,
    TRY(dlsym_many_or_warn_sentinel(library, LOG_DEBUG, FOR_EACH_COMMON_SYMBOL(SYMBOL_AND_NAME) nullptr));
    (void) sym_libbpf_set_print(log_message);
    return 0;
}

// An impossible group tells whether the kernel would take the program for any.
bool bpf_can_link_program(struct bpf_program *prog) {
    check(prog);
    if (dlopen_bpf() < 0)
        return false;
    // The kernel looks at the program before the group. -EBADF for descriptor -1 thus means that
    // the program itself was accepted, and other errors that it wasn't. The program has to be
    // loaded already.
    bpf_link *link = sym_bpf_program__attach_cgroup(prog, -1);
    // Must directly follow the attempt, as newer versions of the library return NULL and leave the
    // reason in errno.
    const bool can = sym_libbpf_get_error(link) == -EBADF;
    bpf_link_free(link);
    return can;
}

int bpf_serialize_link(FILE *f, FDSet *fds, const char *key, bpf_link *link) {
    check(key);
    if (!link)
        return -ENOENT;
    // Older versions of the library return errors as pointers that aren't NULL, so the check above
    // doesn't catch them.
    if (sym_libbpf_get_error(link) != 0)
        return -EINVAL;
    return serialize_fd(f, fds, key, sym_bpf_link__fd(link));
}

bpf_link *bpf_link_free(bpf_link *link) {
    // Also keeps callers without a link from needing the library, whose pointer may still be NULL.
    if (link)
        (void) sym_bpf_link__destroy(link);
    return nullptr;
}
