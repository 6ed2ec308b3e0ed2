#pragma once
// Messages to the boot-splash daemon.
#include "fundamental/api.h"

#include <stddef.h>

CV_API_BEGIN
int plymouth_connect(int flags);
int plymouth_send_raw(const void *message, size_t size, int flags);
CV_API_END
