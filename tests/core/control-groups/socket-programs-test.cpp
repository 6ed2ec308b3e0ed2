/*
 * Checks the kernel programs that restrict a unit's ports, network interfaces and file systems.
 * Most tests fill in the settings of a scope, install the program and let a child in the group
 * "/a" try the operation, whose error comes back through a pipe. Other tests follow the port
 * programs from one manager to the next, read the file system rules straight from the kernel's
 * maps, or parse names without the kernel. The group and, for sockets, the private network have to
 * exist before the first attempt.
 */
#include "core/control-groups/socket-programs.h"

#include "basic/collections/hash-containers.h"
#include "shared/collections/descriptor-set.h"
#include "shared/confinement/bpf-programs.h"
#include "tests/core/control-groups/scope-in-group.h"
#include "tests/support/own-groups.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <linux/magic.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>

// What a process in the group "/a" gets: 0 or an error.
static int in_group(const std::function<bool()> &succeeds) {
    // The pipe carries the child's errno, since an exit status alone would not tell a refusal by
    // the program from another failure.
    int report[2];
    EXPECT_EQ(pipe(report), 0);
    const pid_t child = start_in_group("/a", [&] {
        const int error = succeeds() ? 0 : errno;
        (void) !write(report[1], &error, sizeof error);
    });
    int error = -1;
    // With this end still open, the read below would wait forever for a child that died without
    // writing. As it is, the read ends and error stays -1.
    close(report[1]);
    EXPECT_EQ(read(report[0], &error, sizeof error), ssize_t{sizeof error});
    close(report[0]);
    EXPECT_EQ(signal_that_ended(child), 0);
    return error;
}

// ---- Ports ----

struct Rule {
    // Zero means no restriction: any family, any protocol, or with n_ports any port. Otherwise the
    // rule covers n_ports ports from first_port on, so {0, 0, 3, 1000} stands for 1000, 1001 and
    // 1002.
    int family, protocol;
    uint16_t n_ports, first_port;
};
// The list owns the new item, and removing the rules or clearing the context frees it. Appending
// keeps the order of the table.
static void add(CGroupSocketBindItem **list, const Rule &rule) {
    list_append<&CGroupSocketBindItem::socket_bind_items>(
        *list,
        make_object(CGroupSocketBindItem{{}, rule.family, rule.protocol, rule.n_ports, rule.first_port}));
}
static void set_rules(CGroupContext &c, const std::vector<Rule> &allow, const std::vector<Rule> &deny) {
    cgroup_context_remove_socket_bind(&c.socket_bind_allow);
    cgroup_context_remove_socket_bind(&c.socket_bind_deny);
    for (const Rule &rule : allow)
        add(&c.socket_bind_allow, rule);
    for (const Rule &rule : deny)
        add(&c.socket_bind_deny, rule);
}

static int bind_error(int family, int type, uint16_t port) {
    return in_group([&] {
        // A socket belongs to the group in which it was created, so the child has to make it
        // itself. It ends with the child, which frees the port for the next attempt.
        const int fd = socket(family, type | SOCK_CLOEXEC, 0);
        sockaddr_in6 address = {}; // the port is at the same place in both
        address.sin6_family = static_cast<sa_family_t>(family);
        address.sin6_port = htons(port);
        // The length has to fit the family. The zeroed rest of the address means any local address
        // in both families.
        return bind(fd, reinterpret_cast<sockaddr *>(&address),
                    family == AF_INET ? sizeof(sockaddr_in) : sizeof address) == 0;
    });
}

TEST(SocketBindProgram, AllowsAndRefusesPorts) {
    struct Attempt {
        int family, type;
        uint16_t port;
        bool allowed;
    };
    struct Case {
        const char *name;
        std::vector<Rule> allow, deny;
        std::vector<Attempt> attempts;
    };
    constexpr Rule any = {};
    run_in_own_groups([&] {
        if (!bpf_socket_bind_supported())
            GTEST_SKIP() << "this kernel runs no programs for bind()";
        enter_network_of_its_own();
        make_group("/a");
        ScopeInGroup s;
        // An allow rule wins over a deny rule, so with everything denied, 1000 to 1002 pass while
        // 999 and 1003 do not. Port 65535 is tried because the end of its range, 65536, does not
        // fit into 16 bits. A case that denies IPv4 UDP leaves TCP and IPv6 alone. The scope is
        // shared, so the last case also shows that installing empty lists lifts the previous
        // refusal.
        for (const Case &c : std::initializer_list<Case>{
                 {"nothing but a range",
                  {{0, 0, 3, 1000}},
                  {any},
                  {{AF_INET, SOCK_STREAM, 999, false},
                   {AF_INET, SOCK_STREAM, 1000, true},
                   {AF_INET6, SOCK_DGRAM, 1002, true},
                   {AF_INET6, SOCK_DGRAM, 1003, false}}},
                 {"the last port", {{0, 0, 1, 65535}}, {any}, {{AF_INET, SOCK_STREAM, 65535, true}}},
                 {"both everything", {any}, {any}, {{AF_INET, SOCK_STREAM, 1000, true}}},
                 {"one family and protocol",
                  {},
                  {{AF_INET, IPPROTO_UDP, 0, 0}},
                  {{AF_INET, SOCK_DGRAM, 1000, false},
                   {AF_INET, SOCK_STREAM, 1000, true},
                   {AF_INET6, SOCK_DGRAM, 1000, true}}},
                 {"no rules any more", {}, {}, {{AF_INET, SOCK_DGRAM, 1000, true}}}}) {
            SCOPED_TRACE(c.name);
            set_rules(s.cgroup_context, c.allow, c.deny);
            ASSERT_EQ(bpf_socket_bind_install(&s.meta), 0);
            // The program refuses with EPERM. A missing privilege for ports below 1024 would show
            // as EACCES instead.
            for (const Attempt &a : c.attempts)
                EXPECT_EQ(bind_error(a.family, a.type, a.port), a.allowed ? 0 : EPERM) << a.port;
        }

        // As many rules as there may be, the one that counts at the end; then one more.
        set_rules(s.cgroup_context, std::vector<Rule>(127, {0, 0, 1, 1}), {any});
        // This is allow rule 128, and it has to be reached for port 1000 to pass. The deny rule
        // does not count towards the limit, which holds for each list by itself. Rule 129 is then
        // too many.
        add(&s.cgroup_context.socket_bind_allow, {0, 0, 1, 1000});
        EXPECT_EQ(bpf_socket_bind_install(&s.meta), 0);
        EXPECT_EQ(bind_error(AF_INET, SOCK_STREAM, 1000), 0);
        add(&s.cgroup_context.socket_bind_allow, any);
        EXPECT_EQ(bpf_socket_bind_install(&s.meta), -EINVAL);
    });
}

TEST(SocketBindProgram, StaysInForceWhileTheManagerIsReplaced) {
    run_in_own_groups([] {
        if (!bpf_socket_bind_supported())
            GTEST_SKIP() << "this kernel runs no programs for bind()";
        enter_network_of_its_own();
        make_group("/a");
        OwnedFDSet fds(fdset_new());
        // Writes the unit's state as for a successor and returns the lines, while copies of the
        // link descriptors gather in fds. The text is complete only once the stream is closed.
        const auto hand_on = [&](Unit *u) {
            char *text = nullptr;
            size_t size = 0;
            FILE *f = open_memstream(&text, &size);
            (void) bpf_serialize_socket_bind(u, f, fds.get());
            fclose(f);
            std::string lines = text;
            free(text);
            return lines;
        };
        // Empties fds and gives each descriptor to the unit, as a new manager does when it reads
        // the state.
        const auto take_over = [&](Unit *u) {
            for (int fd; (fd = fdset_steal_first(fds.get())) >= 0;)
                EXPECT_EQ(bpf_socket_bind_add_initial_link_fd(u, fd), 0);
        };
        {
            // The scope ends with this block and releases its own links. The descriptors in fds
            // then keep the programs attached.
            ScopeInGroup first;
            set_rules(first.cgroup_context, {}, {Rule{}});
            ASSERT_EQ(bpf_socket_bind_install(&first.meta), 0);
            const std::string lines = hand_on(&first.meta);
            EXPECT_NE(lines.find("ipv4-socket-bind-bpf-link-fd="), std::string::npos) << lines;
            EXPECT_NE(lines.find("ipv6-socket-bind-bpf-link-fd="), std::string::npos) << lines;
        }
        {
            ScopeInGroup second; // is replaced before it installs anything
            take_over(&second.meta);
            // A unit must pass on links that it merely received. If it dropped them, the third
            // scope would get nothing and the binds below would succeed.
            hand_on(&second.meta);
        }
        ScopeInGroup third;
        take_over(&third.meta);
        EXPECT_EQ(bind_error(AF_INET, SOCK_STREAM, 1000), EPERM);
        EXPECT_EQ(bind_error(AF_INET6, SOCK_STREAM, 1000), EPERM);
        // One rule over the limit of 128 makes the installation fail. The inherited links must not
        // be given up before the new program is in place.
        set_rules(third.cgroup_context, std::vector<Rule>(129), {});
        EXPECT_EQ(bpf_socket_bind_install(&third.meta), -EINVAL);
        EXPECT_EQ(bind_error(AF_INET, SOCK_STREAM, 1000), EPERM) << "the old rules stay";
        // An installation that succeeds does replace the inherited links, here with nothing, so
        // the port is free again.
        set_rules(third.cgroup_context, {}, {});
        EXPECT_EQ(bpf_socket_bind_install(&third.meta), 0);
        EXPECT_EQ(bind_error(AF_INET, SOCK_STREAM, 1000), 0);
    });
}

// ---- Network interfaces ----

TEST(InterfaceProgram, DropsWhatTakesOtherInterfaces) {
    run_in_own_groups([] {
        if (!restrict_network_interfaces_supported())
            GTEST_SKIP() << "this kernel runs no programs for packets";
        enter_network_of_its_own();
        make_group("/a");
        ScopeInGroup s;
        struct Case {
            const char *interface;
            bool allows, passes;
        };
        // The packet goes out through lo. An allow list with just a missing interface matches
        // nothing and so stops it, while a deny list with the same name stops nothing. Without
        // names there is no restriction, even though the flag says allow list.
        for (const Case &c : std::initializer_list<Case>{{"lo", true, true},
                                                         {"1", true, true}, // its number
                                                         {"lo", false, false},
                                                         {"missing0", true, false},
                                                         {"missing0", false, true},
                                                         {nullptr, true, true}}) {
            // A reference to the context's own pointer, so that freeing and filling the set
            // changes the settings. The set of the case before must go first, or its names would
            // count again.
            Set *&names = s.cgroup_context.restrict_network_interfaces;
            names = set_free(names);
            if (c.interface) {
                ASSERT_GE(set_put_strdup(&names, c.interface), 0);
            }
            s.cgroup_context.restrict_network_interfaces_is_allow_list = c.allows;
            ASSERT_EQ(restrict_network_interfaces_install(&s.meta), 0);
            // Nobody has to listen on the port: sending a UDP packet succeeds once it is on its
            // way. A packet dropped by the program makes sendto() fail with EPERM.
            EXPECT_EQ(in_group([] {
                          sockaddr_in to = {};
                          to.sin_family = AF_INET;
                          to.sin_port = htons(9);
                          to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
                          return sendto(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0), "", 1, 0,
                                        reinterpret_cast<sockaddr *>(&to), sizeof to) == 1;
                      }),
                      c.passes ? 0 : EPERM)
                << (c.interface ?: "none") << (c.allows ? " allowed" : " denied");
        }
    });
}

// ---- File systems ----

static int open_error(const char *path) {
    return in_group([&] { return open(path, O_RDONLY | O_CLOEXEC) >= 0; });
}

TEST(FilesystemProgram, RefusesFilesOnOtherFileSystems) {
    run_in_own_groups([] {
        // Where the kernel tells of its modules and records.
        std::filesystem::create_directories("/sys/whole");
        // The tests' /sys is a tmpfs, so a real sysfs is mounted below it and a link makes
        // /sys/kernel lead there. The order counts: securityfs is mounted through that link, and
        // the check for support comes last.
        if (mount("sysfs", "/sys/whole", "sysfs", 0, nullptr) < 0 ||
            symlink("whole/kernel", "/sys/kernel") < 0 ||
            mount("securityfs", "/sys/kernel/security", "securityfs", 0, nullptr) < 0 ||
            !lsm_bpf_supported(true))
            GTEST_SKIP() << "this kernel runs no programs when files are opened";
        std::ofstream("/sys/file"); // on a tmpfs
        struct stat status;
        ASSERT_EQ(stat(make_group("/a").c_str(), &status), 0);
        ScopeInGroup s;
        // Before the setup there is no map whose descriptor could be returned.
        EXPECT_EQ(lsm_bpf_map_restrict_fs_fd(&s.meta), -ENOMEDIUM);
        ASSERT_EQ(lsm_bpf_setup(&s.manager), 0);
        const int rules = lsm_bpf_map_restrict_fs_fd(&s.meta);
        // The kernel's id of a group is the inode number of its directory. The rules are stored
        // under this id, so a wrong one would restrict nothing here.
        s.meta.cgroup_id = status.st_ino;

        Set *names = nullptr;
        ASSERT_GE(set_put_strdup(&names, "tmpfs"), 0);
        ASSERT_GE(set_put_strdup(&names, "no-such-fs"), 0);
        // The last argument chooses the kind of list: false refuses the named file systems, true
        // refuses the others. The unknown name is passed over and does not make the call fail.
        ASSERT_EQ(lsm_bpf_restrict_filesystems(names, s.meta.cgroup_id, rules, false), 0);
        EXPECT_EQ(open_error("/sys/file"), EPERM);
        EXPECT_EQ(open_error("/proc/version"), 0);
        ASSERT_EQ(lsm_bpf_restrict_filesystems(names, s.meta.cgroup_id, rules, true), 0);
        EXPECT_EQ(open_error("/sys/file"), 0);
        EXPECT_EQ(open_error("/proc/version"), EPERM);
        ASSERT_EQ(lsm_bpf_restrict_filesystems(nullptr, s.meta.cgroup_id, rules, true), 0);
        EXPECT_EQ(open_error("/sys/file"), EPERM) << "nothing is allowed";

        // With its entry gone, the group is unrestricted again, although the program itself stays
        // loaded until lsm_bpf_destroy().
        EXPECT_EQ(lsm_bpf_cleanup(&s.meta), 0);
        EXPECT_EQ(open_error("/sys/file"), 0);
        EXPECT_EQ(lsm_bpf_cleanup(&s.meta), 0) << "nothing left to remove";
        set_free(names);
        lsm_bpf_destroy(s.manager.restrict_fs);
    });
}

// What the executor writes, in the form that the kernel program reads.
TEST(FilesystemRules, AreMagicNumbersAndTheKindOfTheList) {
    const auto call = [](bpf_cmd command, bpf_attr attributes) {
        return static_cast<int>(syscall(SYS_bpf, command, &attributes, sizeof attributes));
    };
    // The kernel wants a sample of the inner maps when it creates a map of maps, and takes their
    // types and sizes from it. This map holds no rules itself.
    const int form = bpf_map_new("", BPF_MAP_TYPE_HASH, 4, 4, 128, 0);
    bpf_attr groups = {};
    groups.map_type = BPF_MAP_TYPE_HASH_OF_MAPS;
    groups.key_size = 8;
    groups.value_size = 4;
    groups.max_entries = 2;
    groups.inner_map_fd = static_cast<uint32_t>(form);
    const int first = call(BPF_MAP_CREATE, groups), fd = call(BPF_MAP_CREATE, groups);
    if (fd < 0)
        GTEST_SKIP() << "no maps of maps here: " << strerror(errno);

    Set *names = nullptr;
    ASSERT_GE(set_put_strdup(&names, "btrfs"), 0); // its number has 32 bits, and would be negative as an int
    ASSERT_GE(set_put_strdup(&names, "proc"), 0);
    ASSERT_GE(set_put_strdup(&names, "no-such-fs"), 0);
    const uint64_t group = 7;
    // The second round writes to the same group, so it also shows that rules already there are
    // replaced in both maps.
    for (const bool allow_list : {true, false}) {
        ASSERT_EQ(lsm_bpf_restrict_filesystems(names, group, first, allow_list), 0);
        ASSERT_EQ(lsm_bpf_copy_rules(first, fd), 0); // as the next manager program does
        // Looking up a map of maps from a program outside the kernel yields the id of the inner
        // map, not a descriptor, so it has to be opened first.
        uint32_t id;
        ASSERT_EQ(bpf_map_lookup_element(fd, &group, &id), 0);
        const int rules = bpf_map_open_by_id(id);
        ASSERT_GE(rules, 0);
        // Gives -1 for a key that is missing. Key 0 holds the kind of the list, 1 for allow and 0
        // for deny; the other keys are magic numbers.
        const auto value = [&](uint32_t key) {
            uint32_t result;
            return bpf_map_lookup_element(rules, &key, &result) == 0 ? static_cast<int>(result) : -1;
        };
        EXPECT_EQ(value(0), int{allow_list});
        EXPECT_EQ(value(BTRFS_SUPER_MAGIC), 1);
        EXPECT_EQ(value(PROC_SUPER_MAGIC), 1);
        EXPECT_EQ(value(TMPFS_MAGIC), -1);
        close(rules);
    }
    set_free(names);
    for (const int map : {first, fd, form})
        close(map);
}

TEST(FilesystemNames, JoinAndLeaveTheList) {
    // A name joins the set when exactly one of the two flags is given, and leaves it when both or
    // neither are. So allow adds to an allow list, and invert alone adds to a deny list.
    constexpr auto invert = FILESYSTEM_PARSE_INVERT, allow = FILESYSTEM_PARSE_ALLOW_LIST;
    Set *names = nullptr;
    const auto parse = [&](const char *name, FilesystemParseFlags flags) {
        return lsm_bpf_parse_filesystem(name, &names, flags, "a.service", "a.service", 1);
    };
    EXPECT_EQ(parse("ext4", allow), 0);
    EXPECT_EQ(parse("ext4", allow), 0);
    EXPECT_EQ(parse("@temporary", allow), 0);
    EXPECT_EQ(parse("@no-such-group", allow), 0);
    EXPECT_TRUE(set_contains(names, "tmpfs"));
    EXPECT_TRUE(set_contains(names, "ramfs"));
    // Both flags take the whole group out again. One name is left because adding ext4 twice stored
    // it once, and the unknown group added nothing.
    EXPECT_EQ(parse("@temporary", allow | invert), 0);
    EXPECT_EQ(set_size(names), 1u);
    EXPECT_EQ(parse("ext4", {}), 0);
    EXPECT_TRUE(set_isempty(names));
    EXPECT_EQ(parse("ext4", invert), 0);
    EXPECT_TRUE(set_contains(names, "ext4"));
    set_free(names);
}
