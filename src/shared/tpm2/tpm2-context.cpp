#include "shared/tpm2/tpm2-context.h"

#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/tpm2/tpm2-libraries.h"

#include <dlfcn.h>
#include <tss2/tss2_tcti.h>

static constexpr char USUAL_DEVICE[] = "device:/dev/tpmrm0"; // through the kernel's resource manager

static Tpm2Context *context_free(Tpm2Context *c) {
    if (c->esys_context)
        sym_Esys_Finalize(&c->esys_context);
    if (c->tcti_context) // the system library closes only the drivers that it has opened itself
        Tss2_Tcti_Finalize(static_cast<TSS2_TCTI_CONTEXT *>(c->tcti_context));
    free(c->tcti_context);
    if (c->tcti_library)
        dlclose(c->tcti_library);
    free(c->capability_algorithms);
    free(c->capability_commands);
    free(c->capability_ecc_curves);
    free(c);
    return nullptr;
}

Tpm2Context *tpm2_context_ref(Tpm2Context *c) {
    if (c) {
        check(c->n_ref > 0);
        c->n_ref++;
    }
    return c;
}

Tpm2Context *tpm2_context_unref(Tpm2Context *c) {
    if (!c)
        return nullptr;
    check(c->n_ref > 0);
    return --c->n_ref == 0 ? context_free(c) : nullptr;
}

void tpm2_context_unrefp(Tpm2Context **c) { *c = tpm2_context_unref(*c); }

// Takes "driver:parameter" or the path of a device apart.
static int split_device(const char *device, OwnedString &ret_driver, const char *&ret_parameter) {
    if (const char *colon = strchr(device, ':')) {
        if (colon == device)
            return log_debug_errno(synthetic_errno(EINVAL), "TPM2 driver name is empty, refusing.");
        ret_driver.reset(strndup(device, static_cast<size_t>(colon - device)));
        ret_parameter = colon + 1;
    } else if (device[0] == '/' && path_is_valid_full(device, true)) {
        ret_driver.reset(strdup("device"));
        ret_parameter = device;
    } else {
        return log_debug_errno(synthetic_errno(EINVAL), "Invalid TPM2 driver string, refusing.");
    }
    return ret_driver ? 0 : log_oom_debug();
}

static int load_driver(Tpm2Context *c, const char *device) {
    OwnedString driver;
    const char *parameter;
    TRY(split_device(device, driver, parameter));
    log_debug("Using TPM2 TCTI driver '%s' with device '%s'.", driver.get(), parameter);

    const OwnedString filename = strjoin("libtss2-tcti-", driver.get(), ".so.0");
    if (!filename)
        return log_oom_debug();
    if (!filename_is_valid(filename.get()))
        return log_debug_errno(synthetic_errno(EINVAL), "TPM2 driver name '%s' not valid, refusing.",
                               driver.get());
    c->tcti_library = dlopen(filename.get(), RTLD_NOW);
    if (!c->tcti_library)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Failed to load %s: %s", filename.get(),
                               dlerror());
    const auto driver_info =
        reinterpret_cast<TSS2_TCTI_INFO_FUNC>(dlsym(c->tcti_library, TSS2_TCTI_INFO_SYMBOL));
    if (!driver_info)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE),
                               "Failed to find TCTI info symbol " TSS2_TCTI_INFO_SYMBOL ": %s", dlerror());
    const TSS2_TCTI_INFO *info = driver_info();
    if (!info)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Unable to get TCTI info data.");
    log_debug("Loaded TCTI module '%s' (%s) [Version %u]", info->name, info->description, info->version);

    size_t size = 0;
    TRY_TPM2(info->init(nullptr, &size, nullptr), "Failed to initialize TCTI context");
    OwnedBlock<char> memory(allocate_zeroed<char>(size));
    if (!memory)
        return log_oom_debug();
    TRY_TPM2(info->init(reinterpret_cast<TSS2_TCTI_CONTEXT *>(memory.get()), &size, parameter),
             "Failed to initialize TCTI context");
    c->tcti_context = memory.release();
    return 0;
}

// Sessions encrypt what passes between the chip and us; a chip that can't do that is of no use.
static int require_encryption(Tpm2Context *c) {
    if (!tpm2_supports_alg(c, TPM2_ALG_AES))
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "TPM does not support AES.");
    if (!tpm2_supports_alg(c, TPM2_ALG_CFB))
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "TPM does not support CFB.");
    const TPMU_PUBLIC_PARMS cipher = {
        .symDetail = {
            .sym = {.algorithm = TPM2_ALG_AES, .keyBits = {.aes = 128}, .mode = {.aes = TPM2_ALG_CFB}}}};
    if (!tpm2_test_parms(c, TPM2_ALG_SYMCIPHER, &cipher))
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "TPM does not support AES-128-CFB.");
    return 0;
}

int tpm2_context_new(const char *device, Tpm2Context **ret_context) {
    check(ret_context);
    OwnedTpm2 c(allocate_zeroed<Tpm2Context>());
    if (!c)
        return log_oom_debug();
    c->n_ref = 1;
    TRY(require_tpm2_libraries());

    if (!device) { // set, but empty: the library finds its own way
        const char *chosen = secure_getenv("CORVANE_TPM2_DEVICE");
        device = chosen ? null_if_empty(chosen) : USUAL_DEVICE;
    }
    if (device)
        TRY(load_driver(c.get(), device));
    TRY_TPM2(
        sym_Esys_Initialize(&c->esys_context, static_cast<TSS2_TCTI_CONTEXT *>(c->tcti_context), nullptr),
        "Failed to initialize TPM context");

    const TSS2_RC started = sym_Esys_Startup(c->esys_context, TPM2_SU_CLEAR);
    if (started == TPM2_RC_INITIALIZE)
        log_debug("TPM already started up.");
    else if (started == TSS2_RC_SUCCESS)
        log_debug("TPM successfully started up.");
    else
        return log_tpm2_failure(started, "Failed to start up TPM");

    const int r = tpm2_cache_capabilities(c.get());
    if (r < 0)
        return log_debug_errno(r, "Failed to cache TPM capabilities: %m");
    TRY(require_encryption(c.get()));
    *ret_context = c.release();
    return 0;
}
