#include "libcorvane/cv-bus/bus-creds.h"

#include "basic/cgroup/placement.h"
#include "basic/files/file-reading.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/audit-session.h"
#include "basic/process/last-capability.h"
#include "basic/process/process-facts.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/binary-text.h"
#include "basic/text/label-text.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "libcorvane/cv-bus/bus-message.h"

#include <unistd.h>

constexpr uint64_t CREDS_FROM_CGROUP = CV_BUS_CREDS_CGROUP | CV_BUS_CREDS_UNIT | CV_BUS_CREDS_SLICE |
                                       CV_BUS_CREDS_USER_UNIT | CV_BUS_CREDS_USER_SLICE |
                                       CV_BUS_CREDS_SESSION | CV_BUS_CREDS_OWNER_UID;
constexpr uint64_t CREDS_CAPABILITIES = CV_BUS_CREDS_EFFECTIVE_CAPS | CV_BUS_CREDS_PERMITTED_CAPS |
                                        CV_BUS_CREDS_INHERITABLE_CAPS | CV_BUS_CREDS_BOUNDING_CAPS;
constexpr uint64_t CREDS_UIDS = CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID | CV_BUS_CREDS_SUID | CV_BUS_CREDS_FSUID;
constexpr uint64_t CREDS_GIDS = CV_BUS_CREDS_GID | CV_BUS_CREDS_EGID | CV_BUS_CREDS_SGID | CV_BUS_CREDS_FSGID;
constexpr uint64_t CREDS_FROM_STATUS =
    CV_BUS_CREDS_PPID | CREDS_UIDS | CREDS_GIDS | CV_BUS_CREDS_SUPPLEMENTARY_GIDS | CREDS_CAPABILITIES;
constexpr uint64_t CREDS_NOT_FROM_PROC = CV_BUS_CREDS_PID | CV_BUS_CREDS_TID | CV_BUS_CREDS_UNIQUE_NAME |
                                         CV_BUS_CREDS_WELL_KNOWN_NAMES | CV_BUS_CREDS_DESCRIPTION |
                                         CV_BUS_CREDS_AUGMENT;

static size_t words_in_capability_set() { return cap_last_cap() / 32 + 1; }

// ---- Life ----

cv_bus_creds *bus_creds_new(void) {
    auto *c = allocate_zeroed<cv_bus_creds>();
    if (c) {
        c->allocated = true;
        c->n_ref = 1;
    }
    return c;
}

void bus_creds_done(cv_bus_creds *c) {
    for (char *text : {c->session, c->unit, c->user_unit, c->slice, c->user_slice, c->unescaped_description})
        free(text);
    free(c->supplementary_gids);
    strv_free(c->cmdline_array);
    strv_free(c->well_known_names);
}

static cv_bus_message *message_around(cv_bus_creds *c) {
    return reinterpret_cast<cv_bus_message *>(reinterpret_cast<char *>(c) - offsetof(cv_bus_message, creds));
}

cv_bus_creds *cv_bus_creds_ref(cv_bus_creds *c) {
    if (!c)
        return nullptr;
    if (c->allocated) {
        check(c->n_ref > 0);
        ++c->n_ref;
    } else
        cv_bus_message_ref(message_around(c));
    return c;
}

cv_bus_creds *cv_bus_creds_unref(cv_bus_creds *c) {
    if (!c)
        return nullptr;
    if (!c->allocated) {
        cv_bus_message_unref(message_around(c));
        return nullptr;
    }
    check(c->n_ref > 0);
    if (--c->n_ref > 0)
        return nullptr;
    bus_creds_done(c);
    for (char *text : {c->comm, c->tid_comm, c->exe, c->cmdline, c->cgroup, c->cgroup_root, c->tty, c->label,
                       c->unique_name, c->description})
        free(text);
    free(c->capability);
    free(c);
    return nullptr;
}

// ---- Getters ----

uint64_t cv_bus_creds_get_mask(const cv_bus_creds *c) { return c ? c->mask : 0; }
uint64_t cv_bus_creds_get_augmented_mask(const cv_bus_creds *c) { return c ? c->augmented : 0; }

#define KNOWN(c, ret, bit)                                                                                   \
    check_return(c, -EINVAL);                                                                                \
    check_return(ret, -EINVAL);                                                                              \
    if (!(c->mask & (bit)))                                                                                  \
    return -ENODATA

template <typename Value>
static int get_field(cv_bus_creds *c, uint64_t bit, Value cv_bus_creds::*field, auto *ret) {
    KNOWN(c, ret, bit);
    *ret = c->*field;
    return 0;
}

#define FIELD_GETTER(name, Type, BIT)                                                                        \
    int cv_bus_creds_get_##name(cv_bus_creds *c, Type *ret) {                                                \
        return get_field(c, BIT, &cv_bus_creds::name, ret);                                                  \
    }
FIELD_GETTER(pid, pid_t, CV_BUS_CREDS_PID)
FIELD_GETTER(tid, pid_t, CV_BUS_CREDS_TID)
FIELD_GETTER(uid, uid_t, CV_BUS_CREDS_UID)
FIELD_GETTER(euid, uid_t, CV_BUS_CREDS_EUID)
FIELD_GETTER(suid, uid_t, CV_BUS_CREDS_SUID)
FIELD_GETTER(fsuid, uid_t, CV_BUS_CREDS_FSUID)
FIELD_GETTER(gid, gid_t, CV_BUS_CREDS_GID)
FIELD_GETTER(egid, gid_t, CV_BUS_CREDS_EGID)
FIELD_GETTER(sgid, gid_t, CV_BUS_CREDS_SGID)
FIELD_GETTER(fsgid, gid_t, CV_BUS_CREDS_FSGID)
FIELD_GETTER(comm, const char *, CV_BUS_CREDS_COMM)
FIELD_GETTER(tid_comm, const char *, CV_BUS_CREDS_TID_COMM)
FIELD_GETTER(cgroup, const char *, CV_BUS_CREDS_CGROUP)
FIELD_GETTER(unique_name, const char *, CV_BUS_CREDS_UNIQUE_NAME)
#undef FIELD_GETTER

int cv_bus_creds_get_selinux_context(cv_bus_creds *c, const char **ret) {
    return get_field(c, CV_BUS_CREDS_SELINUX_CONTEXT, &cv_bus_creds::label, ret);
}

int cv_bus_creds_get_ppid(cv_bus_creds *c, pid_t *ret) {
    KNOWN(c, ret, CV_BUS_CREDS_PPID);
    if (c->ppid == 0)
        return -ENXIO;
    *ret = c->ppid;
    return 0;
}

int cv_bus_creds_get_supplementary_gids(cv_bus_creds *c, const gid_t **ret) {
    KNOWN(c, ret, CV_BUS_CREDS_SUPPLEMENTARY_GIDS);
    *ret = c->supplementary_gids;
    return static_cast<int>(c->n_supplementary_gids);
}

static int get_text_or_none(cv_bus_creds *c, uint64_t bit, char *cv_bus_creds::*field, const char **ret) {
    KNOWN(c, ret, bit);
    if (!(c->*field))
        return -ENXIO;
    *ret = c->*field;
    return 0;
}
int cv_bus_creds_get_exe(cv_bus_creds *c, const char **ret) {
    return get_text_or_none(c, CV_BUS_CREDS_EXE, &cv_bus_creds::exe, ret);
}
int cv_bus_creds_get_tty(cv_bus_creds *c, const char **ret) {
    return get_text_or_none(c, CV_BUS_CREDS_TTY, &cv_bus_creds::tty, ret);
}

int cv_bus_creds_get_cmdline(cv_bus_creds *c, char ***ret) {
    KNOWN(c, ret, CV_BUS_CREDS_CMDLINE);
    if (!c->cmdline)
        return -ENXIO;
    if (!c->cmdline_array) {
        c->cmdline_array = strv_parse_nulstr_full(c->cmdline, c->cmdline_size, false);
        if (!c->cmdline_array)
            return -ENOMEM;
    }
    *ret = c->cmdline_array;
    return 0;
}

// Found in the path of the control group when somebody asks for the first time.
static int get_from_cgroup(cv_bus_creds *c, uint64_t bit, char *cv_bus_creds::*field,
                           int (*find)(const char *path, char **ret), const char **ret) {
    KNOWN(c, ret, bit);
    if (!(c->*field)) {
        const char *shifted;
        TRY(cg_shift_path(c->cgroup, c->cgroup_root, &shifted));
        TRY(find(shifted, &(c->*field)));
    }
    *ret = c->*field;
    return 0;
}
int cv_bus_creds_get_unit(cv_bus_creds *c, const char **ret) {
    return get_from_cgroup(c, CV_BUS_CREDS_UNIT, &cv_bus_creds::unit, cg_path_get_unit, ret);
}
int cv_bus_creds_get_user_unit(cv_bus_creds *c, const char **ret) {
    return get_from_cgroup(c, CV_BUS_CREDS_USER_UNIT, &cv_bus_creds::user_unit, cg_path_get_user_unit, ret);
}
int cv_bus_creds_get_slice(cv_bus_creds *c, const char **ret) {
    return get_from_cgroup(c, CV_BUS_CREDS_SLICE, &cv_bus_creds::slice, cg_path_get_slice, ret);
}
int cv_bus_creds_get_user_slice(cv_bus_creds *c, const char **ret) {
    return get_from_cgroup(c, CV_BUS_CREDS_USER_SLICE, &cv_bus_creds::user_slice, cg_path_get_user_slice,
                           ret);
}
int cv_bus_creds_get_session(cv_bus_creds *c, const char **ret) {
    return get_from_cgroup(c, CV_BUS_CREDS_SESSION, &cv_bus_creds::session, cg_path_get_session, ret);
}

int cv_bus_creds_get_owner_uid(cv_bus_creds *c, uid_t *ret) {
    KNOWN(c, ret, CV_BUS_CREDS_OWNER_UID);
    const char *shifted;
    TRY(cg_shift_path(c->cgroup, c->cgroup_root, &shifted));
    return cg_path_get_owner_uid(shifted, ret);
}

int cv_bus_creds_get_audit_session_id(cv_bus_creds *c, uint32_t *ret) {
    KNOWN(c, ret, CV_BUS_CREDS_AUDIT_SESSION_ID);
    if (IN_SET(c->audit_session_id, 0u, UINT32_MAX))
        return -ENXIO;
    *ret = c->audit_session_id;
    return 0;
}

int cv_bus_creds_get_audit_login_uid(cv_bus_creds *c, uid_t *ret) {
    KNOWN(c, ret, CV_BUS_CREDS_AUDIT_LOGIN_UID);
    if (!uid_is_valid(c->audit_login_uid))
        return -ENXIO;
    *ret = c->audit_login_uid;
    return 0;
}

int cv_bus_creds_get_well_known_names(cv_bus_creds *c, char ***ret) {
    static char driver[] = BUS_DRIVER_NAME, local[] = BUS_LOCAL_NAME;
    static char *driver_names[] = {driver, nullptr}, *local_names[] = {local, nullptr};
    KNOWN(c, ret, CV_BUS_CREDS_WELL_KNOWN_NAMES);
    *ret = c->well_known_names_driver  ? driver_names
           : c->well_known_names_local ? local_names
                                       : c->well_known_names;
    return 0;
}

int cv_bus_creds_get_description(cv_bus_creds *c, const char **ret) {
    KNOWN(c, ret, CV_BUS_CREDS_DESCRIPTION);
    if (!c->unescaped_description) {
        c->unescaped_description = bus_label_unescape_n(c->description, strlen(c->description));
        if (!c->unescaped_description)
            return -ENOMEM;
    }
    *ret = c->unescaped_description;
    return 0;
}

static int has_capability(cv_bus_creds *c, uint64_t bit, BusCapabilitySet set, int capability) {
    check_return(c, -EINVAL);
    check_return(capability >= 0, -EINVAL);
    if (!(c->mask & bit))
        return -ENODATA;
    const auto number = static_cast<unsigned>(capability);
    if (number > cap_last_cap())
        return 0;
    return !!(c->capability[set * words_in_capability_set() + number / 32] & (1u << number % 32));
}
int cv_bus_creds_has_effective_cap(cv_bus_creds *c, int capability) {
    return has_capability(c, CV_BUS_CREDS_EFFECTIVE_CAPS, BUS_CAPS_EFFECTIVE, capability);
}
int cv_bus_creds_has_permitted_cap(cv_bus_creds *c, int capability) {
    return has_capability(c, CV_BUS_CREDS_PERMITTED_CAPS, BUS_CAPS_PERMITTED, capability);
}
int cv_bus_creds_has_inheritable_cap(cv_bus_creds *c, int capability) {
    return has_capability(c, CV_BUS_CREDS_INHERITABLE_CAPS, BUS_CAPS_INHERITABLE, capability);
}
int cv_bus_creds_has_bounding_cap(cv_bus_creds *c, int capability) {
    return has_capability(c, CV_BUS_CREDS_BOUNDING_CAPS, BUS_CAPS_BOUNDING, capability);
}

// ---- From /proc ----

static int parse_capabilities(cv_bus_creds *c, BusCapabilitySet set, const char *text) {
    const size_t n_words = words_in_capability_set();
    text = skip_whitespace(text);
    const size_t length = strlen(text);
    if (length % 8 != 0 || length / 8 > n_words)
        return -EINVAL;
    if (!c->capability) {
        c->capability = allocate_zeroed<uint32_t>(n_words * 4);
        if (!c->capability)
            return -ENOMEM;
    }
    uint32_t *word = c->capability + set * n_words + length / 8; // the highest comes first
    for (size_t i = 0; i < length; ++i) {
        const int digit = unhexchar(text[i]);
        if (digit < 0)
            return -EINVAL;
        if (i % 8 == 0)
            *--word = 0;
        *word = *word << 4 | static_cast<uint32_t>(digit);
    }
    return 0;
}

static int parse_gids(cv_bus_creds *c, const char *text) {
    size_t n = 0;
    for (text = skip_whitespace(text); *text; text = skip_whitespace(text)) {
        char *end;
        const unsigned long gid = strtoul(text, &end, 10);
        if (end == text || (*end && !is_whitespace(*end)))
            return -EIO;
        if (!greedy_append(c->supplementary_gids, n, static_cast<gid_t>(gid)))
            return -ENOMEM;
        c->n_supplementary_gids = static_cast<unsigned>(n);
        text = end;
    }
    return 0;
}

// Four ids in a row; those that are wanted go to their fields.
static int parse_ids(cv_bus_creds *c, uint64_t missing, uint64_t first_bit, const char *text,
                     uint32_t *const fields[4]) {
    unsigned long ids[4];
    if (sscanf(text, "%lu %lu %lu %lu", &ids[0], &ids[1], &ids[2], &ids[3]) != 4)
        return -EIO;
    for (unsigned i = 0; i < 4; ++i)
        if (missing & (first_bit << i)) {
            *fields[i] = static_cast<uint32_t>(ids[i]);
            c->mask |= first_bit << i;
        }
    return 0;
}

static int parse_status_line(cv_bus_creds *c, uint64_t missing, const char *line) {
    auto value = [&](uint64_t wanted, const char *key) {
        return missing & wanted ? startswith(line, key) : nullptr;
    };
    if (const char *text = value(CV_BUS_CREDS_PPID, "PPid:")) {
        text = skip_whitespace(text);
        if (streq(text, "0"))
            c->ppid = 0;
        else
            TRY(parse_pid(text, &c->ppid));
        c->mask |= CV_BUS_CREDS_PPID;
    } else if (const char *uids = value(CREDS_UIDS, "Uid:")) {
        uint32_t *const fields[] = {&c->uid, &c->euid, &c->suid, &c->fsuid};
        TRY(parse_ids(c, missing, CV_BUS_CREDS_UID, uids, fields));
    } else if (const char *gids = value(CREDS_GIDS, "Gid:")) {
        uint32_t *const fields[] = {&c->gid, &c->egid, &c->sgid, &c->fsgid};
        TRY(parse_ids(c, missing, CV_BUS_CREDS_GID, gids, fields));
    } else if (const char *groups = value(CV_BUS_CREDS_SUPPLEMENTARY_GIDS, "Groups:")) {
        TRY(parse_gids(c, groups));
        c->mask |= CV_BUS_CREDS_SUPPLEMENTARY_GIDS;
    } else {
        static constexpr struct {
            uint64_t bit;
            const char *key;
            BusCapabilitySet set;
        } sets[] = {
            {CV_BUS_CREDS_EFFECTIVE_CAPS, "CapEff:", BUS_CAPS_EFFECTIVE},
            {CV_BUS_CREDS_PERMITTED_CAPS, "CapPrm:", BUS_CAPS_PERMITTED},
            {CV_BUS_CREDS_INHERITABLE_CAPS, "CapInh:", BUS_CAPS_INHERITABLE},
            {CV_BUS_CREDS_BOUNDING_CAPS, "CapBnd:", BUS_CAPS_BOUNDING},
        };
        for (const auto &[bit, key, set] : sets)
            if (const char *text = value(bit, key)) {
                TRY(parse_capabilities(c, set, text));
                c->mask |= bit;
            }
    }
    return 0;
}

static int read_status(cv_bus_creds *c, uint64_t missing, pid_t pid) {
    OwnedStream status(fopen(ProcPath(pid, "status"), "re"));
    if (!status) {
        if (errno == ENOENT)
            return -ESRCH;
        return ERRNO_IS_PRIVILEGE(errno) ? 0 : -errno;
    }
    OwnedString line;
    while (TRY(read_line(status.get(), 1024 * 1024, Out(line))) > 0)
        TRY(parse_status_line(c, missing, line.get()));
    return 0;
}

// A fact that this process may not see stays unknown.
static int take_if_visible(cv_bus_creds *c, uint64_t bit, int r) {
    if (r >= 0)
        c->mask |= bit;
    return ERRNO_IS_PRIVILEGE(r) ? 0 : r;
}

static int read_cmdline(cv_bus_creds *c, pid_t pid) {
    const int r = read_full_file(ProcPath(pid, "cmdline"), &c->cmdline, &c->cmdline_size);
    if (r == -ENOENT)
        return -ESRCH;
    if (r >= 0 && c->cmdline_size == 0) { // a kernel thread
        free(c->cmdline);
        c->cmdline = nullptr;
    }
    return take_if_visible(c, CV_BUS_CREDS_CMDLINE, r);
}

static int read_cgroup(cv_bus_creds *c, uint64_t missing, pid_t pid) {
    if (!c->cgroup) {
        const int r = cg_pid_get_path(nullptr, pid, &c->cgroup);
        if (r < 0 && !ERRNO_IS_PRIVILEGE(r))
            return r;
    }
    if (!c->cgroup_root)
        TRY(cg_get_root_path(&c->cgroup_root));
    if (c->cgroup)
        c->mask |= missing & CREDS_FROM_CGROUP;
    return 0;
}

static int read_audit(cv_bus_creds *c, uint64_t missing, pid_t pid) {
    auto note = [c](uint64_t bit, int r, uint32_t *field) {
        if (r == -ENODATA) {
            *field = UINT32_MAX;
            r = 0;
        }
        return IN_SET(r, -EOPNOTSUPP, -ENOENT) ? 0 : take_if_visible(c, bit, r);
    };
    if (missing & CV_BUS_CREDS_AUDIT_SESSION_ID)
        TRY(note(CV_BUS_CREDS_AUDIT_SESSION_ID, audit_session_from_pid(pid, &c->audit_session_id),
                 &c->audit_session_id));
    if (missing & CV_BUS_CREDS_AUDIT_LOGIN_UID)
        TRY(note(CV_BUS_CREDS_AUDIT_LOGIN_UID, audit_loginuid_from_pid(pid, &c->audit_login_uid),
                 &c->audit_login_uid));
    return 0;
}

static int read_names(cv_bus_creds *c, uint64_t missing, pid_t pid, pid_t tid) {
    if (missing & CV_BUS_CREDS_SELINUX_CONTEXT) {
        const int r = read_one_line_file(ProcPath(pid, "attr/current"), &c->label);
        if (!IN_SET(r, -ENOENT, -EINVAL))
            TRY(take_if_visible(c, CV_BUS_CREDS_SELINUX_CONTEXT, r));
    }
    if (missing & CV_BUS_CREDS_COMM)
        TRY(take_if_visible(c, CV_BUS_CREDS_COMM, pid_get_comm(pid, &c->comm)));
    if (missing & CV_BUS_CREDS_EXE) {
        const int r = get_process_exe(pid, &c->exe);
        TRY(take_if_visible(c, CV_BUS_CREDS_EXE, r == -ESRCH ? 0 : r)); // kernel threads have none
    }
    if (missing & CV_BUS_CREDS_CMDLINE)
        TRY(read_cmdline(c, pid));
    if ((missing & CV_BUS_CREDS_TID_COMM) && tid > 0) {
        char name[32];
        snprintf(name, sizeof name, "task/%i/comm", tid);
        const int r = read_one_line_file(ProcPath(pid, name), &c->tid_comm);
        TRY(take_if_visible(c, CV_BUS_CREDS_TID_COMM, r == -ENOENT ? -ESRCH : r));
    }
    if (missing & CV_BUS_CREDS_TTY) {
        const int r = get_ctty(pid, nullptr, &c->tty);
        if (r != -ENOENT)
            TRY(take_if_visible(c, CV_BUS_CREDS_TTY, r == -ENXIO ? 0 : r));
    }
    return 0;
}

int bus_creds_add_more(cv_bus_creds *c, uint64_t mask, pid_t pid, pid_t tid) {
    check(c && c->allocated);
    if (!(mask & CV_BUS_CREDS_AUGMENT))
        return 0;
    if (pid > 0) {
        c->pid = pid;
        c->mask |= CV_BUS_CREDS_PID;
    } else if (c->mask & CV_BUS_CREDS_PID)
        pid = c->pid;
    else
        return 0;
    const uint64_t missing = mask & ~c->mask & ~CREDS_NOT_FROM_PROC;
    if (!missing)
        return 0;
    if (tid > 0) {
        c->tid = tid;
        c->mask |= CV_BUS_CREDS_TID;
    } else if (c->mask & CV_BUS_CREDS_TID)
        tid = c->tid;

    if (missing & CREDS_FROM_STATUS)
        TRY(read_status(c, missing, pid));
    TRY(read_names(c, missing, pid, tid));
    if (missing & CREDS_FROM_CGROUP)
        TRY(read_cgroup(c, missing, pid));
    TRY(read_audit(c, missing, pid));

    // It may have ended while its files were read, and its number may be another's by now.
    if (TRY(pid_is_alive(pid)) == 0 || (tid > 0 && tid != pid && pid_is_unwaited(tid) == 0))
        return -ESRCH;
    c->augmented |= missing & c->mask;
    return 0;
}

int cv_bus_creds_new_from_pid(pid_t pid, uint64_t mask, cv_bus_creds **ret) {
    check_return(pid >= 0, -EINVAL);
    check_return(mask <= _CV_BUS_CREDS_ALL, -EOPNOTSUPP);
    check_return(ret, -EINVAL);
    if (pid == 0)
        pid = getpid();
    OwnedCreds c(bus_creds_new());
    if (!c)
        return -ENOMEM;
    TRY(bus_creds_add_more(c.get(), mask | CV_BUS_CREDS_AUGMENT, pid, 0));
    if (TRY(pid_is_alive(pid)) == 0)
        return -ESRCH;
    *ret = c.release();
    return 0;
}

int bus_creds_extend_by_pid(cv_bus_creds *c, uint64_t mask, cv_bus_creds **ret) {
    check(c && ret);
    if (!(mask & ~c->mask & ~CV_BUS_CREDS_AUGMENT) || !(mask & CV_BUS_CREDS_AUGMENT)) {
        *ret = cv_bus_creds_ref(c);
        return 0;
    }
    OwnedCreds copy(bus_creds_new());
    if (!copy)
        return -ENOMEM;
    const uint64_t taken = c->mask & mask;
    copy->mask = taken;
    copy->augmented = taken & c->augmented;

    // Plain numbers count only where their bit is set, so all of them can be copied.
    for (const auto field :
         {&cv_bus_creds::uid, &cv_bus_creds::euid, &cv_bus_creds::suid, &cv_bus_creds::fsuid,
          &cv_bus_creds::gid, &cv_bus_creds::egid, &cv_bus_creds::sgid, &cv_bus_creds::fsgid,
          &cv_bus_creds::audit_session_id, &cv_bus_creds::audit_login_uid})
        copy.get()->*field = c->*field;
    copy->pid = c->pid;
    copy->tid = c->tid;
    copy->ppid = c->ppid;

    static constexpr struct {
        uint64_t bits;
        char *cv_bus_creds::*field;
    } texts[] = {
        {CV_BUS_CREDS_COMM, &cv_bus_creds::comm},
        {CV_BUS_CREDS_TID_COMM, &cv_bus_creds::tid_comm},
        {CV_BUS_CREDS_EXE, &cv_bus_creds::exe},
        {CREDS_FROM_CGROUP, &cv_bus_creds::cgroup},
        {CREDS_FROM_CGROUP, &cv_bus_creds::cgroup_root},
        {CV_BUS_CREDS_SELINUX_CONTEXT, &cv_bus_creds::label},
        {CV_BUS_CREDS_TTY, &cv_bus_creds::tty},
        {CV_BUS_CREDS_UNIQUE_NAME, &cv_bus_creds::unique_name},
        {CV_BUS_CREDS_DESCRIPTION, &cv_bus_creds::description},
    };
    for (const auto &[bits, field] : texts)
        if ((taken & bits) && c->*field)
            copy.get()->*field = TRY_NEW(copy_text(c->*field)).release();
    if ((taken & CV_BUS_CREDS_SUPPLEMENTARY_GIDS) && c->supplementary_gids) {
        copy->supplementary_gids =
            static_cast<gid_t *>(memdup(c->supplementary_gids, c->n_supplementary_gids * sizeof(gid_t)));
        if (!copy->supplementary_gids)
            return -ENOMEM;
        copy->n_supplementary_gids = c->n_supplementary_gids;
    }
    if ((taken & CV_BUS_CREDS_CMDLINE) && c->cmdline) {
        copy->cmdline = static_cast<char *>(memdup_suffix0(c->cmdline, c->cmdline_size));
        if (!copy->cmdline)
            return -ENOMEM;
        copy->cmdline_size = c->cmdline_size;
    }
    if ((taken & CREDS_CAPABILITIES) && c->capability) {
        copy->capability =
            static_cast<uint32_t *>(memdup(c->capability, words_in_capability_set() * 4 * sizeof(uint32_t)));
        if (!copy->capability)
            return -ENOMEM;
    }
    if (taken & CV_BUS_CREDS_WELL_KNOWN_NAMES) {
        copy->well_known_names = TRY_NEW(strv_copy(c->well_known_names)).release();
        copy->well_known_names_driver = c->well_known_names_driver;
        copy->well_known_names_local = c->well_known_names_local;
    }
    TRY(bus_creds_add_more(copy.get(), mask, 0, 0));
    *ret = copy.release();
    return 0;
}
