#pragma once
// How settings name security tokens and the keys on them: "pkcs11:token=Mine;object=login".
#include "fundamental/api.h"

CV_API_BEGIN
bool pkcs11_uri_valid(const char *uri);
CV_API_END
