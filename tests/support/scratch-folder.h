#pragma once
// A folder of the test's own, removed with everything in it at the end.
#include <string>

class ScratchFolder {
public:
    ScratchFolder();
    ~ScratchFolder();
    ScratchFolder(const ScratchFolder &) = delete;

    const std::string &path() const { return path_; }
    std::string path(const std::string &name) const { return path_ + "/" + name; }
    // Writes a file, with the folders on the way; the result is its path.
    std::string file(const std::string &name, const std::string &text = {}) const;
    std::string folder(const std::string &name) const;
    std::string link(const std::string &name, const std::string &target) const;
    bool has(const std::string &name) const;
    std::string
    names(const std::string &folder = {}) const; // what a folder holds, in order, with blanks between

private:
    std::string path_;
};

std::string text_of_file(const std::string &path);
