#pragma once
// A terminal whose other end the test holds: what a program prints can be read, and keys can be typed.
#include "basic/io/descriptor.h"

#include <string>

class PseudoTerminal {
public:
    PseudoTerminal();

    int terminal() const { return terminal_.get(); } // what the program under test gets
    const std::string &path() const { return path_; }
    void type(const std::string &keys);
    std::string output(); // all that has been printed since the last call

private:
    OwnedFd keyboard_, terminal_;
    std::string path_;
};
