/*
 * Opens a context when constructed and converts to it, so that an instance can be passed wherever
 * a Tpm2Context pointer is wanted. The counters rest on ask(), which queries the chip directly.
 * Failures are reported through gtest expectations.
 */
#pragma once
// A connection to the chip for cases of run_with_chip(), and what only the chip itself can tell.
#include "shared/tpm2/tpm2-handles.h"
#include "shared/tpm2/tpm2-measurements.h"
#include "shared/tpm2/tpm2-pcr-reading.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

struct ChipConnection {
    ChipConnection() { EXPECT_EQ(tpm2_context_new(nullptr, Out(context)), 0); }
    operator Tpm2Context *() const { return context.get(); }

    TPMU_CAPABILITIES ask(TPM2_CAP capability, uint32_t property, uint32_t count) const {
        // Looked up by name among the libraries that are already loaded, so the test needs no link
        // to this one.
        const auto call =
            reinterpret_cast<decltype(&Esys_GetCapability)>(dlsym(RTLD_DEFAULT, "Esys_GetCapability"));
        TPMS_CAPABILITY_DATA *data = nullptr;
        EXPECT_EQ(call(context->esys_context, ESYS_TR_NONE, ESYS_TR_NONE, ESYS_TR_NONE, capability, property,
                       count, nullptr, &data),
                  TSS2_RC_SUCCESS);
        // Copied out because the answer is freed before returning.
        const TPMU_CAPABILITIES result = data->data;
        Esys_Freep(&data);
        return result;
    }
    // Objects and sessions that weren't given back.
    uint32_t left_behind() const {
        // The chip lists handles upwards from the given one, here at most 100 of a kind.
        return ask(TPM2_CAP_HANDLES, TPM2_TRANSIENT_FIRST, 100).handles.count +
               ask(TPM2_CAP_HANDLES, TPM2_LOADED_SESSION_FIRST, 100).handles.count;
    }
    uint32_t failed_authorizations() const {
        return ask(TPM2_CAP_TPM_PROPERTIES, TPM2_PT_LOCKOUT_COUNTER, 1).tpmProperties.tpmProperty[0].value;
    }
    void extend(unsigned pcr, const char *text) const {
        char sha1[] = "sha1", sha256[] = "sha256";
        char *banks[] = {sha1, sha256, nullptr};
        // SIZE_MAX has the length taken from the text.
        EXPECT_EQ(tpm2_extend_bytes(*this, banks, pcr, text, SIZE_MAX, nullptr, 0,
                                    _TPM2_USERSPACE_EVENT_TYPE_INVALID, nullptr),
                  0);
    }

    OwnedTpm2 context;
};
