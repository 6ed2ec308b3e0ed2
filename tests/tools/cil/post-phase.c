/*
 * Prints one line in place of a tree, telling whether a database arrived.
 */
#include <stdio.h>

int cil_write_post_ast(FILE *out, void *db);

int cil_write_post_ast(FILE *out, void *db) {
    fprintf(out, "tree after post-processing of %s\n", db ? "a policy" : "nothing");
    return 0;
}
