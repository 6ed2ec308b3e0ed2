#pragma once
// Kernel settings below /proc/sys. Names are written with dots or with slashes.
#include "fundamental/api.h"

CV_API_BEGIN
// In place, to the form with slashes.
char *sysctl_normalize(char *name);
int sysctl_read(const char *property, char **ret);
int sysctl_write(const char *property, const char *value);
int sysctl_writef(const char *property, const char *format, ...) __attribute__((format(printf, 2, 3)));

// Settings of IPv4 or IPv6, of one network interface when it is named.
int sysctl_read_ip_property(int family, const char *ifname, const char *property, char **ret);
int sysctl_write_ip_property(int family, const char *ifname, const char *property, const char *value);
bool socket_ipv6_is_enabled(void);
CV_API_END
