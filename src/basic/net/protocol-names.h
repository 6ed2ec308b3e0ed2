#pragma once
// Names of what is written in addresses and firewall rules: the protocols above IP.
#include "fundamental/api.h"

CV_API_BEGIN
const char *ip_protocol_to_name(int protocol);
int ip_protocol_from_name(const char *name);      // in any letter case
const char *ip_protocol_to_tcp_udp(int protocol); // NULL for any other
int ip_protocol_from_tcp_udp(const char *name);
// A name or a number; unless relaxed, the number must have a name. Nothing is 0.
int parse_ip_protocol_full(const char *text, bool relaxed);
CV_API_END

inline int parse_ip_protocol(const char *text) { return parse_ip_protocol_full(text, false); }
