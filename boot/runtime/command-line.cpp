#include "boot/runtime/command-line.h"

#include "boot/runtime/boot-parameters.h"

namespace {

constexpr bool separates(char character) { return static_cast<uint8_t>(character) <= ' '; }

// Steps over the words of the command line. A line without an end is read no further than a real-mode segment
// reaches.
class Words {
public:
    explicit Words(const char *line) : line_(line), next_(line) {
        const uint64_t window_start = address_of(line) & ~0xfull;
        end_ = at_address<const char>(window_start + 0x10000);
    }

    bool take() {
        while (!at_end() && separates(*next_))
            next_++;
        start = next_;
        while (!at_end() && !separates(*next_))
            next_++;
        length = next_ - start;
        return length != 0;
    }
    bool starts_with(const char *text, size_t size) const {
        return length >= size && memcmp(start, text, size) == 0;
    }
    int position() const { return static_cast<int>(start - line_) + 1; }

    const char *start = nullptr;
    size_t length = 0;

private:
    bool at_end() const { return next_ == end_ || *next_ == 0; }

    const char *line_, *next_, *end_;
};

const char *command_line() { return at_address<const char>(command_line_address(*boot_parameters)); }

} // namespace

int boot_cmdline_find_value(const char *option, char *buffer, size_t size) {
    if (!command_line())
        return -1;
    const size_t name_length = strlen(option);
    int result = -1;
    for (Words words(command_line()); words.take();) {
        if (!words.starts_with(option, name_length) || words.length == name_length ||
            words.start[name_length] != '=')
            continue;
        const size_t length = words.length - name_length - 1;
        result = static_cast<int>(length);
        if (size == 0)
            continue;
        const size_t copied = length < size ? length : size - 1;
        memcpy(buffer, words.start + name_length + 1, copied);
        buffer[copied] = 0;
    }
    return result;
}

int boot_cmdline_find_word(const char *word) {
    if (!command_line())
        return -1;
    const size_t length = strlen(word);
    for (Words words(command_line()); words.take();)
        if (words.length == length && words.starts_with(word, length))
            return words.position();
    return 0;
}

char *cmdline_next_arg(char *text, char **name, char **value) {
    const bool quoted = *text == '"';
    if (quoted)
        text++;
    bool in_quotes = quoted;
    char *end = text, *equals = nullptr;
    for (; *end && (in_quotes || !is_space(*end)); end++) {
        if (*end == '"')
            in_quotes = !in_quotes;
        else if (*end == '=' && end != text && !equals)
            equals = end;
    }

    char *const next = *end ? end + 1 : end;
    *end = 0;
    *name = text;
    *value = nullptr;
    if (equals) {
        *equals = 0;
        *value = equals + 1;
        if (**value == '"') {
            ++*value;
            if (end > *value && end[-1] == '"')
                end[-1] = 0;
        }
    }
    if (quoted && end > text && end[-1] == '"')
        end[-1] = 0;
    return skip_spaces(next);
}

bool option_list_contains(const char *list, const char *word) {
    const size_t length = strlen(word);
    while (list) {
        if (strncmp(list, word, length) == 0 && (list[length] == ',' || list[length] == 0))
            return true;
        list = strchr(list, ',');
        if (list)
            list++;
    }
    return false;
}
