#pragma once
// Small programs that the kernel runs for a control group: made of instructions, attached to the group's directory,
// and handed on to the next manager program.
#include "basic/containers/hash-containers.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <linux/bpf.h>
#include <stdint.h>
#include <stdio.h>

struct bpf_link;
struct FDSet;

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

int bpf_program_serialize_attachment(FILE *f, FDSet *fds, const char *key, BPFProgram *p);
int bpf_program_serialize_attachment_set(FILE *f, FDSet *fds, const char *key, Set *set);
int bpf_program_deserialize_attachment(const char *v, FDSet *fds, BPFProgram **program);
int bpf_program_deserialize_attachment_set(const char *v, FDSet *fds, Set **programs);

// Links hold what the optional library attached.
int dlopen_bpf();
bool bpf_can_link_program(struct bpf_program *prog);
int bpf_serialize_link(FILE *f, FDSet *fds, const char *key, bpf_link *link);
bpf_link *bpf_link_free(bpf_link *link);

DECLARE_NAMES(bpf_cgroup_attach_type, int);
CV_API_END

using OwnedBPFProgram = Owned<BPFProgram, bpf_program_free>;
