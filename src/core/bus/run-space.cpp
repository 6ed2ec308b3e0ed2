#include "core/bus/run-space.h"

#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "core/bus/object-tree.h"
#include "fundamental/result.h"

#include <sys/statvfs.h>

static constexpr uint64_t SPACE_MIN = 16 * 1024 * 1024, FILES_MIN = 100;

static int get_run_space(uint64_t *ret, cv_bus_error *error, uint64_t *ret_files = nullptr) {
    struct statvfs status;
    if (statvfs("/run/corvane", &status) < 0)
        return cv_bus_error_set_errnof(error, errno, "Failed to statvfs(/run/corvane): %m");
    *ret = static_cast<uint64_t>(status.f_bfree) * status.f_frsize;
    if (ret_files)
        *ret_files = status.f_files > 0 ? status.f_ffree : UINT64_MAX; // or nobody counts them
    return 0;
}

int verify_run_space(const char *message, cv_bus_error *error) {
    uint64_t available, files;
    TRY(get_run_space(&available, error, &files));
    if (available >= SPACE_MIN && files >= FILES_MIN)
        return 0;
    if (available >= SPACE_MIN)
        return cv_bus_error_setf(error, BUS_MANAGER_NAME ".DiskFull",
                                 "%s, /run/corvane/ has room for only %lu more files.", message, files);
    return cv_bus_error_setf(error, BUS_MANAGER_NAME ".DiskFull",
                             "%s, not enough space available on /run/corvane/. Currently, %s are free, but a "
                             "safety buffer of %s is enforced.",
                             message, format_bytes(available).text, format_bytes(SPACE_MIN).text);
}

int verify_run_space_permissive(const char *message, cv_bus_error *error) {
    uint64_t available;
    TRY(get_run_space(&available, error));
    if (available < SPACE_MIN)
        log_warning("Dangerously low amount of free space on /run/corvane/, %s.\n"
                    "Currently, %s are free, but %s are suggested. Proceeding anyway.",
                    message, format_bytes(available).text, format_bytes(SPACE_MIN).text);
    return 0;
}

int verify_run_space_and_log(const char *message) {
    BusError error;
    const int r = verify_run_space(message, &error);
    return r < 0 ? log_error_errno(r, "%s", BusErrorText(&error, r).text) : r;
}
