/*
 * Describes a peer on the bus as a reference-counted record and declares the calls that make,
 * query and print it. The bits of the first enum tie the parts together: a request names the
 * wanted facts with them, mask tells which ones the record holds, and augmented which of these
 * came from /proc. The getters answer with a negative errno for what is missing. A record can also
 * sit inside a message, so its memory isn't always its own to free.
 */
#pragma once
// Who is at the other end. Every fact may be missing; those read from /proc are marked as augmented, since
// the process may have been replaced meanwhile: no decision about access rests on them.
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/types.h>

// The underlying type is fixed at 64 bits because bits 32, 33 and 63 don't fit in 32. Keep masks
// in uint64_t all the way: stored in an unsigned, CV_BUS_CREDS_WELL_KNOWN_NAMES would become 0.
enum : uint64_t {
    CV_BUS_CREDS_PID = 1ULL << 0,
    CV_BUS_CREDS_TID = 1ULL << 1,
    CV_BUS_CREDS_PPID = 1ULL << 2,
    CV_BUS_CREDS_UID = 1ULL << 3,
    CV_BUS_CREDS_EUID = 1ULL << 4,
    CV_BUS_CREDS_SUID = 1ULL << 5,
    CV_BUS_CREDS_FSUID = 1ULL << 6,
    CV_BUS_CREDS_GID = 1ULL << 7,
    CV_BUS_CREDS_EGID = 1ULL << 8,
    CV_BUS_CREDS_SGID = 1ULL << 9,
    CV_BUS_CREDS_FSGID = 1ULL << 10,
    CV_BUS_CREDS_SUPPLEMENTARY_GIDS = 1ULL << 11,
    CV_BUS_CREDS_COMM = 1ULL << 12,
    CV_BUS_CREDS_TID_COMM = 1ULL << 13,
    CV_BUS_CREDS_EXE = 1ULL << 14,
    CV_BUS_CREDS_CMDLINE = 1ULL << 15,
    CV_BUS_CREDS_CGROUP = 1ULL << 16,
    CV_BUS_CREDS_UNIT = 1ULL << 17,
    CV_BUS_CREDS_SLICE = 1ULL << 18,
    CV_BUS_CREDS_USER_UNIT = 1ULL << 19,
    CV_BUS_CREDS_USER_SLICE = 1ULL << 20,
    CV_BUS_CREDS_SESSION = 1ULL << 21,
    CV_BUS_CREDS_OWNER_UID = 1ULL << 22,
    CV_BUS_CREDS_EFFECTIVE_CAPS = 1ULL << 23,
    CV_BUS_CREDS_PERMITTED_CAPS = 1ULL << 24,
    CV_BUS_CREDS_INHERITABLE_CAPS = 1ULL << 25,
    CV_BUS_CREDS_BOUNDING_CAPS = 1ULL << 26,
    CV_BUS_CREDS_SELINUX_CONTEXT = 1ULL << 27,
    CV_BUS_CREDS_AUDIT_SESSION_ID = 1ULL << 28,
    CV_BUS_CREDS_AUDIT_LOGIN_UID = 1ULL << 29,
    CV_BUS_CREDS_TTY = 1ULL << 30,
    CV_BUS_CREDS_UNIQUE_NAME = 1ULL << 31,
    CV_BUS_CREDS_WELL_KNOWN_NAMES = 1ULL << 32,
    CV_BUS_CREDS_DESCRIPTION = 1ULL << 33,
    // Covers bits 0 to 33, so a new fact at bit 34 needs the shift raised to 35.
    // CV_BUS_CREDS_AUGMENT stays outside: asking for all facts doesn't by itself ask for /proc.
    _CV_BUS_CREDS_ALL = (1ULL << 34) - 1,
    CV_BUS_CREDS_AUGMENT = 1ULL << 63, // in a request: read what is missing from /proc
};

// The order differs from that of the mask bits, where effective comes first at bit 23 and
// inheritable third at bit 25, so one can't be computed from the other by an offset.
enum BusCapabilitySet { BUS_CAPS_INHERITABLE, BUS_CAPS_PERMITTED, BUS_CAPS_EFFECTIVE, BUS_CAPS_BOUNDING };

struct cv_bus_creds {
    bool allocated; // false inside of a message, which then holds the references
    unsigned n_ref;
    // A fact's field means something only while its bit is set in mask; bus_creds_dump tests the
    // bit before it reads such a field directly.
    uint64_t mask, augmented;

    uid_t uid, euid, suid, fsuid;
    gid_t gid, egid, sgid, fsgid;
    gid_t *supplementary_gids;
    unsigned n_supplementary_gids;
    pid_t ppid, pid, tid;

    char *comm, *tid_comm, *exe;
    char *cmdline; // each argument ends with NUL
    // Needed because strlen() stops at the first NUL: the arguments ls and -l take 6 bytes here,
    // while strlen() gives 2.
    size_t cmdline_size;
    char **cmdline_array;

    char *cgroup;
    char *session, *unit, *user_unit, *slice, *user_slice; // found in cgroup when somebody asks
    char *tty;
    uint32_t *capability; // four sets, one behind the other
    uint32_t audit_session_id;
    uid_t audit_login_uid;
    char *label;

    char *unique_name;
    char **well_known_names;
    bool well_known_names_driver : 1, well_known_names_local : 1;
    char *cgroup_root;
    char *description, *unescaped_description;
};

CV_API_BEGIN
int cv_bus_creds_new_from_pid(pid_t pid, uint64_t mask, cv_bus_creds **ret);
cv_bus_creds *cv_bus_creds_ref(cv_bus_creds *c);
cv_bus_creds *cv_bus_creds_unref(cv_bus_creds *c);
uint64_t cv_bus_creds_get_mask(const cv_bus_creds *c);
uint64_t cv_bus_creds_get_augmented_mask(const cv_bus_creds *c);

// -ENODATA: not known. -ENXIO: known, and there is none.
int cv_bus_creds_get_pid(cv_bus_creds *c, pid_t *ret);
int cv_bus_creds_get_ppid(cv_bus_creds *c, pid_t *ret);
int cv_bus_creds_get_tid(cv_bus_creds *c, pid_t *ret);
int cv_bus_creds_get_uid(cv_bus_creds *c, uid_t *ret);
int cv_bus_creds_get_euid(cv_bus_creds *c, uid_t *ret);
int cv_bus_creds_get_suid(cv_bus_creds *c, uid_t *ret);
int cv_bus_creds_get_fsuid(cv_bus_creds *c, uid_t *ret);
int cv_bus_creds_get_gid(cv_bus_creds *c, gid_t *ret);
int cv_bus_creds_get_egid(cv_bus_creds *c, gid_t *ret);
int cv_bus_creds_get_sgid(cv_bus_creds *c, gid_t *ret);
int cv_bus_creds_get_fsgid(cv_bus_creds *c, gid_t *ret);
int cv_bus_creds_get_supplementary_gids(cv_bus_creds *c, const gid_t **ret); // their number
int cv_bus_creds_get_comm(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_tid_comm(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_exe(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_cmdline(cv_bus_creds *c, char ***ret);
int cv_bus_creds_get_cgroup(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_unit(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_slice(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_user_unit(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_user_slice(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_session(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_owner_uid(cv_bus_creds *c, uid_t *ret);
// For these four calls the dump takes a negative result as a set that isn't known, 0 as a
// capability that isn't in it, and a positive result as one that is.
int cv_bus_creds_has_effective_cap(cv_bus_creds *c, int capability);
int cv_bus_creds_has_permitted_cap(cv_bus_creds *c, int capability);
int cv_bus_creds_has_inheritable_cap(cv_bus_creds *c, int capability);
int cv_bus_creds_has_bounding_cap(cv_bus_creds *c, int capability);
int cv_bus_creds_get_selinux_context(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_audit_session_id(cv_bus_creds *c, uint32_t *ret);
int cv_bus_creds_get_audit_login_uid(cv_bus_creds *c, uid_t *ret);
int cv_bus_creds_get_tty(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_unique_name(cv_bus_creds *c, const char **ret);
int cv_bus_creds_get_well_known_names(cv_bus_creds *c, char ***ret);
int cv_bus_creds_get_description(cv_bus_creds *c, const char **ret);

cv_bus_creds *bus_creds_new(void);
void bus_creds_done(cv_bus_creds *c); // frees what the record made itself
int bus_creds_add_more(cv_bus_creds *c, uint64_t mask, pid_t pid, pid_t tid);
int bus_creds_extend_by_pid(cv_bus_creds *c, uint64_t mask, cv_bus_creds **ret);
// A null f means stdout. With terse the facts of a group share one line without colours, as under
// a message's header; otherwise each has its own line.
int bus_creds_dump(cv_bus_creds *c, FILE *f, bool terse);
CV_API_END

using OwnedCreds = Owned<cv_bus_creds, cv_bus_creds_unref>;
