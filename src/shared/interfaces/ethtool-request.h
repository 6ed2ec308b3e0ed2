#pragma once
// One question or order to a network card, in a record that begins with its command number.
#include "fundamental/memory-blocks.h"

#include <linux/ethtool.h>
#include <stdint.h>

int ethtool_request(int *fd, const char *ifname, void *command);

// A record with room for what follows it.
template <typename Command> OwnedBlock<Command> new_command(uint32_t number, size_t size_behind) {
    auto *command = static_cast<Command *>(calloc(1, sizeof(Command) + size_behind));
    if (command)
        command->cmd = number;
    return OwnedBlock<Command>(command);
}

// Stores a value and says whether it is a new one.
template <typename Field> bool change_field(Field &field, Field value) {
    const bool differs = field != value;
    field = value;
    return differs;
}
