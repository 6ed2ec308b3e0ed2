#pragma once
// Finds security tokens: walks through all of them, picks the only one, or lists them.
#include "fundamental/api.h"
#include "shared/tokens/token-library.h"

#include <stddef.h>

// Looks at a token in a session that ends afterwards. -EAGAIN: not this one, go on. Anything else ends the
// search and is its result.
using Pkcs11FindTokenCallback = int (*)(CK_FUNCTION_LIST *m, CK_SESSION_HANDLE session, CK_SLOT_ID slotid,
                                        const CK_SLOT_INFO *slot_info, const CK_TOKEN_INFO *token_info,
                                        P11KitUri *uri, void *userdata);

CV_API_BEGIN
// Without a URI, every token matches; without a callback, the first match gives 1. -EAGAIN: none was it.
int pkcs11_find_token(const char *pkcs11_uri, Pkcs11FindTokenCallback callback, void *userdata);
// The URI of the first token that wants a PIN and makes random numbers. -ENODEV: there is none.
int pkcs11_find_token_auto(char **ret);
int pkcs11_list_tokens(void); // prints a table

// Also slots without a token.
CK_RV pkcs11_get_slot_list_malloc(CK_FUNCTION_LIST *m, CK_SLOT_ID **ret_slotids, CK_ULONG *ret_n_slotids);

// New texts; NULL when memory is short.
char *pkcs11_token_label(const CK_TOKEN_INFO *token_info);
char *pkcs11_token_manufacturer_id(const CK_TOKEN_INFO *token_info);
char *pkcs11_token_model(const CK_TOKEN_INFO *token_info);
CV_API_END
