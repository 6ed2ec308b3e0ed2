#include "shared/tools/config-listing.h"

#include "basic/files/config-lists.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/tools/hyperlinks.h"

#include <stdio.h>
#include <unistd.h>

void print_separator(void) {
    if (underline_enabled())
        printf("%s%*s%s\n\n", ANSI_UNDERLINE, static_cast<int>(columns()), "", ANSI_NORMAL);
    else
        printf("\n\n");
}

static void print_colored(const char *color, const char *line) {
    printf("%s%s%s\n", if_colored(color), line, if_colored(ANSI_NORMAL));
}

namespace {

// Prints the lines of one file. In short form a section's header waits for the section's first setting.
class LinePrinter {
public:
    explicit LinePrinter(CatFlags flags) : flags_(flags) {}

    void print(OwnedString line) {
        const char *first = line.get() + strspn(line.get(), WHITESPACE);
        if ((flags_ & CAT_FORMAT_HAS_SECTIONS) && *first == '[') {
            if (flags_ & CAT_TLDR)
                waiting_ = static_cast<OwnedString &&>(line);
            else
                print_colored(ANSI_HIGHLIGHT_CYAN, line.get());
        } else if (!*first || *first == '#' || *first == ';') {
            if (!(flags_ & CAT_TLDR))
                print_colored(ansi_highlight_grey(), line.get());
        } else {
            print_header();
            puts(line.get());
        }
    }

private:
    void print_header() {
        if (!waiting_)
            return;
        if (!streq(waiting_.get(), printed_.get()))
            print_colored(ANSI_HIGHLIGHT_CYAN, waiting_.get());
        printed_ = static_cast<OwnedString &&>(waiting_);
    }

    CatFlags flags_;
    OwnedString waiting_, printed_;
};

} // namespace

static int cat_file(const char *path, bool newline, CatFlags flags) {
    OwnedStream f(fopen(path, "re"));
    if (!f)
        return -errno;
    OwnedString link;
    TRY(terminal_urlify_path(path, nullptr, Out(link)));
    printf("%s%s# %s%s\n", newline ? "\n" : "", if_colored(ANSI_HIGHLIGHT_BLUE), link.get(),
           if_colored(ANSI_NORMAL));
    (void) fflush(stdout);

    LinePrinter printer(flags);
    for (;;) {
        OwnedString line;
        const int r = read_line(f.get(), LONG_LINE_MAX, Out(line));
        if (r < 0)
            return log_error_errno(r, "Failed to read \"%s\": %m", path);
        if (r == 0)
            return 0;
        printer.print(static_cast<OwnedString &&>(line));
    }
}

int cat_files(const char *file, const char *const *dropins, CatFlags flags) {
    bool first = true;
    const auto show = [&](const char *path) {
        const int r = cat_file(path, !first, flags);
        first = false;
        return r < 0 ? log_warning_errno(r, "Failed to cat %s: %m", path) : 0;
    };
    if (file)
        TRY(show(file));
    for (const char *dropin : each_string(dropins))
        TRY(show(dropin));
    return 0;
}

// ---- Finding the files ----

static constexpr const char *usual_prefixes[] = {"/etc/", "/run/", "/usr/local/lib/", "/usr/lib/", nullptr};
static constexpr const char *runtime_prefix[] = {"/run/", nullptr};

namespace {

// A folder of files that are all equal, or a main file with drop-ins.
struct ConfigKind {
    const char *name;
    const char *extension;
    bool collection = true;
    const char *const *prefixes = usual_prefixes;
};

} // namespace

static ConfigKind kind_of(const char *name) {
    static constexpr ConfigKind kinds[] = {
        {"vorn/hwdb.d", ".hwdb"},
        {"vorn/rules.d", ".rules"},
        {"kernel/install.d", ".install"},
        {"corvane/ntp-units.d", ".list"},
        {"corvane/relabel-extra.d", ".relabel", true, runtime_prefix},
        {"corvane/system-preset", ".preset"},
        {"corvane/user-preset", ".preset"},
    };
    for (const ConfigKind &kind : kinds)
        if (streq(name, kind.name))
            return kind;
    return {name, ".conf", endswith(name, ".d") != nullptr};
}

static int list_directories(const ConfigKind &kind, OwnedStrings *ret) {
    for (const char *prefix : each_string(kind.prefixes))
        TRY(strv_take(InOut(*ret), strjoin(prefix, kind.name, kind.collection ? "" : ".d")));
    return 0;
}

static void log_places(const char *root, const ConfigKind &kind, strv_view directories) {
    log_debug("Looking for configuration in:");
    if (!kind.collection)
        for (const char *prefix : each_string(kind.prefixes))
            log_debug("   %s%s%s", or_empty(root), prefix, kind.name);
    for (const char *directory : each_string(directories))
        log_debug("   %s%s/*%s", or_empty(root), directory, kind.extension);
}

static int find_main_file(const char *root, const ConfigKind &kind, OwnedString *ret) {
    for (const char *prefix : each_string(kind.prefixes)) {
        OwnedString path = path_join(root, prefix, kind.name);
        if (!path)
            return log_oom();
        if (access(path.get(), F_OK) >= 0) {
            *ret = static_cast<OwnedString &&>(path);
            return 0;
        }
    }
    printf("%s# Main configuration file %s not found%s\n", if_colored(ANSI_HIGHLIGHT_MAGENTA), kind.name,
           if_colored(ANSI_NORMAL));
    return 0;
}

int conf_files_cat(const char *root, const char *name, CatFlags flags) {
    check(name);
    const OwnedString trimmed = copy_text(streq(name, "environment.d") ? "environment" : name);
    if (!trimmed)
        return log_oom();
    const ConfigKind kind = kind_of(delete_trailing_chars(trimmed.get(), "/"));

    OwnedStrings directories, dropins;
    int r = list_directories(kind, &directories);
    if (r < 0)
        return log_error_errno(r, "Failed to build directory list: %m");
    log_places(root, kind, directories.get());

    OwnedString main_file;
    if (!kind.collection)
        TRY(find_main_file(root, kind, &main_file));
    r = conf_files_list_strv(Out(dropins), kind.extension, root, ConfFilesFlags{}, directories.get());
    if (r < 0)
        return log_error_errno(r, "Failed to query file list: %m");
    return cat_files(main_file.get(), dropins.get(),
                     flags | flag_if(kind.collection, CAT_FORMAT_HAS_SECTIONS));
}
