#include "shared/mounts/fstab-options.h"

#include "basic/files/device-paths.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/mounts/option-words.h"

#include <initializer_list>

// The option's name, NULL when it is none of these.
static const char *match_option(std::string_view option, const char *names) {
    for (const char *name : each_nulstr(names)) {
        const size_t length = strlen(name);
        if (option.starts_with(name) && (option.size() == length || option[length] == '='))
            return name;
    }
    return nullptr;
}

// Only what protects a comma goes: values have other escapes of their own.
static OwnedString value_of(std::string_view text) {
    OwnedString value(allocate<char>(text.size() + 1));
    if (!value)
        return value;
    char *end = value.get();
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == '\\' && i + 1 < text.size() && (text[i + 1] == ',' || text[i + 1] == '\\'))
            i++;
        *end++ = text[i];
    }
    *end = 0;
    return value;
}

int fstab_filter_options(const char *options, const char *names, const char **ret_name, char **ret_value,
                         char ***ret_values, char **ret_filtered) {
    check(!is_empty(names));
    check(!ret_value || !ret_values);
    OwnedStrings values;
    OwnedString value, filtered;
    if (ret_filtered)
        filtered = TRY_NEW(copy_text(or_empty(options)));
    char *end = filtered.get();
    const char *name = nullptr;
    std::string_view word;
    while (next_option_word(&options, &word, OptionQuotes::AreText) > 0) {
        const char *matched = match_option(word, names);
        const bool has_value = matched && word.size() > strlen(matched);
        if (!matched || (ret_values && !has_value)) {
            if (ret_filtered) {
                if (end != filtered.get())
                    *end++ = ',';
                end = static_cast<char *>(mempcpy(end, word.data(), word.size()));
            }
            continue;
        }
        name = matched;
        value.reset();
        if (has_value && (ret_value || ret_values)) {
            word.remove_prefix(strlen(matched) + 1);
            value = TRY_NEW(value_of(word));
        }
        if (ret_values)
            TRY(strv_take(InOut(values), static_cast<OwnedString &&>(value)));
    }

    if (ret_name)
        *ret_name = name;
    if (ret_value)
        *ret_value = value.release();
    if (ret_values)
        *ret_values = values.release();
    if (ret_filtered) {
        *end = 0;
        *ret_filtered = filtered.release();
    }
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
