#include "shared/tools/identifier-printing.h"

#include "basic/log/log.h"
#include "basic/terminal/terminal-output.h"
#include "fundamental/memory-blocks.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/tools/hyperlinks.h"

#include <stdio.h>

int id128_pretty_print_sample(const char *name, cv_id128_t id) {
    check(name);
    OwnedString man_link, module_link;
    if (terminal_urlify("man:corvane-id128(1)", "corvane-id128(1)", Out(man_link)) < 0 ||
        terminal_urlify("https://docs.python.org/3/library/uuid.html", "uuid", Out(module_link)) < 0)
        return log_oom();

    const char *on = if_colored(ANSI_HIGHLIGHT), *off = if_colored(ANSI_NORMAL);
    const Id128Text digits = id128_text(id);
    printf("As string:\n%s%s%s\n\n", on, digits.text, off);
    printf("As UUID:\n%s%s%s\n\n", on, id128_uuid_text(id).text, off);
    printf("As %s macro:\n%s#define %s CV_ID128_MAKE(", man_link.get(), on, name);
    for (size_t i = 0; i < sizeof id.bytes; i++)
        printf("%s%02x", i == 0 ? "" : ",", id.bytes[i]);
    printf(")%s\n\n", off);
    printf("As Python constant:\n>>> import %s\n>>> %s%s = uuid.UUID('%s')%s\n", module_link.get(), on, name,
           digits.text, off);
    return 0;
}

int id128_pretty_print(cv_id128_t id, Id128PrettyPrintMode mode) {
    check(mode >= 0 && mode < _ID128_PRETTY_PRINT_MODE_MAX);
    if (mode == ID128_PRINT_PRETTY)
        return id128_pretty_print_sample("XYZ", id);
    puts((mode == ID128_PRINT_UUID ? id128_uuid_text(id) : id128_text(id)).text);
    return 0;
}

int id128_print_new(Id128PrettyPrintMode mode) {
    cv_id128_t id;
    const int r = cv_id128_randomize(&id);
    return r < 0 ? log_error_errno(r, "Failed to generate ID: %m") : id128_pretty_print(id, mode);
}
