/*
 * Writes bus messages and credentials as readable text, and messages as pcapng captures. For text,
 * cv_bus_message_dump optionally prints the header, which ends with a terse bus_creds_dump, then
 * rewinds the message and walks its body by peeking, entering and leaving containers; this moves
 * the message's read position. bus_creds_dump sends its facts through one CredsWriter, which
 * handles layout and colour, and leaves the capability sets to a helper. For a capture,
 * bus_pcap_header has to be written once before the frames, since each frame refers to the
 * interface declared there.
 */
#include "libcorvane/cv-bus/bus-dump.h"

#include "basic/io/streams.h"
#include "basic/process/last-capability.h"
#include "basic/system/kernel-names.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/time/time-values.h"
#include "libcorvane/cv-bus/bus-message.h"
#include "libcorvane/cv-bus/bus-names.h"

#include <inttypes.h>
#include <unistd.h>

#define ANSI_HIGHLIGHT_GREEN "\033[0;1;32m"

// ---- Text ----

struct DumpColors {
    // With colours off all four are empty strings rather than null, so the format strings can
    // contain them unconditionally.
    const char *on, *red, *green, *off;

    DumpColors()
        : on(colors_enabled() ? ANSI_HIGHLIGHT : ""), red(colors_enabled() ? ANSI_HIGHLIGHT_RED : ""),
          green(colors_enabled() ? ANSI_HIGHLIGHT_GREEN : ""), off(colors_enabled() ? ANSI_NORMAL : "") {}
};

// Anybody on the bus can put control sequences into a text: they must not reach a terminal.
class DisplayText {
public:
    // Escapes only when f is a terminal; a file or pipe gets the text unchanged. A null text stays
    // null for or_none() to handle, and a failed escape shows "…" instead of the raw text. The
    // result of get() may point into this object, so a temporary serves only within the full
    // expression that creates it.
    DisplayText(FILE *f, const char *text) : text_(text) {
        if (text && string_has_cc(text, nullptr) && isatty(fileno(f))) {
            escaped_.reset(cescape(text));
            text_ = escaped_ ? escaped_.get() : "…";
        }
    }
    const char *get() const { return text_; }

private:
    const char *text_;
    OwnedString escaped_;
};

// Eight blanks a level, two more below a header. A subtree has no MESSAGE line around it and moves
// one level left: level 2 gives 16 blanks, 18 with the header, 8 for a subtree. The test for level
// 0 keeps the unsigned value from wrapping. The caller owns the result, which is null when memory
// runs out.
static char *indent(unsigned level, uint64_t flags) {
    if ((flags & CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY) && level > 0)
        --level;
    const size_t length = level * 8 + (flags & CV_BUS_MESSAGE_DUMP_WITH_HEADER ? 2 : 0);
    char *blanks = allocate<char>(length + 1);
    if (blanks) {
        memset(blanks, ' ', length);
        blanks[length] = 0;
    }
    return blanks;
}

static void dump_header(cv_bus_message *m, FILE *f) {
    const DumpColors colors;
    const uint8_t type = m->header->type;
    const char *type_name = bus_message_type_to_string(type);
    // Errors are red, returns green and signals plain; what remains, method calls and unknown
    // types alike, is highlighted.
    const char *type_color = type == CV_BUS_MESSAGE_METHOD_ERROR    ? colors.red
                             : type == CV_BUS_MESSAGE_METHOD_RETURN ? colors.green
                             : type != CV_BUS_MESSAGE_SIGNAL        ? colors.on
                                                                    : "";
    fprintf(f, "%s%s%s Type=%s%s%s  Endian=%c  Flags=%u  Version=%u", type_color,
            special_glyph(GLYPH_POINTER), colors.off, colors.on, type_name ? type_name : "(unknown)",
            colors.off, m->header->endian, m->header->flags, m->header->version);
    const uint64_t cookie = bus_message_cookie(m);
    if (cookie == BUS_SYNTHETIC_COOKIE)
        fputs(" Cookie=-1", f);
    else
        fprintf(f, " Cookie=%" PRIu64, cookie);
    if (m->reply_cookie)
        fprintf(f, "  ReplyCookie=%" PRIu64, m->reply_cookie);
    // A message without a realtime stamp shows the time of the dump here. The Realtime item
    // further down is then left out, which tells the two cases apart.
    char stamp[FORMAT_TIMESTAMP_MAX];
    const char *time = format_timestamp_style(
        stamp, sizeof stamp, m->realtime ? m->realtime : now(CLOCK_REALTIME), TIMESTAMP_US_UTC);
    fprintf(f, "  Timestamp=\"%s\"\n", or_none(time));

    // Both lambdas set this flag by reference, and it decides whether the line needs its newline.
    // It must be cleared before the second group, or a message without numbers would get an empty
    // line.
    bool any = false;
    auto item = [&](const char *key, const char *value) {
        if (value) {
            fprintf(f, "  %s=%s%s%s", key, colors.on, value, colors.off);
            any = true;
        }
    };
    item("Sender", m->sender);
    item("Destination", m->destination);
    item("Path", m->path);
    item("Interface", m->interface);
    item("Member", m->member);
    if (any)
        fputs("\n", f);
    if (cv_bus_error_is_set(&m->error))
        fprintf(f, "  ErrorName=%s%s%s  ErrorMessage=%s\"%s\"%s\n", colors.red, or_none(m->error.name),
                colors.off, colors.red, or_none(DisplayText(f, m->error.message).get()), colors.off);
    any = false;
    auto number = [&](const char *key, uint64_t value) {
        if (value) {
            fprintf(f, "  %s=%" PRIu64, key, value);
            any = true;
        }
    };
    number("Monotonic", m->monotonic);
    number("Realtime", m->realtime);
    number("SequenceNumber", m->seqnum);
    if (any)
        fputs("\n", f);
    bus_creds_dump(&m->creds, f, true);
}

// Reads one value, which also moves the message on to the next, and prints it on a line of its
// own.
static int dump_basic(cv_bus_message *m, char type, const char *prefix, FILE *f) {
    const DumpColors colors;
    // The reader fills the member that fits the type, and the switch has to read the same one.
    // Booleans and file descriptors have no member of their own: both are taken from s32.
    union {
        uint8_t u8;
        int16_t s16;
        uint16_t u16;
        int32_t s32;
        uint32_t u32;
        int64_t s64;
        uint64_t u64;
        double d64;
        const char *text;
    } value;
    const int r = cv_bus_message_read_basic(m, type, &value);
    if (r < 0)
        return log_error_errno(r, "Failed to get basic: %m");
    const char *on = colors.on, *off = colors.off;
    auto text = [&](const char *name) {
        fprintf(f, "%s%s \"%s%s%s\";\n", prefix, name, on, DisplayText(f, value.text).get(), off);
    };
    switch (type) {
    case CV_BUS_TYPE_BYTE:
        fprintf(f, "%sBYTE %s%u%s;\n", prefix, on, value.u8, off);
        break;
    case CV_BUS_TYPE_BOOLEAN:
        fprintf(f, "%sBOOLEAN %s%s%s;\n", prefix, on, value.s32 ? "true" : "false", off);
        break;
    case CV_BUS_TYPE_INT16:
        fprintf(f, "%sINT16 %s%i%s;\n", prefix, on, value.s16, off);
        break;
    case CV_BUS_TYPE_UINT16:
        fprintf(f, "%sUINT16 %s%u%s;\n", prefix, on, value.u16, off);
        break;
    case CV_BUS_TYPE_INT32:
        fprintf(f, "%sINT32 %s%i%s;\n", prefix, on, value.s32, off);
        break;
    case CV_BUS_TYPE_UINT32:
        fprintf(f, "%sUINT32 %s%u%s;\n", prefix, on, value.u32, off);
        break;
    case CV_BUS_TYPE_INT64:
        fprintf(f, "%sINT64 %s%" PRIi64 "%s;\n", prefix, on, value.s64, off);
        break;
    case CV_BUS_TYPE_UINT64:
        fprintf(f, "%sUINT64 %s%" PRIu64 "%s;\n", prefix, on, value.u64, off);
        break;
    case CV_BUS_TYPE_DOUBLE:
        fprintf(f, "%sDOUBLE %s%g%s;\n", prefix, on, value.d64, off);
        break;
    case CV_BUS_TYPE_UNIX_FD:
        fprintf(f, "%sUNIX_FD %s%i%s;\n", prefix, on, value.s32, off);
        break;
    case CV_BUS_TYPE_STRING:
        text("STRING");
        break;
    case CV_BUS_TYPE_OBJECT_PATH:
        text("OBJECT_PATH");
        break;
    // Of the D-Bus basic types only the signature is left. A type that isn't text needs its own
    // case above, or its bits would be used as a pointer.
    default:
        text("SIGNATURE");
    }
    return 0;
}

// Whatever isn't one of the first three is called a DICT_ENTRY, so call this only after
// bus_type_is_container() has said yes.
static const char *container_name(char type) {
    return type == CV_BUS_TYPE_ARRAY     ? "ARRAY"
           : type == CV_BUS_TYPE_VARIANT ? "VARIANT"
           : type == CV_BUS_TYPE_STRUCT  ? "STRUCT"
                                         : "DICT_ENTRY";
}

int cv_bus_message_dump(cv_bus_message *m, FILE *f, uint64_t flags) {
    check_return(m, -EINVAL);
    check_return(!(flags & ~_CV_BUS_MESSAGE_DUMP_KNOWN_FLAGS), -EINVAL);
    f = f ? f : stdout;
    const bool subtree = flags & CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY;
    if (flags & CV_BUS_MESSAGE_DUMP_WITH_HEADER)
        dump_header(m, f);
    // Earlier reads would otherwise hide the start of the body. For a subtree the argument is
    // false, so that the walk stays with the container the reader is in.
    int r = cv_bus_message_rewind(m, !subtree);
    if (r < 0)
        return log_error_errno(r, "Failed to rewind: %m");
    OwnedString outer(indent(0, flags));
    if (!outer)
        return log_oom();
    if (!subtree)
        fprintf(f, "%sMESSAGE \"%s\" {\n", outer.get(), cv_bus_message_get_signature(m, true));

    // A loop with a counter replaces recursion: level - 1 containers are open. A string followed
    // by an array of one string prints STRING at level 1, opens ARRAY and goes to 2, prints its
    // STRING, gets 0 from the peek, leaves the array and closes it at 1; the next 0 at level 1
    // ends the loop.
    for (unsigned level = 1;;) {
        char type;
        const char *contents;
        r = cv_bus_message_peek_type(m, &type, &contents);
        if (r < 0)
            return log_error_errno(r, "Failed to peek type: %m");
        if (r == 0) {
            if (level <= 1)
                break;
            r = cv_bus_message_exit_container(m);
            if (r < 0)
                return log_error_errno(r, "Failed to exit container: %m");
            // Must come before the prefix is made, so that the closing brace lines up with the
            // line that opened the container.
            --level;
        }
        const OwnedString prefix(indent(level, flags));
        if (!prefix)
            return log_oom();
        // After a container was left, r holds the result of the exit and no longer that of the
        // peek. The type is therefore tested too: 0 marks the end.
        if (r == 0 || !type) {
            fprintf(f, "%s};\n", prefix.get());
            continue;
        }
        if (!bus_type_is_container(type)) {
            r = dump_basic(m, type, prefix.get(), f);
            if (r < 0)
                return r;
            continue;
        }
        fprintf(f, "%s%s \"%s\" {\n", prefix.get(), container_name(type), contents);
        r = cv_bus_message_enter_container(m, type, contents);
        if (r < 0)
            return log_error_errno(r, "Failed to enter container: %m");
        ++level;
    }
    if (!subtree)
        fprintf(f, "%s};\n\n", outer.get());
    return 0;
}

// ---- Credentials ----

// One set of capabilities, four names on a line.
static void dump_capabilities(cv_bus_creds *c, FILE *f, const char *name, bool terse,
                              int (*has_capability)(cv_bus_creds *c, int capability)) {
    const DumpColors colors;
    // Capability 0 serves as a probe. A negative answer means the set isn't known and nothing is
    // written, whereas a known but empty set still gets its key.
    if (has_capability(c, 0) < 0)
        return;
    fprintf(f, "%s%s=%s", terse ? "  " : "", name, terse ? "" : colors.on);
    unsigned n = 0;
    for (unsigned i = 0; i <= cap_last_cap(); ++i) {
        if (has_capability(c, static_cast<int>(i)) <= 0)
            continue;
        if (n > 0)
            fputc(' ', f);
        // The break comes before each fourth name, counted over the whole set: the line with the
        // key holds names 1 to 3, the next one 4 to 7, then 8 to 11. The width pads an empty
        // string, two blanks wider in terse form to match its indentation.
        if (++n % 4 == 0)
            fprintf(f, "\n%*s", terse ? 10 : 8, "");
        fputs(or_none(capability_to_name(static_cast<int>(i))), f);
    }
    fputs("\n", f);
    if (!terse)
        fputs(colors.off, f);
}

class CredsWriter {
public:
    // In terse form two blanks go before each item and no newline after it, as in "  PID=7
    // TID=7", and end_group() finishes the line. Otherwise each item is coloured and ends its own
    // line.
    CredsWriter(cv_bus_creds *c, FILE *f, bool terse)
        : c_(c), f_(f), prefix_(terse ? "  " : ""), on_(terse ? "" : colors_.on),
          off_(terse ? "" : colors_.off), end_(terse ? "" : "\n"), terse_(terse) {}

    void text(const char *key, const char *value) {
        fprintf(f_, "%s%s=%s%s%s%s", prefix_, key, on_, or_none(DisplayText(f_, value).get()), off_, end_);
        any_ = true;
    }
    // int64_t holds both a signed pid_t and the full range of a 32-bit id, so 4294967295 isn't
    // printed as -1.
    void number(const char *key, int64_t value) {
        fprintf(f_, "%s%s=%s%" PRIi64 "%s%s", prefix_, key, on_, value, off_, end_);
        any_ = true;
    }
    // If joining fails, the value comes out empty and not as "n/a", which would claim that there
    // is none.
    void texts(const char *key, char *const *values) {
        const OwnedString joined = strv_join(values, " ");
        text(key, joined ? joined.get() : "");
    }
    // What is known is written, and "n/a" where the answer is that there is none.
    void found(const char *key, int (*get)(cv_bus_creds *c, const char **ret)) {
        // Starts as null, and a failure other than -ENODATA passes null on as well, so -ENXIO
        // isn't the only error that shows as "n/a".
        const char *value = nullptr;
        const int r = get(c_, &value);
        if (r != -ENODATA)
            text(key, r < 0 ? nullptr : value);
    }
    void found(const char *key, int (*get)(cv_bus_creds *c, uint32_t *ret)) {
        uint32_t value;
        const int r = get(c_, &value);
        if (r >= 0)
            number(key, value);
        else if (r != -ENODATA)
            text(key, nullptr);
    }
    void end_group() {
        if (terse_ && any_)
            fputs("\n", f_);
        any_ = false;
    }
    // The conversion to bool happens on the 64-bit result; returned as an int, bits 32 and up
    // would be lost.
    bool has(uint64_t bit) const { return c_->mask & bit; }

private:
    // Has to stay the first member: members are initialised in order of declaration, and on_ and
    // off_ copy pointers out of it.
    DumpColors colors_;
    cv_bus_creds *c_;
    FILE *f_;
    const char *prefix_, *on_, *off_, *end_;
    bool terse_, any_ = false;
};

// Plain facts are read from the record once their mask bit is tested; those that have to be worked
// out go through the getters, whose error codes decide what appears.
int bus_creds_dump(cv_bus_creds *c, FILE *f, bool terse) {
    check(c);
    f = f ? f : stdout;
    CredsWriter out(c, f, terse);

    if (out.has(CV_BUS_CREDS_PID))
        out.number("PID", c->pid);
    if (out.has(CV_BUS_CREDS_TID))
        out.number("TID", c->tid);
    if (out.has(CV_BUS_CREDS_PPID)) {
        // A parent of 0 is no process that could be named, so it is shown as "n/a".
        if (c->ppid)
            out.number("PPID", c->ppid);
        else
            out.text("PPID", nullptr);
    }
    if (out.has(CV_BUS_CREDS_TTY))
        out.text("TTY", c->tty);
    out.end_group();

    const struct {
        uint64_t bit;
        const char *key;
        uint32_t value;
    } ids[] = {
        {CV_BUS_CREDS_UID, "UID", c->uid},    {CV_BUS_CREDS_EUID, "EUID", c->euid},
        {CV_BUS_CREDS_SUID, "SUID", c->suid}, {CV_BUS_CREDS_FSUID, "FSUID", c->fsuid},
        {CV_BUS_CREDS_GID, "GID", c->gid},    {CV_BUS_CREDS_EGID, "EGID", c->egid},
        {CV_BUS_CREDS_SGID, "SGID", c->sgid}, {CV_BUS_CREDS_FSGID, "FSGID", c->fsgid},
    };
    for (const auto &[bit, key, value] : ids) {
        uid_t owner;
        // The owner comes from a getter and not from a field, so it can't be a row of the table.
        // It is placed between the user and group ids, and is tested before has(bit) so that it
        // appears even when the GID isn't known.
        if (bit == CV_BUS_CREDS_GID && cv_bus_creds_get_owner_uid(c, &owner) >= 0)
            out.number("OwnerUID", owner);
        if (out.has(bit))
            out.number(key, value);
    }
    if (out.has(CV_BUS_CREDS_SUPPLEMENTARY_GIDS)) {
        OwnedStrings gids;
        for (unsigned i = 0; i < c->n_supplementary_gids; ++i)
            (void) strv_extendf(InOut(gids), "%u", c->supplementary_gids[i]);
        out.texts("SupplementaryGIDs", gids.get());
    }
    out.end_group();

    if (out.has(CV_BUS_CREDS_COMM))
        out.text("Comm", c->comm);
    if (out.has(CV_BUS_CREDS_TID_COMM))
        out.text("TIDComm", c->tid_comm);
    if (out.has(CV_BUS_CREDS_EXE))
        out.text("Exe", c->exe);
    out.end_group();

    char **arguments;
    // The getter is used because the stored text has a NUL after each argument and would print
    // only the first. The results are treated as in found(), and arguments is read only on
    // success.
    const int r = cv_bus_creds_get_cmdline(c, &arguments);
    if (r >= 0)
        out.texts("CommandLine", arguments);
    else if (r != -ENODATA)
        out.text("CommandLine", nullptr);
    if (out.has(CV_BUS_CREDS_SELINUX_CONTEXT))
        out.text("Label", c->label);
    out.found("Description", cv_bus_creds_get_description);
    out.end_group();

    if (out.has(CV_BUS_CREDS_CGROUP))
        out.text("CGroup", c->cgroup);
    // Unit, slice and session are looked up in the cgroup on demand. Reading the fields directly
    // could find them still unset, hence the getters.
    out.found("Unit", cv_bus_creds_get_unit);
    out.found("Slice", cv_bus_creds_get_slice);
    out.found("UserUnit", cv_bus_creds_get_user_unit);
    out.found("UserSlice", cv_bus_creds_get_user_slice);
    out.found("Session", cv_bus_creds_get_session);
    out.end_group();

    out.found("AuditLoginUID", cv_bus_creds_get_audit_login_uid);
    out.found("AuditSessionID", cv_bus_creds_get_audit_session_id);
    out.end_group();

    if (out.has(CV_BUS_CREDS_UNIQUE_NAME))
        out.text("UniqueName", c->unique_name);
    char **names;
    // Here any error leaves the line out, -ENXIO included, unlike the command line above.
    if (cv_bus_creds_get_well_known_names(c, &names) >= 0)
        out.texts("WellKnownNames", names);
    out.end_group();

    // These write their own newlines, so the last group must be ended first, or in terse form they
    // would continue its line.
    dump_capabilities(c, f, "EffectiveCapabilities", terse, cv_bus_creds_has_effective_cap);
    dump_capabilities(c, f, "PermittedCapabilities", terse, cv_bus_creds_has_permitted_cap);
    dump_capabilities(c, f, "InheritableCapabilities", terse, cv_bus_creds_has_inheritable_cap);
    dump_capabilities(c, f, "BoundingCapabilities", terse, cv_bus_creds_has_bounding_cap);
    return 0;
}

// ---- Captures in the pcapng format ----

enum : uint32_t { SECTION_HEADER_BLOCK = 0x0A0D0D0A, INTERFACE_BLOCK = 1, PACKET_BLOCK = 6 };
// The underlying type matters: put() writes as many bytes as its argument has, and option codes
// take two where block types take four.
enum : uint16_t { OPTION_END = 0, OPTION_OS = 3, OPTION_APPLICATION = 4 };
constexpr uint16_t LINK_TYPE_DBUS = 231;

// Rounds up to a multiple of 4: 5 becomes 8, while 0 and 8 stay as they are.
constexpr uint32_t align4(size_t size) { return static_cast<uint32_t>((size + 3) & ~size_t(3)); }

// Writes the fields from left to right in the byte order of the host, without gaps, each as wide
// as its type; this is why the callers cast their constants. Results of fwrite() aren't looked at
// here, as the stream remembers an error until the final fflush_and_check().
template <typename... Fields> static void put(FILE *f, Fields... fields) {
    (fwrite(&fields, sizeof fields, 1, f), ...);
}
static void put_padding(FILE *f, size_t size) { fwrite("\0\0\0", 1, align4(size) - size, f); }

static void pcapng_putopt(FILE *f, uint16_t code, const void *data, size_t length) {
    check(length <= UINT16_MAX);
    // The length is stated without the padding: "Linux" gives a length of 5, followed by 5 bytes
    // of text and 3 zeros, 12 bytes with the code and length.
    put(f, code, static_cast<uint16_t>(length));
    fwrite(data, 1, length, f);
    put_padding(f, length);
}

int bus_pcap_header(size_t snaplen, const char *os, const char *app, FILE *f) {
    check(snaplen > 0 && snaplen <= UINT32_MAX);
    f = f ? f : stdout;
    auto option_size = [](const char *text) { return text ? 4 + align4(strlen(text)) : 0; };
    // The size precedes the data, so it must match what follows to the byte: 24 for the fixed
    // fields, the options, 4 for the end option and 4 for the size repeated at the end. With
    // "Linux" and no application that is 24 + 12 + 8 = 44.
    const uint32_t size = 24 + option_size(os) + option_size(app) + 4 + 4;
    put(f, SECTION_HEADER_BLOCK, size, uint32_t(0x1A2B3C4D), uint16_t(1), uint16_t(0), int64_t(-1));
    if (os)
        pcapng_putopt(f, OPTION_OS, os, strlen(os));
    if (app)
        pcapng_putopt(f, OPTION_APPLICATION, app, strlen(app));
    pcapng_putopt(f, OPTION_END, "", 0);
    put(f, size);
    // The fields add up to 20 bytes. Without options, pcapng counts timestamps in microseconds,
    // the unit of the usec_t values in the frames.
    put(f, INTERFACE_BLOCK, uint32_t(20), LINK_TYPE_DBUS, uint16_t(0), static_cast<uint32_t>(snaplen),
        uint32_t(20));
    return fflush_and_check(f);
}

int bus_message_pcap_frame(cv_bus_message *m, size_t snaplen, FILE *f) {
    check(m && snaplen > 0 && snaplen <= UINT32_MAX);
    f = f ? f : stdout;
    const usec_t time = m->realtime ? m->realtime : now(CLOCK_REALTIME);
    // Both lengths are recorded, so a reader can see that a message was cut. With 101 bytes and a
    // snaplen of 64, 64 are captured and the block takes 96; uncut it takes 32 + 104 = 136. The 32
    // are seven fields in front and the size repeated at the end.
    const size_t length = bus_message_size(m), captured = length < snaplen ? length : snaplen;
    const uint32_t block = 32 + align4(captured);
    put(f, PACKET_BLOCK, block, uint32_t(0), static_cast<uint32_t>(time >> 32), static_cast<uint32_t>(time),
        static_cast<uint32_t>(captured), static_cast<uint32_t>(length));
    // The budget shared by all writes. With 64 bytes and a header of 48, the first body part gets
    // at most 16; once nothing is left, the loop ends without mapping further parts.
    size_t rest = captured;
    auto write = [&](const void *data, size_t size) {
        size = size < rest ? size : rest;
        fwrite(data, 1, size, f);
        rest -= size;
    };
    write(m->header, bus_message_header_size(m));
    BusBodyPart *part = &m->body;
    for (unsigned i = 0; i < m->n_body_parts && rest > 0; ++i, part = part->next) {
        TRY(bus_body_part_map(part));
        write(part->data, part->size);
    }
    // Padding follows from captured, as the block size does. Both hold only if header and body
    // parts together supply that many bytes, so bus_message_size() has to agree with what is
    // written above.
    put_padding(f, captured);
    put(f, block);
    return fflush_and_check(f);
}
