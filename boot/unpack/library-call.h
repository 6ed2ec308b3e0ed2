#pragma once

// Prepares the processor for the decompression library while it lives. The library is built for ordinary
// programs: it uses vector registers, reads its stack protector's value from the thread's block, and writes
// below the stack pointer, where an interrupt would overwrite it.
class LibraryCall {
public:
    LibraryCall();
    ~LibraryCall();
    LibraryCall(const LibraryCall &) = delete;

private:
    [[maybe_unused]] unsigned long flags_, cr4_, thread_block_;
};
