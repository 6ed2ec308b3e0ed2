// Writes the tree of a policy as it stands after a chosen phase of the compiler.
#include "tools/cil/policy-sources.h"

#include <dlfcn.h>
#include <strings.h>

namespace {

constexpr char HELP[] = "  -o, --output=<file>      write AST to <file>. (default: stdout)\n"
                        "  -P, --preserve-tunables  treat tunables as booleans\n"
                        "  -Q, --qualified-names    Allow names containing dots (qualified names).\n"
                        "                           Blocks, blockinherits, blockabstracts, and\n"
                        "                           in-statements will not be allowed.\n"
                        "  -A, --ast-phase=<phase>  write AST of phase <phase>. Phase must be parse, \n"
                        "                           build, resolve, or post. (default: resolve)\n"
                        "  -v, --verbose            increment verbosity level\n"
                        "  -h, --help               display usage information\n";

// The value 'A' isn't known to read_options itself; it is passed to choose_phase as this tool's
// own option.
constexpr option LONG_OPTIONS[]{{"help", no_argument, nullptr, 'h'},
                                {"verbose", no_argument, nullptr, 'v'},
                                {"preserve-tunables", no_argument, nullptr, 'P'},
                                {"qualified-names", no_argument, nullptr, 'Q'},
                                {"output", required_argument, nullptr, 'o'},
                                {"ast-phase", required_argument, nullptr, 'A'},
                                {}};

using WriteTree = int(FILE *out, cil_db_t *db);

// Older versions of the library don't have this function.
int write_post_ast(FILE *out, cil_db_t *db) {
    // Looked up at run time, so the program starts even where the symbol is absent. The search
    // follows the loading order, and a preloaded library that defines the name is found first.
    const auto write = reinterpret_cast<WriteTree *>(dlsym(RTLD_DEFAULT, "cil_write_post_ast"));
    if (write)
        return write(out, db);
    fprintf(stderr, "The installed libsepol can't write the tree of phase post\n");
    return TOOL_FAILED;
}

// Ties the name accepted by --ast-phase to the function that writes the tree of that phase.
struct Phase {
    const char *name;
    WriteTree *write;
};

// The default below is taken by position, so an entry put before "resolve" would change it without
// a word.
constexpr Phase phases[]{{"parse", cil_write_parse_ast},
                         {"build", cil_write_build_ast},
                         {"resolve", cil_write_resolve_ast},
                         {"post", write_post_ast}};

// Stays at "resolve" unless choose_phase moves it; write_tree reads it once all the files have
// been added.
const Phase *phase = &phases[2];

// Ignores case, so "PARSE" picks the first entry. An unknown name such as "late" leaves the choice
// alone, prints its message and returns false, after which the usage text follows and the exit
// status is 1.
bool choose_phase(const char *name) {
    for (const Phase &candidate : phases)
        if (strcasecmp(name, candidate.name) == 0) {
            phase = &candidate;
            return true;
        }
    fprintf(stderr, "Invalid AST phase: %s\n", name);
    return false;
}

int write_tree(cil_db_t *db, const char *path) {
    // Without a path the tree goes to standard output, which close_output then closes as well.
    // That is how a full device behind a redirection shows, as the text may sit in the buffer
    // until then. Nothing may be printed there afterwards.
    FILE *stream = path ? fopen(path, "we") : stdout;
    if (!stream) {
        fprintf(stderr, "Failure opening file %s for writing\n", path);
        return TOOL_FAILED;
    }
    // The database holds only the added files here; unlike in cilexport, nothing has called
    // cil_compile.
    const int r = phase->write(stream, db);
    // The message appears once: here when the writer failed, or from close_output, which stays
    // silent if it is given a status other than 0.
    if (r != 0)
        fprintf(stderr, "Failed to write AST\n");
    return close_output(stream, r, "Failed to write AST\n");
}

} // namespace

int main(int argc, char **argv) {
    // No hook for the database is needed, since the chosen phase matters only to write_tree.
    return run_policy_tool({.help = HELP,
                            .short_options = "o:hvPQA:",
                            .long_options = LONG_OPTIONS,
                            .own_option = 'A',
                            .take_own_option = choose_phase,
                            .apply_own_option = nullptr,
                            .write = write_tree},
                           argc, argv);
}
