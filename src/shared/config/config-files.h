#pragma once
// Reads configuration files: sections in brackets and assignments, which a table or a lookup function leads
// to their parsers. A file's drop-ins are read after it, so that later assignments win.
#include "basic/collections/key-hashing.h"
#include "basic/files/config-lists.h"
#include "basic/files/safe-lookup.h"
#include "basic/log/log-records.h"
#include "basic/text/string-vector.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"

#include <stddef.h>
#include <stdio.h>
#include <sys/stat.h>

struct Hashmap;
struct HashmapHead;

// Declares or defines the parser of a setting, with the arguments unit, filename, line, section,
// section_line, lvalue, ltype, rvalue, data and userdata:
//     CONFIG_PARSER(config_parse_nice) { … }
// It stores the value in *data. One that it refuses is warned about and leaves the result 0; a negative
// result ends the reading of the file. The meaning of ltype is the parser's own.
#define CONFIG_PARSER(function)                                                                              \
    int function([[maybe_unused]] const char *unit, [[maybe_unused]] const char *filename,                   \
                 [[maybe_unused]] unsigned line, [[maybe_unused]] const char *section,                       \
                 [[maybe_unused]] unsigned section_line, [[maybe_unused]] const char *lvalue,                \
                 [[maybe_unused]] int ltype, [[maybe_unused]] const char *rvalue,                            \
                 [[maybe_unused]] void *data, [[maybe_unused]] void *userdata)

// In a parser: return ignore_setting(r, "Failed to parse nice level, ignoring: %s", rvalue);
#define ignore_setting(error, ...)                                                                           \
    setting_is_ignored(log_syntax(unit, LOG_WARNING, filename, line, error, __VA_ARGS__))
constexpr int setting_is_ignored(int) { return 0; }

typedef int (*ConfigParserCallback)(const char *unit, const char *filename, unsigned line,
                                    const char *section, unsigned section_line, const char *lvalue, int ltype,
                                    const char *rvalue, void *data, void *userdata);

// Finds the parser of a setting. 1: found (without a parser: accepted in silence), 0: unknown, negative: give
// up.
typedef int (*ConfigItemLookup)(const void *table, const char *section, const char *lvalue,
                                ConfigParserCallback *ret_parse, int *ret_ltype, void **ret_data,
                                void *userdata);

// For config_item_table_lookup(): {{"Login", "IdleAction", config_parse_idle_action, 0, &action}, …, {}}
struct ConfigTableItem {
    const char *section; // NULL: outside of sections
    const char *lvalue;
    ConfigParserCallback parse;
    int ltype;
    void *data;
};

// For config_item_perf_lookup(), which finds a setting by one call and stores it in the object that userdata
// points to.
struct ConfigPerfItem {
    const char *key; // "Service.Restart"
    ConfigParserCallback parse;
    int ltype;
    size_t offset;
};
typedef const ConfigPerfItem *(*ConfigPerfItemLookup)(const char *key, size_t length);

enum ConfigParseFlags : unsigned {
    CONFIG_PARSE_RELAXED = 1u << 0, // unknown sections and settings pass in silence
    CONFIG_PARSE_WARN = 1u << 1,    // say why a file can't be read
};
CV_FLAGS(ConfigParseFlags);

// One instance of a section that a file may repeat: the key for maps from sections to what they describe.
struct ConfigSection {
    unsigned line;
    bool invalid;
    char filename[];
};
using OwnedConfigSection = OwnedBlock<ConfigSection>;

CV_API_BEGIN
// A regular file or the device that stands for an empty one: nothing else is waited for.
int open_config_file(const char *path, const char *root, ChaseFlags flags, FILE **ret_file,
                     struct stat *ret_status);
// 1, or 0 when there is nothing to read: the file is missing, or it is of another kind, which is warned
// about.
int open_config_file_if_any(const char *path, const char *root, FILE **ret_file);

int config_item_table_lookup(const void *table, const char *section, const char *lvalue,
                             ConfigParserCallback *ret_parse, int *ret_ltype, void **ret_data,
                             void *userdata);
int config_item_perf_lookup(const void *table, const char *section, const char *lvalue,
                            ConfigParserCallback *ret_parse, int *ret_ltype, void **ret_data, void *userdata);

// Reads one file, from the given stream if there is one. 1: read, 0: there is no such file. The sections are
// a list packed with NUL, in which "-Name" stands for one that is skipped in silence; NULL accepts all.
int config_parse(const char *unit, const char *filename, FILE *f, const char *sections,
                 ConfigItemLookup lookup, const void *table, ConfigParseFlags flags, void *userdata,
                 struct stat *ret_stat);
// Reads the first main file that exists and the drop-ins of all directories. The outputs are optional.
int config_parse_many(strv_view conf_files, strv_view conf_file_dirs, const char *dropin_dirname,
                      const char *root, const char *sections, ConfigItemLookup lookup, const void *table,
                      ConfigParseFlags flags, void *userdata, Hashmap **ret_stats_by_path,
                      strv *ret_dropin_files);
// A daemon's own file and its drop-ins: config_parse_config_file("sleep.conf", "Sleep\0", …)
int config_parse_config_file(const char *conf_file, const char *sections, ConfigItemLookup lookup,
                             const void *table, ConfigParseFlags flags, void *userdata);

// Maps from paths to the state that their files had, which show later whether anything has changed. Without
// files the map is NULL.
int config_get_stats_by_path(const char *suffix, const char *root, ConfFilesFlags flags, strv_view dirs,
                             bool check_dropins, Hashmap **ret);
int hashmap_put_stats_by_path(Hashmap **stats_by_path, const char *path, const struct stat *st);
bool stats_by_path_equal(Hashmap *a, Hashmap *b);

int config_section_new(const char *filename, unsigned line, ConfigSection **ret);
void config_section_hash_func(const ConfigSection *section, SiphashState *state);
int config_section_compare_func(const ConfigSection *a, const ConfigSection *b);
extern const hash_ops config_section_hash_ops;
// A line behind all sections of the file, or of all files, for a section that no file holds.
int _hashmap_by_section_find_unused_line(HashmapHead *entries_by_section, const char *filename,
                                         unsigned *ret);
CV_API_END

// The table argument that goes with config_item_perf_lookup().
inline const void *perf_table(ConfigPerfItemLookup lookup) { return reinterpret_cast<const void *>(lookup); }
