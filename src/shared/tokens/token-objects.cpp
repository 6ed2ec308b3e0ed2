/*
 * Finds certificates and private keys on a token, reads or decrypts with them, and passes the
 * token's random numbers to the kernel. A search joins the attributes of a URI with the fixed
 * properties of an ObjectKind and accepts exactly one match. The two callbacks run inside
 * pkcs11_find_token(): they log in first, because private objects are visible only afterwards,
 * then find their object and use it in the same session. Results leave through the userdata
 * structure, since the session is closed by the time the search returns.
 */
#include "shared/tokens/token-objects.h"

#include "basic/log/log.h"
#include "basic/random/random-source.h"
#include "fundamental/check.h"
#include "fundamental/owned-bytes.h"
#include "fundamental/result.h"
#include "shared/crypto/openssl-objects.h"
#include "shared/tokens/token-login.h"
#include "shared/tokens/token-search.h"

#include <openssl/x509.h>
#include <span>

// ---- Finding objects ----

namespace {

// What an object must be. A URI may say so, or leave it out, but not ask for something else.
struct Property {
    CK_ATTRIBUTE_TYPE type;
    // Must equal the length of the URI's attribute exactly, and becomes the length in the search
    // template.
    CK_ULONG size;
    CK_ULONG value; // a flag is its first byte
    const char *name;
    const char *refusal;
};

// The properties are checked and added in the order of the table; the two messages are for no
// match and for more than one.
struct ObjectKind {
    std::span<const Property> properties;
    const char *missing;
    const char *ambiguous;
};

constexpr CK_ULONG NUMBER = sizeof(CK_ULONG), FLAG = sizeof(CK_BBOOL);

constexpr Property certificate_properties[] = {
    {CKA_CLASS, NUMBER, CKO_CERTIFICATE, "CKA_CLASS",
     "Selected PKCS#11 object is not an X.509 certificate, refusing."},
    {CKA_CERTIFICATE_TYPE, NUMBER, CKC_X_509, "CKA_CERTIFICATE_TYPE",
     "Selected PKCS#11 object is not an X.509 certificate, refusing."},
};
constexpr ObjectKind certificate = {certificate_properties,
                                    "Failed to find selected X509 certificate on token.",
                                    "Configured URI matches multiple certificates, refusing."};

// The order decides which refusal is logged if several properties don't fit: a URI that denies
// decryption and names a public key gets the CKA_DECRYPT message. CKK_RSA belongs to the mechanism
// CKM_RSA_PKCS in pkcs11_token_decrypt_data(), so other key types would need a change there, too.
constexpr Property private_key_properties[] = {
    {CKA_DECRYPT, FLAG, CK_TRUE, "CKA_DECRYPT",
     "Selected PKCS#11 object is not suitable for decryption, refusing."},
    {CKA_CLASS, NUMBER, CKO_PRIVATE_KEY, "CKA_CLASS",
     "Selected PKCS#11 object is not a private key, refusing."},
    {CKA_KEY_TYPE, NUMBER, CKK_RSA, "CKA_KEY_TYPE", "Selected PKCS#11 object is not an RSA key, refusing."},
};
constexpr ObjectKind private_key = {private_key_properties,
                                    "Failed to find selected private key suitable for decryption on token.",
                                    "Configured private key URI matches multiple keys, refusing."};

} // namespace

// The size has to be compared first: memcmp() reads property.size bytes, which would run past the
// end of a shorter attribute.
static int verify_attribute(const CK_ATTRIBUTE &attribute, const Property &property) {
    if (attribute.ulValueLen != property.size)
        return log_error_errno(synthetic_errno(EINVAL), "Invalid PKCS#11 %s attribute size.", property.name);
    if (memcmp(attribute.pValue, &property.value, property.size) != 0)
        return log_error_errno(synthetic_errno(EINVAL), "%s", property.refusal);
    return 0;
}

// The URI's own attributes, and behind them the properties that it leaves out.
static int make_template(P11KitUri *uri, const ObjectKind &kind, OwnedBlock<CK_ATTRIBUTE> *ret,
                         CK_ULONG *ret_count) {
    // The template will be a shallow copy. Its entries point to values of the URI and to the
    // constant tables above, so the URI must stay alive and unchanged while the template is in
    // use.
    CK_ULONG count = 0;
    const CK_ATTRIBUTE *given = sym_p11_kit_uri_get_attributes(uri, &count);
    const std::span attributes(given, count);
    // Room for the worst case, a URI that states none of the properties. Example: a URI with label
    // and class for a private key has a count of 2, so there is room for 5. CKA_CLASS is stated,
    // CKA_DECRYPT and CKA_KEY_TYPE get added, and the count ends at 4.
    OwnedBlock<CK_ATTRIBUTE> all(allocate<CK_ATTRIBUTE>(count + kind.properties.size()));
    if (!all)
        return log_oom();
    (void) memcpy_safe(all.get(), given, attributes.size_bytes());
    // The span keeps the URI's own length while count grows, so added entries aren't searched. The
    // inner loop doesn't stop at the first hit, so an attribute that is given twice is verified
    // twice.
    for (const Property &property : kind.properties) {
        bool stated = false;
        for (const CK_ATTRIBUTE &attribute : attributes)
            if (attribute.type == property.type) {
                TRY(verify_attribute(attribute, property));
                stated = true;
            }
        if (!stated)
            all[count++] = {property.type, const_cast<CK_ULONG *>(&property.value), property.size};
    }
    *ret = static_cast<OwnedBlock<CK_ATTRIBUTE> &&>(all);
    *ret_count = count;
    return 0;
}

// Expects p11-kit to be loaded already, as it is in callbacks of pkcs11_find_token(). The handle
// is set only on success, and it belongs to this session's token.
static int find_object(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, P11KitUri *uri, const ObjectKind &kind,
                       CK_OBJECT_HANDLE *ret) {
    check(m && uri && ret);
    OwnedBlock<CK_ATTRIBUTE> attributes;
    CK_ULONG n_attributes;
    TRY(make_template(uri, kind, &attributes, &n_attributes));

    CK_RV rv = m->C_FindObjectsInit(session, attributes.get(), n_attributes);
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to initialize object find call: %s",
                               sym_p11_kit_strerror(rv));
    // Two handles are enough to tell a single match from an ambiguous one; how many more there are
    // doesn't matter.
    CK_OBJECT_HANDLE objects[2];
    CK_ULONG count = 0;
    rv = m->C_FindObjects(session, objects, 2, &count);
    // Ends the search before its result is judged. If it stayed active after a failure, the next
    // C_FindObjectsInit() in this session would fail with CKR_OPERATION_ACTIVE.
    const CK_RV end = m->C_FindObjectsFinal(session);
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to find objects: %s", sym_p11_kit_strerror(rv));
    if (end != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to finalize object find call: %s",
                               sym_p11_kit_strerror(end));
    if (count == 0)
        return log_error_errno(synthetic_errno(ENOENT), "%s", kind.missing);
    if (count > 1)
        return log_error_errno(synthetic_errno(ENOTUNIQ), "%s", kind.ambiguous);
    *ret = objects[0];
    return 0;
}

int pkcs11_token_find_x509_certificate(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, P11KitUri *search_uri,
                                       CK_OBJECT_HANDLE *ret_object) {
    return find_object(m, session, search_uri, certificate, ret_object);
}

int pkcs11_token_find_private_key(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, P11KitUri *search_uri,
                                  CK_OBJECT_HANDLE *ret_object) {
    return find_object(m, session, search_uri, private_key, ret_object);
}

// ---- Using them ----

using OwnedCertificate = Owned<X509, X509_free>;
// X509_NAME_oneline() allocates with OpenSSL's allocator, so its text must go back there.
// OPENSSL_free is a macro and can't be a template argument itself, hence the function.
static void free_openssl_text(char *text) { OPENSSL_free(text); }

int pkcs11_token_read_x509_certificate(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session,
                                       CK_OBJECT_HANDLE object, X509 **ret_cert) {
    check(m && ret_cert);
    TRY(dlopen_p11kit());
    // With a null pointer the first call only reports the length in ulValueLen. The second one
    // gets a buffer of that length and fills it.
    CK_ATTRIBUTE value = {CKA_VALUE, nullptr, 0};
    CK_RV rv = m->C_GetAttributeValue(session, object, &value, 1);
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to read X.509 certificate size off token: %s",
                               sym_p11_kit_strerror(rv));
    const OwnedBlock<unsigned char> data(allocate<unsigned char>(value.ulValueLen));
    if (!data)
        return log_oom();
    value.pValue = data.get();
    rv = m->C_GetAttributeValue(session, object, &value, 1);
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to read X.509 certificate data off token: %s",
                               sym_p11_kit_strerror(rv));

    // d2i_X509() moves the pointer that it's given past what it has parsed. It gets a copy, so
    // that data still knows the start of the buffer and can free it.
    const unsigned char *at = data.get();
    OwnedCertificate cert(d2i_X509(nullptr, &at, static_cast<long>(value.ulValueLen)));
    if (!cert)
        return log_error_errno(synthetic_errno(EBADMSG), "Failed parse X.509 certificate.");
    // The name is only for the log, but a certificate whose name can't be had is refused: the call
    // fails before *ret_cert is set.
    const X509_NAME *name = X509_get_subject_name(cert.get());
    if (!name)
        return log_error_errno(synthetic_errno(EBADMSG), "Failed to acquire X.509 subject name.");
    const Owned<char, free_openssl_text> subject(X509_NAME_oneline(name, nullptr, 0));
    if (!subject)
        return log_error_errno(synthetic_errno(EIO), "Failed to format X.509 subject name as string.");
    log_debug("Using X.509 certificate issued for '%s'.", subject.get());
    *ret_cert = cert.release();
    return 0;
}

// On success the caller owns the plaintext and should get rid of it with erase_and_free(), as
// pkcs11_crypt_device_callback_data_release() does. On failure both results stay untouched.
int pkcs11_token_decrypt_data(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_OBJECT_HANDLE object,
                              const void *encrypted_data, size_t encrypted_data_size,
                              void **ret_decrypted_data, size_t *ret_decrypted_data_size) {
    check(m && encrypted_data && encrypted_data_size > 0 && ret_decrypted_data && ret_decrypted_data_size);
    TRY(dlopen_p11kit());
    CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
    CK_RV rv = m->C_DecryptInit(session, &mechanism, object);
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to initialize decryption on security token: %s",
                               sym_p11_kit_strerror(rv));

    Owned<CK_BYTE, erase_and_free> decrypted;
    // Going in, size is the room in the buffer; coming out, it's the length of the plaintext. The
    // ciphertext's length is a good first guess, because the padding takes at least 11 bytes: 256
    // bytes from a 2048-bit key hold at most 245.
    CK_ULONG size = encrypted_data_size;
    const auto decrypt = [&] {
        decrypted.reset(allocate<CK_BYTE>(size));
        return decrypted ? m->C_Decrypt(session, static_cast<CK_BYTE *>(const_cast<void *>(encrypted_data)),
                                        encrypted_data_size, decrypted.get(), &size)
                         : CKR_HOST_MEMORY;
    };
    // The buffer too small case leaves the decryption active by the PKCS#11 rules, so the second
    // call needs no new C_DecryptInit(). There is just one repetition; if that fails as well, its
    // code is reported below.
    rv = decrypt();
    if (rv == CKR_BUFFER_TOO_SMALL) // it has set the size that it needs
        rv = decrypt();
    // Must come before the test of rv: a failed allocation also sets CKR_HOST_MEMORY, though the
    // token wasn't asked, and would otherwise be logged as an error of the token.
    if (!decrypted)
        return log_oom();
    if (rv != CKR_OK)
        return log_error_errno(synthetic_errno(EIO), "Failed to decrypt key on security token: %s",
                               sym_p11_kit_strerror(rv));
    log_info("Successfully decrypted key with security token.");
    *ret_decrypted_data = decrypted.release();
    *ret_decrypted_data_size = size;
    return 0;
}

// An extra that may fail: errors from the token or the kernel are logged at debug level only, and
// both callbacks ignore the result, so a token without a random number generator can still be
// used.
int pkcs11_token_acquire_rng(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session) {
    check(m);
    TRY(dlopen_p11kit());
    const size_t size = random_pool_size();
    const Owned<CK_BYTE, erase_and_free> buffer(allocate<CK_BYTE>(size));
    if (!buffer)
        return log_oom();
    const CK_RV rv = m->C_GenerateRandom(session, buffer.get(), size);
    if (rv != CKR_OK)
        return log_debug_errno(synthetic_errno(EOPNOTSUPP),
                               "Failed to generate RNG data on security token: %s", sym_p11_kit_strerror(rv));
    const int r = random_write_entropy(-EBADF, buffer.get(), size, false);
    if (r < 0)
        return log_debug_errno(r, "Failed to write PKCS#11 acquired random data to /dev/urandom: %m");
    log_debug("Successfully written %zu bytes random data acquired via PKCS#11 to kernel random pool.", size);
    return 0;
}

// ---- All in one ----

namespace {

// pkcs11_acquire_certificate() fills in what the questions need, and the callback fills in the PIN
// and the certificate. The structure owns these two, so what isn't handed on is freed with it.
struct Pkcs11AcquireCertificateCallbackData {
    OwnedSecret used_pin;
    OwnedCertificate certificate;
    const char *display_name;
    const char *icon_name;
    AskPasswordFlags ask_password_flags;
    bool headless;
};

} // namespace

// Returns 1 or an error of one of the steps. Unless that is -EAGAIN, the search ends here and no
// other token is tried.
static int pkcs11_acquire_certificate_callback(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session,
                                               CK_SLOT_ID slotid, const CK_SLOT_INFO *slot_info,
                                               const CK_TOKEN_INFO *token_info, P11KitUri *uri,
                                               void *userdata) {
    check(m && slot_info && token_info && uri && userdata);
    auto *data = static_cast<Pkcs11AcquireCertificateCallbackData *>(userdata);
    OwnedSecret pin;
    TRY(pkcs11_token_login(m, session, slotid, token_info, data->display_name, data->icon_name, "pkcs11-pin",
                           "pkcs11-pin", USEC_INFINITY, data->ask_password_flags, data->headless, Out(pin)));
    CK_OBJECT_HANDLE object;
    TRY(pkcs11_token_find_x509_certificate(m, session, uri, &object));
    TRY(pkcs11_token_read_x509_certificate(m, session, object, Out(data->certificate)));
    (void) pkcs11_token_acquire_rng(m, session); // while we are at it
    // The PIN moves over only after the certificate has been read, so used_pin stays null if a
    // step fails.
    data->used_pin.reset(pin.release());
    return 1;
}

int pkcs11_acquire_certificate(const char *uri, const char *askpw_friendly_name, const char *askpw_icon_name,
                               X509 **ret_cert, char **ret_pin_used) {
    check(uri && ret_cert);
    Pkcs11AcquireCertificateCallbackData data = {
        .used_pin = {},
        .certificate = {},
        .display_name = askpw_friendly_name,
        .icon_name = askpw_icon_name,
        .ask_password_flags = {},
        .headless = false,
    };
    const int r = pkcs11_find_token(uri, pkcs11_acquire_certificate_callback, &data);
    // The search ran through without a token that fits, which callers get to know as -ENXIO. A URI
    // may contain a PIN, so only the part before it is logged.
    if (r == -EAGAIN)
        return log_error_errno(synthetic_errno(ENXIO), "Specified PKCS#11 token with URI '%.*s' not found.",
                               length_before_pin(uri), uri);
    if (r < 0)
        return r;
    *ret_cert = data.certificate.release();
    // A caller that doesn't want the PIN passes null; the PIN is then dropped together with data.
    if (ret_pin_used)
        *ret_pin_used = data.used_pin.release();
    return 0;
}

// Returns 0 on success, which ends the search just as the 1 of the other callback does. The key is
// thus decrypted by one token only.
int pkcs11_crypt_device_callback(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID slotid,
                                 const CK_SLOT_INFO *slot_info, const CK_TOKEN_INFO *token_info,
                                 P11KitUri *uri, void *userdata) {
    check(m && slot_info && token_info && uri && userdata);
    auto *data = static_cast<Pkcs11CryptDeviceCallbackData *>(userdata);
    TRY(pkcs11_token_login(m, session, slotid, token_info, data->display_name, "drive-harddisk", "pkcs11-pin",
                           "cryptsetup.pkcs11-pin", data->deadline, data->ask_password_flags, data->headless,
                           nullptr));
    (void) pkcs11_token_acquire_rng(m, session); // while we are at it
    CK_OBJECT_HANDLE object;
    TRY(pkcs11_token_find_private_key(m, session, uri, &object));
    // encrypted_key_size must not be 0, because the check in pkcs11_token_decrypt_data() demands
    // it. The plaintext belongs to data from here on, until the release function below.
    TRY(pkcs11_token_decrypt_data(m, session, object, data->encrypted_key, data->encrypted_key_size,
                                  &data->decrypted_key, &data->decrypted_key_size));
    return 0;
}

// To be called once for each structure, as the pointers aren't reset and a second call would free
// them again. decrypted_key is passed on even if nothing was decrypted, so it has to be
// initialized before the search. The structure itself stays with the caller.
void pkcs11_crypt_device_callback_data_release(Pkcs11CryptDeviceCallbackData *data) {
    erase_and_free(data->decrypted_key);
    if (data->owns_encrypted_key)
        free(data->encrypted_key);
}
