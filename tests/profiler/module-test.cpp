/*
 * Runs a Module against scripted surroundings and compares the listings it makes with exact text.
 * Reader supplies comments, instructions and data types in place of debug information, and View
 * supplies the measured values, so a test decides the numbers it expects to see. The fixture ties
 * both to one load object and writes small files to a folder of its own. A test adds functions and
 * instructions, fills View and then calls listing(), which runs Module::get_data and prints a line
 * for each row. Later tests use the same fixture for archives, time stamps, data objects and
 * comparison.
 */
#include "profiler/module.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

constexpr char SOURCE[] = R"(int helper(int x) {
    return x + 1;
}
int work(int n) {
    int sum = 0;
    for (int i = 0; i < n; i++)
        sum += helper(i);
    return sum;
}
void finish() {}
)";

// Debug information as a test gives it.
class Reader : public Stabs {
public:
    // Each call makes fresh heap copies for the list, so one listing doesn't use up what the next
    // one needs. A null list gets no comments, but the call still counts in reads, which shows a
    // test whether a second read was avoided.
    bool read_stabs(uint64_t, Module *module, Vector<ComC *> *list, bool) override {
        reads++;
        if (list)
            for (const auto &[visible, line, text] : commentary)
                list->append(new ComC{visible, line, strdup(text)});
        module->status = status;
        return has_lines;
    }
    bool read_symbols(Vector<Function *> *) override { return has_symbols; }
    void read_hwcprof_info(Module *module) override {
        module->memory_operations = &operations;
        module->datatypes = &datatypes;
    }
    void read_dwarf_from_dot_o(Module *) override { dwarf_reads++; }
    ElfFile *openElf(bool) override { return &elf; }
    uint64_t mapOffsetToAddress(uint64_t offset) override { return offset + 0x400000; }
    // Looks up the text by file offset and returns null where a test has given none, leaving
    // length as it was. Known instructions are four bytes long, so tests place them at offsets 0,
    // 4, 8 and so on.
    char *disassemble(uint64_t offset, uint64_t address, bool hexadecimal, int64_t &length) override {
        const auto found = instructions.find(offset);
        if (found == instructions.end())
            return nullptr;
        length = 4;
        return dbe_sprintf("%8lx:\t%s%s", address, hexadecimal ? "00 " : "", found->second);
    }

    struct Comment {
        int visible, line;
        const char *text;
    };
    std::vector<Comment> commentary;
    std::map<uint64_t, const char *> instructions;
    Vector<memop_info_t *> operations;
    Vector<datatype_t *> datatypes;
    ElfFile elf{true};
    int status = Module::ANNO_DONE, reads = 0, dwarf_reads = 0;
    bool has_lines = true, has_symbols = true;
};

// What was measured: values of one metric on lines and instructions.
class View : public DbeView {
public:
    // Source lines take their values from lines and everything else from instructions, so a
    // disassembly with source draws on both. The value array follows the order of metrics_, with
    // an empty label that the module has to fill in. Entries keep the order in which the test gave
    // them, which need not be that of the addresses.
    Hist_data *get_hist_data(MetricList *metrics, Histable::Type type, int, Hist_data::Mode mode,
                             Histable *object, Histable *, Vector<Histable *> *, int) override {
        scopes.push_back(object->get_name());
        auto *table = new Hist_data(new MetricList(*metrics), type, mode, false);
        for (const auto &[measured, value] : type == Histable::LINE ? lines : instructions) {
            TValue values[]{
                {VT_LABEL, {.l = nullptr}}, {VT_INT, {.i = value}}, {VT_LLONG, {.ll = measured->get_size()}}};
            table->append_hist_item(table->new_hist_item(measured, 0, values));
            if (std::ranges::count(selected, measured))
                table->select(measured);
        }
        return table;
    }

    bool accepts(Function *function) override { return function != filtered_out; }

    std::vector<std::pair<Histable *, int>> lines, instructions;
    Function *filtered_out = nullptr;
    std::vector<Histable *> selected;
    std::vector<std::string> scopes;
};

// functions_ keeps the functions alive apart from module_, which some tests replace halfway.
// reader_ and source_ are plain pointers to objects that the load object and the session hand out
// or hold.
class ModuleTest : public testing::Test {
protected:
    // The process number in the folder's name keeps test programs that run at once apart. TMPDIR
    // has to point there before a temporary file is named, since the archive tests look for
    // extracted files in this folder.
    void SetUp() override {
        folder_ = fs::path(testing::TempDir()) / ("module-" + std::to_string(getpid()));
        fs::create_directories(folder_);
        setenv("TMPDIR", folder_.c_str(), 1);
        write("code.cpp", SOURCE);
        write("program", "\177ELF");
        write("code.o", "object");

        dbeSession = new DbeSession;
        load_object_ = new LoadObject((folder_ / "program").c_str());
        load_object_->reader = reader_ = new Reader;
        module_ = new_module("code.o");
        module_->source_name.reset(strdup((folder_ / "code.cpp").c_str()));
        source_ = dbeSession->createSourceFile(module_->source_name.get());

        // The order counts: View fills its values and listing() reads them by position, the label
        // at 0, the measured number at 1 and the size at 2.
        metrics_.append({"name", Metric::STATIC, VT_LABEL, true, false});
        metrics_.append({"cpu", Metric::EXCLUSIVE, VT_INT, true, true});
        metrics_.append({"size", Metric::STATIC, VT_LLONG, false, false});
    }

    // The module goes first, while the functions and the load object that it points to still
    // exist. The folder is removed once all these objects are gone.
    void TearDown() override {
        module_.reset();
        functions_.clear();
        delete load_object_;
        delete dbeSession;
        fs::remove_all(folder_);
        unsetenv("TMPDIR");
    }

    void write(const std::string &name, const std::string &content) {
        std::ofstream(folder_ / name) << content;
    }

    std::unique_ptr<Module> new_module(const std::string &name) {
        auto module = std::make_unique<Module>();
        module->set_name(strdup((folder_ / name).c_str()));
        module->load_object = load_object_;
        return module;
    }

    // Enters the function in whatever module_ is current and registers it with its first line in
    // the source, which is where the listings put its header. A test that replaces module_
    // afterwards has to append the function to the new one itself.
    Function *add_function(const char *name, uint64_t offset, int64_t size, int line) {
        Function *function = functions_.emplace_back(new Function(name, module_.get())).get();
        function->img_offset = offset;
        function->size = size;
        function->line_first = line;
        function->def_source = source_;
        module_->functions->append(function);
        source_->find_dbeline(function, line);
        return function;
    }

    // The offset counts from the function's start while the reader's map is keyed by file offset:
    // 8 in a function at 0x110 becomes 0x118. The line decides which source line the instruction
    // is listed under.
    DbeInstr *add_instruction(Function *function, uint64_t offset, int line, const char *text) {
        reader_->instructions[function->img_offset + offset] = text;
        DbeInstr *instruction = function->find_dbeinstr(DbeInstr::PLAIN, offset);
        instruction->line = source_->find_dbeline(function, line);
        return instruction;
    }

    struct Wish {
        Histable::Type type = Histable::LINE;
        Function *function = nullptr;
        int commentary = 0, source = 0;
        bool function_scope = false;
    };

    // Each line's kind, its values and text; what is said in the view's place of a listing that can't be
    // made.
    std::string listing(const Wish &wish) {
        marked_ = std::make_unique<Vector<int>>();
        // With 75 as the threshold, a value is marked when it exceeds 75 percent of the largest.
        // Of 40, 31 and 30 the limit is 30, so 40 and 31 are marked and 30 isn't.
        std::unique_ptr<Hist_data> data(module_->get_data(
            &view_, &metrics_, wish.type, nullptr, nullptr, wish.function, marked_.get(), 75, wish.commentary,
            wish.source, false, wish.function_scope, false, &marks_, &selected_marks_));
        if (!data)
            return std::string("error: ") + view_.error.get();
        std::string text = "\n";
        for (int i = 0; i < data->size(); i++) {
            const Hist_data::HistItem &item = *data->fetch(i);
            char start[64];
            // A row reads kind, measured number, size, mark and text. In the expected listings 6
            // is a function header, 4 a comment or the compile flags, 7 the gap before these, 3 an
            // instruction, 5 a measured row without an instruction of its own, and 1 and 2 are
            // source lines.
            snprintf(start, sizeof start, "%d %2d %2d%s|", item.type, item.value[1].i, (int) item.value[2].ll,
                     std::count(marked_->begin(), marked_->end(), i) ? "!" : " ");
            text += start + std::string(item.value[0].l ? item.value[0].l : "(none)") + "\n";
        }
        return text;
    }

    fs::path folder_;
    Reader *reader_ = nullptr;
    LoadObject *load_object_ = nullptr;
    SourceFile *source_ = nullptr;
    std::vector<std::unique_ptr<Function>> functions_;
    std::unique_ptr<Module> module_;
    MetricList metrics_;
    View view_;
    std::unique_ptr<Vector<int>> marked_;
    Vector<int_pair_t> marks_, selected_marks_;
};

TEST_F(ModuleTest, AnnotatedSource) {
    Function *helper = add_function("helper", 0x100, 8, 1), *work = add_function("work", 0x110, 16, 4);
    add_function("finish", 0x200, 4, 10);
    for (const int line : {5, 6, 7, 8})
        source_->find_dbeline(work, line);
    source_->find_dbeline(helper, 2);
    // The first number is matched against the wish: with commentary = 1, the two comments numbered
    // 1 appear before their lines and the one numbered 2 stays out.
    reader_->commentary = {{1, 2, "inlined into work"}, {2, 6, "not vectorized"}, {1, 6, "loop unrolled"}};
    module_->compile_flags.reset(strdup("-O2"));
    view_.show_compile_flags = view_.show_function_headers = true;
    view_.lines = {{source_->find_dbeline(nullptr, 0), 3},
                   {source_->find_dbeline(nullptr, 2), 40},
                   {source_->find_dbeline(nullptr, 7), 31},
                   {source_->find_dbeline(nullptr, 8), 30},
                   {source_->find_dbeline(nullptr, 99), 5}};

    EXPECT_EQ(listing({.function = work, .commentary = 1}), R"(
6  0  0 |<Function: helper>
2  0  0 |int helper(int x) {
7  0  0 |
4  0  0 |inlined into work
1 40  0!|    return x + 1;
2  0  0 |}
6  0  0 |<Function: work>
1  0  0 |int work(int n) {
1  0  0 |    int sum = 0;
7  0  0 |
4  0  0 |loop unrolled
1  0  0 |    for (int i = 0; i < n; i++)
1 31  0!|        sum += helper(i);
1 30  0 |    return sum;
2  0  0 |}
6  0  0 |<Function: finish>
2  0  0 |void finish() {}
7  0  0 |
4  0  0 |Compile flags: -O2
)");
    EXPECT_EQ(view_.warning.get(), nullptr);
    // There is one mark for each of the two values above the limit. The second is at row 12,
    // counted from 0 with headers, gaps and comments included, and at metric 1, the measured
    // number.
    ASSERT_EQ(marks_.size(), 2);
    EXPECT_EQ(marks_.fetch(1).x, 12);
    EXPECT_EQ(marks_.fetch(1).y, 1);
}

TEST_F(ModuleTest, AnnotatedDisassembly) {
    Function *helper = add_function("helper", 0x100, 8, 1), *work = add_function("work", 0x110, 20, 4);
    Function *outlined = add_function("work._omp_fn", 0x200, 4, 6),
             *elsewhere = add_function("inline_max", 0x300, 4, 2);
    outlined->is_outlined = true;
    elsewhere->def_source = dbeSession->createSourceFile("max.h");
    add_function("alias_of_work", 0x110, 20, 4)->alias = work;

    add_instruction(helper, 0, 1, "lea\t1(%rdi), %eax");
    add_instruction(helper, 4, 2, "ret");
    add_instruction(work, 0, 4, "xor %eax, %eax");
    DbeInstr *inlined = add_instruction(work, 4, 7, "inc %eax");
    inlined->inline_level = 0;
    inlined->line = source_->find_dbeline(helper, 2);
    DbeInstr *load = add_instruction(work, 8, 7, "add (%rsi), %eax");
    add_instruction(work, 12, 6, "jne 0x118");
    reader_->instructions[0x200] = "nop"; // without a line
    reader_->instructions[0x300] = "cmp %eax, %ecx";
    elsewhere->find_dbeinstr(DbeInstr::PLAIN, 0)->line = elsewhere->def_source->find_dbeline(elsewhere, 2);
    reader_->commentary = {{1, 5, "sum kept in a register"}};

    target_info_t target{0x118};
    module_->branch_targets.append(&target);
    DataObject sum{"int sum", 0, 4};
    datatype_t type{9, 0, &sum};
    // The operation at 0x118 has type 9, whose object is "int sum", and that name is put beside
    // the instruction. Type 8 isn't among the data types, so the other operation adds nothing.
    memop_info_t operation{0x118, 9}, unknown{0x10c, 8};
    reader_->datatypes.append(&type);
    reader_->operations.append(&operation);
    reader_->operations.append(&unknown);

    DbeInstr *marker = outlined->find_dbeinstr(DbeInstr::MARKER, 0);
    marker->lineno = 5;
    view_.show_function_headers = true;
    view_.lines = {{source_->find_dbeline(nullptr, 3), 2}, {source_->find_dbeline(nullptr, 7), 9}};
    // No instruction starts at helper + 2, so its value gets a row of that name between 400100 and
    // 400104 instead of being lost. Measured instructions show the size 0 that View took from
    // them; the others show the 4 from disassemble().
    view_.instructions = {{helper->find_dbeinstr(DbeInstr::PLAIN, 2), 1},
                          {inlined, 4},
                          {work->find_dbeinstr(DbeInstr::BRANCH_TARGET, 8), 8},
                          {load, 12},
                          {marker, 6}};

    EXPECT_EQ(listing({.type = Histable::INSTR, .commentary = 1, .source = 3}), R"(
1  0  0 |int helper(int x) {
6  0  0 |<Function: helper>
3  0  4 |  400100: lea 1(%rdi), %eax
1  0  0 |    return x + 1;
5  1  0 |helper + 0x00000002
3  0  4 |  400104: ret
1  2  0 |}
1  0  0 |int work(int n) {
6  0  0 |<Function: work>
3  0  4 |  400110: xor %eax, %eax
3  4  0 |  400114: inc %eax  <inlined from code.cpp:2>
7  0  0 |
4  0  0 |sum kept in a register
5  6  0 |<inclusive metrics for outlined functions>
1  0  0 |    int sum = 0;
1  0  0 |    for (int i = 0; i < n; i++)
1  9  0 |        sum += helper(i);
5  8  0 |  400118*  <branch target>                          <===----<<<
3 12  0!|  400118: add (%rsi), %eax                          int sum
3  0  4 |  40011c: jne 0x118
6  0  0 |<Function: work._omp_fn>
3  0  4 |  400200: nop
1  0  0 |    return sum;
1  0  0 |}
1  0  0 |void finish() {}
6  0  0 |<Function: inline_max, instructions from source file max.h>
3  0  4 |  400300: cmp %eax, %ecx
)");
}

// An optimising compiler puts functions in another order than their author.
TEST_F(ModuleTest, MetricsStayWithInstructionsWhereverTheirFunctionLies) {
    // By address the order is second, third, first, but the listing follows the source lines.
    // Values are handed out by address, 1 to 6, so first must show 5 and 6 although it is at the
    // top. Matching values to rows by position would give it 1 and 2.
    Function *first = add_function("first", 0x300, 8, 1), *second = add_function("second", 0x100, 8, 3),
             *third = add_function("third", 0x200, 8, 5);
    int value = 0;
    for (Function *function : {second, third, first})
        for (const uint64_t offset : {0, 4})
            view_.instructions.emplace_back(add_instruction(function, offset, function->line_first, "nop"),
                                            ++value);
    EXPECT_EQ(listing({.type = Histable::INSTR}), R"(
3  5  0!|  400300: nop
3  6  0!|  400304: nop
3  1  0 |  400100: nop
3  2  0 |  400104: nop
3  3  0 |  400200: nop
3  4  0 |  400204: nop
)");
}

// Several functions start on the first line: a header names the one that the user looks at.
TEST_F(ModuleTest, HeadersChooseAmongFunctionsOfOneLine) {
    write("code.cpp", "one line\n");
    Function *main = add_function("MAIN_", 0x100, 8, 1), *bridge = add_function("bridge", 0x110, 8, 1);
    main->source_name = "simulate";
    view_.show_function_headers = true;
    const auto header = [&] {
        const std::string text = listing({});
        return text.substr(text.find('<'), text.find('>') - text.find('<') + 1);
    };
    EXPECT_EQ(header(), "<Function: MAIN_>");
    module_->language = Module::FORTRAN_90;
    EXPECT_EQ(header(), "<Function: simulate>");
    view_.filtered_out = main;
    EXPECT_EQ(header(), "<Function: bridge>");
    view_.filtered_out = bridge;
    EXPECT_EQ(header(), "<Function: simulate>");
    module_->language = Module::JAVA;
    view_.filtered_out = nullptr;
    main->flags = Function::SYNTHETIC;
    EXPECT_EQ(header(), "<Function: bridge>");
    module_->language = 0; // whose object file the module owns
}

TEST_F(ModuleTest, FunctionScopeAndPlainDisassembly) {
    Function *helper = add_function("helper", 0x100, 8, 1);
    add_function("work", 0x110, 4, 4);
    add_instruction(helper, 0, 1, "nop");
    add_instruction(helper, 4, 2, "ret");
    EXPECT_EQ(listing({.type = Histable::INSTR, .function = helper, .function_scope = true}),
              "\n3  0  4 |  400100: nop\n3  0  4 |  400104: ret\n");
    EXPECT_EQ(view_.scopes, std::vector<std::string>{"helper"});
    // Without a function there is nothing in scope, and the result is an empty table rather than
    // an error: just the newline that listing() begins with.
    EXPECT_EQ(listing({.type = Histable::INSTR, .function_scope = true}), "\n");

    std::unique_ptr<Vector<unsigned long>> offsets(module_->getAddrs(helper));
    EXPECT_THAT(std::vector(offsets->begin(), offsets->end()), testing::ElementsAre(0, 4));
    EXPECT_EQ(module_->get_size(), 12);
}

TEST_F(ModuleTest, ComparisonMeasuresSelectedLinesByThemselves) {
    MetricList comparison(MetricList::COMPARISON);
    comparison.append({"name", Metric::STATIC, VT_LABEL, true, false});
    comparison.append({"cpu", Metric::EXCLUSIVE, VT_INT, true, true});
    comparison.append({"size", Metric::STATIC, VT_LLONG, false, false});
    for (const auto &[line, value] : {std::pair{1, 100}, {2, 70}, {3, 10}, {4, 7}})
        view_.lines.emplace_back(source_->find_dbeline(nullptr, line), value);
    // Selected lines are also compared among themselves. Over all lines the limit is 75, so only
    // row 0 with 100 is marked. Of the selected 10 and 7 the limit is 7.5, so row 2 is marked too,
    // though it is far below the first limit.
    view_.selected = {view_.lines[2].first, view_.lines[3].first};
    Vector<int> marked;
    std::unique_ptr<Hist_data> data(module_->get_data(&view_, &comparison, Histable::LINE, nullptr, nullptr,
                                                      nullptr, &marked, 75, 0, 0, false, false, false,
                                                      &marks_, &selected_marks_));
    EXPECT_THAT(std::vector(marked.begin(), marked.end()), testing::ElementsAre(0, 2));
    ASSERT_EQ(marks_.size(), 1);
    ASSERT_EQ(selected_marks_.size(), 1);
    EXPECT_EQ(selected_marks_.fetch(0).x, 2);
}

TEST_F(ModuleTest, SaysWhyThereIsNoListing) {
    const std::string code = folder_ / "code.cpp", program = folder_ / "program", object = folder_ / "code.o";
    Function *function = add_function("helper", 0x100, 4, 1);
    reader_->has_symbols = false;
    EXPECT_EQ(listing({.type = Histable::INSTR}), "error: Error reading symbol table in object `" + object +
                                                      "'; disassembly annotation not available");
    reader_->has_symbols = true;

    module_ = new_module("code.o");
    module_->source_name.reset(strdup("/nowhere/lost.cpp"));
    EXPECT_EQ(listing({}), "error: Source file `/nowhere/lost.cpp' not readable");
    // Instructions can be shown without their source, then only those of the function.
    module_->functions->append(function);
    add_instruction(function, 0, 1, "nop");
    EXPECT_EQ(listing({.type = Histable::INSTR, .function = function}), "\n3  0  4 |  400100: nop\n");
    EXPECT_EQ(view_.scopes.back(), "helper");

    // This object file doesn't exist, so the module turns to the load object's file, and the
    // message names that one. The flag is cleared again because the later steps use the same load
    // object.
    module_ = new_module("missing.o");
    load_object_->dbeFile->flags = DbeFile::NOT_A_FILE;
    EXPECT_EQ(listing({.type = Histable::INSTR}), "error: Object file `" + program + "' not readable");
    load_object_->dbeFile->flags = 0;

    module_ = new_module("Main");
    module_->language = Module::JAVA;
    DbeFile class_file((folder_ / "code.o").c_str());
    module_->object_file = &class_file;
    load_object_->type = LoadObject::JAVA_CLASS;
    function->flags = Function::NATIVE;
    EXPECT_EQ(listing({.type = Histable::INSTR, .function = function}),
              "error: `helper' is a native method; byte code not available\n");
}

TEST_F(ModuleTest, WarnsOfFilesThatAreNewerThanTheExperiment) {
    const auto touch = [&](const char *name, time_t time) {
        const timespec times[2]{{time, 0}, {time, 0}};
        utimensat(AT_FDCWD, (folder_ / name).c_str(), times, 0);
    };
    Experiment unknown, experiment;
    dbeSession->experiments.append(&unknown);
    dbeSession->experiments.append(&experiment);
    experiment.started = 1000;
    const struct {
        const char *newer;
        const char *message;
    } cases[]{{nullptr, ""},
              {"code.cpp", "Warning! Source file `%s' is newer than the experiment data"},
              {"code.o", "Warning! Object file `%s' is newer than the experiment data"},
              {"program", "Warning! Object file `%s' is newer than the experiment data"}};
    // One file at a time is at 1001 while the others stay at 1000, the second in which the
    // experiment started. Equal times give no warning, so each case names just the file that was
    // moved on. The first case moves none and expects a null pointer, which EXPECT_STREQ accepts
    // as equal to another.
    for (const auto &[newer, message] : cases) {
        for (const char *name : {"code.cpp", "code.o", "program"})
            touch(name, newer && strcmp(name, newer) == 0 ? 1001 : 1000);
        // Times are taken when a file is found.
        module_ = new_module("code.o");
        module_->source_name.reset(strdup((folder_ / "code.cpp").c_str()));
        source_->dbeFile.set_location(source_->get_name());
        load_object_->dbeFile->set_location(load_object_->get_name());
        listing({.type = Histable::INSTR});
        OwnedString expected(newer ? dbe_sprintf(message, (folder_ / newer).c_str()) : nullptr);
        EXPECT_STREQ(view_.warning.get(), expected.get());
    }

    // The text of a time depends on the zone. In UTC, 100 seconds are 00:01:40 on the first day,
    // and 86500 is a day of 86400 seconds later.
    setenv("TZ", "UTC", 1);
    module_->compiled = 100;
    module_->linked_compiled = 86500;
    listing({});
    const std::string warning = view_.warning.get();
    EXPECT_THAT(warning, testing::HasSubstr("compiled on: Thu Jan  1 00:01:40 1970\n"));
    EXPECT_THAT(warning,
                testing::HasSubstr("Executable contains object file compiled on: Fri Jan  2 00:01:40 1970"));
    module_->linked_compiled = 100;
    EXPECT_EQ(module_->checkTimeStamp(false), 0);
}

// A file that can't be opened gives an empty string, the same as an empty file.
std::string content(const fs::path &path) {
    std::ifstream stream(path);
    return {std::istreambuf_iterator(stream), {}};
}

TEST_F(ModuleTest, TakesItsObjectFileOutOfAnArchive) {
    // The names are stored in different ways: the short one in the header, the one of 15
    // characters with a closing slash that fills the 16-byte field, and the long ones in a name
    // table, one of them at an offset other than 0. The map sorts the 9001 bytes before the rest;
    // that size is odd, so a padding byte has to be skipped to reach the next member.
    const std::map<std::string, std::string> members{
        {"odd.o", "12345"},
        {"a-name-longer-than-a-header.o", std::string(9001, 'x')},
        {"exactly-15-ch.o", "fits"},
        {"another-name-for-the-table.o", "second"}};
    std::string names;
    for (const auto &[name, text] : members) {
        write(name, text);
        names += " " + name;
    }
    const auto shell = [&](const std::string &command) {
        return system(("cd " + folder_.string() + " && " + command).c_str());
    };
    // One archive begins with a symbol table, the other with its first member.
    ASSERT_EQ(shell("printf '.globl f\\nf: ret\\n' | as -o code.o && ar rcs with.a code.o" + names +
                    " && ar rcS without.a" + names),
              0);
    for (const char *archive : {"with.a", "without.a"})
        for (const auto &[name, text] : members) {
            const auto module = new_module(std::string(archive) + "(" + name + ")");
            ASSERT_TRUE(module->setFile()) << archive << " " << name;
            ASSERT_TRUE(module->setFile());
            const fs::path extracted = module->object_file->get_location();
            EXPECT_EQ(content(extracted), text) << archive << " " << name;
            struct stat status;
            stat(extracted.c_str(), &status);
            EXPECT_EQ(status.st_mode & 07777, 0600u);
            module->removeStabsTmp();
            EXPECT_FALSE(fs::exists(extracted));
        }
    {
        // Nothing removes the extracted file here, so the module has to do it when it goes out of
        // scope. The loop below looks for names that go on after "odd.o.", which passes over the
        // original odd.o.
        const auto module = new_module("with.a(odd.o)");
        module->setFile();
    }
    for (const auto &entry : fs::directory_iterator(folder_))
        EXPECT_FALSE(entry.path().filename().string().starts_with("odd.o."))
            << "left behind: " << entry.path();
}

TEST_F(ModuleTest, NeverWritesThroughAPreparedLink) {
    ASSERT_EQ(system(("cd " + folder_.string() + " && ar rcS lib.a code.o").c_str()), 0);
    write("victim", "precious");
    // Temporary names end in a process number and a running number. This call uses up one number,
    // so the next name can be foretold: the first + 1 steps over the dot, the second to the
    // following number.
    const int next =
        atoi(strrchr(OwnedString(dbeSession->get_tmp_file_name("code.o", false)).get(), '.') + 1) + 1;
    const fs::path prepared = folder_ / ("code.o." + std::to_string(getpid()) + "." + std::to_string(next));
    fs::create_symlink(folder_ / "victim", prepared);
    const auto module = new_module("lib.a(code.o)");
    EXPECT_TRUE(module->setFile()); // the program itself has to do
    EXPECT_EQ(content(folder_ / "victim"), "precious");
    EXPECT_TRUE(fs::is_symlink(prepared));
}

TEST_F(ModuleTest, RefusesBrokenArchives) {
    // Builds a header of 60 bytes, with fields 16, 12, 6, 6, 8 and 10 wide and two closing
    // characters, and appends the data. The size is a parameter of its own so that it can disagree
    // with the data.
    const auto member = [](const std::string &name, const std::string &size, const std::string &data) {
        char header[61];
        snprintf(header, sizeof header, "%-16s%-12s%-6s%-6s%-8s%-10s`\n", name.c_str(), "0", "0", "0", "644",
                 size.c_str());
        return header + data;
    };
    const std::string magic = "!<arch>\n";
    // A size must be a number that fits the rest of the file: 3 for two bytes, -2 and an empty
    // field are refused. A name like /1 is an offset into the table before it, so in "abc/" it
    // means "bc", while /9 lies beyond the table and /7 has none. The symbol table named "/"
    // doesn't count as a member with an empty name.
    const struct {
        std::string archive;
        const char *name;
        bool found;
    } cases[]{
        {magic + member("sixteen-letters!", "2", "ok"), "sixteen-letters!", true},
        {magic + member("/", "3", "xyz\n") + member("a/", "2", "ok"), "a", true},
        {magic + member("/", "3", "xyz\n") + member("a/", "2", "ok"), "", false},
        {"!<thin>\n" + member("a/", "2", "ok"), "a", false},
        {magic + member("a/", "9999999999", "ok"), "a", false},
        {magic + member("a/", "3", "ok"), "a", false},
        {magic + member("a/", "-2", "ok"), "a", false},
        {magic + member("a/", "", "ok"), "a", false},
        {magic + member("/7", "2", "ok"), "a", false},
        {magic + member("//", "4", "abc/") + member("/9", "2", "ok"), "abc", false},
        {magic + member("//", "4", "abc/") + member("/1", "2", "ok"), "bc", true},
        {magic + member("b/", "2", "no"), "a", false},
        {"", "a", false},
    };
    for (const auto &[archive, name, found] : cases) {
        write("lib.a", archive);
        FILE *in = fopen((folder_ / "lib.a").c_str(), "re"), *out = fopen((folder_ / "out").c_str(), "we");
        EXPECT_EQ(module_->read_ar(fileno(in), fileno(out), const_cast<char *>(name)), found) << archive;
        fclose(in);
        fclose(out);
        // A refused archive must leave the output empty, so the checks have to come before the
        // first byte is copied.
        EXPECT_EQ(content(folder_ / "out"), found ? "ok" : "") << archive;
    }
}

TEST_F(ModuleTest, ReadsTheObjectFilesOwnDebugInformationWhenWanted) {
    module_->wants_object_debug_info = true;
    auto *own = new Reader;
    module_->own_load_object = module_->createLoadObject((folder_ / "code.o").c_str());
    module_->own_load_object->reader = own;
    // Two readers take part, the program's and the one set up for the object file. Three calls
    // must lead to a single read of each.
    module_->read_stabs(false);
    module_->read_stabs(false);
    EXPECT_TRUE(module_->openStabs(false));
    EXPECT_EQ(reader_->reads, 1);
    EXPECT_EQ(own->reads, 1);
    EXPECT_EQ(own->dwarf_reads, 1);
    EXPECT_EQ(module_->main_source, source_);
}

TEST_F(ModuleTest, CountsUsesOfDataObjects) {
    DataObject counter{"int counter", 0x1234, 4}, nameless{nullptr, 8, 2};
    datatype_t types[]{{1, 0, &counter}, {2, 0, &nameless}, {3, 0, nullptr}};
    for (datatype_t &type : types)
        reader_->datatypes.append(&type);
    ASSERT_TRUE(module_->openDebugInfo());
    EXPECT_EQ(module_->get_dobj(1), &counter);
    EXPECT_EQ(module_->get_dobj(1), &counter);
    EXPECT_EQ(module_->get_dobj(4), nullptr);
    char *text;
    size_t size;
    // The buffer can be used once the stream is closed, and the test has to free it. The counts
    // are reset before that, but the dump was printed earlier and still shows the 2 from the two
    // lookups of type 1.
    FILE *stream = open_memstream(&text, &size);
    module_->dump_dataobjects(stream);
    module_->reset_datatypes();
    fclose(stream);
    EXPECT_STREQ(text, "[0x00000001,  4660]    2      4 int counter \n"
                       "[0x00000002,     8]    0      2 <NULL> \n"
                       "[0x00000003,     0]    0      0 <no object> \n");
    free(text);
    EXPECT_EQ(types[0].references, 0);
}

TEST_F(ModuleTest, SharesItsComparableObjects) {
    LoadObject other("other"), without("without");
    const auto equal = new_module("code.o");
    load_object_->modules.append(module_.get());
    other.modules.append(equal.get());
    Vector<Histable *> load_objects;
    // The result has one place for each load object, in this order, with null for the one that has
    // no such module.
    for (LoadObject *object : {load_object_, &other, &without})
        load_objects.append(object);
    load_object_->comparable_objs = &load_objects;

    EXPECT_EQ(module_->get_comparable_objs(), nullptr); // nothing is being compared
    dbeSession->experiment_groups = 2;
    std::unique_ptr<Vector<Histable *>> modules(module_->get_comparable_objs());
    ASSERT_TRUE(modules);
    EXPECT_THAT(std::vector(modules->begin(), modules->end()),
                testing::ElementsAre(module_.get(), equal.get(), nullptr));
    // The counterpart hands out the very same vector, not an equal copy, so it is to be freed
    // once, here by the unique pointer.
    EXPECT_EQ(equal->get_comparable_objs(), modules.get());
}

} // namespace
