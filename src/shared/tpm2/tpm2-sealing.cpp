/*
 * Makes a fresh random secret, has the chip seal it below a parent key and returns both the secret
 * and the sealed blob. tpm2_seal() drives it all: it feeds the kernel's random pool from the chip,
 * draws the secret and picks a parent, then seal_below() does the sealing over an encrypted
 * session. The parent is either a key found by its handle, which is also returned in serialized
 * form, or one derived from a template. Whether the caller asks for the serialized parent decides
 * between the two.
 */
#include "shared/tpm2/tpm2-sealing.h"

#include "basic/files/making-and-removing.h"
#include "basic/random/random-source.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/tpm2/tpm2-digests.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-marshalling.h"
#include "shared/tpm2/tpm2-sessions.h"

#include <algorithm>
#include <unistd.h>

static constexpr size_t SECRET_SIZE = 32;
static constexpr char ENTROPY_TAKEN[] = "/run/corvane/tpm-rng-credited";

// The chip is a source of randomness that the kernel gets nothing from otherwise. Once in a boot is enough.
static void feed_random_pool(Tpm2Context *c) {
    // The marker lies in /run, which starts empty at each boot, so finding it means that this boot
    // has had its share.
    if (access(ENTROPY_TAKEN, F_OK) >= 0) {
        log_debug("Not adding TPM2 entropy to the kernel random pool again.");
        return;
    }
    if (errno != ENOENT)
        log_debug_errno(errno, "Failed to detect if '%s' exists, ignoring: %m", ENTROPY_TAKEN);

    const usec_t start = now(CLOCK_MONOTONIC);
    size_t done = 0;
    // The chip may return fewer bytes than asked for, so progress counts what came. A pool of 256
    // bytes takes 8 rounds if each answer has the full 32.
    for (size_t wanted = random_pool_size(); done < wanted;) {
        FromChip<TPM2B_DIGEST> random;
        const TSS2_RC code =
            sym_Esys_GetRandom(c->esys_context, ESYS_TR_NONE, ESYS_TR_NONE, ESYS_TR_NONE,
                               static_cast<UINT16>(std::min(wanted - done, size_t(32))), Out(random));
        if (code != TSS2_RC_SUCCESS) {
            log_debug("Failed to acquire entropy from TPM: %s", sym_Tss2_RC_Decode(code));
            return;
        }
        // An empty answer would leave done unchanged, and the loop could go on forever.
        if (random->size == 0) {
            log_debug("Zero-sized entropy returned from TPM.");
            return;
        }
        const int r = random_write_entropy(-1, random->buffer, random->size, false);
        if (r < 0) {
            log_debug_errno(r, "Failed wo write entropy to kernel: %m");
            return;
        }
        done += random->size;
    }
    log_debug("Added %zu bytes of TPM2 entropy to the kernel random pool in %s.", done,
              timespan_text(now(CLOCK_MONOTONIC) - start, 1).text);
    // Reached only when the pool got its full amount. The early returns above leave no marker, so
    // the next sealing tries again.
    const int r = touch(ENTROPY_TAKEN);
    if (r < 0)
        log_debug_errno(r, "Failed to touch '%s', ignoring: %m", ENTROPY_TAKEN);
}

// The lasting key behind a handle, usually the storage root key.
static int find_parent(Tpm2Context *c, TPM2_HANDLE handle, FromChip<TPM2B_PUBLIC> &ret_public,
                       OwnedTpm2Handle &ret_parent) {
    // The storage root key is created if it is missing. A key under another handle has to exist
    // already.
    if (handle == 0 || handle == TPM2_SRK_HANDLE)
        return tpm2_get_or_create_srk(c, nullptr, Out(ret_public), nullptr, nullptr, Out(ret_parent));
    // The top byte of a handle tells its type: 0x81000001 >> 24 is 0x81, a persistent object, and
    // 0x80 marks transient ones. Registers, NV indexes and sessions have other types and can't be
    // parents.
    if (handle >> TPM2_HR_SHIFT != TPM2_HT_TRANSIENT && handle >> TPM2_HR_SHIFT != TPM2_HT_PERSISTENT)
        return log_debug_errno(synthetic_errno(EINVAL),
                               "Seal key handle 0x%x is neither transient nor persistent.", handle);
    // Zero means that the lookup worked but found nothing. That becomes an error here, since there
    // is nothing to seal below.
    if (TRY(tpm2_index_to_handle(c, handle, nullptr, Out(ret_public), nullptr, nullptr, Out(ret_parent))) ==
        0)
        return log_debug_errno(synthetic_errno(ENOENT), "No handle found at index 0x%x", handle);
    return 0;
}

// A key that the chip derives from a template, always the same one.
static int make_legacy_parent(Tpm2Context *c, FromChip<TPM2B_PUBLIC> &ret_public,
                              OwnedTpm2Handle &ret_parent) {
    // ECC goes first, and RSA is used only if the chip doesn't support the ECC parameters. The
    // same algorithm is needed later to derive this parent again.
    for (const TPMI_ALG_PUBLIC algorithm : {TPM2_ALG_ECC, TPM2_ALG_RSA}) {
        TPM2B_PUBLIC wanted = {.size = sizeof(TPMT_PUBLIC), .publicArea = {}};
        TRY(tpm2_get_legacy_template(algorithm, &wanted.publicArea));
        if (tpm2_test_parms(c, algorithm, &wanted.publicArea.parameters))
            return tpm2_create_primary(c, nullptr, &wanted, nullptr, Out(ret_public), Out(ret_parent));
    }
    return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                           "TPM does not support either ECC or RSA legacy template.");
}

static int seal_below(Tpm2Context *c, const Tpm2Handle *parent, const TPM2B_DIGEST *policy,
                      const TPMS_SENSITIVE_CREATE &secret, PlainBytes &ret_blob) {
    OwnedTpm2Handle session;
    // With the parent's key behind this session, the secret inside the create command reaches the
    // chip encrypted.
    TRY(tpm2_make_encryption_session(c, parent, nullptr, Out(session)));
    const TPMT_PUBLIC wanted = sealed_object_template(policy);
    FromChip<TPM2B_PUBLIC> public_part;
    FromChip<TPM2B_PRIVATE> private_part;
    TRY(tpm2_create(c, parent, session.get(), &wanted, &secret, Out(public_part), Out(private_part)));
    log_debug("Marshalling private and public part of HMAC key.");
    const int r =
        tpm2_marshal_blob(public_part.get(), private_part.get(), nullptr, Out(ret_blob.data), &ret_blob.size);
    return r < 0 ? log_debug_errno(r, "Could not create sealed blob: %m") : 0;
}

int tpm2_seal(Tpm2Context *c, uint32_t seal_key_handle, const TPM2B_DIGEST *policy, const char *pin,
              void **ret_secret, size_t *ret_secret_size, void **ret_blob, size_t *ret_blob_size,
              uint16_t *ret_primary_alg, void **ret_srk_buf, size_t *ret_srk_buf_size) {
    check(c && ret_secret && ret_secret_size && ret_blob && ret_blob_size);
    check(!ret_srk_buf || ret_srk_buf_size);
    const usec_t start = now(CLOCK_MONOTONIC);
    TPMS_SENSITIVE_CREATE sealed = {};
    // Runs on each way out, errors included, so that neither the secret nor the PIN's auth value
    // stays on the stack. It has to be set up before either is filled in.
    const OnExit erase([&] { explicit_bzero(&sealed, sizeof sealed); });
    if (pin)
        TRY(tpm2_get_pin_auth(TPM2_ALG_SHA256, pin, &sealed.userAuth));
    // Comes before the secret is drawn, so that the chip's bytes can already count for it. A
    // failure in there doesn't stop the sealing.
    feed_random_pool(c);
    log_debug("Generating secret key data.");
    sealed.data.size = SECRET_SIZE;
    const int r = crypto_random_bytes(sealed.data.buffer, SECRET_SIZE);
    if (r < 0)
        return log_debug_errno(r, "Failed to generate secret key: %m");

    FromChip<TPM2B_PUBLIC> parent_public;
    OwnedTpm2Handle parent;
    if (ret_srk_buf) {
        TRY(find_parent(c, seal_key_handle, parent_public, parent));
    } else {
        if (seal_key_handle != 0)
            log_debug(
                "Using primary alg sealing, but seal key handle also provided; ignoring seal key handle.");
        TRY(make_legacy_parent(c, parent_public, parent));
    }
    PlainBytes blob, serialized_parent;
    TRY(seal_below(c, parent.get(), policy, sealed, blob));
    SecretBytes secret;
    // The caller needs a copy of its own, because sealed is erased on return.
    secret.data.reset(memdup(sealed.data.buffer, SECRET_SIZE));
    if (!secret.data)
        return log_oom_debug();
    log_debug("Completed TPM2 key sealing in %s.", timespan_text(now(CLOCK_MONOTONIC) - start, 1).text);

    // All that can fail is done before the first output is written, so on an error the caller's
    // pointers are untouched.
    if (ret_srk_buf) {
        FromChip<void> serialized;
        TRY(tpm2_serialize(c, parent.get(), Out(serialized), &serialized_parent.size));
        serialized_parent.data.reset(memdup(serialized.get(), serialized_parent.size));
        if (!serialized_parent.data)
            return log_oom_debug();
        *ret_srk_buf = serialized_parent.data.release();
        *ret_srk_buf_size = serialized_parent.size;
    }
    *ret_secret = secret.data.release();
    *ret_secret_size = SECRET_SIZE;
    *ret_blob = blob.data.release();
    *ret_blob_size = blob.size;
    if (ret_primary_alg)
        *ret_primary_alg = parent_public->publicArea.type;
    return 0;
}
