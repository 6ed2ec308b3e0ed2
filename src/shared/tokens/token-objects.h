#pragma once
// What a security token holds and does for us once we are logged in: its certificate, a private key that
// decrypts secrets, and random numbers.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "shared/passwords/password-questions.h"
#include "shared/tokens/token-library.h"

#include <openssl/types.h>
#include <stddef.h>

// For pkcs11_crypt_device_callback().
struct Pkcs11CryptDeviceCallbackData {
    const char *display_name; // of what gets unlocked
    usec_t deadline;          // for questions
    void *encrypted_key;
    size_t encrypted_key_size;
    void *decrypted_key; // the result
    size_t decrypted_key_size;
    bool owns_encrypted_key; // it is freed with the rest
    bool headless;           // nobody can be asked
    AskPasswordFlags ask_password_flags;
};

CV_API_BEGIN
// The object that a URI selects. -ENOENT: none, -ENOTUNIQ: several, -EINVAL: the URI asks for something else.
int pkcs11_token_find_x509_certificate(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, P11KitUri *search_uri,
                                       CK_OBJECT_HANDLE *ret_object);
int pkcs11_token_find_private_key(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, P11KitUri *search_uri,
                                  CK_OBJECT_HANDLE *ret_object); // an RSA key that may decrypt

int pkcs11_token_read_x509_certificate(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session,
                                       CK_OBJECT_HANDLE object, X509 **ret_cert);
int pkcs11_token_decrypt_data(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_OBJECT_HANDLE object,
                              const void *encrypted_data, size_t encrypted_data_size,
                              void **ret_decrypted_data, size_t *ret_decrypted_data_size);
// Adds random numbers of the token to the kernel's.
int pkcs11_token_acquire_rng(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session);

// Finds the token, logs in and reads the certificate. -ENXIO: no such token. The PIN is NULL when it needs
// none.
int pkcs11_acquire_certificate(const char *uri, const char *askpw_friendly_name, const char *askpw_icon_name,
                               X509 **ret_cert, char **ret_pin_used);

// For pkcs11_find_token(): logs in and decrypts the key of a volume.
int pkcs11_crypt_device_callback(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID slotid,
                                 const CK_SLOT_INFO *slot_info, const CK_TOKEN_INFO *token_info,
                                 P11KitUri *uri, void *userdata);
void pkcs11_crypt_device_callback_data_release(Pkcs11CryptDeviceCallbackData *data);
CV_API_END
