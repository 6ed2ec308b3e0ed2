#pragma once
// Most commands need few libraries, and loading all would take longer than the rest of their start: these
// open when one of their functions is first called.

// From now on the file system is the command's own, and a library in it may be anything.
void open_no_more_libraries();
void open_library(const char *name); // for calls that come after that
