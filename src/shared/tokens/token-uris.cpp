#include "shared/tokens/token-uris.h"

#include "fundamental/text-basics.h"

bool pkcs11_uri_valid(const char *uri) {
    const char *attributes = uri ? startswith(uri, "pkcs11:") : nullptr;
    return !is_empty(attributes) && only_characters(attributes, LETTERS DIGITS ".~/-_?;&%=");
}
