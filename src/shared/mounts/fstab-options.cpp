#include "shared/mounts/fstab-options.h"

#include "basic/files/device-paths.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/check.h"
#include "fundamental/result.h"

#include <initializer_list>

// What follows the name: "=" and a value, or nothing. NULL when the option has another name.
static const char *match_option(const char *option, const char *names, const char **ret_name) {
    for (const char *name : each_nulstr(names)) {
        const char *rest = startswith(option, name);
        if (rest && (*rest == '=' || !*rest)) {
            *ret_name = name;
            return rest;
        }
    }
    return nullptr;
}

int fstab_filter_options(const char *options, const char *names, const char **ret_name, char **ret_value,
                         char ***ret_values, char **ret_filtered) {
    check(!is_empty(names));
    check(!ret_value || !ret_values);
    OwnedStrings words, values, others;
    OwnedString value, filtered;
    const char *name = nullptr;
    TRY(strv_split(Out(words), or_empty(options), ",",
                   EXTRACT_DONT_COALESCE_SEPARATORS | EXTRACT_UNESCAPE_SEPARATORS));
    for (const char *word : each_string(words)) {
        const char *matched_name, *rest = match_option(word, names, &matched_name);
        if (!rest || (ret_values && !*rest)) {
            TRY(strv_extend(InOut(others), word));
            continue;
        }
        name = matched_name;
        value.reset();
        if (*rest)
            value = TRY_NEW(copy_text(rest + 1));
        if (ret_values)
            TRY(strv_take(InOut(values), static_cast<OwnedString &&>(value)));
    }
    if (ret_filtered)
        filtered = TRY_NEW(OwnedString(strv_join_full(others.get(), ",", nullptr, true)));

    if (ret_name)
        *ret_name = name;
    if (ret_value)
        *ret_value = value.release();
    if (ret_values)
        *ret_values = values.release();
    if (ret_filtered)
        *ret_filtered = filtered.release();
    return name != nullptr;
}

int fstab_find_pri(const char *options, int *ret) {
    check(ret);
    OwnedString priority;
    if (TRY(fstab_filter_options(options, "pri\0", nullptr, Out(priority), nullptr, nullptr)) == 0 ||
        !priority)
        return 0;
    TRY(safe_atoi(priority.get(), ret));
    return 1;
}

bool fstab_is_bind(const char *options, const char *fstype) {
    return fstab_test_option(options, "bind\0") || streq_any(fstype, "bind", "rbind");
}

bool fstab_is_extrinsic(const char *mount_point, const char *options) {
    static constexpr const char *whole_trees[] = {"/run/initramfs", "/run/nextroot", "/proc",
                                                  "/sys",           "/dev",          nullptr};
    for (const char *own : {"/", "/usr", "/etc"})
        if (path_equal(mount_point, own))
            return true;
    return path_startswith_strv(mount_point, whole_trees) ||
           (!in_initrd() && fstab_test_option(options, "x-initrd.mount\0"));
}

char *tag_to_vorn_node(const char *value, const char *by) {
    check(value && by);
    size_t length = strlen(value);
    if (length > 1 && strchr("\"'", *value) && value[length - 1] == *value) {
        value++;
        length -= 2;
    }
    const OwnedString unquoted(strndup(value, length));
    const size_t size = length * 4 + 1;
    const OwnedString encoded(allocate<char>(size));
    if (!unquoted || !encoded || encode_devnode_name(unquoted.get(), encoded.get(), size) < 0)
        return nullptr;
    return strjoin("/dev/disk/by-", by, "/", encoded.get()).release();
}

char *fstab_node_to_vorn_node(const char *device) {
    check(device);
    static constexpr struct {
        const char *prefix, *by;
    } tags[] = {
        {"LABEL=", "label"}, {"UUID=", "uuid"}, {"PARTUUID=", "partuuid"}, {"PARTLABEL=", "partlabel"}};
    for (const auto &tag : tags)
        if (const char *value = startswith(device, tag.prefix))
            return tag_to_vorn_node(value, tag.by);
    return strdup(device);
}
