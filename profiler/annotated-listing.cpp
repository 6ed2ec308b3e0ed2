// What both annotated listings have in common: the metrics, the lines that are no code, and the hot ones.
#include "profiler/module.h"

#include <libintl.h>

namespace {

// A column with any other tag, such as a text label, can't make a line hot: mark_hot_lines skips
// it before it calls number().
bool is_number(ValueTag tag) {
    return tag == VT_INT || tag == VT_LLONG || tag == VT_DOUBLE || tag == VT_ULLONG;
}

// Gives nullptr both when the table was never measured and when the index has reached its end, so
// the three cursors can run off the end without a check of their own. A negative index isn't
// caught; init_line starts the cursors at 0 or more.
template <typename Item> Item *item_at(const std::unique_ptr<Hist_data> &table, int64_t index) {
    return table && index < table->size() ? table->fetch(index) : nullptr;
}

} // namespace

// status has to be set before anno_str is called, because anno_str picks its text by it. The
// result is nullptr so that get_data can leave with "return refuse(...)"; a half-built listing is
// dropped on the way.
Hist_data *Module::refuse(int reason, char *source_path) {
    status = reason;
    view_->error.reset(anno_str(source_path));
    listing_.reset();
    return nullptr;
}

// Type LINE asks for the source listing, any other type for the disassembly. The steps depend on
// each other: files and debug information first, then metrics, then the lines, then the hot ones.
// nullptr means that view->error holds the reason; otherwise the caller owns the listing that is
// returned.
Hist_data *Module::get_data(DbeView *view, MetricList *metrics, Histable::Type type, TValue *totals,
                            SourceFile *source, Function *function, Vector<int> *marked_lines, int threshold,
                            int commentary_bits, int source_visibility, bool hexadecimal, bool function_scope,
                            bool, Vector<int_pair_t> *marks, Vector<int_pair_t> *selected_marks) {
    const bool of_source = type == Histable::LINE;
    view_ = view;
    // Comes before annotated_ is chosen, since read_stabs can put another file into main_source.
    read_stabs(!of_source);
    annotated_ = source ? source : main_source;
    // For a Java class, openStabs returns whether status is still ANNO_DONE, so a status left by
    // an earlier listing would count as a failure now.
    status = ANNO_DONE;
    view->error.reset();
    view->warning.reset();

    const bool source_readable = annotated_->readSource();
    if (!source_readable) {
        // The message stays in view->error even if a disassembly goes on. Only status is put back,
        // because otherwise the later test for ANNO_DONE would refuse the disassembly as well.
        refuse(ANNO_NO_SOURCE, annotated_->get_name());
        if (of_source)
            return nullptr;
        status = ANNO_DONE; // instructions can do without
    }
    if (!of_source) {
        if (!setFile())
            return refuse(ANNO_NO_LOAD_OBJECT);
        // Missing line information is no reason to stop here: it only leads to the narrower
        // function scope below. A reason that was left in status is dealt with after openDisPC.
        const bool has_lines = openStabs(true);
        if (!openDisPC())
            return refuse(ANNO_NO_SYMBOLS);
        if (status != ANNO_DONE)
            return refuse(status);
        // Without both source text and line information the disassembly is limited to the one
        // function asked for. A native Java method has no byte code to fall back on; its message
        // is appended before refuse, because for a Java module anno_str prefers a message from
        // get_error to its own text.
        if (function && !(source_readable && has_lines)) {
            if (load_object->type == LoadObject::JAVA_CLASS && function->flags & Function::NATIVE) {
                append_msg(gettext("`%s' is a native method; byte code not available\n"),
                           function->get_name());
                return refuse(ANNO_NO_OBJECT);
            }
            function_scope = true;
        }
    }
    const bool with_source = !of_source && source_visibility & SHOW_SOURCE_METRICS;
    if (!computeMetrics(view, function, metrics, type, with_source, function_scope, source))
        return refuse(ANNO_FAILED);
    // From here on status holds no more than a warning: the listing is still made, and anno_str
    // turns status into view->warning at the end. ANNO_DONE gives nullptr, which leaves the
    // warning empty.
    status = checkTimeStamp(!of_source);

    init_line();
    totals_ = totals;
    listing_ = std::make_unique<Hist_data>(new MetricList(*metrics), type, Hist_data::MODL, false);
    if (of_source)
        set_src_data(function, commentary_bits, view->show_compile_flags, view->show_function_headers);
    else
        set_dis_data(function, commentary_bits, view->show_compile_flags, source_visibility, hexadecimal,
                     function_scope, view->show_function_headers);
    // Needs the finished listing, and mark_hot_lines after it compares each line with the
    // listing's maximums.
    listing_->compute_minmax();
    mark_hot_lines(threshold, marked_lines, marks, selected_marks);
    zeros_.reset();
    view->warning.reset(anno_str());
    return listing_.release();
}

// Fills the tables that the cursors walk through: lines for a source listing or a disassembly with
// source metrics, instructions for a disassembly. The table that isn't wanted stays empty, and
// item_at copes with that. The size and address columns may be absent, which gives a negative
// index that add_unmeasured tests for; the name column may not, as the text of each line goes
// there.
bool Module::computeMetrics(DbeView *view, Function *function, MetricList *metrics, Histable::Type type,
                            bool with_source, bool function_scope, SourceFile *source) {
    name_column_ = metrics->get_listorder("name", Metric::STATIC, nullptr);
    size_column_ = metrics->get_listorder("size", Metric::STATIC, nullptr);
    address_column_ = metrics->get_listorder("address", Metric::STATIC, nullptr);
    if (name_column_ < 0) {
        fprintf(stderr, "Fatal: no name metric in Module::computeMetrics mlist:\n");
        metrics->print_metric_list(stderr);
        abort();
    }

    line_metrics_.reset();
    instruction_metrics_.reset();
    // The function narrows the measurement only if function_scope is set too; otherwise the whole
    // module is measured. A whole Java module with a given source has its lines measured by that
    // source instead.
    Histable *scope = function_scope && function ? static_cast<Histable *>(function) : this;
    const auto measure = [&](Histable::Type kind, Histable *object) {
        return view->get_hist_data(metrics, kind, 0, Hist_data::MODL, object, source, nullptr, 0);
    };
    if (type == Histable::LINE || with_source)
        line_metrics_.reset(
            measure(Histable::LINE, scope == this && language == JAVA && source ? source : scope));
    if (type == Histable::INSTR)
        instruction_metrics_.reset(measure(Histable::INSTR, scope));

    // One zero for each column, with the column's own tag, so that lines without measurements have
    // values of the same kinds as the measured ones.
    zeros_ = std::make_unique<TValue[]>(static_cast<size_t>(metrics->size()));
    for (int i = 0; i < metrics->size(); i++)
        zeros_[i].tag = metrics->get(i).tag;
    return true;
}

// A line is hot when one of its metrics lies above the given part of the greatest value in the listing.
// In a comparison the selected lines are measured by their own greatest values.
void Module::mark_hot_lines(int percent, Vector<int> *lines, Vector<int_pair_t> *marks,
                            Vector<int_pair_t> *selected_marks) const {
    const MetricList &metrics = *listing_->get_metric_list();
    for (int line = 0; line < listing_->size(); line++) {
        const HistItem &item = *listing_->fetch(line);
        const bool selected = metrics.get_type() == MetricList::COMPARISON && listing_->is_selected(item.obj);
        const HistItem &maximums = *(selected ? listing_->get_selected_maximums() : listing_->get_maximums());
        bool hot = false;
        for (int column = 0; column < metrics.size(); column++) {
            const Metric &metric = metrics.get(column);
            if (!metric.is_visible || !is_number(metric.tag))
                continue;
            // With 75 percent and a greatest value of 200 the threshold is 150: a line with 150
            // isn't hot, one with 151 is. A metric without a threshold uses 0, so a value above
            // zero is enough. Where the greatest value is 0, a line with 0 stays cold.
            const long double threshold =
                metric.has_threshold ? maximums.value[column].number() * percent / 100 : 0;
            if (item.value[column].number() <= threshold)
                continue;
            hot = true;
            // A line can get several marks, one for each hot column, but it enters the list of
            // lines once. Marks are kept only if the caller passes both vectors.
            if (marks && selected_marks)
                (selected ? selected_marks : marks)->append({line, column});
        }
        if (hot && lines)
            lines->append(line);
    }
}

// Puts the cursors at the start of both tables and looks for the first marker from the end: with
// 10 instructions of which the last 3 are markers, next_marker_ becomes 7. Without markers it
// equals the size, and next_marker gives nullptr.
void Module::init_line() {
    next_commentary_ = next_line_ = next_instruction_ = 0;
    // The markers are the last of the instructions.
    next_marker_ = instruction_metrics_ ? instruction_metrics_->size() : 0;
    while (next_marker_ > 0 &&
           static_cast<DbeInstr *>(instruction_metrics_->fetch(next_marker_ - 1)->obj)->kind &
               DbeInstr::MARKER)
        next_marker_--;
}

const Hist_data::HistItem *Module::next_line() const {
    return item_at<const HistItem>(line_metrics_, next_line_);
}
Hist_data::HistItem *Module::next_instruction() const {
    return item_at<HistItem>(instruction_metrics_, next_instruction_);
}
Hist_data::HistItem *Module::next_marker() const {
    return item_at<HistItem>(instruction_metrics_, next_marker_);
}

// Appends a line whose values are all zero and whose text stands in the name column. Lines that
// belong to no object of their own, such as commentary, pass the unknown function.
void Module::add_text(Histable *object, Anno_Types kind, const char *text) {
    HistItem *item = listing_->new_hist_item(object, kind, zeros_.get());
    item->set_label(name_column_, text);
    listing_->append_hist_item(item);
}

// Size and address belong to the object and aren't measured, so they are filled in even here.
// add_text has just appended the item, which is why the last one is fetched.
void Module::add_unmeasured(Histable *object, Anno_Types kind, const char *text) {
    add_text(object, kind, text);
    TValue *values = listing_->fetch(listing_->size() - 1)->value;
    if (size_column_ >= 0)
        values[size_column_].set_number(static_cast<uint64_t>(object->get_size()));
    if (address_column_ >= 0)
        values[address_column_].set_number(object->get_addr());
}

// The measured item stays in its table; the listing gets a new one with the same values and
// another text. The selection is carried over because mark_hot_lines asks the listing, not
// line_metrics_, which lines are selected.
void Module::set_one(HistItem *item, Anno_Types kind, const char *text) {
    HistItem *copy = listing_->new_hist_item(item->obj, kind, item->value);
    copy->set_label(name_column_, text);
    listing_->append_hist_item(copy);
    if (line_metrics_ && line_metrics_->is_selected(item->obj))
        listing_->select(item->obj);
}

bool Module::commentary_is_due() {
    if (!commentary)
        return false;
    while (next_commentary_ < commentary->size() && commentary->fetch(next_commentary_)->line < current_line_)
        next_commentary_++;
    return next_commentary_ < commentary->size() &&
           commentary->fetch(next_commentary_)->line == current_line_;
}

// Uses up the entries of the current line whether they are shown or not. With bits 6 an entry
// whose visible is 2 is shown and one whose visible is 1 isn't, yet the cursor moves past both.
// With bits 0 not even the blank line is added.
void Module::set_ComCom(int bits) {
    Function *nobody = dbeSession->get_Unknown_Function();
    if (bits)
        add_text(nobody, ANNO_BLANK, "");
    for (; commentary_is_due(); next_commentary_++) {
        const ComC &entry = *commentary->fetch(next_commentary_);
        if (entry.visible & bits)
            add_text(nobody, ANNO_COMMENTARY, entry.text);
    }
}

void Module::add_function_header(Function *function, SourceFile *instructions_from) {
    const char *name = function->get_name();
    // A Fortran main program goes by MAIN_ in its symbols, so the header shows the name from the
    // source when there is one.
    if (is_fortran() && strcmp(name, "MAIN_") == 0 && function->source_name)
        name = function->source_name;
    // The files are compared as objects, not by path; only a different one is named in the header.
    OwnedString text(instructions_from == annotated_
                         ? dbe_sprintf(gettext("<Function: %s>"), name)
                         : dbe_sprintf(gettext("<Function: %s, instructions from source file %s>"), name,
                                       instructions_from->getResolvedPath()));
    add_text(function, ANNO_FUNCTION_HEADER, text.get());
}

void Module::add_compile_flags() {
    if (!compile_flags)
        return;
    Function *nobody = dbeSession->get_Unknown_Function();
    add_text(nobody, ANNO_BLANK, "");
    OwnedString text(dbe_sprintf(gettext("Compile flags: %s"), compile_flags.get()));
    add_text(nobody, ANNO_COMMENTARY, text.get());
}
