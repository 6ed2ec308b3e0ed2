#pragma once
// All of the firmware's devices that speak a protocol.
#include "boot/stub/firmware-memory.h"

class DeviceHandles {
public:
    template <typename Protocol> EfiStatus find() {
        return boot_services()->LocateHandleBuffer(EFI_BY_PROTOCOL, &Protocol::GUID, nullptr, &count_,
                                                   Out(handles_));
    }
    EfiHandle *begin() const { return handles_.get(); }
    EfiHandle *end() const { return handles_.get() + count_; }

private:
    OwnedPool<EfiHandle> handles_;
    size_t count_ = 0;
};
