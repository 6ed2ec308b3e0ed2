// Reads a module's debug information, its symbols and what its hardware-counter profile says about data.
#include "profiler/module.h"

namespace {

const char *last_component(const char *path) {
    const char *slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

} // namespace

// Does its work once, on the first call; later calls return at once, whatever with_counters says.
// openStabs can still be called directly to get the counter information.
void Module::read_stabs(bool with_counters) {
    if (!debug_info_wanted_)
        return;
    debug_info_wanted_ = false;
    // A Java module without a usable source name gets one derived from its class name, so that
    // findSource has something to look for.
    if (language == JAVA && (!source_name || strcmp(source_name.get(), "<Unknown>") == 0))
        source_name.reset(ClassFile::get_java_file_name(name, false));
    if (source_name) {
        main_source = findSource(source_name.get(), true);
        if (language == JAVA)
            main_source->dbeFile.flags |= DbeFile::JAVA_SOURCE;
    }
    if (setFile())
        openStabs(with_counters);
}

// setFile comes first because it fills in line_object_, whose path is opened here.
Stabs *Module::openDebugInfo() {
    setFile();
    debug_info = load_object->openDebugInfo(line_object_.path.get(), nullptr);
    return debug_info;
}

// Reads the line information once and returns whether it is usable. Generated code and modules
// that need no object file have nothing to read and count as successful. If openDebugInfo fails,
// debug_info_read_ stays false and the next call tries again.
bool Module::openStabs(bool with_counters) {
    if (load_object->flags & LoadObject::GENERATED_CODE || needs_no_object_file)
        return true;
    if (load_object->type == LoadObject::JAVA_CLASS) {
        setIncludeFile(nullptr);
        readFile();
        return status == ANNO_DONE;
    }
    if (!debug_info_read_) {
        // The main source can be known by another name than the one that the debug information uses.
        uint64_t identity = main_source->identity;
        // Only the last parts are compared: "/a/x.c" and "/b/x.c" count as the same name and keep
        // the identity of main_source. A recorded source that the module doesn't know yet changes
        // nothing either.
        if (source_name &&
            strcmp(last_component(source_name.get()), last_component(main_source->get_name())) != 0)
            if (const SourceFile *recorded = findSource(source_name.get(), false))
                identity = recorded->identity;

        if (!commentary)
            commentary = new Vector<ComC *>;
        if (!openDebugInfo())
            return false;
        debug_info_usable_ = debug_info->read_stabs(identity, this, commentary, true);

        const char *own_path = disassembly_object_.path.get(), *line_path = line_object_.path.get();
        // A second reading, from the module's own object file, makes sense only when that isn't
        // the file just read.
        if (wants_object_debug_info && !ignores_object_debug_info && own_path &&
            strcmp(own_path, line_path) != 0) {
            if (!own_load_object) {
                own_load_object = createLoadObject(own_path);
                own_load_object->dbeFile->set_location(object_file->get_location());
            }
            Stabs *own = own_load_object->openDebugInfo(own_path, nullptr);
            if (own && own_load_object->sync_read_stabs() == 0) {
                // Commentary is taken from the object file only if the first reading found none;
                // otherwise entries could appear twice.
                own->read_stabs(identity, this, commentary->size() ? nullptr : commentary, true);
                if (const ElfFile *elf = own->openElf(false); elf && elf->has_dwarf)
                    own->read_dwarf_from_dot_o(this);
            }
        }
        debug_info_read_ = true;
    }
    // Outside the block above, so that a disassembly gets the counters even if an earlier source
    // listing has already read the lines.
    if (with_counters)
        read_hwcprof_info();
    return debug_info_usable_;
}

// Generated code and Java classes need no symbol table here. disasm_ is set only on success, so a
// failed attempt is repeated by the next call.
bool Module::openDisPC() {
    if (disasm_)
        return true;
    if (!(load_object->flags & LoadObject::GENERATED_CODE) && load_object->type != LoadObject::JAVA_CLASS)
        if (!setFile() || !openDebugInfo() || !debug_info->read_symbols(functions))
            return false;
    disasm_ = std::make_unique<Disasm>(load_object->platform, debug_info);
    return true;
}

void Module::read_hwcprof_info() {
    // Without debug information the flag stays unset, and a later call can still read the
    // counters.
    if (counters_read_ || !debug_info)
        return;
    counters_read_ = true;
    debug_info->read_hwcprof_info(this);
}

// Each hit raises the type's reference count, which dump_dataobjects prints and reset_datatypes
// sets back to 0. An unknown id gives nullptr.
DataObject *Module::get_dobj(unsigned int datatype_id) {
    read_hwcprof_info();
    if (datatypes)
        for (datatype_t *type : *datatypes)
            if (type->datatype_id == datatype_id) {
                type->references++;
                return type->object;
            }
    return nullptr;
}

void Module::reset_datatypes() {
    if (datatypes)
        for (datatype_t *type : *datatypes)
            type->references = 0;
}

void Module::dump_dataobjects(FILE *out) {
    if (!datatypes)
        return;
    for (const datatype_t *type : *datatypes) {
        const DataObject *object = type->object;
        fprintf(out, "[0x%08X,%6lld] %4d %6d %s \n", type->datatype_id,
                static_cast<long long>(object ? object->address : 0), type->references,
                object ? object->size : 0,
                !object        ? "<no object>"
                : object->name ? object->name
                               : "<NULL>");
    }
}
