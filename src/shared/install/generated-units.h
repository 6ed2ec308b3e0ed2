#pragma once
// What generators write: small programs that turn other configuration, such as /etc/fstab, into unit files at
// boot. All functions work on the directory that the service manager gave the generator. They log their own
// errors; where something doesn't apply they say so and return 0.
#include "fundamental/api.h"

#include <stdio.h>

CV_API_BEGIN
void log_setup_generator(void);

// With ret_temporary_path the file gets a temporary name, else it must be new; the source is what led to it.
int generator_open_unit_file_full(const char *directory, const char *source, const char *name, FILE **ret,
                                  char **ret_temporary_path);
// Links the source, a unit or the path of its file, into "UNIT.DEPENDENCY" ("wants", "requires").
int generator_add_symlink_full(const char *directory, const char *unit, const char *dependency,
                               const char *source, const char *instance);
// Orders the unit after the other one, which may be a template that needs an instance.
int generator_add_ordering(const char *directory, const char *unit, const char *after, const char *instance);
int generator_enable_remount_fs_service(const char *directory);

// Checks, makes, grows and measures file systems. The streams are those of mount units that are being
// written.
int generator_write_fsck_deps(FILE *f, const char *directory, const char *device, const char *mount_point,
                              const char *fstype);
int write_fsck_sysroot_service(const char *name, const char *directory, const char *device,
                               const char *extra_after);
int generator_hook_up_mkswap(const char *directory, const char *device);
int generator_hook_up_mkfs(const char *directory, const char *device, const char *mount_point,
                           const char *fstype);
int generator_hook_up_growfs(const char *directory, const char *mount_point, const char *target);
int generator_hook_up_pcrfs(const char *directory, const char *mount_point, const char *target);

// Devices: how long to wait for them, and what has to be there before them.
int generator_write_timeouts(const char *directory, const char *device, const char *mount_point,
                             const char *options, char **ret_filtered);
int generator_write_device_deps(const char *directory, const char *device, const char *mount_point,
                                const char *options);
int generator_write_initrd_root_device_deps(const char *directory, const char *device);
int generator_write_blockdev_dependency(FILE *f, const char *device);

// Encrypted and verity volumes. Absent options and key files are empty.
int generator_write_cryptsetup_unit_section(FILE *f, const char *source);
int generator_write_cryptsetup_service_section(FILE *f, const char *name, const char *device,
                                               const char *key_file, const char *options);
int generator_write_veritysetup_unit_section(FILE *f, const char *source);
int generator_write_veritysetup_service_section(FILE *f, const char *name, const char *data_device,
                                                const char *hash_device, const char *root_hash,
                                                const char *options);
CV_API_END
