/*
 * Keeps, compares and converts the sets of values that registers may hold. A record has one place
 * for each bank, fixed by the table of banks, and size 0 in a place means that the value isn't
 * known for that bank. Hashing and ordering cover all places, so a set holds no two identical
 * records, while equality and JSON look at one bank at a time. Records read from JSON have a
 * single bank filled, and belong to their set once it has accepted them.
 */
#include "shared/tpm2/tpm2-pcr-predictions.h"

#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-value.h"

#include <algorithm>

// The position here is the index into the hash array of a record, so the order must be the same
// for all code that fills or reads records.
static constexpr TPMI_ALG_HASH banks[TPM2_HASH_ALGORITHMS_MAX] = {TPM2_ALG_SHA1, TPM2_ALG_SHA256,
                                                                  TPM2_ALG_SHA384, TPM2_ALG_SHA512};

// The place of a bank in a record, or -EINVAL.
static ssize_t place_of_bank(TPMI_ALG_HASH alg) {
    const auto found = std::ranges::find(banks, alg);
    return found == banks + TPM2_HASH_ALGORITHMS_MAX ? -EINVAL : found - banks;
}

TPM2B_DIGEST *tpm2_pcr_prediction_result_get_hash(Tpm2PCRPredictionResult *result, TPMI_ALG_HASH alg) {
    check(result);
    const ssize_t place = place_of_bank(alg);
    return place >= 0 && result->hash[place].size > 0 ? &result->hash[place] : nullptr;
}

// Only the bytes go in, not the sizes or places. Records that compare equal still hash equal, and
// the comparison tells apart those that merely collide.
static void hash_result(const Tpm2PCRPredictionResult *result, SiphashState *state) {
    for (const TPM2B_DIGEST &digest : result->hash)
        siphash24_compress(digest.buffer, digest.size, state);
}

// The common length decides first, then the shorter digest sorts first: 20 bytes against 32 that
// begin with the same 20 give -12. The 16-bit sizes are promoted to int, so the subtraction can't
// overflow.
static int compare_digests(const TPM2B_DIGEST &a, const TPM2B_DIGEST &b) {
    const int order = memcmp(a.buffer, b.buffer, std::min(a.size, b.size));
    return order != 0 ? order : a.size - b.size;
}

static int compare_results(const Tpm2PCRPredictionResult *a, const Tpm2PCRPredictionResult *b) {
    for (size_t i = 0; i < TPM2_HASH_ALGORITHMS_MAX; i++)
        if (const int order = compare_digests(a->hash[i], b->hash[i]); order != 0)
            return order;
    return 0;
}

static void free_result(Tpm2PCRPredictionResult *result) { free(result); }

const hash_ops tpm2_pcr_prediction_result_hash_ops =
    typed_hash_ops<hash_result, compare_results, free_result>;

// Frees the sets but leaves the pcrs mask as it is.
void tpm2_pcr_prediction_done(Tpm2PCRPrediction *prediction) {
    check(prediction);
    for (OrderedSet *&results : prediction->results)
        results = set_free(results);
}

static bool has_counterparts(const OrderedSet *results, const OrderedSet *others, TPMI_ALG_HASH alg) {
    for (const auto *result : values<Tpm2PCRPredictionResult>(results)) {
        // A record that is the same in all banks needs no scan. The lookup misses records that
        // agree in this bank but differ in another, so those are searched for one by one.
        if (set_contains(others, result))
            continue;
        const TPM2B_DIGEST *digest = tpm2_pcr_prediction_result_get_hash(result, alg);
        bool found = false;
        for (const auto *other : values<Tpm2PCRPredictionResult>(others)) {
            const TPM2B_DIGEST *other_digest = tpm2_pcr_prediction_result_get_hash(other, alg);
            // If either digest is missing, the pointers are compared, which is true only when both
            // are null: unknown matches unknown, but never a known value.
            found |= digest && other_digest ? compare_digests(*digest, *other_digest) == 0
                                            : digest == other_digest;
        }
        if (!found)
            return false;
    }
    return true;
}

// Each direction alone proves only a subset: {A} has all its counterparts in {A, B}, but B has
// none in {A}. How often a digest occurs in the bank doesn't matter. A bank without a place makes
// two different objects unequal.
bool tpm2_pcr_prediction_equal(const Tpm2PCRPrediction *a, const Tpm2PCRPrediction *b, TPMI_ALG_HASH alg) {
    if (a == b)
        return true;
    if (!a || !b || a->pcrs != b->pcrs || place_of_bank(alg) < 0)
        return false;
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++)
        if (!has_counterparts(a->results[index], b->results[index], alg) ||
            !has_counterparts(b->results[index], a->results[index], alg))
            return false;
    return true;
}

int tpm2_pcr_prediction_to_json(const Tpm2PCRPrediction *prediction, TPMI_ALG_HASH alg, JsonVariant **ret) {
    check(prediction && ret);
    OwnedJson registers;
    for (unsigned index = 0; index < TPM2_PCRS_MAX; index++) {
        if (!(prediction->pcrs & 1u << index))
            continue;
        OwnedJson digests;
        for (const auto *result : values<Tpm2PCRPredictionResult>(prediction->results[index]))
            if (const TPM2B_DIGEST *digest = tpm2_pcr_prediction_result_get_hash(result, alg)) {
                const int r =
                    json_variant_append_arrayb(InOut(digests), JSON_BUILD_HEX(digest->buffer, digest->size));
                if (r < 0)
                    return log_error_errno(r, "Failed to append hash variant to JSON array: %m");
            }
        // A register whose values are all unknown in this bank is left out, so its bit in pcrs
        // doesn't survive writing and reading back.
        if (!digests)
            continue;
        const int r = json_variant_append_arrayb(
            InOut(registers), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_UNSIGNED("pcr", index),
                                                JSON_BUILD_PAIR_VARIANT("values", digests.get())));
        if (r < 0)
            return log_error_errno(r, "Failed to append PCR variants to JSON array: %m");
    }
    // Nothing was appended, so an empty array is built instead of handing back a null variant.
    if (!registers)
        return json_build(ret, JSON_BUILD_ARRAY());
    *ret = registers.release();
    return 0;
}

static int add_value(Tpm2PCRPrediction *prediction, unsigned index, ssize_t place, JsonVariant *value) {
    PlainBytes bytes;
    int r = json_variant_unhex(value, Out(bytes.data), &bytes.size);
    if (r < 0)
        return log_error_errno(r, "Failed to decode PCR policy array hash value");
    if (bytes.size == 0)
        return log_error_errno(synthetic_errno(EINVAL), "PCR policy array hash value is zero.");
    // The copy below relies on this limit, and the cast to UINT16 on it too.
    if (bytes.size > sizeof TPM2B_DIGEST::buffer)
        return log_error_errno(synthetic_errno(EINVAL), "PCR policy array hash value is too large.");

    // Zeroed memory leaves the other places at size 0, that is, unknown. Reading a second bank
    // therefore adds records of its own and doesn't complete those of the first.
    OwnedBlock<Tpm2PCRPredictionResult> result(allocate_zeroed<Tpm2PCRPredictionResult>());
    if (!result)
        return log_oom();
    result->hash[place].size = static_cast<UINT16>(bytes.size);
    memcpy(result->hash[place].buffer, bytes.data.get(), bytes.size);
    // A value that is already in the set is no error. The set owns the record only when the result
    // is positive; otherwise the block frees it on return.
    r = set_ensure_put(&prediction->results[index], &tpm2_pcr_prediction_result_hash_ops, result.get());
    if (r < 0 && r != -EEXIST)
        return log_error_errno(r, "Failed to insert result into set: %m");
    if (r > 0)
        (void) result.release();
    return 0;
}

static int refuse(const char *reason) { return log_error_errno(synthetic_errno(EBADMSG), "%s", reason); }

// The bank must be one that has a place; this is a precondition, not an error for the caller to
// handle. Entries are added as they are read, so a failure halfway leaves the earlier ones in the
// prediction.
int tpm2_pcr_prediction_from_json(Tpm2PCRPrediction *prediction, TPMI_ALG_HASH alg, JsonVariant *json) {
    check(prediction);
    const ssize_t place = place_of_bank(alg);
    check(place >= 0);
    if (!json_variant_is_array(json))
        return refuse("PCR variant array is not an array.");
    for (JsonVariant *element : json_elements(json)) {
        JsonVariant *index = json_variant_by_key(element, "pcr"),
                    *digests = json_variant_by_key(element, "values");
        if (!index)
            return refuse("PCR array entry lacks PCR index field");
        // The range has to be checked before the number is used as a shift count and as an index
        // into results.
        if (!json_variant_is_unsigned(index) || json_variant_unsigned(index) >= TPM2_PCRS_MAX)
            return refuse("PCR array entry PCR index is not an integer in the range 0…23");
        if (!digests)
            return refuse("PCR array entry lacks values field");
        if (!json_variant_is_array(digests))
            return refuse("PCR array entry values field is not an array");
        const unsigned number = static_cast<unsigned>(json_variant_unsigned(index));
        // The bit is set even if the list of values is empty.
        prediction->pcrs |= 1u << number;
        for (JsonVariant *digest : json_elements(digests))
            TRY(add_value(prediction, number, place, digest));
    }
    return 0;
}
