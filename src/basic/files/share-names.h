#pragma once
// Names of shares on the network, such as //server/share/folder.
#include "fundamental/api.h"

CV_API_BEGIN
int parse_cifs_service(const char *text, char **ret_host, char **ret_service, char **ret_path);
CV_API_END
