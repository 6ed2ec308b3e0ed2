#pragma once
// Mounted file systems that change their size.
#include "fundamental/api.h"

#include <stdint.h>
#include <sys/vfs.h>

CV_API_BEGIN
// In bytes; UINT64_MAX for types that can't be resized.
uint64_t minimal_size_by_fs_magic(__fsword_t magic);
uint64_t minimal_size_by_fs_name(const char *name);
bool fs_can_online_shrink_and_grow(__fsword_t magic);

// -ERANGE: less than the type needs. The new size is a multiple of the block size.
int resize_fs(int fd, uint64_t size, uint64_t *ret_size);
// To the size of its device, if that can be. Without a descriptor of the mount its path is used.
void fs_grow(const char *node_path, int mount_fd, const char *mount_path);
CV_API_END
