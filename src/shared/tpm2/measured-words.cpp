#include "shared/tpm2/measured-words.h"

#include "basic/files/mount-ids.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/check.h"
#include "libcorvane/cv-device/device.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/disks/block-devices.h"
#include "shared/disks/partition-probe.h"

#include <fcntl.h>
#include <initializer_list>

// Fields are separated by colons and have none of their own.
static int add_field(OwnedString &word, const char *text) {
    const OwnedString field = TRY_NEW(OwnedString(xescape(or_empty(text), ":")));
    return strextend(InOut(word), ":", field.get()) ? 0 : -ENOMEM;
}

static int add_identity(OwnedString &word, cv_device *device) {
    const OwnedFd node(TRY(cv_device_open(device, O_RDONLY | O_CLOEXEC | O_NONBLOCK)));
    PartitionProbe probe;
    TRY(probe.open(node.get()));
    probe.look_for_file_systems(BLKID_SUBLKS_TYPE | BLKID_SUBLKS_UUID | BLKID_SUBLKS_LABEL);
    probe.look_for_partitions();
    const int found = probe.run();
    if (found == 0 || found == -EUCLEAN)
        return -ENOPKG;
    TRY(found);
    for (const char *name :
         {"TYPE", "UUID", "LABEL", "PART_ENTRY_UUID", "PART_ENTRY_TYPE", "PART_ENTRY_NAME"})
        TRY(add_field(word, probe.value(name)));
    return 0;
}

int pcrextend_file_system_word(const char *path, char **ret_word, char **ret_normalized_path) {
    check(path && ret_word);
    OwnedString normalized;
    const OwnedFd folder(chase_and_open(path, nullptr, {}, O_DIRECTORY | O_CLOEXEC, Out(normalized)));
    if (!folder)
        return log_error_errno(folder.get(), "Failed to open path '%s': %m", path);
    int r = fd_is_mount_point(folder.get(), nullptr, 0);
    if (r < 0)
        return log_error_errno(r, "Failed to determine if path '%s' is mount point: %m", normalized.get());
    if (r == 0)
        return log_error_errno(synthetic_errno(ENOTDIR),
                               "Specified path '%s' is not a mount point, refusing: %m", normalized.get());

    OwnedString word(strdup("file-system"));
    if (!word || add_field(word, normalized.get()) < 0)
        return log_oom();
    OwnedDevice device;
    r = block_device_new_from_fd(folder.get(), BLOCK_DEVICE_LOOKUP_BACKING, Out(device));
    if (r < 0) {
        log_notice_errno(
            r,
            "Unable to determine backing block device of '%s', using generic fallback file system "
            "identity string: %m",
            normalized.get());
        if (!strextend(InOut(word), "::::::"))
            return log_oom();
    } else {
        r = add_identity(word, device.get());
        if (r < 0)
            return log_error_errno(r, "Failed to get file system identifier string for '%s': %m",
                                   normalized.get());
    }
    *ret_word = word.release();
    if (ret_normalized_path)
        *ret_normalized_path = normalized.release();
    return 0;
}

int pcrextend_machine_id_word(char **ret_word) {
    check(ret_word);
    cv_id128_t id;
    const int r = cv_id128_get_machine(&id);
    if (r < 0)
        return log_error_errno(r, "Failed to acquire machine ID: %m");
    OwnedString word = strjoin("machine-id:", id128_text(id).text);
    if (!word)
        return log_oom();
    *ret_word = word.release();
    return 0;
}
