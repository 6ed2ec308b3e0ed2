/*
 * Works with what is stored on a token: private keys that unlock a volume key, certificates, and
 * the token's random numbers. Most tests run on software cards, reach the token through
 * pkcs11_find_token() and pass a callback that does the work in the open session. Where a card
 * cannot be made to misbehave, a CK_FUNCTION_LIST with a few functions filled in takes its place.
 * Logins are headless or take the PIN from the environment, which has to be set anew before each
 * one.
 */
#include "shared/tokens/token-objects.h"

#include "basic/log/log.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/crypto/public-keys.h"
#include "shared/tokens/token-login.h"
#include "shared/tokens/token-search.h"
#include "tests/support/captured-output.h"
#include "tests/support/smart-cards.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/obj_mac.h>
#include <openssl/x509.h>

using testing::EndsWith;

namespace {

// Each call generates a new key, so two results never decrypt each other's text.
OwnedKey rsa_key() {
    OwnedKey key;
    EXPECT_EQ(rsa_pkey_new(2048, Out(key)), 0);
    return key;
}

struct Decryption {
    int result;
    std::string text, last_message;
};

// Encrypts a ten-byte text with the given key and lets the token that the URI names decrypt it.
// The key passed in and the key the URI selects are independent, so a test has to make them match
// to get the text back.
Decryption decrypt(const char *uri, EVP_PKEY *key) {
    Pkcs11CryptDeviceCallbackData data = {};
    data.display_name = "the disk";
    // Owning the encrypted key means that the release below frees the buffer which
    // rsa_encrypt_bytes() allocates.
    data.headless = data.owns_encrypted_key = true;
    EXPECT_EQ(rsa_encrypt_bytes(key, "volume key", 10, &data.encrypted_key, &data.encrypted_key_size), 0);
    setenv("PIN", "1234", 1);
    Decryption decryption;
    const std::string log =
        errors_of([&] { decryption.result = pkcs11_find_token(uri, pkcs11_crypt_device_callback, &data); });
    // Copied before the release ends the life of the buffer. After a failure the size is zero and
    // the text stays empty.
    decryption.text.assign(static_cast<char *>(data.decrypted_key), data.decrypted_key_size);
    // Takes the last line with its newline. The search starts before the final newline: in
    // "a\nbc\n" it starts at index 3, finds the newline at 1 and yields "bc\n". For a single line
    // rfind() returns npos, and adding 1 wraps to 0, the whole log.
    decryption.last_message = log.substr(log.rfind('\n', log.size() - 2) + 1);
    pkcs11_crypt_device_callback_data_release(&data);
    return decryption;
}

} // namespace

TEST(TokenObjects, DecryptTheKeyOfAVolume) {
    run_with_smart_cards([](const SmartCards &cards) {
        cards.add("card");
        const OwnedKey home = rsa_key(), work = rsa_key();
        OwnedKey curve;
        ASSERT_EQ(ecc_pkey_new(NID_X9_62_prime256v1, Out(curve)), 0);
        cards.add_key("card", "home", home.get());
        // An elliptic-curve key cannot decrypt in this way, so the search has to pass over it
        // without calling the choice ambiguous.
        cards.add_key("card", "curve", curve.get());
        EXPECT_EQ(decrypt("pkcs11:token=card", home.get()).text, "volume key"); // the only key that can
        // Added after the check above, since from here on the bare token URI fits two RSA keys.
        cards.add_key("card", "work", work.get());
        // Each row decrypts text made for the work key. The bare token URI matches home and work
        // and is refused rather than guessed at. Naming the curve key finds an object of no use,
        // which counts as not found, and a URI that asks for a certificate is turned down as
        // invalid.
        const struct {
            const char *uri;
            int result;
            const char *text, *last_message;
        } cases[] = {
            {"pkcs11:token=card;object=work;type=private", 0, "volume key",
             "Successfully decrypted key with security token.\n"},
            {"pkcs11:token=card", -ENOTUNIQ, "",
             "Configured private key URI matches multiple keys, refusing.\n"},
            {"pkcs11:token=card;object=curve", -ENOENT, "",
             "Failed to find selected private key suitable for decryption on token.\n"},
            {"pkcs11:token=card;object=work;type=cert", -EINVAL, "",
             "Selected PKCS#11 object is not a private key, refusing.\n"},
        };
        for (const auto &[uri, result, text, last_message] : cases) {
            const Decryption decryption = decrypt(uri, work.get());
            EXPECT_EQ(decryption.result, result) << uri;
            EXPECT_EQ(decryption.text, text) << uri;
            EXPECT_EQ(decryption.last_message, last_message) << uri;
        }
    });
}

namespace {

using OwnedCertificate = Owned<X509, X509_free>;

// Makes a self-signed certificate that is valid for an hour from now. The signature covers the
// other fields, so signing has to come last.
OwnedCertificate certificate_of(EVP_PKEY *key) {
    OwnedCertificate cert(X509_new());
    X509_gmtime_adj(X509_getm_notBefore(cert.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(cert.get()), 3600);
    X509_set_pubkey(cert.get(), key);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(cert.get()), "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char *>("me"), -1, -1, 0);
    EXPECT_GT(X509_sign(cert.get(), key, EVP_sha256()), 0);
    return cert;
}

// Search callback that puts the certificate in userdata on the token. The session it is given goes
// unused, because creating an object on the token takes a read-write session. Returning 0 ends the
// search successfully.
int store_certificate(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE, CK_SLOT_ID slotid, const CK_SLOT_INFO *,
                      const CK_TOKEN_INFO *, P11KitUri *, void *userdata) {
    // A null pointer makes i2d_X509() allocate the buffer, which is therefore freed with
    // OPENSSL_free() once the token has its copy.
    unsigned char *der = nullptr;
    const int size = i2d_X509(static_cast<X509 *>(userdata), &der);
    CK_OBJECT_CLASS kind = CKO_CERTIFICATE;
    CK_CERTIFICATE_TYPE type = CKC_X_509;
    CK_BBOOL yes = CK_TRUE, no = CK_FALSE;
    unsigned char subject[] = {0x30, 0};
    // CKA_TOKEN makes the object outlast its session; without it the later search, in a session of
    // its own, would find nothing.
    CK_ATTRIBUTE attributes[] = {{CKA_CLASS, &kind, sizeof kind},
                                 {CKA_CERTIFICATE_TYPE, &type, sizeof type},
                                 {CKA_TOKEN, &yes, 1},
                                 {CKA_PRIVATE, &no, 1},
                                 {CKA_SUBJECT, subject, 2},
                                 {CKA_VALUE, der, static_cast<CK_ULONG>(size)}};
    CK_SESSION_HANDLE session;
    CK_OBJECT_HANDLE object;
    CK_UTF8CHAR pin[] = {'1', '2', '3', '4'};
    EXPECT_EQ(m->C_OpenSession(slotid, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session),
              CKR_OK);
    EXPECT_EQ(m->C_Login(session, CKU_USER, pin, sizeof pin), CKR_OK);
    EXPECT_EQ(m->C_CreateObject(session, attributes, std::size(attributes), &object), CKR_OK);
    OPENSSL_free(der);
    return 0;
}

} // namespace

TEST(TokenObjects, IncludeTheCertificate) {
    run_with_smart_cards([](const SmartCards &cards) {
        cards.add("card");
        const OwnedKey key = rsa_key();
        const OwnedCertificate stored = certificate_of(key.get());
        OwnedCertificate read;
        OwnedSecret pin;
        const auto acquire = [&](const char *uri) {
            // The login removes the variable when it reads it, so each call sets it again.
            setenv("PIN", "1234", 1);
            return pkcs11_acquire_certificate(uri, "login", "user", Out(read), Out(pin));
        };
        // The token is there but still empty, which gives -ENOENT; a token that is itself missing
        // gives -ENXIO further down.
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(acquire("pkcs11:token=card"), -ENOENT); }),
                    EndsWith("Failed to find selected X509 certificate on token.\n"));
        ASSERT_EQ(pkcs11_find_token("pkcs11:token=card", store_certificate, stored.get()), 0);
        ASSERT_EQ(acquire("pkcs11:token=card"), 0);
        EXPECT_EQ(X509_cmp(read.get(), stored.get()), 0);
        EXPECT_STREQ(pin.get(), "1234");
        EXPECT_EQ(errors_of([&] { EXPECT_EQ(acquire("pkcs11:token=lost?pin-value=1234"), -ENXIO); }),
                  "Specified PKCS#11 token with URI 'pkcs11:token=lost?' not found.\n"); // without the PIN
    });
}

// Stands in for C_Decrypt with a result of 300 bytes. The size is the buffer's room on entry and
// the needed length on return, so the room is saved before it is overwritten. A buffer that is too
// small gets no data.
static CK_RV decrypt_to_longer_text(CK_SESSION_HANDLE, CK_BYTE *, CK_ULONG, CK_BYTE *text, CK_ULONG *size) {
    const CK_ULONG room = *size;
    *size = 300;
    if (room < 300)
        return CKR_BUFFER_TOO_SMALL;
    memset(text, 'x', 300);
    return CKR_OK;
}

TEST(TokenObjects, MakeRoomForWhatATokenDecrypts) {
    CK_FUNCTION_LIST module = {};
    // Just these two functions exist in the module; a call through any other entry would go
    // through a null pointer.
    module.C_DecryptInit = [](CK_SESSION_HANDLE, CK_MECHANISM *, CK_OBJECT_HANDLE) { return CKR_OK; };
    module.C_Decrypt = decrypt_to_longer_text;
    OwnedSecret text;
    size_t size = 0;
    void *data = nullptr;
    // Five bytes go in and 300 come out, so a buffer sized after the input is too small, and the
    // call must be repeated with the length reported.
    ASSERT_EQ(pkcs11_token_decrypt_data(&module, 1, 1, "short", 5, &data, &size), 0);
    // The buffer now belongs to the caller, and text takes care of freeing it.
    text.reset(static_cast<char *>(data));
    EXPECT_EQ(std::string(text.get(), size), std::string(300, 'x'));
}

TEST(TokenObjects, AddRandomNumbersToTheKernels) {
    run_with_smart_cards([](const SmartCards &cards) {
        cards.add("card");
        // The success message is logged at debug level and would not show up otherwise.
        log_set_max_level(LOG_DEBUG);
        const auto acquire = [](CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID,
                                const CK_SLOT_INFO *, const CK_TOKEN_INFO *, P11KitUri *,
                                void *) { return pkcs11_token_acquire_rng(m, session); };
        // A null URI accepts any token. The number of bytes is left out of the comparison.
        EXPECT_THAT(errors_of([&] { EXPECT_EQ(pkcs11_find_token(nullptr, acquire, nullptr), 0); }),
                    EndsWith(" bytes random data acquired via PKCS#11 to kernel random pool.\n"));
        CK_FUNCTION_LIST module = {};
        // A token without a random number generator is told apart from one that fails, by an error
        // code of its own.
        module.C_GenerateRandom = [](CK_SESSION_HANDLE, CK_BYTE *, CK_ULONG) { return CKR_RANDOM_NO_RNG; };
        EXPECT_EQ(pkcs11_token_acquire_rng(&module, 1), -EOPNOTSUPP);
    });
}
