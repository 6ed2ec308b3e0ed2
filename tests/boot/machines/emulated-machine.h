#pragma once
// An emulated machine that starts a boot image. What the kernel in it reports on the serial port can be
// compared.
#include <map>
#include <string>
#include <sys/types.h>
#include <vector>

#include "tests/support/scratch-folder.h"

enum class Firmware { Bios, Uefi };

struct MachineSetup {
    Firmware firmware = Firmware::Bios;
    std::string processor = "max";
    std::string memory = "256";      // MiB
    std::string image = "bootimage"; // a path, or the name of an image of this build
    std::string command_line{};
    std::string initrd_text{}; // none when empty
    std::vector<std::string> further_arguments{};
    std::map<std::string, std::string> volume{}; // files on a disk, by name
};

// Why this machine can't be emulated here; empty when it can.
std::string missing_for(Firmware firmware);

// The path of an image that the build made.
std::string built_image(const std::string &name);

class EmulatedMachine {
public:
    explicit EmulatedMachine(const MachineSetup &setup);
    ~EmulatedMachine();
    EmulatedMachine(const EmulatedMachine &) = delete;

    // Reads on until the text has appeared behind what the last call found. False at the machine's end or
    // time-out.
    bool wait_for(const std::string &text);
    // A command of the emulator, such as "sendkey ret".
    void command(const std::string &line);
    // The exit status; -1 when the machine ran into the time-out.
    int wait_for_end();

    const std::string &output() const { return output_; }
    // The "name=value" lines. A kernel that starts a second one replaces its own.
    std::map<std::string, std::string> reports() const;

private:
    bool read_on();

    ScratchFolder folder_;
    pid_t process_ = -1;
    int serial_port_ = -1;
    double deadline_;
    std::string output_;
    size_t found_until_ = 0;
};
constexpr int KERNEL_IS_CONTENT = 33; // the exit status after the kernel's last report
