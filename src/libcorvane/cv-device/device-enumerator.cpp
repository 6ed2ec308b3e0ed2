/*
 * Finds devices in /sys and in the tag folders below /run/vorn/tags, filters them and hands them
 * out in order. Filter calls store a pattern and mark the last scan as stale; the next scan drops
 * the old devices, picks a way to new ones (by tag, by parent or through the whole of /sys) and
 * runs what it meets through test_matches(). What passes goes into a map keyed by syspath, and
 * from that map SortedDevices builds the array that the iteration walks. The flag scan_uptodate
 * says that the map suits the filters, sorted that the array suits the map. A scan has to come
 * before device_enumerator_get_first(), and that before device_enumerator_get_next().
 */
#include "libcorvane/cv-device/device-enumerator.h"

#include "basic/collections/hash-containers.h"
#include "basic/collections/priority-queue.h"
#include "basic/files/directory-entries.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "fundamental/flags.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-match.h"

#include <algorithm>
#include <fnmatch.h>

// Which scan filled the map. The public iterations over devices and over subsystems go on only
// when their own kind ran last, so the two can't be interleaved on one enumerator.
enum class ScanKind { None, Devices, Subsystems, All };

// A found device is held twice, by the map and by the array, so the array can be replaced without
// touching the map. The reference count is a plain integer: threads that share an enumerator need
// a lock of their own.
struct cv_device_enumerator {
    uint32_t n_ref = 1;
    ScanKind scanned = ScanKind::None;
    // Adding a device clears sorted but keeps scan_uptodate, so it costs a new sort and no new
    // scan.
    bool scan_uptodate = false, sorted = false;

    OwnedHashmap devices_by_syspath; // each has a reference; the keys are the devices' own
    cv_device **devices = nullptr;   // the same devices in order, with references of their own
    // The index is that of the device given out last; device_enumerator_get_next() raises it
    // before it reads.
    size_t n_devices = 0, current_device_index = 0;

    // The order counts: the group of the first subsystem leads, and a parent that two groups share
    // stays in the earlier one.
    OwnedStrings prioritized_subsystems;
    OwnedSet match_subsystem, nomatch_subsystem;
    OwnedHashmap match_sysattr, nomatch_sysattr, match_property, match_property_required;
    OwnedSet match_sysname, nomatch_sysname, match_tag;
    OwnedSet match_parent; // absent: the whole tree
    // Unless the caller asks for something else, devices with a device number or a network
    // interface stay hidden until they are initialised.
    MatchInitializedType match_initialized = MATCH_INITIALIZED_COMPAT;
};

// The checks that aren't done where the way to a device answers them already.
enum MatchFlags : unsigned {
    MATCH_SYSNAME = 1u << 0,
    MATCH_PARENT = 1u << 1,
    MATCH_TAG = 1u << 2,
};
// Needed for the calls below: without operators of its own, MATCH_SYSNAME | MATCH_TAG would be a
// plain number that can't be passed as MatchFlags.
CV_FLAGS(MatchFlags);

// The last error of a scan that goes on.
static void keep_error(int &result, int r) {
    // Zero and positive results leave an earlier error in place. After -ENOMEM, 0 and -EACCES the
    // result is -EACCES.
    if (r < 0)
        result = r;
}

// Gives back the array's references and the array itself. A null array with a count of 0 is fine.
static void release_sorted(cv_device **devices, size_t n_devices) {
    for (size_t i = 0; i < n_devices; i++)
        cv_device_unref(devices[i]);
    free(devices);
}

int cv_device_enumerator_new(cv_device_enumerator **ret) {
    check(ret);
    *ret = TRY_NEW(make_object(cv_device_enumerator{}));
    return 0;
}

cv_device_enumerator *cv_device_enumerator_ref(cv_device_enumerator *enumerator) {
    if (enumerator)
        enumerator->n_ref++;
    return enumerator;
}

cv_device_enumerator *cv_device_enumerator_unref(cv_device_enumerator *enumerator) {
    if (!enumerator || --enumerator->n_ref > 0)
        return nullptr;
    // Has to come before the object goes: the array is a bare pointer, and nothing else would give
    // back its references.
    device_enumerator_unref_devices(enumerator);
    return destroy_object(enumerator);
}

void device_enumerator_unref_devices(cv_device_enumerator *enumerator) {
    // The entry leaves the map before its device is released, because the key is a string inside
    // the device and may vanish with it.
    while (cv_device *device = hashmap_steal_first<cv_device>(enumerator->devices_by_syspath.get()))
        cv_device_unref(device);
    release_sorted(enumerator->devices, enumerator->n_devices);
    enumerator->devices = nullptr;
    enumerator->n_devices = 0;
}

// Passes the result of a filter call on; what was found before doesn't count when it changed something.
static int filter_changed(cv_device_enumerator *enumerator, int result) {
    // 0 (nothing new) and errors leave the last scan valid, so adding the same pattern twice
    // doesn't cause another look through /sys.
    if (result > 0)
        enumerator->scan_uptodate = false;
    return result;
}

int cv_device_enumerator_add_match_subsystem(cv_device_enumerator *enumerator, const char *subsystem,
                                             int match) {
    check_return(enumerator, -EINVAL);
    check_return(subsystem, -EINVAL);
    OwnedSet &set = match ? enumerator->match_subsystem : enumerator->nomatch_subsystem;
    return filter_changed(enumerator, set_put_strdup(InOut(set), subsystem));
}

int cv_device_enumerator_add_match_sysattr(cv_device_enumerator *enumerator, const char *sysattr,
                                           const char *value, int match) {
    check_return(enumerator, -EINVAL);
    check_return(sysattr, -EINVAL);
    OwnedHashmap &table = match ? enumerator->match_sysattr : enumerator->nomatch_sysattr;
    return filter_changed(enumerator, update_match_strv(InOut(table), sysattr, value, true));
}

int cv_device_enumerator_add_match_property(cv_device_enumerator *enumerator, const char *property,
                                            const char *value) {
    check_return(enumerator, -EINVAL);
    check_return(property, -EINVAL);
    return filter_changed(enumerator,
                          update_match_strv(InOut(enumerator->match_property), property, value, false));
}

int cv_device_enumerator_add_match_property_required(cv_device_enumerator *enumerator, const char *property,
                                                     const char *value) {
    check_return(enumerator, -EINVAL);
    check_return(property, -EINVAL);
    return filter_changed(
        enumerator, update_match_strv(InOut(enumerator->match_property_required), property, value, false));
}

int cv_device_enumerator_add_match_sysname(cv_device_enumerator *enumerator, const char *sysname) {
    check_return(enumerator, -EINVAL);
    check_return(sysname, -EINVAL);
    return filter_changed(enumerator, set_put_strdup(InOut(enumerator->match_sysname), sysname));
}

int cv_device_enumerator_add_nomatch_sysname(cv_device_enumerator *enumerator, const char *sysname) {
    check_return(enumerator, -EINVAL);
    check_return(sysname, -EINVAL);
    return filter_changed(enumerator, set_put_strdup(InOut(enumerator->nomatch_sysname), sysname));
}

int cv_device_enumerator_add_match_tag(cv_device_enumerator *enumerator, const char *tag) {
    check_return(enumerator, -EINVAL);
    check_return(tag, -EINVAL);
    return filter_changed(enumerator, set_put_strdup(InOut(enumerator->match_tag), tag));
}

int device_enumerator_add_match_parent_incremental(cv_device_enumerator *enumerator, cv_device *parent) {
    check(enumerator && parent);
    const char *syspath;
    TRY(cv_device_get_syspath(parent, &syspath));
    return filter_changed(enumerator, set_put_strdup(InOut(enumerator->match_parent), syspath));
}

int cv_device_enumerator_add_match_parent(cv_device_enumerator *enumerator, cv_device *parent) {
    check_return(enumerator, -EINVAL);
    check_return(parent, -EINVAL);
    // The set stays in place when it is emptied. scan_by_filter() asks only whether it exists, not
    // whether it has members.
    if (enumerator->match_parent)
        hashmap_clear(enumerator->match_parent.get());
    return device_enumerator_add_match_parent_incremental(enumerator, parent);
}

int device_enumerator_add_match_is_initialized(cv_device_enumerator *enumerator, MatchInitializedType type) {
    check_return(enumerator, -EINVAL);
    check_return(type >= 0 && type < _MATCH_INITIALIZED_MAX, -EINVAL);
    enumerator->match_initialized = type;
    // Counts as a change even when the type is the same as before, so the next scan looks
    // everything up again.
    return filter_changed(enumerator, 1);
}

int cv_device_enumerator_allow_uninitialized(cv_device_enumerator *enumerator) {
    return device_enumerator_add_match_is_initialized(enumerator, MATCH_INITIALIZED_ALL);
}

int device_enumerator_add_prioritized_subsystem(cv_device_enumerator *enumerator, const char *subsystem) {
    check(enumerator && subsystem);
    // A repeated name would change nothing in the order, so it isn't stored and the last scan
    // remains valid.
    if (strv_contains(enumerator->prioritized_subsystems.get(), subsystem))
        return 0;
    TRY(strv_extend(InOut(enumerator->prioritized_subsystems), subsystem));
    return filter_changed(enumerator, 1);
}

// Order.

// Of the devices of one sound card its control device comes last: who sees it may use the others. 0: no
// matter.
static int sound_device_compare(const char *a, const char *b) {
    // For "/devices/x/sound/card0/controlC0" rest_a becomes "/controlC0" and the first length
    // characters end in "card0". A path that ends at the card has no rest and is left to the later
    // comparisons.
    const char *card = strstr(a, "/sound/card");
    const char *rest_a = card ? strchr(card + strlen("/sound/card"), '/') : nullptr;
    if (!rest_a)
        return 0;
    const size_t length = static_cast<size_t>(rest_a - a);
    // The character after the common part must end the name in b too; otherwise card1 would be
    // taken for the card of a device below card10.
    if (!strneq(a, b, length) || (b[length] != '/' && b[length] != 0))
        return 0;
    // With controlC0 as a and pcmC0D0p as b this compares true with false and gives 1, so the
    // control device goes behind. Two others of the same card give 0.
    return compare_values<bool>(startswith(rest_a, "/controlC"), startswith(b + length, "/controlC"));
}

// Devices that are made of others.
static bool devpath_is_late_block(const char *devpath) {
    // The text may stand anywhere in the path, so partitions below such a block device are late as
    // well.
    return strstr(devpath, "/block/md") || strstr(devpath, "/block/dm-");
}

// The first rule that tells the two apart decides: the sound card rule, then late block devices,
// then the path. The path comes last as it settles what the special rules leave open.
static int device_compare(cv_device *a, cv_device *b) {
    const char *devpath_a, *devpath_b;
    // These calls fill both paths, so they have to run whatever check() does with the outcome. A
    // device without a devpath must not get into the map.
    check(cv_device_get_devpath(a, &devpath_a) >= 0 && cv_device_get_devpath(b, &devpath_b) >= 0);
    if (const int r = sound_device_compare(devpath_a, devpath_b))
        return r;
    if (const int r = compare_values(devpath_is_late_block(devpath_a), devpath_is_late_block(devpath_b)))
        return r;
    return path_compare(devpath_a, devpath_b);
}

namespace {

// The devices that were found, put in order piece by piece.
class SortedDevices {
public:
    // The map is only borrowed and must neither change nor go away while the order is built.
    explicit SortedDevices(const Hashmap *found) : found_(found) {}
    SortedDevices(const SortedDevices &) = delete;
    ~SortedDevices() { release_sorted(devices_, count_); }

    int allocate_all() {
        // Room for the whole map at once. As add() takes a device only once, count_ can't pass
        // this size, and the array never has to grow.
        devices_ = TRY_NEW(allocate<cv_device *>(hashmap_size(found_)));
        return 0;
    }

    // The devices of a subsystem with all that they hang on, as far as those were found.
    int add_subsystem(const char *subsystem) {
        // What lies before start belongs to earlier groups and keeps its place.
        const size_t start = count_;
        for (const auto &[syspath, device] : entries<const char, cv_device>(found_)) {
            const char *its_subsystem;
            if (cv_device_get_subsystem(device, &its_subsystem) < 0 || !streq(its_subsystem, subsystem))
                continue;
            TRY(add(device));
            OwnedString path = TRY_NEW(copy_text(syspath)), above;
            // Climbs the path one folder at a time until none is left: from /sys/devices/a/b to
            // /sys/devices/a, then /sys/devices and so on. Folders that aren't in the map are
            // passed over, and the climb goes on above them.
            for (int r; (r = path_extract_directory(path.get(), Out(above))) != -EADDRNOTAVAIL;) {
                TRY(r);
                // Parents are added whatever their subsystem, so that they come in the same group
                // as the device that hangs on them.
                if (cv_device *parent = hashmap_get<cv_device>(found_, above.get()))
                    TRY(add(parent));
                path.reset(above.release());
            }
        }
        // Only the new part is sorted. Sorting from 0 would mix the groups and undo the
        // priorities.
        sort_from(start);
        return 0;
    }

    int add_rest() {
        const size_t start = count_;
        // Offers the devices of the earlier groups again; add() skips them, so only the remainder
        // lands behind start.
        for (cv_device *device : values<cv_device>(found_))
            TRY(add(device));
        sort_from(start);
        return 0;
    }

    void hand_over(cv_device_enumerator *enumerator) {
        // A swap, not a copy: the enumerator's former array ends up here, and the destructor
        // releases it. If a step before this fails, the enumerator keeps its old array and the
        // destructor frees the unfinished one.
        std::swap(enumerator->devices, devices_);
        std::swap(enumerator->n_devices, count_);
    }

private:
    int add(cv_device *device) {
        // The set compares pointers, and a result above 0 means that the device is new. Only then
        // is a reference taken and a place used.
        if (TRY(set_ensure_put(InOut(added_), &trivial_hash_ops, device)) > 0)
            devices_[count_++] = cv_device_ref(device);
        return 0;
    }
    void sort_from(size_t start) {
        std::sort(devices_ + start, devices_ + count_,
                  [](cv_device *a, cv_device *b) { return device_compare(a, b) < 0; });
    }

    const Hashmap *found_;
    OwnedSet added_;
    cv_device **devices_ = nullptr;
    size_t count_ = 0;
};

} // namespace

static int enumerator_sort_devices(cv_device_enumerator *enumerator) {
    // Cheap to call before each use; device_enumerator_add_device() is what clears the flag when
    // the map grows.
    if (enumerator->sorted)
        return 0;
    SortedDevices sorted(enumerator->devices_by_syspath.get());
    TRY(sorted.allocate_all());
    // The priority groups must be complete before add_rest(), which takes whatever they left.
    for (const char *subsystem : each_string(enumerator->prioritized_subsystems))
        TRY(sorted.add_subsystem(subsystem));
    TRY(sorted.add_rest());
    sorted.hand_over(enumerator);
    enumerator->sorted = true;
    return 0;
}

int device_enumerator_add_device(cv_device_enumerator *enumerator, cv_device *device) {
    check(enumerator && device);
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    // The key is the device's own string, so the map needs the device to live as long as the entry
    // does.
    const int r =
        hashmap_ensure_put(InOut(enumerator->devices_by_syspath), &string_hash_ops, syspath, device);
    // The syspath is known already, with this device object or with another one. The first stays,
    // and 0 tells the caller that nothing was added.
    if (r == -EEXIST || r == 0)
        return 0;
    TRY(r);
    // Taken only after the entry is in the map, so a failed insertion leaves no reference behind.
    cv_device_ref(device);
    enumerator->sorted = false;
    return 1;
}

// Filters.

static bool match_subsystem(const cv_device_enumerator *enumerator, const char *subsystem) {
    return set_fnmatch(enumerator->match_subsystem.get(), enumerator->nomatch_subsystem.get(), subsystem);
}

static bool match_sysname(const cv_device_enumerator *enumerator, const char *sysname) {
    return set_fnmatch(enumerator->match_sysname.get(), enumerator->nomatch_sysname.get(), sysname);
}

static bool has_property(cv_device *device, const char *name_pattern, char *const *value_patterns) {
    const char *value;
    for (const char *name = cv_device_get_property_first(device, &value); name;
         name = cv_device_get_property_next(device, &value))
        if (fnmatch(name_pattern, name, 0) == 0 &&
            (strv_is_empty(value_patterns) || strv_fnmatch(value_patterns, value)))
            return true;
    return false;
}

static bool match_property(const OwnedHashmap &table, cv_device *device, bool match_all) {
    // Needed for the case where one match is enough: with nothing in the table the loop would find
    // no match and reject the device.
    if (hashmap_isempty(table.get()))
        return true;
    // One loop for both rules. With match_all false the first hit returns true and the end means
    // that nothing hit; with match_all true the first miss returns false and the end means that
    // all hit.
    for (const auto &[name, patterns] : entries<const char, char *>(table))
        if (has_property(device, name, patterns) != match_all)
            return !match_all;
    return match_all;
}

static bool match_tag(const cv_device_enumerator *enumerator, cv_device *device) {
    // An error from the look-up counts as a missing tag.
    for (const char *tag : values<const char>(enumerator->match_tag))
        if (cv_device_has_tag(device, tag) <= 0)
            return false;
    return true;
}

static int match_initialized(const cv_device_enumerator *enumerator, cv_device *device) {
    if (enumerator->match_initialized == MATCH_INITIALIZED_ALL)
        return true;
    const int r = cv_device_get_is_initialized(device);
    if (r < 0)
        return r == -ENOENT ? 0 : r;
    // An uninitialised device passes only if it has neither a device number nor an interface
    // index.
    if (enumerator->match_initialized == MATCH_INITIALIZED_COMPAT)
        return r > 0 ||
               (cv_device_get_devnum(device, nullptr) < 0 && cv_device_get_ifindex(device, nullptr) < 0);
    // YES wants r > 0 and NO wants r == 0: for NO the left side is false, so only an uninitialised
    // device makes the two equal.
    return (enumerator->match_initialized == MATCH_INITIALIZED_YES) == (r > 0);
}

// 1: the device passes all filters.
static int test_matches(cv_device_enumerator *enumerator, cv_device *device, MatchFlags flags) {
    if (flags & MATCH_SYSNAME) {
        const char *sysname;
        TRY(cv_device_get_sysname(device, &sysname));
        if (!match_sysname(enumerator, sysname))
            return 0;
    }
    const char *subsystem;
    const int r = cv_device_get_subsystem(device, &subsystem);
    // A device without a subsystem is left out even if no subsystem filter is set; other errors go
    // to the caller.
    if (r < 0)
        return r == -ENOENT ? 0 : r;
    if (!match_subsystem(enumerator, subsystem))
        return 0;
    if ((flags & MATCH_PARENT) && !device_match_parent(device, enumerator->match_parent.get(), nullptr))
        return 0;
    if ((flags & MATCH_TAG) && !match_tag(enumerator, device))
        return 0;
    // The checks stop at the first that fails. An error in finding out the initialised state
    // leaves the function here and isn't taken for a mismatch.
    return TRY(match_initialized(enumerator, device)) > 0 &&
           match_property(enumerator->match_property, device, false) &&
           match_property(enumerator->match_property_required, device, true) &&
           device_match_sysattr(device, enumerator->match_sysattr.get(), enumerator->nomatch_sysattr.get());
}

static int add_if_it_matches(cv_device_enumerator *enumerator, cv_device *device, MatchFlags flags) {
    return TRY(test_matches(enumerator, device, flags)) > 0 ? device_enumerator_add_device(enumerator, device)
                                                            : 0;
}

// Some devices, such as the roots of buses, are found only above others.
static int enumerator_add_parent_devices(cv_device_enumerator *enumerator, cv_device *device,
                                         MatchFlags flags) {
    for (;;) {
        int r = cv_device_get_parent(device, &device);
        if (r < 0)
            return r == -ENOENT ? 0 : r;
        // A parent that fails the filters doesn't end the climb, since one further up may still
        // pass.
        if (TRY(test_matches(enumerator, device, flags)) == 0)
            continue;
        if (TRY(device_enumerator_add_device(enumerator, device)) == 0)
            return 0; // so are all above it
    }
}

int device_enumerator_add_parent_devices(cv_device_enumerator *enumerator, cv_device *device) {
    check(enumerator && device);
    // The parent filter isn't applied here, so devices above the chosen parents can be added too.
    return enumerator_add_parent_devices(enumerator, device, MATCH_SYSNAME | MATCH_TAG);
}

// Scans. Devices come and go meanwhile: what is missing is no error, and others don't end the scan.

// Calls a function with each entry of a folder that isn't hidden; the result is the last error.
template <typename Visit> static int visit_folder(const char *path, Visit visit) {
    const OwnedDirectory directory(opendir(path));
    if (!directory) {
        const int error = errno;
        log_debug_errno(error, "cv-device-enumerator: Failed to open directory %s%s: %m", path,
                        error == ENOENT ? ", ignoring" : "");
        return error == ENOENT ? 0 : -error;
    }
    int result = 0;
    // readdir gives null both at the end and on failure, and only errno tells which. It has to be
    // 0 again before each read, as the visit in between may have set it.
    for (errno = 0;; errno = 0) {
        const dirent *entry = readdir_ensure_type(directory.get());
        // A failure to read the folder outranks errors that single entries left in result.
        if (!entry)
            return errno > 0 ? -errno : result;
        if (entry->d_name[0] != '.')
            keep_error(result, visit(entry));
    }
}

// Links count because /sys/class and the devices folders of buses list devices as links; plain
// files there are attributes.
static bool may_be_device(const dirent *entry) { return entry->d_type == DT_DIR || entry->d_type == DT_LNK; }

// The folder's path ends in a slash.
static int enumerator_scan_dir_and_add_devices(cv_device_enumerator *enumerator, const char *path) {
    return visit_folder(path, [&](const dirent *entry) {
        // The name is tested before a device object is made, which spares the work for entries
        // that can't match. That is why MATCH_SYSNAME is missing in the test below.
        if (!may_be_device(entry) || !match_sysname(enumerator, entry->d_name))
            return 0;
        const OwnedString syspath = TRY_NEW(strjoin(path, entry->d_name));
        OwnedDevice device;
        int r = cv_device_new_from_syspath(Out(device), syspath.get());
        // The device went away between reading the folder and opening it.
        if (r < 0)
            return r == -ENODEV ? 0 : r;
        if (TRY(test_matches(enumerator, device.get(), MATCH_PARENT | MATCH_TAG)) == 0)
            return 0;
        int result = 0;
        // An error here doesn't keep the parents from being tried.
        keep_error(result, device_enumerator_add_device(enumerator, device.get()));
        // The entry's name said nothing about its parents, so they get all three checks.
        keep_error(result, enumerator_add_parent_devices(enumerator, device.get(),
                                                         MATCH_SYSNAME | MATCH_PARENT | MATCH_TAG));
        return result;
    });
}

// Goes through the subsystems in a folder. Without a subsystem of their own the entries' names are tested.
static int enumerator_scan_dir(cv_device_enumerator *enumerator, const char *path, const char *subdir,
                               const char *subsystem) {
    return visit_folder(path, [&](const dirent *entry) {
        if (!may_be_device(entry) || !match_subsystem(enumerator, subsystem ? subsystem : entry->d_name))
            return 0;
        // "/sys/bus", "usb" and "devices/" give "/sys/bus/usb/devices/"; "/sys/class", "net" and
        // an empty subdir give "/sys/class/net/". Either way the path ends in the slash that the
        // next function needs.
        const OwnedString devices = TRY_NEW(strjoin(path, "/", entry->d_name, "/", subdir));
        return enumerator_scan_dir_and_add_devices(enumerator, devices.get());
    });
}

static int enumerator_scan_devices_all(cv_device_enumerator *enumerator) {
    // The two trees are independent: if one can't be scanned, the other still is, and the error is
    // returned at the end.
    int result = 0, r = enumerator_scan_dir(enumerator, "/sys/bus", "devices/", nullptr);
    if (r < 0)
        result = log_debug_errno(r, "cv-device-enumerator: Failed to scan /sys/bus: %m");
    r = enumerator_scan_dir(enumerator, "/sys/class", "", nullptr);
    if (r < 0)
        result = log_debug_errno(r, "cv-device-enumerator: Failed to scan /sys/class: %m");
    return result;
}

static int enumerator_scan_devices_tag(cv_device_enumerator *enumerator, const char *tag) {
    const OwnedString path = TRY_NEW(path_join("/run/vorn/tags", tag));
    return visit_folder(path.get(), [&](const dirent *entry) {
        OwnedDevice device;
        // The entries are named by device id. An id whose device is gone is skipped.
        const int r = cv_device_new_from_device_id(Out(device), entry->d_name);
        if (r < 0)
            return r == -ENODEV ? 0 : r;
        // That the entry lies in the tag's folder answers the tag check; the parent filter still
        // has to be asked.
        return add_if_it_matches(enumerator, device.get(), MATCH_SYSNAME | MATCH_PARENT);
    });
}

static int enumerator_scan_devices_tags(cv_device_enumerator *enumerator) {
    int result = 0;
    // A device that is listed under two tags is added once, as the map knows its syspath the
    // second time.
    for (const char *tag : values<const char>(enumerator->match_tag))
        keep_error(result, enumerator_scan_devices_tag(enumerator, tag));
    return result;
}

static int parent_add_child(cv_device_enumerator *enumerator, const char *path, MatchFlags flags) {
    OwnedDevice device;
    const int r = cv_device_new_from_syspath(Out(device), path);
    if (r < 0)
        return r == -ENODEV ? 0 : r; // a folder of attributes
    return add_if_it_matches(enumerator, device.get(), flags);
}

static int parent_crawl_children(cv_device_enumerator *enumerator, const char *path, Set **to_visit) {
    return visit_folder(path, [&](const dirent *entry) {
        // Links are not followed: in /sys they lead to other branches or back up, and the walk
        // would leave the parent's tree or run in circles.
        if (entry->d_type != DT_DIR)
            return 0;
        OwnedString child = TRY_NEW(path_join(path, entry->d_name));
        int result = 0;
        // The name decides only whether the folder itself is added. It is visited in any case,
        // because devices below it may match.
        if (match_sysname(enumerator, entry->d_name))
            keep_error(result, parent_add_child(enumerator, child.get(), MATCH_TAG));
        // The path now belongs to the set, which frees it by path_hash_ops_free if the walk never
        // gets to it.
        keep_error(result, set_ensure_consume(to_visit, &path_hash_ops_free, child.release()));
        return result;
    });
}

static int enumerator_scan_devices_children(cv_device_enumerator *enumerator) {
    int result = 0;
    OwnedSet to_visit;
    for (const char *parent : values<const char>(enumerator->match_parent)) {
        // The parent belongs to its own tree, so it is tried as well; its name hasn't been tested
        // yet, unlike those of the children.
        keep_error(result, parent_add_child(enumerator, parent, MATCH_SYSNAME | MATCH_TAG));
        keep_error(result, parent_crawl_children(enumerator, parent, InOut(to_visit)));
    }
    // Works through the folders without recursion: each round takes one path out, owns it for that
    // round and may put its subfolders in. The order is that of the set, which doesn't matter as
    // the result is sorted later.
    while (const OwnedString path{set_steal_first<char>(to_visit.get())})
        keep_error(result, parent_crawl_children(enumerator, path.get(), InOut(to_visit)));
    return result;
}

static int scan_subsystems_all(cv_device_enumerator *enumerator) {
    int result = 0, r;
    // Modules, buses and drivers are filtered by these fixed subsystem names, so a filter that
    // excludes one spares its whole scan.
    if (match_subsystem(enumerator, "module") &&
        (r = enumerator_scan_dir_and_add_devices(enumerator, "/sys/module/")) < 0)
        result = log_debug_errno(r, "cv-device-enumerator: Failed to scan modules: %m");
    if (match_subsystem(enumerator, "subsystem") &&
        (r = enumerator_scan_dir_and_add_devices(enumerator, "/sys/bus/")) < 0)
        result = log_debug_errno(r, "cv-device-enumerator: Failed to scan subsystems: %m");
    // Passes "drivers" as the subsystem, so that the filter is asked about it and not about the
    // bus. Otherwise a match for "drivers" would reject folders such as /sys/bus/usb.
    if (match_subsystem(enumerator, "drivers") &&
        (r = enumerator_scan_dir(enumerator, "/sys/bus", "drivers/", "drivers")) < 0)
        result = log_debug_errno(r, "cv-device-enumerator: Failed to scan drivers: %m");
    return result;
}

// Scans unless the last scan still holds. Errors don't take back what was found. It is sorted at once: later
// nobody could tell a lack of memory from a lack of devices.
template <typename Scan> static int scan_anew(cv_device_enumerator *enumerator, ScanKind kind, Scan scan) {
    // Both must hold: a scan of another kind with the same filters has filled the map with other
    // devices.
    if (enumerator->scan_uptodate && enumerator->scanned == kind)
        return 0;
    // Also drops devices that the caller added by hand, so those have to be added after the scan.
    device_enumerator_unref_devices(enumerator);
    enumerator->sorted = false;
    int r = scan();
    keep_error(r, enumerator_sort_devices(enumerator));
    // Set after an error too: the next call of the same kind returns 0 and works with what was
    // found, until a filter changes.
    enumerator->scan_uptodate = true;
    enumerator->scanned = kind;
    return r < 0 ? r : 0;
}

// The shortest way to the devices that can match; false when only a full scan finds them.
static bool scan_by_filter(cv_device_enumerator *enumerator, int *ret) {
    // Tags go first when both filters are set; the scan by tags still checks the parents of each
    // device, so neither filter is lost.
    if (!set_isempty(enumerator->match_tag.get()))
        *ret = enumerator_scan_devices_tags(enumerator);
    else if (enumerator->match_parent)
        *ret = enumerator_scan_devices_children(enumerator);
    else
        return false;
    return true;
}

int device_enumerator_scan_devices(cv_device_enumerator *enumerator) {
    check(enumerator);
    return scan_anew(enumerator, ScanKind::Devices, [&] {
        int r;
        return scan_by_filter(enumerator, &r) ? r : enumerator_scan_devices_all(enumerator);
    });
}

int device_enumerator_scan_subsystems(cv_device_enumerator *enumerator) {
    check(enumerator);
    return scan_anew(enumerator, ScanKind::Subsystems, [&] { return scan_subsystems_all(enumerator); });
}

int device_enumerator_scan_devices_and_subsystems(cv_device_enumerator *enumerator) {
    check(enumerator);
    return scan_anew(enumerator, ScanKind::All, [&] {
        int r;
        // The ways by tag or parent replace both full scans, not only that of the devices.
        if (scan_by_filter(enumerator, &r))
            return r;
        r = enumerator_scan_devices_all(enumerator);
        keep_error(r, scan_subsystems_all(enumerator));
        return r;
    });
}

// Iteration.

cv_device *device_enumerator_get_first(cv_device_enumerator *enumerator) {
    check(enumerator);
    // Doesn't scan by itself: before the first scan, or after a filter changed, there is nothing
    // to give. Devices added since the last sort are put in their places here.
    if (!enumerator->scan_uptodate || enumerator_sort_devices(enumerator) < 0)
        return nullptr;
    enumerator->current_device_index = 0;
    return enumerator->n_devices > 0 ? enumerator->devices[0] : nullptr;
}

cv_device *device_enumerator_get_next(cv_device_enumerator *enumerator) {
    check(enumerator);
    // A filter change or an added device in the middle of an iteration ends it; it has to start
    // again from the first device. Adding 1 on the left keeps the test right for an empty list,
    // where n_devices - 1 would wrap round.
    if (!enumerator->scan_uptodate || !enumerator->sorted ||
        enumerator->current_device_index + 1 >= enumerator->n_devices)
        return nullptr;
    return enumerator->devices[++enumerator->current_device_index];
}

cv_device *cv_device_enumerator_get_device_first(cv_device_enumerator *enumerator) {
    check_return(enumerator, nullptr);
    // The scan does nothing while the last one holds, so going back to the start is cheap.
    return device_enumerator_scan_devices(enumerator) < 0 ? nullptr : device_enumerator_get_first(enumerator);
}

cv_device *cv_device_enumerator_get_device_next(cv_device_enumerator *enumerator) {
    check_return(enumerator, nullptr);
    // After a scan of subsystems, or of both, the array isn't a list of devices alone, so this
    // iteration stops.
    return enumerator->scanned == ScanKind::Devices ? device_enumerator_get_next(enumerator) : nullptr;
}

cv_device *cv_device_enumerator_get_subsystem_first(cv_device_enumerator *enumerator) {
    check_return(enumerator, nullptr);
    return device_enumerator_scan_subsystems(enumerator) < 0 ? nullptr
                                                             : device_enumerator_get_first(enumerator);
}

cv_device *cv_device_enumerator_get_subsystem_next(cv_device_enumerator *enumerator) {
    check_return(enumerator, nullptr);
    return enumerator->scanned == ScanKind::Subsystems ? device_enumerator_get_next(enumerator) : nullptr;
}

cv_device **device_enumerator_get_devices(cv_device_enumerator *enumerator, size_t *ret_count) {
    check(enumerator && ret_count);
    // The count is left unset when null is returned here. The array stays the enumerator's and is
    // replaced by the next sort or scan, so callers must not free it or keep it across those.
    if (!enumerator->scan_uptodate || enumerator_sort_devices(enumerator) < 0)
        return nullptr;
    *ret_count = enumerator->n_devices;
    return enumerator->devices;
}
