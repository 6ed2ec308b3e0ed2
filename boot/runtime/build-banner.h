#pragma once
// The texts that tell builds apart. The build writes them into build-identity.h.
#include "build-identity.h"

// Filled up with zeros to whole 64-bit words.
constexpr char build_banner[(sizeof BUILD_BANNER + 7) / 8 * 8] = BUILD_BANNER;
