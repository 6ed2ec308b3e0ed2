/*
 * Holds a test for each type of condition and the table through which condition_test_of() hands
 * them out. A test gets the parameter as text and a list of environment assignments, and answers
 * with a positive number if the condition holds, 0 if not, or a negative error. Comparisons of
 * kernel, os-release, firmware and pressure are passed on to functions of their own. Tests of
 * paths resolve the parameter first and mostly fold errors into a plain yes or no. Apart from the
 * cached first-boot answer, the tests here keep no state between calls.
 */
#include "shared/conditions/condition-tests.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/files/directory-entries.h"
#include "basic/files/file-kinds.h"
#include "basic/files/line-reading.h"
#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/audit-session.h"
#include "basic/process/cpu-features.h"
#include "basic/process/process-identity.h"
#include "basic/system/build-identity.h"
#include "basic/system/firmware-variables.h"
#include "basic/system/host-names.h"
#include "basic/system/kernel-arguments.h"
#include "basic/system/kernel-names.h"
#include "basic/system/system-facts.h"
#include "basic/system/virtualization.h"
#include "basic/text/environment-block.h"
#include "basic/text/path-patterns.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/users/system-ids.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/boot-loader/boot-loader-variables.h"
#include "shared/collections/bit-sets.h"
#include "shared/conditions/comparisons.h"
#include "shared/credentials/credential-names.h"
#include "shared/disks/block-devices.h"
#include "shared/labels/security-modules.h"
#include "shared/power/power-supply.h"
#include "shared/tpm2/tpm2-support.h"

#include <initializer_list>
#include <unistd.h>

static int test_architecture(char *parameter, strv_view) {
    const Architecture running = uname_architecture();
    if (running < 0)
        return running;
    // The word "native" stands for x86-64 here, whatever the kernel reports.
    return running ==
           (streq(parameter, "native") ? ARCHITECTURE_X86_64 : architecture_from_string(parameter));
}

static int test_firmware(char *parameter, strv_view) { return condition_test_firmware(parameter); }

static int test_virtualization(char *parameter, strv_view) {
    // User namespaces are a question apart from the kind of virtualization, so this is answered
    // before detection, which may fail.
    if (streq(parameter, "private-users"))
        return running_in_userns();
    const Virtualization kind = detect_virtualization();
    if (kind < 0)
        return kind;
    // A boolean asks only whether there is virtualization of any kind; other texts name a class or
    // one exact kind.
    const int wanted = parse_boolean(parameter);
    if (wanted >= 0)
        return (kind != VIRTUALIZATION_NONE) == wanted;
    if (streq(parameter, "vm"))
        return virtualization_is_vm(kind);
    if (streq(parameter, "container"))
        return virtualization_is_container(kind);
    // The name of the "none" kind doesn't match here, so its absence has to be asked for with a
    // boolean.
    return kind != VIRTUALIZATION_NONE && streq(parameter, virtualization_to_string(kind));
}

static int test_host(char *parameter, strv_view) {
    cv_id128_t wanted;
    // A text that reads as an ID is compared with the machine ID only, and not tried as a host
    // name.
    if (cv_id128_from_string(parameter, &wanted) >= 0) {
        cv_id128_t machine;
        TRY(cv_id128_get_machine(&machine));
        return cv_id128_equal(machine, wanted);
    }
    OwnedString name;
    if (gethostname_full(GET_HOSTNAME_ACCEPT_LOCALHOST | GET_HOSTNAME_USE_DEFAULT, Out(name)) < 0)
        return -ENOMEM;
    // The parameter is the pattern and the host name the text, so "web*" fits "web1" in upper or
    // lower case.
    const int r = fnmatch_no_case(parameter, name.get());
    return r < 0 ? log_debug_errno(r, "fnmatch() failed.") : r;
}

// A plain name matches an assignment of any value, too.
static bool contains_assignment(strv_view entries, const char *wanted) {
    // The name "quiet" matches "quiet" and "quiet=1" but not "quietly", because the character
    // behind the prefix has to end the entry or be "=". With a value given, as in "a=1", the whole
    // entry has to be equal.
    const size_t length = strlen(wanted);
    const bool any_value = !strchr(wanted, '=');
    for (const char *entry : each_string(entries))
        if (strncmp(entry, wanted, length) == 0 &&
            (entry[length] == 0 || (any_value && entry[length] == '=')))
            return true;
    return false;
}

static int test_kernel_command_line(char *parameter, strv_view) {
    OwnedStrings words;
    TRY(proc_cmdline_strv(Out(words)));
    return contains_assignment(words.get(), parameter);
}

static int test_environment(char *parameter, strv_view environment) {
    // This is the one test that uses its second argument: it looks at the list it is given and not
    // at the process's own environment.
    return contains_assignment(environment, parameter);
}

static int test_kernel_version(char *parameter, strv_view) {
    return condition_test_kernel_version(parameter);
}

static int test_credential(char *parameter, strv_view) {
    // No credential can have such a name, so the answer is no and not an error.
    if (!credential_name_valid(parameter))
        return false;
    // Plain and encrypted credentials lie in separate directories, and either will do. -ENXIO
    // means that one of them isn't set, and the other is still tried.
    for (auto get_directory : {get_credentials_dir, get_encrypted_credentials_dir}) {
        const char *directory;
        const int r = get_directory(&directory);
        if (r == -ENXIO)
            continue;
        if (r < 0)
            return r;
        const OwnedString path = TRY_NEW(path_join(directory, parameter));
        // The entry itself counts: a symbolic link is enough, even if it leads nowhere.
        if (faccessat(AT_FDCWD, path.get(), F_OK, AT_SYMLINK_NOFOLLOW) >= 0)
            return true;
        if (errno != ENOENT)
            return -errno;
    }
    return false;
}

static int test_security(char *parameter, strv_view) {
    // The lambdas give functions with different results one common type. Where a result can be
    // negative, "> 0" makes an error count as no. "tpm2" needs support from the firmware and from
    // the kernel's subsystem, not just one of them.
    static constexpr struct {
        const char *name;
        bool (*active)();
    } features[] = {
        {"selinux", [] { return mac_selinux_use(); }},
        {"smack", [] { return mac_smack_use(); }},
        {"apparmor", [] { return mac_apparmor_use(); }},
        {"audit", [] { return use_audit(); }},
        {"ima", [] { return use_ima(); }},
        {"tomoyo", [] { return mac_tomoyo_use(); }},
        {"uefi-secureboot", [] { return is_efi_secure_boot(); }},
        {"tpm2", [] { return FLAGS_SET(tpm2_support(), TPM2_SUPPORT_FIRMWARE | TPM2_SUPPORT_SUBSYSTEM); }},
        {"cvm", [] { return detect_confidential_virtualization() > 0; }},
        {"measured-uki", [] { return efi_measured_uki(LOG_DEBUG) > 0; }},
    };
    for (const auto &feature : features)
        if (streq(parameter, feature.name))
            return feature.active();
    // An unknown name is a feature that isn't active, not an error.
    return false;
}

static int test_capability(char *parameter, strv_view) {
    const int capability = capability_from_name(parameter);
    if (capability < 0)
        return -EINVAL;
    OwnedStream status;
    TRY(xfopenat_full(AT_FDCWD, "/proc/self/status", "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(status)));
    // All bits are set to begin with, so if the status file has no such line, the capability
    // counts as available.
    unsigned long long bounding_set = ~0ULL;
    for (;;) {
        OwnedString line;
        if (TRY(read_line(status.get(), LONG_LINE_MAX, Out(line))) == 0)
            break;
        const char *value = startswith(static_cast<const char *>(line.get()), "CapBnd:");
        if (!value)
            continue;
        // The kernel writes the set in hexadecimal, and the conversion skips the blanks before it.
        if (sscanf(value, "%llx", &bounding_set) != 1)
            return -EIO;
        break;
    }
    // Bit n stands for capability n. A set of 5 holds 0 and 2: shifted by 2 it leaves 1, shifted
    // by 1 it leaves 2, whose lowest bit is 0.
    return (bounding_set >> capability) & 1;
}

static int test_ac_power(char *parameter, strv_view) {
    const int wanted = TRY(parse_boolean(parameter));
    // Reducing the result to a truth value first makes a negative one count as external power.
    return (on_ac_power() != 0) == wanted;
}

// Takes the operator off a limit; without one the limit is the least that will do.
static CompareOperator take_order(const char **text) {
    // Without flags "=" is a numeric comparison, and neither string nor glob operators can come
    // out, so test_order() gets only operators that it knows. When nothing matches, *text stays
    // where it was and is read as the number.
    const CompareOperator order = parse_compare_operator(text, CompareOperatorParseFlags{});
    return order < 0 ? COMPARE_GREATER_OR_EQUAL : order;
}

// Gives -1, 0 or 1 without subtracting the values, which would wrap around for unsigned types: 4
// against 8 is 0 - 1 = -1.
template <typename Number> static int compare_numbers(Number value, CompareOperator order, Number limit) {
    return test_order((value > limit) - (value < limit), order);
}

static int test_memory(char *parameter, strv_view) {
    const char *size = parameter;
    const CompareOperator order = take_order(&size);
    uint64_t limit;
    // Suffixes count in steps of 1024, so "1G" asks for at least 1073741824 bytes.
    const int r = parse_size(size, 1024, &limit);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse size '%s': %m", size);
    return compare_numbers(physical_memory(), order, limit);
}

static int test_cpus(char *parameter, strv_view) {
    // Counts the processors that this process may run on, which can be fewer than the machine has.
    const int cpus = cpus_in_affinity_mask();
    if (cpus < 0)
        return log_debug_errno(cpus, "Failed to determine CPUs in affinity mask: %m");
    const char *count = parameter;
    const CompareOperator order = take_order(&count);
    unsigned limit;
    const int r = safe_atou(count, &limit);
    if (r < 0)
        return log_debug_errno(r, "Failed to parse number of CPUs: %m");
    // The cast comes after the check for errors; a negative number would turn into a huge count.
    return compare_numbers(static_cast<unsigned>(cpus), order, limit);
}

static int test_cpu_feature(char *parameter, strv_view) {
    // The flag is looked up in lower case, so the parameter may be written either way.
    return has_cpu_with_flag(ascii_strlower(parameter));
}
static int test_os_release(char *parameter, strv_view) { return condition_test_os_release(parameter); }
// The word handed on picks the file in /proc/pressure and, for a slice, the controller and its
// attribute, so it has to be the kernel's spelling.
static int test_memory_pressure(char *parameter, strv_view) {
    return condition_test_psi("memory", parameter);
}
static int test_cpu_pressure(char *parameter, strv_view) { return condition_test_psi("cpu", parameter); }
static int test_io_pressure(char *parameter, strv_view) { return condition_test_psi("io", parameter); }
static int test_needs_update(char *parameter, strv_view) { return condition_test_needs_update(parameter); }

static bool in_first_boot(void) {
    // Only an answer from the environment is kept for later calls. The flag file is looked at anew
    // each time, so its removal is noticed.
    static int answer = -1;
    if (answer >= 0)
        return answer;
    const int r = getenv_bool_secure("CORVANE_FIRST_BOOT");
    if (r >= 0)
        return (answer = r);
    // -ENXIO just means that the variable isn't set. A value that can't be read is logged, and the
    // flag file decides in both cases.
    if (r != -ENXIO)
        (void) log_debug_errno(r, "Failed to parse $CORVANE_FIRST_BOOT, ignoring: %m");

    if (access("/run/corvane/first-boot", F_OK) >= 0)
        return true;
    if (errno != ENOENT)
        (void) log_debug_errno(errno, "Failed to check if /run/corvane/first-boot exists, assuming no: %m");
    return false;
}

static int test_first_boot(char *parameter, strv_view) {
    const int wanted = TRY(parse_boolean(parameter));
    return in_first_boot() == wanted;
}

// What the path leads to, and a path to it that nobody can change. What lies on a file system that doesn't
// answer isn't there.
struct FoundPlace {
    // Has to be declared before error: the initializer of error fills it through Out(fd), and
    // members are initialized in the order of their declaration.
    OwnedFd fd;
    int error;
    explicit FoundPlace(const char *path) : error(chaseat(AT_FDCWD, path, CHASE_TO_LOOK, nullptr, Out(fd))) {
        if (error == -EHOSTDOWN)
            error = -ENOENT;
    }
    template <typename Test> int test(const Test &test) const {
        // A failed lookup and a failed test both come back as negative numbers. The path is a
        // temporary that ends with this statement, so a test mustn't keep the pointer.
        return error < 0 ? error : test(ProcFdPath(fd.get()));
    }
};

static int test_path_exists(char *parameter, strv_view) { return FoundPlace(parameter).error >= 0; }
static int test_path_exists_glob(char *parameter, strv_view) { return glob_first(parameter, nullptr) > 0; }
static int test_path_is_directory(char *parameter, strv_view) {
    // "> 0" turns a failed lookup into a plain no.
    return FoundPlace(parameter).test([](const char *path) { return is_dir(path, true); }) > 0;
}
static int test_path_is_symbolic_link(char *parameter, strv_view) {
    struct stat status;
    // Links on the way are followed but the last part isn't, so a link that leads nowhere still
    // counts.
    return chase_and_statat(AT_FDCWD, parameter, CHASE_TO_LOOK | CHASE_NOFOLLOW_FINAL, nullptr, &status) >=
               0 &&
           S_ISLNK(status.st_mode);
}
static int test_path_is_mount_point(char *parameter, strv_view) {
    const FoundPlace place(parameter);
    return place.fd && fd_is_mount_point(place.fd.get(), nullptr, 0) > 0;
}
static int test_path_is_read_write(char *parameter, strv_view) {
    const int r = FoundPlace(parameter).test(path_is_read_only_fs);
    // Only a clear answer of read-only, or a missing path, makes this fail; with other errors the
    // path counts as writable.
    return r <= 0 && r != -ENOENT;
}

static int test_path_is_encrypted(char *parameter, strv_view) {
    const int r = FoundPlace(parameter).test(path_is_encrypted);
    // A missing path is an ordinary no and isn't worth a message. Other errors are logged and
    // answer no as well.
    if (r < 0 && r != -ENOENT)
        (void) log_debug_errno(r, "Failed to determine if '%s' is encrypted: %m", parameter);
    return r > 0;
}

static int test_directory_not_empty(char *parameter, strv_view) {
    const int r =
        FoundPlace(parameter).test([](const char *path) { return dir_is_empty_at(AT_FDCWD, path, true); });
    // 0 from the check means that entries were found. Errors such as missing permission count as
    // not empty too; only a missing path or something that isn't a directory is a no.
    return r <= 0 && r != -ENOENT && r != -ENOTDIR;
}

static int test_file_not_empty(char *parameter, strv_view) {
    struct stat status;
    // Only regular files count, so a directory or a device fails whatever size it reports.
    return chase_and_statat(AT_FDCWD, parameter, CHASE_TO_LOOK, nullptr, &status) >= 0 &&
           S_ISREG(status.st_mode) && status.st_size > 0;
}
static int test_file_is_executable(char *parameter, strv_view) {
    struct stat status;
    // Any one of the three execute bits is enough; whether this process may run the file isn't
    // asked.
    return chase_and_statat(AT_FDCWD, parameter, CHASE_TO_LOOK, nullptr, &status) >= 0 &&
           S_ISREG(status.st_mode) && (status.st_mode & 0111);
}

// Real and effective user both count, so a process that runs with another effective identity
// matches either.
static bool is_own_uid(uid_t uid) { return uid == getuid() || uid == geteuid(); }

static int test_user(char *parameter, strv_view) {
    if (streq(parameter, "root"))
        return is_own_uid(0);
    if (streq(parameter, "nobody"))
        return is_own_uid(UID_NOBODY);
    if (streq(parameter, "@system"))
        return uid_is_system(getuid()) || uid_is_system(geteuid());
    uid_t uid;
    // Numbers are settled without the user database; only names go on to the steps below.
    if (parse_uid(parameter, &uid) >= 0)
        return is_own_uid(uid);
    if (getpid_cached() == 1) // the user database may need services that don't run yet
        return false;
    // Comparing with the process's own name first can spare the lookup of the parameter.
    const OwnedString own_name = TRY_NEW(OwnedString(getusername_malloc()));
    if (streq(own_name.get(), parameter))
        return true;
    // The lookup takes the name by address and may redirect it, so it gets a pointer of its own.
    // uid is read only after success.
    const char *name = parameter;
    return get_user_creds(&name, &uid, nullptr, nullptr, nullptr, USER_CREDS_ALLOW_MISSING) >= 0 &&
           is_own_uid(uid);
}

static int test_group(char *parameter, strv_view) {
    gid_t gid;
    // Group numbers are written just like user numbers, so the same parser serves.
    if (parse_uid(parameter, &gid) >= 0)
        return in_gid(gid);
    // As with users, process 1 doesn't ask the database: by name it knows only "root".
    if (getpid_cached() == 1)
        return streq(parameter, "root");
    return in_group(parameter) > 0;
}

static int test_control_group_controller(char *parameter, strv_view) {
    if (streq(parameter, "v2"))
        return cg_all_unified();
    // The error has to be taken out before the negation, which would otherwise turn a negative
    // number into a plain no.
    if (streq(parameter, "v1"))
        return !TRY(cg_all_unified());

    CGroupMask supported, wanted;
    int r = cg_mask_supported(&supported);
    if (r < 0)
        return log_debug_errno(r, "Failed to determine supported controllers: %m");
    r = cg_mask_from_string(parameter, &wanted);
    if (r < 0 || !wanted) { // nobody knows them: they must not keep the unit from starting
        log_debug("Failed to parse cgroup string: %s", parameter);
        return true;
    }
    // All wanted controllers have to be there: with supported bits 0111, wanted 0101 holds and
    // 1001 doesn't.
    return FLAGS_SET(supported, wanted);
}

// Rows stand in the order of the type numbers, because the lookup uses the type as an index. A new
// type needs its row at the same position.
static constexpr struct {
    ConditionType type;
    ConditionTest test;
} tests[] = {
    {CONDITION_ARCHITECTURE, test_architecture},
    {CONDITION_FIRMWARE, test_firmware},
    {CONDITION_VIRTUALIZATION, test_virtualization},
    {CONDITION_HOST, test_host},
    {CONDITION_KERNEL_COMMAND_LINE, test_kernel_command_line},
    {CONDITION_KERNEL_VERSION, test_kernel_version},
    {CONDITION_CREDENTIAL, test_credential},
    {CONDITION_SECURITY, test_security},
    {CONDITION_CAPABILITY, test_capability},
    {CONDITION_AC_POWER, test_ac_power},
    {CONDITION_MEMORY, test_memory},
    {CONDITION_CPUS, test_cpus},
    {CONDITION_ENVIRONMENT, test_environment},
    {CONDITION_CPU_FEATURE, test_cpu_feature},
    {CONDITION_OS_RELEASE, test_os_release},
    {CONDITION_MEMORY_PRESSURE, test_memory_pressure},
    {CONDITION_CPU_PRESSURE, test_cpu_pressure},
    {CONDITION_IO_PRESSURE, test_io_pressure},
    {CONDITION_NEEDS_UPDATE, test_needs_update},
    {CONDITION_FIRST_BOOT, test_first_boot},
    {CONDITION_PATH_EXISTS, test_path_exists},
    {CONDITION_PATH_EXISTS_GLOB, test_path_exists_glob},
    {CONDITION_PATH_IS_DIRECTORY, test_path_is_directory},
    {CONDITION_PATH_IS_SYMBOLIC_LINK, test_path_is_symbolic_link},
    {CONDITION_PATH_IS_MOUNT_POINT, test_path_is_mount_point},
    {CONDITION_PATH_IS_READ_WRITE, test_path_is_read_write},
    {CONDITION_PATH_IS_ENCRYPTED, test_path_is_encrypted},
    {CONDITION_DIRECTORY_NOT_EMPTY, test_directory_not_empty},
    {CONDITION_FILE_NOT_EMPTY, test_file_not_empty},
    {CONDITION_FILE_IS_EXECUTABLE, test_file_is_executable},
    {CONDITION_USER, test_user},
    {CONDITION_GROUP, test_group},
    {CONDITION_CONTROL_GROUP_CONTROLLER, test_control_group_controller},
};

// Stops the build when a row is missing, surplus or out of place, which would otherwise hand out
// the wrong test. In a table that is too short, the loop would read past the end, and that isn't
// allowed in a constant expression either.
static_assert([] {
    for (int type = 0; type < _CONDITION_TYPE_MAX; type++)
        if (tests[type].type != type)
            return false;
    return ELEMENTSOF(tests) == _CONDITION_TYPE_MAX;
}());

// The type is used as an index without a check, so it must be at least 0 and below
// _CONDITION_TYPE_MAX.
ConditionTest condition_test_of(ConditionType type) { return tests[type].test; }
