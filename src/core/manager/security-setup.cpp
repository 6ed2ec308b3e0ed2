/*
 * Loads the policies of SELinux, SMACK and IMA into the kernel, each through its own setup
 * function. SELinux goes through libselinux, while the other two are fed by writing text from
 * files under /etc into interface files of the kernel. Missing kernel support or a missing policy
 * is logged and ends the setup with 0, and a negative result is kept for the few failures that the
 * caller has to hear of. The SELinux and SMACK setups set *loaded_policy to true at their end and
 * otherwise leave it untouched, so the caller has to initialise it.
 */
#include "core/manager/security-setup.h"

#include "basic/files/directory-entries.h"
#include "basic/files/line-reading.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/system/system-facts.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/result.h"
#include "shared/labels/selinux-labels.h"

#include <selinux/selinux.h>
#include <string.h>
#include <unistd.h>

// ---- SELinux ----

static int discard(int, const char *, ...) { return 0; }

// Before the first policy load a process carries the label "kernel", so another label means that
// an earlier stage has loaded a policy. If the label can't be read, this counts as no policy.
static bool policy_is_active() {
    OwnedLabel label;
    return getcon_raw(Out(label)) >= 0 && !streq(label.get(), "kernel");
}

// The manager itself was started before there was a policy.
static void enter_own_domain() {
    OwnedLabel label;
    const int r = mac_selinux_get_create_label_from_exe("/usr/lib/corvane/corvane", Out(label));
    // Finding no label for the binary isn't an error: the manager then stays in the domain it has.
    // The outcome is only remembered here, because the caller has closed the log and it is
    // reopened on the next line.
    const bool failed = r >= 0 && label && setcon_raw(label.get()) < 0;
    log_open();
    if (r < 0)
        log_error("Failed to compute init label, ignoring.");
    else if (failed)
        log_error("Failed to transition into init label '%s', ignoring.", label.get());
}

int mac_selinux_setup(bool *loaded_policy) {
    check(loaded_policy);
    selinux_callback callback;
    callback.func_log = discard;
    selinux_set_callback(SELINUX_CB_LOG, callback);
    // An initrd without an SELinux directory leaves the whole matter to the system that is started
    // later.
    if (in_initrd() && access(selinux_path(), F_OK) < 0)
        return 0;

    // Has to be asked before the load. The answer decides below whether a failure can be survived.
    const bool was_active = policy_is_active();
    // From here both ways out must open the log again: enter_own_domain() does it after a
    // successful load, and the failure path does it itself.
    log_close(); // the policy may not let us keep it open
    const usec_t begin = now(CLOCK_MONOTONIC);
    int enforce = 0;
    // Besides loading, the call stores the wanted mode in enforce, also when it fails, and the
    // failure path relies on that.
    if (selinux_init_load_policy(&enforce) == 0) {
        mac_selinux_retest();
        enter_own_domain();
        log_info("Successfully loaded SELinux policy in %s.",
                 timespan_text(now(CLOCK_MONOTONIC) - begin, 0).text);
        *loaded_policy = true;
        return 0;
    }
    log_open();
    // Only enforcing mode without an older policy is fatal. With enforce at 1 and a policy from an
    // earlier stage there is a warning and the old one stays in force; with enforce at 0 there is
    // just a debug message.
    if (enforce > 0 && !was_active)
        return log_struct_errno(LOG_EMERG, synthetic_errno(EIO),
                                LOG_MESSAGE("Failed to load SELinux policy :%m"),
                                "MESSAGE_ID=658a67adc1c940b3b3316e7e8628834a");
    if (enforce > 0)
        log_warning("Failed to load new SELinux policy. Continuing with old policy.");
    else
        log_debug("Unable to load SELinux policy. Ignoring.");
    return 0;
}

// ---- SMACK: files of rules, each line of which the kernel takes in one write ----

static constexpr int NOT_IN_KERNEL = -ENOENT,
                     NO_RULES = ENOENT; // what a step may end with besides 0 and errors

// A missing interface is reported without a message as NOT_IN_KERNEL, so that the caller can word
// it for its own feature. Other errors are logged here and come back negative.
static int open_interface(const char *path, int access_mode, OwnedFd &ret) {
    ret.reset(open(path, access_mode | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (ret)
        return 0;
    return errno == ENOENT ? NOT_IN_KERNEL : log_warning_errno(errno, "Failed to open '%s': %m", path);
}

// The kernel takes a write as one complete rule, so a short write isn't continued: the rest would
// be read as a rule of its own. If 12 of 20 bytes are taken, the result is -EIO.
static int write_whole(int fd, const void *data, size_t size) {
    const ssize_t n = write(fd, data, size);
    return n < 0 ? -errno : static_cast<size_t>(n) == size ? 0 : -EIO;
}

// Only the first character counts: "; x" is left out, while the same text after a blank is passed
// on.
static bool is_rule(const char *line) { return *line && !strchr("#;", *line); }

// Calls for each line of each rule file. What it returns is the result of the first that failed; after a
// positive result the rest of the file is left out.
template <typename Take> static int for_each_rule(const char *path, size_t line_max, const Take &take) {
    const OwnedDirectory directory(opendir(path));
    if (!directory) {
        if (errno != ENOENT)
            log_warning_errno(errno, "Failed to opendir '%s': %m", path);
        // The errno is returned positive. A missing directory thus equals NO_RULES and stays
        // distinct from NOT_IN_KERNEL, which is the same number with a minus sign.
        return errno;
    }
    int result = 0;
    // Keeps the first result that isn't 0: after 0, -EINVAL and -EIO the walk ends with -EINVAL.
    const auto note = [&](int r) {
        if (result == 0)
            result = r;
    };
    while (const dirent *entry = readdir_no_dot(directory.get())) {
        if (!dirent_is_file(entry))
            continue;
        const int fd = openat(dirfd(directory.get()), entry->d_name, O_RDONLY | O_CLOEXEC);
        OwnedStream f;
        int r = fd < 0 ? -errno : fdopen_unlocked(fd, "r", Out(f));
        if (r < 0) {
            note(log_warning_errno(r, "Failed to open \"%s/%s\": %m", path, entry->d_name));
            // A file that can't be opened doesn't keep the others from being loaded, but its error
            // becomes the result if it is the first.
            continue;
        }
        for (OwnedString line;;) {
            r = read_line_full(f.get(), line_max, ReadLineFlags(), Out(line));
            // A read error ends the whole walk at once and replaces a result noted before.
            if (r < 0)
                return log_error_errno(r, "Failed to read line from '%s': %m", entry->d_name);
            if (r == 0)
                break;
            // The callback decides by this flag whether the current file is given up; the next
            // file is read in either case.
            bool stop = false;
            if (is_rule(line.get()))
                note(take(line.get(), entry->d_name, stop));
            if (stop)
                break;
        }
    }
    return result;
}

// Both interfaces are opened before the rules are looked for, so a kernel without SMACK is
// recognised even where there is no rules directory. The callback leaves the stop flag alone:
// after a failed write the remaining lines are still tried.
static int write_access_rules() {
    static constexpr char load[] = "/sys/fs/smackfs/load2", change[] = "/sys/fs/smackfs/change-rule";
    OwnedFd load_fd, change_fd;
    TRY(open_interface(load, O_RDWR, load_fd));
    TRY(open_interface(change, O_RDWR, change_fd));
    return for_each_rule("/etc/smack/accesses.d/", 255, [&](const char *line, const char *file, bool &) {
        OwnedStrings words;
        const int n = strv_split(Out(words), line); // who, what, how, and how not
        // A line with too few words is logged and counts as success, so one typo doesn't make the
        // whole load fail.
        if (n < 3) {
            log_error("Failed to parse rule '%s' in '%s', ignoring.", line, file);
            return 0;
        }
        // The words are only counted, the line is written as it stands. "a b rw" has three words
        // and goes to load2; "a b r w" has four and goes to change-rule.
        const bool changes = n > 3;
        const int r = write_whole(changes ? change_fd.get() : load_fd.get(), line, strlen(line));
        return r < 0 ? log_error_errno(r, "Failed to write '%s' to '%s' in '%s': %m", line,
                                       changes ? change : load, file)
                     : 0;
    });
}

// Unlike with the access rules, a failed write gives up the rest of that file. The files after it
// are still written, and the first error is returned.
static int write_lines(const char *rules, const char *interface, int access_mode) {
    OwnedFd fd;
    TRY(open_interface(interface, access_mode, fd));
    return for_each_rule(rules, 255, [&](const char *line, const char *file, bool &stop) {
        const int r = write_whole(fd.get(), line, strlen(line));
        stop = r < 0;
        return r < 0 ? log_error_errno(r, "Failed to write '%s' to '%s' in '%s': %m", line, interface, file)
                     : 0;
    });
}

// Gathers the labels of all lines and hands them over in a single write, since the kernel takes
// the list as a whole. The lines "a", "# x" and "b c" become "a b c".
static int write_onlycap_list() {
    static constexpr char list[] = "/etc/smack/onlycap", interface[] = "/sys/fs/smackfs/onlycap";
    const OwnedStream f(fopen(list, "re"));
    if (!f) {
        if (errno == ENOENT)
            return NO_RULES;
        return log_warning_errno(errno, "Failed to read '%s': %m", list);
    }
    OwnedString labels;
    for (OwnedString line;;) {
        const int r = read_line_full(f.get(), 1024 * 1024, ReadLineFlags(), Out(line));
        if (r < 0)
            return log_error_errno(r, "Failed to read line from %s: %m", list);
        if (r == 0)
            break;
        if (is_rule(line.get()) && !strextend_with_separator(InOut(labels), " ", line.get()))
            return log_oom();
    }
    // Without a label nothing is opened or written, so the list in the kernel stays as it is.
    if (!labels)
        return 0;
    OwnedFd fd;
    TRY(open_interface(interface, O_WRONLY, fd));
    // The terminating zero byte is sent too, so a write that takes all but this byte counts as
    // short.
    const int r = write_whole(fd.get(), labels.get(), strlen(labels.get()) + 1);
    return r < 0 ? log_error_errno(r, "Failed to write onlycap list(%s) to '%s': %m", labels.get(), interface)
                 : 0;
}

// The access rules decide whether the rest is tried at all: if they are missing or fail, the
// function ends with 0. Later rule files that fail only cause a warning, and a missing interface
// for them ends the setup before *loaded_policy is set.
int mac_smack_setup(bool *loaded_policy) {
    check(loaded_policy);
    int r = write_access_rules();
    if (r == NOT_IN_KERNEL) {
        log_debug("Smack is not enabled in the kernel.");
        return 0;
    }
    if (r == NO_RULES) {
        log_debug("Smack access rules directory '/etc/smack/accesses.d/' not found");
        return 0;
    }
    if (r != 0) {
        log_warning_errno(r, "Failed to load Smack access rules, ignoring: %m");
        return 0;
    }
    log_info("Successfully loaded Smack policies.");

    r = write_lines("/etc/smack/cipso.d/", "/sys/fs/smackfs/cipso2", O_RDWR);
    if (r == NOT_IN_KERNEL) {
        log_debug("Smack/CIPSO is not enabled in the kernel.");
        return 0;
    }
    if (r == NO_RULES)
        log_debug("Smack/CIPSO access rules directory '/etc/smack/cipso.d/' not found");
    else if (r != 0)
        log_warning_errno(r, "Failed to load Smack/CIPSO access rules, ignoring: %m");
    else
        log_info("Successfully loaded Smack/CIPSO policies.");

    r = write_lines("/etc/smack/netlabel.d/", "/sys/fs/smackfs/netlabel", O_WRONLY);
    if (r == NOT_IN_KERNEL) {
        log_debug("Smack/CIPSO is not enabled in the kernel.");
        return 0;
    }
    if (r == NO_RULES)
        log_debug("Smack network host rules directory '/etc/smack/netlabel.d/' not found");
    else if (r != 0)
        log_warning_errno(r, "Failed to load Smack network host rules: %m, ignoring.");
    else
        log_info("Successfully loaded Smack network host rules.");

    // Comes last because, once the list is in force, only processes with a listed label keep their
    // SMACK capabilities, which writing rules needs. It is the one step whose failure is returned
    // to the caller.
    r = write_onlycap_list();
    if (r == NOT_IN_KERNEL)
        log_debug("Smack is not enabled in the kernel.");
    else if (r == NO_RULES)
        log_debug("Smack onlycap list file '/etc/smack/onlycap' not found");
    else if (r < 0)
        return log_struct_errno(LOG_EMERG, r, LOG_MESSAGE("Failed to write Smack onlycap list: %m"),
                                "MESSAGE_ID=d67fa9f847aa4b048a2ae33535331adb");
    else
        log_info("Successfully wrote Smack onlycap list.");
    *loaded_policy = true;
    return 0;
}

// ---- IMA ----

static constexpr char ima_policy[] = "/etc/ima/ima-policy",
                      ima_interface[] = "/sys/kernel/security/ima/policy";

static int open_ima(OwnedFd &ret) {
    ret.reset(open(ima_interface, O_WRONLY | O_CLOEXEC));
    return ret ? 0
               : log_error_errno(errno, "Failed to open the IMA kernel interface %s, ignoring: %m",
                                 ima_interface);
}

// Returns 1 when the whole file has been written, 0 when it couldn't be opened, and a negative
// error when a line couldn't be read or written. The caller reports success only for 1.
static int write_ima_lines(int fd) {
    const OwnedStream f(fopen(ima_policy, "re"));
    if (!f) {
        log_warning_errno(errno, "Failed to open the IMA custom policy file %s, ignoring: %m", ima_policy);
        return 0;
    }
    for (unsigned number = 1;; number++) {
        OwnedString line;
        int r = read_line_full(f.get(), 1024 * 1024, ReadLineFlags(), Out(line));
        if (r < 0)
            return log_error_errno(r, "Failed to read the IMA custom policy file %s: %m", ima_policy);
        if (r == 0)
            return 1;
        // Empty lines are skipped but still counted, so the number in the message matches the
        // file. Comment lines go to the kernel as they are, for is_rule() isn't asked here.
        r = *line.get() ? write_whole(fd, line.get(), strlen(line.get())) : 0;
        if (r < 0)
            return log_error_errno(r, "Failed to load the IMA custom policy file %s%u: %m", ima_policy,
                                   number);
    }
}

int ima_setup() {
    if (access("/sys/kernel/security/ima", F_OK) < 0) {
        log_debug_errno(errno, "IMA support is disabled in the kernel, ignoring: %m");
        return 0;
    }
    // The order of these checks picks the message: first the kernel's support, then whether the
    // interface can still be written, and last whether there is a policy file. None of them is an
    // error for the caller.
    if (access(ima_interface, W_OK) < 0) {
        log_warning_errno(errno, "Another IMA custom policy has already been loaded, ignoring: %m");
        return 0;
    }
    if (access(ima_policy, F_OK) < 0) {
        log_debug_errno(errno, "No IMA custom policy file %s, ignoring: %m", ima_policy);
        return 0;
    }
    OwnedFd fd;
    if (open_ima(fd) < 0)
        return 0;
    // A kernel that can, reads the file itself.
    if (write(fd.get(), ima_policy, strlen(ima_policy)) <= 0) {
        if (open_ima(fd) < 0 || TRY(write_ima_lines(fd.get())) == 0)
            return 0;
    }
    log_info("Successfully loaded the IMA custom policy %s.", ima_policy);
    return 0;
}

int mac_apparmor_setup() { return 0; }
