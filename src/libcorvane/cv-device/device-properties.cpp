// Properties, tags and links below /dev. The kernel's "uevent" file, the database and events all add to them.
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-database.h"
#include "libcorvane/cv-device/device-record.h"

// An emptied set leaves the last text in place.
static int set_joined(cv_device *device, const char *key, const Set *texts, const char *separator,
                      bool wrap) {
    // For an empty set nothing is written, and device_property_is_over() tells that the text left
    // behind doesn't count any more.
    OwnedString joined;
    TRY(set_strjoin(texts, separator, wrap, Out(joined)));
    return is_empty(joined.get()) ? 0 : device_add_property_aux(device, key, joined.get(), false);
}

// Brings the properties up to date, and has to run before they are looked at. The file and the
// database come first because they can add links and tags, which the flags below then report. A
// flag is cleared only after its texts were stored, so a failure is made up for by the next call.
int device_properties_prepare(cv_device *device) {
    check(device);
    TRY(device_read_uevent_file(device));
    TRY(device_read_db(device));
    if (device->property_devlinks_outdated) {
        TRY(set_joined(device, "DEVLINKS", device->devlinks.get(), " ", false));
        device->property_devlinks_outdated = false;
        device->properties_buf_outdated = true;
    }
    if (device->property_tags_outdated) {
        // A tag can't contain a colon, as device_add_tag() refuses it, so the joined text can be
        // taken apart again.
        TRY(set_joined(device, "TAGS", device->all_tags.get(), ":", true));
        TRY(set_joined(device, "CURRENT_TAGS", device->current_tags.get(), ":", true));
        device->property_tags_outdated = false;
        device->properties_buf_outdated = true;
    }
    return 0;
}

// True only for the three joined properties, and only while the set behind them is empty. Other
// keys are never over.
bool device_property_is_over(const cv_device *device, const char *key) {
    return (streq(key, "DEVLINKS") && set_isempty(device->devlinks.get())) ||
           (streq(key, "TAGS") && set_isempty(device->all_tags.get())) ||
           (streq(key, "CURRENT_TAGS") && set_isempty(device->current_tags.get()));
}

const char *cv_device_get_property_first(cv_device *device, const char **ret_value) {
    check_return(device, nullptr);
    if (device_properties_prepare(device) < 0)
        return nullptr;
    device->properties_iterator = ITERATOR_START;
    // Noted after the preparation, which can itself add properties. Noted earlier, the iteration
    // could end before its first entry.
    device->properties_iterator_generation = device->properties_generation;
    return cv_device_get_property_next(device, ret_value);
}

// Null means the end, but also an error or that the properties have changed since
// cv_device_get_property_first(). A caller that must know the difference can compare
// device_get_properties_generation() before and after.
const char *cv_device_get_property_next(cv_device *device, const char **ret_value) {
    check_return(device, nullptr);
    const bool has_new_tags_or_links = device->property_tags_outdated || device->property_devlinks_outdated;
    // The order matters: new tags or links are joined first, and if that changes the properties,
    // the comparison after it sees the new generation and ends the iteration.
    if ((has_new_tags_or_links && device_properties_prepare(device) < 0) ||
        device->properties_iterator_generation != device->properties_generation)
        return nullptr;
    void *value = nullptr;
    const void *key = nullptr;
    (void) _hashmap_iterate(device->properties.get(), &device->properties_iterator, &value, &key);
    if (ret_value)
        *ret_value = static_cast<const char *>(value);
    return static_cast<const char *>(key);
}

// The text stays with the device and isn't the caller's to free. With a null ret this only asks
// whether the property is there.
int cv_device_get_property_value(cv_device *device, const char *key, const char **ret) {
    check_return(device, -EINVAL);
    check_return(key, -EINVAL);
    TRY(device_properties_prepare(device));
    const char *value = hashmap_get<const char>(device->properties.get(), key);
    if (!value)
        return -ENOENT;
    if (ret)
        *ret = value;
    return 0;
}

int device_get_property_int(cv_device *device, const char *key, int *ret) {
    const char *value;
    int number;
    // ret is written only when the property exists and is a number.
    TRY(cv_device_get_property_value(device, key, &value));
    TRY(safe_atoi(value, &number));
    if (ret)
        *ret = number;
    return 0;
}

// Three kinds of results: 1, 0, or negative for a property that is absent or can't be parsed. Used
// as a plain condition, -ENOENT would count as true, so compare with 0 as expected_diskseq() does.
int device_get_property_bool(cv_device *device, const char *key) {
    const char *value;
    TRY(cv_device_get_property_value(device, key, &value));
    return parse_boolean(value);
}

// The device's own property wins over the extra table. Returns 1 when either has the key, where
// cv_device_get_property_value() returns 0.
int device_get_property_value_with_fallback(cv_device *device, const char *key, Hashmap *extra,
                                            const char **ret) {
    check(device && key && ret);
    const int r = cv_device_get_property_value(device, key, ret);
    // Only absence leads to the fallback. Other errors are passed on, not hidden behind a value
    // from the table.
    if (r != -ENOENT)
        return r < 0 ? r : 1;
    const char *value = hashmap_get<const char>(extra, key);
    if (!value)
        return -ENOENT;
    *ret = value;
    return 1;
}

int device_is_renaming(cv_device *device) {
    // The presence alone counts, whatever the value: "0" would give 1 as well.
    const int r = cv_device_get_property_value(device, "ID_RENAMING", nullptr);
    return r == -ENOENT ? 0 : r < 0 ? r : 1;
}

// The hardware database knows names that read better than what the device says.
static int get_property_of_two(cv_device *device, const char *preferred, const char *key, const char **ret) {
    // Any failure of the preferred key leads to the second one, whose result is then what the
    // caller sees.
    return cv_device_get_property_value(device, preferred, ret) >= 0
               ? 0
               : cv_device_get_property_value(device, key, ret);
}

int device_get_vendor_string(cv_device *device, const char **ret) {
    return get_property_of_two(device, "ID_VENDOR_FROM_DATABASE", "ID_VENDOR", ret);
}

int device_get_model_string(cv_device *device, const char **ret) {
    return get_property_of_two(device, "ID_MODEL_FROM_DATABASE", "ID_MODEL", ret);
}

// A caller can keep one of these counters and compare it later to learn whether something has
// changed meanwhile.
uint64_t device_get_properties_generation(cv_device *device) { return device->properties_generation; }
uint64_t device_get_tags_generation(cv_device *device) { return device->tags_generation; }
uint64_t device_get_devlinks_generation(cv_device *device) { return device->devlinks_generation; }

// The next text of a set, as long as nothing has changed since the iteration began.
static const char *next_text(const OwnedSet &texts, Iterator &at, uint64_t began, uint64_t generation) {
    void *text = nullptr;
    // A table that was changed has no reliable place to go on from, so the iteration ends early
    // and doesn't risk skipped or repeated entries.
    if (began == generation)
        (void) _hashmap_iterate(texts.get(), &at, &text, nullptr);
    return static_cast<const char *>(text);
}

// Has to follow each change of either tag set. The counter ends iterations that are under way, and
// the flag makes device_properties_prepare() join TAGS and CURRENT_TAGS again.
static void tags_changed(cv_device *device) {
    device->tags_generation++;
    device->property_tags_outdated = true;
}

// Without "both" the tag is only recorded as one that the device has or had, and doesn't become
// current.
int device_add_tag(cv_device *device, const char *tag, bool both) {
    check(device && tag);
    if (!only_characters(tag, DIGITS LETTERS "-_") || !filename_is_valid(tag))
        return -EINVAL;
    const int added = TRY(set_put_strdup(InOut(device->all_tags), tag));
    if (both) {
        const int r = set_put_strdup(InOut(device->current_tags), tag);
        if (r < 0) {
            // Taken back only if this call put it there. A tag that was known before has to stay.
            if (added > 0)
                free(set_remove(device->all_tags.get(), tag));
            return r;
        }
    }
    tags_changed(device);
    return 0;
}

// The tag stays in all_tags, so cv_device_has_tag() still finds it and TAGS still lists it. Only
// device_cleanup_tags() empties both sets.
void device_remove_tag(cv_device *device, const char *tag) {
    check(device && tag);
    free(set_remove(device->current_tags.get(), tag));
    tags_changed(device);
}

void device_cleanup_tags(cv_device *device) {
    check(device);
    device->all_tags.reset();
    device->current_tags.reset();
    tags_changed(device);
}

const char *cv_device_get_tag_first(cv_device *device) {
    check_return(device, nullptr);
    (void) device_read_db(device);
    device->all_tags_iterator = ITERATOR_START;
    // Taken after the database was read, since that may add tags. If reading fails, the iteration
    // covers the tags known so far.
    device->all_tags_iterator_generation = device->tags_generation;
    return cv_device_get_tag_next(device);
}

const char *cv_device_get_tag_next(cv_device *device) {
    check_return(device, nullptr);
    return next_text(device->all_tags, device->all_tags_iterator, device->all_tags_iterator_generation,
                     device->tags_generation);
}

// Old entries don't tell which tags are current: all are.
static const OwnedSet &current_tags(cv_device *device) {
    return device->database_version == 0 ? device->all_tags : device->current_tags;
}

const char *cv_device_get_current_tag_first(cv_device *device) {
    check_return(device, nullptr);
    (void) device_read_db(device);
    // This iteration has a position of its own, so it can run inside one over all tags. Both share
    // the generation, and a change of tags ends both.
    device->current_tags_iterator = ITERATOR_START;
    device->current_tags_iterator_generation = device->tags_generation;
    return cv_device_get_current_tag_next(device);
}

const char *cv_device_get_current_tag_next(cv_device *device) {
    check_return(device, nullptr);
    return next_text(current_tags(device), device->current_tags_iterator,
                     device->current_tags_iterator_generation, device->tags_generation);
}

int cv_device_has_tag(cv_device *device, const char *tag) {
    check_return(device, -EINVAL);
    check_return(tag, -EINVAL);
    (void) device_read_db(device);
    return set_contains(device->all_tags.get(), tag);
}

int cv_device_has_current_tag(cv_device *device, const char *tag) {
    check_return(device, -EINVAL);
    check_return(tag, -EINVAL);
    (void) device_read_db(device);
    return set_contains(current_tags(device).get(), tag);
}

// The counterpart of tags_changed(), for the links and DEVLINKS.
static void devlinks_changed(cv_device *device) {
    device->devlinks_generation++;
    device->property_devlinks_outdated = true;
}

// The set takes over the path that mangle_devname() has made. Returns what the set reports about
// the insertion. Even when the link was there already, iterations under way end.
int device_add_devlink(cv_device *device, const char *devlink) {
    check(device && devlink);
    OwnedString path;
    TRY(mangle_devname(devlink, Out(path)));
    const int added = TRY(set_ensure_consume(InOut(device->devlinks), &path_hash_ops_free, path.release()));
    devlinks_changed(device);
    return added;
}

int device_remove_devlink(cv_device *device, const char *devlink) {
    check(device && devlink);
    OwnedString path;
    TRY(mangle_devname(devlink, Out(path)));
    // The set hands back the text it had stored, which is freed at the end of the function. If
    // there was none, nothing counts as changed and iterations go on.
    const OwnedString removed(set_remove<char>(device->devlinks.get(), path.get()));
    if (!removed)
        return 0;
    devlinks_changed(device);
    return 1;
}

bool device_has_devlink(cv_device *device, const char *devlink) {
    check(device && devlink);
    // The text is looked up as it is, without the mangle_devname() of the two functions above, so
    // it has to be in the form in which links are stored.
    return set_contains(device->devlinks.get(), devlink);
}

void device_cleanup_devlinks(cv_device *device) {
    check(device);
    device->devlinks.reset();
    devlinks_changed(device);
}

const char *cv_device_get_devlink_first(cv_device *device) {
    check_return(device, nullptr);
    (void) device_read_db(device);
    device->devlinks_iterator = ITERATOR_START;
    // As with tags, taken only after the database had its chance to add links.
    device->devlinks_iterator_generation = device->devlinks_generation;
    return cv_device_get_devlink_next(device);
}

const char *cv_device_get_devlink_next(cv_device *device) {
    check_return(device, nullptr);
    return next_text(device->devlinks, device->devlinks_iterator, device->devlinks_iterator_generation,
                     device->devlinks_generation);
}

int device_get_devlink_priority(cv_device *device, int *ret) {
    check(device);
    // The priority may be recorded in the database, so that is read first. Here a failure is
    // returned, while the iterations over tags and links ignore it.
    TRY(device_read_db(device));
    if (ret)
        *ret = device->devlink_priority;
    return 0;
}

// Changes the record in memory only. No generation is raised, since no property is made from the
// priority here.
int device_set_devlink_priority(cv_device *device, int priority) {
    check(device);
    device->devlink_priority = priority;
    return 0;
}
