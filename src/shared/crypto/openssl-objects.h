#pragma once
// Objects of OpenSSL that free themselves, and its failures as results.
#include "fundamental/ownership.h"

#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <stddef.h>

using OwnedDigest = Owned<EVP_MD, EVP_MD_free>;
using OwnedDigestContext = Owned<EVP_MD_CTX, EVP_MD_CTX_free>;
using OwnedCipherContext = Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;
using OwnedKey = Owned<EVP_PKEY, EVP_PKEY_free>;
using OwnedKeyContext = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using OwnedParameterBuilder = Owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;

void erase_and_free_parameters(OSSL_PARAM *parameters);
using OwnedParameters = Owned<OSSL_PARAM, erase_and_free_parameters>;

// -EOPNOTSUPP for a name that OpenSSL doesn't know.
int openssl_fetch_digest(const char *name, OwnedDigest &ret);

// Logs every error that is queued in this thread, each behind the message, and returns -EIO.
int log_openssl_errors(const char *format, ...) __attribute__((format(printf, 1, 2)));

struct OpensslErrorText {
    char text[256];
};
// For messages: the newest error. The queue is empty afterwards.
OpensslErrorText openssl_last_error();

constexpr bool openssl_succeeded(int result) { return result > 0; }
constexpr bool openssl_succeeded(size_t size) { return size > 0; }
constexpr bool openssl_succeeded(const void *object) { return object; }

// Returns from the calling function when the call fails; its value is the result otherwise.
#define TRY_OPENSSL(call, ...)                                                                               \
    ({                                                                                                       \
        const auto macro_result = (call);                                                                    \
        if (!openssl_succeeded(macro_result)) [[unlikely]]                                                   \
            return log_openssl_errors(__VA_ARGS__);                                                          \
        macro_result;                                                                                        \
    })
