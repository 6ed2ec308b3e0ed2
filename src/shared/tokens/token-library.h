#pragma once
// The library that reaches security tokens (smart cards, USB tokens and the like), opened when it is first
// needed. Its functions have "sym_" before their names and may be called once dlopen_p11kit() has succeeded.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <p11-kit/p11-kit.h>
#include <p11-kit/uri.h>

#define TOKEN_LIBRARY_FUNCTIONS(each)                                                                        \
    each(p11_kit_module_get_name) each(p11_kit_modules_finalize_and_release)                                 \
        each(p11_kit_modules_load_and_initialize) each(p11_kit_strerror) each(p11_kit_uri_format)            \
            each(p11_kit_uri_free) each(p11_kit_uri_get_attributes) each(p11_kit_uri_get_module_info)        \
                each(p11_kit_uri_get_slot_info) each(p11_kit_uri_get_token_info)                             \
                    each(p11_kit_uri_match_token_info) each(p11_kit_uri_message) each(p11_kit_uri_new)       \
                        each(p11_kit_uri_parse)

CV_API_BEGIN
#define DECLARE_FUNCTION(name) extern decltype(&name) sym_##name;
TOKEN_LIBRARY_FUNCTIONS(DECLARE_FUNCTION)
#undef DECLARE_FUNCTION

int dlopen_p11kit(void); // 1: opened now, 0: it was open, -EOPNOTSUPP: not installed
void sym_p11_kit_uri_freep(P11KitUri **uri);

// URIs say where something is: "pkcs11:token=Mine;object=login". -EINVAL: not such a text.
int uri_from_string(const char *p, P11KitUri **ret);
// NULL when memory is short or the library is missing.
P11KitUri *uri_from_module_info(const CK_INFO *info);
P11KitUri *uri_from_slot_info(const CK_SLOT_INFO *slot_info);
P11KitUri *uri_from_token_info(const CK_TOKEN_INFO *token_info);
CV_API_END

inline void free_token_uri(P11KitUri *uri) { sym_p11_kit_uri_free(uri); }
using OwnedTokenUri = Owned<P11KitUri, free_token_uri>;

// For messages: the part of a URI in front of the PIN that it may carry.
int length_before_pin(const char *uri);
// The token's URI as a text. -EAGAIN: it has none, so that a search goes on with the next token.
int format_token_uri(const CK_TOKEN_INFO *token_info, char **ret);
