/*
 * Builds, parses and formats token URIs through a library opened at run time. The function
 * pointers are null until dlopen_p11kit() fills them, so whatever creates a URI calls it first,
 * and code that is handed one relies on that.
 */
#include "shared/tokens/token-library.h"

#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <string.h>

// Definitions and the lookup below grow from the same list, so a function added there gets both.
#define DEFINE_FUNCTION(name) decltype(sym_##name) sym_##name;
TOKEN_LIBRARY_FUNCTIONS(DEFINE_FUNCTION)

int dlopen_p11kit(void) {
// Makes pairs of a pointer's address and the name to look up; the null pointer after the last pair
// ends them.
#define PLACE_AND_NAME(name) &sym_##name, #name,
    static void *library;
    return dlopen_many_sym_or_warn_sentinel(&library, "libp11-kit.so.0", LOG_DEBUG,
                                            TOKEN_LIBRARY_FUNCTIONS(PLACE_AND_NAME) nullptr);
}

void sym_p11_kit_uri_freep(P11KitUri **uri) {
    if (*uri)
        sym_p11_kit_uri_free(*uri);
    *uri = nullptr;
}

int uri_from_string(const char *p, P11KitUri **ret) {
    check(p && ret);
    TRY(dlopen_p11kit());
    OwnedTokenUri uri = TRY_NEW(OwnedTokenUri(sym_p11_kit_uri_new()));
    if (sym_p11_kit_uri_parse(p, P11_KIT_URI_FOR_ANY, uri.get()) != P11_KIT_URI_OK)
        return -EINVAL;
    *ret = uri.release();
    return 0;
}

// Returns an int to suit the precision of "%.*s". "pkcs11:token=a;pin-value=1" gives 15, up to and
// including the semicolon.
int length_before_pin(const char *uri) {
    const char *pin = strstr(uri, "pin-value=");
    return static_cast<int>(pin ? pin - uri : strlen(uri));
}

static P11KitUri *new_uri() { return dlopen_p11kit() < 0 ? nullptr : sym_p11_kit_uri_new(); }

P11KitUri *uri_from_module_info(const CK_INFO *info) {
    check(info);
    P11KitUri *uri = new_uri();
    // The getter returns the URI's own record, so assigning through it fills the URI.
    if (uri)
        *sym_p11_kit_uri_get_module_info(uri) = *info;
    return uri;
}

P11KitUri *uri_from_slot_info(const CK_SLOT_INFO *slot_info) {
    check(slot_info);
    P11KitUri *uri = new_uri();
    if (uri)
        *sym_p11_kit_uri_get_slot_info(uri) = *slot_info;
    return uri;
}

P11KitUri *uri_from_token_info(const CK_TOKEN_INFO *token_info) {
    check(token_info);
    P11KitUri *uri = new_uri();
    if (uri)
        *sym_p11_kit_uri_get_token_info(uri) = *token_info;
    return uri;
}

int format_token_uri(const CK_TOKEN_INFO *token_info, char **ret) {
    const OwnedTokenUri uri(uri_from_token_info(token_info));
    if (!uri)
        return log_oom();
    const int code = sym_p11_kit_uri_format(uri.get(), P11_KIT_URI_FOR_ANY, ret);
    if (code != P11_KIT_URI_OK)
        return log_warning_errno(synthetic_errno(EAGAIN), "Failed to format slot URI: %s",
                                 sym_p11_kit_uri_message(code));
    return 0;
}
