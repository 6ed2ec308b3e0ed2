#pragma once
// How long something takes, for limits that also hold while the machine has much else to do.
#include <chrono>
#include <fstream>
#include <string>
#include <sys/types.h>

// What this process, and another one that works for it, wait for a processor doesn't count.
template <class Body> double seconds_of(Body &&body, pid_t worker = 0) {
    const auto clock = [=] {
        double ran, waited, all = 0; // in nanoseconds
        for (const std::string &process : {std::string("self"), std::to_string(worker)})
            if (std::ifstream("/proc/" + process + "/schedstat") >> ran >> waited)
                all += waited;
        const std::chrono::duration<double> now = std::chrono::steady_clock::now().time_since_epoch();
        return now.count() - all / 1e9;
    };
    const double begin = clock();
    body();
    return clock() - begin;
}
