#pragma once
// One compilation unit of a profiled program: its object file, functions, sources and debug information,
// and the annotated listings of its source and its instructions.
#include "platform/profiler/analysis-core.h"

#include <memory>

class Module : public HistableFile {
public:
    using HistItem = Hist_data::HistItem;

    // The kinds of listing lines.
    enum Anno_Types {
        ANNO_SRC_IN_SCOPE = 1,
        ANNO_SRC_OUT_OF_SCOPE,
        ANNO_INSTRUCTION,
        ANNO_COMMENTARY,
        ANNO_QUOTED, // metrics under a text that is no line of this listing
        ANNO_FUNCTION_HEADER,
        ANNO_BLANK,
    };

    enum AnnotationStatus {
        ANNO_DONE,
        ANNO_NOT_BEGUN,
        ANNO_NO_SOURCE,
        ANNO_NO_OBJECT,
        ANNO_NO_LOAD_OBJECT,
        ANNO_NO_LINES,
        ANNO_NO_SYMBOLS,
        ANNO_SOURCE_NEWER,
        ANNO_LINE_OBJECT_NEWER,
        ANNO_OBJECT_NEWER,
        ANNO_OTHER_OBJECT,
        ANNO_FAILED,
    };

    enum Language { FORTRAN_77 = 5, FORTRAN_90 = 7, JAVA = 8 };

    // What a disassembly shows of the source (bits).
    enum SourceVisibility { SHOW_SOURCE_LINES = 0x1, SHOW_SOURCE_METRICS = 0x2 };

    Module();
    ~Module() override;
    void set_name(char *new_name) override; // takes the text over
    Type get_type() override { return MODULE; }
    int64_t get_size() override;
    Vector<Histable *> *get_comparable_objs() override;
    virtual bool readFile() { return false; }
    virtual char *get_disasm(unsigned long address, unsigned long end, unsigned long start,
                             unsigned long function_offset, long &length);

    // The annotated listing, which the caller deletes, with a warning or none in the view;
    // nullptr with an error in the view when there can't be one.
    Hist_data *get_data(DbeView *view, MetricList *metrics, Histable::Type type, TValue *totals,
                        SourceFile *source, Function *function, Vector<int> *marked_lines, int threshold,
                        int commentary_bits, int source_visibility, bool hexadecimal, bool function_scope,
                        bool source_only, Vector<int_pair_t> *marks, Vector<int_pair_t> *selected_marks);
    bool computeMetrics(DbeView *view, Function *function, MetricList *metrics, Histable::Type type,
                        bool with_source, bool function_scope, SourceFile *source);

    void init_line();
    void set_src_data(Function *function, int commentary_bits, int show_compile_flags, int show_headers);
    void set_dis_data(Function *function, int commentary_bits, int show_compile_flags, int source_visibility,
                      bool hexadecimal, bool function_only, int show_headers);
    void set_src(Anno_Types kind, DbeLine *line);
    void set_dis(DbeInstr *instruction, Anno_Types kind, bool other_source, char *text);
    void set_one(HistItem *item, Anno_Types kind, const char *text);
    void set_ComCom(int bits);
    void set_MPSlave();

    int checkTimeStamp(bool check_line_object);
    char *anno_str(char *source_name = nullptr); // new; nullptr when there is nothing to say

    bool setFile(); // whether there is an object file
    bool read_ar(int archive, int output, char *member);
    LoadObject *createLoadObject(const char *path);
    bool openStabs(bool with_counters);
    void read_stabs(bool with_counters);
    Stabs *openDebugInfo();
    bool openDisPC();
    void removeStabsTmp();
    SourceFile *findSource(const char *path, bool create);
    SourceFile *setIncludeFile(char *path);

    Vector<unsigned long> *getAddrs(Function *function); // new
    bool is_fortran();
    void read_hwcprof_info();
    DataObject *get_dobj(unsigned int datatype_id);
    void reset_datatypes();
    void dump_dataobjects(FILE *out);
    Function *find_jmethod(const char *method, const char *signature);
    static int func_cmp(const void *a, const void *b); // of two pointers to functions

    // Filled by whoever loads the experiment and by the readers of debug information.
    DbeFile *object_file = nullptr;
    bool needs_no_object_file = false;
    int language = 0;
    OwnedString source_name; // as the experiment recorded it
    Vector<Function *> *functions;
    LoadObject *load_object = nullptr;
    LoadObject *own_load_object = nullptr; // for the debug information of the module's own object file
    unsigned compiled = 0,
             linked_compiled = 0; // time stamps: in the object file, in the executable; 0: unknown
    OwnedString compile_flags;
    Stabs *debug_info = nullptr;
    bool wants_object_debug_info = false;
    bool ignores_object_debug_info = false;
    Vector<memop_info_t *> *memory_operations = nullptr;
    Vector<memop_info_t *> loads, stores, prefetches;
    Vector<target_info_t *> branch_targets;
    Vector<datatype_t *> *datatypes = nullptr;
    Vector<SourceFile *> *sources;
    Module *counterpart = nullptr; // in another load object; it points back
    int status = ANNO_NOT_BEGUN;
    SourceFile *main_source;
    Vector<ComC *> *commentary = nullptr;

private:
    class Disassembly;

    // One object file: where it is, under which name it was found, and its time (0: unknown).
    struct FoundFile {
        OwnedString path, name;
        time_t modified = 0;

        void set(const char *new_path, const char *new_name, time_t new_modified);
        void set_if_missing(const FoundFile &other);
    };

    Hist_data *refuse(int reason, char *source_path = nullptr);
    void mark_hot_lines(int percent, Vector<int> *lines, Vector<int_pair_t> *marks,
                        Vector<int_pair_t> *selected_marks) const;
    void add_text(Histable *object, Anno_Types kind, const char *text);
    void add_unmeasured(Histable *object, Anno_Types kind, const char *text);
    void add_function_header(Function *function, SourceFile *instructions_from);
    void add_compile_flags();
    bool commentary_is_due();
    bool extract_member(const char *archive, const char *member);

    // Where a listing stands in the tables that it walks through.
    const HistItem *next_line() const;
    HistItem *next_instruction() const;
    HistItem *next_marker() const;

    bool debug_info_wanted_ = true; // not read yet
    bool debug_info_read_ = false, debug_info_usable_ = false;
    bool counters_read_ = false;
    SourceFile *include_file_ = nullptr;
    SourceFile *annotated_ = nullptr;
    std::unique_ptr<Disasm> disasm_;
    FoundFile line_object_, disassembly_object_;
    OwnedString extracted_; // the temporary file that holds an archive's member

    std::unique_ptr<Hist_data> line_metrics_, instruction_metrics_, listing_;
    DbeView *view_ = nullptr;
    TValue *totals_ = nullptr;
    std::unique_ptr<TValue[]> zeros_;
    int name_column_ = -1, size_column_ = -1, address_column_ = -1;

    int current_line_ = 0;
    int64_t next_commentary_ = 0, next_line_ = 0, next_instruction_ = 0, next_marker_ = 0;
};
