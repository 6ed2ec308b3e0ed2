#pragma once
// Programs for the kernel that this library carries compiled: the optional library loads them, and links hold
// them to control groups.
#include "shared/confinement/bpf-programs.h"

#include <bpf/libbpf.h>
#include <initializer_list>

using OwnedLink = Owned<bpf_link, bpf_link_free>;

// The start of each opened object; its maps, programs and links follow.
struct CarriedObject {
    bpf_object_skeleton *skeleton;
    bpf_object *object;
};

// Fills in the object, the maps and the programs. They are loaded in a second step, once the maps have their
// sizes.
int open_carried_object(CarriedObject *o, const char *name, const char *file, const char *file_end,
                        std::initializer_list<bpf_map_skeleton> maps,
                        std::initializer_list<bpf_prog_skeleton> programs);
// Links that the object still holds go with it.
void close_carried_object(CarriedObject *o);

bool kernel_runs_program_type(bpf_prog_type type);
int link_to_group(const bpf_program *program, int group_fd, bpf_link **ret);
// The new link, if there is one, takes the old one's place.
inline void replace_link(bpf_link **held, OwnedLink &next) {
    bpf_link_free(*held);
    *held = next.release();
}

// Links that the previous manager program made are kept as descriptors until new ones take their place.
struct LinkItem {
    const char *key;
    bpf_link *link;
};
int keep_inherited_link(FDSet **inherited, int fd); // takes the descriptor over in any case
int serialize_links(FILE *f, FDSet *fds, const FDSet *inherited, std::initializer_list<LinkItem> links);
