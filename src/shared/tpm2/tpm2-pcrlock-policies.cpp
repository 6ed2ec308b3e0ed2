/*
 * Finds the policy file, reads its JSON into a Tpm2PCRLockPolicy and releases such a policy again.
 * Loading goes from the search to the parser and then through policy_fields, which fills the
 * members, and ends by turning the raw pcrValues into the prediction. A loaded policy owns its
 * buffers and its JSON, so the caller has to give it to tpm2_pcrlock_policy_done() in the end.
 */
#include "shared/tpm2/tpm2-pcrlock-policies.h"

#include "basic/files/file-search.h"
#include "basic/io/io-vectors.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "shared/json/json-fields.h"
#include "shared/json/json-read.h"
#include "shared/json/json-value.h"
#include "shared/tpm2/tpm2-names.h"

#include <fcntl.h>
#include <initializer_list>
#include <stddef.h>

// This also runs on a half-filled policy when loading fails, so members that weren't reached have
// to be zero.
void tpm2_pcrlock_policy_done(Tpm2PCRLockPolicy *policy) {
    check(policy);
    policy->prediction_json = json_variant_unref(policy->prediction_json);
    tpm2_pcr_prediction_done(&policy->prediction);
    for (struct iovec *bytes : {&policy->nv_handle, &policy->nv_public, &policy->srk_handle,
                                &policy->pin_public, &policy->pin_private})
        iovec_done(bytes);
}

int tpm2_pcrlock_search_file(const char *path, FILE **ret_file, char **ret_path) {
    if (!path)
        path = "pcrlock.json";
    // The directories are one string with a NUL after each; the literal's own final NUL ends the
    // list. Without ret_file no open mode is passed, as only the path is wanted.
    const int r = search_and_fopen_nulstr(path, ret_file ? "re" : nullptr, nullptr,
                                          "/run/corvane\0/var/lib/corvane\0", ret_file, ret_path);
    return r < 0 ? log_debug_errno(r, "Failed to find TPM2 pcrlock policy file '%s': %m", path) : 0;
}

static int json_dispatch_tpm2_algorithm(const char *, JsonVariant *variant, JsonDispatchFlags flags,
                                        void *target) {
    const char *name = json_variant_string(variant);
    const int algorithm = tpm2_hash_alg_from_string(name);
    // This has to be tested before the cast, since a negative error cut to 16 bits would look like
    // the number of an algorithm.
    if (algorithm < 0)
        return json_log(variant, flags, synthetic_errno(EINVAL), "Invalid hash algorithm: %s", or_none(name));
    *static_cast<uint16_t *>(target) = static_cast<uint16_t>(algorithm);
    return 0;
}

// The handler gets the member as an untyped pointer, so its type has to be the one that the
// handler writes.
#define FIELD(name, type, dispatch, member)                                                                  \
    { name, type, dispatch, offsetof(Tpm2PCRLockPolicy, member), JSON_MANDATORY }
// pcrValues is only kept as JSON at this point. Decoding it takes the bank, and the fields of a
// JSON object may come in any order. The empty entry ends the table.
static constexpr JsonDispatch policy_fields[] = {
    FIELD("pcrBank", JSON_VARIANT_STRING, json_dispatch_tpm2_algorithm, algorithm),
    FIELD("pcrValues", JSON_VARIANT_ARRAY, json_dispatch_variant, prediction_json),
    FIELD("nvIndex", JSON_VARIANT_UNSIGNED, json_dispatch_uint32, nv_index),
    FIELD("nvHandle", JSON_VARIANT_STRING, json_dispatch_unbase64_iovec, nv_handle),
    FIELD("nvPublic", JSON_VARIANT_STRING, json_dispatch_unbase64_iovec, nv_public),
    FIELD("srkHandle", JSON_VARIANT_STRING, json_dispatch_unbase64_iovec, srk_handle),
    FIELD("pinPublic", JSON_VARIANT_STRING, json_dispatch_unbase64_iovec, pin_public),
    FIELD("pinPrivate", JSON_VARIANT_STRING, json_dispatch_unbase64_iovec, pin_private),
    {}};

int tpm2_pcrlock_policy_load(const char *path, Tpm2PCRLockPolicy *ret_policy) {
    check(ret_policy);
    OwnedStream file;
    OwnedString found;
    int r = tpm2_pcrlock_search_file(path, Out(file), Out(found));
    // A missing file isn't an error: the caller gets a zeroed policy and 0. Other failures leave
    // *ret_policy untouched.
    if (r == -ENOENT) {
        *ret_policy = {};
        return 0;
    }
    if (r < 0)
        return log_error_errno(r, "Failed to load TPM2 pcrlock policy file: %m");
    OwnedJson document;
    r = json_parse_file_at(file.get(), AT_FDCWD, found.get(), {}, Out(document), nullptr, nullptr);
    if (r < 0)
        return log_error_errno(r, "Failed to parse existing pcrlock policy file '%s': %m", found.get());

    Tpm2PCRLockPolicy policy = {};
    OnExit release([&] { tpm2_pcrlock_policy_done(&policy); });
    TRY(json_dispatch_full(document.get(), policy_fields, nullptr, JSON_LOG, &policy, nullptr));
    TRY(tpm2_pcr_prediction_from_json(&policy.prediction, policy.algorithm, policy.prediction_json));
    // The copy below hands the pointers to the caller. If the release still ran, they would point
    // to freed memory.
    release.dismiss();
    *ret_policy = policy;
    return 1;
}
