#include "basic/process/cpu-features.h"
#include "basic/system/virtualization-probes.h"
#include "fundamental/text-basics.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <sys/mount.h>
#include <unistd.h>

namespace {

using Files = std::map<std::string, std::string>;

struct Leaf {
    uint32_t eax, ebx, ecx, edx;
};
std::map<uint32_t, Leaf> leaves; // of the processor that the probes see

void made_up_cpuid(uint32_t *eax, uint32_t *ebx, uint32_t *ecx, uint32_t *edx) {
    const Leaf leaf = leaves.contains(*eax) ? leaves[*eax] : Leaf{};
    *eax = leaf.eax, *ebx = leaf.ebx, *ecx = leaf.ecx, *edx = leaf.edx;
}

constexpr uint32_t HYPERVISOR = 1u << 31;

// A leaf with twelve characters in the order of its registers.
Leaf signature(uint32_t eax, std::string text, bool as_vendor = false) {
    text.resize(12);
    uint32_t words[3];
    memcpy(words, text.data(), 12);
    return as_vendor ? Leaf{eax, words[0], words[2], words[1]} : Leaf{eax, words[0], words[1], words[2]};
}

void write_files(const Files &files) {
    for (const auto &[path, text] : files) {
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        std::ofstream(path) << text;
    }
}

const std::string smbios(char extension) {
    return std::string("\0\x18", 2) + std::string(17, '\0') + extension;
}

TEST(VirtualMachines, ByEvidence) {
    const std::string product = "/sys/class/dmi/id/product_name", vendor = "/sys/class/dmi/id/sys_vendor",
                      bios = "/sys/firmware/dmi/entries/0-0/raw", xen = "/proc/xen/capabilities",
                      features = "/sys/hypervisor/properties/features", type = "/sys/hypervisor/type",
                      cpuinfo = "/proc/cpuinfo";
    const struct {
        const char *what, *hypervisor; // in the processor; NULL: none
        Files files;
        Virtualization kind;
    } cases[] = {
        {"nothing", nullptr, {}, VIRTUALIZATION_NONE},
        {"processor", "KVMKVMKVM", {}, VIRTUALIZATION_KVM},
        {"processor before firmware", "TCGTCGTCGTCG", {{product, "KVM\n"}}, VIRTUALIZATION_QEMU},
        {"unknown processor", "Whatever", {}, VIRTUALIZATION_VM_OTHER},
        {"unknown processor, known firmware", "Whatever", {{vendor, "QEMU"}}, VIRTUALIZATION_QEMU},
        {"firmware alone", nullptr, {{product, "Standard PC"}, {vendor, "QEMU"}}, VIRTUALIZATION_QEMU},
        {"firmware before processor", "KVMKVMKVM", {{vendor, "innotek GmbH"}}, VIRTUALIZATION_ORACLE},
        {"virtual firmware", nullptr, {{vendor, "ACME"}, {bios, smbios(0x10)}}, VIRTUALIZATION_VM_OTHER},
        {"real firmware", nullptr, {{vendor, "ACME"}, {bios, smbios(0x08)}}, VIRTUALIZATION_NONE},
        {"rented", nullptr, {{vendor, "Amazon EC2"}, {bios, smbios(0x10)}}, VIRTUALIZATION_AMAZON},
        {"rented metal", nullptr, {{vendor, "Amazon EC2"}, {bios, smbios(0)}}, VIRTUALIZATION_NONE},
        {"metal by name", nullptr, {{product, "m5.metal"}, {vendor, "Amazon EC2"}}, VIRTUALIZATION_NONE},
        {"metal by longer name",
         nullptr,
         {{product, "m5.metal-48\n"}, {vendor, "Amazon EC2"}},
         VIRTUALIZATION_NONE},
        {"other name", nullptr, {{product, "m5.metallic"}, {vendor, "Amazon EC2"}}, VIRTUALIZATION_AMAZON},
        {"user mode",
         nullptr,
         {{cpuinfo, "processor\t: 0\nvendor_id\t: User Mode Linux\n"}},
         VIRTUALIZATION_UML},
        {"guest of Xen", "KVMKVMKVM", {{xen, ""}}, VIRTUALIZATION_XEN},
        {"hardware domain", nullptr, {{xen, "a,control_d\n"}}, VIRTUALIZATION_NONE},
        {"hardware domain in a VM", "KVMKVMKVM", {{xen, ""}, {features, "00000800"}}, VIRTUALIZATION_KVM},
        {"hardware domain in an unknown VM", "What", {{xen, "control_d"}}, VIRTUALIZATION_VM_OTHER},
        {"guest by features", nullptr, {{xen, "control_d"}, {features, "00000700"}}, VIRTUALIZATION_XEN},
        {"odd features", nullptr, {{xen, "control_d"}, {features, "?"}}, VIRTUALIZATION_NONE},
        {"type", nullptr, {{type, "xen\n"}}, VIRTUALIZATION_XEN},
        {"unknown type", nullptr, {{type, "new\n"}}, VIRTUALIZATION_VM_OTHER},
    };
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/proc", "/sys"}}, [&] {
        for (const auto &[what, hypervisor, files, kind] : cases) {
            leaves = {{0, {0x16, 0, 0, 0}}, {1, {0, 0, hypervisor ? HYPERVISOR : 0, 0}}};
            leaves[0x40000000] = signature(0, hypervisor ? hypervisor : "KVMKVMKVM");
            write_files(files);
            EXPECT_EQ(probe_vm(made_up_cpuid), kind) << what;
            for (const auto &[path, text] : files)
                std::filesystem::remove_all(path.starts_with("/proc/xen") ? "/proc/xen" : path);
        }
        std::filesystem::create_directories(vendor); // can't be read
        EXPECT_EQ(probe_vm(made_up_cpuid), -EISDIR);
    });
}

TEST(VirtualMachines, Confidential) {
    const std::map<uint32_t, Leaf> amd = {{0, signature(0x10, "AuthenticAMD", true)},
                                          {1, {0, 0, HYPERVISOR, 0}},
                                          {0x80000000, {0x8000001f, 0, 0, 0}}};
    const auto with = [](std::map<uint32_t, Leaf> base, const std::map<uint32_t, Leaf> &more) {
        for (const auto &[number, leaf] : more)
            base[number] = leaf;
        return base;
    };
    const auto hyperv = with(amd, {{0x40000000, signature(0x4000000c, "Microsoft Hv")},
                                   {0x40000003, {0, 1u << 22, 0, 0}},
                                   {0x4000000c, {0, 2, 0, 0}}});
    const std::map<uint32_t, Leaf> vorak = {{0, signature(0x21, "GenuineVorak", true)},
                                            {1, {0, 0, HYPERVISOR, 0}},
                                            {0x21, signature(0, "VorakQVR    ", true)}};
    const auto sev = with(amd, {{0x8000001f, {2, 0, 0, 0}}});
    const struct {
        const char *what;
        std::map<uint32_t, Leaf> processor;
        int status; // what the processor's register says; -1: it can't be read
        ConfidentialVirtualization kind;
    } cases[] = {
        {"plain guest", amd, 7, CONFIDENTIAL_VIRTUALIZATION_NONE},
        {"no guest", with(sev, {{1, {}}}), 7, CONFIDENTIAL_VIRTUALIZATION_NONE},
        {"old processor", with(sev, {{0x80000000, {0x8000001e, 0, 0, 0}}}), 7,
         CONFIDENTIAL_VIRTUALIZATION_NONE},
        {"off", sev, 0, CONFIDENTIAL_VIRTUALIZATION_NONE},
        {"memory", sev, 1, CONFIDENTIAL_VIRTUALIZATION_SEV},
        {"and registers", sev, 3, CONFIDENTIAL_VIRTUALIZATION_SEV_ES},
        {"and pages", sev, 7, CONFIDENTIAL_VIRTUALIZATION_SEV_SNP},
        {"no register", sev, -1, CONFIDENTIAL_VIRTUALIZATION_NONE},
        {"told by the hypervisor", hyperv, -1, CONFIDENTIAL_VIRTUALIZATION_SEV_SNP},
        {"its own partition", with(hyperv, {{0x40000003, {0, 1u << 22 | 1u << 12, 0, 0}}}), -1,
         CONFIDENTIAL_VIRTUALIZATION_NONE},
        {"other vendor", vorak, -1, CONFIDENTIAL_VIRTUALIZATION_QVR},
        {"older one", with(vorak, {{0, signature(0x20, "GenuineVorak", true)}}), -1,
         CONFIDENTIAL_VIRTUALIZATION_NONE},
    };
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/dev"}}, [&] {
        std::filesystem::create_directories("/dev/cpu/0");
        for (const auto &[what, processor, status, kind] : cases) {
            std::filesystem::remove("/dev/cpu/0/msr");
            if (status >= 0) { // at its place in a file with a hole
                std::ofstream registers("/dev/cpu/0/msr", std::ios::binary);
                registers.seekp(0xc0010131);
                registers << static_cast<char>(status) << std::string(7, '\0');
            }
            leaves = processor;
            EXPECT_EQ(probe_confidential_virtualization(made_up_cpuid), kind) << what;
        }
    });
}

// Runs in a tree of its own that has no more than these files and, unless they make one, the real /proc.
void with_root(const Files &files, int namespaces, const std::function<void()> &body) {
    const ScratchFolder root;
    for (const auto &[path, text] : files)
        root.file(path.substr(1), text);
    root.folder("proc");
    run_isolated({.namespaces = CLONE_NEWNS | namespaces}, [&] {
        if (!root.has("proc/self")) {
            ASSERT_EQ(mount("/proc", root.path("proc").c_str(), nullptr, MS_BIND | MS_REC, nullptr), 0);
        }
        ASSERT_EQ(chroot(root.path().c_str()), 0);
        ASSERT_EQ(chdir("/"), 0);
        body();
    });
}

TEST(Containers, ByEvidence) {
    const std::string manager = "/run/host/container-manager", saved = "/run/corvane/container",
                      podman = "/run/.containerenv", docker = "/.dockerenv", status = "/proc/self/status";
    const struct {
        const char *what;
        Files files;
        Virtualization kind;
    } cases[] = {
        {"manager", {{manager, "lxc\n"}}, VIRTUALIZATION_LXC},
        {"our own", {{manager, "corvane-pellux"}, {docker, ""}}, VIRTUALIZATION_PELLUX},
        {"unknown manager", {{manager, "new"}}, VIRTUALIZATION_CONTAINER_OTHER},
        {"a VM's name", {{manager, "kvm"}}, VIRTUALIZATION_CONTAINER_OTHER},
        {"never by name", {{manager, "openvz"}}, VIRTUALIZATION_CONTAINER_OTHER},
        {"empty first line", {{manager, "\nlxc"}}, VIRTUALIZATION_CONTAINER_OTHER},
        {"a standard", {{manager, "oci"}, {docker, ""}}, VIRTUALIZATION_DOCKER},
        {"a standard alone", {{manager, "oci"}}, VIRTUALIZATION_CONTAINER_OTHER},
        {"from process 1", {{manager, ""}, {saved, "podman\n"}, {docker, ""}}, VIRTUALIZATION_PODMAN},
        {"files", {{podman, ""}, {docker, ""}}, VIRTUALIZATION_PODMAN},
        {"tracer", {{status, "TracerPid:\t77\n"}, {"/proc/77/comm", "proot-x86\n"}}, VIRTUALIZATION_PROOT},
        {"debugger",
         {{status, "TracerPid:\t77\n"}, {"/proc/77/comm", "gdb\n"}, {docker, ""}},
         VIRTUALIZATION_DOCKER},
        {"kernel", {{"/proc/sys/kernel/osrelease", "5.15-WSL2\n"}, {status, ""}}, VIRTUALIZATION_WSL},
        {"guest", {{"/proc/vz", ""}, {status, ""}}, VIRTUALIZATION_OPENVZ},
        {"host", {{"/proc/vz", ""}, {"/proc/bc", ""}, {status, ""}}, VIRTUALIZATION_NONE},
    };
    for (const auto &c : cases)
        with_root(c.files, 0, [&] {
            EXPECT_EQ(detect_container(), c.kind) << c.what;
            if (c.kind != VIRTUALIZATION_NONE) {
                EXPECT_EQ(detect_virtualization(), c.kind) << c.what;
            }
        });
}

TEST(Containers, Process1KnowsByItsVariable) {
    for (const auto &[value, kind] : std::initializer_list<std::pair<const char *, Virtualization>>{
             {"lxc", VIRTUALIZATION_LXC}, {"", VIRTUALIZATION_NONE}, {nullptr, VIRTUALIZATION_DOCKER}})
        with_root({{"/.dockerenv", ""}, {"/run/corvane/container", "rkt"}}, CLONE_NEWPID, [&] {
            value ? setenv("container", value, 1) : unsetenv("container");
            EXPECT_EQ(detect_container(), kind) << (value ? value : "unset");
        });
}

TEST(Containers, ByControlGroups) {
    const std::string group = "/sys/fs/cgroup/corvane/";
    const struct {
        const char *what;
        Files files;
        Virtualization kind;
    } cases[] = {
        {"real root", {{group + "release_agent", ""}}, VIRTUALIZATION_NONE},
        {"namespace", {{group + "tasks", ""}}, VIRTUALIZATION_CONTAINER_OTHER},
    };
    for (const auto &c : cases)
        with_root(c.files, 0, [&] {
            ASSERT_EQ(mount("t", "/sys/fs/cgroup", "tmpfs", 0, nullptr), 0); // what the layout is told by
            write_files(c.files);
            EXPECT_EQ(detect_container(), c.kind) << c.what;
        });
}

TEST(Surroundings, UserNamespaces) {
    constexpr char full[] = "         0          0 4294967295\n";
    const struct {
        const char *uids, *gids, *groups;
        int result;
    } cases[] = {{full, full, "allow\n", 0},    {full, full, "deny\n", 1}, {full, "0 0 1\n", "allow\n", 1},
                 {"0 5 1\n", full, "allow", 1}, {"", full, "allow", 1},    {full, "x\n", "allow", -EBADMSG},
                 {full, full, nullptr, 0}};
    for (const auto &[uids, gids, groups, result] : cases) {
        Files files = {{"/proc/self/uid_map", uids}, {"/proc/self/gid_map", gids}};
        if (groups)
            files["/proc/self/setgroups"] = groups;
        with_root(files, 0,
                  [&] { EXPECT_EQ(running_in_userns(), result) << uids << gids << or_empty(groups); });
    }
    run_isolated({.namespaces = CLONE_NEWUSER}, [] { EXPECT_EQ(running_in_userns(), 1); });
}

TEST(Surroundings, Chroot) {
    unsetenv("CORVANE_IGNORE_CHROOT");
    const ScratchFolder root;
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID}, [&] {
        EXPECT_EQ(running_in_chroot(), 0);
        run_in_child([&] { // process 1 stays outside
            ASSERT_EQ(mount("/proc", root.folder("proc").c_str(), nullptr, MS_BIND | MS_REC, nullptr), 0);
            ASSERT_EQ(chroot(root.path().c_str()), 0);
            EXPECT_EQ(running_in_chroot(), 1);
            setenv("CORVANE_IGNORE_CHROOT", "yes", 1);
            EXPECT_EQ(running_in_chroot(), 0);
        });
    });
    with_root({{"/proc/self/status", ""}}, 0, [] { EXPECT_EQ(running_in_chroot(), 1); }); // no real /proc
}

TEST(Processor, Flags) {
    std::ifstream cpuinfo("/proc/cpuinfo");
    std::string line;
    while (std::getline(cpuinfo, line) && !line.starts_with("flags"))
        ;
    line += " ";
    // The kernel hides some, but shows none that isn't there.
    int n = 0;
    for (const char *flag :
         {"pni",    "pclmulqdq", "monitor", "ssse3",   "cx16", "sse4_1",  "sse4_2", "movbe", "popcnt", "aes",
          "xsave",  "avx",       "f16c",    "rdrand",  "fpu",  "vme",     "de",     "pse",   "tsc",    "msr",
          "pae",    "mce",       "cx8",     "apic",    "sep",  "mtrr",    "pge",    "mca",   "cmov",   "pat",
          "pse36",  "clflush",   "mmx",     "fxsr",    "sse",  "sse2",    "ht",     "bmi1",  "avx2",   "bmi2",
          "rdseed", "adx",       "sha_ni",  "lahf_lm", "abm",  "syscall", "rdtscp", "lm"})
        if (line.find(std::string(" ") + flag + " ") != std::string::npos) {
            EXPECT_TRUE(has_cpu_with_flag(streq(flag, "pclmulqdq") ? "pclmul" : flag)) << flag;
            n++;
        }
    EXPECT_GT(n, 20) << line;
    for (const char *flag : {"", "SSE2", "sse4", "sse4_22"})
        EXPECT_FALSE(has_cpu_with_flag(flag)) << flag;
}

} // namespace
