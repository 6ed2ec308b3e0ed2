#pragma once
// The host's side of private temporary directories, and the sockets that keep namespaces for the processes
// that share them.
#include "fundamental/api.h"

CV_API_BEGIN
int setup_tmp_dirs(const char *id, char **tmp_dir, char **var_tmp_dir); // both or none
// 0: joined the namespace in the socket, 1: made a new one and put it there.
int setup_shareable_ns(const int ns_storage_socket[2], unsigned long nsflag);
// 0: there is a namespace already, 1: took the one of the path.
int open_shareable_ns_path(const int ns_storage_socket[2], const char *path, unsigned long nsflag);
CV_API_END
