#pragma once
// The profiler's analysis core: the objects of a profiled program, what has been measured on them, and the
// readers of its files. Whoever loads an experiment fills the tables; files and their time stamps are real.
#include "platform/profiler/program-services.h"
#include "profiler/vector.h"

#include <stdint.h>
#include <stdio.h>
#include <time.h>

class DbeLine;
class Function;
class LoadObject;
class Module;
class SourceFile;
class Stabs;

class Expression {
public:
    class Context;
};

// A file that the session looks for.
class DbeFile {
public:
    enum Flags : unsigned {
        NOT_A_FILE = 0x1,
        JAVA_SOURCE = 0x10,
        OBJECT_FILE = 0x20,
        ARCHIVE = 0x80,
        LIBRARY = 0x400,
    };

    explicit DbeFile(const char *name) : name_(strdup(name)) {}
    const char *get_name() const { return name_.get(); }
    // The resolved path; nullptr when there is no such file. Without `find` only a path that is known
    // already.
    const char *get_location(bool find = true);
    void set_location(const char *path);
    const char *getResolvedPath();
    bool found() const { return static_cast<bool>(location_); }
    time_t modified() const { return modified_; } // 0: unknown

    unsigned flags = 0;

private:
    OwnedString name_, location_;
    time_t modified_ = 0;
};

// Anything that can have metrics.
class Histable {
public:
    enum Type { INSTR, LINE, FUNCTION, MODULE, LOADOBJECT, SOURCEFILE = 10 };
    enum NameFormat { DISPLAY_NAME, LONG_NAME, SHORT_NAME };

    virtual ~Histable() = default;
    virtual char *get_name(NameFormat = DISPLAY_NAME) { return name; }
    virtual void set_name(char *new_name) { name = new_name; }
    virtual void set_name_from_context(Expression::Context *) {}
    virtual Type get_type() = 0;
    virtual int64_t get_size() { return 0; }
    virtual uint64_t get_addr() { return 0; }
    virtual Vector<Histable *> *get_comparable_objs();
    virtual Histable *convertto(Type, Histable *) { return this; }

    // Objects that stand for the same thing in the compared experiment groups; one vector for all of them.
    Vector<Histable *> *comparable_objs = nullptr;

protected:
    void update_comparable_objs();
    void dump_comparable_objs() const;

    char *name = nullptr;
};

class HistableFile : public Histable, public DbeMessages {
public:
    Type get_type() override = 0;
};

class DbeInstr : public Histable {
public:
    enum Kind { PLAIN = 0, BRANCH_TARGET = 2, MARKER = 4 };

    DbeInstr(Function *function_, int kind_, uint64_t offset_)
        : function(function_), kind(kind_), offset(offset_) {}
    ~DbeInstr() override { free(name); }
    Type get_type() override { return INSTR; }
    char *get_name(NameFormat = DISPLAY_NAME) override;
    int64_t get_size() override { return size; }
    uint64_t get_addr() override;
    int pc_cmp(const DbeInstr *other) const; // negative: this one comes first
    void add_inlined_info(StringBuilder *text) const;

    Function *function;
    int kind;
    uint64_t offset; // from the function's start
    int64_t size = 0;
    int lineno = -1;
    DbeLine *line = nullptr; // of an inlined instruction the line that it was written on
    int inline_level = -1;
};

class DbeLine : public Histable {
public:
    DbeLine(SourceFile *source, int number) : sourceFile(source), lineno(number) {}
    ~DbeLine() override { free(name); }
    Type get_type() override { return LINE; }
    char *get_name(NameFormat = DISPLAY_NAME) override;
    int64_t get_size() override { return size; }
    uint64_t get_addr() override { return address; }

    SourceFile *sourceFile;
    int lineno;
    Vector<Function *> functions;
    int64_t size = 0;
    uint64_t address = 0;
};

class SourceFile : public HistableFile {
public:
    explicit SourceFile(const char *path);
    ~SourceFile() override;
    [[gnu::used]] Type get_type() override { return SOURCEFILE; } // programs find it beside Module
    bool readSource();
    int line_count() const { return static_cast<int>(text_.size()); }
    const char *getLine(int number) const; // nullptr: there is no such line
    // One object for each line; a function is added to its line.
    DbeLine *find_dbeline(Function *function, int number);
    const char *getResolvedPath() { return dbeFile.getResolvedPath(); }

    DbeFile dbeFile;
    uint64_t identity = 0; // by which readers of debug information know the file

private:
    OwnedString content_;
    Vector<const char *> text_;
    Vector<DbeLine *> lines_;
};

class Function : public Histable {
public:
    enum Flags : unsigned { SYNTHETIC = 0x2, NATIVE = 0x20 };

    Function(const char *function_name, Module *owner) : module(owner) { name = strdup(function_name); }
    ~Function() override;
    Type get_type() override { return FUNCTION; }
    int64_t get_size() override { return size; }
    uint64_t get_addr() override { return img_offset; }
    SourceFile *getDefSrc() const { return def_source; }
    DbeInstr *find_dbeinstr(int kind, uint64_t offset);
    int func_cmp(const Function *other, const SourceFile *context) const;

    Module *module;
    SourceFile *def_source = nullptr;
    uint64_t img_offset = 0; // where it starts in its image
    int64_t size = 0;
    int line_first = 0;
    Function *alias = nullptr;         // the function that this one is another name of
    const char *img_fname = nullptr;   // the file that holds its code
    const char *source_name = nullptr; // as it was written, when that differs from the name
    const char *signature = nullptr;
    unsigned flags = 0;
    bool is_outlined = false;

private:
    Vector<DbeInstr *> instructions_;
};

struct DataObject {
    const char *name;
    int64_t address;
    int size;
};

// Compiler commentary.
struct ComC {
    int visible; // in which kinds of commentary it appears
    int line;
    char *text;
};

struct memop_info_t {
    uint64_t offset; // in the functions' image
    uint32_t datatype_id;
};

struct target_info_t {
    uint64_t offset; // in the functions' image
};

struct datatype_t {
    uint32_t datatype_id;
    int references;
    DataObject *object;
};

extern const char *const DOBJ_UNSPECIFIED;
extern const char *const DOBJ_UNDETERMINED;

struct ElfFile {
    bool has_dwarf;
};

// A reader of debug information. It puts what it finds into the module.
class Stabs {
public:
    virtual ~Stabs() = default;
    virtual bool read_stabs(uint64_t source_identity, Module *module, Vector<ComC *> *commentary,
                            bool dwarf) = 0;
    virtual bool read_symbols(Vector<Function *> *functions) = 0;
    virtual void read_hwcprof_info(Module *module) = 0;
    virtual void read_dwarf_from_dot_o(Module *module) = 0;
    virtual ElfFile *openElf(bool debug_file) = 0;
    virtual uint64_t mapOffsetToAddress(uint64_t offset) = 0;
    // The text of the instruction at this offset, new, and its length; the address is what the text shows.
    virtual char *disassemble(uint64_t offset, uint64_t address, bool hexadecimal, int64_t &length) = 0;
};

enum class Platform { Unknown, X86_64, Aarch64, Java };

class Disasm {
public:
    Disasm(Platform platform, Stabs *reader) : platform_(platform), reader_(reader) {}
    char *get_disasm(uint64_t address, uint64_t end, uint64_t start, uint64_t function_offset,
                     int64_t &length);
    void set_addr_end(uint64_t end) { end_ = end; }
    void set_img_name(const char *name) { image_name_ = name; }
    void set_hexadecimal(bool on) { hexadecimal_ = on; }
    Platform platform() const { return platform_; }

private:
    Platform platform_;
    Stabs *reader_;
    uint64_t end_ = 0;
    const char *image_name_ = nullptr;
    bool hexadecimal_ = false;
};

class Experiment {
public:
    virtual ~Experiment() = default;
    virtual SourceFile *get_source(const char *name);
    time_t started = 0; // 0: unknown
};

class LoadObject : public HistableFile {
public:
    enum Flags : unsigned { GENERATED_CODE = 0x1 }; // made while the program ran: there is no file
    static constexpr int JAVA_CLASS = 5;

    explicit LoadObject(const char *path);
    ~LoadObject() override;
    Type get_type() override { return LOADOBJECT; }
    // The reader belongs to the load object; nullptr when the file has nothing to read.
    Stabs *openDebugInfo(const char *path, void *unused);
    int sync_read_stabs(); // 0: the object's own reader is ready
    Module *get_comparable_Module(Module *module);

    DbeFile *dbeFile;
    Platform platform = Platform::X86_64;
    int type = 0;
    unsigned flags = 0;
    Experiment *experiment = nullptr;
    Vector<Module *> modules;
    Stabs *reader = nullptr;
};

class ClassFile {
public:
    // The source file of a class, new: "a/b/C$D.class" gives "a/b/C.java".
    static char *get_java_file_name(const char *class_name, bool with_class);
};

// --- Metrics ---

enum ValueTag { VT_INT = 2, VT_LLONG = 3, VT_DOUBLE = 5, VT_LABEL = 7, VT_ULLONG = 10 };

struct TValue {
    ValueTag tag;
    union {
        int i;
        int64_t ll;
        uint64_t ull;
        double d;
        char *l; // owned by the item that holds the value
    };

    long double number() const;
    void set_number(uint64_t number);
};

struct Metric {
    enum Subtype { NONE, STATIC, EXCLUSIVE, INCLUSIVE };

    const char *name;
    Subtype subtype;
    ValueTag tag;
    bool is_visible;
    bool has_threshold;
};

class MetricList {
public:
    static constexpr int COMPARISON = 7;

    explicit MetricList(int type = 0) : type_(type) {}
    MetricList(const MetricList &other);
    int get_type() const { return type_; }
    int size() const { return static_cast<int>(metrics_.size()); }
    const Metric &get(int index) const { return metrics_.fetch(index); }
    void append(Metric metric) { metrics_.append(metric); }
    int get_listorder(const char *name, Metric::Subtype subtype,
                      const char *expression) const; // -1: not listed
    void print_metric_list(FILE *out) const;

private:
    int type_;
    Vector<Metric> metrics_;
};

// A table with one item for each object and one value for each metric. It owns its metric list.
class Hist_data {
public:
    class HistItem {
    public:
        HistItem(Histable *object, int kind, const TValue *values, int count);
        HistItem(const HistItem &) = delete;
        ~HistItem();
        void set_label(int column, const char *text); // a copy

        Histable *obj;
        int type;
        TValue *value;

    private:
        int count_;
    };

    enum Mode { ALL, CALLERS, CALLEES, SELF, MODL };

    Hist_data(MetricList *metrics, Histable::Type type, Mode mode, bool in_view);
    Hist_data(const Hist_data &) = delete;
    ~Hist_data();
    HistItem *new_hist_item(Histable *object, int kind, const TValue *values);
    void append_hist_item(HistItem *item) { items_.append(item); }
    HistItem *fetch(int64_t index) const { return items_.fetch(index); }
    int64_t size() const { return items_.size(); }
    MetricList *get_metric_list() const { return metrics_; }

    void compute_minmax();
    const HistItem *get_maximums() const { return maximums_[0]; }
    const HistItem *get_selected_maximums() const { return maximums_[1]; }
    bool is_selected(const Histable *object) const;
    void select(Histable *object) { selected_.append(object); }

private:
    MetricList *metrics_;
    Histable::Type type_;
    Mode mode_;
    bool in_view_;
    Vector<HistItem *> items_;
    Vector<Histable *> selected_;
    HistItem *maximums_[2]{};
};

// How a user looks at the experiments.
class DbeView {
public:
    virtual ~DbeView() = default;
    // A new table of what was measured on the lines or instructions of the given object.
    virtual Hist_data *get_hist_data(MetricList *metrics, Histable::Type type, int subtype,
                                     Hist_data::Mode mode, Histable *object, Histable *context,
                                     Vector<Histable *> *selection, int flags) = 0;
    virtual bool accepts(Function *) { return true; } // the function filter

    bool show_compile_flags = false;
    bool show_function_headers = false;
    OwnedString error, warning;
};

class DbeSession {
public:
    DbeSession();
    ~DbeSession();
    SourceFile *get_Unknown_Source() const { return unknown_source_; }
    Function *get_Unknown_Function() const { return unknown_function_; }
    SourceFile *createSourceFile(const char *name); // one object for each name
    Experiment *get_exp(int64_t index) const { return experiments.fetch(index); }
    char *get_tmp_file_name(const char *name, bool for_java); // new
    DbeFile *getDbeFile(const char *name, unsigned flags);

    Vector<Experiment *> experiments;
    int experiment_groups = 1;
    Vector<char *> temporary_files; // removed at the end of the session

private:
    SourceFile *unknown_source_;
    Function *unknown_function_;
    Vector<SourceFile *> sources_;
    Vector<DbeFile *> files_;
    int temporary_names_ = 0;
};

extern DbeSession *dbeSession;
