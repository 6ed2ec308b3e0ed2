#pragma once
// Keys on the chip: the storage root key, below which everything else is sealed, and the objects below it.
// Where no session is given, an object's authorization passes in the clear. Public and private parts that are
// returned are freed with Esys_Freep().
#include "shared/tpm2/tpm2-handles.h"

CV_API_BEGIN
// What a storage root key looks like, by its kind (RSA or ECC); the second one: the best that this chip can
// do.
int tpm2_get_srk_template(TPMI_ALG_PUBLIC alg, TPMT_PUBLIC *ret_template);
int tpm2_get_best_srk_template(Tpm2Context *c, TPMT_PUBLIC *ret_template);

// 1: there is one, 0: there is none.
int tpm2_get_srk(Tpm2Context *c, const Tpm2Handle *session, TPM2B_PUBLIC **ret_public, TPM2B_NAME **ret_name,
                 TPM2B_NAME **ret_qname, Tpm2Handle **ret_handle);
// 1: it was made now, 0: it was there.
int tpm2_get_or_create_srk(Tpm2Context *c, const Tpm2Handle *session, TPM2B_PUBLIC **ret_public,
                           TPM2B_NAME **ret_name, TPM2B_NAME **ret_qname, Tpm2Handle **ret_handle);

int tpm2_create_primary(Tpm2Context *c, const Tpm2Handle *session, const TPM2B_PUBLIC *key_template,
                        const TPM2B_SENSITIVE_CREATE *sensitive, TPM2B_PUBLIC **ret_public,
                        Tpm2Handle **ret_handle);
int tpm2_create(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
                const TPMT_PUBLIC *object_template, const TPMS_SENSITIVE_CREATE *sensitive,
                TPM2B_PUBLIC **ret_public, TPM2B_PRIVATE **ret_private);
// -ENOLCK: the chip refuses everything for a while, after too many wrong PINs.
int tpm2_load(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
              const TPM2B_PUBLIC *public_part, const TPM2B_PRIVATE *private_part, Tpm2Handle **ret_handle);
// Both in one; the second one is for chips that have a command for it.
int tpm2_create_loaded(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
                       const TPMT_PUBLIC *object_template, const TPMS_SENSITIVE_CREATE *sensitive,
                       TPM2B_PUBLIC **ret_public, TPM2B_PRIVATE **ret_private, Tpm2Handle **ret_handle);
int _tpm2_create_loaded(Tpm2Context *c, const Tpm2Handle *parent, const Tpm2Handle *session,
                        const TPMT_PUBLIC *object_template, const TPMS_SENSITIVE_CREATE *sensitive,
                        TPM2B_PUBLIC **ret_public, TPM2B_PRIVATE **ret_private, Tpm2Handle **ret_handle);

// What authorizes the use of an object; NULL changes nothing.
int tpm2_set_auth(Tpm2Context *c, const Tpm2Handle *handle, const char *pin);
int tpm2_set_auth_binary(Tpm2Context *c, const Tpm2Handle *handle, const TPM2B_AUTH *auth);
CV_API_END

// The primary keys that secrets were sealed below before there was a lasting one.
int tpm2_get_legacy_template(TPMI_ALG_PUBLIC alg, TPMT_PUBLIC *ret_template);
// What holds a secret: it opens for the given policy, or never without one that the session can reach.
TPMT_PUBLIC sealed_object_template(const TPM2B_DIGEST *policy);
