#pragma once
// A connection to the chip, and what the chip can do. Every object on the chip holds a reference to it.
#include "fundamental/api.h"
#include "fundamental/ownership.h"
#include "shared/tpm2/tpm2-structures.h"

#include <stddef.h>

typedef struct ESYS_CONTEXT ESYS_CONTEXT;

struct Tpm2Context {
    unsigned n_ref;
    void *tcti_library; // the driver for the way to the chip, and its memory
    void *tcti_context;
    ESYS_CONTEXT *esys_context;
    TPMS_ALG_PROPERTY *capability_algorithms;
    size_t n_capability_algorithms;
    TPMA_CC *capability_commands;
    size_t n_capability_commands;
    TPM2_ECC_CURVE *capability_ecc_curves;
    size_t n_capability_ecc_curves;
    TPML_PCR_SELECTION capability_pcrs; // the banks, each with the registers it has
};

CV_API_BEGIN
// A device is named "driver:parameter" or by its path. NULL: the one in $CORVANE_TPM2_DEVICE, or the usual
// one.
int tpm2_context_new(const char *device, Tpm2Context **ret_context);
Tpm2Context *tpm2_context_ref(Tpm2Context *c);
Tpm2Context *tpm2_context_unref(Tpm2Context *c);
void tpm2_context_unrefp(Tpm2Context **c);

bool tpm2_supports_alg(Tpm2Context *c, TPM2_ALG_ID alg);
bool tpm2_supports_command(Tpm2Context *c, TPM2_CC command);
bool tpm2_supports_ecc_curve(Tpm2Context *c, TPM2_ECC_CURVE curve);
// Asks the chip itself whether it takes the parameters.
bool tpm2_test_parms(Tpm2Context *c, TPMI_ALG_PUBLIC alg, const TPMU_PUBLIC_PARMS *parms);
CV_API_END

// 1: there is more than what was returned.
int tpm2_get_capability(Tpm2Context *c, TPM2_CAP capability, uint32_t property, uint32_t count,
                        TPMU_CAPABILITIES *ret_capability_data);
int tpm2_cache_capabilities(Tpm2Context *c);

using OwnedTpm2 = Owned<Tpm2Context, tpm2_context_unref>;
