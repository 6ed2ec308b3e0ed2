// Object paths that stand for things with any name.
#include "basic/text/label-text.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-builder.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/cv-bus.h"

int cv_bus_path_encode(const char *prefix, const char *external_id, char **ret_path) {
    check_return(object_path_is_valid(prefix), -EINVAL);
    check_return(external_id, -EINVAL);
    check_return(ret_path, -EINVAL);
    OwnedString label(bus_label_escape(external_id));
    if (!label)
        return -ENOMEM;
    *ret_path = TRY_NEW(path_join(prefix, label.get())).release();
    return 0;
}

// Undoes cv_bus_path_encode. It returns 1 with a name the caller has to free, or 0 with a null
// name when the path does not lie below prefix, so a foreign path is no error.
int cv_bus_path_decode(const char *path, const char *prefix, char **ret_external_id) {
    check_return(object_path_is_valid(path), -EINVAL);
    check_return(object_path_is_valid(prefix), -EINVAL);
    check_return(ret_external_id, -EINVAL);
    const char *label = object_path_startswith(path, prefix);
    if (!label) {
        *ret_external_id = nullptr;
        return 0;
    }
    char *name = bus_label_unescape_n(label, strlen(label));
    if (!name)
        return -ENOMEM;
    *ret_external_id = name;
    return 1;
}

// Each '%' takes the next argument in its escaped form, and the text between is copied as it
// stands: "/a/%/b" with "x" gives "/a/x/b". The caller must pass a string for each '%'; a null one
// ends the work with -EINVAL.
int cv_bus_path_encode_many(char **ret, const char *path_template, ...) {
    check_return(ret, -EINVAL);
    check_return(path_template, -EINVAL);
    TextBuilder path;
    va_list names;
    va_start(names, path_template);
    const OnExit end([&] { va_end(names); });
    for (const char *at = path_template;; ++at) {
        const size_t length = strcspn(at, "%");
        TRY(path.add(at, length));
        at += length;
        if (!*at)
            break;
        const char *name = va_arg(names, const char *);
        if (!name)
            return -EINVAL;
        OwnedString label(bus_label_escape(name));
        TRY(label ? path.add(label.get()) : -ENOMEM);
    }
    *ret = path.release();
    return *ret ? 0 : -ENOMEM;
}

// The names are collected first and handed out only once the whole path has matched, so a result
// of 0 or an error leaves the caller's pointers as they were.
int cv_bus_path_decode_many(const char *path, const char *path_template, ...) {
    check_return(path, -EINVAL);
    check_return(path_template, -EINVAL);
    OwnedStrings names;
    for (const char *at = path_template;;) {
        const size_t length = strcspn(at, "%");
        if (strncmp(path, at, length) != 0)
            return 0;
        path += length;
        at += length;
        if (!*at)
            break;
        // The label and what the template says behind it fill one segment.
        const char *suffix = ++at;
        // With the template "/u/%_x/p" and the path "/u/ab_x/p", the segment has 4 characters and
        // the suffix 2, which leaves "ab" as the label. A segment shorter than the suffix cannot
        // match.
        const size_t suffix_length = strcspn(suffix, "/"), segment = strcspn(path, "/");
        if (segment < suffix_length || memcmp(path + segment - suffix_length, suffix, suffix_length) != 0)
            return 0;
        TRY(strv_take(InOut(names), OwnedString(bus_label_unescape_n(path, segment - suffix_length))));
        path += segment;
        at += suffix_length;
    }
    if (*path)
        return 0;

    va_list results;
    va_start(results, path_template);
    // The results follow the order of the '%' in the template. A null pointer among them means
    // that the caller doesn't want that name, which is then freed here.
    for (char *name : each_string(names))
        if (char **ret = va_arg(results, char **))
            *ret = name;
        else
            free(name);
    va_end(results);
    free(names.release()); // its texts are the caller's now
    return 1;
}
