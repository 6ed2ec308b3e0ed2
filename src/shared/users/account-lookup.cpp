#include "shared/users/account-lookup.h"

#include "basic/files/config-lists.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/users/account-files.h"
#include "shared/users/account-kinds.h"
#include "shared/users/account-query.h"

#include <dlfcn.h>

#define NSS_MODULE "libnss_corvane.so.2"

int userdb_block_nss_corvane(int block) {
    // It stays loaded, so that it remembers what it was told.
    const Owned<void, dlclose> module(dlopen("/usr/lib/" NSS_MODULE, RTLD_LAZY | RTLD_NODELETE));
    if (!module) {
        log_debug("Failed to dlopen(" NSS_MODULE "), ignoring: %s", dlerror());
        return 0;
    }
    const auto set_blocked = reinterpret_cast<int (*)(bool)>(dlsym(module.get(), "_nss_corvane_block"));
    if (!set_blocked)
        return log_debug_errno(synthetic_errno(ELIBBAD),
                               "Unable to find symbol _nss_corvane_block in " NSS_MODULE ": %s", dlerror());
    return set_blocked(block);
}

// For as long as the iterator lives.
static int block_nss_module(UserdbIterator *iterator) {
    if (!iterator->nss_module_blocked) {
        TRY(userdb_block_nss_corvane(true));
        iterator->nss_module_blocked = true;
    }
    return 0;
}

static UserdbIterator *userdb_iterator_new(LookupWhat what, UserdbFlags flags) {
    return make_object(UserdbIterator(what, flags));
}

UserdbIterator *userdb_iterator_free(UserdbIterator *iterator) {
    if (!iterator)
        return nullptr;
    if (iterator->nss_enumerating)
        iterator->what == LOOKUP_USER ? endpwent() : endgrent();
    if (iterator->nss_module_blocked)
        (void) userdb_block_nss_corvane(false);
    return destroy_object(iterator);
}

// ---- What users and groups have in common ----

static OwnedUserRecord &answer_of(UserdbIterator *iterator, UserRecord **) { return iterator->found_user; }
static OwnedGroupRecord &answer_of(UserdbIterator *iterator, GroupRecord **) { return iterator->found_group; }
static LookupWhat kind_of(UserRecord **) { return LOOKUP_USER; }
static LookupWhat kind_of(GroupRecord **) { return LOOKUP_GROUP; }

static int build_root(UserRecord **ret) {
    return user_record_build(ret, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("userName", "root"),
                                                    JSON_BUILD_PAIR_UNSIGNED("uid", 0),
                                                    JSON_BUILD_PAIR_UNSIGNED("gid", 0),
                                                    JSON_BUILD_PAIR_STRING("homeDirectory", "/root"),
                                                    JSON_BUILD_PAIR_STRING("disposition", "intrinsic")));
}
static int build_nobody(UserRecord **ret) {
    return user_record_build(ret, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("userName", "nobody"),
                                                    JSON_BUILD_PAIR_UNSIGNED("uid", UID_NOBODY),
                                                    JSON_BUILD_PAIR_UNSIGNED("gid", GID_NOBODY),
                                                    JSON_BUILD_PAIR_STRING("shell", "/usr/sbin/nologin"),
                                                    JSON_BUILD_PAIR_BOOLEAN("locked", true),
                                                    JSON_BUILD_PAIR_STRING("disposition", "intrinsic")));
}
static int build_group(const char *name, gid_t gid, GroupRecord **ret) {
    return group_record_build(ret, JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("groupName", name),
                                                     JSON_BUILD_PAIR_UNSIGNED("gid", gid),
                                                     JSON_BUILD_PAIR_STRING("disposition", "intrinsic")));
}
static int build_root(GroupRecord **ret) { return build_group("root", 0, ret); }
static int build_nobody(GroupRecord **ret) { return build_group("nobody", GID_NOBODY, ret); }

static int find_in_files(const AccountKey &key, const char *path, UserdbFlags flags, UserRecord **ret) {
    return key.name ? dropin_user_record_by_name(key.name, path, flags, ret)
                    : dropin_user_record_by_uid(key.id, path, flags, ret);
}
static int find_in_files(const AccountKey &key, const char *path, UserdbFlags flags, GroupRecord **ret) {
    return key.name ? dropin_group_record_by_name(key.name, path, flags, ret)
                    : dropin_group_record_by_gid(key.id, path, flags, ret);
}

// ---- One account ----

template <typename Record>
static int ask_services(UserdbIterator *iterator, const AccountKey &key, Record **ret) {
    using Kind = AccountKind<Record>;
    OwnedJson query;
    TRY(key.name
            ? json_build(Out(query), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING(Kind::name_field, key.name)))
            : json_build(Out(query), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_UNSIGNED(Kind::id_field, key.id))));
    TRY(userdb_start_query(iterator, Kind::method, false, query.get()));
    TRY(userdb_process(iterator));
    *ret = answer_of(iterator, ret).release();
    return 0;
}

// Asks one source after the other, until one knows the account. The result is that of the last one.
template <typename Record> static int look_up(const AccountKey &key, UserdbFlags flags, Record **ret) {
    using Kind = AccountKind<Record>;
    const OwnedUserdbIterator iterator(TRY_NEW(userdb_iterator_new(kind_of(ret), flags)));
    const int asked = ask_services(iterator.get(), key, ret);
    int r = asked;
    if (r < 0 && !(flags & USERDB_NO_DROPIN) && !iterator->covers_dropins)
        r = find_in_files(key, nullptr, flags, ret);
    if (r < 0 && !(flags & USERDB_NO_NSS) && !iterator->covers_nss) {
        const bool with_shadow = !(flags & USERDB_NO_SHADOW);
        r = block_nss_module(iterator.get());
        if (r >= 0)
            r = key.name ? Kind::nss_by_name(key.name, with_shadow, ret)
                         : Kind::nss_by_id(key.id, with_shadow, ret);
    }
    if (r < 0 && !(flags & USERDB_NO_SYNTHESIS)) {
        if (key.is("root", 0))
            return build_root(ret);
        if (key.is("nobody", UID_NOBODY) && synthesize_nobody())
            return build_nobody(ret);
    }
    return r == -ESRCH && iterator->lost_multiplexer() ? asked : r; // it may have known the account
}

template <typename Record>
static int look_up_valid(bool is_valid, const AccountKey &key, UserdbFlags flags, Record **ret) {
    if (!is_valid)
        return -EINVAL;
    typename AccountKind<Record>::Owner record;
    TRY(look_up(key, flags, Out(record)));
    if (ret)
        *ret = record.release();
    return 0;
}

static bool name_is_valid(const char *name) { return valid_user_group_name(name, VALID_USER_RELAX); }

int userdb_by_name(const char *name, UserdbFlags flags, UserRecord **ret) {
    return look_up_valid(name_is_valid(name), {.name = name}, flags, ret);
}
int userdb_by_uid(uid_t uid, UserdbFlags flags, UserRecord **ret) {
    return look_up_valid(uid_is_valid(uid), {.id = uid}, flags, ret);
}
int groupdb_by_name(const char *name, UserdbFlags flags, GroupRecord **ret) {
    return look_up_valid(name_is_valid(name), {.name = name}, flags, ret);
}
int groupdb_by_gid(gid_t gid, UserdbFlags flags, GroupRecord **ret) {
    return look_up_valid(gid_is_valid(gid), {.id = gid}, flags, ret);
}

// ---- All accounts ----

static int open_nss(UserdbIterator *iterator) {
    TRY(block_nss_module(iterator));
    iterator->what == LOOKUP_USER ? setpwent() : setgrent();
    iterator->nss_enumerating = true;
    return 0;
}

static void close_nss(UserdbIterator *iterator) {
    iterator->nss_enumerating = false;
    iterator->what == LOOKUP_USER ? endpwent() : endgrent();
}

static void list_files(UserdbIterator *iterator) {
    static constexpr const char *suffixes[] = {".user", ".group", ".membership"};
    const char *suffix = suffixes[iterator->what];
    const int r =
        conf_files_list_nulstr(Out(iterator->dropin_files), suffix, nullptr,
                               CONF_FILES_REGULAR | CONF_FILES_FILTER_MASKED |
                                   flag_if(iterator->what == LOOKUP_MEMBERSHIP, CONF_FILES_BASENAME),
                               USERDB_DROPIN_DIRECTORIES);
    if (r < 0)
        log_debug_errno(r, "Failed to find %s drop-ins, ignoring: %m", suffix + 1);
}

// The members of a group that the C library knows.
static void find_members(UserdbIterator *iterator) {
    OwnedGroupRecord group;
    if (nss_group_record_by_name(iterator->only_group_name.get(), false, Out(group)) < 0)
        return;
    iterator->group_name = static_cast<OwnedString &&>(group->group_name);
    iterator->group_members = static_cast<OwnedStrings &&>(group->members);
}

// What no service covers.
static int open_own_sources(UserdbIterator *iterator) {
    if (!(iterator->flags & USERDB_NO_NSS) && !iterator->covers_nss) {
        if (iterator->only_group_name) {
            TRY(block_nss_module(iterator));
            find_members(iterator);
        } else
            TRY(open_nss(iterator));
    }
    if (!(iterator->flags & USERDB_NO_DROPIN) && !iterator->covers_dropins)
        list_files(iterator);
    return 0;
}

// The next answer of the services. 1: there is none, but now there are other sources to go on with.
static int next_answer(UserdbIterator *iterator) {
    const int r = userdb_process(iterator);
    if (r >= 0 || !iterator->lost_multiplexer())
        return r;
    iterator->asks_multiplexer = false;
    TRY(open_own_sources(iterator));
    return 1;
}

static int start_enumeration(OwnedUserdbIterator iterator, const char *method, JsonVariant *query,
                             UserdbIterator **ret) {
    const int started = userdb_start_query(iterator.get(), method, true, query);
    if (started < 0)
        iterator->covers_nss = iterator->covers_dropins = false;
    TRY(open_own_sources(iterator.get()));
    if (started < 0 && !iterator->nss_enumerating && strv_is_empty(iterator->dropin_files.get()) &&
        strv_is_empty(iterator->group_members.get()))
        return started;
    *ret = iterator.release();
    return 0;
}

int userdb_all(UserdbFlags flags, UserdbIterator **ret) {
    check(ret);
    return start_enumeration(OwnedUserdbIterator(TRY_NEW(userdb_iterator_new(LOOKUP_USER, flags))),
                             AccountKind<UserRecord>::method, nullptr, ret);
}

int groupdb_all(UserdbFlags flags, UserdbIterator **ret) {
    check(ret);
    return start_enumeration(OwnedUserdbIterator(TRY_NEW(userdb_iterator_new(LOOKUP_GROUP, flags))),
                             AccountKind<GroupRecord>::method, nullptr, ret);
}

template <typename Record> static int next_nss_record(UserdbIterator *iterator, Record **ret) {
    using Kind = AccountKind<Record>;
    errno = 0;
    const typename Kind::Entry *entry = Kind::next_entry();
    if (!entry) {
        if (errno != 0)
            log_debug_errno(errno, "Failure to iterate NSS %s database, ignoring: %m", Kind::noun);
        close_nss(iterator);
        return -ESRCH;
    }
    if (streq(Kind::name(entry), "root"))
        iterator->emit_root = false;
    if (Kind::id(entry) == UID_NOBODY)
        iterator->emit_nobody = false;

    typename Kind::Shadow shadow;
    OwnedSecret buffer;
    bool incomplete = true;
    if (!(iterator->flags & USERDB_NO_SHADOW)) {
        const int r = Kind::shadow_of(entry, &shadow, Out(buffer));
        if (r < 0)
            log_debug_errno(r, "Failed to acquire shadow entry for %s %s, ignoring: %m", Kind::noun,
                            Kind::name(entry));
        incomplete = r < 0 && ERRNO_IS_PRIVILEGE(r);
    }
    TRY(Kind::convert(entry, buffer ? &shadow : nullptr, ret));
    (*ret)->incomplete = incomplete;
    return 0;
}

// Files whose name is a number; others are found by that name only.
template <typename Record> static int next_file_record(UserdbIterator *iterator, Record **ret) {
    using Kind = AccountKind<Record>;
    while (const char *path =
               iterator->dropin_files ? iterator->dropin_files[iterator->next_dropin] : nullptr) {
        iterator->next_dropin++;
        OwnedString name;
        TRY(path_extract_filename(path, Out(name)));
        char *suffix = endswith(name.get(), Kind::suffix);
        if (!suffix)
            continue;
        *suffix = 0;
        uid_t id;
        if (parse_uid(name.get(), &id) < 0)
            continue;
        const int r = find_in_files({.id = id}, path, iterator->flags, ret);
        if (r >= 0)
            return 0;
        log_debug_errno(r, "Failed to parse %s record for %s %u, ignoring: %m", Kind::noun, Kind::id_noun,
                        id);
    }
    return -ESRCH;
}

template <typename Record> static int next_record(UserdbIterator *iterator, Record **ret) {
    if (iterator->nss_enumerating) {
        const int r = next_nss_record(iterator, ret);
        if (r >= 0)
            iterator->n_found++;
        if (r >= 0 || iterator->nss_enumerating)
            return r;
    }
    int r = next_file_record(iterator, ret);
    if (r >= 0)
        iterator->n_found++;
    if (r != -ESRCH)
        return r;

    r = next_answer(iterator);
    if (r > 0)
        return next_record(iterator, ret);
    if (r == 0) {
        *ret = answer_of(iterator, ret).release();
        return 0;
    }
    if (iterator->emit_root || iterator->emit_nobody) {
        const bool root = iterator->emit_root;
        (root ? iterator->emit_root : iterator->emit_nobody) = false;
        iterator->n_found++;
        return root ? build_root(ret) : build_nobody(ret);
    }
    return iterator->n_found > 0 ? -ESRCH : r;
}

template <typename Record> static int next_record_or_drop(UserdbIterator *iterator, Record **ret) {
    typename AccountKind<Record>::Owner record;
    TRY(next_record(iterator, Out(record)));
    if (ret)
        *ret = record.release();
    return 0;
}

int userdb_iterator_get(UserdbIterator *iterator, UserRecord **ret) {
    check(iterator && iterator->what == LOOKUP_USER);
    return next_record_or_drop(iterator, ret);
}
int groupdb_iterator_get(UserdbIterator *iterator, GroupRecord **ret) {
    check(iterator && iterator->what == LOOKUP_GROUP);
    return next_record_or_drop(iterator, ret);
}

// ---- Who belongs to which group ----

static int start_memberships(const char *user, const char *group, UserdbFlags flags, UserdbIterator **ret) {
    OwnedUserdbIterator iterator(TRY_NEW(userdb_iterator_new(LOOKUP_MEMBERSHIP, flags)));
    OwnedJson query;
    if (user) {
        iterator->only_user_name = TRY_NEW(copy_text(user));
        TRY(json_build(Out(query), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("userName", user))));
    } else if (group) {
        iterator->only_group_name = TRY_NEW(copy_text(group));
        TRY(json_build(Out(query), JSON_BUILD_OBJECT(JSON_BUILD_PAIR_STRING("groupName", group))));
    }
    return start_enumeration(static_cast<OwnedUserdbIterator &&>(iterator),
                             "io.corvane.UserDatabase.GetMemberships", query.get(), ret);
}

int membershipdb_by_user(const char *name, UserdbFlags flags, UserdbIterator **ret) {
    check(ret);
    return name_is_valid(name) ? start_memberships(name, nullptr, flags, ret) : -EINVAL;
}
int membershipdb_by_group(const char *name, UserdbFlags flags, UserdbIterator **ret) {
    check(ret);
    return name_is_valid(name) ? start_memberships(nullptr, name, flags, ret) : -EINVAL;
}
int membershipdb_all(UserdbFlags flags, UserdbIterator **ret) {
    check(ret);
    return start_memberships(nullptr, nullptr, flags, ret);
}

namespace {

struct Membership {
    OwnedString user, group;
};

} // namespace

// Takes the next group that has a member we look for.
static int next_nss_group(UserdbIterator *iterator) {
    const char *user = iterator->only_user_name.get();
    for (;;) {
        errno = 0;
        const struct group *entry = getgrent();
        if (!entry) {
            if (errno != 0)
                log_debug_errno(errno, "Failure during NSS group iteration, ignoring: %m");
            close_nss(iterator);
            return -ESRCH;
        }
        if (user ? !strv_contains(entry->gr_mem, user) : strv_is_empty(entry->gr_mem))
            continue;
        iterator->group_name = TRY_NEW(copy_text(entry->gr_name));
        iterator->group_members = TRY_NEW(user ? strv_new(user) : strv_copy(entry->gr_mem));
        iterator->next_member = 0;
        return 0;
    }
}

static int next_nss_membership(UserdbIterator *iterator, Membership *ret) {
    for (;;) {
        const char *user = iterator->group_members ? iterator->group_members[iterator->next_member] : nullptr;
        if (user) {
            iterator->next_member++;
            ret->user = TRY_NEW(copy_text(user));
            ret->group = TRY_NEW(copy_text(iterator->group_name.get()));
            return 0;
        }
        iterator->group_members.reset();
        if (!iterator->nss_enumerating)
            return -ESRCH;
        TRY(next_nss_group(iterator));
    }
}

static bool is_wanted(const char *name, const OwnedString &only) {
    return only ? streq(name, only.get()) : name_is_valid(name);
}

// "lena:wheel.membership"
static int next_file_membership(UserdbIterator *iterator, Membership *ret) {
    while (const char *name =
               iterator->dropin_files ? iterator->dropin_files[iterator->next_dropin] : nullptr) {
        iterator->next_dropin++;
        const char *suffix = endswith(name, ".membership");
        const char *colon = suffix ? strchr(name, ':') : nullptr;
        if (!colon || colon > suffix)
            continue;
        ret->user.reset(TRY_NEW(strndup(name, static_cast<size_t>(colon - name))));
        ret->group.reset(TRY_NEW(strndup(colon + 1, static_cast<size_t>(suffix - colon - 1))));
        if (is_wanted(ret->user.get(), iterator->only_user_name) &&
            is_wanted(ret->group.get(), iterator->only_group_name))
            return 0;
    }
    return -ESRCH;
}

static int next_membership(UserdbIterator *iterator, Membership *ret) {
    int r = next_nss_membership(iterator, ret);
    if (r == -ESRCH)
        r = next_file_membership(iterator, ret);
    if (r >= 0)
        iterator->n_found++;
    if (r != -ESRCH)
        return r;

    r = next_answer(iterator);
    if (r > 0)
        return next_membership(iterator, ret);
    if (r < 0)
        return iterator->n_found > 0 ? -ESRCH : r;
    ret->user = static_cast<OwnedString &&>(iterator->found_user_name);
    ret->group = static_cast<OwnedString &&>(iterator->found_group_name);
    return 0;
}

int membershipdb_iterator_get(UserdbIterator *iterator, char **ret_user, char **ret_group) {
    check(iterator && iterator->what == LOOKUP_MEMBERSHIP);
    Membership membership;
    TRY(next_membership(iterator, &membership));
    if (ret_user)
        *ret_user = membership.user.release();
    if (ret_group)
        *ret_group = membership.group.release();
    return 0;
}

int membershipdb_by_group_strv(const char *name, UserdbFlags flags, char ***ret) {
    check(ret);
    OwnedUserdbIterator iterator;
    TRY(membershipdb_by_group(name, flags, Out(iterator)));
    OwnedStrings members;
    size_t n = 0;
    for (;;) {
        OwnedString user;
        const int r = membershipdb_iterator_get(iterator.get(), Out(user), nullptr);
        if (r == -ESRCH)
            break;
        TRY(r);
        TRY(strv_consume_with_size(InOut(members), &n, user.release()));
    }
    strv_uniq(strv_sort(members.get()));
    *ret = members.release();
    return 0;
}
