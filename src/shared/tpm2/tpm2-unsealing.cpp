/*
 * Gets a sealed secret back out of the TPM by replaying, in a policy session, the conditions it
 * was sealed under. tpm2_unseal() opens the parent key, loads the sealed object beneath it and
 * gathers the conditions in a Protection, which stays the same over all attempts.
 * attempt_unsealing() then makes fresh sessions, lets build_sealing_policy() put the conditions
 * into the policy session and asks the chip for the secret. Registers that change meanwhile lead
 * to another attempt with new sessions. Signed register values take a detour through a JSON
 * document, which is searched by the policy digest that the chip itself reports.
 */
#include "shared/tpm2/tpm2-sealing.h"

#include "basic/text/binary-text.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/json/json-value.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-marshalling.h"
#include "shared/tpm2/tpm2-names.h"
#include "shared/tpm2/tpm2-pcr-reading.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-pcrlock-policies.h"
#include "shared/tpm2/tpm2-public-keys.h"
#include "shared/tpm2/tpm2-sessions.h"
#include "shared/tpm2/tpm2-tokens.h"

// Counts restarts, not attempts: with 30 there are up to 31 attempts, since the first one isn't a
// restart.
static constexpr unsigned RESTARTS_MAX = 30;

namespace {

// The key that signs register values, with what the signature document knows it by.
struct SigningKey {
    // Both members stay empty when tpm2_unseal() gets no key. It doesn't accept signed registers
    // then, so nothing reads them.
    TPM2B_PUBLIC key = {};
    PlainBytes fingerprint;
};

// What a secret is bound to, besides a PIN.
struct Protection {
    uint16_t bank;
    // Bit n stands for register n. The values of hash_mask go into the policy directly, those of
    // signed_mask count through a signature. With 0x80 and 0x800, register 7 must be as it was at
    // sealing, while register 11 may have any value that the key has signed.
    uint32_t hash_mask, signed_mask;
    // A reference, so the key has to outlive this object; tpm2_unseal() declares the key first.
    const SigningKey &signing_key;
    JsonVariant *signature;
    const char *pin;
    const Tpm2PCRLockPolicy *pcrlock;
};

} // namespace

static bool same_bytes(const PlainBytes &bytes, const void *data, size_t size) {
    // The sizes are compared first, so that memcmp() doesn't run past the shorter one.
    return bytes.size == size && memcmp(bytes.data.get(), data, size) == 0;
}

// 1: the member is there and holds these bytes in hexadecimal, 0: it isn't or doesn't.
static int member_holds(JsonVariant *element, const char *name, const void *data, size_t size,
                        const char *failure) {
    JsonVariant *member = json_variant_by_key(element, name);
    if (!member)
        return 0;
    PlainBytes bytes;
    // Bad hexadecimal is an error and ends the whole search, whereas a missing or different member
    // just rules this element out.
    const int r = json_variant_unhex(member, Out(bytes.data), &bytes.size);
    return r < 0 ? log_debug_errno(r, "%s: %m", failure) : same_bytes(bytes, data, size);
}

// 1: the element signs this policy for these registers with this key.
static int signs_policy(JsonVariant *element, uint32_t mask, const PlainBytes &fingerprint,
                        const TPM2B_DIGEST &policy) {
    JsonVariant *registers = json_variant_by_key(element, "pcrs");
    if (!registers)
        return 0;
    uint32_t element_mask;
    const int r = tpm2_parse_pcr_json_array(registers, &element_mask);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse JSON PCR mask");
    // The masks must be equal, a subset isn't enough: registers 7 and 11 give 0x880, which an
    // element for 7 alone (0x80) doesn't match. Each comparison runs only if the one before it
    // held, so that bad hexadecimal in an element for other registers does no harm.
    return element_mask == mask &&
           TRY(member_holds(element, "pkfp", fingerprint.data.get(), fingerprint.size,
                            "Failed to decode fingerprint in JSON data")) > 0 &&
           TRY(member_holds(element, "pol", policy.buffer, policy.size,
                            "Failed to decode policy hash JSON data")) > 0;
}

// Walks the array under the bank's name and decodes the first signature that fits. -ENXIO means
// that the document is well formed as far as it was read but has no match, -EINVAL that its
// structure is wrong.
static int find_signature(JsonVariant *document, uint16_t bank, uint32_t mask, const PlainBytes &fingerprint,
                          const TPM2B_DIGEST &policy, PlainBytes &ret) {
    if (!json_variant_is_object(document))
        return log_debug_errno(synthetic_errno(EINVAL), "Signature is not a JSON object.");
    const char *name = tpm2_hash_alg_to_string(bank);
    if (!name)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP), "Don't know PCR bank %u", bank);
    JsonVariant *signatures = json_variant_by_key(document, name);
    if (!signatures)
        return log_debug_errno(synthetic_errno(ENXIO), "Signature lacks data for PCR bank '%s'.", name);
    if (!json_variant_is_array(signatures))
        return log_debug_errno(synthetic_errno(EINVAL), "Bank data is not a JSON array.");
    for (size_t i = 0; i < json_variant_elements(signatures); i++) {
        JsonVariant *element = json_variant_by_index(signatures, i);
        if (!json_variant_is_object(element))
            return log_debug_errno(synthetic_errno(EINVAL), "Bank data element is not a JSON object");
        JsonVariant *signature = json_variant_by_key(element, "sig");
        // An element that fits but has no "sig" is passed over, so a later one can still supply
        // the signature.
        if (TRY(signs_policy(element, mask, fingerprint, policy)) > 0 && signature)
            return json_variant_unbase64(signature, Out(ret.data), &ret.size);
    }
    return log_debug_errno(synthetic_errno(ENXIO),
                           "Couldn't find signature for this PCR bank, PCR index and public key.");
}

// Has the chip check that the key has signed the policy; the ticket proves it.
static int verify_signature(Tpm2Context *c, const Tpm2Handle *key, const PlainBytes &signature,
                            const TPM2B_DIGEST &policy, FromChip<TPMT_TK_VERIFIED> &ret_ticket) {
    // The chip signs and verifies digests, so that the policy's digest is hashed once more.
    TPM2B_DIGEST digest = policy;
    // PolicyAuthorize expects a ticket for the hash of the approved policy followed by the
    // reference. The reference in authorize_signed_registers() is empty, so the hash of the policy
    // alone is the same digest. If a reference came into use there, it would have to be hashed
    // here too.
    TRY(tpm2_digest_many(TPM2_ALG_SHA256, &digest, nullptr, 0, true));
    // Scheme and hash are fixed, so signatures have to be made with an RSA key, PKCS #1 v1.5
    // padding and SHA-256.
    TPMT_SIGNATURE rsa = {.sigAlg = TPM2_ALG_RSASSA,
                          .signature = {.rsassa = {.hash = TPM2_ALG_SHA256, .sig = {}}}};
    TPM2B_PUBLIC_KEY_RSA &bytes = rsa.signature.rsassa.sig;
    // The signature comes from the JSON document and can have any length, while the structure's
    // buffer is fixed. This also keeps the size within the 16 bits it is cast to.
    if (signature.size > sizeof bytes.buffer)
        return log_debug_errno(synthetic_errno(ENOTRECOVERABLE), "Signature larger than buffer.");
    bytes.size = static_cast<UINT16>(signature.size);
    memcpy_safe(bytes.buffer, signature.data.get(), signature.size);
    TRY_TPM2(sym_Esys_VerifySignature(c->esys_context, key->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE,
                                      ESYS_TR_NONE, &digest, &rsa, Out(ret_ticket)),
             "Failed to validate signature in TPM");
    return 0;
}

// Permits every policy that the key has signed, after proof that the registers as they are now have one.
static int authorize_signed_registers(Tpm2Context *c, const Tpm2Handle *session,
                                      const Protection &protection) {
    log_debug("Adding PCR signature policy.");
    log_debug("Loading external key into TPM.");
    OwnedTpm2Handle key;
    TRY(tpm2_handle_new(c, Out(key)));
    // No private part is given, as checking signatures needs the public one alone. The hierarchy
    // matters: for a key loaded under the null hierarchy the chip would give out an empty ticket,
    // which proves nothing to PolicyAuthorize.
    TRY_TPM2(sym_Esys_LoadExternal(c->esys_context, ESYS_TR_NONE, ESYS_TR_NONE, ESYS_TR_NONE, nullptr,
                                   &protection.signing_key.key, ESYS_TR_RH_OWNER, &key->esys_handle),
             "Failed to load public key into TPM");
    FromChip<TPM2B_NAME> key_name;
    // The name is a hash over the key's public area. It is what PolicyAuthorize puts into the
    // policy, which thereby depends on the key and not on register values.
    TRY_TPM2(sym_Esys_TR_GetName(c->esys_context, key->esys_handle, Out(key_name)),
             "Failed to get name of public key from TPM");
    tpm2_log_debug_name(key_name.get(), "Object name");

    constexpr TPM2B_NONCE no_reference = {};
    // Stands in for the ticket when there is no signature. The chip doesn't look at tickets in a
    // trial session, which only calculates a digest; in a real policy session it demands a valid
    // one.
    constexpr TPMT_TK_VERIFIED no_proof = {.tag = TPM2_ST_VERIFIED, .hierarchy = TPM2_RH_OWNER, .digest = {}};
    FromChip<TPM2B_DIGEST> approved;
    FromChip<TPMT_TK_VERIFIED> ticket;
    if (protection.signature) {
        TPML_PCR_SELECTION selection;
        tpm2_tpml_pcr_selection_from_mask(protection.signed_mask, protection.bank, &selection);
        // Puts the current register values into the session, whose digest is then the very policy
        // that must have been signed. The signature is looked up by that digest, so this has to
        // come before the search.
        TRY(tpm2_policy_pcr(c, session, &selection, Out(approved)));
        PlainBytes signature;
        TRY(find_signature(protection.signature, protection.bank, protection.signed_mask,
                           protection.signing_key.fingerprint, *approved, signature));
        TRY(verify_signature(c, key.get(), signature, *approved, ticket));
    }
    // The chip compares the session's digest with the approved one, then sets it back to zeros and
    // extends it with the key's name. Whatever was in the session before is gone from the digest,
    // so the signed register values leave no trace in the final policy.
    TRY_TPM2(sym_Esys_PolicyAuthorize(c->esys_context, session->esys_handle, ESYS_TR_NONE, ESYS_TR_NONE,
                                      ESYS_TR_NONE, approved.get(), &no_reference, key_name.get(),
                                      ticket ? ticket.get() : &no_proof),
             "Failed to push Authorize policy into TPM");
    return tpm2_get_policy_digest(c, session, nullptr);
}

// Takes the steps that tpm2_calculate_sealing_policy() has calculated, in its order.
static int build_sealing_policy(Tpm2Context *c, const Tpm2Handle *session, const Protection &protection,
                                FromChip<TPM2B_DIGEST> &ret_digest) {
    log_debug("Building sealing policy.");
    const uint32_t mask = protection.hash_mask | protection.signed_mask;
    // A bank without usable values is merely logged here. The steps go on, and the chip decides at
    // the end.
    if (mask != 0 && TRY(tpm2_pcr_mask_good(c, protection.bank, mask)) == 0)
        log_debug("Selected TPM2 PCRs are not initialized on this system.");
    // PolicyAuthorize and PolicyAuthorizeNV both start the digest anew, so the second of them
    // would wipe out what the first one had put there.
    if (protection.signed_mask != 0 && protection.pcrlock)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                               "Policies with both signed PCR and pcrlock are currently not supported.");
    // Has to be the first step: the signature covers a policy of registers alone, and any step
    // taken earlier would change the digest and keep it from matching.
    if (protection.signed_mask != 0)
        TRY(authorize_signed_registers(c, session, protection));
    if (const Tpm2PCRLockPolicy *pcrlock = protection.pcrlock) {
        // Matches the registers against the predicted values. The policy that results is the one
        // that the NV index must hold, so PolicyAuthorizeNV comes after it and replaces the digest
        // with one made from the index's name. Predictions can thus change by writing the index,
        // without sealing the secret again.
        TRY(tpm2_policy_super_pcr(c, session, &pcrlock->prediction, pcrlock->algorithm));
        OwnedTpm2Handle index;
        TRY(tpm2_deserialize(c, pcrlock->nv_handle.iov_base, pcrlock->nv_handle.iov_len, Out(index)));
        TRY(tpm2_policy_authorize_nv(c, session, index.get(), nullptr));
    }
    // Comes after the authorizing steps, which would otherwise erase these registers from the
    // digest.
    if (protection.hash_mask != 0) {
        TPML_PCR_SELECTION selection;
        tpm2_tpml_pcr_selection_from_mask(protection.hash_mask, protection.bank, &selection);
        TRY(tpm2_policy_pcr(c, session, &selection, nullptr));
    }
    // Makes the chip demand the sealed object's authorization value with the unseal command.
    // tpm2_unseal() has set it on the handle before.
    if (protection.pin)
        TRY(tpm2_policy_auth_value(c, session, nullptr));
    return tpm2_get_policy_digest(c, session, Out(ret_digest));
}

static int open_parent(Tpm2Context *c, uint16_t primary_alg, const void *srk_buf, size_t srk_buf_size,
                       OwnedTpm2Handle &ret) {
    // A stored key takes precedence; primary_alg isn't looked at then.
    if (srk_buf)
        return tpm2_deserialize(c, srk_buf, srk_buf_size, Out(ret));
    if (primary_alg == 0)
        return log_debug_errno(synthetic_errno(EINVAL), "No SRK or primary alg provided.");
    TPM2B_PUBLIC wanted = {.size = sizeof(TPMT_PUBLIC), .publicArea = {}};
    const int r = tpm2_get_legacy_template(primary_alg, &wanted.publicArea);
    if (r < 0)
        return log_debug_errno(r, "Could not get legacy template: %m");
    // The chip derives primary keys from its seed and the template, so the same template gives the
    // same parent as at sealing time. A template that differed in anything would give another key,
    // under which the object can't be loaded.
    return tpm2_create_primary(c, nullptr, &wanted, nullptr, nullptr, Out(ret));
}

// Loads the sealed object; one that was sealed without a chip has to be imported first.
static int load_sealed(Tpm2Context *c, const Tpm2Handle *parent, const void *blob, size_t blob_size,
                       OwnedTpm2Handle &ret) {
    TPM2B_PUBLIC public_part;
    TPM2B_PRIVATE private_part;
    TPM2B_ENCRYPTED_SECRET seed;
    const int r = tpm2_unmarshal_blob(blob, blob_size, &public_part, &private_part, &seed);
    if (r < 0)
        return log_debug_errno(r, "Could not extract parts from blob: %m");
    // An empty seed means that the private part is already wrapped for this parent and can be
    // loaded as it is.
    if (seed.size > 0) {
        log_debug("Importing key into TPM.");
        // There is no inner encryption; the private part has just the outer wrapping, whose keys
        // come from the seed.
        constexpr TPMT_SYM_DEF_OBJECT no_cipher = {.algorithm = TPM2_ALG_NULL, .keyBits = {}, .mode = {}};
        FromChip<TPM2B_PRIVATE> imported;
        TRY_TPM2(sym_Esys_Import(c->esys_context, parent->esys_handle, ESYS_TR_PASSWORD, ESYS_TR_NONE,
                                 ESYS_TR_NONE, nullptr, &public_part, &private_part, &seed, &no_cipher,
                                 Out(imported)),
                 "Failed to import key into TPM");
        // Importing wraps the private part anew for this parent. Loading needs this version, with
        // the public part unchanged.
        private_part = *imported;
    }
    log_debug("Loading HMAC key into TPM.");
    return tpm2_load(c, parent, nullptr, &public_part, &private_part, Out(ret));
}

static int read_signing_key(const void *pem, size_t pem_size, SigningKey &ret) {
    int r = tpm2_tpm2b_public_from_pem(pem, pem_size, &ret.key);
    if (r < 0)
        return log_debug_errno(r, "Could not create TPMT_PUBLIC: %m");
    r = tpm2_tpm2b_public_to_fingerprint(&ret.key, Out(ret.fingerprint.data), &ret.fingerprint.size);
    return r < 0 ? log_debug_errno(r, "Could not get key fingerprint: %m") : 0;
}

// 1: here is the secret, 0: a register changed on the way. Both sessions are void then: the library takes the
// encryption off one whose command has failed.
static int attempt_unsealing(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *sealed,
                             const Protection &protection, const void *known_policy_hash,
                             size_t known_policy_hash_size, SecretFromChip &ret) {
    // Both are made afresh for each attempt, the encryption session first, because the policy
    // session is set up with its help.
    OwnedTpm2Handle encryption, session;
    // A session that is bound to the secret proves its PIN. Without one to give, the chip would count that as
    // a failure, and refuse it altogether after too many wrong PINs for other secrets.
    TRY(tpm2_make_encryption_session(c, parent, protection.pin ? sealed : nullptr, Out(encryption)));
    TRY(tpm2_make_policy_session(c, parent, encryption.get(), Out(session)));
    FromChip<TPM2B_DIGEST> digest;
    TRY(build_sealing_policy(c, session.get(), protection, digest));
    // Asked here, so that the chip doesn't count a failure.
    if (known_policy_hash_size > 0 &&
        (digest->size != known_policy_hash_size ||
         memcmp(digest->buffer, known_policy_hash, known_policy_hash_size) != 0))
        return log_debug_errno(synthetic_errno(EPERM),
                               "Current policy digest does not match stored policy digest, cancelling TPM2 "
                               "authentication attempt.");
    log_debug("Unsealing HMAC key.");
    // The policy session authorizes the access, the encryption session protects the secret on its
    // way from the chip.
    const TSS2_RC code = sym_Esys_Unseal(c->esys_context, sealed->esys_handle, session->esys_handle,
                                         encryption->esys_handle, ESYS_TR_NONE, Out(ret));
    // PolicyPCR notes the chip's counter of register updates in the session. If the counter has
    // moved by the time of this command, the session is of no more use, though the secret may
    // still be obtainable with a new one.
    if (code == TPM2_RC_PCR_CHANGED)
        return 0;
    return code == TSS2_RC_SUCCESS ? 1 : log_tpm2_failure(code, "Failed to unseal HMAC key in TPM");
}

// On success the caller owns *ret_secret, a heap copy of *ret_secret_size bytes. On failure both
// are left untouched.
int tpm2_unseal(Tpm2Context *c, uint32_t hash_pcr_mask, uint16_t pcr_bank, const void *pubkey,
                size_t pubkey_size, uint32_t pubkey_pcr_mask, JsonVariant *signature, const char *pin,
                const Tpm2PCRLockPolicy *pcrlock_policy, uint16_t primary_alg, const void *blob,
                size_t blob_size, const void *known_policy_hash, size_t known_policy_hash_size,
                const void *srk_buf, size_t srk_buf_size, void **ret_secret, size_t *ret_secret_size) {
    check(c && (blob || blob_size == 0) && ret_secret && ret_secret_size);
    check(known_policy_hash || known_policy_hash_size == 0);
    check(pubkey || (pubkey_size == 0 && pubkey_pcr_mask == 0));
    check(TPM2_PCR_MASK_VALID(hash_pcr_mask) && TPM2_PCR_MASK_VALID(pubkey_pcr_mask));
    if (blob_size == 0) // tokens of disks come from anywhere
        return log_debug_errno(synthetic_errno(EBADMSG), "There is no sealed key.");
    const usec_t start = now(CLOCK_MONOTONIC);
    // UINT16_MAX asks for a choice of bank, which takes the registers of both masks into account,
    // as they share one bank.
    if (pcr_bank == UINT16_MAX)
        TRY(tpm2_get_best_pcr_bank(c, hash_pcr_mask | pubkey_pcr_mask, &pcr_bank));
    OwnedTpm2Handle parent, sealed;
    TRY(open_parent(c, primary_alg, srk_buf, srk_buf_size, parent));
    TRY(load_sealed(c, parent.get(), blob, blob_size, sealed));
    SigningKey signing_key;
    if (pubkey)
        TRY(read_signing_key(pubkey, pubkey_size, signing_key));
    // Has to precede the first attempt: with a PIN, the encryption session is bound to this object
    // and the policy asks for its authorization value.
    TRY(tpm2_set_auth(c, sealed.get(), pin));

    const Protection protection = {pcr_bank,  hash_pcr_mask, pubkey_pcr_mask, signing_key,
                                   signature, pin,           pcrlock_policy};
    SecretFromChip secret;
    // Runs from 30 down to 0. The check for 0 comes after the attempt, so the last permitted
    // restart is still carried out before giving up.
    for (unsigned restarts = RESTARTS_MAX;; restarts--) {
        if (TRY(attempt_unsealing(c, parent.get(), sealed.get(), protection, known_policy_hash,
                                  known_policy_hash_size, secret)) > 0)
            break;
        if (restarts == 0)
            return log_tpm2_failure(TPM2_RC_PCR_CHANGED, "Failed to unseal HMAC key in TPM");
        log_debug(
            "A PCR value changed during the TPM2 policy session, restarting HMAC key unsealing (%u tries "
            "left).",
            restarts);
    }
    void *copy = memdup(secret->buffer, secret->size);
    if (!copy)
        return log_oom_debug();
    *ret_secret = copy;
    *ret_secret_size = secret->size;
    log_debug("Completed TPM2 key unsealing in %s.", timespan_text(now(CLOCK_MONOTONIC) - start, 1).text);
    return 0;
}
