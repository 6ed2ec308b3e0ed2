#pragma once
// Namespaces that units share. The first process that needs one makes it and leaves it in a pair of sockets,
// where all others find it.
#include "basic/process/namespace-entry.h"
#include "basic/text/name-table.h"
#include "fundamental/api.h"

CV_API_BEGIN
DECLARE_NAMES(namespace_type, NamespaceType);
// 1: made and left for others, 0: joined.
int setup_shareable_ns(const int ns_storage_socket[2], unsigned long nsflag);
// 1: the one at the path is there for all now, 0: there was one already.
int open_shareable_ns_path(const int ns_storage_socket[2], const char *path, unsigned long nsflag);
bool ns_type_supported(NamespaceType type);
CV_API_END
