/*
 * Hashes passwords with the system's crypt library, tests passwords against such hashes, and
 * judges or suggests passwords with libpwquality, which is loaded at run time. Hashing draws a
 * salt and hands it to crypt_ra(); testing passes the stored hash in the salt's place and compares
 * the two hashes. The quality functions share the static function pointers that dlopen_pwquality()
 * fills. load_rules() calls it before it uses any of them, so checking and suggesting both start
 * there.
 */
#include "shared/users/password-hash.h"

#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "basic/text/string-vector.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"

#include <crypt.h>
#include <stdio.h>
#include <unistd.h>

// The library that judges passwords, as far as it is used here.
struct PasswordRules;
static void *library;
// These pointers are null until the library is loaded, so nothing may call through them before
// dlopen_pwquality() has succeeded. Their types are written out by hand and have to match the
// library's functions.
static int (*sym_pwquality_check)(PasswordRules *, const char *password, const char *old, const char *user,
                                  void **ret_detail);
static PasswordRules *(*sym_pwquality_default_settings)();
static void (*sym_pwquality_free_settings)(PasswordRules *);
static int (*sym_pwquality_generate)(PasswordRules *, int entropy_bits, char **ret);
static int (*sym_pwquality_get_str_value)(PasswordRules *, int setting, const char **ret);
static int (*sym_pwquality_read_config)(PasswordRules *, const char *path, void **ret_detail);
static int (*sym_pwquality_set_int_value)(PasswordRules *, int setting, int value);
static const char *(*sym_pwquality_strerror)(char *buffer, size_t size, int error, void *detail);

// Both numbers go to the library as they are, so they have to be the ones it uses for these
// settings.
constexpr int SETTING_DICTIONARY_PATH = 10;
constexpr int SETTING_DICTIONARY_CHECK = 15;

// Yields two arguments, the pointer to fill and the name to look up: SYMBOL(pwquality_check)
// becomes &sym_pwquality_check, "pwquality_check".
#define SYMBOL(name) &sym_##name, #name

int dlopen_pwquality() {
    return dlopen_many_sym_or_warn_sentinel(
        &library, "libpwquality.so.1", LOG_DEBUG, SYMBOL(pwquality_check), SYMBOL(pwquality_default_settings),
        SYMBOL(pwquality_free_settings), SYMBOL(pwquality_generate), SYMBOL(pwquality_get_str_value),
        SYMBOL(pwquality_read_config), SYMBOL(pwquality_set_int_value), SYMBOL(pwquality_strerror), nullptr);
}

int make_salt(char **ret) {
    check(ret);
    // secure_getenv() gives null in a process with raised privileges, such as a set-user-ID
    // program, so the variable has no effect there.
    const char *prefix = secure_getenv("CORVANE_CRYPT_PREFIX");
    if (!prefix)
        prefix = crypt_preferred_method();
    log_debug("Generating salt for hash prefix: %s", or_none(prefix));
    // A count of 0 asks for the method's default cost, and without random bytes from the caller
    // the library gets them from the system.
    char *salt = crypt_gensalt_ra(prefix, 0, nullptr, 0);
    if (!salt)
        return failure_result(-errno);
    *ret = salt;
    return 0;
}

int hash_password_full(const char *password, void **scratch_data, int *scratch_size, char **ret) {
    check(password && ret);
    check(!!scratch_data == !!scratch_size);

    OwnedString salt;
    const int r = make_salt(Out(salt));
    if (r < 0)
        return log_debug_errno(r, "Failed to generate salt: %m");

    Owned<void, erase_and_free> own_data;
    int own_size = 0;
    errno = 0;
    // crypt_ra() enlarges the memory as needed and updates pointer and size together, hence both
    // or neither from the caller. The hash lies inside this memory, so it is copied before
    // own_data goes away.
    const char *hash = crypt_ra(password, salt.get(), scratch_data ? scratch_data : Out(own_data),
                                scratch_size ? scratch_size : &own_size);
    if (!hash)
        return log_debug_errno(errno > 0 ? -errno : -EINVAL, "crypt_ra() failed: %m");
    *ret = TRY_NEW(strdup(hash));
    return 0;
}

// Takes as long for a near miss as for a match.
static bool equal_in_constant_time(const char *a, const char *b) {
    const size_t length = strlen(a);
    if (length != strlen(b))
        return false;
    // Volatile keeps the compiler from leaving the loop as soon as one difference is found.
    volatile unsigned char difference = 0;
    for (size_t i = 0; i < length; i++)
        difference = difference | static_cast<unsigned char>(a[i] ^ b[i]);
    return difference == 0;
}

int test_password_one(const char *hashed_password, const char *password) {
    check(hashed_password && password);
    Owned<void, erase_and_free> data;
    int size = 0;
    // Cleared so that an old ENOMEM isn't taken for this call's. Lack of memory is reported, while
    // other failures count as no match.
    errno = 0;
    // A stored hash carries its method, cost and salt, so using it as the salt repeats the
    // computation that made it.
    const char *hash = crypt_ra(password, hashed_password, Out(data), &size);
    if (!hash)
        return errno == ENOMEM ? -ENOMEM : 0;
    return equal_in_constant_time(hash, hashed_password);
}

int test_password_many(char **hashed_passwords, const char *password) {
    // A negative result ends the search too, so a lack of memory reaches the caller instead of
    // passing for a mismatch.
    for (const char *hash : each_string(hashed_passwords))
        if (const int r = test_password_one(hash, password))
            return r;
    return 0;
}

// Leading "!" marks are skipped first: "!x" gives false like "x", while "!" in front of a hash
// gives true.
bool looks_like_hashed_password(const char *text) {
    return text && !streq_any(text + strspn(text, "!"), "x", "*");
}

namespace {

// What the library says about one of its errors. This also frees the details.
struct QualityErrorText {
    char text[256];

    QualityErrorText(int error, void *detail) {
        // The message is either in the buffer or a text of the library's own, and only the second
        // kind has to be copied.
        const char *message = sym_pwquality_strerror(text, sizeof(text), error, detail);
        if (message != text)
            strscpy(text, or_none(message));
    }
};

} // namespace

static PasswordRules *free_rules(PasswordRules *rules) {
    sym_pwquality_free_settings(rules);
    return nullptr;
}
using OwnedPasswordRules = Owned<PasswordRules, free_rules>;

// A word list that isn't installed must not make every password a bad one.
static void skip_missing_dictionary(PasswordRules *rules) {
    const char *path = nullptr;
    int r = sym_pwquality_get_str_value(rules, SETTING_DICTIONARY_PATH, &path);
    if (r < 0) {
        log_debug("Failed to read libpwquality dictionary path, ignoring: %s",
                  QualityErrorText(r, nullptr).text);
        return;
    }
    if (is_empty(path)) {
        log_debug("Weird, no dictionary file configured, ignoring.");
        return;
    }
    if (access(path, F_OK) >= 0)
        return;
    // Only a file that is known to be absent turns the check off; after other errors it stays on.
    if (errno != ENOENT) {
        log_debug_errno(errno, "Failed to check if dictionary file %s exists, ignoring: %m", path);
        return;
    }
    r = sym_pwquality_set_int_value(rules, SETTING_DICTIONARY_CHECK, 0);
    if (r < 0)
        log_debug("Failed to disable libpwquality dictionary check, ignoring: %s",
                  QualityErrorText(r, nullptr).text);
}

static int load_rules(OwnedPasswordRules *ret) {
    TRY(dlopen_pwquality());
    OwnedPasswordRules rules(TRY_NEW(sym_pwquality_default_settings()));
    void *detail = nullptr;
    const int r = sym_pwquality_read_config(rules.get(), nullptr, &detail);
    if (r < 0)
        log_debug("Failed to read libpwquality configuration, ignoring: %s",
                  QualityErrorText(r, detail).text);
    // Has to follow the configuration, which can name another word list.
    skip_missing_dictionary(rules.get());
    *ret = static_cast<OwnedPasswordRules &&>(rules);
    return 0;
}

int check_password_quality(const char *password, const char *old, const char *user_name, char **ret_error) {
    check(password);
    OwnedPasswordRules rules;
    int r = load_rules(&rules);
    if (r < 0)
        return log_debug_errno(r, "Failed to allocate libpwquality context: %m");

    void *detail = nullptr;
    r = sym_pwquality_check(rules.get(), password, old, user_name, &detail);
    // The library returns a score here, and even 0 passes.
    if (r >= 0)
        return 1;
    // Made even if the caller wants no text, because this is what frees the details.
    const QualityErrorText reason(r, detail);
    if (ret_error)
        *ret_error = TRY_NEW(strdup(reason.text));
    return 0;
}

int suggest_passwords() {
    OwnedPasswordRules rules;
    int r = load_rules(&rules);
    if (ERRNO_IS_NOT_SUPPORTED(r))
        return 0;
    if (r < 0)
        return log_error_errno(r, "Failed to allocate libpwquality context: %m");

    OwnedSecrets suggestions;
    for (int i = 0; i < 6; i++) {
        char *password = nullptr;
        r = sym_pwquality_generate(rules.get(), 64, &password);
        // The library's error numbers aren't errno values, so EIO stands for them in the result.
        if (r < 0)
            return log_error_errno(synthetic_errno(EIO), "Failed to generate password, ignoring: %s",
                                   QualityErrorText(r, nullptr).text);
        // Owns the password until the list has taken it, so that a failed push still frees it.
        OwnedSecret owned(password);
        if (strv_push(InOut(suggestions), password) < 0)
            return log_oom();
        (void) owned.release();
    }
    const OwnedSecret joined(strv_join(suggestions.get(), " ").release());
    if (!joined)
        return log_oom();
    printf("Password suggestions: %s\n", joined.get());
    return 1;
}
