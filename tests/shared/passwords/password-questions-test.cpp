#include "shared/passwords/password-questions.h"

#include "basic/io/descriptor.h"
#include "basic/process/signal-names.h"
#include "basic/time/time-values.h"
#include "tests/support/isolated-case.h"
#include "tests/support/password-agent.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/waiting.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <termios.h>
#include <thread>
#include <unistd.h>

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using std::operator""s;

namespace {

std::vector<std::string> texts(const OwnedSecrets &all) {
    std::vector<std::string> copies;
    for (const char *text : each_string(static_cast<strv_view>(all.get())))
        copies.emplace_back(text);
    return copies;
}

constexpr auto PLAIN = ASK_PASSWORD_HIDE_GLYPH;

} // namespace

TEST(PasswordPrompt, EditsAndShowsWhatIsTyped) {
    setenv("CORVANE_COLORS", "0", 1);
    setenv("LC_ALL", "C", 1); // "*" for what is typed
    const std::string gone = "\b \b", hint = "(press TAB for no echo) ";
    std::string hint_gone;
    for (size_t i = 0; i < hint.size(); i++)
        hint_gone += gone;
    const struct {
        std::string keys, answer, shown;
        AskPasswordFlags flags;
    } cases[] = {
        {"abc\n", "abc", hint + hint_gone + "***", {}},
        {"\n", "", hint + hint_gone, {}},
        {"ab\x7f\x7f"
         "c\n",
         "c",
         hint + hint_gone + "**" + gone + gone + "*",
         {}},
        {"\x7f"
         "ab\n",
         "ab",
         hint + hint_gone + "(no echo) ",
         {}}, // as the first key, it silences the prompt
        {"a\x7f\x7f\n", "", hint + hint_gone + "*" + gone + "\a", {}},
        {"ab\tc\td\n", "abc\td", hint + hint_gone + "**" + gone + gone + "(no echo) ", {}},
        {"xyz\x15"
         "a\n",
         "a",
         hint + hint_gone + "***" + gone + gone + gone + "*",
         {}},
        {"aé\x7f\n", "a", "aé" + gone, ASK_PASSWORD_SHOW_INPUT},
        {"\xff\xfe\x7f\n", "\xff", gone, ASK_PASSWORD_SHOW_INPUT},
        {"secret\n", "secret", "", ASK_PASSWORD_NO_FEEDBACK},
        {std::string(2049, 'x') + "\n", std::string(2048, 'x'), "\a", ASK_PASSWORD_NO_FEEDBACK},
    };
    for (const auto &[keys, answer, shown, flags] : cases) {
        PseudoTerminal person;
        termios before, after;
        tcgetattr(person.terminal(), &before);
        before.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
        tcsetattr(person.terminal(), TCSANOW, &before);
        person.type(keys);
        OwnedSecrets passwords;
        ASSERT_EQ(
            ask_password_tty(person.terminal(), "PIN?", nullptr, 0, flags | PLAIN, nullptr, Out(passwords)),
            0);
        EXPECT_THAT(texts(passwords), ElementsAre(answer));
        EXPECT_EQ(person.output(), "PIN? " + shown + "\r\n") << keys;
        tcgetattr(person.terminal(), &after);
        EXPECT_EQ(after.c_lflag, before.c_lflag);
    }
}

TEST(PasswordPrompt, EndsWithoutAnAnswer) {
    const auto ask = [](const char *keys, usec_t until, const char *flag_file = nullptr,
                        AskPasswordFlags flags = PLAIN) {
        PseudoTerminal person;
        termios modes;
        tcgetattr(person.terminal(), &modes);
        modes.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO);
        tcsetattr(person.terminal(), TCSANOW, &modes);
        person.type(keys);
        OwnedSecrets passwords;
        return ask_password_tty(person.terminal(), nullptr, nullptr, until, flags, flag_file, Out(passwords));
    };
    EXPECT_EQ(ask("half\x04", 0), -ECANCELED);
    EXPECT_EQ(ask("", 1), -ETIME);
    EXPECT_EQ(ask("", 0, "/no/such/file"), -ENOENT);
    EXPECT_EQ(ask("x\n", 0, nullptr, ASK_PASSWORD_FORBID_TTY), -EUNATCH);

    char path[] = "/tmp/asking-XXXXXX";
    OwnedFd(mkstemp(path)).reset();
    std::thread other([&] {
        usleep(50'000);
        unlink(path);
    });
    EXPECT_EQ(ask("", 0, path), -ENOENT);
    other.join();
}

TEST(PasswordPrompt, SignalsEndTheProcessWithTheTerminalAsItWas) {
    for (const int signal : {SIGINT, SIGTERM})
        for (const bool ignored : {false, true}) {
            PseudoTerminal person;
            termios before, now;
            tcgetattr(person.terminal(), &before);
            const pid_t child = fork();
            if (child == 0) {
                alarm(60);
                set_signal_handler(ignored ? SIG_IGN : SIG_DFL, signal);
                OwnedSecrets passwords;
                _exit(-ask_password_tty(person.terminal(), nullptr, nullptr, 0, PLAIN, nullptr,
                                        Out(passwords)));
            }
            wait_until([&] { return tcgetattr(person.terminal(), &now) == 0 && !(now.c_lflag & ECHO); });
            if (!ignored && signal == SIGTERM)
                tcflow(person.terminal(), TCOOFF); // as Ctrl-S does
            kill(child, signal);
            person.type("answer\n");
            int status;
            EXPECT_EQ(waitpid(child, &status, 0), child);
            EXPECT_EQ(status, ignored ? 0 : signal);
            tcgetattr(person.terminal(), &now);
            EXPECT_EQ(now.c_lflag, before.c_lflag) << signal;
        }
}

TEST(PasswordAgent, AnswersThroughTheSocketOfTheQuestion) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        const struct {
            std::vector<std::string> packets;
            int result;
            std::vector<std::string> answers;
        } cases[] = {
            {{"+"}, 0, {""}},
            {{"+a\0b\0"s}, 0, {"a", "b"}},
            {{"", "hello", "+" + std::string(2049, 'x'), "+later"}, 0, {"later"}},
            {{"-"}, -ECANCELED, {}},
        };
        for (const auto &[packets, result, answers] : cases) {
            std::string question, path;
            std::thread agent([&] {
                question = next_question(&path);
                for (const std::string &packet : packets)
                    reply(path, packet);
            });
            OwnedSecrets passwords;
            EXPECT_EQ(ask_password_agent("Disk?\nSocket=/tmp/mine\x1b[2J\u009b2J", "drive", "disk:1", nullptr,
                                         0, ASK_PASSWORD_SHOW_INPUT, Out(passwords)),
                      result);
            agent.join();
            EXPECT_EQ(texts(passwords), answers);
            EXPECT_THAT(question, EndsWith("\nAcceptCached=0\nEcho=1\nNotAfter=0\nSilent=0\n"
                                           "Message=Disk? Socket=/tmp/mine [2J 2J\nIcon=drive\nId=disk:1\n"));
            EXPECT_TRUE(std::filesystem::is_empty("/run/corvane/ask-password"));
        }
    });
}

TEST(PasswordAgent, IgnoresOtherUsersAndEndsWithTheProcess) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        OwnedSecrets passwords;
        std::thread stranger([] {
            std::string path;
            next_question(&path);
            if (const pid_t child = fork(); child > 0) {
                waitpid(child, nullptr, 0);
            } else {
                chmod(path.c_str(), 0666);
                (void) !setuid(65534);
                reply(path, "+guess");
                _exit(0);
            }
        });
        EXPECT_EQ(ask_password_agent(nullptr, nullptr, nullptr, nullptr,
                                     now(CLOCK_MONOTONIC) + 300 * USEC_PER_MSEC, {}, Out(passwords)),
                  -ETIME);
        stranger.join();

        // Only this thread could take the signal, and it survives it.
        sigset_t term, old;
        sigemptyset(&term);
        sigaddset(&term, SIGTERM);
        pthread_sigmask(SIG_BLOCK, &term, &old);
        std::thread impatient([] {
            std::string path;
            next_question(&path);
            kill(getpid(), SIGTERM);
        });
        pthread_sigmask(SIG_SETMASK, &old, nullptr);
        EXPECT_EQ(ask_password_agent(nullptr, nullptr, nullptr, nullptr, 0, {}, Out(passwords)), -EINTR);
        impatient.join();
        EXPECT_TRUE(std::filesystem::is_empty("/run/corvane/ask-password"));
    });
}

TEST(BootSplash, IsAskedAgainWhenItRemembersNothing) {
    run_isolated({.namespaces = CLONE_NEWNET}, [] {
        const OwnedFd listening(socket(AF_UNIX, SOCK_STREAM, 0));
        sockaddr_un address = {AF_UNIX, "\0/org/freedesktop/plymouthd"};
        ASSERT_EQ(bind(listening.get(), reinterpret_cast<sockaddr *>(&address),
                       offsetof(sockaddr_un, sun_path) + 1 + strlen(address.sun_path + 1)),
                  0);
        ASSERT_EQ(listen(listening.get(), 5), 0);
        const struct {
            std::string answer;
            int result;
            std::vector<std::string> answers;
        } cases[] = {{"\x02\x04\0\0\0ab\0c"s, 0, {"ab", "c"}},
                     {"\x09\0\0\0\0"s, 0, {}},
                     {"\x05", -ENOENT, {}},
                     {"\x02\xfc\x07\0\0"s, -EIO, {}}, // one byte more than there is room for
                     {"what?", -EIO, {}}};
        for (const auto &[answer, result, answers] : cases) {
            std::string requests;
            std::thread splash([&] {
                const OwnedFd fd(accept(listening.get(), nullptr, nullptr));
                char request[64];
                requests.append(request, static_cast<size_t>(read(fd.get(), request, 2)));
                (void) !write(fd.get(), "\x05", 1);
                requests.append(request, static_cast<size_t>(read(fd.get(), request, sizeof request)));
                (void) !write(fd.get(), answer.data(), answer.size());
            });
            OwnedSecrets passwords;
            EXPECT_EQ(ask_password_plymouth("Key?", 0, ASK_PASSWORD_CACHED_OK, nullptr, Out(passwords)),
                      result);
            splash.join();
            EXPECT_EQ(requests, "c\0*\x02\x05Key?\0"s);
            EXPECT_EQ(texts(passwords), answers);
        }

        // There is one byte for the length of the question.
        std::string question(300, '\0');
        std::thread splash([&] {
            const OwnedFd fd(accept(listening.get(), nullptr, nullptr));
            question.resize(static_cast<size_t>(read(fd.get(), question.data(), question.size())));
            (void) !write(fd.get(), "\x05", 1);
        });
        std::string text = "x";
        while (text.size() < 400)
            text += "é";
        OwnedSecrets passwords;
        EXPECT_EQ(ask_password_plymouth(text.c_str(), 0, {}, nullptr, Out(passwords)), -ENOENT);
        splash.join();
        EXPECT_EQ(question, "*\x02\xfe" + text.substr(0, 253) + "\0"s);
    });
}

TEST(Passwords, ComeFromACredentialOrTheCache) {
    char folder[] = "/tmp/credentials-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    std::ofstream(folder + "/disk"s) << "one\0two"s;
    setenv("CREDENTIALS_DIRECTORY", folder, 1);
    const OwnedFd nothing(open("/dev/null", O_RDONLY));
    dup2(nothing.get(), STDIN_FILENO);
    OwnedSecrets passwords;
    const auto ask = [&](const char *credential, AskPasswordFlags flags) {
        return ask_password_auto(nullptr, nullptr, nullptr, "corvane-test-no-such-key", credential, 0,
                                 flags | ASK_PASSWORD_FORBID_AGENT, Out(passwords));
    };
    EXPECT_EQ(ask("disk", {}), 0);
    EXPECT_THAT(texts(passwords), ElementsAre("one", "two"));
    EXPECT_EQ(ask("disk", ASK_PASSWORD_FORBID_CREDENTIAL | ASK_PASSWORD_CACHED_OK), -EUNATCH);
    EXPECT_EQ(ask("other", {}), -EUNATCH);
    std::filesystem::remove_all(folder);
}

TEST(Passwords, StayInTheCacheForTheNextQuestion) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        const std::string key = "corvane-test-" + std::to_string(getpid());
        const auto ask = [&](const char *keys, AskPasswordFlags flags, strv *ret) {
            PseudoTerminal person;
            person.type(keys);
            return ask_password_tty(person.terminal(), nullptr, key.c_str(),
                                    now(CLOCK_MONOTONIC) + USEC_PER_SEC, flags | PLAIN, nullptr, ret);
        };
        OwnedSecrets passwords;
        ASSERT_EQ(ask("first\n", ASK_PASSWORD_CACHE_RESULT, Out(passwords)), 0);
        const int r = ask_password_keyring(key.c_str(), ASK_PASSWORD_CACHED_OK, Out(passwords));
        if (r == -ENOKEY)
            GTEST_SKIP() << "no keyring here";
        ASSERT_EQ(r, 0);
        ASSERT_EQ(ask("second\n", ASK_PASSWORD_CACHE_RESULT, Out(passwords)), 0);
        ASSERT_EQ(ask("", ASK_PASSWORD_CACHED_OK, Out(passwords)), 0);
        EXPECT_THAT(texts(passwords), ElementsAre("first", "second"));
        EXPECT_EQ(ask_password_keyring(key.c_str(), {}, Out(passwords)), -EUNATCH);
        EXPECT_TRUE(std::filesystem::is_directory("/run/corvane/ask-password")); // agents need it
    });
}
