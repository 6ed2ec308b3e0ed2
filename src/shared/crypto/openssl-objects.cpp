/*
 * Turns the outcomes of OpenSSL calls into negative errno values and debug messages. OpenSSL keeps
 * its errors in a queue of the thread until somebody takes them out, so the functions here that
 * report or describe a failure leave that queue empty, and a later failure isn't blamed on old
 * errors.
 */
#include "shared/crypto/openssl-objects.h"

#include "basic/log/log.h"

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <stdarg.h>
#include <stdio.h>

void erase_and_free_parameters(OSSL_PARAM *parameters) {
    // The entry with a NULL key ends the array. Cleansing must come before OSSL_PARAM_free, after
    // which the memory is gone.
    for (OSSL_PARAM *parameter = parameters; parameter->key; parameter++)
        if (parameter->data_type == OSSL_PARAM_OCTET_STRING)
            OPENSSL_cleanse(parameter->data, parameter->data_size);
    OSSL_PARAM_free(parameters);
}

int openssl_fetch_digest(const char *name, OwnedDigest &ret) {
    ret.reset(EVP_MD_fetch(nullptr, name, nullptr));
    if (ret)
        return 0;
    ERR_clear_error();
    return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Digest algorithm '%s' not supported.", name);
}

int log_openssl_errors(const char *format, ...) {
    char message[256], error[512];
    va_list arguments;
    va_start(arguments, format);
    (void) vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);

    unsigned long code = ERR_get_error();
    if (code == 0)
        return log_debug_errno(synthetic_errno(EIO), "%s: No OpenSSL errors.", message);
    for (; code != 0; code = ERR_get_error()) {
        ERR_error_string_n(code, error, sizeof error);
        log_debug("%s: %s", message, error);
    }
    return -EIO;
}

OpensslErrorText openssl_last_error() {
    OpensslErrorText result;
    ERR_error_string_n(ERR_peek_last_error(), result.text, sizeof result.text);
    ERR_clear_error();
    return result;
}
