/*
 * Calculates with SHA-256 what a policy session on the chip would arrive at. Most steps go through
 * extend_by_command(), which hashes the old digest, the command's code and its subject into the
 * new digest; PolicyPCR does the same with a buffer of its own. Steps about a key or a storage
 * index first need its name, which is made from the marshalled public area.
 * tpm2_calculate_sealing_policy() chains the steps, and as they build on one another, their order
 * is part of the result. A digest that is to be extended must already have its size of 32 bytes.
 */
#include "shared/tpm2/tpm2-policy-digests.h"

#include "basic/io/io-vectors.h"
#include "basic/text/binary-text.h"
#include "fundamental/check.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/sha256-digest.h"
#include "fundamental/text-basics.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-libraries.h"
#include "shared/tpm2/tpm2-marshalling.h"
#include "shared/tpm2/tpm2-pcr-values.h"
#include "shared/tpm2/tpm2-pcrlock-policies.h"

#include <algorithm>
#include <span>

// Callers see the same -ENOTRECOVERABLE for each failure of the library; its own code survives
// only as text in the log.
static int marshalling_failed(int level, const char *what, TSS2_RC code) {
    return log_full_errno(level, synthetic_errno(ENOTRECOVERABLE), "Failed to marshal %s: %s", what,
                          sym_Tss2_RC_Decode(code));
}

// An object's name is the hash of its public area behind the number of the hash algorithm.
static int name_of_area(const void *area, size_t size, const char *what, TPM2B_NAME &ret) {
    const struct iovec data = iovec_of(area, size);
    TPM2B_DIGEST digest = {};
    TRY(tpm2_digest_many(TPM2_ALG_SHA256, &digest, &data, 1, false));
    TPMT_HA hash = {.hashAlg = TPM2_ALG_SHA256, .digest = {}};
    memcpy(hash.digest.sha256, digest.buffer, sizeof hash.digest.sha256);
    TPM2B_NAME name = {};
    size_t written = 0;
    // This writes the algorithm as two bytes, 00 0b for SHA-256, and then the 32 bytes of the
    // digest, so a name is 34 bytes long.
    const TSS2_RC code = sym_Tss2_MU_TPMT_HA_Marshal(&hash, name.name, sizeof name.name, &written);
    if (code != TSS2_RC_SUCCESS)
        return marshalling_failed(LOG_DEBUG, what, code);
    name.size = static_cast<uint16_t>(written);
    ret = name;
    return 0;
}

// The marshalling function is passed as a reference to the library's function pointer, so the
// pointer is read at the time of the call, after require_tpm2_libraries() has run.
template <auto &marshal, typename Public>
static int calculate_name(const Public *object, const char *what, const char *what_name, TPM2B_NAME *ret) {
    check(object && ret);
    TRY(require_tpm2_libraries());
    // name_of_area() hashes with SHA-256 only. For an object with another nameAlg it would give a
    // name that differs from the chip's.
    if (object->nameAlg != TPM2_ALG_SHA256)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Unsupported nameAlg: 0x%x", object->nameAlg);
    // The marshalled form has no padding and holds only the used part of each buffer, so the size
    // of the structure is room enough.
    uint8_t area[sizeof *object];
    size_t size = 0;
    const TSS2_RC code = marshal(object, area, sizeof area, &size);
    if (code != TSS2_RC_SUCCESS)
        return marshalling_failed(LOG_DEBUG, what, code);
    TRY(name_of_area(area, size, what_name, *ret));
    return 0;
}

int tpm2_calculate_pubkey_name(const TPMT_PUBLIC *public_key, TPM2B_NAME *ret_name) {
    TRY(calculate_name<sym_Tss2_MU_TPMT_PUBLIC_Marshal>(public_key, "public key", "key name", ret_name));
    tpm2_log_debug_name(ret_name, "Calculated public key name");
    return 0;
}

// The attributes are part of what is hashed, so an index changes its name when one of them
// changes, such as TPMA_NV_WRITTEN at the first write.
int tpm2_calculate_nv_index_name(const TPMS_NV_PUBLIC *nvpublic, TPM2B_NAME *ret_name) {
    TRY(calculate_name<sym_Tss2_MU_TPMS_NV_PUBLIC_Marshal>(nvpublic, "NV index", "NV index name", ret_name));
    tpm2_log_debug_name(ret_name, "Calculated NV index name");
    return 0;
}

namespace {

// A policy command, whose code goes into the digest before what the command is about.
struct PolicyCommand {
    const char *name;
    TPM2_CC code;
    int log_level;
};
// A failure in PolicyOR is logged as an error, in the other commands only for debugging.
constexpr PolicyCommand auth_value = {"PolicyAuthValue command", TPM2_CC_PolicyAuthValue, LOG_DEBUG},
                        authorize = {"PolicyAuthorize command", TPM2_CC_PolicyAuthorize, LOG_DEBUG},
                        authorize_nv = {"PolicyAuthorizeNV command", TPM2_CC_PolicyAuthorizeNV, LOG_DEBUG},
                        either = {"PolicyOR command", TPM2_CC_PolicyOR, LOG_ERR};

} // namespace

// The new digest is the hash of the old digest, the four bytes of the code and the subjects, in
// the order given. Subjects aren't copied, only pointed to, so their buffers have to last until
// this returns.
static int extend_by_command(TPM2B_DIGEST *digest, const PolicyCommand &command,
                             std::span<const struct iovec> subjects) {
    check(digest && digest->size == SHA256_DIGEST_SIZE);
    const int r = dlopen_tpm2();
    if (r < 0)
        return log_full_errno(command.log_level, r, "TPM2 support not installed: %m");
    uint8_t code[sizeof command.code];
    size_t size = 0;
    const TSS2_RC failure = sym_Tss2_MU_TPM2_CC_Marshal(command.code, code, sizeof code, &size);
    if (failure != TSS2_RC_SUCCESS)
        return marshalling_failed(command.log_level, command.name, failure);
    if (size != sizeof code)
        return log_full_errno(command.log_level, synthetic_errno(ENOTRECOVERABLE),
                              "Offset 0x%zx wrong after marshalling %s", size, command.name);
    // The code takes the first place, and the rest is enough for the eight branches of the largest
    // PolicyOR. The check has to stay ahead of the copy, which has no limit of its own.
    struct iovec data[1 + TPM2_POLICY_BRANCHES_MAX] = {iovec_of(code, size)};
    check(subjects.size() <= TPM2_POLICY_BRANCHES_MAX);
    std::ranges::copy(subjects, data + 1);
    return tpm2_digest_many(TPM2_ALG_SHA256, digest, data, 1 + subjects.size(), true);
}

int tpm2_calculate_policy_auth_value(TPM2B_DIGEST *digest) {
    // Nothing but the code goes in. The digest demands an authorization value but doesn't depend
    // on which one, so it is the same for each PIN.
    TRY(extend_by_command(digest, auth_value, {}));
    tpm2_log_debug_digest(digest, "PolicyAuthValue calculated digest");
    return 0;
}

int tpm2_calculate_policy_authorize_nv(const TPM2B_NV_PUBLIC *public_info, TPM2B_DIGEST *digest) {
    check(public_info);
    // The change is made in a copy, so the caller's structure stays as it is. Without the added
    // bit the name would be that of an index not yet written, and the digest wouldn't match once
    // the policy is stored.
    TPMS_NV_PUBLIC written = public_info->nvPublic;
    written.attributes |= TPMA_NV_WRITTEN; // as it will be once the policy is in there
    TPM2B_NAME name;
    TRY(tpm2_calculate_nv_index_name(&written, &name));
    TRY(extend_by_command(digest, authorize_nv, {{iovec_of(name.name, name.size)}}));
    tpm2_log_debug_digest(digest, "PolicyAuthorizeNV calculated digest");
    return 0;
}

int tpm2_calculate_policy_pcr(const Tpm2PCRValue *pcr_values, size_t n_pcr_values, TPM2B_DIGEST *digest) {
    check(digest && digest->size == SHA256_DIGEST_SIZE);
    TRY(require_tpm2_libraries());
    TPML_PCR_SELECTION selection;
    OwnedBlock<TPM2B_DIGEST> values;
    size_t n_values;
    const int r =
        tpm2_tpml_pcr_selection_from_pcr_values(pcr_values, n_pcr_values, &selection, Out(values), &n_values);
    if (r < 0)
        return log_debug_errno(r, "Could not convert PCR values to TPML_PCR_SELECTION: %m");
    TPM2B_DIGEST all_values = {};
    // The values are first hashed among themselves, in the order of the list. The false starts a
    // new hash, where true would continue from the digest that is passed.
    TRY(tpm2_digest_many_digests(TPM2_ALG_SHA256, &all_values, values.get(), n_values, false));

    uint8_t command[sizeof(TPM2_CC) + sizeof selection];
    size_t size = 0;
    TRY_TPM2(sym_Tss2_MU_TPM2_CC_Marshal(TPM2_CC_PolicyPCR, command, sizeof command, &size),
             "Failed to marshal PolicyPCR command");
    // size carries on from the call before: it is 4 after the code, so the selection lands right
    // behind it. Set back to 0, it would overwrite the code.
    TRY_TPM2(sym_Tss2_MU_TPML_PCR_SELECTION_Marshal(&selection, command, sizeof command, &size),
             "Failed to marshal PCR selection");
    const struct iovec data[] = {iovec_of(command, size), iovec_of(all_values.buffer, all_values.size)};
    // This hashes the old digest, the code, the selection and the hash of the values, in that
    // order. Both the choice of registers and their contents are thus bound.
    TRY(tpm2_digest_many(TPM2_ALG_SHA256, digest, data, ELEMENTSOF(data), true));
    tpm2_log_debug_digest(digest, "PolicyPCR calculated digest");
    return 0;
}

int tpm2_calculate_policy_authorize(const TPM2B_PUBLIC *public_key, const TPM2B_DIGEST *policy_ref,
                                    TPM2B_DIGEST *digest) {
    check(public_key && digest && digest->size == SHA256_DIGEST_SIZE);
    TPM2B_NAME name;
    TRY(tpm2_calculate_pubkey_name(&public_key->publicArea, &name));
    *digest = empty_policy();
    // The name was calculated before the digest was reset, so a key that is turned down leaves
    // *digest as it was.
    TRY(extend_by_command(digest, authorize, {{iovec_of(name.name, name.size)}}));
    // The second hash is made even without a policy_ref, then over the digest alone.
    // PolicyAuthorize on the chip hashes twice in any case, so skipping it for NULL would give
    // another digest.
    TRY(tpm2_digest_many_digests(TPM2_ALG_SHA256, digest, policy_ref, policy_ref ? 1 : 0, true));
    tpm2_log_debug_digest(digest, "PolicyAuthorize calculated digest");
    return 0;
}

// The branches are hashed in the order given, so the same ones in another order give another
// digest. With two of them the input is 32 zero bytes, 4 of code and 2 * 32 of branches, 100 in
// all. digest must not be one of the branches: it is reset before they are read.
int tpm2_calculate_policy_or(const TPM2B_DIGEST *branches, size_t n_branches, TPM2B_DIGEST *digest) {
    check((branches || n_branches == 0) && digest && digest->size == SHA256_DIGEST_SIZE);
    if (n_branches == 0)
        return -EINVAL;
    if (n_branches > TPM2_POLICY_BRANCHES_MAX)
        return -E2BIG;
    if (n_branches == 1)
        log_warning("PolicyOR with a single branch submitted, this is weird.");
    struct iovec data[TPM2_POLICY_BRANCHES_MAX];
    for (size_t i = 0; i < n_branches; i++) {
        data[i] = iovec_of(branches[i].buffer, branches[i].size);
        log_policy_branch("OR Branch", i, branches[i]);
    }
    *digest = empty_policy();
    TRY(extend_by_command(digest, either, {data, n_branches}));
    tpm2_log_debug_digest(digest, "PolicyOR calculated digest");
    return 0;
}

void log_policy_branch(const char *what, size_t number, const TPM2B_DIGEST &digest) {
    if (log_get_max_level() < LOG_DEBUG)
        return;
    const OwnedString text(hexmem(digest.buffer, digest.size));
    log_debug("%s #%zu: %s", what, number, or_none(text.get()));
}

// The order of the steps is fixed, and the session that unseals has to take the same one. The
// signed policy comes first because it starts the digest over and would wipe out earlier steps.
// With nothing to bind to, the digest stays as the caller passed it, so it should begin as
// empty_policy(). After an error it may already contain some of the steps and is of no use.
int tpm2_calculate_sealing_policy(const Tpm2PCRValue *pcr_values, size_t n_pcr_values,
                                  const TPM2B_PUBLIC *public_key, bool use_pin,
                                  const Tpm2PCRLockPolicy *pcrlock_policy, TPM2B_DIGEST *digest) {
    check((pcr_values || n_pcr_values == 0) && digest);
    if (public_key && pcrlock_policy)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                               "Policies with both signed PCR and pcrlock are currently not supported.");
    if (public_key)
        TRY(tpm2_calculate_policy_authorize(public_key, nullptr, digest));
    if (pcrlock_policy) {
        TPM2B_NV_PUBLIC index;
        // The public area comes from the nvPublic of the policy file, so no chip has to be asked.
        TRY(tpm2_unmarshal_nv_public(pcrlock_policy->nv_public.iov_base, pcrlock_policy->nv_public.iov_len,
                                     &index));
        TRY(tpm2_calculate_policy_authorize_nv(&index, digest));
    }
    // Without registers the step is left out. Hashing an empty selection would still change the
    // digest.
    if (n_pcr_values > 0)
        TRY(tpm2_calculate_policy_pcr(pcr_values, n_pcr_values, digest));
    if (use_pin)
        TRY(tpm2_calculate_policy_auth_value(digest));
    return 0;
}
