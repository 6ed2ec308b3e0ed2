// What a monitor listens for. The kernel drops most of the rest before it is read.
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-match.h"
#include "libcorvane/cv-device/device-message.h"
#include "libcorvane/cv-device/device-monitor-record.h"

#include <linux/filter.h>
#include <stddef.h>

int cv_device_monitor_filter_add_match_subsystem_devtype(cv_device_monitor *m, const char *subsystem,
                                                         const char *devtype) {
    check_return(m, -EINVAL);
    check_return(subsystem, -EINVAL);
    OwnedString key = TRY_NEW(copy_text(subsystem)), value;
    if (devtype)
        value = TRY_NEW(copy_text(devtype));
    // Keys are told apart by their addresses, so that a subsystem can have several types.
    TRY(hashmap_ensure_put(InOut(m->subsystem_filter), &trivial_hash_ops_free_free, key.get(), value.get()));
    (void) key.release();
    (void) value.release();
    m->filter_uptodate = false;
    return 1;
}

int cv_device_monitor_filter_add_match_tag(cv_device_monitor *m, const char *tag) {
    check_return(m, -EINVAL);
    check_return(tag, -EINVAL);
    const int r = TRY(set_put_strdup(InOut(m->tag_filter), tag));
    if (r > 0)
        m->filter_uptodate = false;
    return r;
}

int cv_device_monitor_filter_add_match_sysattr(cv_device_monitor *m, const char *sysattr, const char *value,
                                               int match) {
    check_return(m, -EINVAL);
    check_return(sysattr, -EINVAL);
    return update_match_strv(InOut(match ? m->match_sysattr : m->nomatch_sysattr), sysattr, value, true);
}

int cv_device_monitor_filter_add_match_parent(cv_device_monitor *m, cv_device *device, int match) {
    check_return(m, -EINVAL);
    check_return(device, -EINVAL);
    const char *syspath;
    TRY(cv_device_get_syspath(device, &syspath));
    return set_put_strdup(InOut(match ? m->match_parent : m->nomatch_parent), syspath);
}

namespace {

// A program for the kernel's socket filter. It reads words at fixed places, big-endian.
class FilterProgram {
public:
    void load(size_t offset) { add(BPF_LD | BPF_W | BPF_ABS, static_cast<uint32_t>(offset)); }
    void mask(uint32_t bits) { add(BPF_ALU | BPF_AND | BPF_K, bits); }
    void accept() { add(BPF_RET | BPF_K, UINT32_MAX); }
    void drop() { add(BPF_RET | BPF_K, 0); }
    // Leaves out some of the instructions that follow.
    void skip_if_equal(uint32_t value, size_t when_equal, size_t when_not) {
        add(BPF_JMP | BPF_JEQ | BPF_K, value, static_cast<uint8_t>(when_equal),
            static_cast<uint8_t>(when_not));
    }

    int attach(int socket) {
        if (count_ > SIZE)
            return -E2BIG;
        const sock_fprog program = {.len = static_cast<unsigned short>(count_), .filter = instructions_};
        return setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) < 0 ? -errno : 0;
    }

private:
    static constexpr size_t SIZE = 512;

    void add(uint16_t code, uint32_t value, uint8_t when_true = 0, uint8_t when_false = 0) {
        if (count_ < SIZE)
            instructions_[count_] = {code, when_true, when_false, value};
        count_++;
    }

    sock_filter instructions_[SIZE];
    size_t count_ = 0;
};

constexpr size_t TAG_INSTRUCTIONS = 6;
constexpr size_t TAGS_MAX = 43; // behind the last of them lies the farthest place that a jump reaches

} // namespace

// Goes on when the device can have one of the tags.
static void test_tags(FilterProgram &program, const Set *tags) {
    size_t to_come = set_size(tags);
    for (const char *tag : values<const char>(tags)) {
        const uint64_t bits = string_bloom64(tag);
        const uint32_t high = static_cast<uint32_t>(bits >> 32), low = static_cast<uint32_t>(bits);
        to_come--;
        program.load(offsetof(DeviceMessageHead, tag_bloom_high));
        program.mask(high);
        program.skip_if_equal(high, 0, 3);
        program.load(offsetof(DeviceMessageHead, tag_bloom_low));
        program.mask(low);
        program.skip_if_equal(low, 1 + to_come * TAG_INSTRUCTIONS, 0);
    }
    program.drop();
}

static void test_subsystems(FilterProgram &program, const Hashmap *subsystems) {
    for (const auto &[subsystem, devtype] : entries<const char, const char>(subsystems)) {
        program.load(offsetof(DeviceMessageHead, subsystem_hash));
        program.skip_if_equal(string_hash32(subsystem), 0, devtype ? 3 : 1);
        if (devtype) {
            program.load(offsetof(DeviceMessageHead, devtype_hash));
            program.skip_if_equal(string_hash32(devtype), 0, 1);
        }
        program.accept();
    }
    program.drop();
}

static int attach_filter(cv_device_monitor *m, bool by_tag) {
    FilterProgram program;
    program.load(offsetof(DeviceMessageHead, magic));
    program.skip_if_equal(DEVICE_MESSAGE_MAGIC, 1, 0);
    program.accept(); // in another form, which is judged after reading
    if (by_tag)
        test_tags(program, m->tag_filter.get());
    if (!hashmap_isempty(m->subsystem_filter.get()))
        test_subsystems(program, m->subsystem_filter.get());
    program.accept();
    return program.attach(m->socket.get());
}

int cv_device_monitor_filter_update(cv_device_monitor *m) {
    check_return(m, -EINVAL);
    if (m->filter_uptodate)
        return 0;
    const bool by_subsystem = !hashmap_isempty(m->subsystem_filter.get());
    const size_t n_tags = set_size(m->tag_filter.get());
    if (m->address.nl_groups != MONITOR_GROUP_KERNEL && (by_subsystem || n_tags > 0)) {
        // Tags are judged again after reading, so the program may do without them.
        int r = n_tags > 0 && n_tags <= TAGS_MAX ? attach_filter(m, true) : -E2BIG;
        if (r == -E2BIG)
            r = attach_filter(m, false);
        TRY(r);
    }
    m->filter_uptodate = true;
    return 0;
}

int cv_device_monitor_filter_remove(cv_device_monitor *m) {
    check_return(m, -EINVAL);
    m->subsystem_filter.reset();
    m->tag_filter.reset();
    m->match_sysattr.reset();
    m->nomatch_sysattr.reset();
    m->match_parent.reset();
    m->nomatch_parent.reset();
    const int unused = 0;
    if (setsockopt(m->socket.get(), SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused) < 0 &&
        errno != ENOENT) // there was none
        return -errno;
    m->filter_uptodate = true;
    return 0;
}
