// Plays the library for encrypted volumes: it keeps tokens and writes down what it is asked to do. An active
// volume is a file in its folder, with what the volume's device holds.
#include <errno.h>
#include <filesystem>
#include <fstream>
#include <stdint.h>
#include <stdio.h>
#include <string.h>
#include <string>

// What the `void *` handles point to: made by crypt_init() or crypt_init_by_name(), deleted by
// crypt_free(). `device` is the file that activation copies, and `hash` the key bytes recorded for
// a volume opened by name.
struct Volume {
    std::string device, hash;
};

extern "C" {

char volume_calls[4096]; // a line for each call that changes something
// Appends at the terminating zero. When the buffer is full, snprintf() cuts the line and still
// ends the text, so the length stays below the buffer's size and the subtraction can't wrap.
static void note(const char *what, const char *detail) {
    const size_t length = strlen(volume_calls);
    snprintf(volume_calls + length, sizeof volume_calls - length, "%s %s\n", what, detail);
}

// One table for all handles; a slot whose first byte is 0 is free.
static char tokens[4][256];

// Hands out a pointer into the table, so setting the same token later changes the text behind it.
int crypt_token_json_get(void *, int token, const char **json) {
    if (token < 0 || token > 3 || !tokens[token][0])
        return -EINVAL;
    *json = tokens[token];
    return token;
}

// A negative number asks for the first free slot: with 0 and 1 taken, -1 stores in 2. The loop
// stops once `token` is set, and with all four taken the result is -EINVAL. Text beyond 255 bytes
// is cut.
int crypt_token_json_set(void *, int token, const char *json) {
    for (int i = 0; token < 0 && i < 4; i++)
        if (!tokens[i][0])
            token = i;
    if (token < 0)
        return -EINVAL;
    snprintf(tokens[token], sizeof tokens[token], "%s", json);
    return token;
}

// Reads only the first two members of the caller's structure, both pointers to text.
int crypt_set_pbkdf_type(void *, const void *description) {
    const char *const *texts = static_cast<const char *const *>(description);
    note(texts[0], texts[1]);
    return 1;
}

void (*volume_log)(int level, const char *message, void *userdata);
// Keeps the callback where a test can reach it; the handle and the user data are dropped.
void crypt_set_log_callback(void *, void (*log)(int, const char *, void *), void *) { volume_log = log; }
void crypt_set_debug_level(int) {}
void crypt_free(void *device) {
    note("free", "");
    delete static_cast<Volume *>(device);
}

// Read anew at each call, so a test may change it in between; the text it points to has to stay
// alive.
const char *volume_folder = "/nonexistent";
// A negative value is returned by crypt_activate_by_signed_key() before anything is copied or
// noted.
int volume_signature_result = 0; // of the kernel's check
const char *crypt_get_dir() { return volume_folder; }

// The path isn't looked at before activation.
int crypt_init(void **device, const char *path) {
    *device = new Volume{.device = path, .hash = ""};
    return 0;
}
int crypt_load(void *, const char *type, void *) {
    note("load", type ? type : "any");
    return 0;
}
// From now on activation copies this file instead of the one given to crypt_init().
int crypt_set_data_device(void *device, const char *path) {
    static_cast<Volume *>(device)->device = path;
    return 0;
}

// Shared by the three ways to activate. A name in use is refused before anything is written, and
// the call is noted only after the copy is made.
static int activate(void *device, const char *name, const char *how, const std::string &hash) {
    const std::string node = std::string(volume_folder) + "/" + name;
    if (std::filesystem::exists(node))
        return -EEXIST;
    std::filesystem::copy_file(static_cast<Volume *>(device)->device, node);
    // crypt_init_by_name() needs this file to find the volume, so it is written even when there is
    // no hash.
    std::ofstream(node + ".hash") << hash;
    note(how, name);
    return 0;
}
int crypt_activate_by_passphrase(void *device, const char *name, int, const char *passphrase, size_t size,
                                 uint32_t) {
    // The passphrase comes with a size and needn't end in a zero byte.
    const std::string given(passphrase, size);
    // Besides "right", the device's own file name fits: "disk" opens "/tmp/a/disk". This lets a
    // test give each volume a different passphrase.
    const bool fits = given == "right" || static_cast<Volume *>(device)->device.ends_with("/" + given);
    // Without a name the passphrase is only checked, and nothing is activated or noted.
    return !fits ? -EPERM : name ? activate(device, name, "decrypt", "") : 0;
}
// Takes whatever key it is given and records it, so that crypt_volume_key_get() can return it
// later.
int crypt_activate_by_volume_key(void *device, const char *name, const char *key, size_t size, uint32_t) {
    return activate(device, name, "verify", std::string(key, size));
}
int crypt_activate_by_signed_key(void *device, const char *name, const char *key, size_t size, const char *,
                                 size_t, uint32_t) {
    return volume_signature_result < 0 ? volume_signature_result
                                       : activate(device, name, "verify signed", std::string(key, size));
}
// Goes by the hash file that activate() left. The new handle's device is the active volume's own
// file.
int crypt_init_by_name(void **device, const char *name) {
    const std::string node = std::string(volume_folder) + "/" + name;
    std::ifstream hash(node + ".hash");
    if (!hash)
        return -ENODEV;
    *device = new Volume{.device = node, .hash = std::string(std::istreambuf_iterator<char>(hash), {})};
    return 0;
}
int crypt_get_verity_info(void *, void *) { return 0; } // nothing is signed
// Copies at most `*size` bytes, adds no terminating zero and sets `*size` to the number copied: a
// hash of 3 bytes in a buffer of 32 gives 3.
int crypt_volume_key_get(void *device, int, char *key, size_t *size, const char *, size_t) {
    const std::string &hash = static_cast<Volume *>(device)->hash;
    *size = hash.copy(key, *size);
    return 0;
}
// The request is noted and answered with 0 in either case. The file stays if this process still
// has it open, which its links in /proc/self/fd show.
int crypt_deactivate_by_name(void *, const char *name, uint32_t) {
    note("remove", name);
    const std::string node = std::string(volume_folder) + "/" + name;
    std::error_code error;
    // The error code keeps a descriptor that can't be read from throwing; its path is then empty
    // and doesn't match.
    for (const auto &open : std::filesystem::directory_iterator("/proc/self/fd"))
        if (std::filesystem::read_symlink(open, error) == node)
            return 0; // it goes with its last user
    std::filesystem::remove(node, error);
    return 0;
}

// With C linkage the symbol is the bare name, so these can be found without the real parameters.
#define NOT_PLAYED(name)                                                                                     \
    int name() { return -ENOSYS; }
NOT_PLAYED(crypt_format)
NOT_PLAYED(crypt_get_cipher)
NOT_PLAYED(crypt_get_cipher_mode)
NOT_PLAYED(crypt_get_data_offset)
NOT_PLAYED(crypt_get_device_name)
NOT_PLAYED(crypt_get_type)
NOT_PLAYED(crypt_get_uuid)
NOT_PLAYED(crypt_get_volume_key_size)
NOT_PLAYED(crypt_header_restore)
NOT_PLAYED(crypt_keyslot_add_by_volume_key)
NOT_PLAYED(crypt_keyslot_destroy)
NOT_PLAYED(crypt_keyslot_max)
NOT_PLAYED(crypt_metadata_locking)
NOT_PLAYED(crypt_reencrypt)
NOT_PLAYED(crypt_reencrypt_init_by_passphrase)
NOT_PLAYED(crypt_resize)
NOT_PLAYED(crypt_resume_by_passphrase)
NOT_PLAYED(crypt_set_data_offset)
NOT_PLAYED(crypt_set_metadata_size)
NOT_PLAYED(crypt_suspend)
NOT_PLAYED(crypt_token_max)
NOT_PLAYED(crypt_token_status)
NOT_PLAYED(crypt_volume_key_keyring)
}
