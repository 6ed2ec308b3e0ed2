#pragma once
// Data that can't be compressed and that anybody can check.
#include <stdint.h>

class Noise {
public:
    uint64_t next() {
        state_ ^= state_ << 13;
        state_ ^= state_ >> 7;
        state_ ^= state_ << 17;
        return state_;
    }

private:
    uint64_t state_ = 0x9e3779b97f4a7c15;
};
