/*
 * Answers the options that bus services have in common and tells the caller whether to go on. One
 * call of getopt_long() decides: help, version and introspection data are written at once and
 * their result is returned, and a command line without options or arguments lets the service
 * start. The bus objects are needed for the introspection data alone.
 */
#include "shared/bus/service-options.h"

#include "basic/log/log.h"
#include "basic/system/build-identity.h"
#include "basic/terminal/terminal-output.h"
#include "fundamental/memory-blocks.h"
#include "shared/bus/object-trees.h"
#include "shared/tools/hyperlinks.h"

#include <getopt.h>
#include <stdio.h>

static int print_help(const char *program, const char *man_page, const char *summary) {
    OwnedString link;
    if (terminal_urlify_man(man_page, "8", Out(link)) < 0)
        return log_oom();
    // Without colours this is empty, so it also serves as the "no underline" text below.
    const char *normal = colors_enabled() ? ANSI_NORMAL : "";
    printf("%s [OPTIONS...]\n\n%s%s%s\n\n"
           "This program takes no positional arguments.\n\n"
           "%sOptions%s:\n"
           "  -h --help                 Show this help\n"
           "     --version              Show package version\n"
           "     --bus-introspect=PATH  Write D-Bus XML introspection data\n\n"
           "See the %s for details.\n",
           program, colors_enabled() ? ANSI_HIGHLIGHT : "", summary, normal,
           underline_enabled() ? ANSI_UNDERLINE : normal, normal, link.get());
    return 0;
}

int service_parse_argv(const char *man_page, const char *summary,
                       const BusObjectImplementation *const *bus_objects, int argc, char *argv[]) {
    check(man_page);
    check(summary);
    check(argc >= 0);
    check(argv);
    // Numbers from 0x100 up can't clash with the character codes that short options return.
    enum { OPTION_VERSION = 0x100, OPTION_BUS_INTROSPECT };
    static constexpr struct option options[] = {
        {"help", no_argument, nullptr, 'h'},
        {"version", no_argument, nullptr, OPTION_VERSION},
        {"bus-introspect", required_argument, nullptr, OPTION_BUS_INTROSPECT},
        {},
    };
    // Every option is also an answer: there is never a second one to look at.
    switch (getopt_long(argc, argv, "h", options, nullptr)) {
    case 'h':
        return print_help(argv[0], man_page, summary);
    case OPTION_VERSION:
        return version();
    case OPTION_BUS_INTROSPECT:
        // The option is declared with required_argument, so optarg is set here.
        return bus_introspect_implementations(stdout, optarg, bus_objects);
    // getopt_long() has already printed what is wrong, so nothing is logged.
    case '?':
        return -EINVAL;
    }
    // Reached when there was no option. optind is then the first positional argument: for "program
    // x" it is 1 and argc is 2, which is refused.
    if (optind < argc)
        return log_error_errno(synthetic_errno(EINVAL), "This program takes no arguments.");
    return 1;
}
