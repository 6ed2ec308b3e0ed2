#pragma once
// The way of commands' output into the kernel's log, where there is no log service or the unit wants it so.
// The kernel takes short lines only, and only from root: one process writes them for all units, as none of
// their own. Containers have no such log: there the lines go where the manager's own go.

// By the manager, before it starts a command that will need the process. Nothing happens when it runs.
int start_output_writer(int executor);
// The process itself: the executor under this name, which has little memory of its own.
constexpr char OUTPUT_WRITER[] = "@cv-output";
[[noreturn]] void write_output(void);
// A pipe to it, for a command whose lines begin with this identifier. They have the priority, or their own
// when they may begin with one, like "<3>".
int open_output_writer(const char *identifier, int priority, bool has_own_priorities);
