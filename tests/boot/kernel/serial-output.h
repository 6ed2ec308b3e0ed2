#pragma once
// The reports go to the first serial port, one "name=value" a line.
#include <stdint.h>

void put(const char *text);
void put_number(uint64_t value, unsigned base = 10);

void report(const char *name, const char *value);
void report(const char *name, uint64_t value, unsigned base = 10);
