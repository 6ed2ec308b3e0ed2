#pragma once
// Files that live in memory only: for data that is handed to other processes, sealed against changes.
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>
#include <sys/mman.h>

#ifndef MFD_NOEXEC_SEAL
#define MFD_NOEXEC_SEAL 8U
#define MFD_EXEC 16U
#endif

CV_API_BEGIN
int memfd_create_wrapper(const char *name, unsigned flags);
int memfd_new(const char *name); // NULL: named after the thread
int memfd_new_and_map(const char *name, size_t size, void **ret);
int memfd_new_and_seal(const char *name, const void *data, size_t size);
int memfd_add_seals(int fd, unsigned seals);
int memfd_get_seals(int fd, unsigned *ret);
int memfd_set_sealed(int fd);
int memfd_get_sealed(int fd); // 1 when neither size nor contents can change
// A sealed file is mapped for reading, any other for sharing changes.
int memfd_map(int fd, uint64_t offset, size_t size, void **ret);
int memfd_set_size(int fd, uint64_t size);
int memfd_get_size(int fd, uint64_t *ret);
CV_API_END
