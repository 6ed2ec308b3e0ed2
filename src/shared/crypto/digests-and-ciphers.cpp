/*
 * Computes digests, HMACs, encrypted data and derived keys through OpenSSL's EVP interface. The
 * functions follow one pattern: fetch the algorithm by name, set up a context, feed in the input
 * and finish into a newly allocated buffer, which passes to the caller only on success. Owner
 * objects hold the contexts and buffers, so an early return releases what was made so far.
 * string_hashsum builds on openssl_digest_many, and the two key derivations are tables of
 * parameters for derive.
 */
#include "shared/crypto/digests-and-ciphers.h"

#include "basic/log/log.h"
#include "basic/text/binary-text.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/crypto/openssl-objects.h"

#include <algorithm>
#include <initializer_list>
#include <limits.h>
#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/kdf.h>
#include <span>

using OwnedMac = Owned<EVP_MAC, EVP_MAC_free>;
using OwnedMacContext = Owned<EVP_MAC_CTX, EVP_MAC_CTX_free>;
using OwnedCipher = Owned<EVP_CIPHER, EVP_CIPHER_free>;
using OwnedKdf = Owned<EVP_KDF, EVP_KDF_free>;
using OwnedKdfContext = Owned<EVP_KDF_CTX, EVP_KDF_CTX_free>;

int openssl_digest_size(const char *digest_alg, size_t *ret_digest_size) {
    check(digest_alg && ret_digest_size);
    OwnedDigest digest;
    TRY(openssl_fetch_digest(digest_alg, digest));
    *ret_digest_size =
        static_cast<size_t>(TRY_OPENSSL(EVP_MD_get_size(digest.get()), "Failed to get Digest size"));
    return 0;
}

// The pieces are hashed in order as one message: "ab" and "c" give the same digest as "abc", and
// no pieces at all give the digest of the empty message. The caller owns the result and may leave
// out the size.
int openssl_digest_many(const char *digest_alg, const struct iovec data[], size_t n_data, void **ret_digest,
                        size_t *ret_digest_size) {
    check(digest_alg && ret_digest);
    check(data || n_data == 0);
    OwnedDigest digest;
    TRY(openssl_fetch_digest(digest_alg, digest));
    const OwnedDigestContext context(TRY_OPENSSL(EVP_MD_CTX_new(), "Failed to create new EVP_MD_CTX"));
    TRY_OPENSSL(EVP_DigestInit_ex(context.get(), digest.get(), nullptr), "Failed to initialize EVP_MD_CTX");
    for (const struct iovec &piece : std::span(data, n_data))
        TRY_OPENSSL(EVP_DigestUpdate(context.get(), piece.iov_base, piece.iov_len),
                    "Failed to update Digest");

    size_t digest_size;
    TRY(openssl_digest_size(digest_alg, &digest_size));
    OwnedBlock<unsigned char> result(TRY_NEW(allocate<unsigned char>(digest_size)));
    unsigned size;
    TRY_OPENSSL(EVP_DigestFinal_ex(context.get(), result.get(), &size), "Failed to finalize Digest");
    // The buffer was sized by looking the algorithm up a second time by name, so what OpenSSL
    // wrote has to agree with that.
    check(size == digest_size);
    *ret_digest = result.release();
    if (ret_digest_size)
        *ret_digest_size = digest_size;
    return 0;
}

int openssl_hmac_many(const char *digest_alg, const void *key, size_t key_size, const struct iovec data[],
                      size_t n_data, void **ret_digest, size_t *ret_digest_size) {
    check(digest_alg && key && ret_digest);
    check(data || n_data == 0);
    // The MAC gets its digest by name through the parameters below. This object isn't passed on;
    // fetching it makes a name that can't be resolved fail before the MAC is set up.
    OwnedDigest digest;
    TRY(openssl_fetch_digest(digest_alg, digest));

    const OwnedMac hmac(TRY_OPENSSL(EVP_MAC_fetch(nullptr, "HMAC", nullptr), "Failed to create new EVP_MAC"));
    const OwnedMacContext context(
        TRY_OPENSSL(EVP_MAC_CTX_new(hmac.get()), "Failed to create new EVP_MAC_CTX"));
    const OwnedParameterBuilder builder(
        TRY_OPENSSL(OSSL_PARAM_BLD_new(), "Failed to create new OSSL_PARAM_BLD"));
    // A size of 0 lets OpenSSL measure the string. The builder only remembers the pointer, so the
    // text has to stay valid until OSSL_PARAM_BLD_to_param copies it.
    TRY_OPENSSL(OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_MAC_PARAM_DIGEST, digest_alg, 0),
                "Failed to set HMAC OSSL_MAC_PARAM_DIGEST");
    const OwnedParameters parameters(
        TRY_OPENSSL(OSSL_PARAM_BLD_to_param(builder.get()), "Failed to build HMAC OSSL_PARAM"));
    TRY_OPENSSL(
        EVP_MAC_init(context.get(), static_cast<const unsigned char *>(key), key_size, parameters.get()),
        "Failed to initialize EVP_MAC_CTX");
    for (const struct iovec &piece : std::span(data, n_data))
        TRY_OPENSSL(
            EVP_MAC_update(context.get(), static_cast<const unsigned char *>(piece.iov_base), piece.iov_len),
            "Failed to update HMAC");

    // The length depends on the digest, which the context knows only after EVP_MAC_init. With
    // SHA256 it is 32 bytes.
    const size_t digest_size =
        TRY_OPENSSL(EVP_MAC_CTX_get_mac_size(context.get()), "Failed to get HMAC digest size");
    OwnedBlock<unsigned char> result(TRY_NEW(allocate<unsigned char>(digest_size)));
    size_t size;
    TRY_OPENSSL(EVP_MAC_final(context.get(), result.get(), &size, digest_size), "Failed to finalize HMAC");
    check(size == digest_size);
    *ret_digest = result.release();
    if (ret_digest_size)
        *ret_digest_size = digest_size;
    return 0;
}

// Each byte becomes two hex digits, so the 32 bytes of a SHA256 digest give 64 characters. The raw
// digest is freed on return, whether or not the conversion worked.
int string_hashsum(const char *s, size_t len, const char *md_algorithm, char **ret) {
    check(s || len == 0);
    check(md_algorithm && ret);
    const struct iovec text = {const_cast<char *>(s), len};
    void *digest;
    size_t size;
    TRY(openssl_digest_many(md_algorithm, &text, 1, &digest, &size));
    const Owned<void, ::free> owned(digest);
    *ret = TRY_NEW(hexmem(digest, size));
    return 0;
}

// What OpenSSL takes at once is an int long.
static constexpr size_t CIPHER_STEP_MAX = 1 << 30;

// Encrypts the pieces as one continuous message. "aes", 256 and "cbc" make the name "aes-256-cbc".
// OpenSSL's default padding stays on: in that mode 20 bytes of input give 16 from the update and
// 16 from the final step, 32 in all, while "ctr" keeps 20 bytes at 20. The caller owns the output.
int openssl_cipher_many(const char *alg, size_t bits, const char *mode, const void *key, size_t key_size,
                        const void *iv, size_t iv_size, const struct iovec data[], size_t n_data, void **ret,
                        size_t *ret_size) {
    check(alg && mode && key && ret && ret_size);
    check(bits > 0);
    check(iv || iv_size == 0);
    check(data || n_data == 0);
    const OwnedString name = TRY_NEW(format_text("%s-%zu-%s", alg, bits, mode));
    const OwnedCipher cipher(EVP_CIPHER_fetch(nullptr, name.get(), nullptr));
    if (!cipher) {
        // The failed fetch leaves entries in this thread's OpenSSL error queue. They are dropped
        // here so that they don't turn up in the report of a later, unrelated failure.
        ERR_clear_error();
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Cipher algorithm '%s' not supported.",
                               name.get());
    }
    const OwnedCipherContext context(
        TRY_OPENSSL(EVP_CIPHER_CTX_new(), "Failed to create new EVP_CIPHER_CTX"));

    const int key_needed = EVP_CIPHER_get_key_length(cipher.get()),
              iv_needed = EVP_CIPHER_get_iv_length(cipher.get());
    check(key_needed >= 0 && iv_needed >= 0 && iv_needed <= EVP_MAX_IV_LENGTH);
    // A longer key or IV passes, but OpenSSL reads only the length the cipher needs: of 40 key
    // bytes, aes-256-cbc uses the first 32.
    if (key_size < static_cast<size_t>(key_needed))
        return log_debug_errno(synthetic_errno(EINVAL), "Not enough key bytes provided, require %d",
                               key_needed);
    if (iv_size > 0 && iv_size < static_cast<size_t>(iv_needed))
        return log_debug_errno(synthetic_errno(EINVAL), "Not enough IV bytes provided, require %d",
                               iv_needed);
    // Stands in when the caller gives no IV. The check on iv_needed above ensures that OpenSSL
    // doesn't read past its end.
    static constexpr unsigned char zeros[EVP_MAX_IV_LENGTH] = {};
    TRY_OPENSSL(EVP_EncryptInit(context.get(), cipher.get(), static_cast<const unsigned char *>(key),
                                iv_size > 0 ? static_cast<const unsigned char *>(iv) : zeros),
                "Failed to initialize EVP_CIPHER_CTX.");
    const int block_size = EVP_CIPHER_CTX_get_block_size(context.get());
    check(block_size > 0);

    OwnedBlock<unsigned char> output;
    size_t output_size = 0;
    for (const struct iovec &piece : std::span(data, n_data))
        for (size_t done = 0; done < piece.iov_len;) {
            // The step fits the int that OpenSSL takes: a piece of 2.5 GiB goes in as 1, 1 and 0.5
            // GiB. The context carries its state from call to call, so the cuts don't change the
            // output.
            const size_t step = std::min(piece.iov_len - done, CIPHER_STEP_MAX);
            // An update can write more than it is given, since bytes held back earlier may come
            // out with it. With blocks of 16, 15 waiting bytes and a step of 17 write 32, within
            // the 33 reserved here.
            TRY_NEW(greedy_realloc(output, output_size + step + static_cast<size_t>(block_size)));
            int written;
            TRY_OPENSSL(EVP_EncryptUpdate(context.get(), output.get() + output_size, &written,
                                          static_cast<const unsigned char *>(piece.iov_base) + done,
                                          static_cast<int>(step)),
                        "Failed to update Cipher.");
            output_size += static_cast<size_t>(written);
            done += step;
        }
    // Makes room for a last padded block. It also provides the buffer when there was no data and
    // the loop above never allocated one.
    TRY_NEW(greedy_realloc(output, output_size + static_cast<size_t>(block_size)));
    int written;
    TRY_OPENSSL(EVP_EncryptFinal_ex(context.get(), output.get() + output_size, &written),
                "Failed to finalize Cipher.");
    *ret = output.release();
    *ret_size = output_size + static_cast<size_t>(written);
    return 0;
}

namespace {

// Marks a value as a NUL-terminated string instead of sized bytes. No real buffer can be this
// large, so it can't be mistaken for a length.
constexpr size_t TEXT = SIZE_MAX;

struct KdfParameter {
    const char *key, *name;
    const void *value; // NULL: left out
    size_t size;
};

} // namespace

// Runs one key derivation. The algorithm is the name OpenSSL knows, while the label and the
// parameter names only serve the messages. Entries without a value are skipped, so OpenSSL sees
// them as not given, which differs from an empty value with a valid pointer: that one is passed on
// with size 0.
static int derive(const char *algorithm, const char *label, std::initializer_list<KdfParameter> parameters,
                  size_t derive_size, void **ret) {
    const OwnedKdf kdf(
        TRY_OPENSSL(EVP_KDF_fetch(nullptr, algorithm, nullptr), "Failed to create new EVP_KDF"));
    const OwnedKdfContext context(
        TRY_OPENSSL(EVP_KDF_CTX_new(kdf.get()), "Failed to create new EVP_KDF_CTX"));
    const OwnedParameterBuilder builder(
        TRY_OPENSSL(OSSL_PARAM_BLD_new(), "Failed to create new OSSL_PARAM_BLD"));
    for (const auto &[key, name, value, size] : parameters)
        if (value)
            TRY_OPENSSL(size == TEXT ? OSSL_PARAM_BLD_push_utf8_string(builder.get(), key,
                                                                       static_cast<const char *>(value), 0)
                                     : OSSL_PARAM_BLD_push_octet_string(builder.get(), key, value, size),
                        "Failed to add %s OSSL_KDF_PARAM_%s", label, name);
    const OwnedParameters built(
        TRY_OPENSSL(OSSL_PARAM_BLD_to_param(builder.get()), "Failed to build %s OSSL_PARAM", label));

    // The output is key material, so unlike the digest buffers it is erased before being freed
    // when the derivation fails.
    Owned<unsigned char, erase_and_free> result(TRY_NEW(allocate<unsigned char>(derive_size)));
    TRY_OPENSSL(EVP_KDF_derive(context.get(), result.get(), derive_size, built.get()),
                "OpenSSL %s derive failed", label);
    *ret = result.release();
    return 0;
}

// Salt and info are optional: a NULL pointer leaves the parameter out. The key must be there. The
// caller owns the derive_size bytes returned.
int kdf_ss_derive(const char *digest, const void *key, size_t key_size, const void *salt, size_t salt_size,
                  const void *info, size_t info_size, size_t derive_size, void **ret) {
    check(digest && key && ret);
    check(derive_size > 0);
    return derive("SSKDF", "KDF-SS",
                  {{OSSL_KDF_PARAM_DIGEST, "DIGEST", digest, TEXT},
                   {OSSL_KDF_PARAM_KEY, "KEY", key, key_size},
                   {OSSL_KDF_PARAM_SALT, "SALT", salt, salt_size},
                   {OSSL_KDF_PARAM_INFO, "INFO", info, info_size}},
                  derive_size, ret);
}

// Here the key may be NULL too, like salt, info and seed, but a NULL pointer has to come with size
// 0. The mode is matched without regard to case and handed to OpenSSL as the caller wrote it. The
// MAC is fixed to HMAC, so only its digest can be chosen.
int kdf_kb_hmac_derive(const char *mode, const char *digest, const void *key, size_t key_size,
                       const void *salt, size_t salt_size, const void *info, size_t info_size,
                       const void *seed, size_t seed_size, size_t derive_size, void **ret) {
    check(mode && (strcaseeq(mode, "COUNTER") || strcaseeq(mode, "FEEDBACK")));
    check(digest && ret);
    check((key || key_size == 0) && (salt || salt_size == 0) && (info || info_size == 0) &&
          (seed || seed_size == 0));
    check(derive_size > 0);
    return derive("KBKDF", "KDF-KB",
                  {{OSSL_KDF_PARAM_MAC, "MAC", "HMAC", TEXT},
                   {OSSL_KDF_PARAM_MODE, "MODE", mode, TEXT},
                   {OSSL_KDF_PARAM_DIGEST, "DIGEST", digest, TEXT},
                   {OSSL_KDF_PARAM_KEY, "KEY", key, key_size},
                   {OSSL_KDF_PARAM_SALT, "SALT", salt, salt_size},
                   {OSSL_KDF_PARAM_INFO, "INFO", info, info_size},
                   {OSSL_KDF_PARAM_SEED, "SEED", seed, seed_size}},
                  derive_size, ret);
}
