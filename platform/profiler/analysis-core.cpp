/*
 * Implements the profiler's data model: files and their text, the functions, lines and
 * instructions of a program, and tables of metric values. The session creates source files and
 * DbeFiles by name, so that equal names share one object, and deletes them at its end. Source
 * files own their lines and functions own their instructions, both created on first request.
 * Hist_data holds rows with one value for each metric of its list and works out the column
 * maximums. Many lookups here are linear searches.
 */
#include "platform/profiler/analysis-core.h"
#include "profiler/module.h"

#include <algorithm>
#include <tuple>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// Experiment::get_source goes through this pointer, so it must be set before an experiment is
// asked for a source.
DbeSession *dbeSession;
const char *const DOBJ_UNSPECIFIED = "(No type information)";
const char *const DOBJ_UNDETERMINED = "(Undetermined)";

// --- Files and sources ---

const char *DbeFile::get_location(bool find) {
    // Resolved on the first request and then kept. A failed search leaves location_ null, so the
    // next call with find tries again.
    if (!location_ && find && !(flags & NOT_A_FILE))
        set_location(name_.get());
    return location_.get();
}

void DbeFile::set_location(const char *path) {
    // A null or unresolvable path clears the location and sets the time to 0. Pointers that
    // get_location returned earlier become invalid.
    struct stat status;
    location_.reset(path ? realpath(path, nullptr) : nullptr);
    modified_ = location_ && stat(location_.get(), &status) == 0 ? status.st_mtime : 0;
}

const char *DbeFile::getResolvedPath() {
    const char *location = get_location();
    return location ? location : get_name();
}

SourceFile::SourceFile(const char *path) : dbeFile(path) { name = strdup(path); }

SourceFile::~SourceFile() {
    for (DbeLine *line : lines_)
        delete line;
    free(name);
}

// Reads the file once; after a failure a later call tries again. Only regular files are accepted,
// since st_size gives the length to read.
bool SourceFile::readSource() {
    if (content_)
        return true;
    const char *location = dbeFile.get_location();
    const int fd = location ? open(location, O_RDONLY | O_CLOEXEC) : -1;
    struct stat status;
    if (fd < 0 || fstat(fd, &status) < 0 || !S_ISREG(status.st_mode)) {
        if (fd >= 0)
            close(fd);
        return false;
    }
    const auto size = static_cast<size_t>(status.st_size);
    content_.reset(static_cast<char *>(malloc(size + 1)));
    content_[read_from_file(fd, content_.get(), size)] = '\0';
    close(fd);
    // Cuts the text in place, so text_ points into content_ and lives as long as it does.
    // "a\n\nb\n" gives "a", "" and "b": the final newline starts no further line, and an empty
    // file has none.
    for (char *line = content_.get(); line && *line;) {
        text_.append(line);
        line = strchr(line, '\n');
        if (line)
            *line++ = '\0';
    }
    return true;
}

// Line numbers start at 1, the index in text_ at 0. Numbers outside the file give null.
const char *SourceFile::getLine(int number) const {
    return number > 0 && number <= line_count() ? text_.fetch(number - 1) : nullptr;
}

// Here the line number itself is the index, unlike in getLine. The line stays owned by this source
// file, and a function is noted on it only once, however often it is asked for.
DbeLine *SourceFile::find_dbeline(Function *function, int number) {
    DbeLine *line = number < lines_.size() ? lines_.fetch(number) : nullptr;
    if (!line)
        lines_.store(number, line = new DbeLine(this, number));
    if (function && !std::count(line->functions.begin(), line->functions.end(), function))
        line->functions.append(function);
    return line;
}

// --- Objects of a program ---

Vector<Histable *> *Histable::get_comparable_objs() { return comparable_objs; }
void Histable::update_comparable_objs() {}
void Histable::dump_comparable_objs() const {}

char *DbeLine::get_name(NameFormat) {
    if (!name)
        name = dbe_sprintf("line %d in \"%s\"", lineno, sourceFile->get_name());
    return name;
}

// Built once and kept by the object. A branch target gets a star, as in "main + 0x0000001C*".
char *DbeInstr::get_name(NameFormat) {
    if (!name)
        name = dbe_sprintf("%s + 0x%08llX%s", function->get_name(), static_cast<unsigned long long>(offset),
                           kind & BRANCH_TARGET ? "*" : "");
    return name;
}

uint64_t DbeInstr::get_addr() { return function->img_offset + offset; }

// Compares by the MARKER bit first, then by address. At the same address a branch target comes
// before the plain instruction, as false sorts before true.
int DbeInstr::pc_cmp(const DbeInstr *other) const {
    const auto key = [](const DbeInstr &i) {
        return std::tuple(i.kind & MARKER, i.function->img_offset + i.offset, !(i.kind & BRANCH_TARGET));
    };
    return key(*this) < key(*other) ? -1 : key(*other) < key(*this);
}

void DbeInstr::add_inlined_info(StringBuilder *text) const {
    text->appendf("  <inlined from %s:%d>", basename(line->sourceFile->get_name()), line->lineno);
}

Function::~Function() {
    for (DbeInstr *instruction : instructions_)
        delete instruction;
    free(name);
}

// Kind and offset together identify an instruction, so a branch target and a plain instruction at
// one offset are two objects.
DbeInstr *Function::find_dbeinstr(int kind, uint64_t offset) {
    for (DbeInstr *instruction : instructions_)
        if (instruction->kind == kind && instruction->offset == offset)
            return instruction;
    instructions_.append(new DbeInstr(this, kind, offset));
    return instructions_.fetch(instructions_.size() - 1);
}

int Function::func_cmp(const Function *other, const SourceFile *context) const {
    const auto key = [&](const Function &f) {
        return std::tuple(f.def_source != context, f.def_source == context ? f.line_first : 0, f.img_offset);
    };
    return key(*this) < key(*other) ? -1 : key(*other) < key(*this);
}

LoadObject::LoadObject(const char *path) : dbeFile(new DbeFile(path)) { name = strdup(path); }

LoadObject::~LoadObject() {
    delete dbeFile;
    delete reader;
    free(name);
}

// The reader still belongs to the load object, whose destructor deletes it, so callers must not.
Stabs *LoadObject::openDebugInfo(const char *, void *) { return reader; }
int LoadObject::sync_read_stabs() { return reader ? 0 : -1; }

Module *LoadObject::get_comparable_Module(Module *module) {
    for (Module *candidate : modules)
        if (strcmp(candidate->get_name(), module->get_name()) == 0)
            return candidate;
    return nullptr;
}

// For "Outer$Inner.run" this gives "Outer$Inner.java" with with_class and "Outer.java" without it.
char *ClassFile::get_java_file_name(const char *class_name, bool with_class) {
    const auto length = static_cast<int>(strcspn(class_name, with_class ? "." : ".$"));
    return dbe_sprintf("%.*s.java", length, class_name);
}

// Turns the address into a file offset: start 0x1000, address 0x1010 and function_offset 0x400
// give 0x410. At or past end the result is null and length 0.
char *Disasm::get_disasm(uint64_t address, uint64_t end, uint64_t start, uint64_t function_offset,
                         int64_t &length) {
    length = 0;
    return address < end
               ? reader_->disassemble(function_offset + (address - start), address, hexadecimal_, length)
               : nullptr;
}

// --- Metrics ---

long double TValue::number() const {
    // On x86-64 a long double holds any 64-bit integer exactly, which a double does not above
    // 2^53. Labels count as 0.
    switch (tag) {
    case VT_INT:
        return i;
    case VT_LLONG:
        return static_cast<long double>(ll);
    case VT_DOUBLE:
        return d;
    case VT_ULLONG:
        return static_cast<long double>(ull);
    default:
        return 0;
    }
}

// The tag must be set beforehand, as it selects the union member. A VT_LLONG is stored through
// ull, which shares its bits.
void TValue::set_number(uint64_t number) {
    if (tag == VT_INT)
        i = static_cast<int>(number);
    else if (tag == VT_DOUBLE)
        d = static_cast<double>(number);
    else
        ull = number;
}

MetricList::MetricList(const MetricList &other) : type_(other.type_) {
    for (const Metric &metric : other.metrics_)
        metrics_.append(metric);
}

int MetricList::get_listorder(const char *name, Metric::Subtype subtype, const char *) const {
    for (int i = 0; i < size(); i++)
        if (get(i).subtype == subtype && strcmp(get(i).name, name) == 0)
            return i;
    return -1;
}

void MetricList::print_metric_list(FILE *out) const {
    for (const Metric &metric : metrics_)
        fprintf(out, "%s (%d)\n", metric.name, metric.subtype);
}

// Labels are copied because each item frees its own in the destructor; sharing the pointer would
// free it twice.
Hist_data::HistItem::HistItem(Histable *object, int kind, const TValue *values, int count)
    : obj(object), type(kind), value(new TValue[static_cast<size_t>(count)]), count_(count) {
    for (int i = 0; i < count; i++) {
        value[i] = values[i];
        if (value[i].tag == VT_LABEL)
            value[i].l = values[i].l ? strdup(values[i].l) : nullptr;
    }
}

Hist_data::HistItem::~HistItem() {
    for (int i = 0; i < count_; i++)
        if (value[i].tag == VT_LABEL)
            free(value[i].l);
    delete[] value;
}

// The old text is freed only if the column already was a label, as other tags keep a number in the
// same union.
void Hist_data::HistItem::set_label(int column, const char *text) {
    if (value[column].tag == VT_LABEL)
        free(value[column].l);
    value[column].tag = VT_LABEL;
    value[column].l = text ? strdup(text) : nullptr;
}

// Takes over metrics, which the destructor deletes along with the items.
Hist_data::Hist_data(MetricList *metrics, Histable::Type type, Mode mode, bool in_view)
    : metrics_(metrics), type_(type), mode_(mode), in_view_(in_view) {}

Hist_data::~Hist_data() {
    for (HistItem *item : items_)
        delete item;
    for (HistItem *maximums : maximums_)
        delete maximums;
    delete metrics_;
}

Hist_data::HistItem *Hist_data::new_hist_item(Histable *object, int kind, const TValue *values) {
    return new HistItem(object, kind, values, metrics_->size());
}

void Hist_data::compute_minmax() {
    Vector<TValue> zeros;
    for (int i = 0; i < metrics_->size(); i++)
        zeros.append({metrics_->get(i).tag, {.ull = 0}});
    for (HistItem *&maximums : maximums_)
        maximums = new_hist_item(nullptr, 0, zeros.begin());
    for (const HistItem *item : items_)
        for (int i = 0; i < metrics_->size(); i++) {
            // Index 0 collects the unselected items, 1 the selected ones. Maximums start at 0, so
            // negative values never show. Labels count as 0 and never replace one, so no text gets
            // two owners.
            TValue &maximum = maximums_[is_selected(item->obj)]->value[i];
            if (item->value[i].number() > maximum.number())
                maximum = item->value[i];
        }
}

bool Hist_data::is_selected(const Histable *object) const {
    return std::count(selected_.begin(), selected_.end(), object) > 0;
}

// --- The session ---

SourceFile *Experiment::get_source(const char *name) { return dbeSession->createSourceFile(name); }

DbeSession::DbeSession()
    : unknown_source_(new SourceFile("(unknown)")), unknown_function_(new Function("<Unknown>", nullptr)) {}

DbeSession::~DbeSession() {
    for (char *path : temporary_files) {
        unlink(path);
        free(path);
    }
    for (SourceFile *source : sources_)
        delete source;
    for (DbeFile *file : files_)
        delete file;
    delete unknown_function_;
    delete unknown_source_;
}

SourceFile *DbeSession::createSourceFile(const char *name) {
    for (SourceFile *source : sources_)
        if (strcmp(source->get_name(), name) == 0)
            return source;
    sources_.append(new SourceFile(name));
    return sources_.fetch(sources_.size() - 1);
}

// Only makes up a name, such as "/tmp/name.1234.0"; the counter keeps names within this process
// apart. The destructor removes just the paths listed in temporary_files.
char *DbeSession::get_tmp_file_name(const char *name, bool) {
    const char *folder = getenv("TMPDIR");
    return dbe_sprintf("%s/%s.%d.%d", folder ? folder : "/tmp", name, getpid(), temporary_names_++);
}

// The flags apply only when the file is created. A file already known by this name keeps its own.
DbeFile *DbeSession::getDbeFile(const char *name, unsigned flags) {
    for (DbeFile *file : files_)
        if (strcmp(file->get_name(), name) == 0)
            return file;
    files_.append(new DbeFile(name));
    DbeFile *file = files_.fetch(files_.size() - 1);
    file->flags |= flags;
    return file;
}
