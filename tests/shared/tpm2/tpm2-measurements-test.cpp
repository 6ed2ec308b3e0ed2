/*
 * Extends register 15 and works out alongside what the register and the log have to hold. In the
 * main case, expected follows the register by the chip's own rule: the new value is the hash of
 * the old value and the digest, one after the other. The helpers fetch the real register from the
 * chip and the newest record from the log, so both can be compared with it.
 */
#include "fundamental/memory-blocks.h"
#include "shared/json/json-read.h"
#include "shared/json/json-value.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "tests/shared/tpm2/chip-connection.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/software-chip.h"

#include <algorithm>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <sys/stat.h>

namespace {

constexpr char LOG[] = "/run/log/corvane/tpm2-measure.log";

std::string register_value(const ChipConnection &c, unsigned index) {
    TPML_PCR_SELECTION selection;
    tpm2_tpml_pcr_selection_from_mask(1u << index, TPM2_ALG_SHA256, &selection);
    OwnedBlock<Tpm2PCRValue> values;
    size_t n;
    EXPECT_EQ(tpm2_pcr_read(c, &selection, Out(values), &n), 0);
    // Raw bytes in a string, so that values can be joined and compared directly. Only one register
    // was selected, so it is the first value.
    return std::string(reinterpret_cast<char *>(values[0].value.buffer), values[0].value.size);
}

// Returns the 32 raw bytes and not their hex form, as extending works on those.
std::string sha256(const std::string &data) {
    char digest[32];
    EVP_Digest(data.data(), data.size(), reinterpret_cast<unsigned char *>(digest), nullptr, EVP_sha256(),
               nullptr);
    return std::string(digest, sizeof digest);
}

// The digest of the newest record, if there are as many as expected.
std::string logged_digest(size_t n_records, const char *description, const char *event_type) {
    const std::string log = text_of_file(LOG);
    // Every record starts with the character 0x1e, so counting it counts the records, and the last
    // one begins after its last occurrence. Without any, rfind() + 1 wraps around to 0 and the
    // whole text is parsed.
    EXPECT_EQ(static_cast<size_t>(std::ranges::count(log, '\x1e')), n_records);
    OwnedJson record;
    if (json_parse(log.substr(log.rfind('\x1e') + 1).c_str(), {}, Out(record)) < 0)
        return "(no record)";
    JsonVariant *content = json_variant_by_key(record.get(), "content");
    // A missing field reads as null. Passing null as the expected text therefore asks for the
    // field to be absent.
    const auto text = [&](const char *name) {
        return json_variant_string(json_variant_by_key(content, name));
    };
    EXPECT_STREQ(text("string"), description);
    EXPECT_STREQ(text("eventType"), event_type);
    EXPECT_EQ(json_variant_unsigned(json_variant_by_key(record.get(), "pcr")), 15u);
    JsonVariant *digest = json_variant_by_index(json_variant_by_key(record.get(), "digests"), 0);
    EXPECT_STREQ(json_variant_string(json_variant_by_key(digest, "hashAlg")), "sha256");
    void *bytes;
    size_t size;
    EXPECT_EQ(json_variant_unhex(json_variant_by_key(digest, "digest"), &bytes, &size), 0);
    // The unhexed bytes were allocated for the caller, so they are copied before being freed.
    const std::string result(static_cast<char *>(bytes), size);
    free(bytes);
    return result;
}

TEST(Measurements, ExtendRegistersAndAreLogged) {
    run_with_chip([] {
        const ChipConnection c;
        char sha256_name[] = "sha256";
        char *banks[] = {sha256_name, nullptr}, *none[] = {nullptr};
        const auto extend = [&](const char *secret, Tpm2UserspaceEventType type, const char *description) {
            // SIZE_MAX has the length taken from the text. Without a secret its length has to be
            // 0.
            return tpm2_extend_bytes(c, banks, 15, "data", SIZE_MAX, secret, secret ? SIZE_MAX : 0, type,
                                     description);
        };
        // Taken from the chip, so the case doesn't depend on how the register starts out.
        std::string expected = register_value(c, 15);
        // Without banks there is nothing to do, which is a success. The registers end at 23, so 24
        // is refused. Neither call may start a log.
        EXPECT_EQ(tpm2_extend_bytes(c, none, 15, "x", 1, nullptr, 0, TPM2_EVENT_PHASE, nullptr), 0);
        EXPECT_EQ(tpm2_extend_bytes(c, banks, 24, "x", 1, nullptr, 0, TPM2_EVENT_PHASE, nullptr),
                  -EOPNOTSUPP);
        EXPECT_EQ(access(LOG, F_OK), -1);

        ASSERT_EQ(extend(nullptr, TPM2_EVENT_MACHINE_ID, "the identifier"), 0);
        expected = sha256(expected + sha256("data"));
        EXPECT_EQ(register_value(c, 15), expected);
        EXPECT_EQ(logged_digest(1, "the identifier", "machine-id"), sha256("data"));

        ASSERT_EQ(extend("secret", _TPM2_USERSPACE_EVENT_TYPE_INVALID, nullptr), 0);
        char keyed[32];
        // With a secret, the digest is an HMAC keyed with it in place of the plain hash. Both the
        // register and the log get this keyed digest.
        HMAC(EVP_sha256(), "secret", 6, reinterpret_cast<const unsigned char *>("data"), 4,
             reinterpret_cast<unsigned char *>(keyed), nullptr);
        expected = sha256(expected + std::string(keyed, 32));
        EXPECT_EQ(register_value(c, 15), expected);
        EXPECT_EQ(logged_digest(2, nullptr, nullptr), std::string(keyed, 32));
        struct stat status;
        ASSERT_EQ(stat(LOG, &status), 0);
        EXPECT_EQ(status.st_mode, S_IFREG | 0600u);

        // A log that misses a record gets no more of them.
        ASSERT_EQ(chmod(LOG, 01600), 0);
        // The sticky bit that was just set marks such a log. The register still moves on, but the
        // count stays at 2 and the newest record is still the keyed one.
        ASSERT_EQ(extend(nullptr, TPM2_EVENT_PHASE, "lost"), 0);
        expected = sha256(expected + sha256("data"));
        EXPECT_EQ(register_value(c, 15), expected);
        EXPECT_EQ(logged_digest(2, nullptr, nullptr), std::string(keyed, 32));

        ASSERT_EQ(unlink(LOG), 0);
        // A link in place of the log must not be followed, so its target never comes into being.
        // The measurement itself succeeds all the same.
        ASSERT_EQ(symlink("/run/elsewhere", LOG), 0);
        EXPECT_EQ(extend(nullptr, TPM2_EVENT_PHASE, nullptr), 0);
        EXPECT_EQ(access("/run/elsewhere", F_OK), -1);
    });
}

TEST(Measurements, Names) {
    EXPECT_STREQ(tpm2_userspace_event_type_to_string(TPM2_EVENT_VOLUME_KEY), "volume-key");
    EXPECT_EQ(tpm2_userspace_event_type_from_string("x"), -EINVAL);
    EXPECT_STREQ(tpm2_log_event_type_to_string(0x80000010), "efi-hcrtm-event");
    // A number without a name gives null, even the largest one.
    EXPECT_EQ(tpm2_log_event_type_to_string(2), nullptr);
    EXPECT_EQ(tpm2_log_event_type_to_string(UINT32_MAX), nullptr);
}

} // namespace
