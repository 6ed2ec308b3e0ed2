// Loads relocatable module files into the lowest 2 GiB, where their 32-bit addresses reach the host's
// functions.
#include "platform/kernel/devices.h"
#include "platform/kernel/host-core.h"
#include "platform/kernel/locks.h"
#include "platform/kernel/module-host.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <sstream>

#include <elf.h>
#include <sys/mman.h>

#if defined(__SANITIZE_ADDRESS__)
#define SANITIZED 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define SANITIZED 1
#endif
#endif

#ifdef SANITIZED
// The list serves twice: with DECLARE it declares the host's check functions, with CHECK it adds
// their entries to kernel_symbols. Another access size needs just one more X(...) here.
#define ACCESS_CHECKS(X)                                                                                     \
    X(load1) X(load2) X(load4) X(load8) X(load16) X(store1) X(store2) X(store4) X(store8) X(store16)
#define DECLARE(kind) void __asan_##kind(void *);
extern "C" {
ACCESS_CHECKS(DECLARE)
void __asan_loadN(void *, size_t);
void __asan_storeN(void *, size_t);
}
#endif

namespace module_host {
namespace {

using Address = uintptr_t;

// What the kernel itself exports. The small functions lead to code that may lie too far away for a module.
const std::map<std::string, const void *> kernel_symbols{
#define SYMBOL(name) {#name, (const void *) name}
    SYMBOL(kzalloc),
    SYMBOL(kfree),
    SYMBOL(get_random_bytes),
    SYMBOL(cond_resched),
    SYMBOL(cpu_relax),
    SYMBOL(spin_lock_init),
    SYMBOL(spin_lock_irqsave),
    SYMBOL(spin_unlock_irqrestore),
    SYMBOL(mutex_init),
    SYMBOL(mutex_lock),
    SYMBOL(mutex_unlock),
    SYMBOL(dev_err),
    SYMBOL(devm_kzalloc),
    SYMBOL(devm_ioremap_resource),
    SYMBOL(sysfs_create_group),
    SYMBOL(sysfs_remove_group),
    SYMBOL(sysfs_emit),
    SYMBOL(kstrtoint),
    SYMBOL(platform_driver_register),
    SYMBOL(platform_driver_unregister),
    SYMBOL(platform_get_memory),
    SYMBOL(acpi_match_device),
    SYMBOL(boot_cpu_has),
    SYMBOL(ida_alloc),
    SYMBOL(ida_free),
    SYMBOL(auxiliary_device_init),
    SYMBOL(auxiliary_device_uninit),
    SYMBOL(auxiliary_device_add),
    SYMBOL(auxiliary_device_delete),
    SYMBOL(auxiliary_driver_register),
    SYMBOL(auxiliary_driver_unregister),
    SYMBOL(hrtimer_setup),
    SYMBOL(hrtimer_start_range_ns),
    SYMBOL(hrtimer_try_to_cancel),
    SYMBOL(hrtimer_cancel),
    SYMBOL(hrtimer_forward_now),
    SYMBOL(ktime_get_real),
    SYMBOL(ktime_get_snapshot),
    SYMBOL(get_device_system_crosststamp),
    SYMBOL(pps_register_source),
    SYMBOL(pps_unregister_source),
    SYMBOL(pps_event),
    SYMBOL(alloc_netdev),
    SYMBOL(free_netdev),
    SYMBOL(register_netdevice),
    SYMBOL(netdev_lockdep_set_classes),
    SYMBOL(netif_carrier_on),
    SYMBOL(netif_carrier_off),
    SYMBOL(ether_setup),
    SYMBOL(eth_mac_addr),
    SYMBOL(eth_validate_addr),
    SYMBOL(ethtool_op_get_ts_info),
    SYMBOL(skb_clone_tx_timestamp),
    SYMBOL(skb_tstamp_tx),
    SYMBOL(dev_kfree_skb),
    SYMBOL(rtnl_link_register),
    SYMBOL(rtnl_link_unregister),
    SYMBOL(rtnl_lock),
    SYMBOL(rtnl_unlock),
    SYMBOL(num_possible_cpus),
    SYMBOL(smp_processor_id),
#undef SYMBOL
    {"memcpy",
     (const void *) +[](void *to, const void *from, size_t size) { return memcpy(to, from, size); }},
    {"memmove",
     (const void *) +[](void *to, const void *from, size_t size) { return memmove(to, from, size); }},
    {"memset", (const void *) +[](void *to, int byte, size_t size) { return memset(to, byte, size); }},
#ifdef SANITIZED
#define CHECK(kind) {"__asan_" #kind "_noabort", (const void *) +[](void *at) { __asan_##kind(at); }},
    ACCESS_CHECKS(CHECK){"__asan_loadN_noabort",
                         (const void *) +[](void *at, size_t size) { __asan_loadN(at, size); }},
    {"__asan_storeN_noabort", (const void *) +[](void *at, size_t size) { __asan_storeN(at, size); }},
#endif
};

// One module, from its file's bytes to its running code. Other modules point to it through needs,
// so it must keep its address, which the unique_ptr in modules provides.
struct LoadedModule {
    std::string file;
    unsigned char *memory = nullptr;
    size_t size = 0;
    // Filled together with section_sizes and under the same names, so a section found here has its
    // size there as well.
    std::map<std::string, Address> sections;
    std::map<std::string, size_t> section_sizes;
    std::multimap<std::string, std::string> info;
    // Modules whose exports this one was linked to. The set holds a provider once, however many of
    // its functions are used, so each dependent module counts as one user.
    std::set<LoadedModule *> needs;
    unsigned users = 0;

    // The memory is null if loading ended before mmap succeeded. Otherwise the code goes away too,
    // so no pointer into the module may be used afterwards.
    ~LoadedModule() {
        if (memory)
            munmap(memory, size);
    }

    std::string text(const char *name) const {
        const auto found = info.find(name);
        return found == info.end() ? "" : found->second;
    }

    // Reads a section as an array of records. A missing section gives an empty span, so loops over
    // exports or parameters do nothing there. Records that hold pointers are usable only after
    // relocation.
    template <typename Record> std::span<const Record> records(const char *section) const {
        const auto found = sections.find(section);
        if (found == sections.end())
            return {};
        return {reinterpret_cast<const Record *>(found->second), section_sizes.at(section) / sizeof(Record)};
    }

    Module &record() const { return *reinterpret_cast<Module *>(sections.at(".gnu.linkonce.this_module")); }
};

// Keyed by the name in the module's own record, not by its path. A module gets in only after its
// init succeeded.
std::map<std::string, std::unique_ptr<LoadedModule>> modules;

// Rounds up to whole pages: 4096 stays 4096, 4097 gives 8192 and 0 stays 0.
constexpr size_t page_aligned(size_t size) { return (size + 4095) & ~size_t{4095}; }

class Loader {
public:
    // Both header_ and sections_ point straight into module.file, so its bytes must not change
    // while the loader works. The caller has checked that a whole header is there.
    explicit Loader(LoadedModule &module) : module_(module), header_(at<Elf64_Ehdr>(0)) {
        sections_ = {&at<Elf64_Shdr>(header_.e_shoff), header_.e_shnum};
    }

    // The order matters: the description is readable once the sections have their places,
    // relocation needs the address of each section, and protection comes last because relocation
    // writes into code and constants.
    int load() {
        if (memcmp(header_.e_ident, ELFMAG, SELFMAG) != 0 || header_.e_type != ET_REL ||
            header_.e_machine != EM_X86_64)
            return -ENOEXEC;
        place_sections();
        read_info();
        if (module_.text("vermagic") != KERNEL_VERSION_MAGIC ||
            !module_.sections.contains(".gnu.linkonce.this_module"))
            return -ENOEXEC;
        if (module_.sections.contains(".init_array"))
            stop_machine("nobody runs the constructors of a module");
        // A relocation section names its target in sh_info. Targets with address 0, such as debug
        // sections, are not in memory and are skipped.
        for (const Elf64_Shdr &section : sections_)
            if (section.sh_type == SHT_RELA && addresses_[section.sh_info])
                if (const int r = relocate(section); r < 0)
                    return r;
        protect_sections();
        return 0;
    }

private:
    template <typename Record> const Record &at(size_t offset) const {
        return *reinterpret_cast<const Record *>(module_.file.data() + offset);
    }
    std::string section_name(const Elf64_Shdr &section) const {
        return &at<char>(sections_[header_.e_shstrndx].sh_offset + section.sh_name);
    }

    // Each section gets pages of its own, so that constants and code can be made read-only.
    void place_sections() {
        // One entry for each section header, 0 where the section takes no memory, so that section
        // indices in symbols and relocations can be used directly.
        addresses_.resize(sections_.size());
        for (const Elf64_Shdr &section : sections_)
            if (section.sh_flags & SHF_ALLOC)
                module_.size += page_aligned(section.sh_size);
        // MAP_32BIT keeps the block in the lowest 2 GiB. It starts out writable for copying and
        // relocating, and a single block lets the destructor free it with one munmap.
        void *memory = mmap(nullptr, module_.size, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_32BIT, -1, 0);
        if (memory == MAP_FAILED)
            stop_machine("no memory below 2 GiB");
        module_.memory = static_cast<unsigned char *>(memory);
        unsigned char *next = module_.memory;
        for (size_t i = 0; i < sections_.size(); i++) {
            const Elf64_Shdr &section = sections_[i];
            if (!(section.sh_flags & SHF_ALLOC) || section.sh_size == 0)
                continue;
            addresses_[i] = (Address) next;
            module_.sections[section_name(section)] = (Address) next;
            module_.section_sizes[section_name(section)] = section.sh_size;
            // A section such as .bss has no bytes in the file. The fresh anonymous mapping already
            // holds its zeros.
            if (section.sh_type != SHT_NOBITS)
                memcpy(next, &at<char>(section.sh_offset), section.sh_size);
            next += page_aligned(section.sh_size);
        }
    }

    void protect_sections() {
        for (size_t i = 0; i < sections_.size(); i++)
            if (addresses_[i]) {
                const auto flags = sections_[i].sh_flags;
                // Rounding up cannot touch a neighbour, since place_sections starts the next
                // section on a new page.
                mprotect((void *) addresses_[i], page_aligned(sections_[i].sh_size),
                         PROT_READ | (flags & SHF_WRITE ? PROT_WRITE : 0) |
                             (flags & SHF_EXECINSTR ? PROT_EXEC : 0));
            }
    }

    // Splits .modinfo at its zero bytes and each text at its first '=', so "parm=delay:a=b" gives
    // the key "parm" and the value "delay:a=b". Texts without '=' are dropped.
    void read_info() {
        const auto texts = module_.records<char>(".modinfo");
        std::istringstream stream(std::string(texts.begin(), texts.end()));
        for (std::string text; std::getline(stream, text, '\0');)
            if (const size_t equals = text.find('='); equals != std::string::npos)
                module_.info.emplace(text.substr(0, equals), text.substr(equals + 1));
    }

    // The kernel's functions come first, so a module cannot replace one by exporting the same
    // name. They need neither an import nor a license. Among the modules the first match decides,
    // even if it is then refused.
    int find_export(const std::string &name, Address *ret) {
        if (const auto own = kernel_symbols.find(name); own != kernel_symbols.end()) {
            *ret = (Address) own->second;
            return 0;
        }
        for (const auto &[owner, other] : modules)
            for (const ExportedSymbol &symbol : other->records<ExportedSymbol>("__ksymtab_gpl"))
                if (name == symbol.name) {
                    const auto [first, last] = module_.info.equal_range("import_ns");
                    const bool imported =
                        std::any_of(first, last, [&](auto &i) { return i.second == symbol.name_space; });
                    if (!imported || module_.text("license") != "GPL")
                        return -EINVAL;
                    // Only noted here. The provider's users count rises in load_module after init,
                    // so a failed load does not keep the provider from being unloaded.
                    module_.needs.insert(other.get());
                    *ret = (Address) symbol.address;
                    return 0;
                }
        return -ENOENT;
    }

    // In a relocatable file st_value is an offset into the symbol's section, so the section's new
    // address is added. An undefined symbol has only a name, kept in the string table that sh_link
    // gives.
    int symbol_address(const Elf64_Shdr &table, size_t index, Address *ret) {
        const auto &symbol = at<Elf64_Sym>(table.sh_offset + index * sizeof(Elf64_Sym));
        if (symbol.st_shndx == SHN_UNDEF)
            return find_export(&at<char>(sections_[table.sh_link].sh_offset + symbol.st_name), ret);
        // Also catches reserved indices such as SHN_ABS, which would reach past the end of
        // addresses_.
        if (symbol.st_shndx >= sections_.size())
            return -ENOEXEC;
        *ret = addresses_[symbol.st_shndx] + symbol.st_value;
        return 0;
    }

    int relocate(const Elf64_Shdr &section) {
        for (size_t i = 0; i < section.sh_size / sizeof(Elf64_Rela); i++) {
            const auto &entry = at<Elf64_Rela>(section.sh_offset + i * sizeof(Elf64_Rela));
            Address symbol;
            if (const int r = symbol_address(sections_[section.sh_link], ELF64_R_SYM(entry.r_info), &symbol);
                r < 0)
                return r;
            const Address place = addresses_[section.sh_info] + entry.r_offset;
            const auto value = (int64_t) (symbol + (Address) entry.r_addend);
            switch (ELF64_R_TYPE(entry.r_info)) {
            case R_X86_64_64:
                memcpy((void *) place, &value, sizeof value);
                break;
            case R_X86_64_32:
            case R_X86_64_32S:
                // The processor widens one type with zeros and the other with the sign. Below 2
                // GiB both give the same address, so one signed check serves for both.
                store_short(place, value);
                break;
            case R_X86_64_PC32:
            case R_X86_64_PLT32:
                // The field counts from its own place. A symbol at 0x40001000 with addend -4 and
                // place 0x40000010 gives 0x40000ffc - 0x40000010 = 0xfec. PLT32 calls go directly
                // to the function, as no jump table is built.
                store_short(place, value - (int64_t) place);
                break;
            default:
                return -ENOEXEC;
            }
        }
        return 0;
    }

    // The value fits if its low 32 bits, read as signed, give it back: 0x7fffffff passes,
    // 0x80000000 turns negative and does not. The place may be unaligned, hence memcpy.
    static void store_short(Address place, int64_t value) {
        const auto half = (int32_t) value;
        if (half != value)
            stop_machine("a module's address is out of reach");
        memcpy((void *) place, &half, sizeof half);
    }

    LoadedModule &module_;
    const Elf64_Ehdr &header_;
    std::span<const Elf64_Shdr> sections_;
    std::vector<Address> addresses_;
};

// Needs the relocated name and value pointers of the records, and must run before init so that
// init finds the values set. Words are applied in order, and an error leaves the earlier ones
// applied.
int set_parameters(const LoadedModule &module, const std::string &text) {
    std::istringstream stream(text);
    for (std::string word; stream >> word;) {
        const size_t equals = std::min(word.find('='), word.size());
        const auto parameters = module.records<ModuleParameter>("__param");
        const auto found = std::ranges::find_if(
            parameters, [&](const auto &parameter) { return word.substr(0, equals) == parameter.name; });
        if (found == parameters.end())
            return -ENOENT;
        if (const int r = kstrtoint(word.substr(equals + 1).c_str(), 0, found->value); r < 0)
            return r;
    }
    return 0;
}

} // namespace

// Searches the exports of loaded modules only, without the import and license checks of
// find_export. It counts no user, so the pointer dies with its module.
void (*exported_function(const std::string &name))() {
    for (const auto &[owner, module] : modules)
        for (const ExportedSymbol &symbol : module->records<ExportedSymbol>("__ksymtab_gpl"))
            if (name == symbol.name)
                return symbol.address;
    return nullptr;
}

// A path that cannot be opened reads as an empty file and gives -ENOEXEC. On each early return the
// unique_ptr unmaps what was loaded.
int load_module(const std::string &path, const std::string &parameters) {
    auto module = std::make_unique<LoadedModule>();
    std::ifstream stream(path, std::ios::binary);
    module->file.assign(std::istreambuf_iterator(stream), {});
    if (module->file.size() < sizeof(Elf64_Ehdr))
        return -ENOEXEC;
    if (const int r = Loader(*module).load(); r < 0)
        return r;
    const std::string name = module->record().name;
    // Tested before init, so a second copy of a loaded module is dropped without running its init.
    if (modules.contains(name))
        return -EEXIST;
    if (const int r = set_parameters(*module, parameters); r < 0)
        return r;
    if (const int r = module->record().init(); r < 0)
        return r;
    for (LoadedModule *needed : module->needs)
        needed->users++;
    modules[name] = std::move(module);
    return 0;
}

// A module with users stays, as their code holds its addresses. Otherwise exit() must run before
// erase, which unmaps its code, and before the needed modules are released, since it may still
// call them.
int unload_module(const std::string &name) {
    const auto found = modules.find(name);
    if (found == modules.end())
        return -ENOENT;
    if (found->second->users)
        return -EBUSY;
    found->second->record().exit();
    for (LoadedModule *needed : found->second->needs)
        needed->users--;
    modules.erase(found);
    return 0;
}

} // namespace module_host
