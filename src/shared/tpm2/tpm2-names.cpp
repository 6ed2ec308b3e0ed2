#include "shared/tpm2/tpm2-names.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-structures.h"

#include <span>

namespace {

struct Algorithm {
    TPM2_ALG_ID id;
    const char *name;
    int digest_size = 0;
};

constexpr Algorithm hashes[] = {{TPM2_ALG_SHA1, "sha1", 20},
                                {TPM2_ALG_SHA256, "sha256", 32},
                                {TPM2_ALG_SHA384, "sha384", 48},
                                {TPM2_ALG_SHA512, "sha512", 64}};
constexpr Algorithm asymmetric[] = {{TPM2_ALG_RSA, "rsa"}, {TPM2_ALG_ECC, "ecc"}};
constexpr Algorithm symmetric[] = {{TPM2_ALG_AES, "aes"}};
constexpr Algorithm modes[] = {{TPM2_ALG_CTR, "ctr"},
                               {TPM2_ALG_OFB, "ofb"},
                               {TPM2_ALG_CBC, "cbc"},
                               {TPM2_ALG_CFB, "cfb"},
                               {TPM2_ALG_ECB, "ecb"}};

constexpr const char *pcr_names[TPM2_PCRS_MAX] = {"platform-code",
                                                  "platform-config",
                                                  "external-code",
                                                  "external-config",
                                                  "boot-loader-code",
                                                  "boot-loader-config",
                                                  "host-platform",
                                                  "secure-boot-policy",
                                                  nullptr,
                                                  "kernel-initrd",
                                                  "ima",
                                                  "kernel-boot",
                                                  "kernel-config",
                                                  "sysexts",
                                                  "shim-policy",
                                                  "system-identity",
                                                  "debug",
                                                  nullptr,
                                                  nullptr,
                                                  nullptr,
                                                  nullptr,
                                                  nullptr,
                                                  nullptr,
                                                  "application-support"};

} // namespace

static const Algorithm *find(std::span<const Algorithm> table, const char *kind, uint16_t id) {
    for (const Algorithm &algorithm : table)
        if (algorithm.id == id)
            return &algorithm;
    log_debug("Unknown %s id 0x%x", kind, id);
    return nullptr;
}

static const char *name_of(std::span<const Algorithm> table, const char *kind, uint16_t id) {
    const Algorithm *algorithm = find(table, kind, id);
    return algorithm ? algorithm->name : nullptr;
}

static int id_of(std::span<const Algorithm> table, const char *kind, const char *name) {
    for (const Algorithm &algorithm : table)
        if (strcaseeq(name, algorithm.name))
            return algorithm.id;
    return log_debug_errno(synthetic_errno(EINVAL), "Unknown %s name '%s'", kind, or_none(name));
}

static constexpr char HASH[] = "hash algorithm", ASYMMETRIC[] = "asymmetric algorithm",
                      SYMMETRIC[] = "symmetric algorithm", MODE[] = "symmetric mode";

int tpm2_hash_alg_to_size(uint16_t alg) {
    const Algorithm *algorithm = find(hashes, HASH, alg);
    return algorithm ? algorithm->digest_size : -EINVAL;
}
const char *tpm2_hash_alg_to_string(uint16_t alg) { return name_of(hashes, HASH, alg); }
int tpm2_hash_alg_from_string(const char *name) { return id_of(hashes, HASH, name); }
const char *tpm2_asym_alg_to_string(uint16_t alg) { return name_of(asymmetric, ASYMMETRIC, alg); }
int tpm2_asym_alg_from_string(const char *name) { return id_of(asymmetric, ASYMMETRIC, name); }
const char *tpm2_sym_alg_to_string(uint16_t alg) { return name_of(symmetric, SYMMETRIC, alg); }
int tpm2_sym_alg_from_string(const char *name) { return id_of(symmetric, SYMMETRIC, name); }
const char *tpm2_sym_mode_to_string(uint16_t mode) { return name_of(modes, MODE, mode); }
int tpm2_sym_mode_from_string(const char *name) { return id_of(modes, MODE, name); }

const char *tpm2_pcr_index_to_string(unsigned index) {
    return index < TPM2_PCRS_MAX ? pcr_names[index] : nullptr;
}

int tpm2_pcr_index_from_string(const char *text) {
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++)
        if (pcr_names[index] && streq(text, pcr_names[index]))
            return static_cast<int>(index);
    unsigned index;
    return text && safe_atou_full(text, 0, &index) >= 0 && index < TPM2_PCRS_MAX ? static_cast<int>(index)
                                                                                 : -EINVAL;
}

char *tpm2_pcr_mask_to_string(uint32_t mask) {
    OwnedString text(strdup(""));
    for (unsigned index = 0; text && index < 32; index++)
        if (mask & 1u << index && strextendf_with_separator(InOut(text), "+", "%u", index) < 0)
            return nullptr;
    return text.release();
}
