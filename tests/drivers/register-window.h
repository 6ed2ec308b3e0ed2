#pragma once
// The registers of a simulated device. The driver's view of them is watched: every access is recorded,
// and the test can act as the hardware that changes a register in between.
#include <cstdint>
#include <functional>
#include <string>

class RegisterWindow {
public:
    RegisterWindow();
    ~RegisterWindow();
    RegisterWindow(const RegisterWindow &) = delete;

    void *driver_view() const { return watched_; }
    uint64_t &operator[](unsigned offset) const { return *reinterpret_cast<uint64_t *>(memory_ + offset); }

    // Such as "r24 r20 w10" with hexadecimal offsets, since the last call.
    std::string take_accesses();
    // Called before each access, with its number from 0 since the last take_accesses().
    std::function<void(unsigned)> before_access;

private:
    char *memory_, *watched_;
    std::string accesses_;
    unsigned count_ = 0;
    friend struct WindowSignals;
};
