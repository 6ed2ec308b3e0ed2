/*
 * Opens, links and closes compiled programs through the optional library, and carries their links
 * from one manager to the next. An object is first opened from a skeleton built here, then loaded
 * by its owner, and finally closed together with its memory. Inherited links live as bare
 * descriptors in a set, which is serialized along with the links made since.
 */
#include "core/control-groups/carried-programs.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/collections/descriptor-set.h"
#include "shared/state/state-lines.h"

int open_carried_object(CarriedObject *o, const char *name, const char *file, const char *file_end,
                        std::initializer_list<bpf_map_skeleton> maps,
                        std::initializer_list<bpf_prog_skeleton> programs) {
    // The library frees all three on closing.
    OwnedBlock<bpf_object_skeleton> skeleton(TRY_NEW(allocate_zeroed<bpf_object_skeleton>()));
    // The lists passed in last no longer than the call, while the skeleton keeps pointing to its
    // arrays, so they are copied to the heap.
    OwnedBlock<bpf_map_skeleton> own_maps(
        static_cast<bpf_map_skeleton *>(TRY_NEW(memdup(maps.begin(), maps.size() * sizeof *maps.begin()))));
    OwnedBlock<bpf_prog_skeleton> own_programs(static_cast<bpf_prog_skeleton *>(
        TRY_NEW(memdup(programs.begin(), programs.size() * sizeof *programs.begin()))));
    skeleton->sz = sizeof *skeleton;
    skeleton->name = name;
    skeleton->data = file;
    skeleton->data_sz = static_cast<size_t>(file_end - file);
    // The library stores the opened object through this address, so the CarriedObject must stay
    // where it is until it is closed.
    skeleton->obj = &o->object;
    skeleton->map_cnt = static_cast<int>(maps.size());
    skeleton->map_skel_sz = sizeof *skeleton->maps;
    skeleton->maps = own_maps.release();
    skeleton->prog_cnt = static_cast<int>(programs.size());
    skeleton->prog_skel_sz = sizeof *skeleton->progs;
    skeleton->progs = own_programs.release();
    // Handed over before opening, so that close_carried_object can also clean up after an open
    // that failed.
    o->skeleton = skeleton.release();
    return sym_bpf_object__open_skeleton(o->skeleton, nullptr);
}

// Accepts null and an object without a skeleton. The object itself is freed too, so it must be a
// heap block of its own.
void close_carried_object(CarriedObject *o) {
    if (o && o->skeleton)
        sym_bpf_object__destroy_skeleton(o->skeleton);
    free(o);
}

// The first probe may return a negative error, which counts as no. The other one is the fallback
// if the library in use lacks the first.
bool kernel_runs_program_type(bpf_prog_type type) {
    return sym_libbpf_probe_bpf_prog_type ? sym_libbpf_probe_bpf_prog_type(type, nullptr) > 0
                                          : sym_bpf_probe_prog_type(type, 0);
}

// The caller's pointer is written on success alone, so an earlier link in it survives a failed
// attachment.
int link_to_group(const bpf_program *program, int group_fd, bpf_link **ret) {
    OwnedLink link(sym_bpf_program__attach_cgroup(program, group_fd));
    TRY(static_cast<int>(sym_libbpf_get_error(link.get())));
    *ret = link.release();
    return 0;
}

// The set is created with the first descriptor. If that fails, the descriptor is closed here
// because the caller has already given it up.
int keep_inherited_link(FDSet **inherited, int fd) {
    if (!*inherited)
        *inherited = fdset_new();
    if (!*inherited) {
        safe_close(fd);
        return log_oom();
    }
    return fdset_consume(*inherited, fd);
}

// All inherited descriptors go under the first item's key, so the list must not be empty when
// there are any. The first failure ends the writing.
int serialize_links(FILE *f, FDSet *fds, const FDSet *inherited, std::initializer_list<LinkItem> links) {
    // The manager may be replaced again before it has installed anything.
    for (const int fd : each_descriptor(inherited))
        TRY(serialize_fd(f, fds, links.begin()->key, fd));
    for (const LinkItem &item : links)
        TRY(bpf_serialize_link(f, fds, item.key, item.link));
    return 0;
}
