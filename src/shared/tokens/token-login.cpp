/*
 * Logs a session into a PKCS#11 token as its user. pkcs11_token_login() first tries without a PIN,
 * which settles tokens that need none or take it by a path of their own; only -ENOANO leads on to
 * as many as three rounds with PINs from the environment or from a question. Each PIN goes through
 * pkcs11_token_login_by_pin(), whose error code steers the loops: after -ENOLCK another PIN may be
 * tried, other errors end the login. A wrong PIN also makes the token's flags be read again, since
 * they decide how the next question is worded and whether stored PINs may still be used.
 */
#include "shared/tokens/token-login.h"

#include "basic/log/log.h"
#include "basic/text/environment-block.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/tokens/token-search.h"

// The order of the tests matters. A token with a protected authentication path takes the PIN by
// itself, so it's given a null PIN even if the caller has one. The PIN is missed only after both
// flags were looked at, so -ENOANO tells that one would really be used.
int pkcs11_token_login_by_pin(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, const CK_TOKEN_INFO *token_info,
                              const char *token_label, const void *pin, size_t pin_size) {
    check(m && token_info);
    TRY(dlopen_p11kit());
    const auto failure = [&](CK_RV rv) {
        return log_error_errno(synthetic_errno(EIO), "Failed to log into security token '%s': %s",
                               token_label, sym_p11_kit_strerror(rv));
    };
    if (token_info->flags & CKF_PROTECTED_AUTHENTICATION_PATH) {
        const CK_RV rv = m->C_Login(session, CKU_USER, nullptr, 0);
        if (rv != CKR_OK)
            return failure(rv);
        log_info("Successfully logged into security token '%s' via protected authentication path.",
                 token_label);
        return 0;
    }
    if (!(token_info->flags & CKF_LOGIN_REQUIRED)) {
        log_info("No login into security token '%s' required.", token_label);
        return 0;
    }
    if (!pin)
        return -ENOANO;

    const CK_RV rv =
        m->C_Login(session, CKU_USER, static_cast<CK_UTF8CHAR *>(const_cast<void *>(pin)), pin_size);
    // A PIN of impossible length counts as a wrong one, so that the user may try again, while a
    // locked PIN is final. Codes that say nothing about the PIN, such as
    // CKR_USER_ALREADY_LOGGED_IN, become -EIO.
    switch (rv) {
    case CKR_OK:
        log_info("Successfully logged into security token '%s'.", token_label);
        return 0;
    case CKR_PIN_LOCKED:
        return log_error_errno(synthetic_errno(EPERM),
                               "PIN has been locked, please reset PIN of security token '%s'.", token_label);
    case CKR_PIN_INCORRECT:
    case CKR_PIN_LEN_RANGE:
        return log_notice_errno(synthetic_errno(ENOLCK), "PIN for token '%s' is incorrect, please try again.",
                                token_label);
    default:
        return failure(rv);
    }
}

// The token's warnings go before the count of rounds, so a token on its final try says so even in
// the first round. Without warnings attempt 0 shows no number, and attempt 1 reads "try #2". The
// caller frees the text.
static char *format_question(CK_FLAGS token_flags, unsigned attempt, const char *label,
                             const char *friendly_name) {
    char *text = nullptr;
    int r;
    if (token_flags & CKF_USER_PIN_FINAL_TRY)
        r = asprintf(&text,
                     "Please enter correct PIN for security token '%s' in order to unlock %s (final try):",
                     label, friendly_name);
    else if (token_flags & CKF_USER_PIN_COUNT_LOW)
        r = asprintf(&text,
                     "PIN has been entered incorrectly previously, please enter correct PIN for security "
                     "token '%s' in order to unlock %s:",
                     label, friendly_name);
    else if (attempt == 0)
        r = asprintf(&text, "Please enter PIN for security token '%s' in order to unlock %s:", label,
                     friendly_name);
    else
        r = asprintf(&text,
                     "Please enter PIN for security token '%s' in order to unlock %s (try #%u):", label,
                     friendly_name, attempt + 1);
    // After a failure asprintf() leaves the pointer undefined, so only r can tell whether there is
    // a text.
    return r < 0 ? nullptr : text;
}

// 1: there was one.
static int take_pin_from_environment(strv *ret) {
    OwnedSecret pin;
    int r = getenv_steal_erase("PIN", Out(pin));
    if (r < 0)
        return log_error_errno(r, "Failed to acquire PIN from environment: %m");
    if (r == 0)
        return 0;
    // One PIN becomes a list of one, so that the caller can treat it like the answers to a
    // question.
    OwnedSecrets pins;
    // The list takes over the string itself. That's why pin lets go of it, but only after success:
    // on failure it still has to free it.
    if (strv_push(InOut(pins), pin.get()) < 0)
        return log_oom();
    (void) pin.release();
    *ret = pins.release();
    return 1;
}

int pkcs11_token_login(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID slotid,
                       const CK_TOKEN_INFO *token_info, const char *friendly_name, const char *icon_name,
                       const char *key_name, const char *credential_name, usec_t until,
                       AskPasswordFlags ask_password_flags, bool headless, char **ret_used_pin) {
    check(m && token_info);
    TRY(dlopen_p11kit());
    const OwnedString label(pkcs11_token_label(token_info));
    if (!label)
        return log_oom();
    OwnedString uri;
    TRY(format_token_uri(token_info, Out(uri)));
    // A null PIN makes this a probe: it logs in where no PIN has to be passed, and otherwise
    // returns -ENOANO before C_Login() is called, so it costs none of the token's tries.
    int r = pkcs11_token_login_by_pin(m, session, token_info, label.get(), nullptr, 0);
    if (r != -ENOANO) {
        if (r >= 0 && ret_used_pin)
            *ret_used_pin = nullptr;
        return r;
    }
    const OwnedString escaped_uri(cescape(uri.get()));
    const OwnedString id = escaped_uri ? strjoin("pkcs11:", escaped_uri.get()) : OwnedString();
    if (!id)
        return log_oom();

    CK_TOKEN_INFO current = *token_info; // its flags tell how many wrong PINs the token will still take
    for (unsigned attempt = 0; attempt < 3; attempt++) {
        OwnedSecrets pins;
        // The environment goes first in each round, and then nobody is asked. That's the only
        // source of a PIN in headless mode.
        if (TRY(take_pin_from_environment(Out(pins))) == 0) {
            if (headless)
                return log_error_errno(
                    synthetic_errno(ENOPKG),
                    "PIN querying disabled via 'headless' option. Use the 'PIN' environment variable.");
            const OwnedString question(format_question(current.flags, attempt, label.get(), friendly_name));
            if (!question)
                return log_oom();
            // A wrong PIN that is stored somewhere comes again and again. It mustn't lock the token.
            if (attempt > 0 || current.flags & CKF_USER_PIN_FINAL_TRY) {
                ask_password_flags |= ASK_PASSWORD_FORBID_CREDENTIAL;
                ask_password_flags &= ~ASK_PASSWORD_CACHED_OK;
            }
            r = ask_password_auto(question.get(), icon_name, id.get(), key_name, credential_name, until,
                                  ask_password_flags, Out(pins));
            if (r < 0)
                return log_error_errno(r, "Failed to query PIN for security token '%s': %m", label.get());
        }
        // A round may try several PINs, so three rounds can mean more than three logins.
        for (const char *pin : each_string(pins.get())) {
            r = pkcs11_token_login_by_pin(m, session, &current, label.get(), pin, strlen(pin));
            if (r >= 0) {
                if (ret_used_pin && !(*ret_used_pin = strdup(pin)))
                    return log_oom();
                return 0;
            }
            if (r != -ENOLCK)
                return r;
            // The wrong PIN may have changed the token's warnings. Without fresh flags the test
            // below and the next question would go by the state before it.
            const CK_RV rv = m->C_GetTokenInfo(slotid, &current);
            if (rv != CKR_OK)
                return log_error_errno(
                    synthetic_errno(EIO),
                    "Failed to acquire updated security token information for slot %lu: %s", slotid,
                    sym_p11_kit_strerror(rv));
            // Example: of the answers A, B and C, A is wrong and leaves one try. B and C are
            // dropped, and the next round, if there is one, asks for the final try with stored
            // PINs ruled out.
            if (current.flags & CKF_USER_PIN_FINAL_TRY)
                break; // the others may be stored ones, too
        }
    }
    return log_error_errno(synthetic_errno(EPERM), "Too many attempts to log into token '%s'.", label.get());
}
