/*
 * Reads and writes files of KEY=value lines with quoting in the style of a shell. For reading, the
 * whole text is loaded and Reader runs it through a state machine, one character at a time,
 * calling a store function for each finished assignment. The public functions differ mainly in
 * that store: it fills the caller's variables, collects a list, or expands and merges into a
 * block. For writing, values are quoted so that Reader gets the same text back, and the finished
 * temporary file replaces the old one.
 */
#include "basic/files/environment-files.h"

#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/temporary-files.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/result.h"

#include <unistd.h>

// A backslash protects these between double quotes.
#define ESCAPED_IN_QUOTES "\"\\`$"
// One of these in a value puts it between double quotes. The escaped ones have to be among them,
// since write_assignment() adds backslashes only inside quotes.
#define NEEDS_QUOTES WHITESPACE ESCAPED_IN_QUOTES "*?['()<>|&;!"

namespace {

bool is_line_end(char c) { return c == '\n' || c == '\r'; }

// A text that grows by characters and can lose the whitespace at its end.
class Gathered {
public:
    int add(char c) {
        // Room for the new character and the NUL behind it.
        if (!greedy_realloc(text_, length_ + 2))
            return -ENOMEM;
        text_[length_++] = c;
        text_[length_] = '\0';
        return 0;
    }
    // Whitespace that came after this point may be cut off.
    void protect() { protected_ = length_; }
    // Cuts back to the protected point at most. A key is never protected, so it loses all
    // whitespace at its end.
    void cut_whitespace() {
        while (length_ > protected_ && is_whitespace(text_[length_ - 1]))
            text_[--length_] = '\0';
    }
    // Keeps the memory for the next assignment. The old characters stay in it, which is why text()
    // goes by the length.
    void clear() { length_ = protected_ = 0; }
    bool empty() const { return length_ == 0; }
    const char *text() const { return length_ == 0 ? "" : text_; }
    ~Gathered() { free(text_); }

private:
    char *text_ = nullptr;
    size_t length_ = 0, protected_ = 0;
};

// Key and value point into the buffers of the Reader, which are cleared right after the store
// function returns. A store that keeps them must copy them.
struct Assignment {
    const char *filename; // for messages
    unsigned line;
    const char *key;
    const char *value; // NULL when nothing stands behind the "="
};

// 1 means that the assignment is dropped and reading goes on, so one bad line doesn't spoil the
// file.
int refuse_bad_text(const Assignment &assignment) {
    if (!utf8_is_valid(assignment.key)) {
        const OwnedString key(utf8_escape_invalid(assignment.key));
        log_error("%s:%u: invalid UTF-8 in key '%s', ignoring.", or_none(assignment.filename),
                  assignment.line, or_none(key.get()));
        return 1;
    }
    if (assignment.value && !utf8_is_valid(assignment.value)) {
        // The value may be a password.
        log_error("%s:%u: invalid UTF-8 value for key %s: '%s', ignoring.", or_none(assignment.filename),
                  assignment.line, assignment.key, "[value hidden]");
        return 1;
    }
    return 0;
}

void tell_about_comment_escape() {
    log_debug("The line which doesn't begin with \";\" or \"#\", but follows a comment line trailing with "
              "escape is now treated as a non comment line since v254.");
}

template <typename Store> class Reader {
public:
    Reader(const char *filename, Store store) : filename_(filename), store_(store) {}

    int read(const char *text) {
        for (const char *c = text; *c; c++) {
            TRY(take(*c));
            // Counted after the character was taken, so a newline still belongs to the line it
            // ends.
            if (*c == '\n')
                line_++;
        }
        // The last line may lack its newline. A value begun by then is handed on, even with its
        // quotes still open, while a key without "=" is dropped.
        switch (state_) {
        case VALUE:
            value_.cut_whitespace();
            [[fallthrough]];
        case BEFORE_VALUE:
        case VALUE_ESCAPE:
        case SINGLE_QUOTED:
        case DOUBLE_QUOTED:
        case DOUBLE_QUOTED_ESCAPE:
            return hand_on();
        default:
            return 0;
        }
    }

private:
    enum State {
        BEFORE_KEY,
        KEY,
        // Also the state after a closing quote, so that quoted parts join up and whitespace
        // between them is lost: "a b"'c' d gives the value a bcd.
        BEFORE_VALUE,
        VALUE,
        VALUE_ESCAPE,
        SINGLE_QUOTED,
        DOUBLE_QUOTED,
        DOUBLE_QUOTED_ESCAPE,
        COMMENT,
        COMMENT_ESCAPE,
    };

    int take(char c) {
        switch (state_) {
        case BEFORE_KEY:
            if (c == '#' || c == ';') {
                state_ = COMMENT;
            } else if (!is_whitespace(c)) {
                state_ = KEY;
                key_line_ = line_;
                return key_.add(c);
            }
            return 0;

        case KEY:
            if (is_line_end(c)) {
                // A line without "=" is dropped without a message.
                key_.clear();
                state_ = BEFORE_KEY;
                return 0;
            }
            if (c != '=')
                return key_.add(c);
            state_ = BEFORE_VALUE;
            return 0;

        case BEFORE_VALUE:
            if (is_line_end(c))
                return hand_on();
            if (c == '\'')
                state_ = SINGLE_QUOTED;
            else if (c == '"')
                state_ = DOUBLE_QUOTED;
            else if (c == '\\')
                state_ = VALUE_ESCAPE;
            else if (!is_whitespace(c))
                return add_to_value(c, VALUE);
            return 0;

        // Quotes are ordinary characters once an unquoted value has begun: A=x"y" keeps both of
        // them.
        case VALUE:
            if (is_line_end(c)) {
                value_.cut_whitespace();
                return hand_on();
            }
            if (c == '\\') {
                // Keeps the whitespace before the backslash. When "A=x \" is followed by a line
                // "y", the value is "x y".
                value_.protect();
                state_ = VALUE_ESCAPE;
                return 0;
            }
            TRY(value_.add(c));
            if (!is_whitespace(c))
                value_.protect();
            return 0;

        // A line end after the backslash is dropped and the value goes on in the next line.
        // Another character loses the backslash and is protected, so an escaped space at the end
        // survives.
        case VALUE_ESCAPE:
            state_ = VALUE;
            return is_line_end(c) ? 0 : add_to_value(c, VALUE);

        // No escapes here: backslashes and line ends go into the value as they are.
        case SINGLE_QUOTED:
            return c == '\'' ? end_quotes() : add_to_value(c, SINGLE_QUOTED);

        case DOUBLE_QUOTED:
            if (c == '"')
                return end_quotes();
            if (c != '\\')
                return add_to_value(c, DOUBLE_QUOTED);
            state_ = DOUBLE_QUOTED_ESCAPE;
            return 0;

        case DOUBLE_QUOTED_ESCAPE:
            state_ = DOUBLE_QUOTED;
            if (c == '\n')
                return 0;
            // The backslash goes away only before the characters that need it: \$ gives $, but \n
            // stays a backslash and an n. strchr() would also find a NUL, but read() stops before
            // one.
            if (!strchr(ESCAPED_IN_QUOTES, c))
                TRY(add_to_value('\\', DOUBLE_QUOTED));
            return add_to_value(c, DOUBLE_QUOTED);

        case COMMENT:
            if (c == '\\')
                state_ = COMMENT_ESCAPE;
            else if (is_line_end(c))
                state_ = BEFORE_KEY;
            return 0;

        // A backslash doesn't carry a comment over to the next line: after a line end the next
        // line is read afresh.
        case COMMENT_ESCAPE:
            tell_about_comment_escape();
            state_ = is_line_end(c) ? BEFORE_KEY : COMMENT;
            return 0;
        }
        check_not_reached();
    }

    // For characters that must stay even if they are whitespace, because they were quoted or
    // escaped.
    int add_to_value(char c, State next) {
        state_ = next;
        TRY(value_.add(c));
        value_.protect();
        return 0;
    }
    int end_quotes() {
        state_ = BEFORE_VALUE;
        return 0;
    }
    // Ends an assignment and makes the Reader ready for the next. An empty value becomes NULL, so
    // A= and A="" look alike to a store. Its negative result stops the reading, while positive
    // ones become 0.
    int hand_on() {
        key_.cut_whitespace();
        const Assignment assignment{filename_, key_line_, key_.text(),
                                    value_.empty() ? nullptr : value_.text()};
        const int r = refuse_bad_text(assignment) ? 0 : store_(assignment);
        key_.clear();
        value_.clear();
        state_ = BEFORE_KEY;
        return r < 0 ? r : 0;
    }

    const char *const filename_;
    Store store_;
    Gathered key_, value_;
    State state_ = BEFORE_KEY;
    unsigned line_ = 1, key_line_ = 1;
};

// The stream is used when there is one, and the name then serves for messages only. Without a
// stream the name is the file to read.
template <typename Store> int read_assignments(FILE *f, const char *fname, Store store) {
    check(f || fname);
    OwnedString text;
    TRY(f ? read_full_stream(f, Out(text), nullptr) : read_full_file(fname, Out(text), nullptr));
    return Reader<Store>(fname, store).read(text.get());
}

} // namespace

int parse_env_filev(FILE *f, const char *fname, va_list pairs) {
    return read_assignments(f, fname, [&](const Assignment &assignment) {
        va_list rest;
        // Walking the pairs uses up a va_list, so each assignment starts from a fresh copy.
        va_copy(rest, pairs);
        OnExit end([&] { va_end(rest); });
        while (const char *key = va_arg(rest, const char *)) {
            char **output = va_arg(rest, char **);
            // A later line with the same key replaces the text again, so the last one wins. Keys
            // that nobody asked for are passed over.
            if (streq(key, assignment.key))
                return free_and_strdup(output, assignment.value);
        }
        return 0;
    });
}

int parse_env_file_sentinel(FILE *f, const char *fname, ...) {
    va_list pairs;
    va_start(pairs, fname);
    const int r = parse_env_filev(f, fname, pairs);
    va_end(pairs);
    return r;
}

int parse_env_file_fdv(int fd, const char *fname, va_list pairs) {
    OwnedStream f;
    TRY(fdopen_independent(fd, "re", Out(f)));
    return parse_env_filev(f.get(), fname, pairs);
}

int parse_env_file_fd_sentinel(int fd, const char *fname, ...) {
    va_list pairs;
    va_start(pairs, fname);
    const int r = parse_env_file_fdv(fd, fname, pairs);
    va_end(pairs);
    return r;
}

static int store_assignment(strv *block, const char *key, const char *value) {
    OwnedString assignment = TRY_NEW(strjoin(key, "=", value));
    return strv_env_replace_consume(block, assignment.release());
}

int load_env_file(FILE *f, const char *fname, char ***ret) {
    OwnedStrings all;
    size_t n = 0;
    TRY(read_assignments(f, fname, [&](const Assignment &assignment) {
        OwnedString text = TRY_NEW(strjoin(assignment.key, "=", assignment.value));
        return strv_consume_with_size(InOut(all), &n, text.release());
    }));
    *ret = all ? TRY_NEW(strv_env_merge(all.get())).release() : nullptr;
    return 0;
}

int load_env_file_pairs(FILE *f, const char *fname, char ***ret) {
    OwnedStrings all, pairs;
    TRY(load_env_file(f, fname, Out(all)));
    size_t n = 0;
    // Split at the first "=", so the value may hold more of them: A=b=c gives "A" and "b=c".
    for (const char *assignment : each_string(all)) {
        const char *end = strchr(assignment, '=');
        OwnedString key = TRY_NEW(OwnedString(strndup(assignment, static_cast<size_t>(end - assignment)))),
                    value = TRY_NEW(copy_text(end + 1));
        TRY(strv_consume_with_size(InOut(pairs), &n, key.release()));
        TRY(strv_consume_with_size(InOut(pairs), &n, value.release()));
    }
    *ret = pairs.release();
    return 0;
}

int load_env_file_pairs_fd(int fd, const char *fname, char ***ret) {
    OwnedStream f;
    TRY(fdopen_independent(fd, "re", Out(f)));
    return load_env_file_pairs(f.get(), fname, ret);
}

// Skips an assignment without a value or with a bad name after a message, but a failed expansion
// ends the reading. What earlier lines have set stays in the block then.
static int merge_assignment(strv *env, const Assignment &assignment) {
    const char *filename = or_none(assignment.filename);
    if (!assignment.value) {
        log_error("%s:%u: invalid syntax (around \"%s\"), ignoring.", filename, assignment.line,
                  assignment.key);
        return 0;
    }
    if (!env_name_is_valid(assignment.key)) {
        log_error("%s:%u: invalid variable name \"%s\", ignoring.", filename, assignment.line,
                  assignment.key);
        return 0;
    }
    OwnedString expanded;
    const int r =
        replace_env(assignment.value, *env,
                    REPLACE_ENV_PROCESS_FALLBACK | REPLACE_ENV_ALLOW_BRACELESS | REPLACE_ENV_ALLOW_EXTENDED,
                    Out(expanded));
    if (r < 0)
        return log_error_errno(r, "%s:%u: Failed to expand variable '%s': %m", filename, assignment.line,
                               assignment.value);
    log_debug("%s:%u: setting %s=%s", filename, assignment.line, assignment.key, expanded.get());
    // Stored before the next line is read, so that one can refer to it: after A=1, B=$A gives B=1.
    return store_assignment(env, assignment.key, expanded.get());
}

int merge_env_file(char ***env, FILE *f, const char *fname) {
    check(env);
    return read_assignments(f, fname,
                            [&](const Assignment &assignment) { return merge_assignment(env, assignment); });
}

// A text without "=" is written as it is, with no quoting.
static void write_assignment(FILE *f, const char *assignment) {
    const char *value = strchr(assignment, '=');
    if (!value) {
        fputs(assignment, f);
    } else {
        value++;
        fwrite(assignment, 1, static_cast<size_t>(value - assignment), f);
        // Control characters call for quotes, too: a newline inside them is read back as part of
        // the value. The value a $b becomes "a \$b", and Reader takes the backslash away again.
        if (!string_has_cc(value, nullptr) && !chars_intersect(value, NEEDS_QUOTES)) {
            fputs(value, f);
        } else {
            fputc('"', f);
            for (const char *c = value; *c; c++) {
                if (strchr(ESCAPED_IN_QUOTES, *c))
                    fputc('\\', f);
                fputc(*c, f);
            }
            fputc('"', f);
        }
    }
    fputc('\n', f);
}

int write_env_file(int dir_fd, const char *fname, char **headers, char **assignments) {
    check(fname);
    OwnedStream f;
    OwnedString temporary;
    TRY(fopen_temporary_at(dir_fd, fname, Out(f), Out(temporary)));
    // Removes the temporary file on each early return from here on. It's declared after the name
    // it uses and so runs before that is freed.
    OnExit remove_temporary([&] { (void) unlinkat(dir_fd, temporary.get(), 0); });

    TRY(fchmod_umask(fileno(f.get()), 0644));
    for (const char *header : each_string(headers)) {
        // Another text would be read back as an assignment, or as part of one.
        check(is_empty(header) || header[0] == '#');
        fprintf(f.get(), "%s\n", header);
    }
    for (const char *assignment : each_string(assignments))
        write_assignment(f.get(), assignment);
    // Only now does the file appear under its real name, so a failure before this leaves the old
    // one untouched.
    TRY(flink_tmpfile_at(f.get(), dir_fd, temporary.get(), fname, LINK_TMPFILE_REPLACE | LINK_TMPFILE_SYNC));
    // The temporary name has served its purpose, so there's nothing left to remove.
    remove_temporary.dismiss();
    return 0;
}

// Reader skips both header lines as comments, so reading the file back gives just the assignments.
int write_vconsole_conf(int dir_fd, const char *fname, char **assignments) {
    const OwnedStrings headers =
        TRY_NEW(strv_new("# Written by corvane-parlend(8) or corvane-firstboot(1), read by corvane-parlend",
                         "# and corvane-vconsole-setup(8). Use parlenctl(1) to update this file."));
    return write_env_file(dir_fd, fname, headers.get(), assignments);
}
