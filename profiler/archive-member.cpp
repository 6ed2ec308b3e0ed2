// Takes one member out of an archive of object files.
#include "profiler/module.h"

#include <algorithm>
#include <string_view>

#include <sys/stat.h>
#include <unistd.h>

namespace {

// The header is read from the file as it stands, so the fields must keep their order and widths.
// They are padded with blanks and have no terminating zero, which is why they are handled as
// string_view with an explicit length.
struct MemberHeader {
    char name[16], date[12], owner[6], group[6], mode[8], size[10], end[2];
};
static_assert(sizeof(MemberHeader) == 60);

constexpr std::string_view MAGIC = "!<arch>\n";

// Digits, then nothing but blanks; -1: anything else.
int64_t read_decimal(std::string_view text) {
    // "1234" followed by blanks gives 1234 and "12a" gives -1. In a field of blanks nothing is
    // found, npos + 1 wraps to 0, and the empty text gives -1. The longest text passed in has 15
    // characters, so the value can't overflow.
    text = text.substr(0, text.find_last_not_of(' ') + 1);
    int64_t value = 0;
    for (const char digit : text) {
        if (digit < '0' || digit > '9')
            return -1;
        value = value * 10 + digit - '0';
    }
    return text.empty() ? -1 : value;
}

// Copies from the current position in pieces of up to 4096 bytes: 10000 bytes go as 4096, 4096 and
// 1808. A short read or write counts as failure and leaves the output incomplete; extract_member
// then deletes it.
bool copy_bytes(int from, int to, int64_t size) {
    char buffer[4096];
    while (size > 0) {
        const auto piece = static_cast<size_t>(std::min<int64_t>(size, sizeof buffer));
        if (read_from_file(from, buffer, piece) != piece ||
            write(to, buffer, piece) != static_cast<ssize_t>(piece))
            return false;
        size -= static_cast<int64_t>(piece);
    }
    return true;
}

} // namespace

bool Module::read_ar(int archive, int output, char *member) {
    struct stat file;
    char magic[MAGIC.size()];
    if (fstat(archive, &file) < 0 || read_from_file(archive, magic, sizeof magic) != sizeof magic ||
        std::string_view(magic, sizeof magic) != MAGIC)
        return false;

    OwnedString long_names; // of members whose names don't fit into a header
    int64_t long_names_size = 0;
    for (;;) {
        MemberHeader header;
        if (read_from_file(archive, &header, sizeof header) != sizeof header)
            return false;
        const int64_t size = read_decimal({header.size, sizeof header.size});
        const off_t start = lseek(archive, 0, SEEK_CUR);
        // Checked before the size is used for malloc or a seek. The subtraction avoids a sum that
        // could overflow.
        if (size < 0 || start < 0 || size > file.st_size - start)
            return false;

        std::string_view name(header.name, sizeof header.name);
        if (name.starts_with("//")) {
            long_names.reset(static_cast<char *>(malloc(static_cast<size_t>(size) + 1)));
            if (!long_names || read_from_file(archive, long_names.get(), static_cast<size_t>(size)) !=
                                   static_cast<size_t>(size))
                return false;
            long_names_size = size;
            name = {};
        } else if (name[0] == '/' && name[1] >= '0' && name[1] <= '9') {
            const int64_t offset = read_decimal(name.substr(1));
            if (offset < 0 || offset >= long_names_size)
                return false;
            name = {long_names.get() + offset, static_cast<size_t>(long_names_size - offset)};
        }
        name = name.substr(0, name.find('/')); // a symbol table has no name
        if (!name.empty() && name == member)
            return copy_bytes(archive, output, size);
        // Members start at even offsets, so one of 7 bytes takes up 8. The seek counts from start
        // because the long-name table has been read by now and other members haven't.
        if (lseek(archive, start + size + size % 2, SEEK_SET) < 0)
            return false;
    }
}
