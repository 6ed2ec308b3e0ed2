// Refuses to open files on file systems that the control group of the process may not use.
#include <linux/bpf.h>

#include <bpf/bpf_helpers.h>
#include <linux/errno.h>

// What is needed of the kernel's own records; the loader fits the places to the running kernel.
#define OF_THE_KERNEL __attribute__((preserve_access_index))
struct super_block {
    unsigned long s_magic;
} OF_THE_KERNEL;
struct inode {
    struct super_block *i_sb;
} OF_THE_KERNEL;
struct file {
    struct inode *f_inode;
} OF_THE_KERNEL;

// For each group a map: its key 0 says whether the magic numbers that are the other keys are allowed or
// denied. The loader gives the inner maps' form.
struct {
    __uint(type, BPF_MAP_TYPE_HASH_OF_MAPS);
    __type(key, __u64);
    __type(value, __u32);
} cgroup_hash SEC(".maps");

static int refuses(__u64 group, __u32 magic) {
    void *rules = bpf_map_lookup_elem(&cgroup_hash, &group);
    if (!rules)
        return 0;
    const __u32 mode_key = 0;
    const __u32 *is_allow_list = bpf_map_lookup_elem(rules, &mode_key);
    if (!is_allow_list)
        return 0;
    const int is_listed = magic != mode_key && bpf_map_lookup_elem(rules, &magic) != 0;
    return is_listed != (*is_allow_list != 0);
}

// The arguments are the file and what the security module before this one said.
SEC("lsm/file_open") int restrict_filesystems(__u64 *arguments) {
    const struct file *file = (const struct file *) arguments[0];
    const int earlier_result = (int) arguments[1];
    if (earlier_result != 0)
        return earlier_result;

    // A unit's processes may be in groups below its own. Units are never as deep as this looks.
    const __u32 magic = (__u32) file->f_inode->i_sb->s_magic;
    for (int level = 1; level <= 32; level++) {
        const __u64 group = bpf_get_current_ancestor_cgroup_id(level);
        if (group == 0)
            return 0;
        if (refuses(group, magic))
            return -EPERM;
    }
    return 0;
}

const char program_license[] SEC("license") = "GPL";
