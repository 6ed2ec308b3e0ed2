/*
 * Wraps OpenSSL's public key operations: bytes and EVP_PKEY objects go in, allocated results and 0
 * or a negative errno come out. Keys are built from numbers by pushing these into a parameter
 * builder, from which a context of the right type makes the key; they are taken apart number by
 * number. Where the size of an output isn't known beforehand, the operation runs twice, first
 * without a buffer. Intermediate objects free themselves on the way out, and outputs are written
 * once nothing can fail any more.
 */
#include "shared/crypto/public-keys.h"

#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "fundamental/sha256-digest.h"
#include "shared/crypto/openssl-objects.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <string.h>

using OwnedNumber = Owned<BIGNUM, BN_clear_free>;
using OwnedGroup = Owned<EC_GROUP, EC_GROUP_free>;
using OwnedPoint = Owned<EC_POINT, EC_POINT_free>;

// OpenSSL's own allocations go back to OpenSSL.
static void free_openssl_block(unsigned char *block) { OPENSSL_free(block); }
using OwnedOpensslBlock = Owned<unsigned char, free_openssl_block>;

static const unsigned char *as_bytes(const void *data) { return static_cast<const unsigned char *>(data); }

// OpenSSL wants the key without const because the context takes a reference to it, hence the cast.
// The caller keeps its own reference.
static int context_for_key(const EVP_PKEY *key, OwnedKeyContext &ret) {
    ret.reset(TRY_OPENSSL(EVP_PKEY_CTX_new(const_cast<EVP_PKEY *>(key), nullptr),
                          "Failed to create new EVP_PKEY_CTX"));
    return 0;
}

static int context_for_type(int type, OwnedKeyContext &ret) {
    ret.reset(TRY_OPENSSL(EVP_PKEY_CTX_new_id(type, nullptr), "Failed to create new EVP_PKEY_CTX"));
    return 0;
}

// The bytes are an unsigned big-endian number, so 01 00 01 becomes 65537 and leading zeros change
// nothing. The name serves the error message alone.
static int read_number(const void *bytes, size_t size, const char *name, OwnedNumber &ret) {
    ret.reset(TRY_OPENSSL(BN_bin2bn(as_bytes(bytes), static_cast<int>(size), nullptr),
                          "Failed to create BIGNUM %s", name));
    return 0;
}

// The size is the least that holds the number: 65537 gives the three bytes 01 00 01. A 32-byte
// coordinate whose top byte is zero comes out with 31 bytes, so a caller that needs a fixed width
// has to pad it in front.
static int number_of_key(const EVP_PKEY *key, const char *parameter, const char *name, PlainBytes &ret) {
    // OpenSSL allocates the number when this pointer is NULL. Otherwise it would write into the
    // object that it points to.
    BIGNUM *found = nullptr;
    TRY_OPENSSL(EVP_PKEY_get_bn_param(key, parameter, &found), "Failed to get %s", name);
    const OwnedNumber number(found);
    ret.size = static_cast<size_t>(BN_num_bytes(found));
    ret.data.reset(TRY_NEW(allocate<unsigned char>(ret.size)));
    // BN_bn2bin isn't told how large the buffer is. It writes as many bytes as BN_num_bytes
    // reported, which is why the size comes from there.
    check(BN_bn2bin(found, static_cast<unsigned char *>(ret.data.get())) == static_cast<int>(ret.size));
    return 0;
}

// Bytes that the caller doesn't ask for stay with their owner and are freed there. The size can be
// had without the data.
static void hand_over(PlainBytes &bytes, void **ret, size_t *ret_size) {
    if (ret)
        *ret = bytes.data.release();
    if (ret_size)
        *ret_size = bytes.size;
}

int openssl_pkey_from_pem(const void *pem, size_t size, EVP_PKEY **ret) {
    check(pem && ret);
    // The stream reads straight from the caller's memory. Mode "r" doesn't write to it, so casting
    // const away changes nothing.
    const OwnedStream stream(fmemopen(const_cast<void *>(pem), size, "r"));
    if (!stream)
        return -ENOMEM;
    // No public key is encrypted. For a text that says so, OpenSSL would ask at the terminal.
    const auto refuse = [](char *, int, int, void *) { return -1; };
    *ret = TRY_OPENSSL(PEM_read_PUBKEY(stream.get(), nullptr, refuse, nullptr), "Failed to parse PEM");
    return 0;
}

// The padding takes at least 11 bytes of the modulus: a 2048-bit key gives 256 bytes of output and
// holds at most 245 bytes of input. Longer input fails in the second EVP_PKEY_encrypt, since the
// first only reports a size.
int rsa_encrypt_bytes(EVP_PKEY *pkey, const void *decrypted_key, size_t decrypted_key_size,
                      void **ret_encrypt_key, size_t *ret_encrypt_key_size) {
    const OwnedKeyContext context(
        TRY_OPENSSL(EVP_PKEY_CTX_new(pkey, nullptr), "Failed to allocate public key context"));
    TRY_OPENSSL(EVP_PKEY_encrypt_init(context.get()), "Failed to initialize public key context");
    TRY_OPENSSL(EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING),
                "Failed to configure PKCS#1 padding");
    PlainBytes result;
    TRY_OPENSSL(
        EVP_PKEY_encrypt(context.get(), nullptr, &result.size, as_bytes(decrypted_key), decrypted_key_size),
        "Failed to determine encrypted key size");
    OwnedBlock<unsigned char> encrypted(TRY_NEW(allocate<unsigned char>(result.size)));
    // The size goes in as the room in the buffer and comes back as the number of bytes written,
    // which is what the caller gets.
    TRY_OPENSSL(EVP_PKEY_encrypt(context.get(), encrypted.get(), &result.size, as_bytes(decrypted_key),
                                 decrypted_key_size),
                "Failed to determine encrypted key size");
    *ret_encrypt_key = encrypted.release();
    *ret_encrypt_key_size = result.size;
    return 0;
}

// OAEP takes two digests and two bytes of the modulus: with SHA-256, a 2048-bit key holds at most
// 256 - 64 - 2 = 190 bytes of input. Whoever decrypts must use the same digest and the same label,
// NUL included.
int rsa_oaep_encrypt_bytes(const EVP_PKEY *pkey, const char *digest_alg, const char *label,
                           const void *decrypted_key, size_t decrypted_key_size, void **ret_encrypt_key,
                           size_t *ret_encrypt_key_size) {
    check(pkey && digest_alg && label && decrypted_key && ret_encrypt_key && ret_encrypt_key_size);
    check(decrypted_key_size > 0);
    OwnedDigest digest;
    TRY(openssl_fetch_digest(digest_alg, digest));
    OwnedKeyContext context;
    TRY(context_for_key(pkey, context));
    TRY_OPENSSL(EVP_PKEY_encrypt_init(context.get()), "Failed to initialize EVP_PKEY_CTX");
    TRY_OPENSSL(EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING),
                "Failed to configure RSA-OAEP padding");
    // No digest is set for the mask generation (MGF1), so OpenSSL uses this one there too.
    TRY_OPENSSL(EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), digest.get()), "Failed to configure RSA-OAEP MD");

    // The context takes the copy over.
    const size_t label_size = strlen(label) + 1;
    // The label "ab" counts as 3 bytes and an empty one as 1. The copy has to come from OpenSSL's
    // allocator, because OpenSSL frees it. It is released only after the call below has succeeded;
    // until then it still belongs to this function, which frees it on failure.
    OwnedOpensslBlock copy(TRY_NEW(static_cast<unsigned char *>(OPENSSL_memdup(label, label_size))));
    TRY_OPENSSL(EVP_PKEY_CTX_set0_rsa_oaep_label(context.get(), copy.get(), static_cast<int>(label_size)),
                "Failed to configure RSA-OAEP label");
    (void) copy.release();

    size_t size = 0;
    TRY_OPENSSL(EVP_PKEY_encrypt(context.get(), nullptr, &size, as_bytes(decrypted_key), decrypted_key_size),
                "Failed to determine RSA-OAEP encrypted key size");
    OwnedBlock<unsigned char> encrypted(TRY_NEW(allocate<unsigned char>(size)));
    TRY_OPENSSL(
        EVP_PKEY_encrypt(context.get(), encrypted.get(), &size, as_bytes(decrypted_key), decrypted_key_size),
        "Failed to RSA-OAEP encrypt");
    *ret_encrypt_key = encrypted.release();
    *ret_encrypt_key_size = size;
    return 0;
}

int rsa_pkey_to_suitable_key_size(EVP_PKEY *pkey, size_t *ret_suitable_key_size) {
    check(pkey && ret_suitable_key_size);
    if (EVP_PKEY_get_base_id(pkey) != EVP_PKEY_RSA)
        return log_debug_errno(synthetic_errno(EBADMSG), "X.509 certificate does not refer to RSA key.");
    const int bits = EVP_PKEY_get_bits(pkey);
    log_debug("Bits in RSA key: %i", bits);
    // Half the modulus in bytes: 2048 bits give 128, 4096 bits give 256. This leaves room for the
    // padding; for 2048 bits it is well below the 190 bytes that OAEP with SHA-256 can hold. Fewer
    // than 16 bits round down to 0 and are refused.
    const int size = bits / 8 / 2;
    if (size <= 0)
        return log_debug_errno(synthetic_errno(EIO), "Uh, RSA key size too short?");
    *ret_suitable_key_size = static_cast<size_t>(size);
    return 0;
}

// Makes the public key that the parameters describe.
static int key_from_parameters(EVP_PKEY_CTX *context, OSSL_PARAM_BLD *builder, const char *kind,
                               EVP_PKEY **ret) {
    // Until this call, the builder merely points to the numbers, strings and buffers that were
    // pushed into it. Callers must therefore keep them alive until this function has run.
    const OwnedParameters parameters(
        TRY_OPENSSL(OSSL_PARAM_BLD_to_param(builder), "Failed to build %s OSSL_PARAM", kind));
    // NULL makes OpenSSL allocate a new key. The caller's pointer is set only after that has
    // worked.
    EVP_PKEY *key = nullptr;
    TRY_OPENSSL(EVP_PKEY_fromdata(context, &key, EVP_PKEY_PUBLIC_KEY, parameters.get()),
                "Failed to create %s EVP_PKEY", kind);
    *ret = key;
    return 0;
}

int rsa_pkey_from_n_e(const void *n, size_t n_size, const void *e, size_t e_size, EVP_PKEY **ret) {
    check(n && e && ret);
    OwnedKeyContext context;
    TRY(context_for_type(EVP_PKEY_RSA, context));
    OwnedNumber modulus, exponent;
    TRY(read_number(n, n_size, "for RSA n", modulus));
    TRY(read_number(e, e_size, "for RSA e", exponent));
    // Has to come before the EVP_PKEY_fromdata in key_from_parameters, which refuses a context
    // that wasn't prepared for it.
    TRY_OPENSSL(EVP_PKEY_fromdata_init(context.get()), "Failed to initialize EVP_PKEY_CTX");
    const OwnedParameterBuilder builder(
        TRY_OPENSSL(OSSL_PARAM_BLD_new(), "Failed to create new OSSL_PARAM_BLD"));
    TRY_OPENSSL(OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_N, modulus.get()),
                "Failed to set RSA OSSL_PKEY_PARAM_RSA_N");
    TRY_OPENSSL(OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_E, exponent.get()),
                "Failed to set RSA OSSL_PKEY_PARAM_RSA_E");
    return key_from_parameters(context.get(), builder.get(), "RSA", ret);
}

int rsa_pkey_to_n_e(const EVP_PKEY *pkey, void **ret_n, size_t *ret_n_size, void **ret_e,
                    size_t *ret_e_size) {
    check(pkey && ret_n && ret_n_size && ret_e && ret_e_size);
    PlainBytes n, e;
    // Both numbers are read before either is handed over. If e can't be read, n is freed here and
    // the outputs keep their old values.
    TRY(number_of_key(pkey, OSSL_PKEY_PARAM_RSA_N, "RSA n", n));
    TRY(number_of_key(pkey, OSSL_PKEY_PARAM_RSA_E, "RSA e", e));
    hand_over(n, ret_n, ret_n_size);
    hand_over(e, ret_e, ret_e_size);
    return 0;
}

int rsa_pkey_new(size_t bits, EVP_PKEY **ret) {
    check(ret);
    OwnedKeyContext context;
    TRY(context_for_type(EVP_PKEY_RSA, context));
    TRY_OPENSSL(EVP_PKEY_keygen_init(context.get()), "Failed to initialize EVP_PKEY_CTX");
    // The size must be set between the initialization and the generation. Without it, OpenSSL
    // would fall back to its default size.
    TRY_OPENSSL(EVP_PKEY_CTX_set_rsa_keygen_bits(context.get(), static_cast<int>(bits)),
                "Failed to set RSA bits to %zu", bits);
    EVP_PKEY *key = nullptr;
    TRY_OPENSSL(EVP_PKEY_keygen(context.get(), &key), "Failed to generate RSA key");
    *ret = key;
    return 0;
}

// The coordinates first become a point on the curve; the point's encoding and the curve's name
// then become the parameters of the key. X and Y may lack leading zeros, so what
// ecc_pkey_to_curve_x_y returns can be passed in as it is.
int ecc_pkey_from_curve_x_y(int curve, const void *x, size_t x_size, const void *y, size_t y_size,
                            EVP_PKEY **ret) {
    check(x && y && ret);
    OwnedKeyContext context;
    TRY(context_for_type(EVP_PKEY_EC, context));
    OwnedNumber number_x, number_y;
    TRY(read_number(x, x_size, "x", number_x));
    TRY(read_number(y, y_size, "y", number_y));
    const OwnedGroup group(
        TRY_OPENSSL(EC_GROUP_new_by_curve_name(curve), "ECC curve id %d not supported", curve));
    const OwnedPoint point(TRY_OPENSSL(EC_POINT_new(group.get()), "Failed to create new EC_POINT"));
    // Fails when the coordinates don't satisfy the equation of the curve, so a point that lies
    // elsewhere doesn't become a key.
    TRY_OPENSSL(
        EC_POINT_set_affine_coordinates(group.get(), point.get(), number_x.get(), number_y.get(), nullptr),
        "Failed to set ECC coordinates");

    TRY_OPENSSL(EVP_PKEY_fromdata_init(context.get()), "Failed to initialize EVP_PKEY_CTX");
    const OwnedParameterBuilder builder(
        TRY_OPENSSL(OSSL_PARAM_BLD_new(), "Failed to create new OSSL_PARAM_BLD"));
    // Size 0 lets OpenSSL measure the string itself. For NID_X9_62_prime256v1 the name is
    // "prime256v1".
    TRY_OPENSSL(OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME,
                                                OSSL_EC_curve_nid2name(curve), 0),
                "Failed to add ECC OSSL_PKEY_PARAM_GROUP_NAME");
    // The encoding is the byte 04 followed by X and Y, each padded to the width of the field: 1 +
    // 32 + 32 = 65 bytes for P-256.
    unsigned char *encoded = nullptr;
    const size_t size = TRY_OPENSSL(
        EC_POINT_point2buf(group.get(), point.get(), POINT_CONVERSION_UNCOMPRESSED, &encoded, nullptr),
        "Failed to convert ECC point to buffer");
    // The builder points into this buffer, so it must stay until key_from_parameters returns.
    const OwnedOpensslBlock owned(encoded);
    TRY_OPENSSL(OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, encoded, size),
                "Failed to add ECC OSSL_PKEY_PARAM_PUB_KEY");
    return key_from_parameters(context.get(), builder.get(), "ECC", ret);
}

int ecc_pkey_to_curve_x_y(const EVP_PKEY *pkey, int *ret_curve, void **ret_x, size_t *ret_x_size,
                          void **ret_y, size_t *ret_y_size) {
    check(pkey);
    size_t length;
    // Without a buffer, the call reports the length of the name without its NUL. For the 10
    // characters of "prime256v1", the buffer below gets 11 bytes.
    TRY_OPENSSL(EVP_PKEY_get_utf8_string_param(pkey, OSSL_PKEY_PARAM_GROUP_NAME, nullptr, 0, &length),
                "Failed to get ECC group name size");
    const OwnedString name(TRY_NEW(allocate<char>(length + 1)));
    TRY_OPENSSL(
        EVP_PKEY_get_utf8_string_param(pkey, OSSL_PKEY_PARAM_GROUP_NAME, name.get(), length + 1, &length),
        "Failed to get ECC group name");
    // An unknown name gives NID_undef, which is 0 and so counts as a failure.
    const int curve = TRY_OPENSSL(OBJ_sn2nid(name.get()), "Failed to get ECC curve id");
    PlainBytes x, y;
    // Both coordinates are fetched before the first output is written, so a failure leaves the
    // outputs as they were.
    TRY(number_of_key(pkey, OSSL_PKEY_PARAM_EC_PUB_X, "ECC point x", x));
    TRY(number_of_key(pkey, OSSL_PKEY_PARAM_EC_PUB_Y, "ECC point y", y));
    if (ret_curve)
        *ret_curve = curve;
    hand_over(x, ret_x, ret_x_size);
    hand_over(y, ret_y, ret_y_size);
    return 0;
}

int ecc_pkey_new(int curve, EVP_PKEY **ret) {
    check(ret);
    OwnedKeyContext context;
    TRY(context_for_type(EVP_PKEY_EC, context));
    TRY_OPENSSL(EVP_PKEY_keygen_init(context.get()), "Failed to initialize EVP_PKEY_CTX");
    // The curve is set on the key generation context itself, so there is no separate step that
    // makes parameters first.
    TRY_OPENSSL(EVP_PKEY_CTX_set_ec_paramgen_curve_nid(context.get(), curve), "Failed to set ECC curve %d",
                curve);
    EVP_PKEY *key = nullptr;
    TRY_OPENSSL(EVP_PKEY_keygen(context.get(), &key), "Failed to generate ECC key");
    *ret = key;
    return 0;
}

// Both sides get the same secret when each combines its own private key with the other's public
// key. It is the X coordinate of the resulting point, 32 bytes for P-256. Those bytes aren't
// uniformly random, so they are normally put through a key derivation before they serve as a key.
int ecc_ecdh(const EVP_PKEY *private_pkey, const EVP_PKEY *peer_pkey, void **ret_shared_secret,
             size_t *ret_shared_secret_size) {
    check(private_pkey && peer_pkey && ret_shared_secret && ret_shared_secret_size);
    OwnedKeyContext context;
    TRY(context_for_key(private_pkey, context));
    TRY_OPENSSL(EVP_PKEY_derive_init(context.get()), "Failed to initialize EVP_PKEY_CTX");
    // Fails if the two keys aren't on the same curve.
    TRY_OPENSSL(EVP_PKEY_derive_set_peer(context.get(), const_cast<EVP_PKEY *>(peer_pkey)),
                "Failed to set ECC derive peer");
    size_t size;
    TRY_OPENSSL(EVP_PKEY_derive(context.get(), nullptr, &size), "Failed to get ECC shared secret size");
    // If the derivation below fails, the buffer is erased before it is freed. Once released, the
    // secret is the caller's to erase.
    Owned<unsigned char, erase_and_free> secret(TRY_NEW(allocate<unsigned char>(size)));
    TRY_OPENSSL(EVP_PKEY_derive(context.get(), secret.get(), &size), "Failed to derive ECC shared secret");
    *ret_shared_secret = secret.release();
    *ret_shared_secret_size = size;
    return 0;
}

// Hashes the bare public key: the PKCS#1 structure for RSA, the encoded point for an elliptic
// curve. The algorithm identifier that PEM public keys carry around it isn't included, so the
// result differs from a hash over such a file's DER data.
int pubkey_fingerprint(EVP_PKEY *pk, const EVP_MD *md, void **ret, size_t *ret_size) {
    check(pk && md && ret && ret_size);
    // With NULL, OpenSSL allocates the buffer. Given a buffer, it would write there and move the
    // pointer past the end.
    unsigned char *encoded = nullptr;
    const int encoded_size =
        TRY_OPENSSL(i2d_PublicKey(pk, &encoded), "Unable to convert public key to DER format");
    const OwnedOpensslBlock owned(encoded);

    const OwnedDigestContext context(TRY_OPENSSL(EVP_MD_CTX_new(), "Failed to create new EVP_MD_CTX"));
    TRY_OPENSSL(EVP_DigestInit_ex(context.get(), md, nullptr), "Failed to initialize %s context",
                EVP_MD_get0_name(md));
    TRY_OPENSSL(EVP_DigestUpdate(context.get(), encoded, static_cast<size_t>(encoded_size)),
                "Failed to run %s context", EVP_MD_get0_name(md));
    const int msz = EVP_MD_get_size(md);
    check(msz > 0);
    // The buffer has exactly the size of the digest, 32 bytes for SHA-256. EVP_DigestFinal_ex
    // isn't told that size, and the check after it confirms that both agree.
    OwnedBlock<unsigned char> digest(TRY_NEW(allocate<unsigned char>(static_cast<size_t>(msz))));
    unsigned umsz;
    TRY_OPENSSL(EVP_DigestFinal_ex(context.get(), digest.get(), &umsz), "Failed to finalize hash context");
    check(umsz == static_cast<unsigned>(msz));
    *ret = digest.release();
    *ret_size = umsz;
    return 0;
}

// The hash covers the whole certificate in DER form, its signature included. A renewed certificate
// thus has another fingerprint even if its key stayed the same.
int x509_fingerprint(X509 *cert, uint8_t buffer[32]) {
    check(cert);
    unsigned char *der = nullptr;
    const int size = TRY_OPENSSL(i2d_X509(cert, &der), "Unable to convert PEM certificate to DER format");
    const OwnedOpensslBlock owned(der);
    sha256_direct(der, static_cast<size_t>(size), buffer);
    return 0;
}

// The digest may be NULL: Ed25519 requires that, and for other keys OpenSSL then picks a default.
int digest_and_sign(const EVP_MD *md, EVP_PKEY *privkey, const void *data, size_t size, void **ret,
                    size_t *ret_size) {
    check(privkey && ret && ret_size);
    check(data || size == 0);
    // The check above has already ruled out NULL here, as SIZE_MAX isn't 0. The text is signed
    // without its NUL.
    if (size == SIZE_MAX)
        size = strlen(static_cast<const char *>(data));
    const OwnedDigestContext context(TRY_OPENSSL(EVP_MD_CTX_new(), "Failed to create new EVP_MD_CTX"));
    TRY_OPENSSL(EVP_DigestSignInit(context.get(), nullptr, md, nullptr, privkey),
                "Failed to initialize signature context");
    size_t signature_size;
    // This is only an upper bound. An ECDSA signature is a DER structure whose length varies: for
    // P-256 up to 72 bytes, often 70 or 71. The second call therefore sets the size again, and
    // that value is returned.
    TRY_OPENSSL(EVP_DigestSign(context.get(), nullptr, &signature_size, as_bytes(data), size),
                "Failed to determine size of signature");
    OwnedBlock<unsigned char> signature(TRY_NEW(allocate<unsigned char>(signature_size)));
    // The one-shot call is needed for Ed25519, which can't take its data in pieces.
    TRY_OPENSSL(EVP_DigestSign(context.get(), signature.get(), &signature_size, as_bytes(data), size),
                "Failed to sign data");
    *ret = signature.release();
    *ret_size = signature_size;
    return 0;
}
