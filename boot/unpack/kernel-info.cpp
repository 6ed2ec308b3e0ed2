// What boot loaders may read about the kernel beyond the setup header.
#include <stdint.h>

#include "boot/runtime/boot-parameters.h"

namespace {

struct KernelInfo {
    char header[4];
    uint32_t size;
    uint32_t total_size;
    uint32_t setup_type_max;
};

constexpr uint32_t LAST_SETUP_TYPE = 10;

[[gnu::section(".kernel_info"), gnu::used]] const KernelInfo info{
    {'L', 'T', 'o', 'P'}, sizeof(KernelInfo), sizeof(KernelInfo), SETUP_INDIRECT | LAST_SETUP_TYPE};

} // namespace
