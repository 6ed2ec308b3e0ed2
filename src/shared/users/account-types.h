#pragma once
// What the system knows about an account: the records of a user and of a group as they are held in memory.
// Records come as JSON objects whose sections differ in who may see them and where they count.
#include "basic/identifier-type.h"
#include "basic/text/name-table.h"
#include "basic/text/string-vector.h"
#include "basic/time/time-units.h"
#include "basic/users/user-identity.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/owned-bytes.h"
#include "shared/json/json-value.h"

#include <limits.h>
#include <stdint.h>
#include <sys/resource.h>
#include <sys/types.h>

// Later sections override earlier ones, in the order regular, perMachine, binding, status.
enum UserRecordMask : uint32_t {
    USER_RECORD_REGULAR = 1u << 0,     // the fields at the top
    USER_RECORD_SECRET = 1u << 1,      // passwords in the clear
    USER_RECORD_PRIVILEGED = 1u << 2,  // hashed passwords and keys
    USER_RECORD_PER_MACHINE = 1u << 3, // settings for some machines only
    USER_RECORD_BINDING = 1u << 4,     // what a machine chose for the account
    USER_RECORD_STATUS = 1u << 5,      // what a machine saw of it
    USER_RECORD_SIGNATURE = 1u << 6,
    _USER_RECORD_MASK_MAX = (1u << 7) - 1,
};
CV_FLAGS(UserRecordMask);

// Which sections a record has to have, may have, and loses before it is read.
enum UserRecordLoadFlags : uint32_t {
    USER_RECORD_REQUIRE_REGULAR = USER_RECORD_REGULAR << 7,
    USER_RECORD_REQUIRE_SECRET = USER_RECORD_SECRET << 7,
    USER_RECORD_REQUIRE_PRIVILEGED = USER_RECORD_PRIVILEGED << 7,
    USER_RECORD_REQUIRE_PER_MACHINE = USER_RECORD_PER_MACHINE << 7,
    USER_RECORD_REQUIRE_BINDING = USER_RECORD_BINDING << 7,
    USER_RECORD_REQUIRE_STATUS = USER_RECORD_STATUS << 7,
    USER_RECORD_REQUIRE_SIGNATURE = USER_RECORD_SIGNATURE << 7,

    USER_RECORD_ALLOW_REGULAR = USER_RECORD_REGULAR << 14,
    USER_RECORD_ALLOW_SECRET = USER_RECORD_SECRET << 14,
    USER_RECORD_ALLOW_PRIVILEGED = USER_RECORD_PRIVILEGED << 14,
    USER_RECORD_ALLOW_PER_MACHINE = USER_RECORD_PER_MACHINE << 14,
    USER_RECORD_ALLOW_BINDING = USER_RECORD_BINDING << 14,
    USER_RECORD_ALLOW_STATUS = USER_RECORD_STATUS << 14,
    USER_RECORD_ALLOW_SIGNATURE = USER_RECORD_SIGNATURE << 14,

    USER_RECORD_STRIP_REGULAR = USER_RECORD_REGULAR << 21,
    USER_RECORD_STRIP_SECRET = USER_RECORD_SECRET << 21,
    USER_RECORD_STRIP_PRIVILEGED = USER_RECORD_PRIVILEGED << 21,
    USER_RECORD_STRIP_PER_MACHINE = USER_RECORD_PER_MACHINE << 21,
    USER_RECORD_STRIP_BINDING = USER_RECORD_BINDING << 21,
    USER_RECORD_STRIP_STATUS = USER_RECORD_STATUS << 21,
    USER_RECORD_STRIP_SIGNATURE = USER_RECORD_SIGNATURE << 21,

    USER_RECORD_LOG = 1u << 28,        // problems are errors or warnings, not only debug messages
    USER_RECORD_PERMISSIVE = 1u << 29, // skip fields that can't be read
    USER_RECORD_EMPTY_OK = 1u << 30,

    USER_RECORD_LOAD_FULL = USER_RECORD_REQUIRE_REGULAR | USER_RECORD_ALLOW_SECRET |
                            USER_RECORD_ALLOW_PRIVILEGED | USER_RECORD_ALLOW_PER_MACHINE |
                            USER_RECORD_ALLOW_BINDING | USER_RECORD_ALLOW_STATUS |
                            USER_RECORD_ALLOW_SIGNATURE,
};
CV_FLAGS(UserRecordLoadFlags);

enum UserDisposition : int {
    USER_INTRINSIC, // root and nobody
    USER_SYSTEM,
    USER_DYNAMIC, // of a service, while it runs
    USER_REGULAR, // a person
    USER_CONTAINER,
    USER_RESERVED,
    _USER_DISPOSITION_MAX,
    _USER_DISPOSITION_INVALID = -EINVAL,
};

enum UserStorage : int {
    USER_CLASSIC, // a plain home directory
    USER_LUKS,
    USER_DIRECTORY,
    USER_SUBVOLUME,
    USER_FSCRYPT,
    USER_CIFS,
    _USER_STORAGE_MAX,
    _USER_STORAGE_INVALID = -EINVAL,
};

enum AutoResizeMode : int {
    AUTO_RESIZE_OFF,
    AUTO_RESIZE_GROW,
    AUTO_RESIZE_SHRINK_AND_GROW,
    _AUTO_RESIZE_MODE_MAX,
    _AUTO_RESIZE_MODE_INVALID = -EINVAL,
};

// Where lookups may ask.
enum UserdbFlags : unsigned {
    USERDB_NO_NSS = 1u << 0,
    USERDB_NO_VARLINK = 1u << 1,
    USERDB_NO_DROPIN = 1u << 2,
    USERDB_NO_SHADOW = 1u << 3, // nothing that is privileged; records found so are incomplete
    USERDB_NO_DYNAMIC_USER = 1u << 4,
    USERDB_NO_MULTIPLEXER = 1u << 5,
    USERDB_NO_SYNTHESIS = 1u << 6, // no built-in root and nobody
};
CV_FLAGS(UserdbFlags);

constexpr uint64_t REBALANCE_WEIGHT_OFF = 0;
constexpr uint64_t REBALANCE_WEIGHT_DEFAULT = 100;

// A row of objects that grows at its end.
template <typename Item> class ItemList {
public:
    ItemList() = default;
    ItemList(ItemList &&other) : items_(other.items_), count_(other.count_) {
        other.items_ = nullptr;
        other.count_ = 0;
    }
    ~ItemList() {
        for (Item &item : *this)
            item.~Item();
        free(items_);
    }

    [[nodiscard]] int add(Item &&item) {
        if (!greedy_realloc(items_, count_ + 1))
            return -ENOMEM;
        new (items_ + count_++) Item(static_cast<Item &&>(item));
        return 0;
    }
    // Takes all of them over, or none.
    [[nodiscard]] int add_all(ItemList &&more) {
        if (!greedy_realloc(items_, count_ + more.count_))
            return -ENOMEM;
        for (Item &item : more)
            new (items_ + count_++) Item(static_cast<Item &&>(item));
        return 0;
    }
    size_t size() const { return count_; }
    Item *begin() const { return items_; }
    Item *end() const { return items_ + count_; }
    Item &operator[](size_t index) const { return items_[index]; }

private:
    Item *items_ = nullptr;
    size_t count_ = 0;
};

struct Pkcs11EncryptedKey {
    SecretBytes data;
    OwnedString uri;
    OwnedSecret hashed_password;
};

using Fido2HmacCredential = PlainBytes;

struct Fido2HmacSalt {
    Fido2HmacCredential credential;
    SecretBytes salt;
    OwnedSecret hashed_password;
    int uv = -1; // what the token asked for when the key was made
    int up = -1;
    int client_pin = -1;
};

struct RecoveryKey {
    OwnedString type;
    OwnedSecret hashed_password;
};

// Unset are: texts and lists as NULL, tristates as -1, numbers, times and sizes as UINT64_MAX, modes and ids
// as -1, and enumerations as -EINVAL. The functions beside this header know what to take then.
struct UserRecord {
    unsigned n_ref = 1;
    UserRecordMask mask{};
    bool incomplete = false; // privileged data was withheld from the caller

    OwnedString user_name;
    OwnedString realm;
    OwnedString user_name_and_realm_auto;
    OwnedString real_name;
    OwnedString email_address;
    OwnedSecret password_hint;
    OwnedString icon_name;
    OwnedString location;

    UserDisposition disposition = _USER_DISPOSITION_INVALID;
    uint64_t last_change_usec = UINT64_MAX;
    uint64_t last_password_change_usec = UINT64_MAX;

    OwnedString shell;
    mode_t umask = static_cast<mode_t>(-1);
    OwnedStrings environment;
    OwnedString time_zone;
    OwnedString preferred_language;
    int nice_level = INT_MAX;
    OwnedBlock<struct rlimit> rlimits[RLIMIT_NLIMITS];

    int locked = -1;
    uint64_t not_before_usec = UINT64_MAX;
    uint64_t not_after_usec = UINT64_MAX;

    UserStorage storage = _USER_STORAGE_INVALID;
    uint64_t disk_size = UINT64_MAX;
    uint64_t disk_size_relative = UINT64_MAX;
    OwnedString skeleton_directory;
    mode_t access_mode = static_cast<mode_t>(-1);
    AutoResizeMode auto_resize_mode = _AUTO_RESIZE_MODE_INVALID;
    uint64_t rebalance_weight = UINT64_MAX;

    uint64_t tasks_max = UINT64_MAX;
    uint64_t memory_high = UINT64_MAX;
    uint64_t memory_max = UINT64_MAX;
    uint64_t cpu_weight = UINT64_MAX;
    uint64_t io_weight = UINT64_MAX;

    bool mount_no_suid = true;
    bool mount_no_devices = true;
    bool mount_no_execute = false;

    OwnedSecrets hashed_password;
    OwnedSecrets ssh_authorized_keys;
    OwnedSecrets password;
    OwnedSecrets token_pin;

    OwnedString cifs_domain;
    OwnedString cifs_user_name;
    OwnedString cifs_service;
    OwnedString cifs_extra_mount_options;

    OwnedString image_path;
    OwnedString image_path_auto;
    OwnedString home_directory;
    OwnedString home_directory_auto;

    uid_t uid = UID_INVALID;
    gid_t gid = GID_INVALID;
    OwnedStrings member_of;

    OwnedString file_system_type;
    cv_id128_t partition_uuid{};
    cv_id128_t luks_uuid{};
    cv_id128_t file_system_uuid{};

    int luks_discard = -1;
    int luks_offline_discard = -1;
    OwnedString luks_cipher;
    OwnedString luks_cipher_mode;
    uint64_t luks_volume_key_size = UINT64_MAX;
    OwnedString luks_pbkdf_hash_algorithm;
    OwnedString luks_pbkdf_type;
    uint64_t luks_pbkdf_force_iterations = UINT64_MAX;
    uint64_t luks_pbkdf_time_cost_usec = UINT64_MAX;
    uint64_t luks_pbkdf_memory_cost = UINT64_MAX;
    uint64_t luks_pbkdf_parallel_threads = UINT64_MAX;
    uint64_t luks_sector_size = UINT64_MAX;
    OwnedString luks_extra_mount_options;

    uint64_t disk_usage = UINT64_MAX;
    uint64_t disk_free = UINT64_MAX;
    uint64_t disk_ceiling = UINT64_MAX;
    uint64_t disk_floor = UINT64_MAX;

    OwnedString state;
    OwnedString service;
    int signed_locally = -1;

    uint64_t good_authentication_counter = UINT64_MAX;
    uint64_t bad_authentication_counter = UINT64_MAX;
    uint64_t last_good_authentication_usec = UINT64_MAX;
    uint64_t last_bad_authentication_usec = UINT64_MAX;
    uint64_t ratelimit_begin_usec = UINT64_MAX;
    uint64_t ratelimit_count = UINT64_MAX;
    uint64_t ratelimit_interval_usec = UINT64_MAX;
    uint64_t ratelimit_burst = UINT64_MAX;

    int removable = -1;
    int enforce_password_policy = -1;
    int auto_login = -1;
    int drop_caches = -1;
    uint64_t stop_delay_usec = UINT64_MAX;
    int kill_processes = -1;

    uint64_t password_change_min_usec = UINT64_MAX;
    uint64_t password_change_max_usec = UINT64_MAX;
    uint64_t password_change_warn_usec = UINT64_MAX;
    uint64_t password_change_inactive_usec = UINT64_MAX;
    int password_change_now = -1;

    OwnedStrings pkcs11_token_uri;
    ItemList<Pkcs11EncryptedKey> pkcs11_encrypted_key;
    int pkcs11_protected_authentication_path_permitted = -1;

    ItemList<Fido2HmacCredential> fido2_hmac_credential;
    ItemList<Fido2HmacSalt> fido2_hmac_salt;
    int fido2_user_presence_permitted = -1;
    int fido2_user_verification_permitted = -1;

    OwnedStrings recovery_key_type;
    ItemList<RecoveryKey> recovery_key;

    OwnedStrings capability_bounding_set;
    OwnedStrings capability_ambient_set;

    OwnedJson json; // what the record was read from
};

struct GroupRecord {
    unsigned n_ref = 1;
    UserRecordMask mask{};
    bool incomplete = false;

    OwnedString group_name;
    OwnedString realm;
    OwnedString group_name_and_realm_auto;
    OwnedString description;

    UserDisposition disposition = _USER_DISPOSITION_INVALID;
    uint64_t last_change_usec = UINT64_MAX;
    gid_t gid = GID_INVALID;
    OwnedStrings members;
    OwnedString service;
    OwnedStrings administrators;
    OwnedSecrets hashed_password;

    OwnedJson json;
};
