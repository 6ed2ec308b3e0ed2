// Compiles a policy and writes it in the kernel policy language.
#include "tools/cil/policy-sources.h"

#include <strings.h>

namespace {

constexpr char HELP[] = "  -o, --output=<file>            write policy.conf to <file>\n"
                        "                                 (default: policy.conf)\n"
                        "  -M, --mls true|false           write an mls policy. Must be true or false.\n"
                        "                                 This will override the (mls boolean) statement\n"
                        "                                 if present in the policy\n"
                        "  -P, --preserve-tunables        treat tunables as booleans\n"
                        "  -Q, --qualified-names          Allow names containing dots (qualified names).\n"
                        "                                 Blocks, blockinherits, blockabstracts, and\n"
                        "                                 in-statements will not be allowed.\n"
                        "  -v, --verbose                  increment verbosity level\n"
                        "  -h, --help                     display usage information\n";

// The last field is the short letter, so both spellings of an option reach the same case in
// read_options. The empty entry at the end is where getopt_long stops.
constexpr option LONG_OPTIONS[]{{"help", no_argument, nullptr, 'h'},
                                {"verbose", no_argument, nullptr, 'v'},
                                {"mls", required_argument, nullptr, 'M'},
                                {"preserve-tunables", no_argument, nullptr, 'P'},
                                {"qualified-names", no_argument, nullptr, 'Q'},
                                {"output", required_argument, nullptr, 'o'},
                                {}};

// Kept outside the functions because the options are read before a database exists, and the plain
// function pointers in PolicyTool can't carry a captured value.
int mls = -1; // the policy's own statement decides

// Ignores case: "TRUE" and "1" store 1, "False" and "0" store 0. "yes" matches none of them,
// leaves mls as it was and returns false, which makes the caller show the usage text.
bool choose_mls(const char *value) {
    const bool on = strcasecmp(value, "true") == 0 || strcasecmp(value, "1") == 0;
    if (!on && strcasecmp(value, "false") != 0 && strcasecmp(value, "0") != 0)
        return false;
    mls = on;
    return true;
}

int write_policy(cil_db_t *db, const char *path) {
    // Compiling comes before opening, because opening with "w" empties the file: a policy that
    // doesn't compile leaves an earlier output untouched. The library's code becomes the exit
    // status, so -2 is seen as 254 by the shell.
    if (const int r = cil_compile(db); r != 0) {
        fprintf(stderr, "Failed to compile cildb: %d\n", r);
        return r;
    }
    FILE *stream = fopen(path ? path : "policy.conf", "we");
    if (!stream) {
        fprintf(stderr, "Failure opening policy.conf file for writing\n");
        return TOOL_FAILED;
    }
    // No status comes back from this call, so 0 is passed on below and a failed write is noticed
    // only through the stream's error flag or its closing.
    cil_write_policy_conf(stream, db);
    return close_output(stream, 0, "Failure writing policy.conf file\n");
}

} // namespace

int main(int argc, char **argv) {
    // The own option needs its letter in three places: in the short options with a colon for its
    // value, in LONG_OPTIONS and in own_option. The hook runs without -M too and then hands over
    // -1.
    return run_policy_tool({.help = HELP,
                            .short_options = "o:hvM:PQ",
                            .long_options = LONG_OPTIONS,
                            .own_option = 'M',
                            .take_own_option = choose_mls,
                            .apply_own_option = [](cil_db_t *db) { cil_set_mls(db, mls); },
                            .write = write_policy},
                           argc, argv);
}
