/*
 * Holds the named groups of system calls and finds one by its name. A value packs names one after
 * another, each with a zero byte behind it, and the literal's own final zero ends the walk; a name
 * without its \0 would fuse with the next. Members that begin with "@" are other groups, left
 * unopened here: whoever walks "@system-service" has to look up "@aio" to reach io_setup. Groups
 * must not lead back to themselves, or that walk wouldn't end. The order of the rows must follow
 * the enum that indexes them.
 */
#include "shared/confinement/system-call-groups.h"

#include "basic/text/string-vector.h"

// clang-format off
const SyscallFilterSet syscall_filter_sets[_SYSCALL_FILTER_SET_MAX] = {
    {"@default", "System calls that are always permitted",
     "arch_prctl\0brk\0cacheflush\0clock_getres\0clock_getres_time64\0clock_gettime\0clock_gettime64\0"
     "clock_nanosleep\0clock_nanosleep_time64\0execve\0exit\0exit_group\0futex\0futex_time64\0"
     "futex_waitv\0get_robust_list\0get_thread_area\0getegid\0getegid32\0geteuid\0geteuid32\0getgid\0"
     "getgid32\0getgroups\0getgroups32\0getpgid\0getpgrp\0getpid\0getppid\0getrandom\0getresgid\0"
     "getresgid32\0getresuid\0getresuid32\0getrlimit\0getsid\0gettid\0gettimeofday\0getuid\0getuid32\0"
     "membarrier\0mmap\0mmap2\0mprotect\0munmap\0nanosleep\0pause\0prlimit64\0restart_syscall\0"
     "riscv_flush_icache\0riscv_hwprobe\0rseq\0rt_sigreturn\0sched_getaffinity\0sched_yield\0"
     "set_robust_list\0set_thread_area\0set_tid_address\0set_tls\0sigreturn\0time\0ugetrlimit\0"},
    {"@aio", "Asynchronous IO",
     "io_cancel\0io_destroy\0io_getevents\0io_pgetevents\0io_pgetevents_time64\0io_setup\0io_submit\0"
     "io_uring_enter\0io_uring_register\0io_uring_setup\0"},
    {"@basic-io", "Basic IO",
     "_llseek\0close\0close_range\0dup\0dup2\0dup3\0lseek\0pread64\0preadv\0preadv2\0pwrite64\0pwritev\0"
     "pwritev2\0read\0readv\0write\0writev\0"},
    {"@chown", "Change ownership of files and directories",
     "chown\0chown32\0fchown\0fchown32\0fchownat\0lchown\0lchown32\0"},
    {"@clock", "Change the system time",
     "adjtimex\0clock_adjtime\0clock_adjtime64\0clock_settime\0clock_settime64\0settimeofday\0"},
    {"@cpu-emulation", "System calls for CPU emulation functionality",
     "modify_ldt\0subpage_prot\0switch_endian\0vm86\0vm86old\0"},
    {"@debug", "Debugging, performance monitoring and tracing functionality",
     "lookup_dcookie\0perf_event_open\0pidfd_getfd\0ptrace\0rtas\0s390_runtime_instr\0"
     "sys_debug_setcontext\0"},
    {"@file-system", "File system operations",
     "access\0chdir\0chmod\0close\0creat\0faccessat\0faccessat2\0fallocate\0fchdir\0fchmod\0fchmodat\0"
     "fchmodat2\0fcntl\0fcntl64\0fgetxattr\0flistxattr\0fremovexattr\0fsetxattr\0fstat\0fstat64\0"
     "fstatat64\0fstatfs\0fstatfs64\0ftruncate\0ftruncate64\0futimesat\0getcwd\0getdents\0getdents64\0"
     "getxattr\0inotify_add_watch\0inotify_init\0inotify_init1\0inotify_rm_watch\0lgetxattr\0link\0"
     "linkat\0listxattr\0llistxattr\0lremovexattr\0lsetxattr\0lstat\0lstat64\0mkdir\0mkdirat\0mknod\0"
     "mknodat\0newfstatat\0oldfstat\0oldlstat\0oldstat\0open\0openat\0openat2\0readlink\0readlinkat\0"
     "removexattr\0rename\0renameat\0renameat2\0rmdir\0setxattr\0stat\0stat64\0statfs\0statfs64\0statx\0"
     "symlink\0symlinkat\0truncate\0truncate64\0unlink\0unlinkat\0utime\0utimensat\0utimensat_time64\0"
     "utimes\0"},
    {"@io-event", "Event loop system calls",
     "_newselect\0epoll_create\0epoll_create1\0epoll_ctl\0epoll_ctl_old\0epoll_pwait\0epoll_pwait2\0"
     "epoll_wait\0epoll_wait_old\0eventfd\0eventfd2\0poll\0ppoll\0ppoll_time64\0pselect6\0"
     "pselect6_time64\0select\0"},
    {"@ipc", "SysV IPC, POSIX Message Queues or other IPC",
     "ipc\0memfd_create\0mq_getsetattr\0mq_notify\0mq_open\0mq_timedreceive\0mq_timedreceive_time64\0"
     "mq_timedsend\0mq_timedsend_time64\0mq_unlink\0msgctl\0msgget\0msgrcv\0msgsnd\0pipe\0pipe2\0"
     "process_madvise\0process_vm_readv\0process_vm_writev\0semctl\0semget\0semop\0semtimedop\0"
     "semtimedop_time64\0shmat\0shmctl\0shmdt\0shmget\0"},
    {"@keyring", "Kernel keyring access",
     "add_key\0keyctl\0request_key\0"},
    {"@memlock", "Memory locking control",
     "mlock\0mlock2\0mlockall\0munlock\0munlockall\0"},
    {"@module", "Loading and unloading of kernel modules",
     "delete_module\0finit_module\0init_module\0"},
    {"@mount", "Mounting and unmounting of file systems",
     "chroot\0fsconfig\0fsmount\0fsopen\0fspick\0mount\0mount_setattr\0move_mount\0open_tree\0"
     "pivot_root\0umount\0umount2\0"},
    {"@network-io", "Network or Unix socket IO, should not be needed if not network facing",
     "accept\0accept4\0bind\0connect\0getpeername\0getsockname\0getsockopt\0listen\0recv\0recvfrom\0"
     "recvmmsg\0recvmmsg_time64\0recvmsg\0send\0sendmmsg\0sendmsg\0sendto\0setsockopt\0shutdown\0"
     "socket\0socketcall\0socketpair\0"},
    {"@obsolete", "Unusual, obsolete or unimplemented system calls",
     "_sysctl\0afs_syscall\0bdflush\0break\0create_module\0ftime\0get_kernel_syms\0getpmsg\0gtty\0idle\0"
     "lock\0mpx\0prof\0profil\0putpmsg\0query_module\0security\0sgetmask\0ssetmask\0stime\0stty\0sysfs\0"
     "tuxcall\0ulimit\0uselib\0ustat\0vserver\0"},
    {"@pkey", "System calls used for memory protection keys",
     "pkey_alloc\0pkey_free\0pkey_mprotect\0"},
    {"@privileged", "All system calls which need super-user capabilities",
     "@chown\0@clock\0@module\0@raw-io\0@reboot\0@swap\0_sysctl\0acct\0bpf\0capset\0chroot\0"
     "fanotify_init\0fanotify_mark\0nfsservctl\0open_by_handle_at\0pivot_root\0quotactl\0quotactl_fd\0"
     "setdomainname\0setfsuid\0setfsuid32\0setgroups\0setgroups32\0sethostname\0setresuid\0setresuid32\0"
     "setreuid\0setreuid32\0setuid\0setuid32\0vhangup\0"},
    {"@process", "Process control, execution, namespacing operations",
     "capget\0clone\0clone3\0execveat\0fork\0getrusage\0kill\0pidfd_open\0pidfd_send_signal\0prctl\0"
     "rt_sigqueueinfo\0rt_tgsigqueueinfo\0setns\0swapcontext\0tgkill\0times\0tkill\0unshare\0vfork\0"
     "wait4\0waitid\0waitpid\0"},
    {"@raw-io", "Raw I/O port access",
     "ioperm\0iopl\0pciconfig_iobase\0pciconfig_read\0pciconfig_write\0s390_pci_mmio_read\0"
     "s390_pci_mmio_write\0"},
    {"@reboot", "Reboot and reboot preparation/kexec",
     "kexec_file_load\0kexec_load\0reboot\0"},
    {"@resources", "Alter resource settings",
     "ioprio_set\0mbind\0migrate_pages\0move_pages\0nice\0sched_setaffinity\0sched_setattr\0"
     "sched_setparam\0sched_setscheduler\0set_mempolicy\0set_mempolicy_home_node\0setpriority\0"
     "setrlimit\0"},
    {"@sandbox", "Sandbox functionality",
     "landlock_add_rule\0landlock_create_ruleset\0landlock_restrict_self\0seccomp\0"},
    {"@setuid", "Operations for changing user/group credentials",
     "setgid\0setgid32\0setgroups\0setgroups32\0setregid\0setregid32\0setresgid\0setresgid32\0"
     "setresuid\0setresuid32\0setreuid\0setreuid32\0setuid\0setuid32\0"},
    {"@signal", "Process signal handling",
     "rt_sigaction\0rt_sigpending\0rt_sigprocmask\0rt_sigsuspend\0rt_sigtimedwait\0"
     "rt_sigtimedwait_time64\0sigaction\0sigaltstack\0signal\0signalfd\0signalfd4\0sigpending\0"
     "sigprocmask\0sigsuspend\0"},
    {"@swap", "Enable/disable swap devices",
     "swapoff\0swapon\0"},
    {"@sync", "Synchronize files and memory to storage",
     "fdatasync\0fsync\0msync\0sync\0sync_file_range\0sync_file_range2\0syncfs\0"},
    {"@system-service", "General system service operations",
     "@aio\0@basic-io\0@chown\0@default\0@file-system\0@io-event\0@ipc\0@keyring\0@memlock\0"
     "@network-io\0@process\0@resources\0@setuid\0@signal\0@sync\0@timer\0arm_fadvise64_64\0capget\0"
     "capset\0copy_file_range\0fadvise64\0fadvise64_64\0flock\0get_mempolicy\0getcpu\0getpriority\0"
     "ioctl\0ioprio_get\0kcmp\0madvise\0mremap\0name_to_handle_at\0oldolduname\0olduname\0personality\0"
     "readahead\0readdir\0remap_file_pages\0sched_get_priority_max\0sched_get_priority_min\0"
     "sched_getattr\0sched_getparam\0sched_getscheduler\0sched_rr_get_interval\0"
     "sched_rr_get_interval_time64\0sched_yield\0sendfile\0sendfile64\0setfsgid\0setfsgid32\0setfsuid\0"
     "setfsuid32\0setpgid\0setsid\0splice\0sysinfo\0tee\0umask\0uname\0userfaultfd\0vmsplice\0"},
    {"@timer", "Schedule operations by time",
     "alarm\0getitimer\0setitimer\0timer_create\0timer_delete\0timer_getoverrun\0timer_gettime\0"
     "timer_gettime64\0timer_settime\0timer_settime64\0timerfd_create\0timerfd_gettime\0"
     "timerfd_gettime64\0timerfd_settime\0timerfd_settime64\0times\0"},
    {"@known", "All known syscalls declared in the kernel",
     "@obsolete\0_llseek\0_newselect\0accept\0accept4\0access\0acct\0add_key\0adjtimex\0alarm\0"
     "arc_gettls\0arc_settls\0arc_usr_cmpxchg\0arch_prctl\0atomic_barrier\0atomic_cmpxchg_32\0bind\0"
     "bpf\0brk\0cachectl\0cacheflush\0cachestat\0capget\0capset\0chdir\0chmod\0chown\0chown32\0chroot\0"
     "clock_adjtime\0clock_adjtime64\0clock_getres\0clock_getres_time64\0clock_gettime\0"
     "clock_gettime64\0clock_nanosleep\0clock_nanosleep_time64\0clock_settime\0clock_settime64\0clone\0"
     "clone3\0close\0close_range\0connect\0copy_file_range\0creat\0delete_module\0dipc\0dup\0dup2\0"
     "dup3\0epoll_create\0epoll_create1\0epoll_ctl\0epoll_ctl_old\0epoll_pwait\0epoll_pwait2\0"
     "epoll_wait\0epoll_wait_old\0eventfd\0eventfd2\0exec_with_loader\0execv\0execve\0execveat\0exit\0"
     "exit_group\0faccessat\0faccessat2\0fadvise64\0fadvise64_64\0fallocate\0fanotify_init\0"
     "fanotify_mark\0fchdir\0fchmod\0fchmodat\0fchmodat2\0fchown\0fchown32\0fchownat\0fcntl\0fcntl64\0"
     "fdatasync\0fgetxattr\0finit_module\0flistxattr\0flock\0fork\0fremovexattr\0fsconfig\0fsetxattr\0"
     "fsmount\0fsopen\0fspick\0fstat\0fstat64\0fstatat64\0fstatfs\0fstatfs64\0fsync\0ftruncate\0"
     "ftruncate64\0futex\0futex_requeue\0futex_time64\0futex_wait\0futex_waitv\0futex_wake\0futimesat\0"
     "get_mempolicy\0get_robust_list\0get_thread_area\0getcpu\0getcwd\0getdents\0getdents64\0"
     "getdomainname\0getdtablesize\0getegid\0getegid32\0geteuid\0geteuid32\0getgid\0getgid32\0"
     "getgroups\0getgroups32\0gethostname\0getitimer\0getpagesize\0getpeername\0getpgid\0getpgrp\0"
     "getpid\0getppid\0getpriority\0getrandom\0getresgid\0getresgid32\0getresuid\0getresuid32\0"
     "getrlimit\0getrusage\0getsid\0getsockname\0getsockopt\0gettid\0gettimeofday\0getuid\0getuid32\0"
     "getxattr\0getxgid\0getxpid\0getxuid\0init_module\0inotify_add_watch\0inotify_init\0inotify_init1\0"
     "inotify_rm_watch\0io_cancel\0io_destroy\0io_getevents\0io_pgetevents\0io_pgetevents_time64\0"
     "io_setup\0io_submit\0io_uring_enter\0io_uring_register\0io_uring_setup\0ioctl\0ioperm\0iopl\0"
     "ioprio_get\0ioprio_set\0ipc\0kcmp\0kern_features\0kexec_file_load\0kexec_load\0keyctl\0kill\0"
     "landlock_add_rule\0landlock_create_ruleset\0landlock_restrict_self\0lchown\0lchown32\0lgetxattr\0"
     "link\0linkat\0listen\0listxattr\0llistxattr\0lookup_dcookie\0lremovexattr\0lseek\0lsetxattr\0"
     "lstat\0lstat64\0madvise\0map_shadow_stack\0mbind\0membarrier\0memfd_create\0memfd_secret\0"
     "memory_ordering\0migrate_pages\0mincore\0mkdir\0mkdirat\0mknod\0mknodat\0mlock\0mlock2\0mlockall\0"
     "mmap\0mmap2\0modify_ldt\0mount\0mount_setattr\0move_mount\0move_pages\0mprotect\0mq_getsetattr\0"
     "mq_notify\0mq_open\0mq_timedreceive\0mq_timedreceive_time64\0mq_timedsend\0mq_timedsend_time64\0"
     "mq_unlink\0mremap\0msgctl\0msgget\0msgrcv\0msgsnd\0msync\0multiplexer\0munlock\0munlockall\0"
     "munmap\0name_to_handle_at\0nanosleep\0newfstatat\0nice\0old_adjtimex\0oldfstat\0oldlstat\0"
     "oldolduname\0oldstat\0oldumount\0olduname\0open\0open_by_handle_at\0open_tree\0openat\0openat2\0"
     "or1k_atomic\0osf_fstat\0osf_fstatfs\0osf_fstatfs64\0osf_getdirentries\0osf_getdomainname\0"
     "osf_getitimer\0osf_getrusage\0osf_getsysinfo\0osf_gettimeofday\0osf_lstat\0osf_mount\0"
     "osf_proplist_syscall\0osf_select\0osf_set_program_attributes\0osf_setitimer\0osf_setsysinfo\0"
     "osf_settimeofday\0osf_shmat\0osf_sigprocmask\0osf_sigstack\0osf_stat\0osf_statfs\0osf_statfs64\0"
     "osf_swapon\0osf_syscall\0osf_sysinfo\0osf_usleep_thread\0osf_utimes\0osf_utsname\0osf_wait4\0"
     "pause\0pciconfig_iobase\0pciconfig_read\0pciconfig_write\0perf_event_open\0perfctr\0personality\0"
     "pidfd_getfd\0pidfd_open\0pidfd_send_signal\0pipe\0pipe2\0pivot_root\0pkey_alloc\0pkey_free\0"
     "pkey_mprotect\0poll\0ppoll\0ppoll_time64\0prctl\0pread64\0preadv\0preadv2\0prlimit64\0"
     "process_madvise\0process_mrelease\0process_vm_readv\0process_vm_writev\0pselect6\0"
     "pselect6_time64\0ptrace\0pwrite64\0pwritev\0pwritev2\0quotactl\0quotactl_fd\0read\0readahead\0"
     "readdir\0readlink\0readlinkat\0readv\0reboot\0recv\0recvfrom\0recvmmsg\0recvmmsg_time64\0recvmsg\0"
     "remap_file_pages\0removexattr\0rename\0renameat\0renameat2\0request_key\0restart_syscall\0"
     "riscv_flush_icache\0riscv_hwprobe\0rmdir\0rseq\0rt_sigaction\0rt_sigpending\0rt_sigprocmask\0"
     "rt_sigqueueinfo\0rt_sigreturn\0rt_sigsuspend\0rt_sigtimedwait\0rt_sigtimedwait_time64\0"
     "rt_tgsigqueueinfo\0rtas\0sched_get_affinity\0sched_get_priority_max\0sched_get_priority_min\0"
     "sched_getaffinity\0sched_getattr\0sched_getparam\0sched_getscheduler\0sched_rr_get_interval\0"
     "sched_rr_get_interval_time64\0sched_set_affinity\0sched_setaffinity\0sched_setattr\0"
     "sched_setparam\0sched_setscheduler\0sched_yield\0seccomp\0select\0semctl\0semget\0semop\0"
     "semtimedop\0semtimedop_time64\0send\0sendfile\0sendfile64\0sendmmsg\0sendmsg\0sendto\0"
     "set_mempolicy\0set_mempolicy_home_node\0set_robust_list\0set_thread_area\0set_tid_address\0"
     "setdomainname\0setfsgid\0setfsgid32\0setfsuid\0setfsuid32\0setgid\0setgid32\0setgroups\0"
     "setgroups32\0sethae\0sethostname\0setitimer\0setns\0setpgid\0setpgrp\0setpriority\0setregid\0"
     "setregid32\0setresgid\0setresgid32\0setresuid\0setresuid32\0setreuid\0setreuid32\0setrlimit\0"
     "setsid\0setsockopt\0settimeofday\0setuid\0setuid32\0setxattr\0sgetmask\0shmat\0shmctl\0shmdt\0"
     "shmget\0shutdown\0sigaction\0sigaltstack\0signal\0signalfd\0signalfd4\0sigpending\0sigprocmask\0"
     "sigreturn\0sigsuspend\0socket\0socketcall\0socketpair\0splice\0spu_create\0spu_run\0ssetmask\0"
     "stat\0stat64\0statfs\0statfs64\0statx\0stime\0subpage_prot\0swapcontext\0swapoff\0swapon\0"
     "switch_endian\0symlink\0symlinkat\0sync\0sync_file_range\0sync_file_range2\0syncfs\0"
     "sys_debug_setcontext\0syscall\0sysfs\0sysinfo\0syslog\0sysmips\0tee\0tgkill\0time\0timer_create\0"
     "timer_delete\0timer_getoverrun\0timer_gettime\0timer_gettime64\0timer_settime\0timer_settime64\0"
     "timerfd\0timerfd_create\0timerfd_gettime\0timerfd_gettime64\0timerfd_settime\0timerfd_settime64\0"
     "times\0tkill\0truncate\0truncate64\0ugetrlimit\0umask\0umount\0umount2\0uname\0unlink\0unlinkat\0"
     "unshare\0userfaultfd\0ustat\0utime\0utimensat\0utimensat_time64\0utimes\0utrap_install\0vfork\0"
     "vhangup\0vm86\0vm86old\0vmsplice\0wait4\0waitid\0waitpid\0write\0writev\0"},
};
// clang-format on

const SyscallFilterSet *syscall_filter_set_find(const char *name) {
    // The "@" is part of the names in the table, so "@mount" can find a group while "mount", which
    // is a call, gives null without a search. The test for an empty name comes first because *name
    // must not read through a null pointer.
    if (is_empty(name) || *name != '@')
        return nullptr;
    // Whole names are compared, so "@system" doesn't find "@system-service". The reference
    // matters: what is returned points into the constant table itself, stays valid as long as the
    // program runs and must not be freed. The table's size comes from the enum, so a value added
    // there without a row here would leave a null name for streq() to read.
    for (const SyscallFilterSet &set : syscall_filter_sets)
        if (streq(set.name, name))
            return &set;
    // An unknown group is no error here, and each caller must test for null before it reads value.
    // seccomp_parse_syscall_filter() skips the group if SECCOMP_PARSE_PERMISSIVE is set and
    // returns -EINVAL if not, seccomp_filter_set_add() returns -ENXIO, and
    // seccomp_add_syscall_filter_item() logs the name and returns an error.
    return nullptr;
}
