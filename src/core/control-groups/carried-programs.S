// The compiled programs of kernel-programs/, each an object file of its own.
.macro carry name, file
    .balign 8
    .globl \name, \name\()_end
    .hidden \name, \name\()_end
\name:
    .incbin "\file"
\name\()_end:
.endm

.section .rodata
    carry socket_binding_file, "socket-binding.bpf"
    carry interface_restriction_file, "interface-restriction.bpf"
    carry filesystem_restriction_file, "filesystem-restriction.bpf"

.section .note.GNU-stack, "", @progbits
