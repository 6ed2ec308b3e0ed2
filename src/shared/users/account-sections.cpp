#include "shared/users/account-sections.h"

#include "basic/system/host-names.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/json/json-edit.h"

namespace {

struct Section {
    const char *name;
    UserRecordMask bit;
};

constexpr Section sections[] = {
    {"privileged", USER_RECORD_PRIVILEGED}, {"secret", USER_RECORD_SECRET},
    {"binding", USER_RECORD_BINDING},       {"perMachine", USER_RECORD_PER_MACHINE},
    {"status", USER_RECORD_STATUS},         {"signature", USER_RECORD_SIGNATURE},
};

// Tells whether one text means this machine.
using MachineTest = int (*)(JsonVariant *text, JsonDispatchFlags flags, const void *machine);

} // namespace

static bool is_section(const char *key) {
    for (const Section &section : sections)
        if (strcmp(key, section.name) == 0)
            return true;
    return false;
}

// The name of the first field that belongs to no section, or NULL.
static const char *regular_field(JsonVariant *v) {
    for (auto [name, value] : json_members(v))
        if (!is_section(name))
            return name;
    return nullptr;
}

int user_group_record_mangle(JsonVariant *v, UserRecordLoadFlags load_flags, JsonVariant **ret_variant,
                             UserRecordMask *ret_mask) {
    check((+load_flags & _USER_RECORD_MASK_MAX) == 0); // the name of a section is no load flag
    check(ret_variant && ret_mask);

    const unsigned required = load_flags >> 7 & _USER_RECORD_MASK_MAX,
                   allowed = (load_flags >> 14 & _USER_RECORD_MASK_MAX) | required,
                   stripped = load_flags >> 21 & _USER_RECORD_MASK_MAX;
    const JsonDispatchFlags flags = json_flags_of(load_flags);
    const auto refuse_field = [&](const char *name) {
        return json_log(v, flags, synthetic_errno(EBADMSG),
                        "Record contains '%s' field, which is not allowed.", name);
    };

    if (!json_variant_is_object(v))
        return json_log(v, flags, synthetic_errno(EBADMSG), "Record is not a JSON object, refusing.");
    if (!allowed)
        return json_log(v, flags, synthetic_errno(EINVAL), "Nothing allowed in record, refusing.");
    if (stripped == _USER_RECORD_MASK_MAX)
        return json_log(v, flags, synthetic_errno(EINVAL), "Stripping everything from record, refusing.");

    OwnedJson record(json_variant_ref(v));
    JsonVariant *kept[2 * ELEMENTSOF(sections)];
    size_t n_kept = 0;
    unsigned mask = 0;
    for (const Section &section : sections) {
        JsonVariant *key, *value = json_variant_by_key_full(v, section.name, &key);
        if (value && section.bit & (USER_RECORD_SECRET | USER_RECORD_PRIVILEGED))
            json_variant_sensitive(value);
        if (stripped & section.bit) {
            const char *const names[] = {section.name, nullptr};
            const int r = value ? json_variant_filter(InOut(record), names) : 0;
            if (r < 0)
                return json_log(v, flags, r, "Failed to remove field from variant: %m");
        } else if (value) {
            if (!(allowed & section.bit))
                return refuse_field(section.name);
            kept[n_kept++] = key;
            kept[n_kept++] = value;
            mask |= section.bit;
        } else if (required & section.bit)
            return json_log(v, flags, synthetic_errno(EBADMSG), "Record lacks '%s' field, which is required.",
                            section.name);
    }

    if (load_flags & USER_RECORD_STRIP_REGULAR) {
        const int r = json_variant_new_object(Out(record), kept, n_kept);
        if (r < 0)
            return json_log(v, flags, r, "Failed to allocate new object: %m");
    } else if (const char *name = regular_field(v)) {
        if (!(allowed & USER_RECORD_REGULAR))
            return refuse_field(name);
        mask |= USER_RECORD_REGULAR;
    }
    if (required & USER_RECORD_REGULAR && !(mask & USER_RECORD_REGULAR))
        return json_log(v, flags, synthetic_errno(EBADMSG),
                        "Record lacks basic identity fields, which are required.");
    if (!mask && !(load_flags & USER_RECORD_EMPTY_OK))
        return json_log(v, flags, synthetic_errno(EBADMSG), "Record is empty.");

    *ret_variant = record.release();
    *ret_mask = static_cast<UserRecordMask>(mask);
    return 0;
}

static int id_matches(JsonVariant *text, JsonDispatchFlags flags, const void *machine) {
    if (!json_variant_is_string(text)) {
        json_log(text, flags, synthetic_errno(EINVAL), "Machine ID is not a string, ignoring: %m");
        return 0;
    }
    cv_id128_t id;
    const int r = cv_id128_from_string(json_variant_string(text), &id);
    if (r < 0) {
        json_log(text, flags, r, "%s is not a valid machine ID, ignoring: %m", json_variant_string(text));
        return 0;
    }
    return cv_id128_equal(id, *static_cast<const cv_id128_t *>(machine));
}

static int hostname_matches(JsonVariant *text, JsonDispatchFlags flags, const void *machine) {
    if (!json_variant_is_string(text)) {
        json_log(text, flags, synthetic_errno(EINVAL), "Hostname is not a string, ignoring: %m");
        return 0;
    }
    return strcmp(json_variant_string(text), static_cast<const char *>(machine)) == 0;
}

// The list may be a single text; 2 tells that it is neither.
static int any_matches(JsonVariant *list, MachineTest test, JsonDispatchFlags flags, const void *machine) {
    if (json_variant_is_string(list))
        return test(list, flags, machine);
    if (!json_variant_is_array(list))
        return 2;
    for (JsonVariant *text : json_elements(list))
        if (test(text, flags, machine))
            return 1;
    return 0;
}

int per_machine_id_match(JsonVariant *ids, JsonDispatchFlags flags) {
    cv_id128_t machine;
    int r = cv_id128_get_machine(&machine);
    if (r < 0)
        return json_log(ids, flags, r, "Failed to acquire machine ID: %m");
    r = any_matches(ids, id_matches, flags, &machine);
    if (r == 2)
        json_log(ids, flags, synthetic_errno(EINVAL),
                 "Machine ID is not a string or array of strings, ignoring: %m");
    return r == 1;
}

int per_machine_hostname_match(JsonVariant *names, JsonDispatchFlags flags) {
    OwnedString hostname;
    int r = gethostname_full({}, Out(hostname));
    if (r == -ENXIO) {
        json_log(names, flags, r, "No hostname set, not matching perMachine hostname record: %m");
        return 0;
    }
    if (r < 0)
        return json_log(names, flags, r, "Failed to acquire hostname: %m");
    r = any_matches(names, hostname_matches, flags, hostname.get());
    if (r == 2)
        json_log(names, flags, synthetic_errno(EINVAL),
                 "Hostname is not a string or array of strings, ignoring: %m");
    return r == 1;
}

static int is_for_this_machine(JsonVariant *settings, JsonDispatchFlags flags) {
    JsonVariant *ids = json_variant_by_key(settings, "matchMachineId");
    if (ids && TRY(per_machine_id_match(ids, flags)))
        return 1;
    JsonVariant *names = json_variant_by_key(settings, "matchHostname");
    return names ? per_machine_hostname_match(names, flags) : 0;
}

static int dispatch_per_machine(JsonVariant *v, const JsonDispatch *table, JsonDispatchFlags flags,
                                void *record) {
    JsonVariant *list = json_variant_by_key(v, "perMachine");
    if (!list)
        return 0;
    if (!json_variant_is_array(list))
        return json_log(list, flags, synthetic_errno(EINVAL), "JSON field '%s' is not an array.",
                        "perMachine");
    for (JsonVariant *settings : json_elements(list)) {
        if (!json_variant_is_object(settings))
            return json_log(settings, flags, synthetic_errno(EINVAL),
                            "JSON field '%s' is not an array of objects.", "perMachine");
        if (TRY(is_for_this_machine(settings, flags)))
            TRY(json_dispatch_full(settings, table, nullptr, flags, record, nullptr));
    }
    return 0;
}

// A section that has one object for each machine, under its identifier.
static int dispatch_by_machine(JsonVariant *v, const char *section, const JsonDispatch *table,
                               JsonDispatchFlags flags, void *record) {
    JsonVariant *machines = json_variant_by_key(v, section);
    if (!machines)
        return 0;
    if (!json_variant_is_object(machines))
        return json_log(machines, flags, synthetic_errno(EINVAL), "JSON field '%s' is not an object.",
                        section);
    cv_id128_t machine;
    const int r = cv_id128_get_machine(&machine);
    if (r < 0)
        return json_log(machines, flags, r, "Failed to determine machine ID: %m");
    JsonVariant *ours = json_variant_by_key(machines, id128_text(machine).text);
    return ours ? json_dispatch_full(ours, table, nullptr, flags, record, nullptr) : 0;
}

int dispatch_account_sections(JsonVariant *v, const AccountSections &sections, JsonDispatchFlags flags,
                              void *record) {
    TRY(dispatch_per_machine(v, sections.per_machine, flags, record));
    TRY(dispatch_by_machine(v, "binding", sections.binding, flags, record));
    TRY(dispatch_by_machine(v, "status", sections.status, flags, record));
    return 0;
}
