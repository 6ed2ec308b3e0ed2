#pragma once
// Logs into a security token with a PIN: from the environment variable "PIN", or as passwords are asked for.
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "shared/passwords/password-questions.h"
#include "shared/tokens/token-library.h"

CV_API_BEGIN
// One try. -ENOANO: a PIN is needed, -ENOLCK: it's wrong, -EPERM: the token takes none any more.
int pkcs11_token_login_by_pin(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, const CK_TOKEN_INFO *token_info,
                              const char *token_label, const void *pin, size_t pin_size);

// Up to three tries. The friendly name is that of what gets unlocked. Headless: nobody can be asked. The PIN
// that worked is NULL when none was needed.
int pkcs11_token_login(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID slotid,
                       const CK_TOKEN_INFO *token_info, const char *friendly_name, const char *icon_name,
                       const char *key_name, const char *credential_name, usec_t until,
                       AskPasswordFlags ask_password_flags, bool headless, char **ret_used_pin);
CV_API_END
