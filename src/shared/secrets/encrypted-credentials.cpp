/*
 * Encrypts data with a key hashed from a host secret, a secret sealed by the TPM2 chip, both or
 * neither, and opens such blobs again. Encryption collects the secrets, settles the key type from
 * them, writes a readable prefix and appends encrypted metadata, data and a tag. Decryption goes
 * by the type id at the front: it checks the prefix, obtains the same secrets, decrypts, and hands
 * out the data only after the tag, name and time have been checked. Reading by name tries the
 * plain credential first and falls back to the encrypted one.
 */
#include "shared/secrets/encrypted-credentials.h"

#include "basic/files/file-reading.h"
#include "basic/log/log.h"
#include "basic/random/random-source.h"
#include "basic/system/firmware-variables.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "fundamental/sha256-digest.h"
#include "shared/credentials/credential-names.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/json/json-value.h"
#include "shared/secrets/host-secret.h"
#include "shared/tpm2/tpm2-context.h"
#include "shared/tpm2/tpm2-names.h"
#include "shared/tpm2/tpm2-pcr-reading.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-policy-digests.h"
#include "shared/tpm2/tpm2-public-keys.h"
#include "shared/tpm2/tpm2-sealing.h"
#include "shared/tpm2/tpm2-support.h"

#include <bit>
#include <limits.h>
#include <string.h>

// OpenSSL takes lengths as int, and decryption refuses blobs above INT_MAX. Half of that for the
// input leaves ample room for the prefix, metadata and tag. The field limits also keep sums of
// sizes read from a blob far from overflowing.
static constexpr size_t CREDENTIAL_FIELD_SIZE_MAX = 16 * 1024, PUBLIC_KEY_SIZE_MAX = 1024 * 1024,
                        NAME_SIZE_MAX = 255, KEY_SIZE = 32, TAG_SIZE = 16, INPUT_SIZE_MAX = INT_MAX / 2;

namespace {

// What a blob consists of, each with its data behind it and filled up with zeros to a multiple of 8 bytes.
// The metadata and the content are encrypted, the tag at the end covers everything.
static_assert(std::endian::native == std::endian::little, "Blobs are little-endian");

// The type id has to stay first, since decryption reads it alone to learn which parts follow. The
// IV comes directly behind the header.
struct BlobHeader {
    cv_id128_t key_type;
    uint32_t key_size, block_size, iv_size, tag_size;
};
// Packed because the 8-byte field would otherwise pad the struct from 20 to 24 bytes, and the data
// starts right behind the last field. That data is the sealed key followed by the policy digest.
struct [[gnu::packed]] Tpm2Part {
    uint64_t pcr_mask;
    uint16_t pcr_bank, primary_alg;
    uint32_t blob_size, policy_hash_size;
};
// Its data is the public key in PEM form. Without packing it would take 16 bytes instead of 12.
struct [[gnu::packed]] PublicKeyPart {
    uint64_t pcr_mask;
    uint32_t size;
};
// A time of USEC_INFINITY stands for one that isn't set, a name_size of 0 for no name. The name
// follows without a terminator, and the content begins at the next multiple of 8.
struct [[gnu::packed]] Metadata {
    uint64_t timestamp, not_after;
    uint32_t name_size;
};
static_assert(sizeof(BlobHeader) == 32 && sizeof(Tpm2Part) == 20 && sizeof(PublicKeyPart) == 12 &&
              sizeof(Metadata) == 20);

// Size of a part with its data and padding. A header with an IV of 12 bytes takes (32 + 12 + 7) /
// 8 * 8 = 48 bytes, and a Tpm2Part without data takes 24, not 20. Sizes that come from a blob must
// be limited before they get here, or the sum could wrap.
template <typename Part> constexpr size_t part_size(size_t data_size) {
    return (sizeof(Part) + data_size + 7) / 8 * 8;
}

// Says which secrets go into the key and, with that, which parts a blob of this type has.
struct KeyType {
    cv_id128_t id;
    bool host, tpm2, public_key;
};
// Holds every combination that settle_key_type can look for; a public key without the chip isn't
// among them. The automatic ids are missing since they are only requests: a blob stores the id of
// one of these rows.
constexpr KeyType key_types[] = {
    {CREDENTIAL_KEY_HOST, true, false, false},           {CREDENTIAL_KEY_TPM2, false, true, false},
    {CREDENTIAL_KEY_TPM2_PUBKEY, false, true, true},     {CREDENTIAL_KEY_HOST_TPM2, true, true, false},
    {CREDENTIAL_KEY_HOST_TPM2_PUBKEY, true, true, true}, {CREDENTIAL_KEY_NULL, false, false, false}};

// What the chip has sealed, and what it takes to open that.
struct SealedKey {
    // Goes into the key only and is never written to the blob; what is written is its sealed form
    // below. Null data in secret or public_key means that there is none, and later steps decide by
    // that.
    SecretBytes secret;
    PlainBytes blob, public_key;
    TPM2B_DIGEST policy = {.size = SHA256_DIGEST_SIZE};
    uint16_t pcr_bank = 0, primary_alg = 0;
};

} // namespace

// Gives nullptr for an unknown id and for the automatic ones, so callers that use the result
// directly have to rule these out first.
static const KeyType *find_key_type(cv_id128_t id) {
    for (const KeyType &type : key_types)
        if (cv_id128_equal(type.id, id))
            return &type;
    return nullptr;
}

// Makes the cipher key for both directions. The host key is hashed before the chip's with nothing
// between them, and this order is part of the format: swapping it would make existing blobs of the
// combined types unreadable. A missing secret is skipped. With neither, the digest is the same on
// every machine, which is the null key.
static int sha256_hash_host_and_tpm2_key(const SecretBytes &host_key, const SecretBytes &tpm2_key,
                                         unsigned char ret[KEY_SIZE]) {
    const OwnedDigestContext context(EVP_MD_CTX_new());
    if (!context)
        return log_oom();
    if (EVP_DigestInit_ex(context.get(), EVP_sha256(), nullptr) != 1)
        return log_error_errno(synthetic_errno(EINVAL), "Failed to initial SHA256 context.");
    if (host_key.data && EVP_DigestUpdate(context.get(), host_key.data.get(), host_key.size) != 1)
        return log_error_errno(synthetic_errno(EINVAL), "Failed to hash host key.");
    if (tpm2_key.data && EVP_DigestUpdate(context.get(), tpm2_key.data.get(), tpm2_key.size) != 1)
        return log_error_errno(synthetic_errno(EINVAL), "Failed to hash TPM2 key.");
    if (EVP_DigestFinal_ex(context.get(), ret, nullptr) != 1)
        return log_error_errno(synthetic_errno(EINVAL), "Failed to finalize SHA256 hash.");
    return 0;
}

// Returns from the function that uses it when an OpenSSL call gives anything but 1. The message
// must be a string literal, because the format for the error text is glued to it.
#define TRY_CIPHER(call, message)                                                                            \
    do {                                                                                                     \
        if ((call) != 1)                                                                                     \
            return log_error_errno(synthetic_errno(EINVAL), message ": %s", openssl_last_error().text);      \
    } while (false)

static bool is_null_key(const KeyType &type) { return !type.host && !type.tpm2; }
static bool is_automatic(cv_id128_t key) {
    return cv_id128_in_set(key, CREDENTIAL_KEY_AUTO, CREDENTIAL_KEY_AUTO_INITRD);
}

// 1: there is a host secret, 0: there is none to use.
static int host_secret_for_sealing(cv_id128_t with_key, SecretBytes &ret) {
    // Only CREDENTIAL_KEY_AUTO tries the host secret on its own account.
    // CREDENTIAL_KEY_AUTO_INITRD isn't in the table, so its lookup gives nullptr and it goes on
    // without one.
    const bool automatic = cv_id128_equal(with_key, CREDENTIAL_KEY_AUTO);
    const KeyType *type = find_key_type(with_key);
    if (!automatic && !(type && type->host))
        return 0;
    const int r = get_credential_host_secret(HOST_SECRET_GENERATE | HOST_SECRET_WARN_UNENCRYPTED |
                                                 flag_if(automatic, HOST_SECRET_REFUSE_TMPFS),
                                             Out(ret.data), &ret.size);
    // An automatic request can still do with the chip alone, so a secret that would lie on a
    // temporary file system is passed over. For a type that names the host this is an error like
    // the others.
    if (r == -ENOMEDIUM && automatic) {
        log_debug("Credential host secret location on temporary file system, not using.");
        return 0;
    }
    return r < 0 ? log_error_errno(r, "Failed to determine local credential host secret: %m") : 1;
}

// Asked before anything else of the chip's: most machines have neither its libraries nor its files.
static int require_chip_libraries() {
    if (tpm2_support() & TPM2_SUPPORT_LIBRARIES)
        return 0;
    return log_error_errno(synthetic_errno(EOPNOTSUPP), "TPM2 support not installed: %m");
}

// The lookup can't fail here, since encrypt_credential_and_warn has refused unknown ids before. An
// explicit type wants the chip even on a machine without one, and then fails later instead of
// getting a weaker key. An automatic one asks for full support first.
static bool chip_wanted(cv_id128_t with_key) {
    if (!is_automatic(with_key))
        return find_key_type(with_key)->tpm2;
    if (tpm2_support() == TPM2_SUPPORT_FULL)
        return true;
    log_debug("System lacks TPM2 support or running in a container, not attempting to use TPM2.");
    return false;
}

// Loads the key that signs register values, for the types that may use it.
static int load_public_key(cv_id128_t with_key, const char *path, uint32_t pcr_mask, PlainBytes &ret) {
    const bool automatic = is_automatic(with_key);
    if (!automatic && !find_key_type(with_key)->public_key)
        return 0;
    if (pcr_mask == 0) { // no reader takes a key that signs nothing
        if (automatic)
            return 0;
        return log_error_errno(synthetic_errno(EINVAL), "No PCRs selected for the PCR public key.");
    }
    const int r = tpm2_load_pcr_public_key(path, Out(ret.data), &ret.size);
    if (r >= 0)
        return 0;
    // A missing key is fine only if nobody asked for one: the type is automatic and no path was
    // given. A path that was named but can't be read is an error even then.
    if (path || r != -ENOENT || !automatic)
        return log_error_errno(r, "Failed read TPM PCR public key: %m");
    log_debug_errno(r, "Failed to read TPM2 PCR public key, proceeding without: %m");
    return 0;
}

// Has the chip seal a new secret. Without one afterwards, it refused and the caller does without.
static int seal_key(cv_id128_t with_key, const char *device, uint32_t hash_pcr_mask, uint32_t pubkey_pcr_mask,
                    SealedKey &ret) {
    // From here up to the sealing itself each failure ends the encryption, for automatic types
    // too.
    OwnedTpm2 chip;
    int r = tpm2_context_new(device, Out(chip));
    if (r < 0)
        return log_error_errno(r, "Failed to create TPM2 context: %m");
    // The bank has to serve the registers of both masks: 0x80 for the hashed ones and 0x800 for
    // the signed ones ask for 0x880. The second mask counts only if a key was loaded.
    r = tpm2_get_best_pcr_bank(chip.get(), hash_pcr_mask | (ret.public_key.data ? pubkey_pcr_mask : 0),
                               &ret.pcr_bank);
    if (r < 0)
        return log_error_errno(r, "Could not find best pcr bank: %m");

    // The registers are read now because their present values go into the policy: the chip will
    // later unseal only while they hold the same ones.
    TPML_PCR_SELECTION selection;
    tpm2_tpml_pcr_selection_from_mask(hash_pcr_mask, ret.pcr_bank, &selection);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n_values;
    r = tpm2_pcr_read(chip.get(), &selection, Out(values), &n_values);
    if (r < 0)
        return log_error_errno(r, "Could not read PCR values: %m");

    // Filled only if there is a key. The policy call below passes its address under the same
    // condition, so it isn't used unset.
    TPM2B_PUBLIC public_key;
    if (ret.public_key.data) {
        r = tpm2_tpm2b_public_from_pem(ret.public_key.data.get(), ret.public_key.size, &public_key);
        if (r < 0)
            return log_error_errno(r, "Could not convert public key to TPM2B_PUBLIC: %m");
        if (public_key.publicArea.type != TPM2_ALG_RSA) // no reader can verify other signatures
            return log_error_errno(synthetic_errno(EOPNOTSUPP), "The PCR public key is not an RSA key.");
        // Many take only up to 2048 or 3072 bits.
        if (!tpm2_test_parms(chip.get(), TPM2_ALG_RSA, &public_key.publicArea.parameters))
            return log_error_errno(synthetic_errno(EOPNOTSUPP),
                                   "The TPM2 device can't use this PCR public key.");
    }
    // Has to come before the sealing, which ties the new secret to this digest. The digest is
    // stored in the blob as well and is given to the chip again when unsealing.
    r = tpm2_calculate_sealing_policy(values.get(), n_values, ret.public_key.data ? &public_key : nullptr,
                                      false, nullptr, &ret.policy);
    if (r < 0)
        return log_error_errno(r, "Could not calculate sealing policy digest: %m");

    // Yields the secret in two forms: in the clear for the key hash, and sealed for the blob. The
    // algorithm of the primary key is kept too, since unsealing needs it.
    r = tpm2_seal(chip.get(), 0, &ret.policy, nullptr, Out(ret.secret.data), &ret.secret.size,
                  Out(ret.blob.data), &ret.blob.size, &ret.primary_alg, nullptr, nullptr);
    if (r >= 0)
        return 0;
    // A type that names the chip must not silently lose it. An automatic one goes on, and
    // settle_key_type then picks a type by what was obtained.
    if (!is_automatic(with_key))
        return log_error_errno(r, "Failed to seal to TPM2: %m");
    if (cv_id128_equal(with_key, CREDENTIAL_KEY_AUTO_INITRD))
        log_warning(
            "TPM2 present and used, but we didn't manage to talk to it. Credential will be refused if "
            "SecureBoot is enabled.");
    log_notice_errno(r, "TPM2 sealing didn't work, continuing without TPM2: %m");
    return 0;
}

// The stored type: what was asked for, or for the automatic ones what there is.
static const KeyType *settle_key_type(cv_id128_t with_key, const SecretBytes &host, const SealedKey &sealed) {
    if (!is_automatic(with_key))
        return find_key_type(with_key);
    // A loaded public key doesn't count if the sealing failed. With a host secret, a public key
    // and no sealed secret, the flags are true, false, false, which gives CREDENTIAL_KEY_HOST.
    const bool has_host = host.data.get(), has_tpm2 = sealed.secret.data.get(),
               has_public_key = has_tpm2 && sealed.public_key.data;
    for (const KeyType &type : key_types)
        if (type.host == has_host && type.tpm2 == has_tpm2 && type.public_key == has_public_key)
            return &type;
    // The public key needs the chip, so there are just six combinations of the three flags, and
    // the table has a row for each.
    check_not_reached();
}

// Writes the part with the data behind it; returns where the next one begins.
template <typename Part>
static unsigned char *put_part(unsigned char *position, const Part &part, const void *data, size_t data_size,
                               const void *more = nullptr, size_t more_size = 0) {
    // The position may be unaligned for the type and is therefore filled by copying.
    memcpy(position, &part, sizeof part);
    memcpy_safe(position + sizeof part, data, data_size);
    // Follows the first data without a gap; only the end of the whole part is padded. The padding
    // isn't written here, so the buffer has to be zeroed beforehand.
    memcpy_safe(position + sizeof part + data_size, more, more_size);
    return position + part_size<Part>(data_size + more_size);
}

namespace {

// What a blob carries.
struct Contents {
    // The pointers are borrowed from the caller and must outlive the encryption. A null name means
    // that none is stored.
    const char *name;
    usec_t timestamp, not_after;
    const void *data;
    size_t size;
};

} // namespace

// Runs before any secret is fetched, so that input which can't be encrypted doesn't first cause a
// host secret to be generated.
static int check_contents(const Contents &contents) {
    const auto &[name, timestamp, not_after, data, size] = contents;
    if (name && !credential_name_valid(name))
        return log_error_errno(synthetic_errno(EINVAL), "Invalid credential name: %s", name);
    if (timestamp != USEC_INFINITY && not_after != USEC_INFINITY && not_after < timestamp)
        return log_error_errno(synthetic_errno(EINVAL),
                               "Credential is invalidated before it is valid (%lu < %lu).", not_after,
                               timestamp);
    if (size > INPUT_SIZE_MAX)
        return log_error_errno(synthetic_errno(E2BIG), "Credential is too big to be encrypted.");
    if (name)
        log_debug("Including credential name '%s' in encrypted credential.", name);
    if (timestamp != USEC_INFINITY)
        log_debug("Including timestamp '%s' in encrypted credential.", timestamp_text(timestamp).text);
    if (not_after != USEC_INFINITY)
        log_debug("Including not-after timestamp '%s' in encrypted credential.",
                  timestamp_text(not_after).text);
    return 0;
}

// Encrypts metadata and data behind the readable beginning, which the tag covers as well, and moves the end
// on.
static int encrypt_contents(const EVP_CIPHER *cipher, const unsigned char key[KEY_SIZE],
                            const unsigned char *iv, const Contents &contents, const unsigned char *blob,
                            unsigned char *&end) {
    const OwnedCipherContext context(EVP_CIPHER_CTX_new());
    if (!context)
        return log_error_errno(synthetic_errno(ENOMEM), "Failed to allocate encryption object: %s",
                               openssl_last_error().text);
    int written;
    TRY_CIPHER(EVP_EncryptInit_ex(context.get(), cipher, nullptr, key, iv),
               "Failed to initialize encryption context");
    // With no output buffer, OpenSSL takes the bytes as additional data that is authenticated but
    // not encrypted. GCM wants all of it before the first byte to encrypt, and decryption has to
    // pass exactly the same bytes.
    TRY_CIPHER(EVP_EncryptUpdate(context.get(), nullptr, &written, blob, static_cast<int>(end - blob)),
               "Failed to write AAD data");

    // The metadata is encrypted where it stands.
    const size_t name_size = contents.name ? strlen(contents.name) : 0;
    // Nothing of this stays readable, as the next call overwrites it with its encrypted form. The
    // padding is encrypted along with it: a name of 5 bytes gives (20 + 5 + 7) / 8 * 8 = 32 bytes.
    put_part(end,
             Metadata{.timestamp = contents.timestamp,
                      .not_after = contents.not_after,
                      .name_size = static_cast<uint32_t>(name_size)},
             contents.name, name_size);
    TRY_CIPHER(EVP_EncryptUpdate(context.get(), end, &written, end,
                                 static_cast<int>(part_size<Metadata>(name_size))),
               "Failed to encrypt metadata header");
    end += written;
    // Empty input may come as a null pointer, which OpenSSL would not take for plain data, so the
    // call is left out.
    if (contents.size > 0) {
        TRY_CIPHER(EVP_EncryptUpdate(context.get(), end, &written,
                                     static_cast<const unsigned char *>(contents.data),
                                     static_cast<int>(contents.size)),
                   "Failed to encrypt data");
        end += written;
    }
    // GCM has the tag ready only after this call, which itself adds no bytes. The tag then becomes
    // the last 16 bytes of the blob, where decrypt_blob looks for it.
    TRY_CIPHER(EVP_EncryptFinal_ex(context.get(), end, &written), "Failed to finalize data encryption");
    end += written;
    TRY_CIPHER(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, TAG_SIZE, end), "Failed to get tag");
    end += TAG_SIZE;
    return 0;
}

static int write_blob(const KeyType &type, const SecretBytes &host, const SealedKey &sealed,
                      uint32_t hash_pcr_mask, uint32_t pubkey_pcr_mask, const Contents &contents, void **ret,
                      size_t *ret_size) {
    unsigned char key[KEY_SIZE];
    // Set up before the key is computed, so that it is erased on each way out, including the early
    // returns hidden in TRY.
    const OnExit erase([&] { explicit_bzero(key, sizeof key); });
    TRY(sha256_hash_host_and_tpm2_key(host, sealed.secret, key));

    const EVP_CIPHER *cipher = EVP_aes_256_gcm();
    const size_t block_size = static_cast<size_t>(EVP_CIPHER_get_block_size(cipher)),
                 iv_size = static_cast<size_t>(EVP_CIPHER_get_iv_length(cipher));
    check(EVP_CIPHER_get_key_length(cipher) == KEY_SIZE);
    // The IV is written into an array of fixed size below, so its length has to be known to fit.
    check(block_size > 0 && block_size <= CREDENTIAL_FIELD_SIZE_MAX && iv_size <= EVP_MAX_IV_LENGTH);
    unsigned char iv[EVP_MAX_IV_LENGTH];
    // Has to be new for each blob. Types without the chip get the same key every time on a
    // machine, and GCM loses its protection when a key and an IV are used together twice.
    const int random = crypto_random_bytes(iv, iv_size);
    if (random < 0)
        return log_error_errno(random, "Failed to acquired randomized IV: %m");

    // An upper limit, not the final size: it counts the longest name, (20 + 255 + 7) / 8 * 8 = 280
    // bytes, and a policy digest even for types without the chip. The real size comes from where
    // the end has moved to. The zeros serve as the padding of the parts.
    OwnedBlock<unsigned char> blob(allocate_zeroed<unsigned char>(
        part_size<BlobHeader>(iv_size) + part_size<Tpm2Part>(sealed.blob.size + sealed.policy.size) +
        part_size<PublicKeyPart>(sealed.public_key.size) + part_size<Metadata>(NAME_SIZE_MAX) +
        contents.size + 2 * block_size + TAG_SIZE));
    if (!blob)
        return log_oom();
    // The sizes are stored although they are fixed here, because decryption compares them with its
    // own cipher before it relies on them.
    unsigned char *end = put_part(blob.get(),
                                  BlobHeader{.key_type = type.id,
                                             .key_size = KEY_SIZE,
                                             .block_size = static_cast<uint32_t>(block_size),
                                             .iv_size = static_cast<uint32_t>(iv_size),
                                             .tag_size = TAG_SIZE},
                                  iv, iv_size);
    // The order of the parts is fixed: header, chip, public key. No part has a mark of its own, so
    // a reader knows what comes next only from the type.
    if (type.tpm2)
        end = put_part(end,
                       Tpm2Part{.pcr_mask = hash_pcr_mask,
                                .pcr_bank = sealed.pcr_bank,
                                .primary_alg = sealed.primary_alg,
                                .blob_size = static_cast<uint32_t>(sealed.blob.size),
                                .policy_hash_size = sealed.policy.size},
                       sealed.blob.data.get(), sealed.blob.size, sealed.policy.buffer, sealed.policy.size);
    if (type.public_key)
        end = put_part(
            end,
            PublicKeyPart{.pcr_mask = pubkey_pcr_mask, .size = static_cast<uint32_t>(sealed.public_key.size)},
            sealed.public_key.data.get(), sealed.public_key.size);
    TRY(encrypt_contents(cipher, key, iv, contents, blob.get(), end));

    *ret_size = static_cast<size_t>(end - blob.get());
    *ret = blob.release();
    // The buffer now belongs to the caller. On the earlier returns it was still owned here, and
    // the outputs stay untouched.
    return 0;
}

int encrypt_credential_and_warn(cv_id128_t with_key, const char *name, usec_t timestamp, usec_t not_after,
                                const char *tpm2_device, uint32_t tpm2_hash_pcr_mask,
                                const char *tpm2_pubkey_path, uint32_t tpm2_pubkey_pcr_mask,
                                const void *input, size_t input_size, void **ret, size_t *ret_size) {
    check(input || input_size == 0);
    check(ret && ret_size);
    // Later steps use the result of find_key_type without checking it, so unknown ids have to end
    // here.
    if (!is_automatic(with_key) && !find_key_type(with_key))
        return log_error_errno(synthetic_errno(EINVAL), "Invalid key type: %s", id128_text(with_key).text);
    const Contents contents = {name, timestamp, not_after, input, input_size};
    TRY(check_contents(contents));

    SecretBytes host;
    TRY(host_secret_for_sealing(with_key, host));
    // Stays empty if the chip isn't wanted, which the hash and settle_key_type take as no secret.
    SealedKey sealed;
    if (chip_wanted(with_key)) {
        TRY(require_chip_libraries());
        // Checked only here, as the masks mean nothing to types without the chip.
        if (!TPM2_PCR_MASK_VALID(tpm2_hash_pcr_mask) || !TPM2_PCR_MASK_VALID(tpm2_pubkey_pcr_mask))
            return log_error_errno(synthetic_errno(EINVAL), "TPM2 PCR mask out of range.");
        // The public key goes first because the sealing policy includes it.
        TRY(load_public_key(with_key, tpm2_pubkey_path, tpm2_pubkey_pcr_mask, sealed.public_key));
        TRY(seal_key(with_key, tpm2_device, tpm2_hash_pcr_mask, tpm2_pubkey_pcr_mask, sealed));
    }
    // Decided only now, since an automatic request depends on which secrets were really obtained.
    const KeyType *type = settle_key_type(with_key, host, sealed);
    if (is_null_key(*type)) {
        // For CREDENTIAL_KEY_AUTO, ending with no secret at all is an error.
        // CREDENTIAL_KEY_AUTO_INITRD and an explicit null key get the blob together with a
        // warning.
        if (cv_id128_equal(with_key, CREDENTIAL_KEY_AUTO))
            return log_error_errno(synthetic_errno(ENOTRECOVERABLE),
                                   "TPM2 not available and host key located on temporary file system, no "
                                   "encryption key available.");
        log_warning("Using a null key for encryption and signing. Confidentiality or authenticity will not "
                    "be provided.");
    }
    TRY(write_blob(*type, host, sealed, tpm2_hash_pcr_mask, tpm2_pubkey_pcr_mask, contents, ret, ret_size));
    if (input_size > 0) {
        // Length in Base64 without padding, rounded up: 100 bytes give (400 + 2) / 3 = 134
        // characters. For an input of 50 bytes the log then says +168%. The test for an empty
        // input keeps the division from failing.
        const size_t as_text = (4 * *ret_size + 2) / 3;
        log_debug("Input of %zu bytes grew to output of %zu bytes (+%2zu%%).", input_size, as_text,
                  as_text * 100 / input_size - 100);
    }
    return 0;
}

namespace {

// The readable beginning of a blob. The pointers lie in it.
struct Prefix {
    // Parts that the type doesn't have keep the zeros and null pointers that the caller set. In
    // the end, size is both the length of the authenticated beginning and the place where the
    // encrypted bytes start.
    BlobHeader header;
    Tpm2Part tpm2;
    PublicKeyPart public_key;
    const unsigned char *iv, *sealed_key, *policy, *key;
    size_t size;
};

} // namespace

static int refuse(const char *reason) { return log_error_errno(synthetic_errno(EBADMSG), "%s", reason); }

// Nothing here has been authenticated yet, as the tag can be checked only with the key that these
// fields help to obtain. So each size is limited before it is added, and each part is known to lie
// within the blob before it is read.
static int read_prefix(const KeyType &type, const unsigned char *blob, size_t blob_size, Prefix &ret) {
    // What follows a position at least.
    constexpr size_t rest = part_size<Metadata>(0) + TAG_SIZE;
    // The least that must follow the header and the chip's part. The metadata and tag need 24 + 16
    // = 40 bytes, a public key part 16 more and a chip's part another 24, so a blob with both
    // needs 80 bytes behind its header.
    const size_t with_key = rest + (type.public_key ? part_size<PublicKeyPart>(0) : 0),
                 with_chip = with_key + (type.tpm2 ? part_size<Tpm2Part>(0) : 0);

    if (blob_size < sizeof ret.header)
        return refuse("Encrypted file too short.");
    // Copied, since the input may have any alignment.
    memcpy(&ret.header, blob, sizeof ret.header);
    if (ret.header.key_size != KEY_SIZE)
        return refuse("Unexpected key size in header.");
    if (ret.header.block_size == 0 || ret.header.block_size > CREDENTIAL_FIELD_SIZE_MAX)
        return refuse("Unexpected block size in header.");
    if (ret.header.iv_size > CREDENTIAL_FIELD_SIZE_MAX)
        return refuse("IV size too large.");
    if (ret.header.tag_size != TAG_SIZE)
        return refuse("Unexpected tag size in header.");
    ret.iv = blob + sizeof ret.header;
    ret.size = part_size<BlobHeader>(ret.header.iv_size);
    // With an IV of 12 bytes and a type with chip and public key, this asks for 48 + 80 = 128
    // bytes. It covers the fixed fields of the next part, so the copy below stays inside.
    if (blob_size < ret.size + with_chip)
        return refuse("Encrypted file too short.");

    if (type.tpm2) {
        memcpy(&ret.tpm2, blob + ret.size, sizeof ret.tpm2);
        if (!TPM2_PCR_MASK_VALID(static_cast<uint32_t>(ret.tpm2.pcr_mask)))
            return refuse("TPM2 PCR mask out of range.");
        if (!tpm2_hash_alg_to_string(ret.tpm2.pcr_bank))
            return refuse("TPM2 PCR bank invalid or not supported");
        if (!tpm2_asym_alg_to_string(ret.tpm2.primary_alg))
            return refuse("TPM2 primary key algorithm invalid or not supported.");
        if (ret.tpm2.blob_size == 0 || ret.tpm2.blob_size > CREDENTIAL_FIELD_SIZE_MAX)
            return refuse("Unexpected TPM2 blob size.");
        if (ret.tpm2.policy_hash_size > CREDENTIAL_FIELD_SIZE_MAX)
            return refuse("Unexpected TPM2 policy hash size.");
        ret.sealed_key = blob + ret.size + sizeof ret.tpm2;
        // Both pieces lie next to each other and share one padding, so their sizes are added
        // before rounding: 100 and 32 bytes take (20 + 132 + 7) / 8 * 8 = 152.
        ret.policy = ret.sealed_key + ret.tpm2.blob_size;
        ret.size += part_size<Tpm2Part>(size_t(ret.tpm2.blob_size) + ret.tpm2.policy_hash_size);
        // Confirms that the chip's data just passed lies in the blob, and that a public key part's
        // fixed fields or the encrypted rest can follow.
        if (blob_size < ret.size + with_key)
            return refuse("Encrypted file too short.");
    }
    if (type.public_key) {
        memcpy(&ret.public_key, blob + ret.size, sizeof ret.public_key);
        const uint32_t mask = static_cast<uint32_t>(ret.public_key.pcr_mask);
        // The counterpart to load_public_key, which doesn't let a key with an empty mask into a
        // blob.
        if (mask == 0 || !TPM2_PCR_MASK_VALID(mask))
            return refuse("TPM2 PCR mask out of range.");
        if (ret.public_key.size > PUBLIC_KEY_SIZE_MAX)
            return refuse("Unexpected public key size.");
        ret.key = blob + ret.size + sizeof ret.public_key;
        ret.size += part_size<PublicKeyPart>(ret.public_key.size);
        // As in the checks before for the other types, at least 40 bytes are left now. The
        // subtraction in decrypt_blob relies on this and can't go below 24.
        if (blob_size < ret.size + rest)
            return refuse("Encrypted file too short.");
    }
    return 0;
}

// A null key says nothing about who made the blob, so the state of the machine decides. It is
// refused only if the firmware reports a TPM2 chip and SecureBoot is on; without a chip,
// SecureBoot makes no difference.
static int check_null_key_allowed() {
    if (!efi_has_tpm2())
        log_debug(
            "Credential uses fixed key for use when TPM2 is absent, and TPM2 indeed is absent. Accepting.");
    else if (is_efi_secure_boot())
        return refuse(
            "Credential uses fixed key for fallback use when TPM2 is absent — but TPM2 is present, and "
            "SecureBoot is enabled, refusing.");
    else
        log_warning(
            "Credential uses fixed key for use when TPM2 is absent, but TPM2 is present! Accepting anyway, "
            "since SecureBoot is disabled.");
    return 0;
}

static int unseal_key(const char *device, const KeyType &type, const Prefix &prefix, JsonVariant *signature,
                      SecretBytes &ret) {
    OwnedTpm2 chip;
    TRY(tpm2_context_new(device, Out(chip)));
    // Masks, bank, algorithm and policy come from the blob and not from the caller, for the chip
    // must be asked under the conditions of the sealing. Types without a public key pass null and
    // 0 in its place.
    const int r =
        tpm2_unseal(chip.get(), static_cast<uint32_t>(prefix.tpm2.pcr_mask), prefix.tpm2.pcr_bank,
                    type.public_key ? prefix.key : nullptr, type.public_key ? prefix.public_key.size : 0,
                    type.public_key ? static_cast<uint32_t>(prefix.public_key.pcr_mask) : 0, signature,
                    nullptr, nullptr, prefix.tpm2.primary_alg, prefix.sealed_key, prefix.tpm2.blob_size,
                    prefix.policy, prefix.tpm2.policy_hash_size, nullptr, 0, Out(ret.data), &ret.size);
    return r < 0 ? log_error_errno(r, "Failed to unseal secret using TPM2: %m") : 0;
}

static int decrypt_blob(const Prefix &prefix, const unsigned char key[KEY_SIZE], const unsigned char *blob,
                        size_t blob_size, SecretBytes &ret) {
    const EVP_CIPHER *cipher = EVP_aes_256_gcm();
    // The key buffer has the size of this cipher's key, so a header that claims another can't be
    // followed.
    if (static_cast<uint32_t>(EVP_CIPHER_get_key_length(cipher)) != prefix.header.key_size)
        return refuse("Unexpected key size in header.");
    if (static_cast<uint32_t>(EVP_CIPHER_get_block_size(cipher)) != prefix.header.block_size)
        return refuse("Unexpected block size in header.");

    const OwnedCipherContext context(EVP_CIPHER_CTX_new());
    if (!context)
        return log_error_errno(synthetic_errno(ENOMEM), "Failed to allocate decryption object: %s",
                               openssl_last_error().text);
    int written;
    // The setup takes three steps because their order matters: the cipher has to be known before
    // the IV length can be set, and the length before the IV itself is given.
    TRY_CIPHER(EVP_DecryptInit_ex(context.get(), cipher, nullptr, nullptr, nullptr),
               "Failed to initialize decryption context");
    TRY_CIPHER(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_IVLEN,
                                   static_cast<int>(prefix.header.iv_size), nullptr),
               "Failed to set IV size on decryption context");
    TRY_CIPHER(EVP_DecryptInit_ex(context.get(), nullptr, nullptr, key, prefix.iv),
               "Failed to set IV and key");
    // The prefix with its padding, byte for byte as encryption passed it. A single changed bit in
    // it makes the final check fail, even if the encrypted bytes are intact.
    TRY_CIPHER(EVP_DecryptUpdate(context.get(), nullptr, &written, blob, static_cast<int>(prefix.size)),
               "Failed to write AAD data");

    // What lies between the prefix and the tag. GCM doesn't change the length, so a buffer of this
    // size holds the whole plaintext.
    const size_t encrypted_size = blob_size - prefix.size - TAG_SIZE;
    ret.data.reset(TRY_NEW(allocate<unsigned char>(encrypted_size)));
    unsigned char *plaintext = static_cast<unsigned char *>(ret.data.get());
    TRY_CIPHER(EVP_DecryptUpdate(context.get(), plaintext, &written, blob + prefix.size,
                                 static_cast<int>(encrypted_size)),
               "Failed to decrypt data");
    ret.size = static_cast<size_t>(written);
    unsigned char tag[TAG_SIZE];
    memcpy(tag, blob + blob_size - TAG_SIZE, TAG_SIZE);
    TRY_CIPHER(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, TAG_SIZE, tag), "Failed to set tag");
    // Only this call compares the tag. The bytes decrypted before it are unproven, so on failure
    // the caller must not use what ret holds.
    if (EVP_DecryptFinal_ex(context.get(), plaintext + ret.size, &written) != 1)
        return log_error_errno(synthetic_errno(EBADMSG), "Decryption failed (incorrect key?): %s",
                               openssl_last_error().text);
    ret.size += static_cast<size_t>(written);
    return 0;
}

// The checks of name and time can be switched off.
static bool check_is_enforced(const char *variable) {
    // Only a variable that parses as false switches a check off. One that is unset or can't be
    // parsed gives a negative result, which isn't 0 and so leaves the check on.
    const int r = getenv_bool_secure(variable);
    if (r < 0 && r != -ENXIO)
        log_debug_errno(r, "Failed to parse $%s: %m", variable);
    return r != 0;
}

static int check_name(const void *bytes, size_t size, const char *expected) {
    OwnedString name;
    // The name is stored with a length and no terminator, so it needs a copy before it can be
    // compared as a string.
    const int r = make_cstring(bytes, size, MAKE_CSTRING_REFUSE_TRAILING_NUL, Out(name));
    if (r < 0)
        return log_error_errno(r, "Unable to convert embedded credential name to C string: %m");
    if (!credential_name_valid(name.get()))
        return refuse("Embedded credential name is not valid, refusing.");
    // Comes after the check for validity, so a malformed name is refused even if the caller
    // expects none or the comparison is switched off.
    if (!expected || streq(name.get(), expected))
        return 0;
    if (check_is_enforced("CORVANE_CREDENTIAL_VALIDATE_NAME"))
        return log_error_errno(synthetic_errno(EREMOTE),
                               "Embedded credential name '%s' does not match filename '%s', refusing.",
                               name.get(), expected);
    log_debug(
        "Embedded credential name '%s' does not match expected name '%s', but configured to use credential "
        "anyway.",
        name.get(), expected);
    return 0;
}

static int check_time(const Metadata &metadata, usec_t time) {
    // The caller wants no check of the time.
    if (time == USEC_INFINITY)
        return 0;
    // A start in the future is only logged, as clocks may differ between the machine that
    // encrypted and this one.
    if (metadata.timestamp != USEC_INFINITY && metadata.timestamp > time)
        log_debug("Credential timestamp is from the future, assuming clock skew.");
    // The last moment still counts: with a not_after of 100, the credential is accepted at 100 and
    // refused at 101.
    if (metadata.not_after == USEC_INFINITY || metadata.not_after >= time)
        return 0;
    if (check_is_enforced("CORVANE_CREDENTIAL_VALIDATE_NOT_AFTER"))
        return log_error_errno(synthetic_errno(ESTALE), "Credential's time passed, refusing to use.");
    log_debug("Credential not-after timestamp has passed, but configured to use credential anyway.");
    return 0;
}

// Hands the data out if what is sealed in with it allows that.
static int take_payload(const SecretBytes &plaintext, const char *validate_name, usec_t validate_timestamp,
                        void **ret, size_t *ret_size) {
    const char *content = static_cast<const char *>(plaintext.data.get());
    Metadata metadata;
    // Asks for 24 bytes although the struct has 20, because the padding is part of what was
    // encrypted.
    if (plaintext.size < part_size<Metadata>(0))
        return refuse("Metadata header incomplete.");
    memcpy(&metadata, content, sizeof metadata);
    if (metadata.timestamp != USEC_INFINITY && metadata.not_after != USEC_INFINITY &&
        metadata.timestamp >= metadata.not_after)
        return refuse("Timestamps of credential are not in order, refusing.");
    // Limited before it goes into the size of the part. A name of 10 bytes gives (20 + 10 + 7) / 8
    // * 8 = 32, so the content begins at offset 32.
    if (metadata.name_size > NAME_SIZE_MAX)
        return refuse("Embedded credential name too long, refusing.");
    const size_t metadata_size = part_size<Metadata>(metadata.name_size);
    if (plaintext.size < metadata_size)
        return refuse("Metadata header incomplete.");
    // A credential without an embedded name isn't compared with the expected one.
    if (metadata.name_size > 0)
        TRY(check_name(content + sizeof metadata, metadata.name_size, validate_name));
    TRY(check_time(metadata, validate_timestamp));

    // The caller gets a copy of its own, with a zero byte behind it that the size doesn't count,
    // so text can be used as a string.
    void *payload = memdup_suffix0(content + metadata_size, plaintext.size - metadata_size);
    if (!payload)
        return log_oom();
    *ret = payload;
    *ret_size = plaintext.size - metadata_size;
    return 0;
}

int decrypt_credential_and_warn(const char *validate_name, usec_t validate_timestamp, const char *tpm2_device,
                                const char *tpm2_signature_path, const void *input, size_t input_size,
                                void **ret, size_t *ret_size) {
    check(input || input_size == 0);
    check(ret && ret_size);
    const unsigned char *blob = static_cast<const unsigned char *>(input);
    cv_id128_t id;
    // The id has to be complete before anything can be said about the format.
    if (input_size < sizeof id)
        return refuse("Encrypted file too short.");
    memcpy(&id, blob, sizeof id);
    const KeyType *type = find_key_type(id);
    if (!type)
        return log_error_errno(synthetic_errno(EOPNOTSUPP),
                               "Unknown encryption format, or corrupted data: %m");
    // The lengths are passed to OpenSSL as int further on, so a larger input would be cut by the
    // casts.
    if (input_size > INT_MAX)
        return log_error_errno(synthetic_errno(E2BIG), "Credential is too big to be decrypted.");

    // Comes before the rest is parsed, as it depends on the machine alone and not on the blob.
    if (is_null_key(*type))
        TRY(check_null_key_allowed());
    Prefix prefix = {};
    TRY(read_prefix(*type, blob, input_size, prefix)); // what is damaged is so on every machine
    if (type->tpm2)
        TRY(require_chip_libraries());
    OwnedJson signature;
    // Loaded before the chip is opened, so a missing signature is reported as such and not as a
    // failed unsealing.
    if (type->public_key) {
        const int r = tpm2_load_pcr_signature(tpm2_signature_path, Out(signature));
        if (r < 0)
            return log_error_errno(r, "Failed to load pcr signature: %m");
    }

    // A secret that the type doesn't use stays empty and is skipped by the hash, just as it was
    // when encrypting.
    SecretBytes chip_secret, host_secret, plaintext;
    if (type->tpm2)
        TRY(unseal_key(tpm2_device, *type, prefix, signature.get(), chip_secret));
    if (type->host) {
        // Without HOST_SECRET_GENERATE, unlike when encrypting: a new secret could never open an
        // existing blob, so a missing one has to be an error.
        const int r = get_credential_host_secret(HostSecretFlags{}, Out(host_secret.data), &host_secret.size);
        if (r < 0)
            return log_error_errno(r, "Failed to determine local credential key: %m");
    }
    if (is_null_key(*type))
        log_warning(
            "Warning: using a null key for decryption and authentication. Confidentiality or authenticity "
            "are not provided.");
    // The same hash as in write_blob. If a secret differs from the one used there, this goes
    // unnoticed until the tag is compared.
    unsigned char key[KEY_SIZE];
    const OnExit erase([&] { explicit_bzero(key, sizeof key); });
    TRY(sha256_hash_host_and_tpm2_key(host_secret, chip_secret, key));
    TRY(decrypt_blob(prefix, key, blob, input_size, plaintext));

    return take_payload(plaintext, validate_name, validate_timestamp, ret, ret_size);
}

// Gives 1 when the credential was found, 0 with empty outputs when there is none, and an error
// otherwise. The size may be left out.
int read_credential_with_decryption(const char *name, void **ret, size_t *ret_size) {
    check(ret);
    if (!credential_name_valid(name))
        return log_error_errno(synthetic_errno(EINVAL), "Invalid credential name: %s", or_none(name));
    // A plain credential wins over an encrypted one of the same name, which is then not even
    // looked at.
    int r = read_credential(name, ret, ret_size);
    if (r >= 0)
        return 1;
    // These two mean that no plain credential is there, which leads on to the encrypted ones. Any
    // other failure ends the search, so a broken plain file isn't hidden by an encrypted one.
    if (r != -ENXIO && r != -ENOENT)
        return log_error_errno(r, "Failed read unencrypted credential '%s': %m", name);

    // Sets the outputs too, so that a caller who gets 0 doesn't see old values.
    const auto nothing = [&] {
        *ret = nullptr;
        if (ret_size)
            *ret_size = 0;
        return 0;
    };
    const char *directory;
    r = get_encrypted_credentials_dir(&directory);
    // Not having a directory for encrypted credentials is the same as not having this credential.
    if (r == -ENXIO)
        return nothing();
    if (r < 0)
        return log_error_errno(r, "Failed to determine encrypted credentials directory: %m");
    const OwnedString path = path_join(directory, name);
    if (!path)
        return log_oom();
    OwnedSecret blob;
    size_t blob_size;
    r = read_full_file_full(AT_FDCWD, path.get(), UINT64_MAX, SIZE_MAX, READ_FULL_FILE_WIPE, nullptr,
                            Out(blob), &blob_size);
    if (r == -ENOENT)
        return nothing();
    if (r < 0)
        return log_error_errno(r, "Failed to read encrypted credential data: %m");

    SecretBytes content;
    // The name asked for must match the embedded one, and the present time must not lie past its
    // end, unless those checks are switched off. The content stays owned here until the outputs
    // are set.
    TRY(decrypt_credential_and_warn(name, now(CLOCK_REALTIME), nullptr, nullptr, blob.get(), blob_size,
                                    Out(content.data), &content.size));
    // As for the others: who asks for no size takes it for a text.
    if (!ret_size && memchr(content.data.get(), 0, content.size))
        return log_error_errno(synthetic_errno(EBADMSG), "Failed to read encrypted credential data: %m");
    *ret = content.data.release();
    if (ret_size)
        *ret_size = content.size;
    return 1;
}
