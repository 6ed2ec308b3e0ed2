#pragma once
// The libraries that talk to the chip, opened when they are first needed. Their functions have "sym_" before
// their names: sym_Esys_Unseal(). They may be called once dlopen_tpm2() has succeeded.
#include "basic/log/log.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"
#include "shared/tpm2/tpm2-structures.h"

#include <string.h>
#include <tss2/tss2_esys.h>
#include <tss2/tss2_mu.h>
#include <tss2/tss2_rc.h>

#define TPM2_SYSTEM_FUNCTIONS(each)                                                                          \
    each(Esys_Create) each(Esys_CreateLoaded) each(Esys_CreatePrimary) each(Esys_EvictControl)               \
        each(Esys_Finalize) each(Esys_FlushContext) each(Esys_Free) each(Esys_GetCapability)                 \
            each(Esys_GetRandom) each(Esys_Import) each(Esys_Initialize) each(Esys_Load)                     \
                each(Esys_LoadExternal) each(Esys_NV_DefineSpace) each(Esys_NV_UndefineSpace)                \
                    each(Esys_NV_Write) each(Esys_PCR_Extend) each(Esys_PCR_Read) each(Esys_PolicyAuthValue) \
                        each(Esys_PolicyAuthorize) each(Esys_PolicyAuthorizeNV) each(Esys_PolicyGetDigest)   \
                            each(Esys_PolicyOR) each(Esys_PolicyPCR) each(Esys_ReadPublic)                   \
                                each(Esys_StartAuthSession) each(Esys_Startup) each(Esys_TestParms)          \
                                    each(Esys_TR_Close) each(Esys_TR_Deserialize)                            \
                                        each(Esys_TR_FromTPMPublic) each(Esys_TR_GetName)                    \
                                            each(Esys_TR_Serialize) each(Esys_TR_SetAuth)                    \
                                                each(Esys_TRSess_GetAttributes)                              \
                                                    each(Esys_TRSess_SetAttributes) each(Esys_Unseal)        \
                                                        each(Esys_VerifySignature)

#define TPM2_MARSHALLING_FUNCTIONS(each)                                                                     \
    each(Tss2_MU_TPM2_CC_Marshal) each(Tss2_MU_TPM2_HANDLE_Marshal) each(Tss2_MU_TPM2B_DIGEST_Marshal)       \
        each(Tss2_MU_TPM2B_ENCRYPTED_SECRET_Marshal) each(Tss2_MU_TPM2B_ENCRYPTED_SECRET_Unmarshal)          \
            each(Tss2_MU_TPM2B_NAME_Marshal) each(Tss2_MU_TPM2B_PRIVATE_Marshal)                             \
                each(Tss2_MU_TPM2B_PRIVATE_Unmarshal) each(Tss2_MU_TPM2B_PUBLIC_Marshal)                     \
                    each(Tss2_MU_TPM2B_PUBLIC_Unmarshal) each(Tss2_MU_TPM2B_SENSITIVE_Marshal)               \
                        each(Tss2_MU_TPML_PCR_SELECTION_Marshal) each(Tss2_MU_TPMS_NV_PUBLIC_Marshal)        \
                            each(Tss2_MU_TPM2B_NV_PUBLIC_Marshal) each(Tss2_MU_TPM2B_NV_PUBLIC_Unmarshal)    \
                                each(Tss2_MU_TPMS_ECC_POINT_Marshal) each(Tss2_MU_TPMT_HA_Marshal)           \
                                    each(Tss2_MU_TPMT_PUBLIC_Marshal) each(Tss2_MU_UINT32_Marshal)

#define DECLARE_FUNCTION(name) extern decltype(&name) sym_##name;
TPM2_SYSTEM_FUNCTIONS(DECLARE_FUNCTION)
TPM2_MARSHALLING_FUNCTIONS(DECLARE_FUNCTION)
DECLARE_FUNCTION(Esys_TR_GetTpmHandle) // NULL: the library is too old
DECLARE_FUNCTION(Tss2_RC_Decode)
#undef DECLARE_FUNCTION

CV_API_BEGIN
int dlopen_tpm2(void);    // -EOPNOTSUPP: not installed
void Esys_Freep(void *p); // takes the address of a pointer to what the library allocated
CV_API_END

// The same with the message that callers give.
int require_tpm2_libraries();

// A failure of the libraries or the chip, told in their own words.
#define log_tpm2_failure(code, message)                                                                      \
    log_debug_errno(synthetic_errno(ENOTRECOVERABLE), message ": %s", sym_Tss2_RC_Decode(code))

// Returns from the calling function when the call fails.
#define TRY_TPM2(call, message)                                                                              \
    do {                                                                                                     \
        const TSS2_RC macro_code = (call);                                                                   \
        if (macro_code != TSS2_RC_SUCCESS) [[unlikely]]                                                      \
            return log_tpm2_failure(macro_code, message);                                                    \
    } while (false)

// What the system library hands out: FromChip<TPM2B_PUBLIC> public_part;
inline void free_from_chip(void *object) { sym_Esys_Free(object); }
template <typename T> using FromChip = Owned<T, free_from_chip>;

inline void free_chip_secret(TPM2B_SENSITIVE_DATA *secret) {
    explicit_bzero(secret, sizeof *secret);
    sym_Esys_Free(secret);
}
using SecretFromChip = Owned<TPM2B_SENSITIVE_DATA, free_chip_secret>;
