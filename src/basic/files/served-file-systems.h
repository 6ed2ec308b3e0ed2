#pragma once
// File systems that a program or another machine serves. They take any time to answer, and ordinary users can
// mount some of them. Everybody else waits, but process 1 has to do its work meanwhile.
#include "fundamental/api.h"

#include <errno.h>
#include <sys/types.h>

CV_API_BEGIN
// 1: such a file system, and who mounted it; 0: an ordinary one. Nobody is asked.
int file_system_is_served(dev_t device, uid_t *ret_mounter);
// Whether process 1 may go there itself: 0, or -EHOSTDOWN for a file system of root's that doesn't answer,
// and for all of others, who could answer one question and not the next.
int enter_in_time(dev_t device, int fd);
int ask_in_time(int (*look)(const void *what), const void *what, int fd);
void stop_asking(void); // before another program takes the caller's place
CV_API_END

// What the function returns. Where process 1 may not go, a process of its own looks, with no descriptor but
// the given one. -EHOSTDOWN when that takes longer than a second, and for a while from then on when looks
// have taken several.
template <typename Look> int look_in_time(const Look &look, int fd = -EBADF) {
    return ask_in_time([](const void *own) { return (*static_cast<const Look *>(own))(); }, &look, fd);
}
