#pragma once
// 128-bit identifiers: of the machine, of this boot and of one run of a service, random ones, and ones
// derived for a single application. They are written as 32 hexadecimal digits or in the groups of a UUID.
#include "basic/collections/key-hashing.h"
#include "basic/identifier-type.h"
#include "fundamental/api.h"
#include "fundamental/flags.h"

#include <stddef.h>

constexpr size_t CV_ID128_STRING_MAX = 33; // with the NUL
constexpr size_t CV_ID128_UUID_STRING_MAX = 37;

// How files hold identifiers.
enum Id128Format : unsigned {
    ID128_FORMAT_PLAIN = 1u << 0,
    ID128_FORMAT_UUID = 1u << 1,
    ID128_FORMAT_ANY = ID128_FORMAT_PLAIN | ID128_FORMAT_UUID,
    ID128_SYNC_ON_WRITE = 1u << 2,
    ID128_REFUSE_NULL = 1u << 3, // -ENOMEDIUM for 32 zeros
};
CV_FLAGS(Id128Format);

CV_API_BEGIN
char *cv_id128_to_string(cv_id128_t id, char buffer[CV_ID128_STRING_MAX]);
char *cv_id128_to_uuid_string(cv_id128_t id, char buffer[CV_ID128_UUID_STRING_MAX]);
int cv_id128_from_string(const char *text, cv_id128_t *ret);
int id128_from_string_nonzero(const char *text, cv_id128_t *ret); // -ENXIO for 32 zeros
bool id128_is_valid(const char *text);
int cv_id128_string_equal(const char *text, cv_id128_t id); // 1 or 0

// -ENOMEDIUM: empty, -ENOPKG: "uninitialized", -EUCLEAN: something else than an identifier.
int id128_read_fd(int fd, Id128Format format, cv_id128_t *ret);
int id128_read_at(int dir_fd, const char *path, Id128Format format, cv_id128_t *ret);
int id128_write_fd(int fd, Id128Format format, cv_id128_t id);
int id128_write_at(int dir_fd, const char *path, Id128Format format, cv_id128_t id);

// Read once in each thread.
int cv_id128_get_machine(cv_id128_t *ret);
int cv_id128_get_boot(cv_id128_t *ret);
int cv_id128_get_invocation(cv_id128_t *ret); // -ENXIO outside of services
// Of the system that lies below a root.
int id128_get_machine(const char *root, cv_id128_t *ret);
int id128_get_machine_at(int root_fd, cv_id128_t *ret);
int id128_get_product(cv_id128_t *ret); // what the firmware says

int cv_id128_randomize(cv_id128_t *ret);
cv_id128_t id128_digest(const void *data, size_t size); // SIZE_MAX: a text
cv_id128_t id128_make_v4_uuid(cv_id128_t id);
// What an application may show: the identifier behind it can't be found from it.
int cv_id128_get_app_specific(cv_id128_t base, cv_id128_t application, cv_id128_t *ret);
int cv_id128_get_machine_app_specific(cv_id128_t application, cv_id128_t *ret);
int cv_id128_get_boot_app_specific(cv_id128_t application, cv_id128_t *ret);

bool cv_id128_in_set_sentinel(cv_id128_t id, ...); // ended by the null id

void id128_hash_func(const cv_id128_t *id, SiphashState *state);
int id128_compare_func(const cv_id128_t *a, const cv_id128_t *b);
extern const hash_ops id128_hash_ops;
extern const hash_ops id128_hash_ops_free;
CV_API_END

inline bool cv_id128_equal(cv_id128_t a, cv_id128_t b) {
    return a.qwords[0] == b.qwords[0] && a.qwords[1] == b.qwords[1];
}
template <typename... Ids> bool cv_id128_in_set(cv_id128_t id, Ids... ids) {
    return (cv_id128_equal(id, ids) || ...);
}
inline bool cv_id128_is_null(cv_id128_t id) { return !(id.qwords[0] | id.qwords[1]); }

// For messages: log_info("Machine %s", id128_text(id).text)
struct Id128Text {
    char text[CV_ID128_UUID_STRING_MAX];
};
inline Id128Text id128_text(cv_id128_t id) {
    Id128Text result;
    cv_id128_to_string(id, result.text);
    return result;
}
inline Id128Text id128_uuid_text(cv_id128_t id) {
    Id128Text result;
    cv_id128_to_uuid_string(id, result.text);
    return result;
}
