// The source of a module, each line with what was measured on it.
#include "profiler/module.h"

#include <algorithm>

void Module::set_src_data(Function *function, int commentary_bits, int show_compile_flags, int show_headers) {
    const auto starts_here = [&](const Function *candidate) {
        return candidate->line_first == current_line_ && candidate->getDefSrc() == annotated_ &&
               !(language == JAVA && candidate->flags & Function::SYNTHETIC);
    };
    // Several functions can start on one line, such as the instances of a template.
    const auto starting_function = [&](const DbeLine *line) {
        Function *first = nullptr;
        for (Function *candidate : line->functions)
            if (starts_here(candidate)) {
                // A function that the view accepts wins at once; otherwise the first one that
                // starts here gives the header.
                if (view_->accepts(candidate))
                    return candidate;
                first = first ? first : candidate;
            }
        return first;
    };

    const Function *last_header = nullptr;
    for (current_line_ = 1; current_line_ <= annotated_->line_count(); current_line_++) {
        if (commentary_is_due())
            set_ComCom(commentary_bits);
        DbeLine *line = annotated_->find_dbeline(nullptr, current_line_);
        // With a function given, only its own lines are in scope; without one, each line that
        // belongs to some function.
        const bool in_scope = function
                                  ? std::count(line->functions.begin(), line->functions.end(), function) > 0
                                  : line->functions.size() > 0;
        if (show_headers)
            if (Function *starting = starting_function(line); starting && starting != last_header) {
                add_function_header(starting, annotated_);
                last_header = starting;
            }
        set_src(in_scope ? ANNO_SRC_IN_SCOPE : ANNO_SRC_OUT_OF_SCOPE, line);
    }
    if (show_compile_flags)
        add_compile_flags();
}

void Module::set_src(Anno_Types kind, DbeLine *line) {
    const auto line_of = [](const HistItem *item) { return static_cast<DbeLine *>(item->obj)->lineno; };
    const HistItem *item;
    for (; (item = next_line()) && line_of(item) < current_line_; next_line_++)
        if (line_of(item) > 0)
            set_one(line_metrics_->fetch(next_line_), ANNO_QUOTED, item->obj->get_name(DISPLAY_NAME));

    const char *text = annotated_->getLine(current_line_);
    // A measured line counts as in scope, whatever kind the caller worked out.
    if (item && line_of(item) == current_line_)
        set_one(line_metrics_->fetch(next_line_++), ANNO_SRC_IN_SCOPE, text);
    else
        add_unmeasured(line, kind, text);
}
