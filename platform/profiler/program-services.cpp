/*
 * Keeps linked lists of messages, builds texts from printf formats and does small jobs on files,
 * paths and the message catalogue. The formatting functions share one helper that allocates as
 * much as the result needs, so a text has no fixed limit. A list owns its messages and deletes
 * those still in it when it goes. New texts handed out belong to the caller, who must free them.
 */
#include "platform/profiler/program-services.h"

#include <errno.h>
#include <libintl.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

namespace {

char *format_text(const char *format, va_list arguments) {
    char *text;
    return vasprintf(&text, format, arguments) < 0 ? nullptr : text;
}

void delete_messages(Emsg *message) {
    while (message) {
        Emsg *next = message->next;
        delete message;
        message = next;
    }
}

} // namespace

Emsg::Emsg(const char *text) : text_(strdup(text)) {}

Emsgqueue::~Emsgqueue() { delete_messages(first_); }

void Emsgqueue::append(Emsg *message) {
    (last_ ? last_->next : first_) = message;
    last_ = message;
}

DbeMessages::~DbeMessages() { delete_messages(first_); }

void DbeMessages::append_msg(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    OwnedString text(format_text(format, arguments));
    va_end(arguments);
    Emsg **end = &first_;
    while (*end)
        end = &(*end)->next;
    *end = new Emsg(text.get());
}

void DbeMessages::remove_msg(Emsg *message) {
    // place is the pointer that leads to a message, so the first one is unlinked like the others.
    // A message that isn't in the list is left alone.
    for (Emsg **place = &first_; *place; place = &(*place)->next)
        if (*place == message) {
            *place = message->next;
            delete message;
            return;
        }
}

void StringBuilder::append(const char *text) { appendf("%s", text); }

void StringBuilder::appendf(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    OwnedString more(format_text(format, arguments));
    va_end(arguments);
    const size_t size = strlen(more.get());
    // realloc() may move the old block, so text_ gives it up first and takes the result
    // afterwards; the extra byte is for the final zero.
    auto *grown = static_cast<char *>(realloc(text_.release(), length_ + size + 1));
    if (!grown)
        abort();
    memcpy(grown + length_, more.get(), size + 1);
    text_.reset(grown);
    length_ += size;
}

char *dbe_sprintf(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char *text = format_text(format, arguments);
    va_end(arguments);
    return text;
}

size_t read_from_file(int fd, void *buffer, size_t size) {
    size_t done = 0;
    while (done < size) {
        const ssize_t n = read(fd, static_cast<char *>(buffer) + done, size - done);
        // A signal that comes before any data is no end of file: read again.
        if (n < 0 && errno == EINTR)
            continue;
        if (n <= 0)
            break;
        done += static_cast<size_t>(n);
    }
    return done;
}

// "/a/./b//c/" becomes "/a/b/c", while ".." stays. The result is never longer than the path, but
// the pieces can overlap, hence memmove(). A path of nothing but such elements, as "/.", keeps its
// first slash.
char *canonical_path(char *path) {
    char *out = path;
    for (const char *in = path; *in;) {
        const size_t length = strcspn(in + 1, "/") + 1;
        const bool says_nothing = *in == '/' && (length == 1 || (length == 2 && in[1] == '.'));
        if (!says_nothing) {
            memmove(out, in, length);
            out += length;
        }
        in += length;
    }
    if (out == path && *path == '/')
        out++;
    *out = '\0';
    return path;
}

char *dbe_create_symlink_to_path(const char *path, const char *folder) {
    for (int i = 0; i < 1000; i++) {
        OwnedString link(dbe_sprintf("%s/%d.%d", folder, getpid(), i));
        if (symlink(path, link.get()) == 0)
            return link.release();
        // A name that is taken leads to the next number; another error would only repeat itself.
        if (errno != EEXIST)
            break;
    }
    return nullptr;
}

void init_locale(const char *run_dir) {
    OwnedString catalogue(dbe_sprintf("%s/../share/locale", run_dir));
    bindtextdomain("kelvar", catalogue.get());
    textdomain("kelvar");
}
