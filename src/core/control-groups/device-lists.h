#pragma once
// Lists of devices that have numbers of their own: CGroupIODeviceWeight and its like. Each item owns its
// path, and the newest comes first.
#include "basic/collections/linked-list.h"
#include "basic/text/paths.h"
#include "core/control-groups/cgroup-settings.h"

template <auto links, typename Item> Item *find_device(Item *head, const char *path) {
    for (Item *item : each_in_list<links>(head))
        if (path_equal(item->path, path))
            return item;
    return nullptr;
}

// A new item that begins as the given values; NULL when memory is short.
template <auto links, typename Item>
[[nodiscard]] Item *add_device(Item *&head, OwnedString path, const Item &values = {}) {
    Item *const item = path ? allocate<Item>(1) : nullptr;
    if (item) {
        *item = values;
        item->path = path.release();
        list_prepend<links>(head, item);
    }
    return item;
}

// The item of that path, a new one if need be.
template <auto links, typename Item>
[[nodiscard]] Item *ensure_device(Item *&head, const char *path, const Item &values = {}) {
    Item *const known = find_device<links>(head, path);
    return known ? known : add_device<links>(head, OwnedString(strdup(path)), values);
}

// The limits of a device for which none is set.
inline CGroupIODeviceLimit no_io_limits() {
    CGroupIODeviceLimit limits = {};
    memcpy(limits.limits, cgroup_io_limit_defaults, sizeof limits.limits);
    return limits;
}
constexpr CGroupBlockIODeviceBandwidth no_bandwidths = {{}, nullptr, CGROUP_LIMIT_MAX, CGROUP_LIMIT_MAX};
