#pragma once
// A TPM 2.0 chip in software: within the body it is this machine's usual one, in its first boot. The body has
// a network and a /run of its own. It is skipped where the chip's program or the libraries for chips are
// missing.
#include <functional>

void run_with_chip(const std::function<void()> &body);
