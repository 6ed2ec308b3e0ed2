#pragma once
// Small programs that the kernel runs for a control group: made of instructions, attached to the group's
// directory, and handed on to the next manager program.
#include "basic/collections/hash-containers.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <linux/bpf.h>
#include <stdarg.h>
#include <stdint.h>
#include <stdio.h>

struct bpf_link;
struct bpf_map;
struct bpf_object_skeleton;
struct FDSet;

typedef int (*libbpf_print_function)(int level, const char *format, va_list arguments);

struct BPFProgram {
    int kernel_fd; // once it is valid, the instructions stay as they are
    uint32_t prog_type;
    char *prog_name;
    size_t n_instructions;
    bpf_insn *instructions;
    char *attached_path; // NULL: not attached
    int attached_type;
    uint32_t attached_flags;
};

CV_API_BEGIN
extern const hash_ops bpf_program_hash_ops; // the set owns its programs

int bpf_program_new(uint32_t prog_type, const char *prog_name, BPFProgram **ret);
int bpf_program_new_from_bpffs_path(const char *path, BPFProgram **ret);
BPFProgram *bpf_program_free(BPFProgram *p);
int bpf_program_add_instructions(BPFProgram *p, const bpf_insn *insns, size_t count);
int bpf_program_load_kernel(BPFProgram *p, char *log_buf, size_t log_size);
int bpf_program_load_from_bpf_fs(BPFProgram *p, const char *path);
int bpf_program_cgroup_attach(BPFProgram *p, int type, const char *path, uint32_t flags);
int bpf_program_cgroup_detach(BPFProgram *p);
int bpf_program_pin(int prog_fd, const char *bpffs_path);
int bpf_program_get_id_by_fd(int prog_fd, uint32_t *ret_id);

int bpf_map_new(const char *name, bpf_map_type type, size_t key_size, size_t value_size, size_t max_entries,
                uint32_t flags);
int bpf_map_update_element(int fd, const void *key, void *value);
int bpf_map_lookup_element(int fd, const void *key, void *value);
int bpf_map_next_key(int fd, const void *key, void *ret); // NULL: the first one; -ENOENT: there is no other
int bpf_map_open_by_id(uint32_t id);

int bpf_program_serialize_attachment(FILE *f, FDSet *fds, const char *key, BPFProgram *p);
int bpf_program_serialize_attachment_set(FILE *f, FDSet *fds, const char *key, Set *set);
int bpf_program_deserialize_attachment(const char *v, FDSet *fds, BPFProgram **program);
int bpf_program_deserialize_attachment_set(const char *v, FDSet *fds, Set **programs);

// The functions of the optional library, which checks and loads programs that were compiled: NULL until it is
// open. The first two pairs are the same work in its newer and its older version.
extern int (*sym_bpf_map_create)(bpf_map_type type, const char *name, uint32_t key_size, uint32_t value_size,
                                 uint32_t max_entries, const struct bpf_map_create_opts *opts);
extern int (*sym_libbpf_probe_bpf_prog_type)(bpf_prog_type type, const void *opts);
extern int (*sym_bpf_create_map)(bpf_map_type type, int key_size, int value_size, int max_entries,
                                 uint32_t flags);
extern bool (*sym_bpf_probe_prog_type)(bpf_prog_type type, uint32_t ifindex);
extern int (*sym_bpf_link__destroy)(bpf_link *link);
extern int (*sym_bpf_link__fd)(const bpf_link *link);
extern int (*sym_bpf_map__fd)(const bpf_map *map);
extern const char *(*sym_bpf_map__name)(const bpf_map *map);
extern int (*sym_bpf_map__set_max_entries)(bpf_map *map, uint32_t max_entries);
extern int (*sym_bpf_map_update_elem)(int fd, const void *key, const void *value, uint64_t flags);
extern int (*sym_bpf_map_delete_elem)(int fd, const void *key);
extern int (*sym_bpf_map__set_inner_map_fd)(bpf_map *map, int fd);
extern int (*sym_bpf_object__open_skeleton)(bpf_object_skeleton *skeleton,
                                            const struct bpf_object_open_opts *opts);
extern int (*sym_bpf_object__load_skeleton)(bpf_object_skeleton *skeleton);
extern int (*sym_bpf_object__attach_skeleton)(bpf_object_skeleton *skeleton);
extern void (*sym_bpf_object__detach_skeleton)(bpf_object_skeleton *skeleton);
extern void (*sym_bpf_object__destroy_skeleton)(bpf_object_skeleton *skeleton);
extern bpf_link *(*sym_bpf_program__attach_cgroup)(const struct bpf_program *program, int cgroup_fd);
extern bpf_link *(*sym_bpf_program__attach_lsm)(const struct bpf_program *program);
extern const char *(*sym_bpf_program__name)(const struct bpf_program *program);
extern libbpf_print_function (*sym_libbpf_set_print)(libbpf_print_function print);
extern long (*sym_libbpf_get_error)(const void *object);

int dlopen_bpf();
// Links hold what the optional library attached.
bool bpf_can_link_program(struct bpf_program *prog);
int bpf_serialize_link(FILE *f, FDSet *fds, const char *key, bpf_link *link);
bpf_link *bpf_link_free(bpf_link *link);

DECLARE_NAMES(bpf_cgroup_attach_type, int);
CV_API_END

using OwnedBPFProgram = Owned<BPFProgram, bpf_program_free>;
