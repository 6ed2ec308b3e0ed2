/*
 * Carries out the steps that the policy tools share, with a PolicyTool supplying what differs
 * between them. Options are read into Settings first, and a database is created only if at least
 * one file was named. The settings and the tool's own hook are applied before the files are added
 * in the order of the command line, and the tool's write function has the last word on the exit
 * status. That function ends through close_output, which turns a lost write into a failure.
 */
#include "tools/cil/policy-sources.h"

#include <stdlib.h>

#include <sys/stat.h>

namespace {

// Also the status after -h; it differs from TOOL_FAILED, which the shell sees as 255.
constexpr int USAGE_SHOWN = 1;

using OwnedFile = Owned<FILE, fclose>;
using OwnedBytes = Owned<char, free>;

struct Settings {
    // Points into argv, so nothing has to be freed; nullptr leaves the choice of a default to the
    // tool.
    const char *output = nullptr;
    int verbosity = 1;
    bool preserve_tunables = false;
    bool qualified_names = false;
};

int show_usage(const PolicyTool &tool, const char *program) {
    printf("Usage: %s [OPTION]... FILE...\n\nOptions:\n%s", program, tool.help);
    return USAGE_SHOWN;
}

// 0, or the exit status when the usage text was shown.
int read_options(const PolicyTool &tool, int argc, char **argv, Settings *ret) {
    // getopt_long moves the file names behind the options, so that from optind on only files are
    // left, even if options were given after them.
    for (int c; (c = getopt_long(argc, argv, tool.short_options, tool.long_options, nullptr)) != -1;)
        switch (c) {
        case 'o':
            ret->output = optarg;
            break;
        case 'v':
            ret->verbosity++;
            break;
        case 'P':
            ret->preserve_tunables = true;
            break;
        case 'Q':
            ret->qualified_names = true;
            break;
        case 'h':
            return show_usage(tool, argv[0]);
        // The loop goes on, so an unknown option costs a message but doesn't stop the tool.
        case '?': // getopt_long has said what is wrong
            break;
        default:
            if (c != tool.own_option) {
                fprintf(stderr, "Unsupported option: %s\n", optarg ? optarg : "");
                return show_usage(tool, argv[0]);
            }
            if (!tool.take_own_option(optarg))
                return show_usage(tool, argv[0]);
        }
    if (optind < argc)
        return 0;
    fprintf(stderr, "No cil files specified\n");
    return show_usage(tool, argv[0]);
}

// The format may leave the path out, as "Out of memory" does; a surplus argument is ignored.
int fail(const char *format, const char *path) {
    fprintf(stderr, format, path);
    return TOOL_FAILED;
}

int add_file(cil_db_t *db, const char *path) {
    OwnedFile file(fopen(path, "re"));
    if (!file)
        return fail("Could not open file: %s\n", path);
    struct stat status;
    if (fstat(fileno(file.get()), &status) < 0)
        return fail("Could not stat file: %s\n", path);
    const auto size = static_cast<size_t>(status.st_size);
    // The largest size accepted is 4294967295 - 2 = 4294967293 bytes.
    if (size > UINT32_MAX - 2) // the library counts in 32 bits, with two bytes of its own
        return fail("File is too large: %s\n", path);
    OwnedBytes text(static_cast<char *>(malloc(size)));
    // malloc may return null for a size of 0, which isn't a lack of memory.
    if (!text && size > 0)
        return fail("Out of memory\n", path);
    // Reads the file as a single item, so a short read counts as a failure. An empty file gives 0
    // items and ends here too, as does a folder, which fopen opens for reading but fread can't
    // read.
    if (fread(text.get(), size, 1, file.get()) != 1)
        return fail("Failure reading file: %s\n", path);
    const int r = cil_add_file(db, path, text.get(), size);
    if (r != 0)
        fail("Failure adding %s\n", path);
    return r;
}

} // namespace

int run_policy_tool(const PolicyTool &tool, int argc, char **argv) {
    Settings settings;
    if (const int status = read_options(tool, argc, argv, &settings); status != 0)
        return status;

    cil_set_log_level(static_cast<cil_log_level>(settings.verbosity));
    cil_db_t *db;
    cil_db_init(&db);
    // Set up right after the database, so each return below destroys it.
    OnExit destroy([&] { cil_db_destroy(&db); });
    cil_set_preserve_tunables(db, settings.preserve_tunables);
    cil_set_qualified_names(db, settings.qualified_names);
    if (tool.apply_own_option)
        tool.apply_own_option(db);
    cil_set_attrs_expand_generated(db, 0);
    cil_set_attrs_expand_size(db, 0);

    // The first file that fails ends the run before write is called, so no output file is created
    // or emptied.
    for (int i = optind; i < argc; i++)
        if (const int r = add_file(db, argv[i]); r != 0)
            return r;
    return tool.write(db, settings.output);
}

int close_output(FILE *stream, int status, const char *message) {
    // Must be asked before fclose, after which the stream may not be touched.
    const bool incomplete = ferror(stream);
    // fclose stands first so that it runs whatever the status is. A status of -2 is returned as it
    // is, without the message; a status of 0 with a full disk prints the message and becomes -1.
    if ((fclose(stream) == 0 && !incomplete) || status != 0)
        return status;
    fprintf(stderr, "%s", message);
    return TOOL_FAILED;
}
