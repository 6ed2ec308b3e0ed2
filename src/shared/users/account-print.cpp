#include "shared/users/account-print.h"

#include "basic/numbers/number-parse.h"
#include "basic/system/kernel-names.h"
#include "basic/system/resource-limits.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/text-escape.h"
#include "basic/time/time-values.h"
#include "fundamental/check.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/users/account-defaults.h"
#include "shared/users/account-group.h"
#include "shared/users/account-lookup.h"

#include <stdarg.h>
#include <stdio.h>

namespace {

enum Color { PLAIN, GREY, HIGHLIGHT, RED, GREEN, YELLOW };

// A percentage with its tenths.
struct Share {
    unsigned long permille;
    unsigned long whole() const { return permille / 10; }
    unsigned long tenth() const { return permille % 10; }
};

} // namespace

static const char *sequence(Color color) {
    const ColorMode mode = get_color_mode();
    if (mode == COLOR_MODE_OFF)
        return "";
    switch (color) {
    case GREY:
        return ansi_grey();
    case HIGHLIGHT:
        return ANSI_HIGHLIGHT;
    case RED:
        return ANSI_HIGHLIGHT_RED;
    case GREEN:
        return "\033[0;1;32m";
    case YELLOW:
        return mode == COLOR_MODE_16 ? "\033[0;1;33m" : "\033[0;1;38;5;185m";
    case PLAIN:
        break;
    }
    return "";
}
static const char *reset(Color color = HIGHLIGHT) {
    return color != PLAIN && colors_enabled() ? ANSI_NORMAL : "";
}

// A line's label stands right-aligned before its value; without one the line goes on with the value before.
__attribute__((format(printf, 2, 3))) static void show(const char *label, const char *format, ...) {
    label ? printf("%12s: ", label) : printf("%14s", "");
    va_list arguments;
    va_start(arguments, format);
    vprintf(format, arguments);
    va_end(arguments);
    putchar('\n');
}

// What somebody else wrote must not give orders to the terminal.
static void show_text(const char *label, const char *text) {
    if (!text)
        return;
    const OwnedString printable(escape_non_printable(text));
    show(label, "%s", or_none(printable.get()));
}
static void show_texts(const char *label, strv_view texts) {
    for (const char *text : each_string(texts)) {
        show_text(label, text);
        label = nullptr;
    }
}

// These are left out when they aren't set.
static void show_flag(const char *label, int value) {
    if (value >= 0)
        show(label, "%s", yes_no(value));
}
static void show_number(const char *label, uint64_t value) {
    if (value != UINT64_MAX)
        show(label, "%lu", value);
}
static void show_bytes(const char *label, uint64_t value) {
    if (value != UINT64_MAX)
        show(label, "%s", format_bytes(value).text);
}
static void show_time(const char *label, usec_t value) {
    if (value != USEC_INFINITY)
        show(label, "%s", timestamp_text(value).text);
}
static void show_span(const char *label, usec_t value) {
    if (value != USEC_INFINITY)
        show(label, "%s", timespan_text(value, 0).text);
}
static void show_uuid(const char *label, cv_id128_t id) {
    if (!cv_id128_is_null(id))
        show(label, "%s", id128_uuid_text(id).text);
}
static void show_count(const char *label, size_t count) {
    if (count > 0)
        show(label, "%zu", count);
}

const char *user_record_state_color(const char *state) {
    if (streq_any(state, "unfixated", "absent"))
        return sequence(GREY);
    if (streq(state, "active"))
        return sequence(GREEN);
    return streq_any(state, "locked", "dirty") ? sequence(YELLOW) : nullptr;
}

static void show_identity(UserRecord *h) {
    show_text("User name", or_none(user_record_user_name_and_realm(h)));
    if (h->state) {
        const char *color = user_record_state_color(h->state.get());
        show("State", "%s%s%s", or_empty(color), h->state.get(), color ? reset() : "");
    }
    show("Disposition", "%s", or_none(user_disposition_to_string(user_record_disposition(h))));
    show_time("Last Change", h->last_change_usec);
    if (h->last_change_usec != UINT64_MAX && h->last_change_usec > now(CLOCK_REALTIME))
        show(nullptr, "%sModification time lies in the future, system clock wrong?%s", sequence(YELLOW),
             reset());
    if (h->last_password_change_usec != h->last_change_usec)
        show_time("Last Passw.", h->last_password_change_usec);
}

static void show_verdict(const char *label, Color color, const char *verdict, const char *reason) {
    show(label, "%s%s%s%s%s%s", sequence(color), verdict, reset(), reason ? " (" : "", or_empty(reason),
         reason ? ")" : "");
}

static const char *why_login_is_refused(UserRecord *h) {
    const int r = user_record_test_blocked(h);
    switch (r) {
    case -ENOLCK:
        return "record is locked";
    case -EL2HLT:
        return "record not valid yet)";
    case -EL3HLT:
        return "record not valid anymore)";
    case 0:
    case -ESTALE:
        break;
    default:
        return strerror(-r);
    }
    if (is_nologin_shell(user_record_shell(h)))
        return "nologin shell";
    const usec_t next_try = user_record_ratelimit_next_try(h);
    return next_try != USEC_INFINITY && next_try > now(CLOCK_REALTIME) ? "ratelimit" : nullptr;
}

static void show_login(UserRecord *h) {
    const char *reason = why_login_is_refused(h);
    show_verdict("Login OK", reason ? RED : GREEN, reason ? "no" : "yes", reason);
}

static void show_hashes(UserRecord *h) {
    strv_view hashes = h->hashed_password.get();
    if (strv_is_empty(hashes)) {
        if (!h->incomplete) // otherwise nobody knows
            show_verdict("Password OK", HIGHLIGHT, "no", "none set");
    } else if (strv_contains(hashes, ""))
        show_verdict("Password OK", RED, "no", "empty set");
    else if (strv_find_startswith(hashes, "$"))
        show_verdict("Password OK", GREEN, "yes", nullptr);
    else
        show_verdict("Password OK", HIGHLIGHT, "no", "locked");
}

static void show_password(UserRecord *h) {
    static constexpr struct {
        int error;
        Color color;
        const char *verdict, *reason;
    } problems[] = {
        {-EKEYREVOKED, YELLOW, "change now", nullptr},
        {-EOWNERDEAD, YELLOW, "expired", "change now!"},
        {-EKEYREJECTED, RED, "expired", "for good"},
        {-EKEYEXPIRED, YELLOW, "expires soon", nullptr},
        {-ENETDOWN, RED, "no timestamp", nullptr},
        {-EROFS, YELLOW, "change not permitted", nullptr},
        {-ESTALE, YELLOW, "last password change in future", nullptr},
    };
    const int r = user_record_test_password_change_required(h);
    if (r >= 0) {
        show_hashes(h);
        return;
    }
    for (const auto &[error, color, verdict, reason] : problems)
        if (r == error) {
            show_verdict("Password OK", color, verdict, reason);
            return;
        }
    show_verdict("Password OK", YELLOW, "no", strerror(-r));
}

// One side of the pairs that the iterator gives.
static void show_memberships(const char *label, int result, UserdbIterator *iterator, bool show_groups) {
    if (result == -ESRCH) // none at all
        return;
    if (result < 0) {
        show(label, "(can't acquire: %s)", strerror(-result));
        return;
    }
    for (;;) {
        OwnedString name;
        const int r = membershipdb_iterator_get(iterator, show_groups ? nullptr : Out(name),
                                                show_groups ? Out(name) : nullptr);
        if (r == -ESRCH)
            return;
        if (r < 0) {
            show(label, show_groups ? "(can't iterate: %s)" : "(can't iterate: %s", strerror(-r));
            return;
        }
        show_text(label, name.get());
        label = nullptr;
    }
}

static void show_ids(UserRecord *h, bool show_full_group_info) {
    if (uid_is_valid(h->uid))
        show("UID", "%u", h->uid);
    if (!gid_is_valid(h->gid)) {
        if (uid_is_valid(h->uid))
            show("GID", "%u", h->uid);
    } else if (!show_full_group_info)
        show("GID", "%u", h->gid);
    else {
        OwnedGroupRecord group;
        const int r = groupdb_by_gid(h->gid, {}, Out(group));
        if (r < 0)
            show("GID", "%u (unresolvable: %s)", h->gid, strerror(-r));
        else
            show("GID", "%u (%s)", h->gid, or_none(group->group_name.get()));
    }
    if (show_full_group_info) {
        OwnedUserdbIterator groups;
        const int r = membershipdb_by_user(or_empty(h->user_name.get()), {}, Out(groups));
        show_memberships("Aux. Groups", r, groups.get(), true);
    }
}

static void show_person(UserRecord *h) {
    static constexpr const char *encryption[_USER_STORAGE_MAX] = {
        "", " (strong encryption)", " (no encryption)", " (no encryption)", " (weak encryption)", ""};
    if (!streq(h->real_name.get(), h->user_name.get()))
        show_text("Real Name", h->real_name.get());
    const char *directory = user_record_home_directory(h), *image_path = user_record_image_path(h);
    show_text("Directory", directory);
    const UserStorage storage = user_record_storage(h);
    show("Storage", "%s%s", user_storage_to_string(storage), encryption[storage]);
    if (!streq(image_path, directory))
        show_text("Image Path", image_path);
    show_flag("Removable", user_record_removable(h));
    show_text("Shell", user_record_shell(h));
    show_text("Email", h->email_address.get());
    show_text("Location", h->location.get());
    show_text("Passw. Hint", h->password_hint.get());
    show_text("Icon Name", h->icon_name.get());
    show_text("Time Zone", h->time_zone.get());
    show_text("Language", h->preferred_language.get());
    show_texts("Environment", h->environment.get());
}

static void show_capabilities(const char *label, uint64_t set, int (*to_text)(uint64_t set, char **ret)) {
    OwnedString names;
    if (set != UINT64_MAX)
        show(label, "%s", to_text(set, Out(names)) < 0 ? "n/a" : names.get());
}

static void show_limits(UserRecord *h) {
    show_flag("Locked", h->locked);
    show_time("Not Before", h->not_before_usec);
    show_time("Not After", h->not_after_usec);
    if (h->umask != static_cast<mode_t>(-1))
        show("UMask", "0%03o", h->umask);
    if (h->nice_level >= PRIO_MIN && h->nice_level < PRIO_MAX)
        show("Nice", "%i", h->nice_level);
    for (int i = 0; i < RLIMIT_NLIMITS; i++)
        if (h->rlimits[i])
            show("Limit", "RLIMIT_%s=%lu:%lu", rlimit_to_string(i), h->rlimits[i]->rlim_cur,
                 h->rlimits[i]->rlim_max);
    show_number("Tasks Max", h->tasks_max);
    show_bytes("Memory High", h->memory_high);
    show_bytes("Memory Max", h->memory_max);
    if (h->cpu_weight == 0)
        show("CPU Weight", "idle");
    else
        show_number("CPU Weight", h->cpu_weight);
    show_number("IO Weight", h->io_weight);
    if (h->access_mode != static_cast<mode_t>(-1))
        show("Access Mode", "0%03o", user_record_access_mode(h));
    show_capabilities("Bound. Caps", user_record_capability_bounding_set(h),
                      capability_set_to_string_negative);
    show_capabilities("Ambient Caps", user_record_capability_ambient_set(h), capability_set_to_string);
}

static void show_luks(UserRecord *h) {
    show("LUKS Discard", "online=%s offline=%s", yes_no(user_record_luks_discard(h)),
         yes_no(user_record_luks_offline_discard(h)));
    show_uuid("LUKS UUID", h->luks_uuid);
    show_uuid("Part UUID", h->partition_uuid);
    show_uuid("FS UUID", h->file_system_uuid);
    if (h->file_system_type)
        show_text("File System", user_record_file_system_type(h));
    show_text("LUKS MntOpts", h->luks_extra_mount_options.get());
    show_text("LUKS Cipher", h->luks_cipher.get());
    show_text("Cipher Mode", h->luks_cipher_mode.get());
    if (h->luks_volume_key_size != UINT64_MAX)
        show("Volume Key", "%lubit", h->luks_volume_key_size * 8);
    show_text("PBKDF Type", h->luks_pbkdf_type.get());
    show_text("PBKDF Hash", h->luks_pbkdf_hash_algorithm.get());
    if (h->luks_pbkdf_force_iterations != UINT64_MAX)
        show_number("PBKDF Iters", user_record_luks_pbkdf_force_iterations(h));
    if (h->luks_pbkdf_time_cost_usec != UINT64_MAX)
        show_span("PBKDF Time", user_record_luks_pbkdf_time_cost_usec(h));
    if (h->luks_pbkdf_memory_cost != UINT64_MAX)
        show_bytes("PBKDF Bytes", user_record_luks_pbkdf_memory_cost(h));
    if (h->luks_pbkdf_parallel_threads != UINT64_MAX)
        show_number("PBKDF Thread", user_record_luks_pbkdf_parallel_threads(h));
    if (h->luks_sector_size != UINT64_MAX)
        show_number("Sector Size", user_record_luks_sector_size(h));
}

static void show_storage(UserRecord *h) {
    const UserStorage storage = user_record_storage(h);
    if (storage == USER_LUKS)
        show_luks(h);
    if (storage == USER_CIFS) {
        show_text("CIFS Service", h->cifs_service.get());
        show_text("CIFS MntOpts", h->cifs_extra_mount_options.get());
    }
    show_text("CIFS User", h->cifs_user_name.get());
    show_text("CIFS Domain", h->cifs_domain.get());
    if (storage != USER_CLASSIC)
        show("Mount Flags", "%s %s %s", h->mount_no_suid ? "nosuid" : "suid",
             h->mount_no_devices ? "nodev" : "dev", h->mount_no_execute ? "noexec" : "exec");
    show_text("Skel. Dir.", h->skeleton_directory.get());
}

static Share share_of(uint64_t part, uint64_t whole, bool round_up) {
    const unsigned __int128 product =
                                static_cast<unsigned __int128>(part) * 1000 + (round_up ? whole - 1 : 0),
                            permille = product / whole;
    return {permille > UINT64_MAX ? UINT64_MAX : static_cast<unsigned long>(permille)};
}

static void show_disk(UserRecord *h) {
    constexpr uint64_t GIB = uint64_t(1) << 30;
    const uint64_t size = h->disk_size == 0 ? UINT64_MAX : h->disk_size; // nothing is a share of 0
    show_bytes("Disk Size", h->disk_size);
    if (h->disk_usage != UINT64_MAX && size != UINT64_MAX) {
        const Share share = share_of(h->disk_usage, size, true);
        show("Disk Usage", "%s (= %lu.%01lu%%)", format_bytes(h->disk_usage).text, share.whole(),
             share.tenth());
    } else
        show_bytes("Disk Usage", h->disk_usage);
    if (h->disk_free != UINT64_MAX && size != UINT64_MAX) {
        const Share share = share_of(h->disk_free, size, false);
        const Color color = share.permille <= 100 && h->disk_free < GIB       ? RED
                            : share.permille <= 250 && h->disk_free < 2 * GIB ? YELLOW
                                                                              : PLAIN;
        show("Disk Free", "%s%s (= %lu.%01lu%%)%s", sequence(color), format_bytes(h->disk_free).text,
             share.whole(), share.tenth(), reset(color));
    } else
        show_bytes("Disk Free", h->disk_free);
    show_bytes("Disk Floor", h->disk_floor);
    show_bytes("Disk Ceiling", h->disk_ceiling);
}

static void show_authentication(UserRecord *h) {
    show_number("Good Auth.", h->good_authentication_counter);
    show_time("Last Good", h->last_good_authentication_usec);
    show_number("Bad Auth.", h->bad_authentication_counter);
    show_time("Last Bad", h->last_bad_authentication_usec);
    const usec_t next_try = user_record_ratelimit_next_try(h), n = now(CLOCK_REALTIME);
    if (next_try <= n)
        show("Next Try", "anytime");
    else if (next_try != USEC_INFINITY)
        show("Next Try", "%sin %s%s", sequence(RED), timespan_text(next_try - n).text, reset());
    if (user_record_storage(h) != USER_CLASSIC)
        show("Auth. Limit", "%lu attempts per %s", user_record_ratelimit_burst(h),
             timespan_text(user_record_ratelimit_interval_usec(h), 0).text);
    show_flag("Passwd Pol.", h->enforce_password_policy);
}

static void show_password_change(UserRecord *h) {
    const usec_t min = h->password_change_min_usec, max = h->password_change_max_usec,
                 warn = h->password_change_warn_usec, inactive = h->password_change_inactive_usec;
    if (min != UINT64_MAX || max != UINT64_MAX || warn != UINT64_MAX || inactive != UINT64_MAX) {
        printf(" Passwd Chg.:");
        if (min != UINT64_MAX)
            printf(" min %s%s", timespan_text(min, 0).text, max != UINT64_MAX ? " …" : "");
        if (max != UINT64_MAX)
            printf(" max %s", timespan_text(max, 0).text);
        if (warn != UINT64_MAX)
            printf("/warn %s", timespan_text(warn, 0).text);
        if (inactive != UINT64_MAX)
            printf("/inactive %s", timespan_text(inactive, 0).text);
        putchar('\n');
    }
    show_flag("Pas. Ch. Now", h->password_change_now);
}

static void show_maintenance(UserRecord *h) {
    if (h->drop_caches >= 0 || user_record_drop_caches(h))
        show_flag("Drop Caches", user_record_drop_caches(h));
    if (h->auto_resize_mode >= 0)
        show("Auto Resize", "%s", auto_resize_mode_to_string(user_record_auto_resize_mode(h)));
    if (h->rebalance_weight == REBALANCE_WEIGHT_OFF)
        show("Rebalance", "off");
    else if (h->rebalance_weight != UINT64_MAX)
        show("Rebalance", "weight %lu", h->rebalance_weight);
}

static void show_keys(UserRecord *h) {
    show_count("SSH Pub. Key", strv_length(h->ssh_authorized_keys.get()));
    show_texts("PKCS11 Token", h->pkcs11_token_uri.get());
    show_count("FIDO2 Token", h->fido2_hmac_credential.size());
    show_count("Recovery Key", strv_length(h->recovery_key_type.get()));
    const size_t n_passwords = strv_length(h->hashed_password.get());
    const Color color = user_record_disposition(h) == USER_REGULAR ? YELLOW : PLAIN;
    if (n_passwords > 0)
        show_count("Passwords", n_passwords);
    else
        show("Passwords", "%snone%s", sequence(color), reset(color));
}

void user_record_show(UserRecord *h, bool show_full_group_info) {
    check(h);
    show_identity(h);
    show_login(h);
    show_password(h);
    show_ids(h, show_full_group_info);
    show_person(h);
    show_limits(h);
    show_storage(h);
    show_disk(h);
    show_authentication(h);
    show_password_change(h);
    show_maintenance(h);
    show_keys(h);
    show_flag("Local Sig.", h->signed_locally);
    show_span("Stop Delay", h->stop_delay_usec);
    show_flag("Autom. Login", h->auto_login);
    show_flag("Kill Proc.", h->kill_processes);
    show_text("Service", h->service.get());
}

void group_record_show(GroupRecord *h, bool show_full_group_info) {
    check(h);
    show_text("Group name", or_none(group_record_group_name_and_realm(h)));
    show("Disposition", "%s", or_none(user_disposition_to_string(group_record_disposition(h))));
    show_time("Last Change", h->last_change_usec);
    if (gid_is_valid(h->gid))
        show("GID", "%u", h->gid);
    if (show_full_group_info) {
        OwnedUserdbIterator members;
        const int r = membershipdb_by_group(or_empty(h->group_name.get()), {}, Out(members));
        show_memberships("Members", r, members.get(), false);
    } else
        show_texts("Members", h->members.get());
    show_texts("Admins", h->administrators.get());
    if (!streq(h->description.get(), h->group_name.get()))
        show_text("Description", h->description.get());
    show_count("Passwords", strv_length(h->hashed_password.get()));
    show_text("Service", h->service.get());
}
