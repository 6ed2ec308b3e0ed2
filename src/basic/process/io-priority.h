#pragma once
// How soon a process's reads and writes are served, as ioprio_set(2) takes it: a class, and a level in it.
// The kernel's own header for it can't be read as C++.
enum IOClass : int { IO_CLASS_NONE, IO_CLASS_REALTIME, IO_CLASS_BEST_EFFORT, IO_CLASS_IDLE };
constexpr int IO_LEVEL_NORMAL = 4, IO_PRIORITY_OF_PROCESS = 1;

constexpr int io_priority(int io_class, int level) { return io_class << 13 | level; }
constexpr int io_priority_class(int priority) { return priority >> 13 & 7; }
constexpr int io_priority_level(int priority) { return priority & 0x1fff; }
