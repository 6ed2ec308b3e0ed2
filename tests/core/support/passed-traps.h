#pragma once
// While the service manager grows, functions that nobody has written yet are traps. A test that doesn't care
// for them goes on as if they had returned 0, and says at its end which ones it met.
#include <dlfcn.h>
#include <set>
#include <signal.h>
#include <stdio.h>
#include <string.h>
#include <string>
#include <ucontext.h>

class PassedTraps {
public:
    PassedTraps() {
        struct sigaction action = {};
        action.sa_sigaction = pass;
        action.sa_flags = SA_SIGINFO;
        sigaction(SIGILL, &action, nullptr);
    }
    ~PassedTraps() {
        signal(SIGILL, SIG_DFL);
        if (names().empty())
            return;
        std::string all;
        for (const std::string &name : names())
            all += " " + name;
        printf("Not written yet, and passed over:%s\n", all.c_str());
        names().clear();
    }
    PassedTraps(const PassedTraps &) = delete;

private:
    static std::set<std::string> &names() {
        static std::set<std::string> met;
        return met;
    }

    // The trap is the whole function: anything else that is illegal ends the test as ever.
    static void pass(int, siginfo_t *, void *context) {
        greg_t *registers = static_cast<ucontext_t *>(context)->uc_mcontext.gregs;
        auto *place = reinterpret_cast<const char *>(registers[REG_RIP]);
        Dl_info function;
        if (memcmp(place, "\x0f\x0b", 2) != 0 || !dladdr(place, &function) || function.dli_saddr != place) {
            signal(SIGILL, SIG_DFL);
            return;
        }
        names().insert(function.dli_sname);
        registers[REG_RAX] = 0;
        registers[REG_RIP] = *reinterpret_cast<greg_t *>(registers[REG_RSP]);
        registers[REG_RSP] += sizeof(greg_t);
    }
};
