/*
 * Puts questions on standard output and reads the answers, either as a single key or as a whole
 * line. read_one_char first tries read_key, which takes the terminal out of line mode for one key,
 * and falls back to a short line where that isn't possible. ask_char repeats question and read
 * until a permitted character comes, while ask_string takes one line as it is. Separately,
 * dev_console_colors_enabled decides from settings and the console's type whether colours are
 * wanted there.
 */
#include "basic/terminal/terminal-prompts.h"

#include "basic/files/line-reading.h"
#include "basic/io/transfer-loops.h"
#include "basic/process/process-facts.h"
#include "basic/system/kernel-arguments.h"
#include "basic/terminal/terminal-output.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"

#include <poll.h>
#include <stdarg.h>
#include <termios.h>

static int wait_for_input(FILE *f, int fd, usec_t timeout) {
    // What was typed ahead may have left the descriptor already.
    const bool buffered = f->_IO_read_ptr < f->_IO_read_end;
    // An endless timeout needs no poll, since the read that follows blocks by itself.
    if (timeout == USEC_INFINITY || buffered)
        return 0;
    return TRY(fd_wait_for_event(fd, POLLIN, timeout)) == 0 ? -ETIMEDOUT : 0;
}

// One key, without waiting for the end of the line. 0 when the stream isn't a terminal that can do that.
static int read_key(FILE *f, int fd, usec_t timeout, char *ret) {
    struct termios saved;
    if (fd < 0 || tcgetattr(fd, &saved) < 0)
        return 0;
    struct termios raw = saved;
    // Only line mode is switched off. Echo and signal keys stay as they were, so Ctrl+C can still
    // interrupt.
    raw.c_lflag &= ~static_cast<tcflag_t>(ICANON);
    raw.c_cc[VMIN] = 1;
    raw.c_cc[VTIME] = 0;
    if (tcsetattr(fd, TCSADRAIN, &raw) < 0)
        return 0;
    // Also runs when a TRY below returns early, so a timeout doesn't leave the terminal in this
    // mode.
    const OnExit restore([&] { (void) tcsetattr(fd, TCSADRAIN, &saved); });
    TRY(wait_for_input(f, fd, timeout));
    return TRY(safe_fgetc(f, ret)) == 0 ? -EIO : 1;
}

int read_one_char(FILE *f, char *ret, usec_t timeout, bool *ret_need_newline) {
    check(f && ret);
    const int fd = fileno(f);
    char c;
    if (TRY(read_key(f, fd, timeout, &c)) > 0) {
        // An echoed key leaves the cursor behind the question, unless it was Enter.
        if (ret_need_newline)
            *ret_need_newline = c != '\n';
        *ret = c;
        return 0;
    }

    if (fd > 0)
        TRY(wait_for_input(f, fd, timeout));
    OwnedString line;
    if (TRY(read_line(f, 16, Out(line))) == 0)
        return -EIO;
    // An empty line and "yes" both give -EBADMSG, while "y" passes.
    if (strlen(line.get()) != 1)
        return -EBADMSG;
    if (ret_need_newline)
        *ret_need_newline = false;
    *ret = line[0];
    return 0;
}

__attribute__((format(printf, 2, 0))) static void print_question(const char *before, const char *format,
                                                                 va_list arguments) {
    if (colors_enabled())
        (void) fputs(ANSI_HIGHLIGHT, stdout);
    (void) fputs(before, stdout);
    (void) vprintf(format, arguments);
    if (colors_enabled())
        (void) fputs(ANSI_NORMAL, stdout);
    (void) fflush(stdout);
}

int ask_char(char *ret, const char *replies, const char *format, ...) {
    check(ret && replies && format);
    for (;;) {
        va_list arguments;
        // vprintf uses up the list, so each repetition has to start it anew.
        va_start(arguments, format);
        print_question("\r", format, arguments);
        va_end(arguments);

        char c;
        bool need_newline = true;
        // Other output may have run over the question, so it is repeated from time to time.
        const int r = read_one_char(stdin, &c, 2 * USEC_PER_SEC, &need_newline);
        if (r == -ETIMEDOUT)
            continue;
        if (r == -EBADMSG) {
            (void) puts("Bad input, please try again.");
            continue;
        }
        if (r < 0) {
            (void) putchar('\n');
            return r;
        }
        if (need_newline)
            (void) putchar('\n');
        // strchr also finds the NUL that ends replies, so a NUL that was read is ruled out first.
        if (c && strchr(replies, c)) {
            *ret = c;
            return 0;
        }
        (void) puts("Read unexpected character, please try again.");
    }
}

int ask_string(char **ret, const char *format, ...) {
    check(ret && format);
    va_list arguments;
    va_start(arguments, format);
    print_question("", format, arguments);
    va_end(arguments);

    OwnedString line;
    if (TRY(read_line(stdin, LONG_LINE_MAX, Out(line))) == 0)
        return -EIO;
    *ret = line.release();
    return 0;
}

bool dev_console_colors_enabled(void) {
    const ColorMode asked_for = parse_corvane_colors();
    // The modes are 0 or more and _COLOR_MODE_INVALID is negative, so an explicit choice wins
    // here, even over NO_COLOR.
    if (asked_for >= 0)
        return asked_for != COLOR_MODE_OFF;
    if (getenv("NO_COLOR"))
        return false;
    // Whoever started process 1 knows what the console is, not the environment of a service.
    OwnedString type;
    if (getenv_for_pid(1, "TERM", Out(type)) <= 0)
        (void) proc_cmdline_get_key("TERM", ProcCmdlineFlags{}, Out(type));
    return !streq(type.get(), "dumb");
}
