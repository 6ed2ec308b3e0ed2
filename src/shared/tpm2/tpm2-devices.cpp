#include "shared/tpm2/tpm2-devices.h"

#include "basic/files/directory-entries.h"
#include "basic/files/link-targets.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/tools/table-output.h"
#include "shared/tools/table.h"
#include "shared/tpm2/tpm2-libraries.h"

static constexpr char DEVICES[] = "/sys/class/tpmrm";

int tpm2_find_device_auto(char **ret) {
    check(ret);
    int r = dlopen_tpm2();
    if (r < 0)
        return log_debug_errno(r, "TPM2 support is not installed.");
    const OwnedDirectory devices(opendir(DEVICES));
    if (!devices && errno != ENOENT)
        return log_debug_errno(errno, "Failed to open %s: %m", DEVICES);
    const dirent *entry = devices ? readdir_no_dot(devices.get()) : nullptr;
    if (!entry)
        return log_debug_errno(synthetic_errno(ENODEV), "No TPM2 (tpmrm) device found.");
    OwnedString node = strjoin("/dev/", entry->d_name);
    if (!node)
        return log_oom_debug();
    if (readdir_no_dot(devices.get()))
        return log_debug_errno(synthetic_errno(ENOTUNIQ), "More than one TPM2 (tpmrm) device found.");
    *ret = node.release();
    return 0;
}

// What a link of the device's folder is about: the last component of its target.
static int read_link(const char *entry, const char *link, const char *what, OwnedString &ret) {
    const OwnedString path = strjoin(DEVICES, "/", entry, link);
    if (!path)
        return log_oom();
    const int r = readlink_value(path.get(), Out(ret));
    if (r < 0)
        log_debug_errno(r, "Failed to read %s symlink %s, ignoring: %m", what, path.get());
    return 0;
}

static int add_device(Table *table, const char *name) {
    const OwnedString node = strjoin("/dev/", name);
    if (!node)
        return log_oom();
    OwnedString device, driver;
    TRY(read_link(name, "/device", "device", device));
    if (device)
        TRY(read_link(name, "/device/driver", "driver", driver));
    const int r =
        table_add_many(table, TABLE_PATH, node.get(), TABLE_STRING, device.get(), TABLE_STRING, driver.get());
    return r < 0 ? log_error_errno(r, "Failed to add cells to table: %m") : 0;
}

int tpm2_list_devices(void) {
    int r = dlopen_tpm2();
    if (r < 0)
        return log_error_errno(r, "TPM2 support is not installed.");
    const OwnedTable table = table_new("path", "device", "driver");
    if (!table)
        return log_oom();
    const OwnedDirectory devices(opendir(DEVICES));
    if (!devices) {
        r = log_full_errno(errno == ENOENT ? LOG_DEBUG : LOG_ERR, errno, "Failed to open %s: %m", DEVICES);
        if (r != -ENOENT)
            return r;
    }
    while (const dirent *entry = devices ? readdir_no_dot(devices.get()) : nullptr)
        TRY(add_device(table.get(), entry->d_name));
    if (table_get_rows(table.get()) <= 1) {
        log_info("No suitable TPM2 devices found.");
        return 0;
    }
    r = table_print(table.get(), stdout);
    return r < 0 ? log_error_errno(r, "Failed to show device table: %m") : 0;
}
