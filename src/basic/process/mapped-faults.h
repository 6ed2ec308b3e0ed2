#pragma once
// Lets code read mapped files that shrink or fail under it: the missing page reads as zeros and is reported
// here.
#include "fundamental/api.h"

CV_API_BEGIN
void sigbus_install(void); // calls nest
void sigbus_reset(void);

// 1 and the address of a page that now holds zeros, 0 when there is none, -EOVERFLOW when some were lost.
int sigbus_pop(void **ret_address);
// After -EOVERFLOW: takes the addresses that were kept. False when none is left; the queue works again then.
bool sigbus_pop_rest(void **ret_address);
CV_API_END
