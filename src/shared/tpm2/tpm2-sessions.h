#pragma once
// Sessions with the chip: one that encrypts what passes between it and us, and one that collects the steps of
// a policy before a secret is opened. The digests that the steps return are optional and freed with
// Esys_Freep().
#include "shared/tpm2/tpm2-handles.h"

CV_API_BEGIN
int tpm2_make_encryption_session(Tpm2Context *c, const Tpm2Handle *primary, const Tpm2Handle *bind_key,
                                 Tpm2Handle **ret_session);
// -EINVAL: the other session doesn't encrypt.
int tpm2_make_policy_session(Tpm2Context *c, const Tpm2Handle *primary, const Tpm2Handle *encryption_session,
                             Tpm2Handle **ret_session);

int tpm2_policy_pcr(Tpm2Context *c, const Tpm2Handle *session, const TPML_PCR_SELECTION *pcr_selection,
                    TPM2B_DIGEST **ret_policy_digest);
int tpm2_policy_auth_value(Tpm2Context *c, const Tpm2Handle *session, TPM2B_DIGEST **ret_policy_digest);
int tpm2_policy_authorize_nv(Tpm2Context *c, const Tpm2Handle *session, const Tpm2Handle *nv_handle,
                             TPM2B_DIGEST **ret_policy_digest);
int tpm2_policy_or(Tpm2Context *c, const Tpm2Handle *session, const TPM2B_DIGEST *branch_digests,
                   size_t n_branch_digests, TPM2B_DIGEST **ret_policy_digest);
CV_API_END

int tpm2_get_policy_digest(Tpm2Context *c, const Tpm2Handle *session, TPM2B_DIGEST **ret_policy_digest);
