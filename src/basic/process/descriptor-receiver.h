#pragma once
// Messages with descriptors on a socket that is open to everybody. Closing a descriptor may take as long as
// its sender likes, and each program that starts closes copies of all that its parent has open. So a lasting
// helper process takes such messages off their socket, and strangers' descriptors never get into the caller's
// table.
#include "fundamental/api.h"

#include <stddef.h>
#include <sys/types.h>

// Dropping any number costs next to nothing.
enum DescriptorUse { DROP_DESCRIPTORS, COUNT_DESCRIPTORS, TAKE_DESCRIPTORS };

constexpr size_t BYTES_AT_ONCE = 32 * 1024;

CV_API_BEGIN
// Takes off the next message, which the caller has looked at with MSG_PEEK, and returns how many descriptors
// came with it, or 1 for any number that is dropped. Those that are taken go to the caller, apart from files
// that a program of another user's serves. On a stream only descriptors are taken off, and the bytes are
// still to be read.
int receive_descriptors(int socket, DescriptorUse use, int **ret, size_t *ret_n);
// Reads many messages from a stream at once, up to BYTES_AT_ONCE, and drops all their descriptors. 0 when no
// helper can be had, -ECONNRESET when some bytes may be lost.
ssize_t receive_bytes_only(int socket, char *data);
CV_API_END
