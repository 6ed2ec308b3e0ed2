/*
 * Sends records of NAME=value fields to the journal's daemon, and opens streams to it for plain
 * lines. The public calls format their arguments into lists of fields, which a Record checks,
 * completes with the program's name and sends as one datagram over a socket that the process
 * shares. What doesn't fit is written to a file whose descriptor is sent instead. A Record only
 * points to the lists, so they must last until send() returns. A missing socket counts as success
 * for records, but not for streams.
 */
#include "libcorvane/cv-journal/journal-client.h"

#include "basic/files/memory-files.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/io-vectors.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/error-names.h"
#include "basic/log/journal-datagram.h"
#include "basic/log/log-records.h"
#include "basic/net/socket-helpers.h"
#include "basic/process/memory-checker.h"
#include "basic/process/process-identity.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"

#include <stdio.h>
#include <sys/un.h>

constexpr size_t SEND_BUFFER_SIZE = 8 * 1024 * 1024;
constexpr sockaddr_un record_address = {AF_UNIX, "/run/corvane/journal/socket"};
// Covers the path and its NUL rather than the whole array: 2 + 27 + 1 = 30 bytes.
constexpr socklen_t RECORD_ADDRESS_LENGTH =
    offsetof(sockaddr_un, sun_path) + __builtin_strlen(record_address.sun_path) + 1;
constexpr char STREAM_SOCKET[] = "/run/corvane/journal/stdout";
constexpr char IDENTIFIER[] = "SYSLOG_IDENTIFIER=";
#define MESSAGE_PREFIX "MESSAGE="
constexpr size_t MESSAGE_PREFIX_LENGTH = sizeof MESSAGE_PREFIX - 1;
// Includes the NUL, so texts of up to 2047 characters do without the heap.
constexpr size_t SHORT_MESSAGE = 2048;
// Includes "MESSAGE=" and the NUL, which leaves 1048567 characters for the text.
constexpr size_t MESSAGE_FIELD_MAX = 1024 * 1024;

// One more than the descriptor, so that 0 is none.
static int shared_socket;

// Opens the socket on first use without a lock. If two threads race, the exchange lets one win;
// the other's descriptor is closed by its owner, and the next round finds the winner's.
static int journal_fd() {
    for (;;) {
        if (const int known = __atomic_load_n(&shared_socket, __ATOMIC_ACQUIRE); known > 0)
            return known - 1;
        OwnedFd fd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        if (!fd)
            return -errno;
        (void) fd_set_sndbuf(fd.get(), SEND_BUFFER_SIZE, true);
        // Must be 0 anew in each round, as a failed exchange overwrites it with the value it
        // found.
        int none = 0;
        if (__atomic_compare_exchange_n(&shared_socket, &none, fd.get() + 1, false, __ATOMIC_ACQ_REL,
                                        __ATOMIC_ACQUIRE))
            return fd.release();
    }
}

// The mode applies to the shared socket, hence to each thread that sends through it.
int journal_fd_nonblock(bool nonblock) { return fd_nonblock(TRY(journal_fd()), nonblock); }

void close_journal_fd(void) {
    // Outside Valgrind, or in another thread, the socket stays open. Once it is closed, the 0
    // makes journal_fd() open a new one.
    if (!RUNNING_ON_VALGRIND || !is_main_thread() || shared_socket <= 0)
        return;
    safe_close(shared_socket - 1);
    shared_socket = 0;
}

namespace {

// The fields of one record, where they lie: two lists, and the program's name unless the caller gives one.
class Record {
public:
    Record(const struct iovec *first, size_t n_first, const struct iovec *second, size_t n_second)
        : first_(first), n_first_(n_first), second_(second), n_fields_(n_first + n_second) {}

    int send();

private:
    // Makes the two lists look like one: with two fields in the first, number 3 is second_[1].
    const struct iovec &field(size_t i) const { return i < n_first_ ? first_[i] : second_[i - n_first_]; }
    // Counts the program's name as the last field, so it is only final after prepare().
    size_t size() const { return n_fields_ + (identifier_ != nullptr); }
    int prepare();
    size_t lay_out(size_t from, JournalFields &fields) const;
    int send_as_file(int socket) const;

    const struct iovec *first_;
    size_t n_first_;
    const struct iovec *second_;
    size_t n_fields_;
    const char *identifier_ = nullptr;
};

} // namespace

int Record::prepare() {
    bool identified = false;
    for (size_t i = 0; i < n_fields_; i++) {
        const char *text = static_cast<const char *>(field(i).iov_base);
        const size_t length = field(i).iov_len;
        // The shortest field is a name of one character and "=", such as "A="; an empty value is
        // allowed.
        if (!text || length < 2)
            return -EINVAL;
        const char *equals = static_cast<const char *>(memchr(text, '=', length));
        // Only the name must be free of line ends. A value may contain them, and further "=" too.
        if (!equals || equals == text || memchr(text, '\n', static_cast<size_t>(equals - text)))
            return -EINVAL;
        // Even an empty identifier from the caller counts, and keeps the program's name out.
        identified |= length >= strlen(IDENTIFIER) && memcmp(text, IDENTIFIER, strlen(IDENTIFIER)) == 0;
    }
    if (!identified && string_is_safe(program_invocation_short_name))
        identifier_ = program_invocation_short_name;
    return 0;
}

// Goes on from the given field as far as there is room, and returns the first one that is left.
size_t Record::lay_out(size_t from, JournalFields &fields) const {
    size_t i = from;
    while (i < n_fields_ && fields.add(field(i)))
        i++;
    // One field in two parts, which saves joining them. It is tried only after all the others are
    // in: with five fields and a name, a return of 5 means that just the name is left, and 6 that
    // nothing is.
    const struct iovec identifier[] = {iovec_of(IDENTIFIER), iovec_of(or_empty(identifier_))};
    if (i == n_fields_ && identifier_ && fields.add(identifier, 2))
        i++;
    return i;
}

static int write_fields(int fd, JournalFields &fields) {
    struct iovec *parts = fields.parts();
    for (;;) {
        const ssize_t done = writev(fd, parts, static_cast<int>(fields.count()));
        // A write of 0 bytes is an error here, since repeating it might never end.
        if (done <= 0)
            return done < 0 ? -errno : -EIO;
        // writev() may stop midway. The parts are then moved past what was written, and the loop
        // goes on from there.
        if (iovec_increment(parts, fields.count(), static_cast<size_t>(done)))
            return 0;
    }
}

// The daemon reads a record that is too large for a datagram from a file, which can't change any more.
int Record::send_as_file(int socket) const {
    OwnedFd file(memfd_new(nullptr));
    // -ENOSYS means a kernel without memory files. The temporary file used instead can't be
    // sealed.
    const bool can_seal = file.get() != -ENOSYS;
    if (!can_seal)
        file.reset(open_tmpfile_unlinkable("/dev/shm", O_RDWR | O_CLOEXEC));
    if (!file)
        return file.get();
    // One JournalFields may not hold everything, so each round fills a new one from the first
    // field that is left and writes it out.
    for (size_t i = 0; i < size();) {
        JournalFields fields;
        i = lay_out(i, fields);
        TRY(write_fields(file.get(), fields));
    }
    // Sealing belongs between the last write, which it would prevent, and the sending, after which
    // the content has to stay as it is.
    if (can_seal)
        TRY(memfd_set_sealed(file.get()));
    const ssize_t sent = send_one_fd_sa(
        socket, file.get(), reinterpret_cast<const sockaddr *>(&record_address), RECORD_ADDRESS_LENGTH, 0);
    // -ENOENT means that there is no socket to send to. The record is dropped without an error, as
    // in send().
    return sent < 0 && sent != -ENOENT ? static_cast<int>(sent) : 0;
}

int Record::send() {
    const KeepErrno keep;
    // Comes first because size() depends on the name that it may add.
    TRY(prepare());
    const int socket = TRY(journal_fd());
    JournalFields fields;
    // Too many fields for one layout: no datagram is tried.
    if (lay_out(0, fields) < size())
        return send_as_file(socket);

    msghdr datagram = {};
    datagram.msg_name = const_cast<sockaddr_un *>(&record_address);
    datagram.msg_namelen = RECORD_ADDRESS_LENGTH;
    datagram.msg_iov = fields.parts();
    datagram.msg_iovlen = fields.count();
    if (sendmsg(socket, &datagram, MSG_NOSIGNAL) >= 0 || errno == ENOENT)
        return 0;
    // The datagram was too large or the buffers were full. One that only carries a descriptor is
    // far smaller and may still pass.
    return IN_SET(errno, EMSGSIZE, ENOBUFS, EAGAIN) ? send_as_file(socket) : -errno;
}

namespace {

// Room for one field. Only long texts need the heap, and none belongs on the stack: threads may have a small
// one.
class FieldRoom {
public:
    // The memory belongs to this object and goes with it. A null result means that the heap had
    // none, which callers must check.
    char *get(size_t size) {
        if (size <= sizeof short_)
            return short_;
        long_.reset(static_cast<char *>(malloc(size)));
        return long_.get();
    }

private:
    char short_[MESSAGE_PREFIX_LENGTH + SHORT_MESSAGE];
    OwnedString long_;
};

// The place in the source.
class Location {
public:
    // The file and the line must come as whole fields, name included, while the function gets its
    // name here: "main" takes 11 + 4 = 15 bytes. A null file or line becomes an empty field, which
    // prepare() refuses with -EINVAL.
    Location(const char *file, const char *line, const char *func)
        : fields{iovec_of(or_empty(file)), iovec_of(or_empty(line)), {}} {
        func = or_empty(func);
        char *field = room_.get(sizeof "CODE_FUNC=" + strlen(func));
        // Without memory the count stays at 2, and the record goes out without the function.
        if (!field)
            return;
        (void) stpcpy(stpcpy(field, "CODE_FUNC="), func);
        fields[count++] = iovec_of(field);
    }
    // The third field may point into the object's own room, so a copy would refer to the
    // original's memory.
    Location(const Location &) = delete;

    struct iovec fields[3];
    size_t count = 2;

private:
    FieldRoom room_;
};

} // namespace

int cv_journal_sendv(const struct iovec *fields, size_t count) {
    check_return(fields, -EINVAL);
    check_return(count > 0, -EINVAL);
    return Record(fields, count, nullptr, 0).send();
}

int cv_journal_sendv_with_location(const char *file, const char *line, const char *func,
                                   const struct iovec *fields, size_t count) {
    check_return(fields, -EINVAL);
    check_return(count > 0, -EINVAL);
    const Location location(file, line, func);
    return Record(fields, count, location.fields, location.count).send();
}

// Formats and their arguments alternate up to a null pointer, as in "A=%i", 1, "B=%s", "x",
// nullptr. Each format gives one field.
static int send_formatted(const struct iovec *location, size_t n_location, const char *format,
                          va_list arguments) {
    const KeepErrno keep;
    const int saved_errno = errno;
    const OwnedVectorsAndData fields(TRY_NEW(iovw_new()));
    for (; format; format = va_arg(arguments, const char *)) {
        va_list own;
        // Formatting uses up the copy. The original still stands at the format's first argument,
        // so that skip_format_arguments() can move it to the next format.
        va_copy(own, arguments);
        errno = saved_errno; // for "%m"
        OwnedString text = format_textv(format, own);
        va_end(own);
        if (!text)
            return -ENOMEM;
        skip_format_arguments(format, arguments);
        (void) delete_trailing_chars(text.get(), WHITESPACE);
        // The vector takes over the text only on success; after a failure it is still freed here.
        TRY(iovw_put(fields.get(), text.get(), strlen(text.get())));
        (void) text.release();
    }
    check_return(fields->count + n_location > 0, -EINVAL);
    return Record(location, n_location, fields->iovec, fields->count).send();
}

int cv_journal_send(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = send_formatted(nullptr, 0, format, arguments);
    va_end(arguments);
    return r;
}

int cv_journal_send_with_location(const char *file, const char *line, const char *func, const char *format,
                                  ...) {
    const Location location(file, line, func);
    va_list arguments;
    va_start(arguments, format);
    const int r = send_formatted(location.fields, location.count, format, arguments);
    va_end(arguments);
    return r;
}

[[gnu::format(printf, 4, 0)]] static int print(int priority, const struct iovec *location, size_t n_location,
                                               const char *format, va_list arguments) {
    check_return(priority >= 0 && priority <= 7, -EINVAL);
    check_return(format, -EINVAL);
    const KeepErrno keep;
    const int saved_errno = errno;
    FieldRoom room;
    char *field = room.get(MESSAGE_PREFIX_LENGTH + SHORT_MESSAGE);
    // A long text is formatted twice, and a list of arguments can be read only once.
    va_list own;
    va_copy(own, arguments);
    const int length = vsnprintf(stpcpy(field, MESSAGE_PREFIX), SHORT_MESSAGE, format, own);
    va_end(own);
    if (length < 0)
        return -ENOMEM;
    // vsnprintf() returns the full length even when it cuts the text. A message of 3000 characters
    // gives 3001, which exceeds 2048, so it is formatted again into 3009 bytes.
    const size_t size = static_cast<size_t>(length) + 1;
    if (size > MESSAGE_FIELD_MAX - MESSAGE_PREFIX_LENGTH)
        return -ENOBUFS;
    if (size > SHORT_MESSAGE) {
        field = TRY_NEW(room.get(MESSAGE_PREFIX_LENGTH + size));
        errno = saved_errno; // for "%m"
        (void) vsnprintf(stpcpy(field, MESSAGE_PREFIX), size, format, arguments);
    }
    (void) delete_trailing_chars(field, WHITESPACE);
    // Nothing but white space was given: no record is sent, and that is a success.
    if (streq(field, MESSAGE_PREFIX))
        return 0;

    char priority_field[] = "PRIORITY=0";
    // One digit is enough, as the range was checked above: 6 gives "PRIORITY=6".
    priority_field[strlen("PRIORITY=")] = static_cast<char>('0' + priority);
    const struct iovec fields[] = {iovec_of(field), iovec_of(priority_field)};
    return Record(fields, ELEMENTSOF(fields), location, n_location).send();
}

int cv_journal_printv(int priority, const char *format, va_list arguments) {
    return print(priority, nullptr, 0, format, arguments);
}

int cv_journal_print(int priority, const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = print(priority, nullptr, 0, format, arguments);
    va_end(arguments);
    return r;
}

int cv_journal_printv_with_location(int priority, const char *file, const char *line, const char *func,
                                    const char *format, va_list arguments) {
    const Location location(file, line, func);
    return print(priority, location.fields, location.count, format, arguments);
}

int cv_journal_print_with_location(int priority, const char *file, const char *line, const char *func,
                                   const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int r = cv_journal_printv_with_location(priority, file, line, func, format, arguments);
    va_end(arguments);
    return r;
}

static int send_error(const struct iovec *location, size_t n_location, const char *message) {
    // Read before anything else, since the calls below may change it.
    const int error = errno;
    const KeepErrno keep;
    char buffer[256], error_field[32];
    // The result must be used and not the buffer, which this variant of strerror_r() may leave
    // untouched.
    const char *const text = strerror_r(error, buffer, sizeof buffer);
    (void) snprintf(error_field, sizeof error_field, "ERRNO=%i", error);
    // "open" with "No such file or directory" takes 8 + 4 + 2 + 25 + 1 = 40 bytes. Without a
    // message the two for ": " stay unused.
    const size_t size = MESSAGE_PREFIX_LENGTH + strlen(or_empty(message)) + strlen(": ") + strlen(text) + 1;
    FieldRoom room;
    char *const field = TRY_NEW(room.get(size));
    (void) snprintf(field, size, MESSAGE_PREFIX "%s%s%s", or_empty(message), is_empty(message) ? "" : ": ",
                    text);
    const struct iovec fields[] = {iovec_of("PRIORITY=3"), iovec_of(field), iovec_of(error_field)};
    return Record(location, n_location, fields, ELEMENTSOF(fields)).send();
}

int cv_journal_perror(const char *message) { return send_error(nullptr, 0, message); }

int cv_journal_perror_with_location(const char *file, const char *line, const char *func,
                                    const char *message) {
    const Location location(file, line, func);
    return send_error(location.fields, location.count, message);
}

// Unlike the sending of records, this fails if the daemon's socket is missing. The caller owns the
// returned descriptor.
int cv_journal_stream_fd(const char *identifier, int priority, int level_prefix) {
    check_return(priority >= 0 && priority <= 7, -EINVAL);
    // A line end would move the lines after it, which mean something else.
    check_return(!strchr(or_empty(identifier), '\n'), -EINVAL);
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd)
        return -errno;
    TRY(connect_unix_path(fd.get(), AT_FDCWD, STREAM_SOCKET));
    if (shutdown(fd.get(), SHUT_RD) < 0)
        return -errno;
    (void) fd_set_sndbuf(fd.get(), SEND_BUFFER_SIZE, true);

    // The daemon tells these seven lines apart by their position. For "app", 6 and a true prefix
    // they are "app", an empty one, 6, 1 and three times 0.
    const OwnedString header =
        TRY_NEW(format_text("%s\n\n%i\n%i\n0\n0\n0\n", or_empty(identifier), priority, level_prefix != 0));
    // The header has to be out before the caller gets the descriptor, or its first lines would be
    // taken for the header.
    TRY(loop_write(fd.get(), header.get(), SIZE_MAX));
    return fd.release();
}
