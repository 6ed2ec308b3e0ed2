// The instructions of a module with what was measured on them, between the source lines that they come from.
#include "profiler/module.h"

#include <algorithm>
#include <libintl.h>

namespace {

constexpr int TEXT_WIDTH = 50;
constexpr int LONGEST_DATA_NAME = 399;

// func_cmp() receives just two elements, so the file reaches it through this variable, which
// set_dis_data() must set before choose() sorts.
SourceFile *cmpSrcContext; // func_cmp() puts its functions first

// Records that belong to single instructions, found by their place in the image.
template <typename Record> class ByOffset {
public:
    explicit ByOffset(const Vector<Record *> *records) {
        if (!records)
            return;
        // The pointers are copied so that sorting leaves the module's own vector in its order. The
        // records must outlive this object. Without a vector it stays empty and find() gives
        // nullptr.
        for (Record *record : *records)
            sorted_.append(record);
        const auto compare = [](Record *const *a, Record *const *b, void *) {
            // The offsets are compared, not subtracted: a 64-bit difference need not fit into the
            // int that is returned.
            const uint64_t first = (*a)->offset, second = (*b)->offset;
            return first < second ? -1 : first > second;
        };
        sorted_.sort(compare, nullptr);
    }

    const Record *find(uint64_t offset) const {
        const auto before = [](const Record *record, uint64_t wanted) { return record->offset < wanted; };
        Record **found = std::lower_bound(sorted_.begin(), sorted_.end(), offset, before);
        // lower_bound() gives the first record at or after the offset. With records at 8 and 16, a
        // search for 12 arrives at 16, which the comparison turns down.
        return found != sorted_.end() && (*found)->offset == offset ? *found : nullptr;
    }

private:
    Vector<Record *> sorted_;
};

bool same_text(const char *a, const char *b) { return a == b || (a && b && strcmp(a, b) == 0); }

} // namespace

// Makes one listing by merging three ordered sequences: the instructions of the chosen functions,
// the lines of the annotated source, and the measured items. choose() must run before show(). The
// positions in the source and in the metrics are kept in the module, because its methods set_dis()
// and set_MPSlave() read them and the former moves on through the items as it writes.
class Module::Disassembly {
public:
    Disassembly(Module &module, Function *function, int commentary_bits, int source_visibility,
                int show_headers)
        : module_(module), commentary_bits_(commentary_bits), source_visibility_(source_visibility),
          show_headers_(show_headers), other_source_(function && function->getDefSrc() != module.annotated_),
          targets_(&module.branch_targets), operations_(module.memory_operations) {}

    void choose(Function *function, bool function_only);
    void show();

private:
    void show_function(Function *function);
    int64_t first_metrics(Function *function) const;
    int64_t show_instruction(Function *function, DbeInstr *instruction, uint64_t start, uint64_t end);
    void show_branch_target(DbeInstr *instruction, const char *text);
    void show_source_up_to(int last_line, bool with_markers);
    void finish_source();
    int source_line(const Function *function, const DbeInstr *instruction) const;
    const char *accessed_data(uint64_t offset) const;

    Module &module_;
    int commentary_bits_, source_visibility_, show_headers_;
    bool other_source_; // the function that was asked for stands in another file than the one shown
    ByOffset<target_info_t> targets_;
    ByOffset<memop_info_t> operations_;
    Vector<Function *> functions_;
    bool by_address_ = true; // whether they lie in this order, too
};

void Module::Disassembly::choose(Function *function, bool function_only) {
    if (function_only) {
        functions_.append(function);
        return;
    }
    const char *image = function ? function->img_fname : nullptr;
    // A flag of its own is needed because the image name may be nullptr, which same_text() treats
    // as equal to another nullptr. Without a function, the first candidate that is no alias
    // decides on the image.
    bool image_chosen = function;
    for (Function *candidate : *module_.functions) {
        // Another name for the same code would list its instructions twice; a function that is its
        // own alias stays.
        if (candidate->alias && candidate->alias != candidate)
            continue;
        if (!image_chosen)
            image = candidate->img_fname;
        image_chosen = true;
        if (same_text(candidate->img_fname, image))
            functions_.append(candidate);
    }
    functions_.sort([](Function *const *a, Function *const *b, void *) { return func_cmp(a, b); }, nullptr);
    // The sort may put functions in another order than their addresses. Then show_function() has
    // to look up its place in the metrics each time instead of reading on from the last one.
    by_address_ =
        std::is_sorted(functions_.begin(), functions_.end(),
                       [](const Function *a, const Function *b) { return a->img_offset < b->img_offset; });
}

void Module::Disassembly::show() {
    module_.current_line_ = module_.annotated_->line_count() > 0 ? 1 : -1;
    for (Function *function : functions_) {
        // Lines left over from the source belong before code from another file. finish_source()
        // sets the current line to -1, so later calls add nothing.
        if (function->getDefSrc() != module_.annotated_)
            finish_source();
        show_function(function);
    }
    finish_source();
}

// Where a function's metrics begin.
int64_t Module::Disassembly::first_metrics(Function *function) const {
    const DbeInstr *start = function->find_dbeinstr(DbeInstr::PLAIN, 0);
    const auto lies_before = [&](int64_t index) {
        const auto *measured = static_cast<DbeInstr *>(module_.instruction_metrics_->fetch(index)->obj);
        return measured->function != function && measured->pc_cmp(start) < 0;
    };
    int64_t first = 0;
    // Binary search, which relies on the items being in pc_cmp() order. If the first 3 of 5 items
    // lie before the function, middle is 2, 4 and 3, and the result is 3. If all lie before it,
    // the result is the number of items.
    for (int64_t end = module_.instruction_metrics_->size(); first < end;) {
        const int64_t middle = first + (end - first) / 2;
        if (lies_before(middle))
            first = middle + 1;
        else
            end = middle;
    }
    return first;
}

void Module::Disassembly::show_function(Function *function) {
    if (!by_address_) // the order of the metrics
        module_.next_instruction_ = first_metrics(function);
    const uint64_t start =
        module_.debug_info ? module_.debug_info->mapOffsetToAddress(function->img_offset) : 0;
    const uint64_t end = start + static_cast<uint64_t>(function->size);
    module_.disasm_->set_addr_end(end);
    if (module_.load_object->flags & LoadObject::GENERATED_CODE &&
        module_.load_object->type != LoadObject::JAVA_CLASS)
        module_.disasm_->set_img_name(function->img_fname);

    const SourceFile *last_header = nullptr;
    int64_t length;
    // Each step goes on by the length that the disassembler reported, so instructions of different
    // lengths work. A length of 0 must end the loop, or it would stay at the same address for
    // ever.
    for (uint64_t address = start; address < end; address += static_cast<uint64_t>(length)) {
        DbeInstr *instruction = function->find_dbeinstr(DbeInstr::PLAIN, address - start);
        // set_MPSlave() and the branch target use lineno, so it is filled in from the line object
        // when it is unknown.
        if (instruction->lineno < 0 && instruction->line && instruction->line->lineno > 0)
            instruction->lineno = instruction->line->lineno;
        show_source_up_to(source_line(function, instruction), true);

        SourceFile *source = instruction->line ? instruction->line->sourceFile : function->getDefSrc();
        // Inlined code can switch between files: instructions from a.c, b.h and a.c again get
        // three headers, not two.
        if (show_headers_ && source && source != last_header) {
            module_.add_function_header(function, source);
            last_header = source;
        }
        length = show_instruction(function, instruction, start, end);
        if (length <= 0)
            break;
    }
}

// Up to which line of the shown source an instruction brings the listing; 0 when it comes from elsewhere.
int Module::Disassembly::source_line(const Function *function, const DbeInstr *instruction) const {
    if (instruction->line && instruction->line->lineno > 0)
        return instruction->line->sourceFile == module_.annotated_ ? instruction->line->lineno : 0;
    // An instruction without a usable line counts as the function's first line, so the source
    // before the function still appears.
    return function->getDefSrc() == module_.annotated_ ? function->line_first : 0;
}

void Module::Disassembly::show_source_up_to(int last_line, bool with_markers) {
    int &line = module_.current_line_;
    for (; line > 0 && line <= std::min(last_line, module_.annotated_->line_count()); line++) {
        if (module_.commentary_is_due())
            module_.set_ComCom(commentary_bits_);
        if (with_markers)
            module_.set_MPSlave();
        if (source_visibility_ & SHOW_SOURCE_LINES)
            module_.set_src(source_visibility_ & SHOW_SOURCE_METRICS ? ANNO_SRC_IN_SCOPE
                                                                     : ANNO_SRC_OUT_OF_SCOPE,
                            module_.annotated_->find_dbeline(nullptr, line));
    }
}

void Module::Disassembly::finish_source() {
    show_source_up_to(module_.annotated_->line_count(), false);
    module_.current_line_ = -1;
}

int64_t Module::Disassembly::show_instruction(Function *function, DbeInstr *instruction, uint64_t start,
                                              uint64_t end) {
    int64_t length = 0;
    OwnedString text(
        module_.get_disasm(start + instruction->offset, end, start, function->img_offset, length));
    if (length <= 0 || !text)
        return 0;
    if (instruction->size == 0)
        instruction->size = length;
    // A tab counts as one character in the padding below but is wider on the screen, which would
    // spoil the columns.
    std::replace(text.get(), text.get() + strlen(text.get()), '\t', ' ');

    // Branch targets and memory operations are recorded by their offset in the image, not in the
    // function or by address.
    const uint64_t offset = function->img_offset + instruction->offset;
    if (targets_.find(offset))
        show_branch_target(instruction, text.get());
    // A text of 30 characters gets 20 blanks to fill the column and 2 more before the name. A
    // longer text isn't cut, but the name is, after 399 characters. Names of fewer than two
    // characters are left out.
    if (const char *data = accessed_data(offset); data && strlen(data) >= 2)
        text.reset(dbe_sprintf("%-*s  %.*s", TEXT_WIDTH, text.get(), LONGEST_DATA_NAME, data));
    module_.set_dis(instruction, ANNO_INSTRUCTION, other_source_, text.get());
    return length;
}

// Metrics that belong to all ways of getting here stand on an object of their own before the instruction.
void Module::Disassembly::show_branch_target(DbeInstr *instruction, const char *text) {
    DbeInstr *target = instruction->function->find_dbeinstr(DbeInstr::BRANCH_TARGET, instruction->offset);
    target->size = 0;
    target->lineno = instruction->lineno;
    target->line = instruction->line;
    // Takes over the text up to its first colon. From "1a0: ret" comes "1a0*  <branch target>"
    // with 21 characters, so 29 blanks bring the arrow to the same column as on other targets; a
    // longer start still gets one blank.
    OwnedString start(
        dbe_sprintf("%.*s%s", static_cast<int>(strcspn(text, ":")), text, "*  <branch target>"));
    const int blanks = std::max(TEXT_WIDTH - static_cast<int>(strlen(start.get())), 1);
    OwnedString marker(dbe_sprintf("%s%*s  <===----<<<", start.get(), blanks, ""));
    module_.set_dis(target, ANNO_QUOTED, other_source_, marker.get());
}

// The name of the data that an instruction reads or writes; nullptr when it does neither.
const char *Module::Disassembly::accessed_data(uint64_t offset) const {
    const memop_info_t *operation = module_.datatypes ? operations_.find(offset) : nullptr;
    if (!operation)
        return nullptr;
    // An operation whose type isn't in the table is unspecified; one whose type is known but has
    // no data object is undetermined.
    for (const datatype_t *type : *module_.datatypes)
        if (type->datatype_id == operation->datatype_id)
            return type->object ? type->object->name : DOBJ_UNDETERMINED;
    return DOBJ_UNSPECIFIED;
}

int Module::func_cmp(const void *a, const void *b) {
    // The arguments point to elements of a vector of pointers, so each is dereferenced once to
    // reach the function.
    return (*static_cast<Function *const *>(a))->func_cmp(*static_cast<Function *const *>(b), cmpSrcContext);
}

void Module::set_dis_data(Function *function, int commentary_bits, int show_compile_flags,
                          int source_visibility, bool hexadecimal, bool function_only, int show_headers) {
    // There is nothing to list when a single function is wanted but none is given.
    if (function_only && !function)
        return;
    cmpSrcContext = annotated_;
    disasm_->set_hexadecimal(hexadecimal);
    Disassembly disassembly(*this, function, commentary_bits, source_visibility, show_headers);
    disassembly.choose(function, function_only);
    disassembly.show();
    if (show_compile_flags)
        add_compile_flags();
}

void Module::set_dis(DbeInstr *instruction, Anno_Types kind, bool other_source, char *text) {
    const auto order = [&](const HistItem *item) {
        return static_cast<DbeInstr *>(item->obj)->pc_cmp(instruction);
    };
    HistItem *item;
    // Measured items before this instruction have no disassembled line of their own. They are
    // shown under their names, or passed over for another source. With items at 4, 8 and 16, a
    // call for 8 shows 4, uses up 8 and stops at 16; a call for 12 then finds no metrics and
    // leaves 16 for later.
    for (; (item = next_instruction()) && order(item) < 0; next_instruction_++)
        if (!other_source)
            set_one(item, ANNO_QUOTED, item->obj->get_name(DISPLAY_NAME));

    StringBuilder with_inlining;
    with_inlining.append(text);
    if (instruction->inline_level >= 0)
        instruction->add_inlined_info(&with_inlining);

    if (!item || order(item) != 0)
        return add_unmeasured(instruction, kind, with_inlining.get());
    HistItem *copy = listing_->new_hist_item(instruction, kind, item->value);
    copy->set_label(name_column_, with_inlining.get());
    listing_->append_hist_item(copy);
    // The listing holds the instruction in place of the measured object, so the selection has to
    // be carried over to it.
    if (instruction_metrics_->is_selected(item->obj))
        listing_->select(instruction);
    next_instruction_++;
}

void Module::set_MPSlave() {
    HistItem *item;
    // The markers must be in line order, because the loop stops at the first one of another line.
    // Those whose function isn't in the module are passed over too, or they would hold up the
    // rest.
    for (; (item = next_marker()) && static_cast<DbeInstr *>(item->obj)->lineno == current_line_;
         next_marker_++) {
        const Function *owner = static_cast<DbeInstr *>(item->obj)->function;
        if (std::count(functions->begin(), functions->end(), owner))
            set_one(item, ANNO_QUOTED,
                    owner->is_outlined ? gettext("<inclusive metrics for outlined functions>")
                                       : gettext("<inclusive metrics for slave threads>"));
    }
}

char *Module::get_disasm(unsigned long address, unsigned long end, unsigned long start,
                         unsigned long function_offset, long &length) {
    // The length is passed on by reference, so long and int64_t must be the same type, as on
    // 64-bit Linux. The caller frees the text.
    return disasm_->get_disasm(address, end, start, function_offset, length);
}

Vector<unsigned long> *Module::getAddrs(Function *function) {
    if (!openDisPC())
        return nullptr;
    auto *offsets = new Vector<unsigned long>;
    const uint64_t start = function->img_offset, end = start + static_cast<uint64_t>(function->size);
    long length = 0;
    for (uint64_t address = start; address < end; address += static_cast<uint64_t>(length)) {
        // Only the length matters here; the text is freed at once. Lengths of 1, 3 and 8 in a
        // function of 12 bytes give the offsets 0, 1 and 4. If an instruction can't be read, the
        // vector ends before it. The vector belongs to the caller.
        OwnedString text(disasm_->get_disasm(address, end, start, start, length));
        if (length <= 0)
            break;
        offsets->append(address - start);
    }
    return offsets;
}
