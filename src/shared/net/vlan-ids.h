#pragma once
// Numbers of virtual networks, from 0 to 4094, as settings have them.
#include "fundamental/api.h"
#include "shared/config/config-files.h"

#include <stdint.h>

constexpr uint16_t VLANID_MAX = 4094;

CV_API_BEGIN
int parse_vlanid(const char *text, uint16_t *ret);                              // -ERANGE: too large
int parse_vid_range(const char *text, uint16_t *ret_first, uint16_t *ret_last); // "10-20" or one number
CONFIG_PARSER(config_parse_vlanid);                                             // uint16_t
CONFIG_PARSER(config_parse_default_port_vlanid);                                // uint16_t, "none" is 0
CV_API_END
