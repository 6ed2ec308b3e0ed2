/*
 * Plain data for digests, register selections and public keys, with buffers held inline, so a
 * value owns no other memory. Fields of varying length pair a size with a buffer of fixed
 * capacity, and only the first size bytes count.
 */
#pragma once
// The chip's structures in the layout of its system interface, and our record of a register's value.
#include <stdint.h>

typedef uint16_t TPM2_ALG_ID;

constexpr TPM2_ALG_ID TPM2_ALG_RSA = 0x0001, TPM2_ALG_SHA1 = 0x0004, TPM2_ALG_AES = 0x0006,
                      TPM2_ALG_SHA256 = 0x000b, TPM2_ALG_SHA384 = 0x000c, TPM2_ALG_SHA512 = 0x000d,
                      TPM2_ALG_ECC = 0x0023, TPM2_ALG_CTR = 0x0040, TPM2_ALG_OFB = 0x0041,
                      TPM2_ALG_CBC = 0x0042, TPM2_ALG_CFB = 0x0043, TPM2_ALG_ECB = 0x0044;

constexpr unsigned TPM2_PCRS_MAX = 24;
// Bit n stands for register n, so 0xffffff is the largest mask that passes and 0x1000000 fails; an
// empty mask passes too.
constexpr bool TPM2_PCR_MASK_VALID(uint32_t mask) { return mask < 1u << TPM2_PCRS_MAX; }

struct TPM2B_DIGEST {
    uint16_t size;
    // Room for a SHA-512 value, the longest of the hashes listed above.
    uint8_t buffer[64];
};

struct TPMS_PCR_SELECTION {
    TPM2_ALG_ID hash;
    // Register n is bit n % 8 of byte n / 8: register 11 is bit 3 of byte 1.
    uint8_t sizeofSelect, pcrSelect[4];
};
struct TPML_PCR_SELECTION {
    uint32_t count;
    TPMS_PCR_SELECTION pcrSelections[16];
};

struct TPMT_SYM_DEF_OBJECT {
    TPM2_ALG_ID algorithm;
    uint16_t keyBits;
    TPM2_ALG_ID mode;
};
struct TPMT_SCHEME {
    TPM2_ALG_ID scheme, hashAlg;
    uint16_t parameter;
};
// The members share their memory and the union doesn't record which one is in use; the type in
// TPMT_PUBLIC decides that, here and for TPMU_PUBLIC_ID.
union TPMU_PUBLIC_PARMS {
    TPMT_SCHEME keyedHashDetail;
    TPMT_SYM_DEF_OBJECT symDetail;
    struct {
        TPMT_SYM_DEF_OBJECT symmetric;
        TPMT_SCHEME scheme;
        uint16_t keyBits;
        uint32_t exponent;
    } rsaDetail;
    struct {
        TPMT_SYM_DEF_OBJECT symmetric;
        TPMT_SCHEME scheme;
        uint16_t curveID;
        struct {
            TPM2_ALG_ID scheme, hashAlg;
        } kdf;
    } eccDetail;
};

struct TPM2B_PUBLIC_KEY_RSA {
    uint16_t size;
    uint8_t buffer[512];
};
struct TPM2B_ECC_PARAMETER {
    uint16_t size;
    uint8_t buffer[128];
};
union TPMU_PUBLIC_ID {
    TPM2B_DIGEST keyedHash, sym;
    TPM2B_PUBLIC_KEY_RSA rsa;
    struct {
        TPM2B_ECC_PARAMETER x, y;
    } ecc;
};

struct TPMT_PUBLIC {
    TPM2_ALG_ID type, nameAlg;
    uint32_t objectAttributes;
    TPM2B_DIGEST authPolicy;
    TPMU_PUBLIC_PARMS parameters;
    TPMU_PUBLIC_ID unique;
};
struct TPM2B_PUBLIC {
    uint16_t size;
    TPMT_PUBLIC publicArea;
};

struct Tpm2PCRValue {
    uint32_t index;
    TPM2_ALG_ID hash;   // 0: not chosen yet
    TPM2B_DIGEST value; // without bytes: not known yet
};
