#pragma once
// Parsers of settings for network cards and their links.
#include "fundamental/api.h"
#include "shared/config/config-files.h"

CV_API_BEGIN
CONFIG_PARSER(config_parse_duplex);                 // Duplex
CONFIG_PARSER(config_parse_port);                   // EthernetPort
CONFIG_PARSER(config_parse_mdi);                    // uint8_t
CONFIG_PARSER(config_parse_advertise);              // uint32_t[N_ADVERTISE], adds
CONFIG_PARSER(config_parse_wol);                    // uint32_t, adds
CONFIG_PARSER(config_parse_ring_buffer_or_channel); // these three: OptionalU32
CONFIG_PARSER(config_parse_coalesce_u32);
CONFIG_PARSER(config_parse_coalesce_sec);
CV_API_END
