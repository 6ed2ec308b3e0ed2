#pragma once
// What the profiler's programs and objects share: messages, texts built piece by piece, paths and settings.
#include "fundamental/memory-blocks.h"

#include <stdarg.h>
#include <stddef.h>

class Application;

class Emsg {
public:
    explicit Emsg(const char *text);
    const char *get_msg() const { return text_.get(); }
    Emsg *next = nullptr;

private:
    OwnedString text_;
};

// Owns its messages; a fetched one stays in the queue until the queue is deleted.
class Emsgqueue {
public:
    explicit Emsgqueue(const char *name) : name_(name) {}
    Emsgqueue(const Emsgqueue &) = delete;
    ~Emsgqueue();
    void append(Emsg *message);
    Emsg *fetch() const { return first_; }
    const char *get_name() const { return name_; }

private:
    const char *name_;
    Emsg *first_ = nullptr, *last_ = nullptr;
};

// An object's own messages.
class DbeMessages {
public:
    ~DbeMessages();
    void append_msg(const char *format, ...) __attribute__((format(printf, 2, 3)));
    Emsg *get_error() const { return first_; } // the first one
    void remove_msg(Emsg *message);

private:
    Emsg *first_ = nullptr;
};

class StringBuilder {
public:
    void append(const char *text);
    void appendf(const char *format, ...) __attribute__((format(printf, 2, 3)));
    size_t length() const { return length_; }
    const char *get() const { return text_ ? text_.get() : ""; }

private:
    OwnedString text_;
    size_t length_ = 0;
};

class Settings {
public:
    explicit Settings(Application *application) : application_(application) {}
    virtual ~Settings() = default;
    Application *application() const { return application_; }

private:
    Application *application_;
};

// A new text.
char *dbe_sprintf(const char *format, ...) __attribute__((format(printf, 1, 2)));

// Reads until the buffer is full or the file ends; the number of bytes read.
size_t read_from_file(int fd, void *buffer, size_t size);

// Takes empty and "." elements out of a path, in place.
char *canonical_path(char *path);

// Makes a symbolic link to the path below the folder and returns its name, nullptr when it can't.
char *dbe_create_symlink_to_path(const char *path, const char *folder);

// Opens the catalogue of translated messages that belongs to a run directory.
void init_locale(const char *run_dir);
