#include "shared/images/mount-options.h"

#include "fundamental/result.h"
#include "fundamental/text-basics.h"

MountOptions *mount_options_free_all(MountOptions *options) {
    for (MountOptions *o : each_in_list<&MountOptions::mount_options>(options)) {
        free(o->options);
        free(o);
    }
    return nullptr;
}

const char *mount_options_from_designator(const MountOptions *options, PartitionDesignator designator) {
    for (const MountOptions *o = options; o; o = o->mount_options.next)
        if (o->partition_designator == designator && !is_empty(o->options))
            return o->options;
    return nullptr;
}

int mount_options_append(MountOptions **head, PartitionDesignator designator, char **options) {
    MountOptions *item = TRY_NEW(allocate_zeroed<MountOptions>());
    item->partition_designator = designator;
    item->options = *options;
    *options = nullptr;
    list_append<&MountOptions::mount_options>(*head, item);
    return 0;
}
