/*
 * Gathers a journal record as a list of memory pieces and sends it as one message. The constructor
 * formats the common fields into the object's own buffer, which becomes the first part;
 * log_do_context may then add the thread's fields before send passes the list on. Parts point at
 * the callers' memory and into the object itself, so both must stay in place and unchanged until
 * send has returned.
 */
#include "basic/log/journal-datagram.h"

#include "basic/io/io-vectors.h"
#include "basic/log/log-context.h"
#include "basic/log/log-state.h"
#include "basic/text/string-vector.h"
#include "fundamental/text-basics.h"

#include <endian.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/socket.h>

constexpr size_t HEADER_VALUE_MAX = 256;

static const char *find(char c, const struct iovec &piece) {
    return piece.iov_len == 0 ? nullptr : static_cast<const char *>(memchr(piece.iov_base, c, piece.iov_len));
}

// "NAME=value" and a newline, or for a value with newlines the name, the size and the value.
// Otherwise each of its lines would pass as a field of its own.
bool JournalFields::add(const struct iovec *pieces, size_t count) {
    const char *name = static_cast<const char *>(pieces[0].iov_base), *equals = find('=', pieces[0]);
    const size_t name_size = static_cast<size_t>(equals - name);
    if (!equals || find('\n', iovec_of(name, name_size)))
        return true; // no field at all: it would spoil the record

    bool sized = false;
    for (size_t i = 0; i < count; i++)
        sized = sized || find('\n', pieces[i]);
    // A plain field takes its pieces and a newline; a sized one takes four parts more than its
    // pieces. One piece thus needs 2 or 5 parts, two pieces 3 or 6. Nothing is stored before this
    // test, so a refused field leaves the record whole. As a sized field uses at least five parts,
    // sizes_ can't run out before parts_ does.
    if (count_ + count + (sized ? PARTS_OF_SIZED_FIELD - 1 : 1) > IOVW_MAX)
        return false;

    parts_[count_] = pieces[0];
    if (sized) {
        uint64_t &size = sizes_[size_count_++];
        // What remains without the name and its "=", as a little-endian number: "MESSAGE=a\nb" has
        // 11 bytes, so 11 - 7 - 1 = 3. The list points at this number, so it has to live in the
        // object and not on the stack.
        size = htole64(iovec_total_size(pieces, count) - name_size - 1);
        parts_[count_++] = iovec_of(name, name_size);
        parts_[count_++] = iovec_of("\n");
        parts_[count_++] = iovec_of(&size, sizeof size);
        parts_[count_] = iovec_of(equals + 1, pieces[0].iov_len - name_size - 1);
    }
    count_++;
    for (size_t i = 1; i < count; i++)
        parts_[count_++] = pieces[i];
    parts_[count_++] = iovec_of("\n");
    return true;
}

void JournalDatagram::add_header_number(const char *format, int number) {
    header_size_ +=
        static_cast<size_t>(snprintf(header_ + header_size_, sizeof header_ - header_size_, format, number));
}

// The field name brings its own "=". Empty values are left out.
void JournalDatagram::add_header_field(const char *field, const char *value) {
    if (!field || is_empty(value))
        return;
    // Longer values are cut here, and a newline beyond the cut no longer matters.
    const size_t length = strnlen(value, HEADER_VALUE_MAX), field_length = strlen(field);
    const bool sized = memchr(value, '\n', length);
    // Reckons with the 8 bytes of a size even for a plain value, so the test may refuse slightly
    // early but covers both forms.
    if (header_size_ + field_length + sizeof(uint64_t) + length + 2 > sizeof header_) {
        (void) fputs("(size_t) r < size\n", stderr);
        abort();
    }
    char *end = static_cast<char *>(mempcpy(header_ + header_size_, field, field_length));
    if (sized) {
        const uint64_t size = htole64(length);
        // In the sized form the name stands alone on its line, so the newline replaces the "="
        // just copied.
        end[-1] = '\n';
        end = static_cast<char *>(mempcpy(end, &size, sizeof size));
    }
    end = static_cast<char *>(mempcpy(end, value, length));
    *end++ = '\n';
    header_size_ = static_cast<size_t>(end - header_);
}

void JournalDatagram::log_do_header(const LogMessage &message) {
    add_header_number("PRIORITY=%i\n", LOG_PRI(message.level));
    add_header_number("SYSLOG_FACILITY=%i\n", LOG_FAC(message.level));
    add_header_number("TID=%i\n", gettid());
    add_header_field("CODE_FILE=", message.file);
    if (message.line != 0)
        add_header_number("CODE_LINE=%i\n", message.line);
    add_header_field("CODE_FUNC=", message.func);
    if (message.error != 0 && !is_synthetic(message.error))
        add_header_number("ERRNO=%i\n", plain_errno(message.error));
    add_header_field(message.object_field, message.object);
    add_header_field(message.extra_field, message.extra);
    add_header_field("SYSLOG_IDENTIFIER=", program_invocation_short_name);
    // The whole header is one part, however many fields it holds. Its size is taken here, so
    // nothing may be added to it afterwards.
    parts_[count_++] = iovec_of(header_, header_size_);
}

// Stops at the first field that doesn't fit; the record can still be sent with those gathered so
// far.
void JournalDatagram::log_do_context() {
    for (const LogContext *context = log_context_first(); context; context = context->next) {
        for (const char *field : each_string(context->fields))
            if (!add(iovec_of(field)))
                return;
        for (size_t i = 0; i < context->vector_count; i++)
            if (!add(context->vectors[i]))
                return;
        // The key must end in "=" itself, since add looks for it in the first piece and skips a
        // field without one.
        const struct iovec pair[] = {iovec_of(or_empty(context->key)), iovec_of(or_empty(context->value))};
        if (context->key && context->value && !add(pair, 2))
            return;
    }
}

int JournalDatagram::send() const {
    msghdr datagram = {};
    datagram.msg_iov = const_cast<struct iovec *>(parts_);
    datagram.msg_iovlen = count_;
    const int r = log_send(log_state.journal, &datagram);
    // Turns the number of bytes sent into 1.
    return r < 0 ? r : 1;
}
