#pragma once
// One journal record: fields gathered without copying their values, sent as one datagram.
#include "basic/io/io-vectors.h"
#include "basic/log/log-writers.h"

#include <stdint.h>

// The wire form of fields, as far as the kernel takes them in one call.
class JournalFields {
public:
    JournalFields() = default;
    JournalFields(const JournalFields &) = delete;

    // A field in one or more pieces, the first of which begins with "NAME=". False when there is no room
    // left.
    bool add(const struct iovec *pieces, size_t count);
    bool add(const struct iovec &field) { return add(&field, 1); }

    struct iovec *parts() {
        return parts_;
    }
    size_t count() const { return count_; }

protected:
    static constexpr size_t PARTS_OF_SIZED_FIELD = 5;

    struct iovec parts_[IOVW_MAX];
    size_t count_ = 0;

private:
    uint64_t sizes_[IOVW_MAX / PARTS_OF_SIZED_FIELD]; // of values with lines of their own
    size_t size_count_ = 0;
};

class JournalDatagram : public JournalFields {
public:
    // Begins with the fields that every record has.
    explicit JournalDatagram(const LogMessage &message) { log_do_header(message); }

    void log_do_context(); // what the calling thread has pushed, as far as there is room
    int send() const;      // 1, or a negative errno

private:
    void log_do_header(const LogMessage &message);
    void add_header_field(const char *field, const char *value);
    void add_header_number(const char *format, int number);

    char header_[2048];
    size_t header_size_ = 0;
};
