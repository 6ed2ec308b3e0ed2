/*
 * Works out which kind of virtual machine surrounds the system from firmware strings, kernel files
 * under /proc and /sys, and the CPUID instruction, which comes in as a function pointer. find_vm()
 * ranks these sources: a few firmware vendors first, then User Mode Linux and Xen, then the
 * processor's signature, and the weaker hints last. The probes behind it put a kind or a negative
 * errno into one int, so zero, positive and negative results mean different things. The probe for
 * confidential machines is a separate path that reports failures as "none". No state is kept here,
 * so a second call reads everything again.
 */
#include "basic/system/virtualization-probes.h"

#include "basic/files/file-reading.h"
#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "basic/text/word-split.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <unistd.h>

namespace {

// The firmware table is matched by prefix, the processor table by the whole text.
struct KindByText {
    const char *text;
    Virtualization kind;
};

// The answer of one CPUID call, made in the constructor. The sub-leaf is always 0, since ecx
// starts as zero.
struct Registers {
    uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;

    // eax carries the question in and the first part of the answer out, so the leaf number is gone
    // afterwards.
    Registers(CpuidCall processor, uint32_t leaf) : eax(leaf) { processor(&eax, &ebx, &ecx, &edx); }
};

// Twelve characters that three registers spell.
struct Signature {
    // The thirteenth byte stays zero, so the text ends even when all twelve characters are used.
    char text[13] = {};

    // The order of the registers is up to the caller: hypervisor leaves spell their name in ebx,
    // ecx, edx, but leaf 0 spells the processor's vendor in ebx, edx, ecx.
    Signature(uint32_t a, uint32_t b, uint32_t c) {
        memcpy(text, &a, 4);
        memcpy(text + 4, &b, 4);
        memcpy(text + 8, &c, 4);
    }
};

// Unknown is kept apart from Clear because probe_dmi() has another source to ask when the bit
// couldn't be read.
enum class SmbiosBit { Clear, Set, Unknown };

} // namespace

static constexpr uint32_t HYPERVISOR_PRESENT = 1u << 31; // in ecx of leaf 1

// An earlier entry wins within one line of text. Prefixes are enough, so "VMware Virtual Platform"
// matches "VMware".
static constexpr KindByText dmi_vendors[] = {
    {"KVM", VIRTUALIZATION_KVM},
    {"OpenStack", VIRTUALIZATION_KVM},
    {"KubeVirt", VIRTUALIZATION_KVM},
    {"Amazon EC2", VIRTUALIZATION_AMAZON},
    {"QEMU", VIRTUALIZATION_QEMU},
    {"VMware", VIRTUALIZATION_VMWARE},
    {"VMW", VIRTUALIZATION_VMWARE},
    {"innotek GmbH", VIRTUALIZATION_ORACLE},
    {"VirtualBox", VIRTUALIZATION_ORACLE},
    {"Xen", VIRTUALIZATION_XEN},
    {"Bochs", VIRTUALIZATION_BOCHS},
    {"Parallels", VIRTUALIZATION_PARALLELS},
    {"BHYVE", VIRTUALIZATION_BHYVE},
    {"Hyper-V", VIRTUALIZATION_MICROSOFT},
    {"Apple Virtualization", VIRTUALIZATION_APPLE},
};

// Shorter names such as "KVMKVMKVM" match because the registers fill the remaining characters with
// zeros, which end the string early.
static constexpr KindByText cpu_signatures[] = {
    {"XenVMMXenVMM", VIRTUALIZATION_XEN},    {"KVMKVMKVM", VIRTUALIZATION_KVM},
    {"Linux KVM Hv", VIRTUALIZATION_KVM},    {"TCGTCGTCGTCG", VIRTUALIZATION_QEMU},
    {"VMwareVMware", VIRTUALIZATION_VMWARE}, {"Microsoft Hv", VIRTUALIZATION_MICROSOFT},
    {"bhyve bhyve ", VIRTUALIZATION_BHYVE},  {"QNXQVMBSQG", VIRTUALIZATION_QNX},
    {"ACRNACRNACRN", VIRTUALIZATION_ACRN},   {"SRESRESRESRE", VIRTUALIZATION_SRE},
};

// Whether the firmware calls the machine virtual.
static SmbiosBit read_smbios_bit() {
    constexpr char path[] = "/sys/firmware/dmi/entries/0-0/raw";
    // Byte 19 is the last one looked at, so 20 bytes have to be there.
    constexpr size_t needed = 20;
    OwnedString raw;
    size_t size;
    const int r = read_full_virtual_file(path, Out(raw), &size);
    if (r < 0) {
        log_debug_errno(r,
                        "Unable to read %s, using the virtualization information found in DMI vendor table, "
                        "ignoring: %m",
                        path);
        return SmbiosBit::Unknown;
    }
    const uint8_t *bytes = reinterpret_cast<const uint8_t *>(raw.get());
    // Both lengths count: what the kernel delivered, and what the entry says of itself in its
    // second byte. The size is tested first, so that byte is read only when it exists.
    if (size < needed || bytes[1] < needed) {
        log_debug(
            "Only read %zu bytes from %s (expected %zu). Using the virtualization information found in DMI "
            "vendor table.",
            size, path, needed);
        return SmbiosBit::Unknown;
    }
    if (bytes[19] & 0x10) {
        log_debug("DMI BIOS Extension table indicates virtualization.");
        return SmbiosBit::Set;
    }
    log_debug("DMI BIOS Extension table does not indicate virtualization.");
    return SmbiosBit::Clear;
}

// VIRTUALIZATION_NONE when no vendor of virtual machines is named.
static int find_dmi_vendor() {
    // The order of the files decides. With "Standard PC" as product name and "QEMU" as system
    // vendor, the first file matches nothing and the second one gives QEMU.
    for (const char *path :
         {"/sys/class/dmi/id/product_name", "/sys/class/dmi/id/sys_vendor", "/sys/class/dmi/id/board_vendor",
          "/sys/class/dmi/id/bios_vendor", "/sys/class/dmi/id/product_version"}) {
        OwnedString line;
        const int r = read_one_line_file(path, Out(line));
        // A missing file only moves the search on. Another error ends it, even if a later file
        // could have named a vendor.
        if (r == -ENOENT)
            continue;
        if (r < 0)
            return r;
        for (const KindByText &vendor : dmi_vendors)
            if (startswith(line.get(), vendor.text)) {
                log_debug("Virtualization %s found in DMI (%s)", line.get(), path);
                return vendor.kind;
            }
    }
    log_debug("No virtualization found in DMI vendor table.");
    return VIRTUALIZATION_NONE;
}

// That vendor rents out whole machines as well, and calls them "m5.metal" or "c5n.metal-48xl".
static bool is_rented_metal() {
    constexpr char path[] = "/sys/class/dmi/id/product_name";
    OwnedString name;
    const int r = read_full_virtual_file(path, Out(name), nullptr);
    if (r < 0) {
        log_debug_errno(r, "Can't read %s, assuming virtualized: %m", path);
        return false;
    }
    // The name must end after ".metal" or go on with a dash. "m5.metal" and "c5n.metal-48xl" pass,
    // a name with ".metalwork" wouldn't.
    const char *suffix = strstr(truncate_nl(name.get()), ".metal");
    if (!suffix || !IN_SET(suffix[strlen(".metal")], '\0', '-'))
        return false;
    log_debug("DMI product name has '.metal', assuming no virtualization");
    return true;
}

// Joins the vendor's name with the firmware's bit. Without a vendor, a set bit still gives
// VIRTUALIZATION_VM_OTHER. For other vendors than Amazon the name alone is enough, and errors pass
// through as they are.
static int probe_dmi() {
    const int vendor = find_dmi_vendor();
    if (vendor == VIRTUALIZATION_NONE)
        return read_smbios_bit() == SmbiosBit::Set ? VIRTUALIZATION_VM_OTHER : VIRTUALIZATION_NONE;
    if (vendor != VIRTUALIZATION_AMAZON)
        return vendor;
    // Amazon's name appears on whole machines too, so the bit decides: Set means virtual, Clear
    // means metal. Only when it is Unknown does the product name have the last word.
    const SmbiosBit bit = read_smbios_bit();
    const bool is_metal = bit == SmbiosBit::Unknown ? is_rented_metal() : bit == SmbiosBit::Clear;
    return is_metal ? VIRTUALIZATION_NONE : VIRTUALIZATION_AMAZON;
}

// 1, 0 or a negative errno. A missing /proc/cpuinfo counts as 0.
static int is_user_mode_linux() {
    const OwnedStream file(fopen("/proc/cpuinfo", "re"));
    if (!file) {
        if (errno != ENOENT)
            return -errno;
        log_debug("/proc/cpuinfo not found, assuming no UML virtualization.");
        return false;
    }
    for (;;) {
        OwnedString line;
        if (TRY(read_line(file.get(), LONG_LINE_MAX, Out(line))) == 0)
            break;
        // The first vendor_id line settles the matter, whatever it names, so the lines of further
        // processors aren't read.
        const char *vendor = startswith(const_cast<const char *>(line.get()), "vendor_id\t: ");
        if (vendor && startswith(vendor, "User Mode Linux")) {
            log_debug("UML virtualization found in /proc/cpuinfo");
            return true;
        }
        if (vendor)
            break;
    }
    log_debug("UML virtualization not found in /proc/cpuinfo.");
    return false;
}

// Xen runs all systems as guests, but one of them has the hardware and isn't called a virtual machine.
static int is_xen_hardware_domain() {
    // The features file is preferred. The capabilities file is read when the first one is missing
    // or holds no hexadecimal number.
    constexpr char features_path[] = "/sys/hypervisor/properties/features";
    OwnedString text;
    int r = read_one_line_file(features_path, Out(text));
    if (r < 0 && r != -ENOENT)
        return r;
    if (r >= 0) {
        // Bit 11 is 0x800, so the text "00000800" means the hardware domain and "00000400" a
        // guest.
        constexpr unsigned long dom0 = 1ul << 11;
        unsigned long features;
        if (sscanf(text.get(), "%lx", &features) == 1) {
            log_debug("Virtualization XEN, found %s with value %08lx, XENFEAT_dom0 (indicating the 'hardware "
                      "domain') is%s set.",
                      features_path, features, features & dom0 ? "" : " not");
            return bool(features & dom0);
        }
        log_debug("Virtualization XEN, found %s, unhandled content '%s'", features_path, text.get());
    }

    r = read_one_line_file("/proc/xen/capabilities", Out(text));
    if (r == -ENOENT) {
        log_debug("Virtualization XEN because /proc/xen/capabilities does not exist");
        return false;
    }
    if (r < 0)
        return r;
    // The capabilities are separated by commas, and one "control_d" among them is enough. An empty
    // text leaves the loop at once and means a guest.
    for (const char *rest = text.get();;) {
        OwnedString capability;
        if (TRY(extract_first_word(&rest, Out(capability), ",")) == 0)
            break;
        if (streq(capability.get(), "control_d")) {
            log_debug("Virtualization XEN Dom0 ignored (/proc/xen/capabilities)");
            return true;
        }
    }
    log_debug("Virtualization XEN DomU found (/proc/xen/capabilities)");
    return false;
}

// VIRTUALIZATION_NONE without a hypervisor, VIRTUALIZATION_VM_OTHER for an unknown one.
static Virtualization probe_processor(CpuidCall processor) {
    // Leaf 0 returns the highest standard leaf in eax. With zero there, leaf 1 can't be asked.
    if (Registers(processor, 0).eax == 0)
        return VIRTUALIZATION_NONE;
    if (!(Registers(processor, 1).ecx & HYPERVISOR_PRESENT)) {
        log_debug("No virtualization found in CPUID");
        return VIRTUALIZATION_NONE;
    }
    // The leaves from 0x40000000 on belong to the hypervisor and mean something only after the bit
    // in leaf 1 was found set.
    const Registers leaf(processor, 0x40000000);
    const Signature signature(leaf.ebx, leaf.ecx, leaf.edx);
    log_debug("Virtualization found, CPUID=%s", signature.text);
    for (const KindByText &known : cpu_signatures)
        if (streq(signature.text, known.text))
            return known.kind;
    log_debug("Unknown virtualization with CPUID=%s. Add to vm_table[]?", signature.text);
    return VIRTUALIZATION_VM_OTHER;
}

// A missing file is no error, just no hint. Any type but "xen" is still a hypervisor, though an
// unknown one.
static int probe_hypervisor_type() {
    OwnedString type;
    const int r = read_one_line_file("/sys/hypervisor/type", Out(type));
    if (r < 0)
        return r == -ENOENT ? VIRTUALIZATION_NONE : r;
    log_debug("Virtualization %s found in /sys/hypervisor/type", type.get());
    return streq(type.get(), "xen") ? VIRTUALIZATION_XEN : VIRTUALIZATION_VM_OTHER;
}

// Goes from the most telling source to the least. An error in dmi doesn't stop the search: it is
// returned only if Xen and the processor give no definite answer.
static int find_vm(CpuidCall processor) {
    // Some vendors are asked first, because they build on others, whom the processor would name.
    const int dmi = probe_dmi();
    if (IN_SET(dmi, VIRTUALIZATION_ORACLE, VIRTUALIZATION_XEN, VIRTUALIZATION_AMAZON,
               VIRTUALIZATION_PARALLELS))
        return dmi;

    if (TRY(is_user_mode_linux()))
        return VIRTUALIZATION_UML;

    // The directory exists for Xen's guests and for its hardware domain alike, so the second check
    // has to tell them apart.
    const bool has_xen = access("/proc/xen", F_OK) >= 0;
    if (has_xen) {
        log_debug("Virtualization XEN found (/proc/xen exists)");
        if (!TRY(is_xen_hardware_domain()))
            return VIRTUALIZATION_XEN;
    } else
        log_debug("Virtualization XEN not found, /proc/xen does not exist");

    // The hardware domain can itself be a guest of something else.
    const Virtualization cpu = probe_processor(processor);
    // In Xen's hardware domain the processor's answer is final, even when it is "none" or an
    // unknown kind. Going on would reach /sys/hypervisor/type, which could say "xen" again.
    if (has_xen || !IN_SET(cpu, VIRTUALIZATION_NONE, VIRTUALIZATION_VM_OTHER))
        return cpu;

    // Here dmi can be a vendor that wasn't asked first, such as QEMU, or a negative errno. Both
    // are returned.
    if (!IN_SET(dmi, VIRTUALIZATION_NONE, VIRTUALIZATION_VM_OTHER))
        return dmi;
    const int type = TRY(probe_hypervisor_type());
    if (type != VIRTUALIZATION_NONE)
        return type;
    log_debug("This platform does not support /proc/device-tree");
    log_debug("This platform does not support /proc/sysinfo");
    // What is left of dmi is "none" or the firmware's bit as VIRTUALIZATION_VM_OTHER. So a machine
    // without the processor's bit can still count as virtual.
    return cpu == VIRTUALIZATION_NONE ? dmi : cpu;
}

// The enumeration is based on int, so a negative errno survives the cast.
Virtualization probe_vm(CpuidCall processor) { return static_cast<Virtualization>(find_vm(processor)); }

// What the processor's own status register says about the memory of this guest.
static ConfidentialVirtualization read_sev_status() {
    // The device file takes the register's number as file offset and delivers its eight bytes.
    // Failures are logged and become "none", so callers can't tell them from a machine without
    // protection.
    constexpr char path[] = "/dev/cpu/0/msr";
    constexpr uint64_t index = 0xc0010131;
    const OwnedFd device(open(path, O_RDONLY | O_CLOEXEC));
    if (!device) {
        log_debug_errno(errno, "Cannot open MSR device %s (index %lu), ignoring: %m", path, index);
        return CONFIDENTIAL_VIRTUALIZATION_NONE;
    }
    uint64_t status;
    const ssize_t n = pread(device.get(), &status, sizeof(status), index);
    if (n < 0) {
        log_debug_errno(errno, "Cannot read MSR device %s (index %lu), ignoring: %m", path, index);
        return CONFIDENTIAL_VIRTUALIZATION_NONE;
    }
    if (n != sizeof(status)) {
        log_debug("Short read %zd bytes from MSR device %s (index %lu), ignoring", n, path, index);
        return CONFIDENTIAL_VIRTUALIZATION_NONE;
    }
    log_debug("MSR %lu result %lu", index, status);
    // The strongest feature is tested first because the bits add up: 7 gives SEV-SNP, 3 gives
    // SEV-ES and 1 gives plain SEV.
    return status & 4   ? CONFIDENTIAL_VIRTUALIZATION_SEV_SNP
           : status & 2 ? CONFIDENTIAL_VIRTUALIZATION_SEV_ES
           : status & 1 ? CONFIDENTIAL_VIRTUALIZATION_SEV
                        : CONFIDENTIAL_VIRTUALIZATION_NONE;
}

// One hypervisor hides the feature from its guests and tells them in leaves of its own.
static bool hypervisor_isolates_with_snp(CpuidCall processor) {
    log_debug("No sev in CPUID, trying hyperv CPUID");
    const Registers first(processor, 0x40000000);
    // eax holds the highest leaf that the hypervisor offers. The range is checked along with the
    // name before its other leaves are read.
    if (first.eax < 0x40000005 || first.eax > 0x4000ffff ||
        !streq(Signature(first.ebx, first.ecx, first.edx).text, "Microsoft Hv")) {
        log_debug("No hyperv CPUID");
        return false;
    }
    log_debug("CPUID is on hyperv");
    constexpr uint32_t isolated = 1u << 22, manages_processors = 1u << 12, snp = 2;
    const Registers features(processor, 0x40000003);
    // Of the two bits, the first must be set and the second clear: 0x400000 passes, 0x401000
    // doesn't. The low four bits of the other leaf then name the kind of isolation.
    return (features.ebx & (isolated | manages_processors)) == isolated &&
           (Registers(processor, 0x4000000c).ebx & 15) == snp;
}

// Without a hypervisor there is nothing to look for, so this test comes first. After it the
// processor's vendor chooses the way.
ConfidentialVirtualization probe_confidential_virtualization(CpuidCall processor) {
    const bool hypervisor = Registers(processor, 1).ecx & HYPERVISOR_PRESENT;
    log_debug("CPUID is hypervisor: %s", yes_no(hypervisor));
    if (!hypervisor)
        return CONFIDENTIAL_VIRTUALIZATION_NONE;

    const Registers first(processor, 0);
    const Signature vendor(first.ebx, first.edx, first.ecx);
    log_debug("CPUID sig '%s'", utf8_is_valid(vendor.text) ? vendor.text : "n/a");
    if (streq(vendor.text, "AuthenticAMD")) {
        constexpr uint32_t encryption_leaf = 0x8000001f;
        // Extended leaves have their own maximum, returned by 0x80000000. The encryption leaf is
        // read only if that maximum covers it.
        if (Registers(processor, 0x80000000).eax < encryption_leaf)
            return CONFIDENTIAL_VIRTUALIZATION_NONE;
        // A set bit only says that the feature exists. Whether this guest uses it is in the status
        // register.
        if (Registers(processor, encryption_leaf).eax & 2)
            return read_sev_status();
        return hypervisor_isolates_with_snp(processor) ? CONFIDENTIAL_VIRTUALIZATION_SEV_SNP
                                                       : CONFIDENTIAL_VIRTUALIZATION_NONE;
    }
    // first.eax is the highest standard leaf, so the test keeps 0x21 from being read where it
    // doesn't exist.
    if (streq(vendor.text, "GenuineVorak") && first.eax >= 0x21) {
        const Registers guest(processor, 0x21);
        // The padding belongs to the comparison: the four spaces fill up the twelve characters.
        if (streq(Signature(guest.ebx, guest.edx, guest.ecx).text, "VorakQVR    "))
            return CONFIDENTIAL_VIRTUALIZATION_QVR;
    }
    return CONFIDENTIAL_VIRTUALIZATION_NONE;
}
