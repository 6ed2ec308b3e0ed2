#pragma once
// Makes the kernel refuse chosen system calls for the rest of this process and its children,
// as an older or a locked-down system would: refuse_calls({{SYS_getrandom, ENOSYS}});
#include <initializer_list>
#include <sys/syscall.h>

struct RefusedCall {
    int number;
    int error;
};

void refuse_calls(std::initializer_list<RefusedCall> calls);
