/*
 * Checks how a PIN reaches a token, and what is logged and returned when it is wrong, used up or
 * not needed. Each test runs inside run_with_card(), which supplies one token labelled "card", and
 * calls log_into_card(). That searches for the token and passes a Login through the search to
 * log_in(), which makes the real call and leaves the PIN there. The count of wrong PINs belongs to
 * the card, so it carries over from one login to the next within a test.
 */
#include "shared/tokens/token-login.h"

#include "basic/time/time-values.h"
#include "shared/tokens/token-search.h"
#include "tests/support/captured-output.h"
#include "tests/support/password-agent.h"
#include "tests/support/smart-cards.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

using testing::ElementsAre;

namespace {

// Input and outcome of one login, handed through pkcs11_find_token() as userdata. The PIN starts
// as "untouched" so that a test can tell a cleared PIN from one that was never written.
struct Login {
    bool headless = false;
    OwnedSecret pin{strdup("untouched")};
    std::string log{};
    int result = 0;
};

int log_in(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID slotid, const CK_SLOT_INFO *,
           const CK_TOKEN_INFO *token_info, P11KitUri *, void *userdata) {
    Login *login = static_cast<Login *>(userdata);
    // The deadline is ten seconds from now on the monotonic clock, so an unanswered question
    // cannot hang the test. The name "pin" is also the name of the credential file used further
    // down.
    return pkcs11_token_login(m, session, slotid, token_info, "the disk", "drive-harddisk", "corvane-test",
                              "pin", now(CLOCK_MONOTONIC) + 10 * USEC_PER_SEC, {}, login->headless,
                              InOut(login->pin));
}

Login log_into_card(bool headless) {
    Login login = {.headless = headless};
    // The search hands on what log_in() returned, so result holds either the login's error or that
    // of the search.
    login.log = errors_of([&] { login.result = pkcs11_find_token("pkcs11:token=card", log_in, &login); });
    return login;
}

const std::string wrong = "PIN for token 'card' is incorrect, please try again.\n";
const std::string right = "Successfully logged into security token 'card'.\n";

void run_with_card(const std::function<void(SmartCards &cards)> &body) {
    run_with_smart_cards([&](SmartCards &cards) {
        cards.add("card");
        dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO); // so that agents are asked
        body(cards);
    });
}

} // namespace

TEST(TokenLogin, TakesThePinFromTheEnvironmentOnce) {
    run_with_card([](const SmartCards &) {
        setenv("PIN", "1234", 1);
        Login login = log_into_card(true);
        EXPECT_EQ(login.result, 0);
        EXPECT_STREQ(login.pin.get(), "1234");
        EXPECT_EQ(login.log, right);
        // The variable is removed once read, so each further login has to set it again.
        EXPECT_FALSE(getenv("PIN"));

        // A wrong PIN is dropped from the environment too. Headless mode then forbids asking,
        // which ends in -ENOPKG instead of another try.
        setenv("PIN", "0000", 1);
        login = log_into_card(true);
        EXPECT_EQ(login.result, -ENOPKG);
        EXPECT_EQ(login.log,
                  wrong +
                      "PIN querying disabled via 'headless' option. Use the 'PIN' environment variable.\n");
        EXPECT_FALSE(getenv("PIN"));
    });
}

TEST(TokenLogin, AsksWithTheTriesThatAreLeft) {
    run_with_card([](const SmartCards &cards) {
        const std::string what = "PIN for security token 'card' in order to unlock the disk",
                          first = "Please enter " + what + ":",
                          second = "PIN has been entered incorrectly previously, please enter correct " +
                                   what + ":",
                          last = "Please enter correct " + what + " (final try):";
        // The agent gives its answers in turn. The wording follows the tries left on the card: a
        // plain question, then a hint at the earlier mistake, then the warning of the final try.
        PasswordAgent patient({"1111", "2222", "1234"});
        Login login = log_into_card(false);
        EXPECT_THAT(patient.messages(), ElementsAre(first, second, last));
        EXPECT_EQ(login.result, 0);
        EXPECT_EQ(login.log, wrong + wrong + right);
        EXPECT_STREQ(login.pin.get(), "1234");

        // The first question is the plain one again, because the successful login reset the card's
        // count.
        PasswordAgent forgetful({"1111", "2222", "3333"});
        login = log_into_card(false);
        EXPECT_THAT(forgetful.messages(), ElementsAre(first, second, last));
        EXPECT_EQ(login.result, -EPERM);
        EXPECT_EQ(login.log, wrong + wrong + wrong + "Too many attempts to log into token 'card'.\n");

        // Three and not five: the two mistakes made before the successful login no longer count.
        EXPECT_EQ(cards.wrong_pins, 3u);
        // Even the right PIN is of no use on a locked card.
        setenv("PIN", "1234", 1);
        login = log_into_card(true);
        EXPECT_EQ(login.result, -EPERM);
        EXPECT_EQ(login.log, "PIN has been locked, please reset PIN of security token 'card'.\n");
    });
}

TEST(TokenLogin, DoesNotLockTheCardWithAStoredPin) {
    run_with_card([](SmartCards &cards) {
        const ScratchFolder credentials;
        // The stored PIN is tried before the agent is asked, which accounts for one wrong try in
        // the log.
        credentials.file("pin", "0000");
        setenv("CREDENTIALS_DIRECTORY", credentials.path().c_str(), 1);
        PasswordAgent first({"1234"});
        EXPECT_EQ(log_into_card(false).log, wrong + right);
        first.messages();

        // With a single try left the stored PIN is skipped, so the log shows no wrong attempt and
        // the agent's answer gets that try.
        cards.wrong_pins = 2; // one more locks the card
        PasswordAgent second({"1234"});
        EXPECT_EQ(log_into_card(false).log, right);
        second.messages();
    });
}

TEST(TokenLogin, LeavesThePinToThePad) {
    run_with_card([](SmartCards &cards) {
        cards.have_pin_pads = true;
        Login login = log_into_card(false);
        EXPECT_EQ(login.result, 0);
        // The PIN is typed on the reader and never passes through the program, so the initial
        // "untouched" gives way to null.
        EXPECT_EQ(login.pin.get(), nullptr);
        EXPECT_EQ(login.log,
                  "Successfully logged into security token 'card' via protected authentication path.\n");
        // On a pad the locked card yields the general -EIO, not the -EPERM of a typed PIN.
        cards.wrong_pins = 3;
        login = log_into_card(false);
        EXPECT_EQ(login.result, -EIO);
        EXPECT_THAT(login.log, testing::StartsWith("Failed to log into security token 'card': "));
    });
}
