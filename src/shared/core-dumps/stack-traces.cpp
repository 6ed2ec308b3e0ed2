/*
 * Examines an ELF file or a core dump in a child process and hands back a readable report and JSON
 * about its packages. parse_elf_object() loads the libraries, forks and waits; the child runs
 * parse_elf(), which takes the way for core dumps or the one for programs, and sends text, JSON or
 * an error number through separate pipes. One Inspection travels through the callbacks of libdwfl
 * and gathers the results. No sym_ pointer may be used before its library is loaded.
 */
#include "shared/core-dumps/stack-traces.h"

#include "basic/collections/hash-containers.h"
#include "basic/files/file-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/io/transfer-loops.h"
#include "basic/libraries/optional-library.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/text-stream.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "shared/json/json-build.h"
#include "shared/json/json-edit.h"
#include "shared/json/json-read.h"
#include "shared/json/json-write.h"

#include <dwarf.h>
#include <elfutils/libdwelf.h>
#include <elfutils/libdwfl.h>
#include <fcntl.h>
#include <libelf.h>
#include <sys/prctl.h>
#include <unistd.h>

// More threads or frames than this are left out of the report without an error; longer text is cut
// off by send_text().
constexpr unsigned THREADS_MAX = 64, FRAMES_MAX = 64, TEXT_SIZE_MAX = 1024 * 1024,
                   JSON_PIPE_SIZE = 1024 * 1024;
constexpr uint32_t PACKAGE_NOTE = 0xcafe1a7e;

// ---- The libraries ----

#define DW_FUNCTIONS(each)                                                                                   \
    each(dwarf_getscopes) each(dwarf_getscopes_die) each(dwarf_tag) each(dwarf_attr_integrate)               \
        each(dwarf_formstring) each(dwarf_diename) each(dwelf_elf_gnu_build_id) each(dwelf_elf_begin)        \
            each(dwelf_elf_e_machine_string) each(dwfl_addrmodule) each(dwfl_frame_pc)                       \
                each(dwfl_module_addrdie) each(dwfl_module_addrname) each(dwfl_module_info)                  \
                    each(dwfl_module_build_id) each(dwfl_module_getelf) each(dwfl_begin)                     \
                        each(dwfl_core_file_report) each(dwfl_report_end) each(dwfl_getmodules)              \
                            each(dwfl_core_file_attach) each(dwfl_end) each(dwfl_errmsg) each(dwfl_errno)    \
                                each(dwfl_build_id_find_elf) each(dwfl_standard_find_debuginfo)              \
                                    each(dwfl_thread_tid) each(dwfl_thread_getframes) each(dwfl_getthreads)  \
                                        each(dwfl_offline_section_address)
#define ELF_FUNCTIONS(each)                                                                                  \
    each(elf_begin) each(elf_end) each(elf_getphdrnum) each(elf_getdata_rawchunk) each(elf_errmsg)           \
        each(elf_errno) each(elf_memory) each(elf_version) each(gelf_getehdr) each(gelf_getphdr)             \
            each(gelf_getnote)

// For dwarf_tag this declares sym_dwarf_tag as a pointer of that function's type. decltype doesn't
// evaluate the name, so nothing has to be linked against the library. The same list later supplies
// the addresses and names to look up, which keeps both in step.
#define DEFINE_FUNCTION(name) static decltype(&name) sym_##name;
DW_FUNCTIONS(DEFINE_FUNCTION)
ELF_FUNCTIONS(DEFINE_FUNCTION)

#define PLACE_AND_NAME(name) &sym_##name, #name,
int dlopen_dw(void) {
    static void *library;
    return dlopen_many_sym_or_warn_sentinel(&library, "libdw.so.1", LOG_DEBUG,
                                            DW_FUNCTIONS(PLACE_AND_NAME) nullptr);
}
int dlopen_elf(void) {
    static void *library;
    return dlopen_many_sym_or_warn_sentinel(&library, "libelf.so.1", LOG_DEBUG,
                                            ELF_FUNCTIONS(PLACE_AND_NAME) nullptr);
}

namespace {

// The sym_ pointers are variables filled in at run time and can't be template arguments of Owned;
// these functions can.
void end_elf(Elf *elf) { (void) sym_elf_end(elf); }
void end_session(Dwfl *session) { sym_dwfl_end(session); }
using OwnedElf = Owned<Elf, end_elf>;
using OwnedSession = Owned<Dwfl, end_session>;

// What has been found out about one file.
struct Inspection {
    FILE *text = nullptr; // NULL: nobody wants it
    // Borrowed from parse_elf(), which ends it.
    Elf *elf = nullptr;
    Dwfl *session = nullptr; // of a core dump
    OwnedJson packages;
    // Names are added after their package has been stored, so that a module is not reported twice.
    Set *modules = nullptr; // whose packages are known
    unsigned n_threads = 0, n_frames = 0;

    Inspection() = default;
    // The destructor frees the set, so a copy would free it a second time.
    Inspection(const Inspection &) = delete;
    ~Inspection() { set_freep(&modules); }
};

const char *elf_problem() { return sym_elf_errmsg(sym_elf_errno()); }
const char *dwfl_problem() { return sym_dwfl_errmsg(sym_dwfl_errno()); }

// Without a stream the arguments aren't even evaluated, so they must have no side effects that are
// needed elsewhere.
#define print(inspection, ...)                                                                               \
    do {                                                                                                     \
        if ((inspection)->text)                                                                              \
            fprintf((inspection)->text, __VA_ARGS__);                                                        \
    } while (false)

} // namespace

// ---- Packages and builds ----

static const char *text_of(JsonVariant *object, const char *key) {
    // The note comes from the file and may hold anything: a value that is no string counts as
    // absent.
    JsonVariant *value = json_variant_by_key(object, key);
    return json_variant_is_string(value) ? json_variant_string(value) : nullptr;
}

// Module ls from deb coreutils-9.1.amd64, build-id=…
static void report_module_metadata(Inspection *c, const char *name, JsonVariant *metadata) {
    const char *build_id = text_of(metadata, "buildId"), *package = text_of(metadata, "name"),
               *version = text_of(metadata, "version"), *architecture = text_of(metadata, "architecture"),
               *type = text_of(metadata, "type");
    print(c, "Module %s", name);
    // Each separator depends on the part behind it: with neither type nor version this gives "
    // from package coreutils.amd64".
    if (package)
        print(c, " from %s %s%s%s%s%s", type ? type : "package", package, version ? "-" : "",
              or_empty(version), architecture ? "." : "", or_empty(architecture));
    // A package name together with a version identifies the build well enough; the build-id is
    // printed only if one of them is absent.
    if (build_id && !(package && version))
        print(c, ", build-id=%s", build_id);
    print(c, "\n");
}

// NULL when there is none.
static int parse_buildid(Inspection *c, Dwfl_Module *module, Elf *elf, const char *name, OwnedJson *ret) {
    const unsigned char *id = nullptr;
    GElf_Addr address;
    // A module of a core dump is asked through the session, a plain file directly. Both ways give
    // no positive length if there is no build-id, and then *ret stays empty and the result is 0,
    // not an error.
    const ssize_t length = module ? sym_dwfl_module_build_id(module, &id, &address)
                                  : sym_dwelf_elf_gnu_build_id(elf, reinterpret_cast<const void **>(&id));
    if (length <= 0) {
        print(c, "Module %s without build-id.\n", name);
        return 0;
    }
    const int r =
        json_build(Out(*ret), JSON_BUILD_OBJECT(JSON_BUILD_PAIR("buildId", JSON_BUILD_HEX(id, length))));
    return r < 0 ? log_error_errno(r, "json_build on buildId failed: %m") : 0;
}

// The first note about a package in a piece of the file: 1 with its text.
static int find_package_note(Elf_Data *data, OwnedString *ret) {
    GElf_Nhdr note;
    size_t name_at, text_at;
    // gelf_getnote() returns where the next note begins, and 0 at the end or at a malformed note,
    // which ends the search. The offsets it stores count from the start of d_buf.
    for (size_t at = 0, next;
         at < data->d_size && (next = sym_gelf_getnote(data, at, &note, &name_at, &text_at)) > 0; at = next)
        if (note.n_type == PACKAGE_NOTE && note.n_namesz > 0 && note.n_descsz > 0) {
            *ret = OwnedString(static_cast<char *>(
                memdup_suffix0(static_cast<const char *>(data->d_buf) + text_at, note.n_descsz)));
            return *ret ? 1 : log_oom();
        }
    return 0;
}

static int add_package(Inspection *c, const char *name, const char *note, JsonVariant *build_id) {
    // The result has the form {"ls": {"name": "coreutils", "buildId": "…"}}: the build-id goes
    // into the package's own object first, then that object is filed under the module's name.
    OwnedJson package, named;
    int r = json_parse(note, {}, Out(package));
    // The note is escaped for the log, as it may contain control characters.
    if (r < 0)
        return log_error_errno(r, "json_parse on \"%s\" failed: %m",
                               or_none(OwnedString(cescape(note)).get()));
    // Without a build-id r keeps the success of the parsing, and the package is stored as the note
    // has it.
    if (build_id)
        r = json_variant_merge_object(InOut(package), build_id);
    if (r < 0)
        return log_error_errno(r, "json_variant_merge of package meta with buildId failed: %m");
    report_module_metadata(c, name, package.get());
    r = json_build(Out(named), JSON_BUILD_OBJECT(JSON_BUILD_PAIR(name, JSON_BUILD_VARIANT(package.get()))));
    if (r < 0)
        return log_error_errno(r, "Failed to build JSON object: %m");
    r = json_variant_merge_object(InOut(c->packages), named.get());
    if (r < 0)
        return log_error_errno(r, "json_variant_merge of package meta with buildId failed: %m");
    // This comes last: a module whose package could not be stored must not count as known.
    r = set_put_strdup(&c->modules, name);
    return r < 0 ? log_error_errno(r, "set_put_strdup failed: %m") : 1;
}

// 1 when the file names its package.
static int parse_package_metadata(Inspection *c, const char *name, JsonVariant *build_id, Elf *elf,
                                  bool *ret_has_interpreter) {
    size_t n;
    // A known module gives 0, the same as one without a note, and *ret_has_interpreter is then not
    // written.
    if (set_contains(c->modules, name) || sym_elf_getphdrnum(elf, &n) < 0)
        return 0;
    OwnedString note;
    bool has_interpreter = false;
    for (size_t i = 0; i < n; i++) {
        GElf_Phdr header;
        if (!sym_gelf_getphdr(elf, static_cast<int>(i), &header))
            continue;
        has_interpreter = has_interpreter || header.p_type == PT_INTERP;
        // The first note wins, but the loop goes on, since the header for the interpreter may come
        // after it.
        if (header.p_type != PT_NOTE || note)
            continue;
        // Offsets count from the beginning of this ELF object, which may be a piece of a dump's
        // memory. A range outside of it gives NULL and is passed over.
        Elf_Data *data =
            sym_elf_getdata_rawchunk(elf, static_cast<int64_t>(header.p_offset), header.p_filesz, ELF_T_NHDR);
        if (data && data->d_size > 0)
            TRY(find_package_note(data, &note));
    }
    if (ret_has_interpreter)
        *ret_has_interpreter = has_interpreter;
    return note ? add_package(c, name, note.get(), build_id) : 0;
}

// ---- Core dumps ----

// Looks for the module's own beginning in the memory that was dumped.
static int search_dumped_memory(Inspection *c, const char *name, GElf_Addr start, JsonVariant *build_id,
                                Elf *elf) {
    // Used when the module's file gave no package. The segment that contains the start address is
    // opened as an ELF object of its own and searched for a note in the same way.
    size_t n;
    if (sym_elf_getphdrnum(elf, &n) < 0) {
        log_warning("Could not parse number of program headers from core file: %s", sym_elf_errmsg(-1));
        report_module_metadata(c, name, build_id);
        return 0;
    }
    for (size_t i = 0; i < n; i++) {
        GElf_Phdr header;
        GElf_Addr end;
        if (!sym_gelf_getphdr(elf, static_cast<int>(i), &header) || header.p_type != PT_LOAD)
            continue;
        // The end has to be checked before the comparison below: a sum that wrapped around would
        // be a small number, and the segment would seem not to contain the address.
        if (__builtin_add_overflow(header.p_vaddr, header.p_memsz, &end))
            return log_error_errno(
                synthetic_errno(EINVAL),
                "Abort due to corrupted core dump, end of segment address %#zx + %#zx overflows",
                static_cast<size_t>(header.p_vaddr), static_cast<size_t>(header.p_memsz));
        if (start < header.p_vaddr || start >= end)
            continue;
        Elf_Data *data =
            sym_elf_getdata_rawchunk(elf, static_cast<int64_t>(header.p_offset), header.p_filesz, ELF_T_NHDR);
        // elf_memory() works on the bytes in place, so this object has to end before the one that
        // data belongs to. It does, at the end of each round.
        const OwnedElf memory(data ? sym_elf_memory(static_cast<char *>(data->d_buf), data->d_size)
                                   : nullptr);
        // Finding nothing here isn't final; a later segment may contain the address too.
        if (memory && TRY(parse_package_metadata(c, name, build_id, memory.get(), nullptr)) > 0)
            return 1;
    }
    return 0;
}

static int module_callback(Dwfl_Module *module, void **, const char *name, GElf_Addr start, void *userdata) {
    // Runs once for each module of the core dump, before any stack trace is printed.
    auto *c = static_cast<Inspection *>(userdata);
    name = name ? name : "(unnamed)";
    OwnedJson build_id;
    if (parse_buildid(c, module, nullptr, name, &build_id) < 0)
        return DWARF_CB_ABORT;
    GElf_Addr bias;
    Elf *elf = sym_dwfl_module_getelf(module, &bias);
    int r = elf ? parse_package_metadata(c, name, build_id.get(), elf, nullptr) : 0;
    // 0 means that the file was not found, has no note or is known already. Without a file the
    // core dump itself is searched.
    if (r == 0)
        r = search_dumped_memory(c, name, start, build_id.get(), elf ? elf : c->elf);
    // An abort ends the walk over the modules only: dwfl_getmodules() then returns a positive
    // offset, which parse_core() doesn't take for a failure, so the stack traces still follow.
    return r < 0 ? DWARF_CB_ABORT : DWARF_CB_OK;
}

// From the debugging data, of the innermost function around the address.
static const char *name_from_dwarf(Dwfl_Module *module, Dwarf_Addr address) {
    Dwarf_Addr bias = 0;
    // The bias is the distance between addresses in the process and those in the debugging data.
    // With a bias of 0x7f0000000000, 0x7f0000001234 is looked up as 0x1234.
    Dwarf_Die *unit = sym_dwfl_module_addrdie(module, address, &bias);
    if (!unit)
        return nullptr;
    Dwarf_Die *all = nullptr;
    // The array is allocated by the library and lists the innermost scope first. Without scopes n
    // is not positive and the loop doesn't run.
    const int n = sym_dwarf_getscopes(unit, address - bias, &all);
    const OwnedBlock<Dwarf_Die> scopes(all);
    for (int i = 0; i < n; i++) {
        const int tag = sym_dwarf_tag(&scopes[i]);
        // Lexical blocks and the unit itself are passed over. Inlined functions count, so the name
        // may be that of a function without a frame of its own.
        if (tag != DW_TAG_subprogram && tag != DW_TAG_inlined_subroutine && tag != DW_TAG_entry_point)
            continue;
        Dwarf_Attribute attribute;
        // The linkage name is preferred under either of its two attributes, then the plain name.
        // The lookup also follows references to the declaration or the inlined original, where the
        // name often is. A function without any name leaves the choice to the next scope outwards.
        Dwarf_Attribute *linkage = sym_dwarf_attr_integrate(&scopes[i], DW_AT_MIPS_linkage_name, &attribute);
        if (!linkage)
            linkage = sym_dwarf_attr_integrate(&scopes[i], DW_AT_linkage_name, &attribute);
        const char *name = linkage ? sym_dwarf_formstring(linkage) : nullptr;
        if (!name)
            name = sym_dwarf_diename(&scopes[i]);
        if (name)
            return name;
    }
    return nullptr;
}

static int frame_callback(Dwfl_Frame *frame, void *userdata) {
    auto *c = static_cast<Inspection *>(userdata);
    Dwarf_Addr counter;
    bool is_activation;
    // The abort ends this thread's trace alone, because thread_callback() ignores the result of
    // the walk.
    if (c->n_frames >= FRAMES_MAX || !sym_dwfl_frame_pc(frame, &counter, &is_activation))
        return DWARF_CB_ABORT;
    // A return address may already belong to the next function if the call was the last
    // instruction. For a return to 0x401005 the lookup uses 0x401004, inside the call. An
    // activation frame was interrupted at the counter itself and needs no such step.
    const Dwarf_Addr address = counter - (is_activation ? 0 : 1); // the call, not what follows it
    const char *symbol = nullptr, *module_name = nullptr;
    // Outside of any module this makes the printed offset 0.
    Dwarf_Addr start = counter;
    if (Dwfl_Module *module = sym_dwfl_addrmodule(c->session, address)) {
        // Debugging data can name inlined functions; the symbol table is the fallback and knows
        // just the function around them.
        symbol = name_from_dwarf(module, address);
        if (!symbol)
            symbol = sym_dwfl_module_addrname(module, address);
        module_name =
            sym_dwfl_module_info(module, nullptr, &start, nullptr, nullptr, nullptr, nullptr, nullptr);
    }
    // Address and offset are printed from the counter, not from the adjusted address: 0x401005 in
    // a module at 0x400000 appears as + 0x1005.
    print(c, "#%-2u 0x%016lx %s (%s + 0x%lx)\n", c->n_frames, counter, or_none(symbol), or_none(module_name),
          counter - start);
    c->n_frames++;
    return DWARF_CB_OK;
}

static int thread_callback(Dwfl_Thread *thread, void *userdata) {
    auto *c = static_cast<Inspection *>(userdata);
    // dwfl_getthreads() hands this positive value on, and parse_core() fails on negative ones
    // only, so the first 64 threads are kept as a valid result.
    if (c->n_threads >= THREADS_MAX)
        return DWARF_CB_ABORT;
    if (c->n_threads > 0)
        print(c, "\n");
    // Frames are numbered, and limited, for each thread anew.
    c->n_frames = 0;
    print(c, "Stack trace of thread %i:\n", sym_dwfl_thread_tid(thread));
    // Where a function without a known place was called, the stack can't be followed. Others still can.
    (void) sym_dwfl_thread_getframes(thread, frame_callback, c);
    c->n_threads++;
    return DWARF_CB_OK;
}

static int parse_core(Inspection *c, const char *executable) {
    static constexpr char *no_path = nullptr;
    // The session keeps a pointer to this structure, so it is declared before the session and
    // outlives it.
    const Dwfl_Callbacks callbacks = {
        .find_elf = sym_dwfl_build_id_find_elf,
        .find_debuginfo = sym_dwfl_standard_find_debuginfo,
        .section_address = sym_dwfl_offline_section_address,
        .debuginfo_path = const_cast<char **>(&no_path),
    };
    // Must be called right after the failing function, as the message is that of the library's
    // last error.
    const auto failed = [](const char *call) {
        return log_warning_errno(synthetic_errno(EINVAL), "Could not parse core file, %s() failed: %s", call,
                                 dwfl_problem());
    };
    const OwnedSession session(sym_dwfl_begin(&callbacks));
    if (!session)
        return failed("dwfl_begin");
    // frame_callback() looks modules up through this. It is valid until this function returns and
    // the session ends.
    c->session = session.get();
    if (sym_dwfl_core_file_report(session.get(), c->elf, executable) < 0)
        return failed("dwfl_core_file_report");
    // Reporting has to be closed before the modules can be used.
    if (sym_dwfl_report_end(session.get(), nullptr, nullptr) != 0)
        return failed("dwfl_report_end");
    if (sym_dwfl_getmodules(session.get(), module_callback, c, 0) < 0)
        return failed("dwfl_getmodules");
    // Attaching gives the session the threads and registers from the dump; without it there would
    // be nothing to unwind.
    if (sym_dwfl_core_file_attach(session.get(), c->elf) < 0)
        return failed("dwfl_core_file_attach");
    if (sym_dwfl_getthreads(session.get(), thread_callback, c) < 0)
        return failed("dwfl_getthreads");
    return 0;
}

// ---- Any file ----

static int parse_program(Inspection *c, const char *name, const char **ret_type) {
    OwnedJson build_id;
    // The ELF type can't tell these apart, since a position-independent executable is ET_DYN like
    // a library. An interpreter is taken as the sign of an executable.
    bool has_interpreter = false;
    int r = parse_buildid(c, nullptr, c->elf, name, &build_id);
    if (r < 0)
        return log_warning_errno(r, "Failed to parse build-id of ELF file: %m");
    r = parse_package_metadata(c, name, build_id.get(), c->elf, &has_interpreter);
    if (r < 0)
        return log_warning_errno(r, "Failed to parse package metadata of ELF file: %m");
    // Without a package the build-id is still worth keeping and is filed under the name alone.
    // With one, add_package() has merged it in already.
    if (r == 0 && build_id)
        r = json_build(Out(c->packages),
                       JSON_BUILD_OBJECT(JSON_BUILD_PAIR(name, JSON_BUILD_VARIANT(build_id.get()))));
    *ret_type = has_interpreter ? "executable" : "library";
    return r < 0 ? log_warning_errno(r, "Failed to build JSON object: %m") : 0;
}

static int parse_elf(int fd, const char *executable, char **ret_text, JsonVariant **ret_metadata) {
    // The descriptor shares its position with the caller's, who may have read from it.
    if (lseek(fd, 0, SEEK_SET) < 0)
        return log_warning_errno(errno, "Failed to seek to beginning of the ELF file: %m");
    Inspection c;
    MemStream text;
    if (ret_text && !(c.text = memstream_init(&text)))
        return log_oom();
    // libelf refuses elf_begin() until a version has been agreed on.
    sym_elf_version(EV_CURRENT);
    const OwnedElf elf(sym_elf_begin(fd, ELF_C_READ_MMAP, nullptr));
    if (!elf)
        return log_warning_errno(synthetic_errno(EINVAL), "Could not parse ELF file, elf_begin() failed: %s",
                                 elf_problem());
    c.elf = elf.get();
    GElf_Ehdr header;
    if (!sym_gelf_getehdr(elf.get(), &header))
        return log_warning_errno(synthetic_errno(EINVAL),
                                 "Could not parse ELF file, gelf_getehdr() failed: %s", elf_problem());
    const char *type = "coredump";
    // A core dump takes a NULL name as it is, while a program needs some key for its JSON object.
    int r = header.e_type == ET_CORE ? parse_core(&c, executable)
                                     : parse_program(&c, executable ? executable : "(unnamed)", &type);
    if (r < 0)
        return header.e_type == ET_CORE ? log_warning_errno(r, "Failed to inspect core file: %m") : r;

    OwnedJson result;
    // NULL for a machine the library doesn't know; the key and the line of text are then left out.
    const char *architecture = sym_dwelf_elf_e_machine_string(header.e_machine);
    r = json_build(Out(result), JSON_BUILD_OBJECT(JSON_BUILD_PAIR("elfType", JSON_BUILD_STRING(type)),
                                                  JSON_BUILD_PAIR_IF(architecture, "elfArchitecture",
                                                                     JSON_BUILD_STRING(architecture))));
    if (r < 0)
        return log_warning_errno(r, "Failed to build JSON object: %m");
    if (architecture)
        print(&c, "ELF object binary architecture: %s\n", architecture);
    // The modules become keys beside "elfType" and "elfArchitecture" in one flat object.
    r = json_variant_merge_object(InOut(result), c.packages.get());
    if (r < 0)
        return log_warning_errno(r, "Failed to merge JSON objects: %m");
    if (ret_text) {
        r = memstream_finalize(&text, ret_text, nullptr);
        if (r < 0)
            return log_warning_errno(r, "Could not parse ELF file, flushing file buffer failed: %m");
    }
    if (ret_metadata)
        *ret_metadata = result.release();
    return 0;
}

// ---- In a process of its own ----

namespace {

struct ResultPipes {
    // A pair that isn't opened keeps negative descriptors, from which inspect_in_child() sees what
    // nobody asked for.
    OwnedFdPair error, text, json;

    int open(bool with_text, bool with_json) {
        const auto make = [](OwnedFdPair &pair) {
            // The writer must not block: the parent waits for the child's end before it reads, so
            // a full pipe would leave both waiting forever.
            return pipe2(pair.fds, O_CLOEXEC | O_NONBLOCK) < 0 ? -errno : 0;
        };
        TRY(make(error));
        TRY(with_text ? make(text) : 0);
        return with_json ? make(json) : 0;
    }
};

} // namespace

// Whoever asked reads only when this process has ended: what the pipe can't hold is lost.
static int send_text(int pipe, const char *text) {
    size_t size = strlen(text);
    if (size > TEXT_SIZE_MAX) {
        log_warning("Generated backtrace is %zu bytes (more than the limit of %u bytes), backtrace will be "
                    "truncated.",
                    size, TEXT_SIZE_MAX);
        size = TEXT_SIZE_MAX;
    }
    (void) fcntl(pipe, F_SETPIPE_SZ, static_cast<int>(size));
    // Enlarging the pipe may have been refused, for instance above the limit for unprivileged
    // users. What fits is then still delivered, and -EAGAIN for the rest counts as success.
    const int r = loop_write(pipe, text, size);
    if (r == -EAGAIN) {
        log_warning("Write failed, backtrace will be truncated.");
        return 0;
    }
    return r;
}

static int send_json(int *pipe, JsonVariant *value) {
    (void) fcntl(*pipe, F_SETPIPE_SZ, static_cast<int>(JSON_PIPE_SIZE));
    const OwnedStream f(take_fdopen(pipe, "w"));
    if (!f)
        return -errno;
    // A failure is logged but doesn't fail the child, whose text may already be in the other pipe.
    const int r = json_variant_dump(value, JSON_FORMAT_FLUSH, f.get(), nullptr);
    if (r < 0)
        log_warning_errno(r, "Failed to write JSON package metadata, ignoring: %m");
    return 0;
}

static int inspect_in_child(int fd, const char *executable, bool disable_dump, ResultPipes *pipes) {
    // If a broken file crashes this process, that leads to no further core dump.
    if (disable_dump && prctl(PR_SET_DUMPABLE, 0) < 0)
        return -errno;
    OwnedString text;
    OwnedJson json;
    const bool with_text = pipes->text[1] >= 0, with_json = pipes->json[1] >= 0;
    TRY(parse_elf(fd, executable, with_text ? Out(text) : nullptr, with_json ? Out(json) : nullptr));
    if (text)
        TRY(send_text(pipes->text[1], text.get()));
    return json ? send_json(&pipes->json.fds[1], json.get()) : 0;
}

static int error_of_child(int pipe) {
    int error;
    const ssize_t n = read(pipe, &error, sizeof error);
    // EAGAIN means that the pipe is empty while somebody still holds its writing end. With all of
    // them closed the read gives 0: the child ended without a word, as in a crash.
    if (n < 0)
        return errno == EAGAIN ? -EIO : -errno;
    // The child reads hostile files: it may send any number.
    return n == 0 ? -EPROTO : n == sizeof error && error < 0 && error > -4096 ? error : -EIO;
}

static int read_json(int *pipe, OwnedJson *ret) {
    const OwnedStream f(take_fdopen(pipe, "r"));
    if (!f)
        return -errno;
    // Unreadable JSON is no failure of the whole: *ret may stay empty, and the caller then gets
    // NULL along with success.
    const int r = json_parse_file_at(f.get(), AT_FDCWD, nullptr, {}, Out(*ret), nullptr, nullptr);
    if (r < 0 && r != -ENODATA)
        log_warning_errno(r, "Failed to read or parse json metadata, ignoring: %m");
    return 0;
}

int parse_elf_object(int fd, const char *exe_name, bool disable_dump, char **ret_text,
                     JsonVariant **ret_metadata) {
    check(fd >= 0);
    // Loaded before the fork, so that the child inherits the filled-in pointers and a library that
    // can't be loaded is reported without one.
    TRY(dlopen_dw());
    TRY(dlopen_elf());
    ResultPipes pipes;
    TRY(pipes.open(ret_text, ret_metadata));
    // The child closes all other descriptors, the reading ends among them.
    const int kept[] = {fd, pipes.error[1], pipes.text[1], pipes.json[1]};
    // FORK_WAIT makes this return in the parent only after the child has ended, so the results
    // must fit into the pipes.
    const int r = safe_fork_full("(cv-parse-elf)", nullptr, kept, 4,
                                 FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_NEW_MOUNTNS |
                                     FORK_MOUNTNS_SLAVE | FORK_NEW_USERNS | FORK_WAIT | FORK_REOPEN_LOG,
                                 nullptr);
    if (r == 0) {
        const int failure = inspect_in_child(fd, exe_name, disable_dump, &pipes);
        if (failure < 0)
            (void) loop_write(pipes.error[1], &failure, sizeof failure);
        // _exit() runs neither destructors nor exit handlers and flushes no buffers that were
        // copied from the parent.
        _exit(failure < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    }
    // Our own writing end has to go first, or an empty pipe would give EAGAIN in error_of_child()
    // instead of its end.
    pipes.error.close(1);
    if (r < 0)
        return r == -EPROTO ? error_of_child(pipes.error[0]) : r;

    // For the same reason, the streams below would not meet the end of their data while these are
    // open.
    pipes.text.close(1);
    pipes.json.close(1);
    OwnedString text;
    OwnedJson json;
    if (ret_text) {
        const OwnedStream f(take_fdopen(&pipes.text.fds[0], "r"));
        if (!f)
            return -errno;
        TRY(read_full_stream(f.get(), Out(text), nullptr));
    }
    if (ret_metadata)
        TRY(read_json(&pipes.json.fds[0], &json));
    // Both results are handed over only after everything has been read, so an error leaves the
    // caller's variables untouched.
    if (ret_text)
        *ret_text = text.release();
    if (ret_metadata)
        *ret_metadata = json.release();
    return 0;
}
