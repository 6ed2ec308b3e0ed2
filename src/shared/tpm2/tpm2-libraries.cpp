#include "shared/tpm2/tpm2-libraries.h"

#include "basic/libraries/optional-library.h"
#include "fundamental/result.h"

static void *system_library, *message_library, *marshalling_library;

#define DEFINE_FUNCTION(name) decltype(sym_##name) sym_##name;
TPM2_SYSTEM_FUNCTIONS(DEFINE_FUNCTION)
TPM2_MARSHALLING_FUNCTIONS(DEFINE_FUNCTION)
DEFINE_FUNCTION(Esys_TR_GetTpmHandle)
DEFINE_FUNCTION(Tss2_RC_Decode)

#define PLACE_AND_NAME(name) &sym_##name, #name,

int dlopen_tpm2(void) {
    const int opened = TRY(dlopen_many_sym_or_warn_sentinel(&system_library, "libtss2-esys.so.0", LOG_DEBUG,
                                                            TPM2_SYSTEM_FUNCTIONS(PLACE_AND_NAME) nullptr));
    if (opened > 0 && dlsym_many_or_warn_sentinel(system_library, LOG_DEBUG,
                                                  PLACE_AND_NAME(Esys_TR_GetTpmHandle) nullptr) < 0)
        log_debug("libtss2-esys too old, does not include Esys_TR_GetTpmHandle.");
    TRY(dlopen_many_sym_or_warn_sentinel(&message_library, "libtss2-rc.so.0", LOG_DEBUG,
                                         PLACE_AND_NAME(Tss2_RC_Decode) nullptr));
    return dlopen_many_sym_or_warn_sentinel(&marshalling_library, "libtss2-mu.so.0", LOG_DEBUG,
                                            TPM2_MARSHALLING_FUNCTIONS(PLACE_AND_NAME) nullptr);
}

int require_tpm2_libraries() {
    const int r = dlopen_tpm2();
    return r < 0 ? log_debug_errno(r, "TPM2 support not installed: %m") : 0;
}

void Esys_Freep(void *p) {
    void **object = static_cast<void **>(p);
    if (*object)
        sym_Esys_Free(*object);
    *object = nullptr;
}
