#pragma once
// The list of files that mkfs.xfs puts into a new file system.
#include "fundamental/memory-blocks.h"

struct XfsPrototype {
    OwnedString list,
        links; // a file, and a folder with links to what can't be named in it; they end with this object
    bool has_blanks = false;

    XfsPrototype() = default;
    XfsPrototype(const XfsPrototype &) = delete;
    ~XfsPrototype();

    int describe(const char *root);
    OwnedString argument() const; // for the option "-p"
};
