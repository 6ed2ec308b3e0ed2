#pragma once
// The end of the list of records that the kernel gets beside the boot parameters.
#include "boot/runtime/boot-parameters.h"

class SetupDataTail {
public:
    explicit SetupDataTail(boot_params &parameters) : parameters_(parameters) {
        for (uint64_t next = parameters.hdr.setup_data; next; next = last_->next)
            last_ = at_address<setup_data_node>(next);
    }

    // The kernel owns the node from now on.
    void append(setup_data_node &node) {
        const uint64_t address = address_of(&node);
        if (last_)
            last_->next = address;
        else
            parameters_.hdr.setup_data = address;
        last_ = &node;
    }

private:
    boot_params &parameters_;
    setup_data_node *last_ = nullptr;
};
