#pragma once
// One journal record: fields gathered without copying their values, sent as one datagram.
#include "basic/log/log-writers.h"

#include <stdint.h>
#include <sys/uio.h>

class JournalDatagram {
public:
    // Begins with the fields that every record has.
    explicit JournalDatagram(const LogMessage &message) { log_do_header(message); }
    JournalDatagram(const JournalDatagram &) = delete;

    // A field in one or more pieces, the first of which begins with "NAME=". False when there is no room
    // left.
    bool add(const struct iovec *pieces, size_t count);
    bool add(const struct iovec &field) { return add(&field, 1); }

    void log_do_context(); // what the calling thread has pushed, as far as there is room
    int send() const;      // 1, or a negative errno

private:
    static constexpr size_t PARTS_MAX = 1024; // of one datagram, says the kernel
    static constexpr size_t PARTS_OF_SIZED_FIELD = 5;

    void log_do_header(const LogMessage &message);
    void add_header_field(const char *field, const char *value);
    void add_header_number(const char *format, int number);

    char header_[2048];
    size_t header_size_ = 0;
    struct iovec parts_[PARTS_MAX];
    size_t count_ = 0;
    uint64_t sizes_[PARTS_MAX / PARTS_OF_SIZED_FIELD]; // of values with lines of their own
    size_t size_count_ = 0;
};
