#include "shared/disks/disk-quota.h"

#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-names.h"
#include "shared/disks/block-devices.h"

#include <sys/quota.h>
#include <sys/stat.h>

int quotactl_devnum(int command, dev_t device, int id, void *data) {
    OwnedString node;
    TRY(devname_from_devnum(S_IFBLK, device, Out(node)));
    return quotactl(command, node.get(), id, static_cast<caddr_t>(data)) < 0 ? -errno : 0;
}

int quotactl_path(int command, const char *path, int id, void *data) {
    check(path);
    dev_t device;
    TRY(get_block_device(path, &device));
    return device == 0 ? -ENODEV : quotactl_devnum(command, device, id, data);
}
