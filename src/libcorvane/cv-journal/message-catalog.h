#pragma once
// Explanations of log messages, by the message's id and the reader's language. Source files are compiled into
// one database.
#include "basic/collections/hash-containers.h"
#include "basic/identifier-type.h"
#include "fundamental/api.h"

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>

constexpr size_t CATALOG_LANGUAGE_MAX = 32; // with the NUL

// An entry's key, also as the database holds it.
struct CatalogItem {
    cv_id128_t id;
    char language[CATALOG_LANGUAGE_MAX]; // "" for the entry that serves all others
    uint64_t offset;                     // of the text, little-endian
};
static_assert(sizeof(CatalogItem) == 56);

// The start of a database. Newer ones may have larger headers and items.
struct CatalogHeader {
    char signature[8];
    uint32_t compatible_flags;
    uint32_t incompatible_flags;
    uint64_t header_size;
    uint64_t n_items;
    uint64_t catalog_item_size;
};
static_assert(sizeof(CatalogHeader) == 40);
constexpr char CATALOG_SIGNATURE[] = "RHHHKSLP";

CV_API_BEGIN
extern const char *const catalog_file_dirs[]; // ended by NULL
extern const hash_ops catalog_hash_ops;       // for CatalogItem as keys

// 1 with the language in "name.de.catalog", 0 when there is none.
int catalog_file_lang(const char *filename, char **ret);
// Adds the entries of one source file; keys and texts belong to the map's owner.
int catalog_import_file(OrderedHashmap *items, const char *path);
// Without any entry the database stays as it is.
int catalog_update(const char *database, const char *root, const char *const *directories);

// The text in the language of the locale, or the one for all; -ENOENT without either.
int catalog_get(const char *database, cv_id128_t id, char **ret);
int catalog_list(FILE *f, const char *database, bool oneline);
int catalog_list_items(FILE *f, const char *database, bool oneline, char **ids);
CV_API_END

// The order of the database: by id, then by language.
int catalog_compare_func(const CatalogItem *a, const CatalogItem *b);
