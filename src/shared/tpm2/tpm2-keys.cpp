#include "shared/tpm2/tpm2-keys.h"

#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-policy-digests.h"

static constexpr TPMA_OBJECT STORAGE_KEY = TPMA_OBJECT_FIXEDTPM | TPMA_OBJECT_FIXEDPARENT |
                                           TPMA_OBJECT_SENSITIVEDATAORIGIN | TPMA_OBJECT_USERWITHAUTH |
                                           TPMA_OBJECT_RESTRICTED | TPMA_OBJECT_DECRYPT;

static constexpr TPMT_SYM_DEF_OBJECT storage_cipher = {
    .algorithm = TPM2_ALG_AES, .keyBits = {.aes = 128}, .mode = {.aes = TPM2_ALG_CFB}};

static constexpr TPMT_PUBLIC rsa_storage_key(TPMA_OBJECT attributes) {
    return {.type = TPM2_ALG_RSA,
            .nameAlg = TPM2_ALG_SHA256,
            .objectAttributes = attributes,
            .authPolicy = {},
            .parameters = {.rsaDetail = {.symmetric = storage_cipher,
                                         .scheme = {.scheme = TPM2_ALG_NULL, .details = {}},
                                         .keyBits = 2048,
                                         .exponent = 0}},
            .unique = {}};
}

static constexpr TPMT_PUBLIC ecc_storage_key(TPMA_OBJECT attributes) {
    return {.type = TPM2_ALG_ECC,
            .nameAlg = TPM2_ALG_SHA256,
            .objectAttributes = attributes,
            .authPolicy = {},
            .parameters = {.eccDetail = {.symmetric = storage_cipher,
                                         .scheme = {.scheme = TPM2_ALG_NULL, .details = {}},
                                         .curveID = TPM2_ECC_NIST_P256,
                                         .kdf = {.scheme = TPM2_ALG_NULL, .details = {}}}},
            .unique = {}};
}

static int storage_key(TPMI_ALG_PUBLIC alg, TPMA_OBJECT attributes, TPMT_PUBLIC *ret) {
    if (alg == TPM2_ALG_ECC)
        *ret = ecc_storage_key(attributes);
    else if (alg == TPM2_ALG_RSA)
        *ret = rsa_storage_key(attributes);
    else
        return -EOPNOTSUPP;
    return 0;
}

int tpm2_get_srk_template(TPMI_ALG_PUBLIC alg, TPMT_PUBLIC *ret_template) {
    check(ret_template);
    const int r = storage_key(alg, STORAGE_KEY | TPMA_OBJECT_NODA, ret_template);
    return r < 0 ? log_debug_errno(synthetic_errno(r), "No SRK for algorithm 0x%x", alg) : 0;
}

int tpm2_get_legacy_template(TPMI_ALG_PUBLIC alg, TPMT_PUBLIC *ret_template) {
    check(ret_template);
    const int r = storage_key(alg, STORAGE_KEY, ret_template);
    return r < 0 ? log_debug_errno(synthetic_errno(r), "Unsupported legacy SRK alg: 0x%x", alg) : 0;
}

int tpm2_get_best_srk_template(Tpm2Context *c, TPMT_PUBLIC *ret_template) {
    check(c && ret_template);
    TPMT_PUBLIC candidate = {};
    TRY(tpm2_get_srk_template(TPM2_ALG_ECC, &candidate));
    if (!tpm2_supports_alg(c, TPM2_ALG_ECC)) {
        log_debug("TPM does not support ECC.");
    } else if (!tpm2_supports_ecc_curve(c, candidate.parameters.eccDetail.curveID)) {
        log_debug("TPM does not support ECC-NIST-P256 curve.");
    } else if (!tpm2_test_parms(c, TPM2_ALG_ECC, &candidate.parameters)) {
        log_debug("TPM does not support SRK ECC template L-2.");
    } else {
        *ret_template = candidate;
        return 0;
    }
    TRY(tpm2_get_srk_template(TPM2_ALG_RSA, &candidate));
    if (!tpm2_supports_alg(c, TPM2_ALG_RSA)) {
        log_debug("TPM does not support RSA.");
    } else if (!tpm2_test_parms(c, TPM2_ALG_RSA, &candidate.parameters)) {
        log_debug("TPM does not support SRK RSA template L-1.");
    } else {
        *ret_template = candidate;
        return 0;
    }
    return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                           "TPM does not support either SRK template L-1 (RSA) or L-2 (ECC).");
}

TPMT_PUBLIC sealed_object_template(const TPM2B_DIGEST *policy) {
    return {.type = TPM2_ALG_KEYEDHASH,
            .nameAlg = TPM2_ALG_SHA256,
            .objectAttributes = TPMA_OBJECT_FIXEDTPM | TPMA_OBJECT_FIXEDPARENT,
            .authPolicy = policy ? *policy : empty_policy(),
            .parameters = {.keyedHashDetail = {.scheme = {.scheme = TPM2_ALG_NULL, .details = {}}}},
            .unique = {}};
}

// The elapsed time for messages.
static TimeText since(usec_t start) { return timespan_text(now(CLOCK_MONOTONIC) - start, USEC_PER_MSEC); }

int tpm2_create_primary(Tpm2Context *c, const Tpm2Handle *session, const TPM2B_PUBLIC *key_template,
                        const TPM2B_SENSITIVE_CREATE *sensitive, TPM2B_PUBLIC **ret_public,
                        Tpm2Handle **ret_handle) {
    check(c && key_template);
    log_debug("Creating primary key on TPM.");
    const usec_t start = now(CLOCK_MONOTONIC);
    constexpr TPM2B_SENSITIVE_CREATE nothing = {};
    constexpr TPML_PCR_SELECTION no_registers = {};
    OwnedTpm2Handle handle;
    TRY(tpm2_handle_new(c, Out(handle)));
    FromChip<TPM2B_PUBLIC> public_part;
    TRY_TPM2(sym_Esys_CreatePrimary(c->esys_context, ESYS_TR_RH_OWNER, session_or_password(session),
                                    ESYS_TR_NONE, ESYS_TR_NONE, sensitive ? sensitive : &nothing,
                                    key_template, nullptr, &no_registers, &handle->esys_handle,
                                    Out(public_part), nullptr, nullptr, nullptr),
             "Failed to generate primary key in TPM");
    log_debug("Successfully created primary key on TPM in %s.", since(start).text);
    if (ret_public)
        *ret_public = public_part.release();
    if (ret_handle)
        *ret_handle = handle.release();
    return 0;
}

int tpm2_get_srk(Tpm2Context *c, const Tpm2Handle *session, TPM2B_PUBLIC **ret_public, TPM2B_NAME **ret_name,
                 TPM2B_NAME **ret_qname, Tpm2Handle **ret_handle) {
    return tpm2_index_to_handle(c, TPM2_SRK_HANDLE, session, ret_public, ret_name, ret_qname, ret_handle);
}

// Another process may do the same at this moment; the first one wins.
static int persist_srk(Tpm2Context *c, const Tpm2Handle *session, const Tpm2Handle *key) {
    OwnedTpm2Handle persistent;
    TRY(lasting_handle_new(c, persistent));
    const TSS2_RC code = sym_Esys_EvictControl(c->esys_context, ESYS_TR_RH_OWNER, key->esys_handle,
                                               session_or_password(session), ESYS_TR_NONE, ESYS_TR_NONE,
                                               TPM2_SRK_HANDLE, &persistent->esys_handle);
    return code == TSS2_RC_SUCCESS || code == TPM2_RC_NV_DEFINED
               ? 0
               : log_tpm2_failure(code, "Failed to persist handle");
}

int tpm2_get_or_create_srk(Tpm2Context *c, const Tpm2Handle *session, TPM2B_PUBLIC **ret_public,
                           TPM2B_NAME **ret_name, TPM2B_NAME **ret_qname, Tpm2Handle **ret_handle) {
    if (TRY(tpm2_get_srk(c, session, ret_public, ret_name, ret_qname, ret_handle)) > 0)
        return 0;
    TPM2B_PUBLIC key_template = {.size = sizeof(TPMT_PUBLIC), .publicArea = {}};
    const int r = tpm2_get_best_srk_template(c, &key_template.publicArea);
    if (r < 0)
        return log_debug_errno(r, "Could not get best SRK template: %m");
    OwnedTpm2Handle key;
    TRY(tpm2_create_primary(c, session, &key_template, nullptr, nullptr, Out(key)));
    TRY(persist_srk(c, session, key.get()));
    if (TRY(tpm2_get_srk(c, session, ret_public, ret_name, ret_qname, ret_handle)) == 0)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "SRK we just persisted couldn't be found.");
    return 1;
}

namespace {

// The secret part of a new object, erased afterwards.
struct SensitiveArea {
    explicit SensitiveArea(const TPMS_SENSITIVE_CREATE *sensitive)
        : value{.size = static_cast<UINT16>(sensitive ? sizeof *sensitive : 0), .sensitive = {}} {
        if (sensitive)
            value.sensitive = *sensitive;
    }
    SensitiveArea(const SensitiveArea &) = delete;
    ~SensitiveArea() { explicit_bzero(&value, sizeof value); }
    TPM2B_SENSITIVE_CREATE value;
};

} // namespace

int tpm2_create(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
                const TPMT_PUBLIC *object_template, const TPMS_SENSITIVE_CREATE *sensitive,
                TPM2B_PUBLIC **ret_public, TPM2B_PRIVATE **ret_private) {
    check(c && parent && object_template);
    log_debug("Creating object on TPM.");
    const usec_t start = now(CLOCK_MONOTONIC);
    TPM2B_PUBLIC wanted = {.size = sizeof(TPMT_PUBLIC) - sizeof object_template->unique,
                           .publicArea = *object_template};
    wanted.publicArea.unique = {};
    const SensitiveArea secret(sensitive);
    constexpr TPML_PCR_SELECTION no_registers = {};
    FromChip<TPM2B_PUBLIC> public_part;
    FromChip<TPM2B_PRIVATE> private_part;
    TRY_TPM2(sym_Esys_Create(c->esys_context, parent->esys_handle, session_or_password(session), ESYS_TR_NONE,
                             ESYS_TR_NONE, &secret.value, &wanted, nullptr, &no_registers, Out(private_part),
                             Out(public_part), nullptr, nullptr, nullptr),
             "Failed to generate object in TPM");
    log_debug("Successfully created object on TPM in %s.", since(start).text);
    if (ret_public)
        *ret_public = public_part.release();
    if (ret_private)
        *ret_private = private_part.release();
    return 0;
}

int tpm2_load(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
              const TPM2B_PUBLIC *public_part, const TPM2B_PRIVATE *private_part, Tpm2Handle **ret_handle) {
    check(c && public_part && private_part && ret_handle);
    log_debug("Loading object into TPM.");
    OwnedTpm2Handle handle;
    TRY(tpm2_handle_new(c, Out(handle)));
    const TSS2_RC code = sym_Esys_Load(c->esys_context, parent ? parent->esys_handle : ESYS_TR_RH_OWNER,
                                       session_or_password(session), ESYS_TR_NONE, ESYS_TR_NONE, private_part,
                                       public_part, &handle->esys_handle);
    if (code == TPM2_RC_LOCKOUT)
        return log_debug_errno(synthetic_errno(ENOLCK), "TPM2 device is in dictionary attack lockout mode.");
    if (code != TSS2_RC_SUCCESS)
        return log_tpm2_failure(code, "Failed to load key into TPM");
    *ret_handle = handle.release();
    return 0;
}

int _tpm2_create_loaded(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
                        const TPMT_PUBLIC *object_template, const TPMS_SENSITIVE_CREATE *sensitive,
                        TPM2B_PUBLIC **ret_public, TPM2B_PRIVATE **ret_private, Tpm2Handle **ret_handle) {
    check(c && parent && object_template);
    log_debug("Creating loaded object on TPM.");
    const usec_t start = now(CLOCK_MONOTONIC);
    TPMT_PUBLIC area = *object_template;
    area.unique = {};
    TPM2B_TEMPLATE wanted = {};
    size_t size = 0;
    TRY_TPM2(sym_Tss2_MU_TPMT_PUBLIC_Marshal(&area, wanted.buffer, sizeof wanted.buffer, &size),
             "Failed to marshal public key template");
    wanted.size = static_cast<UINT16>(size);
    const SensitiveArea secret(sensitive);
    OwnedTpm2Handle handle;
    TRY(tpm2_handle_new(c, Out(handle)));
    FromChip<TPM2B_PUBLIC> public_part;
    FromChip<TPM2B_PRIVATE> private_part;
    TRY_TPM2(sym_Esys_CreateLoaded(c->esys_context, parent->esys_handle, session_or_password(session),
                                   ESYS_TR_NONE, ESYS_TR_NONE, &secret.value, &wanted, &handle->esys_handle,
                                   Out(private_part), Out(public_part)),
             "Failed to generate loaded object in TPM");
    log_debug("Successfully created loaded object on TPM in %s.", since(start).text);
    if (ret_public)
        *ret_public = public_part.release();
    if (ret_private)
        *ret_private = private_part.release();
    if (ret_handle)
        *ret_handle = handle.release();
    return 0;
}

int tpm2_create_loaded(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
                       const TPMT_PUBLIC *object_template, const TPMS_SENSITIVE_CREATE *sensitive,
                       TPM2B_PUBLIC **ret_public, TPM2B_PRIVATE **ret_private, Tpm2Handle **ret_handle) {
    check(c && parent && object_template);
    if (tpm2_supports_command(c, TPM2_CC_CreateLoaded))
        return _tpm2_create_loaded(c, parent, session, object_template, sensitive, ret_public, ret_private,
                                   ret_handle);
    FromChip<TPM2B_PUBLIC> public_part;
    FromChip<TPM2B_PRIVATE> private_part;
    OwnedTpm2Handle handle;
    TRY(tpm2_create(c, parent, session, object_template, sensitive, Out(public_part), Out(private_part)));
    TRY(tpm2_load(c, parent, session, public_part.get(), private_part.get(), Out(handle)));
    if (ret_public)
        *ret_public = public_part.release();
    if (ret_private)
        *ret_private = private_part.release();
    if (ret_handle)
        *ret_handle = handle.release();
    return 0;
}

int tpm2_set_auth_binary(Tpm2Context *c, const Tpm2Handle *handle, const TPM2B_AUTH *auth) {
    check(c && handle);
    if (!auth)
        return 0;
    TRY_TPM2(sym_Esys_TR_SetAuth(c->esys_context, handle->esys_handle, auth), "Failed to load PIN in TPM");
    return 0;
}

int tpm2_set_auth(Tpm2Context *c, const Tpm2Handle *handle, const char *pin) {
    check(c && handle);
    if (!pin)
        return 0;
    TPM2B_AUTH auth = {};
    const OnExit erase([&] { explicit_bzero(&auth, sizeof auth); });
    TRY(tpm2_get_pin_auth(TPM2_ALG_SHA256, pin, &auth));
    return tpm2_set_auth_binary(c, handle, &auth);
}
