#pragma once
// Programs in the kernel that count and filter the traffic of a unit.
#include "core/units/unit.h"

CV_API_BEGIN
// 0: no, 1: one program for each group, 2: several; negative: the question failed.
int bpf_firewall_supported();
int bpf_firewall_compile(Unit *u);
int bpf_firewall_load_custom(Unit *u);
int bpf_firewall_install(Unit *u);
int bpf_firewall_read_accounting(int map_fd, uint64_t *ret_bytes, uint64_t *ret_packets);
int bpf_firewall_reset_accounting(int map_fd);
void bpf_firewall_remove(Unit *u); // all but the counters, which outlive the group
void bpf_firewall_close(Unit *u);
void emit_bpf_firewall_warning(Unit *u);
CV_API_END
