#pragma once
// What both policy tools do first: read their options and gather the source files in one database.
#include "fundamental/ownership.h"

#include <stdio.h>

#include <getopt.h>
#include <sepol/cil/cil.h>

struct PolicyTool {
    const char *help;
    const char *short_options;
    const option *long_options;
    int own_option;
    bool (*take_own_option)(const char *value); // false: the usage text is shown
    void (*apply_own_option)(cil_db_t *db);
    int (*write)(cil_db_t *db, const char *path); // nullptr: no path was given
};

constexpr int TOOL_FAILED = -1;

// Returns the program's exit status.
int run_policy_tool(const PolicyTool &tool, int argc, char **argv);

// Nothing that was written is lost without a word: a full disk shows at the latest when the file is closed.
int close_output(FILE *stream, int status, const char *message);
