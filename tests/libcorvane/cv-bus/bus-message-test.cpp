/*
 * Builds messages, seals them and compares their bytes, then reads them back from their own parts,
 * from one flat string and from a copy. Other tests feed in damaged or hand-made headers, make
 * allocations fail, and put memory files and descriptors into messages. A message goes through
 * fixed stages: it is appended to, sealed with a cookie, and only then read or turned into wire
 * form. The fixture's bus is one end of a connected pair and serves mainly as the context in which
 * messages are made.
 */
#include "basic/files/memory-files.h"
#include "basic/io/descriptor.h"
#include "basic/process/background-work.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/lingering-connection.h"

#include <sys/stat.h>
#include <unistd.h>

namespace {

class BusMessage : public testing::Test {
protected:
    BusPair pair;
    cv_bus *bus = pair.client.get();
    OwnedMessage m;

    void new_call() { ASSERT_EQ(cv_bus_message_new_method_call(bus, Out(m), "a.b", "/a", "a.b", "C"), 0); }
    // Cuts the body off the end, because the length of the header depends on its fields. The
    // message has to be sealed first.
    std::string body() {
        const std::string bytes = wire_form(m.get());
        return bytes.substr(bytes.size() - m->body_size);
    }
};

// Takes numbers and letters in one list, and zeros among them don't end the string.
std::string bytes_of(std::initializer_list<int> bytes) { return std::string(bytes.begin(), bytes.end()); }

TEST_F(BusMessage, ValuesOnTheWire) {
    struct Case {
        const char *signature;
        std::function<int(cv_bus_message *)> append;
        std::string body;
    };
    // Expected bytes are little-endian. In "as" the length 15 is 4 + 2 for "a", 2 of padding and 4
    // + 3 for "bc". In "ax" the length 8 leaves out the 4 bytes of padding before the first
    // element. In "g(yb)" the signature takes 4 bytes, the struct starts at 8, the boolean is
    // aligned to 12, and 17 is stored as 1.
    for (const auto &[signature, append, expected] : std::initializer_list<Case>{
             {"yu", [](auto *m) { return cv_bus_message_append(m, "yu", 1, 2u); },
              bytes_of({1, 0, 0, 0, 2, 0, 0, 0})},
             {"as", [](auto *m) { return cv_bus_message_append(m, "as", 2u, "a", "bc"); },
              bytes_of({15, 0, 0, 0, 1, 0, 0, 0, 'a', 0, 0, 0, 2, 0, 0, 0, 'b', 'c', 0})},
             {"ax", [](auto *m) { return cv_bus_message_append(m, "ax", 1u, int64_t(3)); },
              bytes_of({8, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0})},
             {"v", [](auto *m) { return cv_bus_message_append(m, "v", "u", 7u); },
              bytes_of({1, 'u', 0, 0, 7, 0, 0, 0})},
             {"g(yb)", [](auto *m) { return cv_bus_message_append(m, "g(yb)", "ai", 5, 17); },
              bytes_of({2, 'a', 'i', 0, 0, 0, 0, 0, 5, 0, 0, 0, 1, 0, 0, 0})},
         }) {
        new_call();
        EXPECT_EQ(append(m.get()), 1) << signature;
        EXPECT_EQ(cv_bus_message_seal(m.get(), 1, 0), 0);
        EXPECT_STREQ(cv_bus_message_get_signature(m.get(), true), signature);
        EXPECT_EQ(body(), expected) << signature;
    }
}

TEST_F(BusMessage, RefusesWhatDoesNotFitTheSignature) {
    const int number = 1;
    new_call();
    EXPECT_EQ(cv_bus_message_append(m.get(), "()"), -EINVAL);
    EXPECT_EQ(cv_bus_message_open_container(m.get(), 'e', "sv"), -ENXIO); // outside of an array
    // An array has exactly one element type, and "us" is two. As the contents of a struct the same
    // text is fine.
    EXPECT_EQ(cv_bus_message_open_container(m.get(), 'a', "us"), -EINVAL);
    EXPECT_EQ(cv_bus_message_open_container(m.get(), 'r', "us"), 0);
    // The struct expects 'u' next, and equal width does not make 'i' acceptable. The refusal
    // leaves the position where it was, so the right type can follow.
    EXPECT_EQ(cv_bus_message_append_basic(m.get(), 'i', &number), -ENXIO);
    EXPECT_EQ(cv_bus_message_append_basic(m.get(), 'u', &number), 0);
    EXPECT_EQ(cv_bus_message_close_container(m.get()), -EINVAL); // a member is missing
    EXPECT_EQ(cv_bus_message_append_basic(m.get(), 's', "\xff"), -EINVAL);
    // The struct is still open. This failure does not end the message either: the missing member
    // is added and sealing succeeds later.
    EXPECT_EQ(cv_bus_message_seal(m.get(), 1, 0), -EBADMSG);
    EXPECT_EQ(cv_bus_message_append_basic(m.get(), 's', "x"), 0);
    EXPECT_EQ(cv_bus_message_close_container(m.get()), 0);
    // The cookie has 32 bits on the wire, and this is the first value that does not fit.
    EXPECT_EQ(cv_bus_message_seal(m.get(), uint64_t(1) << 32, 0), -EOPNOTSUPP);
    EXPECT_EQ(cv_bus_message_seal(m.get(), 1, 0), 0);
    EXPECT_EQ(cv_bus_message_seal(m.get(), 1, 0), -EPERM);
    EXPECT_EQ(cv_bus_message_append_basic(m.get(), 's', "x"), -EPERM);

    // Sizes whose sum would wrap poison the message instead of writing far beyond its memory.
    new_call();
    char *space;
    // The 4 bytes of the length word alone would bring SIZE_MAX - 3 round to 0. Unlike the
    // refusals above, this error stays with the message, and later calls return -ESTALE.
    EXPECT_EQ(cv_bus_message_append_string_space(m.get(), SIZE_MAX - 3, &space), -ENOMEM);
    EXPECT_EQ(cv_bus_message_seal(m.get(), 1, 0), -ESTALE);
    new_call();
    // Added without a check, the two sizes would give 11. The null pointers are harmless only
    // because the sum is refused before anything is copied.
    const iovec huge[] = {{nullptr, SIZE_MAX - 4}, {nullptr, 16}};
    EXPECT_EQ(cv_bus_message_append_string_iovec(m.get(), huge, 2), -ENOMEM);
    EXPECT_EQ(cv_bus_message_append_array_iovec(m.get(), 'y', huge, 2), -ESTALE);
}

// Everything at once: nested containers whose length words move, and parts in memory files between them.
void append_rich_body(cv_bus_message *m) {
    // The 10 bytes include the zero behind "long text", and the 16 bytes are two values of type x.
    // Both descriptors are closed when this function returns, so the message needs its own hold on
    // the files.
    OwnedFd text(memfd_new_and_seal("text", "long text", 10)),
        numbers(memfd_new_and_seal("numbers", "12345678abcdefgh", 16));
    // One value of each basic type except the descriptor 'h'. expect_rich_body() reads the same
    // values in the same order, so the two functions have to change together.
    ASSERT_EQ(cv_bus_message_append(m, "sybnqiuxtdog", "first", 1, 1, -2, 3, -4, 5u, int64_t(-6), uint64_t(7),
                                    8.5, "/o", "a{sv}"),
              1);
    ASSERT_EQ(cv_bus_message_open_container(m, 'a', "{sv}"), 0);
    for (int i = 0; i < 40; ++i)
        ASSERT_EQ(cv_bus_message_append(m, "{sv}", std::to_string(i).c_str(), "a(ys)", 2u, i, "x", 2, "yy"),
                  1);
    // This entry is opened by hand because the calls that append a memory file take no format
    // string. UINT64_MAX as the size means the whole file.
    ASSERT_EQ(cv_bus_message_open_container(m, 'e', "sv"), 0);
    ASSERT_EQ(cv_bus_message_append_string_memfd(m, text.get(), 0, UINT64_MAX), 0);
    ASSERT_EQ(cv_bus_message_open_container(m, 'v', "ax"), 0);
    ASSERT_EQ(cv_bus_message_append_array_memfd(m, 'x', numbers.get(), 0, UINT64_MAX), 0);
    ASSERT_EQ(cv_bus_message_close_container(m), 0);
    ASSERT_EQ(cv_bus_message_close_container(m), 0);
    // Goes on in ordinary memory after the parts in files, so alignment and the array's length
    // must count the bytes of those files too.
    ASSERT_EQ(cv_bus_message_append(m, "{sv}", "last", "y", 9), 1);
    ASSERT_EQ(cv_bus_message_close_container(m), 0);
}

void expect_rich_body(cv_bus_message *m) {
    const char *text, *path, *signature, *key;
    uint8_t byte;
    int boolean, i;
    int16_t n;
    uint16_t q;
    unsigned u;
    int64_t x;
    uint64_t t;
    double d;
    ASSERT_EQ(cv_bus_message_read(m, "sybnqiuxtdog", &text, &byte, &boolean, &n, &q, &i, &u, &x, &t, &d,
                                  &path, &signature),
              1);
    EXPECT_STREQ(text, "first");
    EXPECT_EQ(std::tuple(byte, boolean, n, q, i, u, x, t, d), std::tuple(1, 1, -2, 3, -4, 5u, -6, 7u, 8.5));
    EXPECT_STREQ(path, "/o");
    EXPECT_STREQ(signature, "a{sv}");
    ASSERT_EQ(cv_bus_message_enter_container(m, 'a', "{sv}"), 1);
    for (int entry = 0; entry < 40; ++entry) {
        const char *two[2];
        uint8_t numbers[2];
        ASSERT_EQ(
            cv_bus_message_read(m, "{sv}", &key, "a(ys)", 2u, &numbers[0], &two[0], &numbers[1], &two[1]), 1);
        EXPECT_EQ(key, std::to_string(entry));
        EXPECT_EQ(numbers[0], entry);
        EXPECT_STREQ(two[1], "yy");
    }
    const void *array;
    size_t size;
    // The entry with the memory files is read step by step: the key, then the variant, then its
    // array as one block of 16 bytes.
    ASSERT_EQ(cv_bus_message_enter_container(m, 'e', "sv"), 1);
    ASSERT_EQ(cv_bus_message_read(m, "s", &key), 1);
    EXPECT_STREQ(key, "long text");
    ASSERT_EQ(cv_bus_message_enter_container(m, 'v', "ax"), 1);
    ASSERT_EQ(cv_bus_message_read_array(m, 'x', &array, &size), 1);
    EXPECT_EQ(std::string(static_cast<const char *>(array), size), "12345678abcdefgh");
    ASSERT_EQ(cv_bus_message_exit_container(m), 1);
    ASSERT_EQ(cv_bus_message_exit_container(m), 1);
    ASSERT_EQ(cv_bus_message_read(m, "{sv}", &key, "y", &byte), 1);
    EXPECT_STREQ(key, "last");
    // At the end of the array a read returns 0 rather than an error, which lets a caller loop
    // until nothing is left.
    EXPECT_EQ(cv_bus_message_read(m, "{sv}", &key, "y", &byte), 0);
    EXPECT_EQ(cv_bus_message_exit_container(m), 1);
    EXPECT_EQ(cv_bus_message_at_end(m, true), 1);
}

TEST_F(BusMessage, ComesBackAsItWasWritten) {
    new_call();
    append_rich_body(m.get());
    ASSERT_EQ(cv_bus_message_seal(m.get(), 7, 0), 0);
    expect_rich_body(m.get());

    OwnedMessage parsed, copy;
    // The wire form is one flat string, so the parts that were in memory files now lie in the same
    // block as the rest.
    ASSERT_EQ(parse_wire_form(bus, wire_form(m.get()), Out(parsed)), 0);
    expect_rich_body(parsed.get());

    // expect_rich_body() has read to the end, and copying starts at the current read position.
    ASSERT_EQ(cv_bus_message_rewind(parsed.get(), true), 1);
    ASSERT_EQ(cv_bus_message_new_method_call(bus, Out(copy), "a.b", "/a", "a.b", "C"), 0);
    ASSERT_EQ(cv_bus_message_copy(copy.get(), parsed.get(), true), 1);
    // Nothing is left to copy, which is 0 and not an error.
    EXPECT_EQ(cv_bus_message_copy(copy.get(), parsed.get(), true), 0);
    // The same header fields and the same cookie as the original, so that the wire forms can be
    // compared whole and not just their bodies.
    ASSERT_EQ(cv_bus_message_seal(copy.get(), 7, 0), 0);
    EXPECT_EQ(wire_form(copy.get()), wire_form(m.get()));
}

TEST_F(BusMessage, DamagedCopiesAreReadSafely) {
    new_call();
    ASSERT_EQ(cv_bus_message_append(m.get(), "a{sv}asv", 2u, "a", "(uas)", 1u, 1u, "b", "c", "v", "g", "s",
                                    2u, "d", "e", "ay", 3u, 1, 2, 3),
              1);
    ASSERT_EQ(cv_bus_message_seal(m.get(), 7, 0), 0);
    const std::string good = wire_form(m.get());
    unsigned accepted = 0;
    // Each byte is changed in three ways: its lowest bit, its highest bit and all bits. Header
    // bytes are hit as well as lengths, signatures and values in the body.
    for (size_t i = 0; i < good.size(); ++i)
        for (const int change : {1, 0x80, 0xff}) {
            std::string damaged = good;
            damaged[i] = static_cast<char>(damaged[i] ^ change);
            OwnedMessage parsed, copy;
            if (parse_wire_form(bus, damaged, Out(parsed)) < 0)
                continue;
            // What parses is walked by skipping, by copying and by fetching single arguments.
            // Their results are ignored because an error is as good as a value here; what counts
            // is that they return and stay within the message.
            ++accepted;
            (void) cv_bus_message_skip(parsed.get(), parsed->root_container.signature);
            (void) cv_bus_message_rewind(parsed.get(), true);
            (void) cv_bus_message_new(bus, Out(copy), 1);
            (void) cv_bus_message_copy(copy.get(), parsed.get(), true);
            const char *argument;
            for (unsigned n = 0; n < 4; ++n)
                (void) bus_message_get_arg(parsed.get(), n, &argument);
        }
    EXPECT_GT(accepted, 0u); // damage in the body shows only when it is read
}

// A header with one field after the other, as bytes.
class Wire {
public:
    explicit Wire(uint8_t type, bool big_endian = false) : big_(big_endian) {
        // The fixed 16 bytes: byte order, type, flags and version, then the body size 0, the
        // cookie 9 and the size of the field array, which done() fills in.
        bytes_ = {big_ ? 'B' : 'l', static_cast<char>(type), 0, 1};
        number(0);
        number(9);
        number(0);
    }
    // Writes four bytes in the chosen order and adds no padding. The caller has to be at a
    // multiple of 4, as it is after field() with a type of one letter.
    Wire &number(uint32_t value) {
        for (int i = 0; i < 4; ++i)
            bytes_ += static_cast<char>(value >> (big_ ? 24 - 8 * i : 8 * i));
        return *this;
    }
    // Starts a field at the next multiple of 8, so 27 bytes become 32, and writes its code and the
    // signature of its variant. The value must follow from the caller.
    Wire &field(int code, const std::string &type) {
        bytes_.resize((bytes_.size() + 7) & ~size_t(7));
        bytes_ += static_cast<char>(code);
        bytes_ += static_cast<char>(type.size());
        bytes_ += type + '\0';
        return *this;
    }
    Wire &text(int code, const char *type, const std::string &value) {
        field(code, type).number(static_cast<uint32_t>(value.size()));
        bytes_ += value + '\0';
        return *this;
    }
    // For values that the other helpers can't express. Padding and inner lengths are up to the
    // caller.
    Wire &raw(const std::string &more) {
        bytes_ += more;
        return *this;
    }
    // Puts in the size of the field array, which counts neither the first 16 bytes nor the padding
    // at the end, so it is taken before the last resize. The header of call() has 42 bytes at that
    // point: 26 is written at offset 12 and the result is 48 bytes long. A second Wire supplies
    // the number in the same byte order.
    std::string done() {
        Wire size(1, big_);
        size.bytes_.clear();
        size.number(static_cast<uint32_t>(bytes_.size() - 16));
        bytes_.replace(12, 4, size.bytes_);
        bytes_.resize((bytes_.size() + 7) & ~size_t(7));
        return bytes_;
    }

private:
    bool big_;
    std::string bytes_;
};

Wire call(bool big = false) { return Wire(1, big).text(1, "o", "/a").text(3, "s", "M"); }

TEST_F(BusMessage, HeadersOfOthers) {
    // Each step is the signature of a variant that holds another variant, 3 bytes long. The
    // explicit length keeps the zero byte.
    std::string variants; // in variants, deeper than any stack should go
    for (int i = 0; i < 4000; ++i)
        variants += std::string("\1v\0", 3);
    // Known fields must have their type, appear once and suit the kind of message, while the
    // unknown code 10 is skipped if its value is well formed. In the unknown list 13 is the length
    // of the array: 4 for the first length, 4 for "x" with its zero and padding, 4 for the second
    // length and 1 for the zero of the empty string.
    const struct {
        const char *what;
        std::string bytes;
        int result;
    } cases[] = {
        {"a call", call().done(), 0},
        {"big endian", call(true).done(), 0},
        {"too short", std::string(15, 'l'), -EBADMSG},
        {"bytes behind the body", call().done() + std::string(8, 0), -EBADMSG},
        {"without a member", Wire(1).text(1, "o", "/a").done(), -EBADMSG},
        {"two paths", call().text(1, "o", "/b").done(), -EBADMSG},
        {"a path of another type", Wire(1).text(1, "s", "/a").text(3, "s", "M").done(), -EBADMSG},
        {"a call that replies", call().field(5, "u").number(3).done(), -EBADMSG},
        {"a reply to nothing", Wire(2).field(5, "u").number(0).done(), -EBADMSG},
        {"a reply", Wire(2).field(5, "u").number(3).done(), 0},
        {"an error without a name", Wire(3).field(5, "u").number(3).done(), -EBADMSG},
        {"a signal without an interface", Wire(4).text(1, "o", "/a").text(3, "s", "M").done(), -EBADMSG},
        {"descriptors that didn't come", call().field(9, "u").number(1).done(), -EBADMSG},
        {"pretends to be local", Wire(2).field(5, "u").number(3).text(1, "o", BUS_LOCAL_PATH).done(),
         -EBADMSG},
        {"an unknown field", call().text(10, "s", "x").done(), 0},
        {"an unknown struct",
         call()
             .field(10, "(su)")
             .raw(std::string(1, 0))
             .number(1)
             .raw(std::string("x\0\0\0", 4))
             .number(4)
             .done(),
         0},
        {"an unknown list",
         call()
             .field(10, "as")
             .raw(std::string(3, 0))
             .number(13)
             .number(1)
             .raw(std::string("x\0\0\0", 4))
             .number(0)
             .raw(std::string(1, 0))
             .done(),
         0},
        {"endless variants", call().field(10, "v").raw(variants).done(), -EBADMSG},
    };
    for (const auto &[what, bytes, result] : cases) {
        OwnedMessage parsed;
        EXPECT_EQ(parse_wire_form(bus, bytes, Out(parsed)), result) << what;
        // A refused header leaves parsed empty. For calls the cookie must be 9 in either byte
        // order.
        if (parsed && parsed->header->type == 1) {
            uint64_t cookie;
            EXPECT_STREQ(cv_bus_message_get_path(parsed.get()), "/a") << what;
            EXPECT_EQ(cv_bus_message_get_cookie(parsed.get(), &cookie), 0);
            EXPECT_EQ(cookie, 9u) << what;
        }
    }
}

TEST_F(BusMessage, ViewsFollowTheGrowingHeaderAndBody) {
    ASSERT_EQ(cv_bus_message_new(bus, Out(m), CV_BUS_MESSAGE_METHOD_CALL), 0);
    bus_message_set_sender_driver(bus, m.get());
    const std::string longest = "/" + std::string(5000, 'p');
    OwnedMessage call;
    ASSERT_EQ(cv_bus_message_new_method_call(bus, Out(call), nullptr, "/short", nullptr, "M"), 0);
    // Adds a second path field directly, so the header grows by more than 5000 bytes and its
    // memory may move. The path seen by callers must still be the first one, wherever it lies now.
    ASSERT_EQ(message_append_field_string(call.get(), BUS_MESSAGE_HEADER_PATH, 'o', longest.c_str(), nullptr),
              0);
    EXPECT_STREQ(cv_bus_message_get_path(call.get()), "/short");
    EXPECT_EQ(cv_bus_message_set_destination(call.get(), "a.b"), 0);
    // A destination can be set once; the refusal leaves the first one in place.
    EXPECT_EQ(cv_bus_message_set_destination(call.get(), "a.c"), -EEXIST);
    EXPECT_STREQ(cv_bus_message_get_destination(call.get()), "a.b");
    EXPECT_STREQ(cv_bus_message_get_sender(m.get()), "org.freedesktop.DBus");

    // An error's text lives in the body.
    const cv_bus_error error{"a.b.C", "what happened", 0};
    OwnedMessage reply;
    ASSERT_EQ(bus_message_new_synthetic_error(bus, 3, &error, Out(reply)), 0);
    // The body grows far beyond its first string, and the error's message has to follow if the
    // memory moves.
    ASSERT_EQ(cv_bus_message_append(reply.get(), "s", longest.c_str()), 1);
    EXPECT_STREQ(cv_bus_message_get_error(reply.get())->message, "what happened");
}

TEST_F(BusMessage, RepliesFollowTheirCall) {
    new_call();
    OwnedMessage reply;
    EXPECT_EQ(cv_bus_message_new_method_return(m.get(), Out(reply)), -EPERM); // not sent yet
    ASSERT_EQ(cv_bus_message_seal(m.get(), 5, 0), 0);
    // The reply takes this signature over from its call. An empty reply can't be sealed, but it
    // stays open and passes once the string is added.
    m->enforced_reply_signature = "s";
    ASSERT_EQ(cv_bus_message_new_method_return(m.get(), Out(reply)), 0);
    EXPECT_EQ(cv_bus_message_seal(reply.get(), 1, 0), -ENOMSG);
    EXPECT_EQ(cv_bus_message_append(reply.get(), "s", "x"), 1);
    EXPECT_EQ(cv_bus_message_seal(reply.get(), 1, 0), 0);
    EXPECT_EQ(reply->reply_cookie, 5u);

    // Rebuilt for another kind of peer, an error keeps its text also after somebody has read it.
    ASSERT_EQ(cv_bus_message_new_method_errorf(m.get(), Out(reply), "a.b.C", "text %i", 3), 0);
    ASSERT_EQ(cv_bus_message_sensitive(reply.get()), 0);
    ASSERT_EQ(cv_bus_message_seal(reply.get(), 2, 0), 0);
    // Moves the read position to the end. Rebuilding has to start from the beginning all the same,
    // or the text would be lost.
    ASSERT_EQ(cv_bus_message_skip(reply.get(), "s"), 1);
    // The rebuilding call may replace the message behind the pointer, so ownership is given up
    // before it and taken back afterwards.
    cv_bus_message *rebuilt = reply.release();
    ASSERT_EQ(bus_message_remarshal(bus, &rebuilt), 0);
    reply.reset(rebuilt);
    const char *text;
    EXPECT_EQ(cv_bus_message_read(rebuilt, "s", &text), 1);
    EXPECT_STREQ(text, "text 3");
    // "a.b.C" is not a name with an error number of its own, so EIO stands in for it.
    EXPECT_EQ(cv_bus_message_get_errno(rebuilt), EIO);
    EXPECT_TRUE(rebuilt->sensitive);
}

TEST_F(BusMessage, LacksMemoryCleanly) {
    // Repeats the same work with an allocation failing at a different point each time, until a
    // round gets through without a failure. Whatever was built up to then is released at the end
    // of the round.
    for (FailingAllocation nth; nth.again();) {
        OwnedMessage call;
        int r = cv_bus_message_new_method_call(bus, Out(call), "a.b", "/a", "a.b", "C");
        if (r >= 0)
            r = cv_bus_message_append(call.get(), "a{sv}s", 1u, "k", "as", 2u, "x", "y",
                                      std::string(300, 'z').c_str());
        if (r >= 0)
            r = cv_bus_message_seal(call.get(), 1, 0);
        // A failed allocation must reach the caller as -ENOMEM; neither success nor another error
        // may hide it.
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
    }
}

TEST_F(BusMessage, SecretsInFilesAndEmptyFiles) {
    new_call();
    ASSERT_EQ(cv_bus_message_sensitive(m.get()), 0);
    // The 7 bytes include the zero at the end of the text. The second file stays empty and becomes
    // an array without elements.
    OwnedFd secret(memfd_new_and_seal("secret", "secret", 7)), nothing(memfd_new("nothing"));
    EXPECT_EQ(cv_bus_message_append_string_memfd(m.get(), secret.get(), 0, UINT64_MAX), 0);
    EXPECT_EQ(cv_bus_message_append_array_memfd(m.get(), 'u', nothing.get(), 0, UINT64_MAX), 0);
    EXPECT_EQ(cv_bus_message_append(m.get(), "ys", 1, std::string(500, 's').c_str()), 1);
    // From offset 3, 5 bytes would end at 8, but the file has 7. The refused string leaves no
    // trace: sealing works and the signature skipped below has no second string from a file.
    EXPECT_EQ(cv_bus_message_append_string_memfd(m.get(), secret.get(), 3, 5), -EMSGSIZE);
    EXPECT_EQ(cv_bus_message_seal(m.get(), 1, 0), 0);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "sauys"), 1);
}

TEST(BusMessages, SlowEndsOfTheirDescriptorsDontHoldProcessOneUp) {
    // In a new pid namespace the test body runs as process 1, the case this is about.
    run_isolated({.namespaces = CLONE_NEWPID}, [] {
        LingeringConnection connection;
        if (!connection.fd)
            GTEST_SKIP() << "no loopback network";
        begin_background_work();
        const BusPair pair;
        OwnedMessage m;
        ASSERT_EQ(cv_bus_message_new(pair.client.get(), Out(m), CV_BUS_MESSAGE_METHOD_CALL), 0);
        // The message takes a duplicate of the descriptor, which is why the connection's own one
        // can be closed first.
        ASSERT_EQ(cv_bus_message_append(m.get(), "h", connection.fd.get()), 1);
        connection.fd.reset(); // the message has the last copy
        // Dropping the message gives up the last descriptor, whose close may wait for the
        // connection to finish. That wait belongs to the background work begun above, not to this
        // thread.
        m.reset();
    });
}

} // namespace
