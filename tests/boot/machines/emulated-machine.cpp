/*
 * Starts the emulator as a child process and collects what it writes to the serial port through a
 * pipe. The constructor turns the setup into arguments and files in a scratch folder, then forks.
 * read_on() is the one place that reads the pipe; wait_for() and wait_for_end() call it until
 * their condition holds or the deadline passes. reports() parses only what has been read by then,
 * so one of these has to run before it. Commands take another way, through the monitor's socket in
 * the same folder.
 */
#include "tests/boot/machines/emulated-machine.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <poll.h>
#include <sstream>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char EMULATOR[] = "/usr/bin/qemu-system-x86_64";
constexpr char UEFI_CODE[] = "/usr/share/OVMF/OVMF_CODE_4M.fd",
               UEFI_VARIABLES[] = "/usr/share/OVMF/OVMF_VARS_4M.fd";
// Counts from the constructor for the machine's whole life, not anew for each wait.
constexpr double TIME_OUT = 100; // seconds

double now() {
    // The monotonic clock doesn't jump when the system's time is set, so the deadline stays right.
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

std::vector<std::string> arguments_for(const MachineSetup &setup, const std::string &monitor) {
    // The hardware's own virtualisation is slower for boots of a second, and not every machine has it.
    std::vector<std::string> arguments{EMULATOR,
                                       "-accel",
                                       "tcg",
                                       "-cpu",
                                       setup.processor,
                                       "-m",
                                       setup.memory,
                                       "-nodefaults",
                                       "-display",
                                       "none",
                                       "-no-reboot",
                                       "-serial",
                                       "stdio",
                                       "-monitor",
                                       "unix:" + monitor + ",server=on,wait=off",
                                       "-device",
                                       "isa-debug-exit,iobase=0xf4,iosize=4"};
    if (!setup.image.empty())
        arguments.insert(arguments.end(),
                         {"-kernel", built_image(setup.image), "-append", setup.command_line});
    // The code is mapped read-only. With snapshot=on, changes to the variables go to a temporary
    // file, so each machine starts with the installed ones and several can run at once.
    if (setup.firmware == Firmware::Uefi)
        arguments.insert(arguments.end(),
                         {"-drive", std::string("if=pflash,format=raw,readonly=on,file=") + UEFI_CODE,
                          "-drive", std::string("if=pflash,format=raw,snapshot=on,file=") + UEFI_VARIABLES});
    arguments.insert(arguments.end(), setup.further_arguments.begin(), setup.further_arguments.end());
    return arguments;
}

} // namespace

// Returns the reason why a test can't run, or an empty string if nothing is missing.
std::string missing_for(Firmware firmware) {
    if (access(EMULATOR, X_OK) != 0)
        return std::string(EMULATOR) + " is not installed";
    if (firmware == Firmware::Uefi && (access(UEFI_CODE, R_OK) != 0 || access(UEFI_VARIABLES, R_OK) != 0))
        return std::string(UEFI_CODE) + " is not installed";
    return {};
}

std::string built_image(const std::string &name) {
    if (name.starts_with('/'))
        return name;
    // Only "bootimage" itself comes from BOOT_IMAGES; a name such as "large-bootimage" is looked
    // up in TEST_IMAGES.
    return (name == "bootimage" ? BOOT_IMAGES : TEST_IMAGES) + ("/" + name);
}

EmulatedMachine::EmulatedMachine(const MachineSetup &setup) : deadline_(now() + TIME_OUT) {
    auto arguments = arguments_for(setup, folder_.path("monitor"));
    if (!setup.initrd_text.empty())
        arguments.insert(arguments.end(), {"-initrd", folder_.file("initrd", setup.initrd_text)});
    for (const auto &[name, content] : setup.volume)
        folder_.file("volume/" + name, content);
    if (!setup.volume.empty())
        arguments.insert(arguments.end(), {"-drive", "format=raw,file=fat:rw:" + folder_.path("volume")});
    // Collected only after the last insertion, because a growing vector moves its strings and
    // would leave these pointers dangling. execv() needs the null at the end.
    std::vector<char *> pointers;
    for (std::string &argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    int ends[2];
    // Both ends close by themselves when the emulator is executed. The copies that dup2() makes
    // don't inherit the flag and stay open.
    if (pipe2(ends, O_CLOEXEC) != 0)
        return;
    process_ = fork();
    if (process_ == 0) {
        // The serial port is tied to standard input as well, and mustn't take the input of the
        // test.
        dup2(open("/dev/null", O_RDONLY), STDIN_FILENO);
        dup2(ends[1], STDOUT_FILENO);
        dup2(ends[1], STDERR_FILENO);
        execv(EMULATOR, pointers.data());
        // Reached only if execv() fails. Unlike exit(), this doesn't flush buffers copied from the
        // parent or run its exit handlers.
        _exit(127);
    }
    // While the parent held this end open, reading would never see the end of the output, even
    // after the emulator is gone.
    close(ends[1]);
    serial_port_ = ends[0];
}

EmulatedMachine::~EmulatedMachine() {
    // wait_for_end() sets this to -1 once it has collected the process, so that no signal goes to
    // a number that may belong to another process by now.
    if (process_ > 0) {
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }
    close(serial_port_);
}

bool EmulatedMachine::read_on() {
    pollfd port{serial_port_, POLLIN, 0};
    const double left = deadline_ - now();
    // The added millisecond rounds up: with 0.4 ms left, poll() would otherwise get 0 and return
    // at once.
    if (left <= 0 || poll(&port, 1, static_cast<int>(left * 1000) + 1) != 1)
        return false;
    char buffer[4096];
    const ssize_t size = read(serial_port_, buffer, sizeof buffer);
    if (size <= 0)
        return false;
    output_.append(buffer, size);
    return true;
}

bool EmulatedMachine::wait_for(const std::string &text) {
    size_t place;
    // Searches all output since the last match again, so a text that arrives in two pieces is
    // found. Each match moves the start forward, so successive calls expect their texts in this
    // order.
    while ((place = output_.find(text, found_until_)) == std::string::npos)
        if (!read_on())
            return false;
    found_until_ = place + text.size();
    return true;
}

void EmulatedMachine::command(const std::string &line) {
    const int monitor = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // The last byte stays zero from the initialisation, as strncpy() adds none when it fills the
    // space.
    strncpy(address.sun_path, folder_.path("monitor").c_str(), sizeof address.sun_path - 1);
    const std::string text = line + "\n";
    if (connect(monitor, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
        write(monitor, text.data(), text.size()) == static_cast<ssize_t>(text.size())) {
        // The answer ends with the prompt for the next command, after the one that greets.
        std::string answer;
        char character;
        // Waiting for the second prompt makes sure that the command has been carried out before
        // this returns. A closed connection ends the loop too.
        for (int prompts = 0; prompts < 2 && read(monitor, &character, 1) == 1;) {
            answer += character;
            prompts += answer.ends_with("(qemu) ");
        }
    }
    close(monitor);
}

int EmulatedMachine::wait_for_end() {
    while (read_on())
        ;
    // read_on() returns false both at the end of the output and at the deadline. After the
    // deadline the process is left for the destructor to kill.
    if (now() >= deadline_)
        return -1;
    int status = 0;
    waitpid(process_, &status, 0);
    process_ = -1;
    // An emulator killed by a signal gives -1 like a time-out. A test kernel that came to its end
    // gives 33.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

std::map<std::string, std::string> EmulatedMachine::reports() const {
    std::map<std::string, std::string> reports;
    std::istringstream lines(output_);
    for (std::string line; std::getline(lines, line);) {
        // Splits at the first equals sign only, so "command line=next=a" keeps "next=a" as its
        // value. Of several lines with one name the last counts: after a chained start, the second
        // kernel's reports replace the first's.
        const size_t equals = line.find('=');
        if (equals != std::string::npos)
            reports[line.substr(0, equals)] = line.substr(equals + 1);
    }
    return reports;
}
