/*
 * Builds in software a sealed object that a chip can import, given just the public area of the
 * parent key. A seed is made and encrypted for the parent; a hash over seed and secret goes into
 * the public part; the name of the public part then enters the storage key and the HMAC of the
 * private part. This fixes the order: seed, public part, name, private part. Both parts and the
 * encrypted seed end up in the blob, while the parent's handle, name and public area are
 * serialized separately.
 */
#include "shared/tpm2/tpm2-remote-sealing.h"

#include "basic/io/io-vectors.h"
#include "basic/random/random-source.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/crypto/digests-and-ciphers.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/crypto/public-keys.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-handles.h"
#include "shared/tpm2/tpm2-marshalling.h"
#include "shared/tpm2/tpm2-names.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "shared/tpm2/tpm2-public-keys.h"

static constexpr int NEW_SECRET_SIZE = 32, SECRET_SIZE_MAX = 128;
static constexpr char DUPLICATE[] = "DUPLICATE"; // the label of seeds, whose NUL counts

namespace {

// All other keys come from the seed. It travels encrypted for the parent.
struct Seed {
    // As long as the parent's digest. It is erased because whoever has it can derive the keys of
    // the private part.
    TPM2B_DIGEST value = {};
    // For an RSA parent the OAEP ciphertext, for an ECC parent the marshalled public point of a
    // throwaway key. It goes into the blob as it is, so it needs no erasing.
    TPM2B_ENCRYPTED_SECRET encrypted = {};
    ~Seed() { explicit_bzero(&value, sizeof value); }
};

// What all steps need to know of the parent.
struct Parent {
    // Borrowed from the caller's parent_public, which must outlive this.
    const TPMT_PUBLIC &area;
    const char *digest; // the name of its hash algorithm
    uint16_t digest_size;
};

} // namespace

// The seed is random here, and the parent recovers it by decrypting. OAEP has to use the parent's
// own hash and the label with its NUL, or the chip can't decrypt it.
static int make_rsa_seed(const Parent &parent, const EVP_PKEY *key, Seed &ret) {
    log_debug("Calculating encrypted seed for RSA sealed object.");
    ret.value.size = parent.digest_size;
    int r = crypto_random_bytes(ret.value.buffer, ret.value.size);
    if (r < 0)
        return log_debug_errno(r, "Failed to generate random seed: %m");
    PlainBytes encrypted;
    r = rsa_oaep_encrypt_bytes(key, parent.digest, DUPLICATE, ret.value.buffer, ret.value.size,
                               Out(encrypted.data), &encrypted.size);
    if (r < 0)
        return log_debug_errno(r, "Could not RSA-OAEP encrypt random seed: %m");
    check(encrypted.size <= sizeof ret.encrypted.secret);
    ret.encrypted.size = static_cast<UINT16>(encrypted.size);
    memcpy(ret.encrypted.secret, encrypted.data.get(), encrypted.size);
    return 0;
}

// The parent finds the same shared secret from its private key and our public point.
static int make_ecc_seed(const Parent &parent, const EVP_PKEY *key, Seed &ret) {
    log_debug("Calculating encrypted seed for ECC sealed object.");
    int curve;
    // Just the curve is asked for: the throwaway key must lie on the same one for the exchange to
    // work.
    TRY(ecc_pkey_to_curve_x_y(key, &curve, nullptr, nullptr, nullptr, nullptr));
    OwnedKey ephemeral;
    TRY(ecc_pkey_new(curve, Out(ephemeral)));
    SecretBytes shared;
    int r = ecc_ecdh(ephemeral.get(), key, Out(shared.data), &shared.size);
    if (r < 0)
        return log_debug_errno(r, "Could not generate ECC shared secret: %m");
    TPM2_ECC_CURVE chip_curve;
    TPMS_ECC_POINT point;
    // Gives x at the full width of the curve. The derivation below depends on that, as a dropped
    // leading zero would lead to another seed than the chip's.
    r = ecc_point_of_key(ephemeral.get(), chip_curve, point);
    if (r < 0)
        return log_debug_errno(r, "Could not get ECC get x/y: %m");
    size_t size = 0;
    TRY_TPM2(
        sym_Tss2_MU_TPMS_ECC_POINT_Marshal(&point, ret.encrypted.secret, sizeof ret.encrypted.secret, &size),
        "Failed to marshal ECC point");
    ret.encrypted.size = static_cast<UINT16>(size);

    log_debug("Calculating KDFe().");
    const TPM2B_ECC_PARAMETER &parent_x = parent.area.unique.ecc.x;
    // The label with its NUL, then our x, then the parent's x, in the order the chip uses. With
    // 32-byte coordinates that is 10 + 32 + 32 = 74 bytes; the buffer has room for the largest
    // coordinates.
    uint8_t info[sizeof DUPLICATE + 2 * sizeof point.x.buffer];
    memcpy(info, DUPLICATE, sizeof DUPLICATE);
    memcpy(info + sizeof DUPLICATE, point.x.buffer, point.x.size);
    memcpy(info + sizeof DUPLICATE + point.x.size, parent_x.buffer, parent_x.size);
    SecretBytes seed;
    r = kdf_ss_derive(parent.digest, shared.data.get(), shared.size, nullptr, 0, info,
                      sizeof DUPLICATE + point.x.size + parent_x.size, parent.digest_size, Out(seed.data));
    if (r < 0)
        return log_debug_errno(r, "Could not calculate KDFe: %m");
    ret.value.size = parent.digest_size;
    memcpy(ret.value.buffer, seed.data.get(), parent.digest_size);
    return 0;
}

static int make_seed(const TPM2B_PUBLIC *parent_public, const Parent &parent, Seed &ret) {
    log_debug("Calculating encrypted seed for sealed object.");
    // Other types are turned away first, so that the choice at the end may take whatever isn't RSA
    // for ECC.
    if (parent.area.type != TPM2_ALG_RSA && parent.area.type != TPM2_ALG_ECC)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Unsupported parent key type 0x%x",
                               parent.area.type);
    OwnedKey key;
    const int r = tpm2_tpm2b_public_to_openssl_pkey(parent_public, Out(key));
    if (r < 0)
        return log_debug_errno(r, "Could not convert TPM2B_PUBLIC to OpenSSL PKEY: %m");
    return parent.area.type == TPM2_ALG_RSA ? make_rsa_seed(parent, key.get(), ret)
                                            : make_ecc_seed(parent, key.get(), ret);
}

// The public part holds no more of the secret than a hash over it and the seed.
static int make_public_part(const Parent &parent, const TPMA_OBJECT *attributes, const TPM2B_DIGEST *policy,
                            const TPM2B_DIGEST &seed, const void *secret, size_t secret_size,
                            TPM2B_PUBLIC &ret) {
    log_debug("Calculating public part of sealed object.");
    // Seed first, then secret: the chip computes the hash in this order from the private part and
    // compares.
    const struct iovec pieces[] = {iovec_of(seed.buffer, seed.size), iovec_of(secret, secret_size)};
    TPM2B_DIGEST unique = {};
    TRY(tpm2_digest_many(parent.area.nameAlg, &unique, pieces, ELEMENTSOF(pieces), false));
    // Without attributes none are set, and without a policy the field holds zeros at the full
    // length of the digest. The object's name is computed over this area, so a later change to it
    // would break the private part.
    ret = {.size = sizeof(TPMT_PUBLIC),
           .publicArea = {
               .type = TPM2_ALG_KEYEDHASH,
               .nameAlg = parent.area.nameAlg,
               .objectAttributes = attributes ? *attributes : 0,
               .authPolicy = policy ? *policy : TPM2B_DIGEST{.size = parent.digest_size, .buffer = {}},
               .parameters = {.keyedHashDetail = {.scheme = {.scheme = TPM2_ALG_NULL, .details = {}}}},
               .unique = {.keyedHash = unique}}};
    return 0;
}

// Encrypts the secret part with one key from the seed and protects it with another.
static int make_private_part(const Parent &parent, const TPM2B_NAME &name, const char *pin,
                             const TPM2B_DIGEST &seed, const void *secret, size_t secret_size,
                             TPM2B_PRIVATE &ret) {
    log_debug("Calculating private part of sealed object.");
    // The cipher with which the parent protects its children. RSA and ECC parameters both begin
    // with it, so asymDetail fits either.
    const TPMT_SYM_DEF_OBJECT &cipher = parent.area.parameters.asymDetail.symmetric;
    SecretBytes storage_key, integrity_key;
    // The name goes into the storage key, so another public part means another key. The integrity
    // key takes no name, as the HMAC covers it; its length is that of the digest, 32 * 8 = 256
    // bits for SHA-256.
    int r = tpm2_kdfa(parent.area.nameAlg, seed.buffer, seed.size, "STORAGE", name.name, name.size,
                      cipher.keyBits.sym, Out(storage_key.data), &storage_key.size);
    if (r < 0)
        return log_debug_errno(r, "Could not calculate storage key KDFa: %m");
    r = tpm2_kdfa(parent.area.nameAlg, seed.buffer, seed.size, "INTEGRITY", nullptr, 0,
                  size_t(parent.digest_size) * 8, Out(integrity_key.data), &integrity_key.size);
    if (r < 0)
        return log_debug_errno(r, "Could not calculate integrity key KDFa: %m");

    TPM2B_SENSITIVE sensitive = {};
    uint8_t plain[sizeof sensitive];
    // Both buffers come to hold the secret in the clear, so the eraser stands before the first
    // copy and serves the error returns too.
    const OnExit erase([&] {
        explicit_bzero(&sensitive, sizeof sensitive);
        explicit_bzero(plain, sizeof plain);
    });
    TPMT_SENSITIVE &area = sensitive.sensitiveArea;
    area.sensitiveType = TPM2_ALG_KEYEDHASH;
    // Must be the seed that was hashed into the public part, or the chip finds that the two parts
    // don't match.
    area.seedValue = seed;
    area.sensitive.bits.size = static_cast<UINT16>(secret_size);
    memcpy_safe(area.sensitive.bits.buffer, secret, secret_size);
    if (pin)
        TRY(tpm2_get_pin_auth(parent.area.nameAlg, pin, &area.authValue));
    size_t plain_size = 0;
    // The marshalled form begins with its own 2-byte size, which is encrypted along with the rest.
    TRY_TPM2(sym_Tss2_MU_TPM2B_SENSITIVE_Marshal(&sensitive, plain, sizeof plain, &plain_size),
             "Failed to marshal sensitive");

    const char *algorithm = tpm2_sym_alg_to_string(cipher.algorithm),
               *mode = tpm2_sym_mode_to_string(cipher.mode.sym);
    if (!algorithm || !mode)
        return -EOPNOTSUPP;
    const struct iovec plain_bytes = iovec_of(plain, plain_size);
    PlainBytes encrypted, hmac;
    // No IV is passed. The storage key stems from a fresh seed and encrypts this one text.
    TRY(openssl_cipher_many(algorithm, cipher.keyBits.sym, mode, storage_key.data.get(), storage_key.size,
                            nullptr, 0, &plain_bytes, 1, Out(encrypted.data), &encrypted.size));
    // The HMAC covers the ciphertext, not the plain bytes, and then the name, which ties the
    // private part to its public part.
    const struct iovec covered[] = {iovec_of(encrypted.data.get(), encrypted.size),
                                    iovec_of(name.name, name.size)};
    TRY(openssl_hmac_many(parent.digest, integrity_key.data.get(), integrity_key.size, covered,
                          ELEMENTSOF(covered), Out(hmac.data), &hmac.size));

    TPM2B_DIGEST outer = {.size = static_cast<UINT16>(hmac.size), .buffer = {}};
    check(hmac.size <= sizeof outer.buffer);
    memcpy(outer.buffer, hmac.data.get(), hmac.size);
    ret = {};
    size_t size = 0;
    // The private part is the HMAC with a 2-byte size in front, then the ciphertext, which with
    // SHA-256 begins at byte 34. Marshalling writes at the offset in size and moves it on, so it
    // starts at 0 and ends as the place for the ciphertext.
    TRY_TPM2(sym_Tss2_MU_TPM2B_DIGEST_Marshal(&outer, ret.buffer, sizeof ret.buffer, &size),
             "Failed to marshal digest");
    check(size + encrypted.size <= sizeof ret.buffer);
    memcpy(ret.buffer + size, encrypted.data.get(), encrypted.size);
    ret.size = static_cast<UINT16>(size + encrypted.size);
    return 0;
}

// Changes the caller's variable: 0 becomes the storage root key, and the settled handle is what
// gets serialized. The type is the top byte, so 0x81000001 >> 24 gives 0x81, persistent. A
// transient handle doesn't outlast a reset of the chip, hence the warning.
static int settle_parent_handle(TPM2_HANDLE &handle) {
    if (handle == 0)
        handle = TPM2_SRK_HANDLE;
    switch (handle >> TPM2_HR_SHIFT) {
    case TPM2_HT_TRANSIENT:
        log_warning("Handle is transient, sealed secret may not be recoverable.");
        return 0;
    case TPM2_HT_PERSISTENT:
    case TPM2_HT_NV_INDEX:
        return 0;
    }
    return log_debug_errno(synthetic_errno(EINVAL), "Handle 0x%x not persistent, transient, or NV.", handle);
}

int tpm2_calculate_seal(TPM2_HANDLE parent_handle, const TPM2B_PUBLIC *parent_public,
                        const TPMA_OBJECT *attributes, const void *secret, size_t secret_size,
                        const TPM2B_DIGEST *policy, const char *pin, void **ret_secret,
                        size_t *ret_secret_size, void **ret_blob, size_t *ret_blob_size,
                        void **ret_serialized_parent, size_t *ret_serialized_parent_size) {
    // Exactly one of secret and ret_secret is given. An empty secret is accepted as long as its
    // pointer isn't null.
    check(parent_public && (secret || secret_size == 0) && !secret == !!ret_secret);
    check(ret_blob && ret_blob_size && ret_serialized_parent && ret_serialized_parent_size);
    log_debug("Calculating sealed object.");
    TRY(settle_parent_handle(parent_handle));
    if (secret_size > SECRET_SIZE_MAX)
        return log_debug_errno(synthetic_errno(EOVERFLOW), "Secret size %zu too large, limit is %d bytes.",
                               secret_size, SECRET_SIZE_MAX);
    // Owns a new secret, into which the pointer secret then leads. It is released to the caller at
    // the very end, and an error before that frees it.
    SecretBytes generated;
    if (!secret) {
        generated.size = secret_size = NEW_SECRET_SIZE;
        generated.data.reset(allocate<uint8_t>(NEW_SECRET_SIZE));
        if (!generated.data)
            return log_oom_debug();
        const int r = crypto_random_bytes(generated.data.get(), NEW_SECRET_SIZE);
        if (r < 0)
            return log_debug_errno(r, "Failed to generate secret key: %m");
        secret = generated.data.get();
    }

    TRY(require_tpm2_libraries());
    const TPMT_PUBLIC &area = parent_public->publicArea;
    const char *digest = tpm2_hash_alg_to_string(area.nameAlg);
    if (!digest)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Could not calculate encrypted seed: %m");
    const Parent parent = {area, digest, static_cast<uint16_t>(tpm2_hash_alg_to_size(area.nameAlg))};
    Seed seed;
    int r = make_seed(parent_public, parent, seed);
    if (r < 0)
        return log_debug_errno(r, "Could not calculate encrypted seed: %m");
    TPM2B_PUBLIC public_part;
    TRY(make_public_part(parent, attributes, policy, seed.value, secret, secret_size, public_part));
    TPM2B_NAME name, parent_name;
    TRY(tpm2_calculate_pubkey_name(&public_part.publicArea, &name));
    TPM2B_PRIVATE private_part;
    TRY(make_private_part(parent, name, pin, seed.value, secret, secret_size, private_part));

    // Held here until the last step that can fail is over, so that an error leaves the caller's
    // outputs untouched.
    PlainBytes blob, serialized_parent;
    r = tpm2_marshal_blob(&public_part, &private_part, &seed.encrypted, Out(blob.data), &blob.size);
    if (r < 0)
        return log_debug_errno(r, "Could not create sealed blob: %m");
    TRY(tpm2_calculate_pubkey_name(&area, &parent_name));
    TRY(tpm2_calculate_serialize(parent_handle, &parent_name, parent_public, Out(serialized_parent.data),
                                 &serialized_parent.size));
    if (ret_secret)
        *ret_secret = generated.data.release();
    if (ret_secret_size)
        *ret_secret_size = secret_size;
    *ret_blob = blob.data.release();
    *ret_blob_size = blob.size;
    *ret_serialized_parent = serialized_parent.data.release();
    *ret_serialized_parent_size = serialized_parent.size;
    return 0;
}
