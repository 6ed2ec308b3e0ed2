#include "shared/tools/hyperlinks.h"

#include "basic/terminal/terminal-output.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <sys/utsname.h>

bool urlify_enabled(void) {
    static int cached = -1;
    if (cached < 0) {
        const int asked = getenv_bool("CORVANE_URLIFY");
        cached = asked >= 0 ? asked : colors_enabled();
    }
    return cached;
}

int terminal_urlify(const char *url, const char *text, char **ret) {
    check(url);
    check(ret);
    if (is_empty(text))
        text = url;
    OwnedString link =
        TRY_NEW(urlify_enabled() ? strjoin("\033]8;;", url, "\a", text, "\033]8;;\a") : copy_text(text));
    *ret = link.release();
    return 0;
}

int terminal_urlify_man(const char *page, const char *section, char **ret) {
    check(page);
    check(section);
    const OwnedString url = TRY_NEW(strjoin("man:", page, "(", section, ")"));
    const OwnedString text = TRY_NEW(strjoin(page, "(", section, ") man page"));
    return terminal_urlify(url.get(), text.get(), ret);
}

// What would end the link, reach the terminal as a command or lead to another file.
static bool needs_escape(char c) { return c <= ' ' || c > '~' || strchr("%#?", c); }

static OwnedString escape_for_url(const char *path) {
    OwnedString result(allocate<char>(3 * strlen(path) + 1));
    if (!result)
        return result;
    char *end = result.get();
    for (; *path; path++)
        if (needs_escape(*path))
            end += sprintf(end, "%%%02X", static_cast<unsigned char>(*path));
        else
            *end++ = *path;
    *end = 0;
    return result;
}

int file_url_from_path(const char *path, char **ret) {
    check(path && ret);
    struct utsname host;
    if (uname(&host) < 0)
        return -errno;
    OwnedString absolute;
    if (!path_is_absolute(path)) {
        TRY(path_make_absolute_cwd(path, Out(absolute)));
        path = absolute.get();
    }
    const OwnedString escaped = TRY_NEW(escape_for_url(path));
    OwnedString url = TRY_NEW(strjoin("file://", host.nodename, escaped.get()));
    *ret = url.release();
    return 0;
}

int terminal_urlify_path(const char *path, const char *text, char **ret) {
    check(ret);
    if (is_empty(path))
        return -EINVAL;
    OwnedString url;
    if (urlify_enabled())
        TRY(file_url_from_path(path, Out(url)));
    return terminal_urlify(url ? url.get() : path, is_empty(text) ? path : text, ret);
}
