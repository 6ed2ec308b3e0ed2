#pragma once
// Reads and checks the arguments of method calls to network daemons. What is wrong with them is put into the
// error for the caller.
#include "basic/net/ip-address.h"
#include "libcorvane/cv-bus/cv-bus.h"
#include "shared/net/address-text.h"

CV_API_BEGIN
int bus_message_read_family(cv_bus_message *m, cv_bus_error *error, int *ret);
int bus_message_read_ifindex(cv_bus_message *m, cv_bus_error *error, int *ret);
int bus_message_read_in_addr_auto(cv_bus_message *m, cv_bus_error *error, int *ret_family,
                                  in_addr_union *ret_addr);
// "a(iay)", or "a(iayqs)" with ports and names when extended. The caller frees the array and what is in it.
int bus_message_read_dns_servers(cv_bus_message *m, cv_bus_error *error, bool extended, InAddrFull ***ret_dns,
                                 size_t *ret_n_dns);
CV_API_END
