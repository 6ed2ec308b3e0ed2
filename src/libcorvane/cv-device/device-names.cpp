/*
 * Leads from a device number to a node's path or an open descriptor, compares two nodes, and makes
 * texts fit for names. A number says nothing without the node's type, so the mode goes along with
 * it everywhere. Returned paths are copies that the caller frees, because the device record they
 * come from ends with the function.
 */
#include "libcorvane/cv-device/device-names.h"

#include "basic/files/device-paths.h"
#include "basic/io/descriptor.h"
#include "basic/text/text-edit.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-device/device-record.h"

#include <initializer_list>
#include <sys/stat.h>

int devname_from_devnum(mode_t mode, dev_t devnum, char **ret) {
    check(ret);
    if (devnum == 0)
        return device_path_make_inaccessible(mode, ret);
    OwnedDevice device;
    const char *devname;
    TRY(device_new_from_mode_and_devnum(Out(device), mode, devnum));
    TRY(cv_device_get_devname(device.get(), &devname));
    *ret = TRY_NEW(copy_text(devname)).release();
    return 0;
}

int device_open_from_devnum(mode_t mode, dev_t devnum, int flags, char **ret_devname) {
    OwnedDevice device;
    TRY(device_new_from_mode_and_devnum(Out(device), mode, devnum));
    // Opened before the name is copied. If that copy fails, the owner closes the descriptor again.
    OwnedFd fd(TRY(cv_device_open(device.get(), flags)));
    if (ret_devname) {
        const char *devname;
        TRY(cv_device_get_devname(device.get(), &devname));
        *ret_devname = TRY_NEW(copy_text(devname)).release();
    }
    return fd.release();
}

int devnode_same(const char *a, const char *b) {
    check(a && b);
    if (!valid_device_node_path(a) || !valid_device_node_path(b))
        return -EINVAL;
    struct stat status_a, status_b;
    if (stat(a, &status_a) < 0 || stat(b, &status_b) < 0)
        return -errno;
    for (const mode_t mode : {status_a.st_mode, status_b.st_mode})
        if (!S_ISBLK(mode) && !S_ISCHR(mode))
            return -ENODEV;
    // Block device 8:0 and character device 8:0 have nothing in common, so equal numbers alone
    // don't count.
    return (status_a.st_mode & S_IFMT) == (status_b.st_mode & S_IFMT) && status_a.st_rdev == status_b.st_rdev;
}

static bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

size_t vorn_replace_whitespace(const char *text, char *out, size_t length) {
    check(text && out);
    size_t written = 0;
    bool gap = false;
    // A gap is written only once another character follows, which drops whitespace at the end: "
    // a  b " with length 7 gives "a_b" and 3. The writing position never overtakes the reading
    // one, so both may be the same buffer. It needs length + 1 bytes.
    for (size_t i = strspn(text, WHITESPACE); i < length && written < length && text[i]; i++) {
        if (is_blank(text[i])) {
            gap = true;
            continue;
        }
        if (gap) {
            if (written + 1 >= length) // no room for both
                break;
            out[written++] = '_';
            gap = false;
        }
        out[written++] = text[i];
    }
    out[written] = 0;
    return written;
}

size_t vorn_replace_chars(char *text, const char *extra) {
    check(text);
    size_t replaced = 0;
    for (char *at = text; *at;) {
        const int length = utf8_encoded_valid_unichar(at, SIZE_MAX);
        if (allow_listed_char_for_devnode(*at, extra)) {
            at++;
        } else if (at[0] == '\\' && at[1] == 'x') { // escaped already
            // Only the two characters of the prefix are skipped. The digits after it are judged
            // like other text.
            at += 2;
        } else if (length > 1) {
            // The whole character is stepped over, so its later bytes aren't judged alone. What is
            // left for the last branch is a single byte, plain or invalid.
            at += length;
        } else {
            *at = is_blank(*at) && extra && strchr(extra, ' ') ? ' ' : '_';
            at++;
            replaced++;
        }
    }
    return replaced;
}
