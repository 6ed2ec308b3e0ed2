/*
 * Converts RSA and elliptic curve public keys between the chip's TPM2B_PUBLIC and OpenSSL's
 * EVP_PKEY. One curve table serves both directions, and numbers are adjusted on the way to the
 * chip: the exponent 65537 becomes 0, and coordinates get the full width of their curve. Reading
 * PEM and taking fingerprints build on the two conversions, by way of an EVP_PKEY that is freed on
 * return. Key types and curves outside the supported set end in EOPNOTSUPP.
 */
#include "shared/tpm2/tpm2-public-keys.h"

#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/crypto/public-keys.h"

#include <endian.h>
#include <openssl/obj_mac.h>

namespace {

struct Curve {
    TPM2_ECC_CURVE id;
    int openssl_id;
    // In bytes, rounded up: 521 bits need 66, since 65 bytes hold just 520.
    uint16_t coordinate_size;
};
constexpr Curve curves[] = {
    {TPM2_ECC_NIST_P192, NID_X9_62_prime192v1, 24}, {TPM2_ECC_NIST_P224, NID_secp224r1, 28},
    {TPM2_ECC_NIST_P256, NID_X9_62_prime256v1, 32}, {TPM2_ECC_NIST_P384, NID_secp384r1, 48},
    {TPM2_ECC_NIST_P521, NID_secp521r1, 66},        {TPM2_ECC_SM2_P256, NID_sm2, 32},
};

} // namespace

int tpm2_tpm2b_public_to_openssl_pkey(const TPM2B_PUBLIC *public_key, EVP_PKEY **ret) {
    check(public_key && ret);
    const TPMT_PUBLIC &area = public_key->publicArea;
    if (area.type == TPM2_ALG_RSA) {
        // The chip's form writes the usual exponent 65537 as 0. The number is handed over as a
        // byte string, so it is put in big-endian order first: 00 01 00 01.
        const uint32_t exponent = area.parameters.rsaDetail.exponent,
                       e = htobe32(exponent ? exponent : 65537);
        return rsa_pkey_from_n_e(area.unique.rsa.buffer, area.unique.rsa.size, &e, sizeof e, ret);
    }
    if (area.type != TPM2_ALG_ECC)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "TPM2 asymmetric algorithm 0x%x not supported.",
                               area.type);
    const auto &[x, y] = area.unique.ecc;
    for (const Curve &curve : curves)
        if (curve.id == area.parameters.eccDetail.curveID)
            return ecc_pkey_from_curve_x_y(curve.openssl_id, x.buffer, x.size, y.buffer, y.size, ret);
    return log_debug_errno(synthetic_errno(EOPNOTSUPP), "TPM2 ECC curve %u not supported.",
                           area.parameters.eccDetail.curveID);
}

// The numbers may come without their leading zeros, so they are aligned to the right: a 31-byte x
// on a curve with 32-byte coordinates goes to offset 1, and byte 0 stays zero.
static void put_coordinate(const PlainBytes &number, uint16_t size, TPM2B_ECC_PARAMETER &ret) {
    check(number.size <= size); // coordinates lie below the prime of their curve
    ret = {.size = size, .buffer = {}};
    memcpy_safe(ret.buffer + size - number.size, number.data.get(), number.size);
}

int ecc_point_of_key(const EVP_PKEY *pkey, TPM2_ECC_CURVE &ret_curve, TPMS_ECC_POINT &ret_point) {
    int openssl_id;
    PlainBytes x, y;
    const int r = ecc_pkey_to_curve_x_y(pkey, &openssl_id, Out(x.data), &x.size, Out(y.data), &y.size);
    if (r < 0)
        return log_debug_errno(r, "Could not get ECC key curve/x/y: %m");
    for (const Curve &curve : curves)
        if (curve.openssl_id == openssl_id) {
            // Written once the curve is found, so that an unknown curve leaves the outputs
            // untouched.
            ret_curve = curve.id;
            put_coordinate(x, curve.coordinate_size, ret_point.x);
            put_coordinate(y, curve.coordinate_size, ret_point.y);
            return 0;
        }
    return log_debug_errno(synthetic_errno(EOPNOTSUPP), "OpenSSL ECC curve id %d not supported.", openssl_id);
}

static int put_rsa_numbers(const EVP_PKEY *pkey, TPMT_PUBLIC &area) {
    PlainBytes n, e;
    const int r = rsa_pkey_to_n_e(pkey, Out(n.data), &n.size, Out(e.data), &e.size);
    if (r < 0)
        return log_debug_errno(r, "Could not get RSA key n/e: %m");
    TPM2B_PUBLIC_KEY_RSA &modulus = area.unique.rsa;
    if (n.size > sizeof modulus.buffer) {
        log_debug("Size %zu larger than TPM2B_PUBLIC_KEY_RSA buffer size %zu.", n.size,
                  sizeof modulus.buffer);
        return log_debug_errno(synthetic_errno(EINVAL), "RSA key n size %zu too large.", n.size);
    }
    uint32_t exponent = 0;
    // Four bytes at most, so that the shifts below can't push bits out.
    if (e.size > sizeof exponent)
        return log_debug_errno(synthetic_errno(EINVAL), "RSA key e size %zu too large.", e.size);
    // Big-endian bytes to a number: 01 00 01 gives 1, then 0x100, then 0x10001, which is 65537 and
    // is stored as 0 below.
    for (size_t i = 0; i < e.size; i++)
        exponent = exponent << 8 | static_cast<const uint8_t *>(e.data.get())[i];

    modulus.size = static_cast<uint16_t>(n.size);
    memcpy_safe(modulus.buffer, n.data.get(), n.size);
    // The key may both sign and decrypt and isn't restricted, so it fixes neither a symmetric
    // cipher nor a scheme. The key bits follow from the length of the modulus: 256 bytes make
    // 2048.
    area.parameters.rsaDetail = {.symmetric = {.algorithm = TPM2_ALG_NULL, .keyBits = {}, .mode = {}},
                                 .scheme = {.scheme = TPM2_ALG_NULL, .details = {}},
                                 .keyBits = static_cast<TPMI_RSA_KEY_BITS>(n.size * 8),
                                 .exponent = exponent == 65537 ? 0 : exponent};
    return 0;
}

static int put_ecc_numbers(const EVP_PKEY *pkey, TPMT_PUBLIC &area) {
    TPM2_ECC_CURVE curve;
    TRY(ecc_point_of_key(pkey, curve, area.unique.ecc));
    area.parameters.eccDetail = {.symmetric = {.algorithm = TPM2_ALG_NULL, .keyBits = {}, .mode = {}},
                                 .scheme = {.scheme = TPM2_ALG_NULL, .details = {}},
                                 .curveID = curve,
                                 .kdf = {.scheme = TPM2_ALG_NULL, .details = {}}};
    return 0;
}

int tpm2_tpm2b_public_from_openssl_pkey(const EVP_PKEY *pkey, TPM2B_PUBLIC *ret) {
    check(pkey && ret);
    // Built apart and copied out at the end, so that a failure leaves *ret as it was.
    TPM2B_PUBLIC result = {.size = sizeof(TPMT_PUBLIC), .publicArea = {}};
    TPMT_PUBLIC &area = result.publicArea;
    // An OpenSSL key carries neither a name algorithm nor chip attributes, so they are set here.
    // Both enter the key's name on the chip: changing them gives the same key another name, and
    // policies bound to the old name stop matching.
    area.nameAlg = TPM2_ALG_SHA256;
    area.objectAttributes = TPMA_OBJECT_DECRYPT | TPMA_OBJECT_SIGN_ENCRYPT | TPMA_OBJECT_USERWITHAUTH;
    const int type = EVP_PKEY_get_id(pkey);
    if (type == EVP_PKEY_RSA) {
        area.type = TPM2_ALG_RSA;
        TRY(put_rsa_numbers(pkey, area));
    } else if (type == EVP_PKEY_EC) {
        area.type = TPM2_ALG_ECC;
        TRY(put_ecc_numbers(pkey, area));
    } else {
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "EVP_PKEY type %d not supported.", type);
    }
    *ret = result;
    return 0;
}

int tpm2_tpm2b_public_from_pem(const void *pem, size_t pem_size, TPM2B_PUBLIC *ret) {
    check(pem && ret);
    OwnedKey key;
    TRY(openssl_pkey_from_pem(pem, pem_size, Out(key)));
    return tpm2_tpm2b_public_from_openssl_pkey(key.get(), ret);
}

// The fingerprint is taken over the OpenSSL key, so the attributes, policy and name algorithm of
// the chip's form don't affect it.
int tpm2_tpm2b_public_to_fingerprint(const TPM2B_PUBLIC *public_key, void **ret_fingerprint,
                                     size_t *ret_fingerprint_size) {
    OwnedKey key;
    TRY(tpm2_tpm2b_public_to_openssl_pkey(public_key, Out(key)));
    return pubkey_fingerprint(key.get(), EVP_sha256(), ret_fingerprint, ret_fingerprint_size);
}
