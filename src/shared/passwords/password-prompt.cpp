// The question at the terminal, with its keys for editing and its ways to show what is typed.
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/terminal/terminal-output.h"
#include "basic/terminal/terminal-prompts.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/passwords/password-waiting.h"

#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <string.h>
#include <sys/signalfd.h>
#include <termios.h>
#include <unistd.h>

// Asks for a password at a terminal, byte by byte, with canonical mode and echo switched off, so
// that the code itself edits the input and draws bullets or text. ask_password_tty first looks in
// the cache, then blocks the signals that would end the process, shows the question and goes back
// and forth between WaitingQuestion::wait and Prompt::take until the input or the wait ends.
// Prompt holds the typed bytes and the terminal's old modes; its destructor erases the former and
// restores the latter. That has to happen before the signals are unblocked, which the order of the
// local variables ensures.
#define NO_ECHO_HINT "(press TAB for no echo) "
#define NO_ECHO "(no echo) "

namespace {

class Prompt {
public:
    Prompt(int terminal, int signals, AskPasswordFlags flags)
        : terminal_(terminal), signals_(signals), flags_(flags) {}
    Prompt(const Prompt &) = delete;
    ~Prompt();

    int show(const char *message);
    bool take(char key); // false at the end of the input
    bool cancelled() const { return cancelled_; }
    int answer(strv *ret) const;

private:
    void print(const char *text) const;
    void erase_columns(size_t n) const;
    void erase_shown() const;
    void stop_showing();
    void take_back();
    void add(char key);

    const int terminal_; // negative without one
    const int signals_;  // that are held back meanwhile
    const AskPasswordFlags flags_;
    termios modes_;
    bool modes_changed_ = false;
    bool hint_shown_ = false;
    // Read from flags_, which is declared earlier and so is already initialised. Once true it
    // stays true: nothing turns the display on again.
    bool quiet_ = flags_ & ASK_PASSWORD_NO_FEEDBACK;
    bool typed_ = false, cancelled_ = false;
    // The spare byte stays zero, so that this can be read as a string even when it holds the full
    // 2048 bytes.
    char input_[PASSWORD_SIZE_MAX + 1] = {};
    size_t length_ = 0, shown_ = 0; // shown: up to the last whole character
};

} // namespace

Prompt::~Prompt() {
    if (modes_changed_) {
        // Echo is off, so the Enter that ended the input did not move the cursor, and later output
        // would go on in the prompt's line.
        print("\n");
        (void) tcsetattr(terminal_, TCSANOW, &modes_);
    }
    // A plain memset() of an object about to vanish may be optimised away; this call may not.
    explicit_bzero(input_, sizeof input_);
}

// Somebody may have stopped the terminal. Signals end the process all the same, so nothing here waits for
// output without them.
void Prompt::print(const char *text) const {
    struct pollfd fds[2] = {{.fd = terminal_, .events = POLLOUT, .revents = 0},
                            {.fd = signals_, .events = POLLIN, .revents = 0}};
    while (terminal_ >= 0 && poll(fds, 2, -1) < 0 && errno == EINTR)
        ;
    if (fds[0].revents & POLLOUT)
        (void) loop_write(terminal_, text, strlen(text));
}

void Prompt::erase_columns(size_t n) const {
    while (n-- > 0)
        print("\b \b");
}

// What is shown takes one column for each character.
void Prompt::erase_shown() const {
    const size_t characters = utf8_n_codepoints(input_);
    if (!quiet_)
        erase_columns(characters == SIZE_MAX ? length_ : characters);
}

int Prompt::show(const char *message) {
    if (terminal_ < 0)
        return 0;
    if (tcgetattr(terminal_, &modes_) < 0)
        return -errno;
    const bool colors = flags_ & ASK_PASSWORD_COLOR_BY_CONSOLE ? dev_console_colors_enabled()
                                                               : get_color_mode() != COLOR_MODE_OFF;
    const auto print_colored = [&](const char *sequence) { print(colors ? sequence : ""); };
    print_colored(ANSI_HIGHLIGHT);
    if (!(flags_ & ASK_PASSWORD_HIDE_GLYPH) && emoji_enabled()) {
        print(special_glyph(GLYPH_LOCK_KEY));
        print(" ");
    }
    print(message);
    print(" ");
    if (!quiet_ && !(flags_ & ASK_PASSWORD_SHOW_INPUT)) {
        print_colored(get_color_mode() != COLOR_MODE_OFF ? ansi_grey() : "");
        print(NO_ECHO_HINT);
        // take() erases the hint at the next key.
        hint_shown_ = true;
    }
    print_colored(ANSI_NORMAL);

    termios raw = modes_;
    // Without ICANON bytes arrive before Enter is pressed, and Backspace, Ctrl-U and Ctrl-D are
    // left to take(). ISIG is not touched, so where it is on, Ctrl-C still raises SIGINT, which
    // ask_password_tty sees through its signalfd.
    raw.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
    raw.c_cc[VMIN] = 1;
    raw.c_cc[VTIME] = 0;
    // Set before the call, so that the destructor puts the old modes back even when the call
    // reports a failure.
    modes_changed_ = true;
    return tcsetattr(terminal_, TCSANOW, &raw) < 0 ? -errno : 0;
}

void Prompt::stop_showing() {
    erase_shown();
    print(NO_ECHO);
    quiet_ = true;
}

void Prompt::take_back() {
    // Backspace before anything was typed switches the display off, like TAB. Once something was
    // typed, even if it has been erased again, it only rings the bell.
    if (length_ == 0) {
        if (typed_ || quiet_)
            print("\a");
        else
            stop_showing();
        return;
    }
    if (!quiet_)
        erase_columns(1);
    // The walk goes from the start, as a character's size is known from its first byte. For "aé",
    // the bytes 61 C3 A9, last becomes 0 and then 1, and the length falls from 3 to 1.
    size_t last = 0; // where the last character begins, or the last byte of what is no text
    for (size_t at = 0; at < length_;) {
        const int size = utf8_encoded_valid_unichar(input_ + at, length_ - at);
        last = size < 0 ? length_ - 1 : at;
        if (size < 0)
            break;
        at += static_cast<size_t>(size);
    }
    explicit_bzero(input_ + last, length_ - last);
    length_ = shown_ = last;
}

void Prompt::add(char key) {
    if (length_ == PASSWORD_SIZE_MAX) {
        print("\a");
        return;
    }
    input_[length_++] = key;
    typed_ = true;
    // The bytes of a character arrive one at a time. After the C3 of "é" one byte is pending and
    // is no valid character, so nothing is drawn; after A9 the size 2 equals the 2 pending bytes
    // and one bullet appears.
    const size_t pending = length_ - shown_;
    if (quiet_ || utf8_encoded_valid_unichar(input_ + shown_, pending) != static_cast<int>(pending))
        return;
    print(flags_ & ASK_PASSWORD_SHOW_INPUT ? input_ + shown_ : special_glyph(GLYPH_BULLET));
    shown_ = length_;
}

bool Prompt::take(char key) {
    if (hint_shown_)
        erase_columns(strlen(NO_ECHO_HINT));
    hint_shown_ = false;

    switch (key) {
    case '\n':
    case '\0':
        return false;
    case '\4': // Ctrl-D
        print("(skipped)");
        cancelled_ = true;
        return false;
    case '\25': // Ctrl-U
        erase_shown();
        explicit_bzero(input_, sizeof input_);
        length_ = shown_ = 0;
        return true;
    case '\b':
    case '\177':
        take_back();
        return true;
    case '\t':
        // Once the display is off, be it by an earlier TAB or by ASK_PASSWORD_NO_FEEDBACK, a TAB
        // becomes part of the password.
        if (!quiet_) {
            stop_showing();
            return true;
        }
        [[fallthrough]];
    default:
        add(key);
        return true;
    }
}

int Prompt::answer(strv *ret) const {
    OwnedSecrets passwords;
    TRY(strv_extend(InOut(passwords), input_));
    *ret = passwords.release();
    return 0;
}

int ask_password_tty(int tty_fd, const char *message, const char *key_name, usec_t until,
                     AskPasswordFlags flags, const char *flag_file, char ***ret) {
    check(ret);
    if (flags & ASK_PASSWORD_FORBID_TTY)
        return -EUNATCH;
    WaitingQuestion question = {
        .until = until, .flag_file = flag_file, .key_name = key_name, .flags = flags, .changes{}};
    TRY(question.watch_flag_file());
    // An answer from the cache spares the question, and the terminal has not been touched yet.
    if (TRY(question.watch_cache(ret)) > 0)
        return 0;

    OwnedFd opened;
    if (tty_fd < 0) {
        opened.reset(open("/dev/tty", O_RDWR | O_NOCTTY | O_CLOEXEC));
        tty_fd = opened.get();
    }
    // Signals that end the process wait until the terminal is as it was. What it ignores stays ignored.
    sigset_t ending, old_mask;
    sigemptyset(&ending);
    for (const int signal : {SIGINT, SIGQUIT, SIGTERM}) {
        struct sigaction action;
        check(sigaction(signal, nullptr, &action) >= 0);
        if (action.sa_handler != SIG_IGN)
            sigaddset(&ending, signal);
    }
    // Where standard input is closed, this one must not take its place.
    const OwnedFd signals(fd_move_above_stdio(signalfd(-1, &ending, SFD_NONBLOCK | SFD_CLOEXEC)));
    if (!signals)
        return -errno;
    check(pthread_sigmask(SIG_BLOCK, &ending, &old_mask) == 0);
    // Destructors run in reverse: Prompt restores the terminal, then this restores the mask and
    // lets a held signal through. Declared after the prompt, it would let the signal end the
    // process with echo still off.
    const OnExit restore([&] { check(pthread_sigmask(SIG_SETMASK, &old_mask, nullptr) == 0); });

    Prompt prompt(tty_fd, signals.get(), flags);
    TRY(prompt.show(message ? message : "Password:"));
    // If no terminal could be opened, show() did nothing and the password is read from standard
    // input.
    const int input = tty_fd >= 0 ? tty_fd : STDIN_FILENO;
    for (;;) {
        struct pollfd fds[3] = {{.fd = input, .events = POLLIN, .revents = 0},
                                {.fd = signals.get(), .events = POLLIN, .revents = 0},
                                {}};
        if (TRY(question.wait(fds, 3, ret)) > 0)
            return 0;
        // The signal is not read from its descriptor, so it stays pending and takes effect once
        // the old mask is back. The error is for a process whose handler lets it live on.
        if (fds[1].revents)
            return -EINTR;
        char key;
        const ssize_t n = read(input, &key, 1);
        if (n < 0 && errno != EAGAIN && errno != EINTR)
            return -errno;
        // EAGAIN and EINTR lead back to waiting. A read of 0 bytes ends the input as Enter does,
        // with what was typed so far as the answer.
        const bool goes_on = n < 0 || (n > 0 && prompt.take(key));
        explicit_bzero(&key, 1);
        if (!goes_on)
            break;
    }
    if (prompt.cancelled())
        return log_debug_errno(synthetic_errno(ECANCELED), "Password query was cancelled.");
    TRY(prompt.answer(ret));
    add_to_keyring_and_log(key_name, flags, *ret);
    return 0;
}
