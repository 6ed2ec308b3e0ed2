/*
 * Looks type characters up in bus_type_facts and turns its 0 for "none" into -EINVAL.
 */
#include "libcorvane/cv-bus/bus-type.h"

#include <errno.h>

bool bus_type_is_basic(char type) { return bus_type_facts[type].basic; }
bool bus_type_is_trivial(char type) { return bus_type_facts[type].trivial; }
bool bus_type_is_container(char type) { return bus_type_facts[type].container; }
bool bus_type_is_valid(char type) { return bus_type_is_basic(type) || bus_type_is_container(type); }

int bus_type_get_alignment(char type) {
    const int alignment = bus_type_facts[type].alignment;
    return alignment ? alignment : -EINVAL;
}

int bus_type_get_size(char type) {
    // 0 also for valid types without a fixed size: 's' gives -EINVAL here but 4 as alignment.
    const int size = bus_type_facts[type].size;
    return size ? size : -EINVAL;
}
