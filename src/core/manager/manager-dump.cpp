/*
 * Writes the state of units and jobs as text, to a stream or into a string. A full dump is a
 * header, then the units, then the jobs; the string variants run the same writers on a stream in
 * memory. Patterns are matched against unit names, for jobs too.
 */
#include "core/manager/manager-dump.h"

#include "basic/system/build-identity.h"
#include "basic/text/text-stream.h"
#include "core/jobs/job-life.h"
#include "core/manager/all-units.h"
#include "core/units/unit-dump.h"
#include "fundamental/text-basics.h"

#include <fnmatch.h>

static bool is_wanted(const Unit *u, strv_view patterns) {
    // Without patterns everything is wanted. FNM_NOESCAPE takes a backslash literally, as escaped
    // unit names such as "a\x2db.service" contain one.
    return strv_is_empty(patterns) || strv_fnmatch_full(patterns, u->id, FNM_NOESCAPE, nullptr);
}

void manager_dump_units(Manager *m, FILE *f, char **patterns, const char *prefix) {
    for (Unit *u : all_units(m))
        if (is_wanted(u, patterns))
            unit_dump(u, f, prefix);
}

void manager_dump_jobs(Manager *m, FILE *f, char **patterns, const char *prefix) {
    for (Job *j : values<Job>(m->jobs))
        if (is_wanted(j->unit, patterns))
            job_dump(j, f, prefix);
}

static void dump_header(const Manager *m, FILE *f, const char *prefix) {
    fprintf(f, "%sManager: corvane 255 (" BUILD_VERSION ")\n", prefix);
    fprintf(f, "%sFeatures: %s\n", prefix, corvane_features);
    for (int i = 0; i < _MANAGER_TIMESTAMP_MAX; i++) {
        const dual_timestamp &time = m->timestamps[i];
        const char *name = manager_timestamp_to_string(static_cast<ManagerTimestamp>(i));
        // Wall clock time is preferred. If only the monotonic one is set, it is shown as a span,
        // and with neither there is no line.
        if (timestamp_is_set(time.realtime))
            fprintf(f, "%sTimestamp %s: %s\n", prefix, name, timestamp_text(time.realtime).text);
        else if (timestamp_is_set(time.monotonic))
            fprintf(f, "%sTimestamp %s: %s\n", prefix, name, timespan_text(time.monotonic, 1).text);
    }
}

void manager_dump(Manager *m, FILE *f, char **patterns, const char *prefix) {
    check(m);
    check(f);
    prefix = or_empty(prefix);
    // Only a null list brings the header. An empty one still selects all units and jobs, but
    // without it.
    if (!patterns)
        dump_header(m, f, prefix);
    manager_dump_units(m, f, patterns, prefix);
    manager_dump_jobs(m, f, patterns, prefix);
}

// The text is handed over by memstream_finalize, so nothing may be read from ret before that has
// succeeded.
static int text_of(char **ret, auto write) {
    MemStream stream;
    FILE *f = memstream_init(&stream);
    if (!f)
        return -errno;
    write(f);
    return memstream_finalize(&stream, ret, nullptr);
}

int manager_get_dump_string(Manager *m, char **patterns, char **ret) {
    return text_of(ret, [&](FILE *f) { manager_dump(m, f, patterns, nullptr); });
}
int manager_get_dump_jobs_string(Manager *m, char **patterns, const char *prefix, char **ret) {
    return text_of(ret, [&](FILE *f) { manager_dump_jobs(m, f, patterns, prefix); });
}

void manager_test_summary(Manager *m) {
    printf("-> By units:\n");
    manager_dump_units(m, stdout, nullptr, "\t");
    printf("-> By jobs:\n");
    manager_dump_jobs(m, stdout, nullptr, "\t");
}
