// Whether a listing shows what really ran, and what to say when it doesn't.
#include "profiler/module.h"

#include <libintl.h>

// Returns the first mismatch it finds, so the order of the tests is the order of importance: a
// wrong object file comes before files that have merely changed. Only a disassembly asks for the
// line object to be checked.
int Module::checkTimeStamp(bool check_line_object) {
    // A time of 0 means unknown, and one unknown time is enough to skip the comparison.
    if (compiled && linked_compiled && compiled != linked_compiled)
        return ANNO_OTHER_OBJECT;
    for (const Experiment *experiment : dbeSession->experiments) {
        if (!experiment->started)
            continue;
        // Equal times pass: an experiment started at 1000 accepts a file modified at 1000 but not
        // one from 1001. A file recorded with time 0, as setFile does for an extracted archive
        // member, never counts as newer.
        if (experiment->started < main_source->dbeFile.modified())
            return ANNO_SOURCE_NEWER;
        if (experiment->started < disassembly_object_.modified)
            return ANNO_OBJECT_NEWER;
        if (check_line_object && experiment->started < line_object_.modified)
            return ANNO_LINE_OBJECT_NEWER;
    }
    return ANNO_DONE;
}

// Turns status into a new string that the caller must free, or nullptr when there is nothing to
// say. source_path matters only for ANNO_NO_SOURCE, where it takes the place of the module's own
// source name.
char *Module::anno_str(char *source_path) {
    // A null pointer must not reach "%s", so a missing path is shown as empty text.
    const auto or_nothing = [](const OwnedString &text) { return text ? text.get() : ""; };
    switch (status) {
    case ANNO_DONE:
    case ANNO_NOT_BEGUN:
        return nullptr;
    case ANNO_NO_SOURCE:
        return dbe_sprintf(gettext("Source file `%s' not readable"),
                           source_path ? source_path : or_nothing(source_name));
    case ANNO_NO_OBJECT:
        if (language != JAVA)
            return dbe_sprintf(gettext("Object file `%s' not readable"), get_name());
        if (Emsg *message = get_error()) {
            // The text is copied before its message is removed from the module.
            char *text = strdup(message->get_msg());
            remove_msg(message);
            return text;
        }
        return dbe_sprintf(gettext("Object file `%s.class' not readable"), get_name());
    case ANNO_NO_LOAD_OBJECT:
        return dbe_sprintf(gettext("Object file `%s' not readable"), language == JAVA && object_file
                                                                         ? object_file->get_name()
                                                                         : load_object->get_name());
    case ANNO_NO_LINES:
        return dbe_sprintf(
            gettext("Error reading line-number information in object `%s'; source annotation not available"),
            or_nothing(line_object_.path));
    case ANNO_NO_SYMBOLS:
        return dbe_sprintf(
            gettext("Error reading symbol table in object `%s'; disassembly annotation not available"),
            or_nothing(disassembly_object_.path));
    case ANNO_SOURCE_NEWER:
        return dbe_sprintf(gettext("Warning! Source file `%s' is newer than the experiment data"),
                           main_source->getResolvedPath());
    case ANNO_LINE_OBJECT_NEWER:
    case ANNO_OBJECT_NEWER:
        return dbe_sprintf(
            gettext("Warning! Object file `%s' is newer than the experiment data"),
            or_nothing(status == ANNO_OBJECT_NEWER ? disassembly_object_.path : line_object_.path));
    case ANNO_OTHER_OBJECT: {
        const time_t times[]{compiled, linked_compiled};
        // ctime_r needs room for 26 characters. Both dates go into the same message, so each needs
        // a buffer of its own.
        char texts[2][26];
        return dbe_sprintf(
            gettext("Warning! Object file `%s' is not the same one that was linked into executable.\n"
                    "\tObject file: `%s'\n\tcompiled on: %s\n"
                    "\tExecutable contains object file compiled on: %s"),
            get_name(), or_nothing(disassembly_object_.path), ctime_r(&times[0], texts[0]),
            ctime_r(&times[1], texts[1]));
    }
    default:
        // Even a fixed text is newly allocated, because the caller frees whatever it gets.
        return dbe_sprintf(gettext("Annotation computation error"));
    }
}
