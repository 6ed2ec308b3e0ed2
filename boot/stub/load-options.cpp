#include "boot/stub/load-options.h"

#include "boot/runtime/command-line.h"
#include "boot/stub/measurement.h"
#include "boot/stub/stub-log.h"

namespace {

// Reads the fields of a boot entry one by one, as long as they fit.
class EntryReader {
public:
    EntryReader(const void *data, uint32_t size) : next_(static_cast<const uint8_t *>(data)), left_(size) {}

    template <typename T> bool take(T *ret) {
        if (left_ < sizeof(T))
            return false;
        memcpy(ret, next_, sizeof(T));
        return skip(sizeof(T));
    }
    bool skip(size_t size) {
        if (left_ < size)
            return false;
        next_ += size;
        left_ -= static_cast<uint32_t>(size);
        return true;
    }
    const void *next() const { return left_ ? next_ : nullptr; }
    uint32_t left() const { return left_; }

private:
    const uint8_t *next_;
    uint32_t left_;
};

constexpr uint32_t KNOWN_ATTRIBUTES = 0x00001f09;

bool skip_text(EntryReader &entry) {
    for (char16_t unit; entry.take(&unit);)
        if (!unit)
            return true;
    return false;
}

bool skip_device_paths(EntryReader &entry, uint32_t length) {
    const uint32_t before = entry.left();
    for (EfiDevicePath node; entry.take(&node);) {
        if (node.Length < sizeof node || !entry.skip(node.Length - sizeof node))
            return false;
        if ((node.Type & 0x7f) == DEVICE_PATH_END && node.SubType == DEVICE_PATH_END_ENTIRE)
            return before - entry.left() == length;
    }
    return false;
}

void warn_once() {
    static bool warned;
    if (warned)
        return;
    warned = true;
    stub_log(STUB_WARNING "[Firmware Bug]: LoadOptions is an EFI_LOAD_OPTION descriptor\n");
    stub_log(STUB_WARNING "[Firmware Bug]: Using OptionalData as a workaround\n");
}

bool is_high_surrogate(char16_t unit) { return (unit & 0xfc00) == 0xd800; }
bool is_low_surrogate(char16_t unit) { return (unit & 0xfc00) == 0xdc00; }

// The options' length as UTF-8. Options that are too long are cut behind the last word that fits.
int command_line_length(const void *options, size_t units) {
    const auto unit_at = [&](size_t index) {
        char16_t unit;
        memcpy(&unit, static_cast<const uint8_t *>(options) + index * sizeof unit, sizeof unit);
        return unit;
    };

    int length = 0, whole_words = 0;
    bool quoted = false;
    for (size_t i = 0; i < units; i++) {
        const char16_t unit = unit_at(i);
        if (unit == 0 || unit == '\n')
            break;
        if (unit < 0x80) {
            if (unit == '"')
                quoted = !quoted;
            else if (!quoted && is_space(static_cast<char>(unit)))
                whole_words = length;
            length += 1;
        } else if (unit < 0x800) {
            length += 2;
        } else if (!is_high_surrogate(unit)) {
            length += 3;
        } else if (i + 1 == units) {
            break; // its other half is missing
        } else if (is_low_surrogate(unit_at(i + 1))) {
            length += 4;
            i++;
        } else {
            length += 3;
        }
        if (length > static_cast<int>(COMMAND_LINE_MAX)) {
            stub_log(STUB_ERROR "Command line is too long: truncated to %d bytes\n", whole_words);
            return whole_words;
        }
    }
    return length;
}

} // namespace

void stub_load_option_unwrap(const void **options, uint32_t *size) {
    EntryReader entry(*options, *size);
    uint32_t attributes;
    uint16_t path_length;
    if (!entry.take(&attributes) || (attributes & ~KNOWN_ATTRIBUTES) || !entry.take(&path_length) ||
        !skip_text(entry) || !skip_device_paths(entry, path_length))
        return;
    warn_once();
    *options = entry.next();
    *size = entry.left();
}

char *stub_cmdline_from_load_options(EfiLoadedImage *image) {
    const void *options = image->LoadOptions;
    uint32_t size = image->LoadOptionsSize;
    if (size > 0)
        (void) stub_measure_into_pcr(options, size, MeasuredEvent::LoadOptions);
    stub_load_option_unwrap(&options, &size);

    const int length = command_line_length(options, size / sizeof(char16_t));
    OwnedPool<char> command_line;
    if (stub_pool_alloc(length + 1, command_line) != EFI_SUCCESS)
        return nullptr;
    stub_format(command_line.get(), length + 1, "%.*ls", length,
                utf16_argument(static_cast<const char16_t *>(options)));
    return command_line.release();
}
