#pragma once
// Domain names with a meaning of their own: those of addresses, of services, and those that no server is
// asked for.
#include "fundamental/api.h"

union in_addr_union;

// Yes and no are 1 and 0, -EINVAL an invalid name.
CV_API_BEGIN
int dns_name_dont_resolve(const char *name);

// "1.2.0.192.in-addr.arpa" and its likes for IPv6.
int dns_name_reverse(int family, const in_addr_union *address, char **ret);
int dns_name_address(const char *name, int *ret_family, in_addr_union *ret); // 0: not the name of an address

// "My Printer" is the name of a service, "_ipp._tcp" its type. Service discovery knows TCP and UDP only.
int dns_service_name_is_valid(const char *name);
int dns_srv_type_is_valid(const char *type);
int dnssd_srv_type_is_valid(const char *type);
int dns_service_join(const char *name, const char *type, const char *domain, char **ret);
// What the text lacks is NULL; each result may be left out.
int dns_service_split(const char *joined, char **ret_name, char **ret_type, char **ret_domain);
CV_API_END
