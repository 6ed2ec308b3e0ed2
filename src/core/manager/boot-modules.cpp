#include "core/manager/boot-modules.h"

#include "basic/files/inode-flags.h"
#include "basic/files/line-reading.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/capabilities.h"
#include "basic/system/virtualization.h"
#include "basic/text/text-edit.h"
#include "shared/machine/kernel-modules.h"

#include <libkmod.h>
#include <linux/capability.h>
#include <linux/fs.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Devices of virtual machines ----

static int look_at_modalias(RecurseDirEvent event, const char *path, int dir_fd, int,
                            const struct dirent64 *entry, const struct statx *, void *prefixes) {
    if (event != RECURSE_DIR_ENTRY || entry->d_type != DT_REG || !streq(entry->d_name, "modalias"))
        return RECURSE_DIR_CONTINUE;
    OwnedString alias;
    const int r = read_one_line_file_at(dir_fd, entry->d_name, Out(alias));
    if (r < 0)
        log_debug_errno(r, "Failed to read %s, ignoring: %m", path);
    else if (startswith_strv(alias.get(), static_cast<const char *const *>(prefixes)))
        return 1;
    return RECURSE_DIR_LEAVE_DIRECTORY; // the rest of it tells nothing
}

static bool has_virtio_feature(const char *name, const char *const (&prefixes)[3]) {
    if (detect_vm() <= 0)
        return false;
    const int r = recurse_dir_at(AT_FDCWD, "/sys/devices/pci0000:00", 0, 3, RECURSE_DIR_ENSURE_TYPE,
                                 look_at_modalias, const_cast<const char **>(prefixes));
    if (r < 0)
        log_debug_errno(r, "Failed to determine whether host has %s device, ignoring: %m", name);
    return r > 0;
}

// ---- Modules ----

namespace {
struct BootModule {
    const char *name;
    const char *path; // there when the feature is
    bool verbose_load, note_builtin_missing;
    bool (*is_wanted)();
};
} // namespace

static constexpr BootModule modules[] = {
    {"autofs4", "/sys/class/misc/autofs", true, false, nullptr},
    {"ipv6", "/sys/module/ipv6", false, true, nullptr},
    {"unix", "/proc/net/unix", true, true, nullptr},
    {"virtio_rng", nullptr, false, false,
     [] {
         return has_virtio_feature("virtio-rng",
                                   {"pci:v00001AF4d00001005", "pci:v00001AF4d00001044", nullptr});
     }},
    {"virtio_console", nullptr, false, false,
     [] {
         return has_virtio_feature("virtio-console", {"virtio:d00000003v", "virtio:d0000000Bv", nullptr});
     }},
    {"vmw_vsock_virtio_transport", nullptr, false, false,
     [] {
         return has_virtio_feature("virtio-vsock", {"virtio:d00000013v", nullptr, nullptr});
     }},
    {"virtiofs", "/sys/module/virtiofs", false, false,
     [] {
         return has_virtio_feature("virtiofs", {"virtio:d0000001Av", nullptr, nullptr});
     }},
    {"virtio_pci", "/sys/module/virtio_pci", false, false,
     [] {
         return has_virtio_feature("virtio-pci", {"pci:v00001AF4d", nullptr, nullptr});
     }},
    {"qemu_fw_cfg", "/sys/firmware/qemu_fw_cfg", false, false,
     [] {
         const Virtualization v = detect_vm();
         return v == VIRTUALIZATION_KVM || v == VIRTUALIZATION_QEMU;
     }},
    {"dmi-sysfs", "/sys/firmware/dmi/entries", false, false, nullptr},
    {"tpm", "/sys/class/tpmrm", false, false, nullptr},
};

static void log_kmod(void *, int, const char *file, int line, const char *function, const char *format,
                     va_list arguments) {
    if (log_get_max_level() >= LOG_DEBUG)
        (void) log_internalv(LOG_DEBUG, 0, file, line, function, format, arguments);
}

static void free_kmod(kmod_ctx *context) { kmod_unref(context); }
using OwnedKmod = Owned<kmod_ctx, free_kmod>;

int kmod_setup() {
    if (have_effective_cap(CAP_SYS_MODULE) <= 0)
        return 0;
    OwnedKmod context;
    for (const BootModule &module : modules) {
        if ((module.path && access(module.path, F_OK) >= 0) || (module.is_wanted && !module.is_wanted()))
            continue;
        if (module.note_builtin_missing)
            log_debug("Your kernel apparently lacks built-in %s support. Might be a good idea to compile it "
                      "in. We'll now try to work around this by loading the module...",
                      module.name);
        if (!context) {
            context.reset(kmod_new(nullptr, nullptr));
            if (!context)
                return log_oom();
            kmod_set_log_fn(context.get(), log_kmod, nullptr);
            (void) kmod_load_resources(context.get());
        }
        (void) module_load_and_warn(context.get(), module.name, module.verbose_load);
    }
    return 0;
}

// ---- The boot loader's secret ----

void lock_down_efi_variables() {
    const OwnedFd fd(open("/sys/firmware/efi/efivars/LoaderSystemToken-4a67b082-0a4c-41cf-b6c7-440b29bb8c4f",
                          O_RDONLY | O_CLOEXEC));
    if (!fd) {
        if (errno != ENOENT)
            log_warning_errno(errno, "Unable to open LoaderSystemToken EFI variable, ignoring: %m");
        return;
    }
    const int r = chattr_full(fd.get(), nullptr, 0, FS_IMMUTABLE_FL, nullptr, nullptr, ChattrFlags());
    if (r < 0)
        log_warning_errno(r,
                          "Failed to drop FS_IMMUTABLE_FL from LoaderSystemToken EFI variable, ignoring: %m");
    if (fchmod(fd.get(), 0600) < 0)
        log_warning_errno(errno,
                          "Failed to reduce access mode of LoaderSystemToken EFI variable, ignoring: %m");
}
