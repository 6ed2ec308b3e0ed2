#pragma once
// The values that registers (PCRs) may hold after a coming boot: for each register a set of alternatives.
#include "basic/collections/hash-containers.h"
#include "fundamental/api.h"
#include "shared/tpm2/tpm2-structures.h"

struct JsonVariant;

constexpr size_t TPM2_HASH_ALGORITHMS_MAX = 4; // the banks that have a place in a record

// One value of a register, for each bank that it is known for.
struct Tpm2PCRPredictionResult {
    TPM2B_DIGEST hash[TPM2_HASH_ALGORITHMS_MAX];
};

struct Tpm2PCRPrediction {
    uint32_t pcrs;                      // the registers that have a prediction
    OrderedSet *results[TPM2_PCRS_MAX]; // of Tpm2PCRPredictionResult, in order of insertion
};

CV_API_BEGIN
extern const hash_ops tpm2_pcr_prediction_result_hash_ops; // frees the results of a set
// NULL: it isn't known for that bank.
TPM2B_DIGEST *tpm2_pcr_prediction_result_get_hash(Tpm2PCRPredictionResult *result, TPMI_ALG_HASH alg);

void tpm2_pcr_prediction_done(Tpm2PCRPrediction *prediction);
// Whether both permit the same values in a bank.
bool tpm2_pcr_prediction_equal(const Tpm2PCRPrediction *a, const Tpm2PCRPrediction *b, TPMI_ALG_HASH alg);
// The part of one bank: [{"pcr": 7, "values": ["0a1b…"]}]. Reading adds to what is there. -EBADMSG: bad data.
int tpm2_pcr_prediction_to_json(const Tpm2PCRPrediction *prediction, TPMI_ALG_HASH alg, JsonVariant **ret);
int tpm2_pcr_prediction_from_json(Tpm2PCRPrediction *prediction, TPMI_ALG_HASH alg, JsonVariant *json);
CV_API_END

inline const TPM2B_DIGEST *tpm2_pcr_prediction_result_get_hash(const Tpm2PCRPredictionResult *result,
                                                               TPMI_ALG_HASH alg) {
    return tpm2_pcr_prediction_result_get_hash(const_cast<Tpm2PCRPredictionResult *>(result), alg);
}
