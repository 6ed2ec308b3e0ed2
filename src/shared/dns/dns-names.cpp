/*
 * Reads and writes domain names as text, one label at a time. dns_label_unescape() decodes and
 * checks the label at the front and moves the pointer behind it; the walks over names rest on it,
 * most of them through DnsLabel. dns_label_unescape_suffix() looks for the start of the last label
 * and leaves the decoding to the same function. dns_label_escape() is the way back, and
 * dns_name_concat() goes both ways to get one spelling for a name. A length of 0 ends a walk, and
 * a negative result means that the name can't be used.
 */
#include "shared/dns/dns-names.h"

#include "basic/net/ip-address.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <initializer_list>
#include <string_view>

static bool is_host_character(char c) { return is_letter(c) || is_digit(c) || c == '-'; }

// Decodes one byte of a label, which begins at *at and may be an escape.
static int take_byte(const char **at, bool first, DnsLabelFlags flags) {
    const char *p = *at;
    const bool host_name = flags & LABEL_LDH;
    if (*p != '\\') {
        // Where char is signed, bytes from 128 up are negative. They are no control characters, so
        // UTF-8 passes unless LABEL_LDH is set.
        if ((*p >= 0 && *p < ' ') || *p == 127 ||
            (host_name && (!is_host_character(*p) || (first && *p == '-'))))
            return -EINVAL;
        *at = p + 1;
        return static_cast<unsigned char>(*p);
    }

    if (flags & LABEL_NO_ESCAPES)
        return -EINVAL;
    if (p[1] == '.' || p[1] == '\\') {
        if (host_name)
            return -EINVAL;
        *at = p + 2;
        return p[1];
    }
    // "\046" gives 0 * 100 + 4 * 10 + 6 = 46, a dot that is part of the label. "\300" is refused
    // below, as it doesn't fit into a byte.
    const int hundreds = TRY(undecchar(p[1])), tens = TRY(undecchar(p[2])), ones = TRY(undecchar(p[3]));
    const int byte = hundreds * 100 + tens * 10 + ones;
    if (byte > 255 || (host_name && !is_host_character(static_cast<char>(byte))))
        return -EINVAL;
    *at = p + 4;
    return byte;
}

// Without dest the label is only checked and measured, though size still limits it. *name moves
// only on success.
int dns_label_unescape(const char **name, char *dest, size_t size, DnsLabelFlags flags) {
    check(name && *name);
    const char *at = *name;
    size_t length = 0;
    char last = 0;
    while (*at && *at != '.') {
        // This comes before the test of the size, so that a label of 64 bytes is invalid, not just
        // too long for a buffer of 63.
        if (length == DNS_LABEL_MAX)
            return -EINVAL;
        if (length == size)
            return -ENOBUFS;
        last = static_cast<char>(TRY(take_byte(&at, length == 0, flags)));
        if (dest)
            dest[length] = last;
        length++;
    }
    if ((flags & LABEL_LDH) && last == '-')
        return -EINVAL;

    const bool keep_dot = flags & LABEL_KEEP_TRAILING_DOT;
    // The dot behind the label is skipped, so the next call begins at the next label. With
    // LABEL_KEEP_TRAILING_DOT the last dot of "com." stays for the caller, and another call there
    // gives -EINVAL.
    if (*at == '.' && (at[1] || !keep_dot)) {
        at++;
        if (*at == '.' && !keep_dot)
            return -EINVAL;
    }
    // Refuses ".com", while "." alone has nothing behind the dot and passes as the root.
    if (length == 0 && *at)
        return -EINVAL;
    // A label that fills the buffer gets no NUL, so callers have to go by the length.
    if (dest && length < size)
        dest[length] = 0;
    *name = at;
    return static_cast<int>(length);
}

// Whether a backslash takes the dot's meaning away.
static bool is_escaped(const char *name, const char *dot) {
    // An odd number of backslashes escapes the dot. In "a\\." there are two, which are one escaped
    // backslash and a real dot.
    const char *p = dot;
    while (p > name && p[-1] == '\\')
        p--;
    return (dot - p) % 2 != 0;
}

int dns_label_unescape_suffix(const char *name, const char **terminal, char *dest, size_t size) {
    check(name && terminal);
    if (!*terminal)
        return 0;
    const char *end = *terminal;
    // Only the first call can stand at the end of the text, where a final dot belongs to the root.
    // Later calls stand on the dot behind the label they want.
    if (!*end && end > name && end[-1] == '.' && !is_escaped(name, end - 1))
        end--;
    const char *start = end;
    while (start > name && (start[-1] != '.' || is_escaped(name, start - 1)))
        start--;

    const char *rest = start;
    const int length = TRY(dns_label_unescape(&rest, dest, size, {}));
    // In "a.." the decoder takes the last dot for the root and returns 0, but there is still a
    // label before it.
    if (length == 0 && start > name)
        return -EINVAL;
    *terminal = start > name ? start - 1 : nullptr;
    return length;
}

int dns_label_escape(const char *label, size_t length, char *dest, size_t size) {
    check(label && dest);
    if (length < 1 || length > DNS_LABEL_MAX)
        return -EINVAL;
    const char *const end = dest + size;
    char *to = dest;
    for (const char c : std::string_view(label, length)) {
        const bool plain = is_host_character(c) || c == '_', short_escape = c == '.' || c == '\\';
        // Each number includes the NUL: a space needs four characters for "\032" and one more, so
        // the end always fits.
        if (end - to < (plain ? 2 : short_escape ? 3 : 5))
            return -ENOBUFS;
        if (!plain)
            *to++ = '\\';
        if (plain || short_escape)
            *to++ = c;
        else {
            // Without the cast, byte 200 would be -56 where char is signed.
            const int byte = static_cast<unsigned char>(c);
            *to++ = decchar(byte / 100);
            *to++ = decchar(byte / 10);
            *to++ = decchar(byte);
        }
    }
    *to = 0;
    return static_cast<int>(to - dest);
}

int dns_label_escape_new(const char *label, size_t length, char **ret) {
    check(ret);
    OwnedString text = TRY_NEW(OwnedString(allocate<char>(DNS_LABEL_ESCAPED_MAX)));
    const int escaped_length = TRY(dns_label_escape(label, length, text.get(), DNS_LABEL_ESCAPED_MAX));
    *ret = text.release();
    return escaped_length;
}

int dns_name_concat(const char *a, const char *b, DnsLabelFlags flags, char **ret) {
    char name[DNS_HOSTNAME_MAX + 1] = "";
    size_t length = 0;
    // A missing name counts as an empty one, so either may be NULL.
    for (const char *rest : {or_empty(a), or_empty(b)})
        for (;;) {
            char label[DNS_LABEL_MAX], escaped[DNS_LABEL_ESCAPED_MAX];
            const int label_length = TRY(dns_label_unescape(&rest, label, sizeof label, flags));
            if (label_length == 0)
                break;
            const auto escaped_length = static_cast<size_t>(
                TRY(dns_label_escape(label, static_cast<size_t>(label_length), escaped, sizeof escaped)));
            const size_t dot = length > 0;
            if (length + dot + escaped_length > DNS_HOSTNAME_MAX)
                return -EINVAL;
            if (dot)
                name[length++] = '.';
            // The copy takes the NUL along, which keeps the name terminated after each label.
            memcpy(name + length, escaped, escaped_length + 1);
            length += escaped_length;
        }
    if (!ret)
        return 0;
    // "A\046b." and "com" become "A\.b.com": short escapes where there are any, no final dot,
    // letters as they were. Without labels the result is the root.
    char *result = strdup(length > 0 ? name : ".");
    if (!result)
        return -ENOMEM;
    *ret = result;
    return 0;
}

int dns_name_count_labels(const char *name) {
    check(name);
    int count = 0;
    // 127 labels of one byte take 254 bytes in a packet, and the root's zero makes 255, the most
    // that is allowed.
    for (DnsLabel label; TRY(label.take(&name)) > 0;)
        if (++count > static_cast<int>(DNS_N_LABELS_MAX))
            return -EINVAL;
    return count;
}

int dns_name_skip(const char *name, unsigned n_labels, const char **ret) {
    check(name && ret);
    // Skipping 2 labels of "a.b" gives 1 and an empty rest; skipping 3 gives 0.
    for (DnsLabel label; n_labels > 0; n_labels--)
        if (TRY(label.take(&name)) == 0) {
            *ret = "";
            return 0;
        }
    *ret = name;
    return 1;
}

int dns_name_suffix(const char *name, unsigned n_labels, const char **ret) {
    check(name && ret);
    // Counting goes through the whole name, so an invalid one fails before *ret is set. For 2
    // labels of "a.b.c" one is skipped, which leaves "b.c".
    const auto count = static_cast<unsigned>(TRY(dns_name_count_labels(name)));
    if (count < n_labels)
        return -EINVAL;
    TRY(dns_name_skip(name, count - n_labels, ret));
    return static_cast<int>(count - n_labels);
}

int dns_name_is_root(const char *name) {
    check(name);
    return streq_any(name, "", ".");
}

int dns_name_is_single_label(const char *name) {
    check(name);
    DnsLabel label;
    return TRY(label.take(&name)) > 0 && !*name;
}

int dns_name_dot_suffixed(const char *name) {
    check(name);
    const char *end = name;
    // The walk checks the name and ends at its NUL. For "." the call that returns 0 still moves
    // behind the dot, so the root counts as having one.
    for (DnsLabel label; TRY(label.take(&end)) > 0;)
        ;
    return end > name && end[-1] == '.' && !is_escaped(name, end - 1);
}

int dns_name_is_valid_or_address(const char *name) {
    check(name);
    // The empty text is refused here although it is the root elsewhere; "." passes.
    return !is_empty(name) && (in_addr_from_string_auto(name, nullptr, nullptr) >= 0 ||
                               dns_name_concat(name, nullptr, {}, nullptr) >= 0);
}

int dns_name_to_wire_format(const char *name, uint8_t *buffer, size_t size, bool canonical) {
    check(name && buffer);
    for (size_t used = 0;;) {
        if (used == size)
            return -ENOBUFS;
        // The label is decoded right into its place, and the byte before it gets the length
        // afterwards. "a.bc" becomes 1, a, 2, b, c, 0, which is 6 bytes.
        char *text = reinterpret_cast<char *>(buffer + used + 1);
        const auto length =
            static_cast<size_t>(TRY(dns_label_unescape(&name, text, size - used - 1, DnsLabelFlags{})));
        if (canonical)
            ascii_strlower_n(text, length);
        buffer[used] = static_cast<uint8_t>(length);
        used += 1 + length;
        if (used > DNS_WIRE_FORMAT_HOSTNAME_MAX)
            return -EINVAL;
        if (length == 0)
            return static_cast<int>(used);
    }
}
