/*
 * Sends the records of an invocation through the text form that passes them to the executor, and
 * back. The stream has sections for context, command, parameters, runtime and control group, in
 * this order, each closed by an empty line. Descriptors can't be written as text, so they travel
 * beside it in a set to which the text refers. Invocation owns a full set of records with a read
 * and a write; the helpers build sections by hand, so that tests can feed the reader exact lines,
 * wrong ones included.
 */
#include "core/execution/invocation-stream.h"

#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "core/execution/dynamic-users.h"
#include "core/execution/shared-runtime.h"
#include "core/execution/unit-credentials.h"
#include "shared/collections/descriptor-set.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

// All records of one start of a command, as the executor program prepares them.
struct Invocation {
    ExecContext context;
    ExecCommand command = {};
    ExecParameters params = {};
    ExecSharedRuntime shared = {};
    DynamicCreds creds = {};
    // The runtime points to the neighbouring members, so a copied Invocation would still refer to
    // the records of the first. Unused descriptors are -EBADF, because 0 would be a real one.
    ExecRuntime runtime = {&shared, &creds, nullptr, {-EBADF, -EBADF}};
    CGroupContext group;
    OwnedFDSet fds{fdset_new()};

    Invocation() {
        exec_context_init(&context);
        cgroup_context_init(&group);
        // The record starts zeroed, which would make these sockets descriptor 0 and have the
        // destructor close it.
        for (int *pair : {shared.netns_storage_socket, shared.ipcns_storage_socket})
            pair[0] = pair[1] = -EBADF;
    }
    // Releases the contents of the records only, since the records themselves are members. The
    // strings and sockets of the shared runtime are released one by one after the runtime that
    // points to them is cleared.
    ~Invocation() {
        exec_context_done(&context);
        exec_command_done(&command);
        exec_params_deep_clear(&params);
        exec_runtime_clear(&runtime);
        cgroup_context_done(&group);
        for (char *text : {shared.id, shared.tmp_dir, shared.var_tmp_dir})
            free(text);
        safe_close_pair(shared.netns_storage_socket);
        safe_close_pair(shared.ipcns_storage_socket);
    }
    // Reads a whole stream into the records and returns the reader's result, so that tests can
    // expect errors too. Reading adds to what the records hold already, hence a new Invocation for
    // each text.
    int read(const std::string &text) {
        // The cast is harmless because mode "r" never writes to the buffer.
        FILE *f = fmemopen(const_cast<char *>(text.data()), text.size(), "r");
        const int r =
            exec_deserialize_invocation(f, fds.get(), &context, &command, &params, &runtime, &group);
        fclose(f);
        return r;
    }
    // Writes the records as they are now and puts the descriptors they need into fds, which must
    // therefore outlive the use of the text.
    std::string write() {
        char *text = nullptr;
        size_t size = 0;
        FILE *f = open_memstream(&text, &size);
        EXPECT_EQ(exec_serialize_invocation(f, fds.get(), &context, &command, &params, &runtime, &group), 0);
        // Closing flushes the stream, and only then are the pointer and the size up to date.
        fclose(f);
        const std::string result(text, size);
        free(text);
        return result;
    }
};

// Puts the prefix before each line and closes the section with an empty line. Without any lines,
// just that empty line remains, which is an empty section.
static std::string section(const char *prefix, std::initializer_list<const char *> lines) {
    std::string text;
    for (const char *line : lines)
        text += std::string(prefix) + line + "\n";
    return text + "\n";
}
static std::string context_of(std::initializer_list<const char *> lines) {
    return section("exec-context-", lines);
}
// The two line breaks in front are the empty sections of context and command.
static std::string parameters_of(std::initializer_list<const char *> lines) {
    return "\n\n" + section("exec-parameters-", lines);
}
// Four empty sections come first: context, command, parameters and runtime.
static std::string group_of(std::initializer_list<const char *> lines) {
    return "\n\n\n\n" + section("exec-cgroup-context-", lines);
}

// Compares the written text with the one that was read, byte by byte. The lines must therefore
// stand in the writer's order and in its spelling; a new field needs its line at the right place
// here.
TEST(InvocationStream, GivesBackEveryLineItRead) {
    // Separators inside a value are escaped: "x\:y" keeps its colon out of the split between
    // partition and options, and "\x20" is a blank that doesn't end a word. In the runtime
    // directories the mode comes first, then each path with its mark for only creating it and its
    // links. Only the first "=" ends a key, so "B=2=3" keeps the second.
    const std::string context =
        context_of({"environment=A=b c",
                    "working-directory=/srv/a b",
                    "root-image-options=root:ro usr:x\\:y",
                    "root-hash=00ff",
                    "root-hash-sig=AAEC",
                    "umask=0027",
                    "private-mounts=0",
                    "private-tmp=yes",
                    "protect-home=tmpfs",
                    "protect-system=strict",
                    "mount-api-vfs=no",
                    "cpu-sched-reset-on-fork=yes",
                    "ignore-sigpipe=no",
                    "keyring-mode=private",
                    "protect-proc=invisible",
                    "proc-subset=pid",
                    "runtime-directory-preserve-mode=restart",
                    "directories-runtime=0700 a:no:l\\:1:l2 a/b:yes with\\x20blank:no",
                    "directories-state=0755",
                    "directories-cache=0755",
                    "directories-logs=0755",
                    "directories-configuration=0755",
                    "timeout-clean-usec=5",
                    "nice=-5",
                    "oom-score-adjust=100",
                    "coredump-filter=3f",
                    "limit-NOFILE=1024:4096",
                    "limit-MEMLOCK=infinity",
                    "ioprio=24583",
                    "cpu-scheduling-policy=rr",
                    "cpu-scheduling-priority=3",
                    "cpu-scheduling-reset-on-fork=yes",
                    "cpu-affinity=0-3 5",
                    "numa-mask=0",
                    "numa-policy=2",
                    "timer-slack-nsec=7",
                    "std-input=fd",
                    "std-output=append",
                    "std-error=truncate",
                    "std-input-fd-name=in",
                    "std-output-file-append=/o",
                    "std-error-file-truncate=/e",
                    "stdin-data=aGk=",
                    "tty-rows=4294967295",
                    "tty-columns=80",
                    "syslog-priority=30",
                    "syslog-level-prefix=yes",
                    "log-level-max=-1",
                    "log-filter-allowed-patterns=.*",
                    "log-extra-fields=A=1",
                    "log-extra-fields=B=2=3",
                    "capability-bounding-set=5",
                    "user=web",
                    "set-login-environment=1",
                    "read-write-paths=-/a\\040",
                    "mount-propagation-flag=0",
                    "bind-path=-/a\\:b:/c\\x20d:norbind",
                    "bind-read-only-path=/e:/e:rbind",
                    "temporary-filesystems=/t:size=1",
                    "utmp-mode=init",
                    "selinux-context-ignore=yes",
                    "selinux-context=-label",
                    "syscall-filter=7 -1",
                    "syscall-archs=0",
                    "syscall-errno=1",
                    "restrict-namespaces=0",
                    "restrict-filesystems=ext4",
                    "address-families=2",
                    "mount-image=-/i\\x20j /m root:nodev usr:a\\:b",
                    "extension-image=/x",
                    "extension-directories=/y"});
    // Each argument has a line of its own, so their order is the order of the lines.
    const std::string command =
        section("exec-command-", {"path=/bin/true", "argv=true", "argv=a\\\\b \\303\\244", "flags=5"});
    // Prefixes are written for each kind of directory, even when empty.
    const std::string params =
        section("exec-parameters-",
                {"runtime-scope=user", "environment=X=1", "flags=4097", "cgroup-path=/a", "cgroup-id=9",
                 "prefix-directories-runtime=/run", "prefix-directories-state=/var/a=b c",
                 "prefix-directories-cache=", "prefix-directories-logs=", "prefix-directories-configuration=",
                 "watchdog-usec=8", "open-file=/f:name:read-only", "open-file=/g", "unit-id=a.service",
                 "invocation-id-string=0123456789abcdef0123456789abcdef"});
    const std::string runtime = section("exec-runtime-", {"id=a.service", "tmp-dir=/tmp/x"});
    // Device paths are followed by a blank and a value, so a blank inside the path is written as
    // \x20, and "=" as \x3d. The kind of an I/O limit is part of the key.
    const std::string group =
        section("exec-cgroup-context-", {"cpu-accounting=yes",
                                         "cpu-weight=7",
                                         "allowed-cpus=0-1",
                                         "startup-allowed-cpus=",
                                         "allowed-memory-nodes=",
                                         "startup-allowed-memory-nodes=",
                                         "memory-max=5",
                                         "tasks-max-value=3",
                                         "tasks-max-scale=100",
                                         "memory-min-set=yes",
                                         "device-policy=strict",
                                         "delegate-controllers=cpu memory",
                                         "managed-oom-swap=kill",
                                         "managed-oom-memory-pressure=auto",
                                         "managed-oom-memory-pressure-limit=0",
                                         "managed-oom-preference=omit",
                                         "memory-pressure-watch=on",
                                         "device-allow=/dev/a\\x20b\\x3dc rw",
                                         "io-device-weight=/d\\x20e\\x3df 5",
                                         "io-device-limit-IOReadBandwidthMax=/d\\x20e 6",
                                         "io-device-limit-IOWriteIOPSMax=/d\\x20e 7",
                                         "block-io-write-bandwidth=/d 8",
                                         "ip-address-allow=10.0.0.0/8",
                                         "ip-address-deny=::/0",
                                         "socket-bind-allow=ipv4:tcp:80-90",
                                         "socket-bind-deny=any",
                                         "restrict-network-interfaces=lo"});
    Invocation read;
    ASSERT_EQ(read.read(context + command + params + runtime + group), 0);
    // A reader that kept the escapes as they are could still give back equal text. These checks
    // show that the values in memory are the plain ones: "/a\:b" has become "/a:b".
    EXPECT_STREQ(read.context.bind_mounts[0].source, "/a:b");
    EXPECT_STREQ(read.context.bind_mounts[0].destination, "/c d");
    EXPECT_STREQ(read.context.mount_images[0].source, "/i j");
    EXPECT_STREQ(read.context.directories[EXEC_DIRECTORY_RUNTIME].items[0].symlinks[0], "l:1");
    // The doubled backslash becomes a single one. The octal numbers 303 and 244 are the bytes C3
    // and A4, which are "ä" in UTF-8.
    EXPECT_STREQ(read.command.argv[1], "a\\b ä");
    EXPECT_EQ(read.write(), context + command + params + runtime + group);
}

// Passes descriptors from one Invocation to another within the same process, where moving the set
// stands for starting the executor.
TEST(InvocationStream, PassesDescriptorsInTheSet) {
    Invocation sender, receiver;
    const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
    // From the heap, because clearing the parameters frees the array.
    sender.params.fds = static_cast<int *>(malloc(2 * sizeof(int)));
    // Each field gets a duplicate, since each owner closes its own descriptor.
    sender.params.fds[0] = dup(null);
    sender.params.fds[1] = dup(null);
    // The array holds the sockets first and the stored descriptors after them, so the two counts
    // have to add up to its length of 2.
    sender.params.n_socket_fds = sender.params.n_storage_fds = 1;
    sender.params.stdin_fd = dup(null);
    sender.params.exec_fd = dup(null);
    sender.params.bpf_outer_map_fd = null; // no restriction of file systems asks for it
    sender.shared.netns_storage_socket[0] = dup(null);
    sender.shared.netns_storage_socket[1] = dup(null);
    const std::string text = sender.write();
    // The text refers to descriptors in this very set, so the receiver has to take it over before
    // it reads.
    receiver.fds = static_cast<OwnedFDSet &&>(sender.fds);
    // Descriptors must lack the close-on-exec flag to survive the start of a program. The reader
    // then has to set it again on those the command must not inherit, which the check of exec_fd
    // below confirms.
    ASSERT_EQ(fdset_cloexec(receiver.fds.get(), false), 0);
    ASSERT_EQ(receiver.read(text), 0);

    struct stat a, b;
    // The numbers may differ after the transfer, so the descriptors are compared by the device
    // they lead to.
    ASSERT_EQ(fstat(null, &a), 0);
    for (int fd : {receiver.params.fds[0], receiver.params.fds[1], receiver.params.stdin_fd,
                   receiver.shared.netns_storage_socket[1]}) {
        ASSERT_EQ(fstat(fd, &b), 0);
        EXPECT_EQ(a.st_rdev, b.st_rdev);
    }
    EXPECT_EQ(fcntl(receiver.params.exec_fd, F_GETFD), FD_CLOEXEC);
    // Neither this descriptor nor the other socket pair was sent, so the receiver's fields stay
    // marked as unused.
    EXPECT_EQ(receiver.params.bpf_outer_map_fd, -EBADF);
    EXPECT_EQ(receiver.shared.ipcns_storage_socket[0], -EBADF);
    close(null);
}

TEST(InvocationStream, PassesCredentials) {
    // The fields are the name, whether the content is encrypted, and the content in base64, or for
    // a loaded one its path. A credential may have no content, and a blank in its name has to be
    // escaped.
    const std::string lines[] = {
        "set-credentials=key no YQBi", "set-credentials=none yes",
        "set-credentials=my\\x20key no YQ==", "load-credentials=file no /etc/a\\x20b"};
    Invocation i;
    // The line break after the context is the empty command section. Cutting two characters off
    // the parameters removes the empty sections that parameters_of puts in front, which would be
    // too many here.
    ASSERT_EQ(i.read(context_of({lines[0].c_str(), lines[1].c_str(), lines[2].c_str(), lines[3].c_str()}) +
                     "\n" + parameters_of({}).substr(2)),
              0);
    const auto *key = hashmap_get<ExecSetCredential>(i.context.set_credentials, "key");
    ASSERT_TRUE(key);
    // The content has a zero byte in the middle, so it is compared with its size and not as a C
    // string.
    EXPECT_EQ(std::string(static_cast<char *>(key->data), key->size), std::string("a\0b", 3));
    EXPECT_STREQ(hashmap_get<ExecLoadCredential>(i.context.load_credentials, "file")->path, "/etc/a b");
    EXPECT_TRUE(hashmap_contains(i.context.set_credentials, "my key"));
    const std::string written = i.write();
    // The credentials come from hash maps, whose order is not fixed, so each line is looked for on
    // its own.
    for (const std::string &line : lines)
        EXPECT_NE(written.find("exec-context-" + line), std::string::npos) << line;
    // A name given twice is reported as -EEXIST, and the second content doesn't silently replace
    // the first.
    EXPECT_EQ(Invocation().read(context_of({"set-credentials=key no YQ==", "set-credentials=key no Yg=="})),
              -EEXIST);
}

// A line holds 1 MiB at most, and its line break ends it.
TEST(InvocationStream, CarriesWhatIsLongerThanALine) {
    // Base64 turns 3 bytes into 4 characters. The input becomes 4,000,004 of them and needs
    // several lines; as its size is no multiple of 3, the end is padded. The secret would fit a
    // line of 1,048,576 as it is, but not with its 1,333,336 characters.
    const std::string input(3'000'001, 'i'), secret(1'000'000, 's');
    Invocation sender, receiver;
    sender.context.stdin_data = memdup(input.data(), input.size());
    sender.context.stdin_data_size = input.size();
    auto *credential = static_cast<ExecSetCredential *>(calloc(1, sizeof(ExecSetCredential)));
    *credential = {strdup("word"), true, memdup(secret.data(), secret.size()), secret.size()};
    // The key is the credential's own name, so it lives exactly as long as the value does.
    ASSERT_GT(hashmap_ensure_put(&sender.context.set_credentials, &exec_set_credential_hash_ops,
                                 credential->id, credential),
              0);
    // The first field has a line break inside, which the text can't carry.
    for (const char *field : {"A=1\n2", "B=3"})
        ASSERT_TRUE(greedy_append(sender.context.log_extra_fields, sender.context.n_log_extra_fields,
                                  iovec{strdup(field), strlen(field)}));

    ASSERT_EQ(receiver.read(sender.write()), 0);
    const ExecContext &got = receiver.context;
    // Compared inside EXPECT_TRUE, so that a failure doesn't print millions of characters.
    EXPECT_TRUE(std::string(static_cast<char *>(got.stdin_data), got.stdin_data_size) == input);
    const auto *read = static_cast<ExecSetCredential *>(hashmap_get(got.set_credentials, "word"));
    ASSERT_TRUE(read);
    EXPECT_TRUE(std::string(static_cast<char *>(read->data), read->size) == secret);
    // Only the field with the line break is left out; the one after it still arrives.
    ASSERT_EQ(got.n_log_extra_fields, 1u);
    EXPECT_STREQ(static_cast<char *>(got.log_extra_fields[0].iov_base), "B=3");
}

// Each text has one mistake, and the whole stream is refused for it with -EINVAL.
TEST(InvocationStream, RefusesWhatNoWriterWrites) {
    // The mistakes are of a few sorts: values or names that don't exist, settings that may come
    // only once but come twice, entries without their second half, and descriptors that don't go
    // with their counts. A new Invocation reads each text, so nothing carries over from one to the
    // next.
    for (const std::string &text : {
             context_of({"private-tmp=maybe"}),
             context_of({"limit-SPEED=1"}),
             context_of({"stdin-data=aGk=", "stdin-data=aGk="}),
             context_of({"directories-attic=0755"}),
             context_of({"cpu-affinity=0", "cpu-affinity=1"}),
             context_of({"root-image-options=cellar:ro"}),
             parameters_of({"fds=3"}),
             parameters_of({"n-socket-fds=2"}),
             parameters_of({"idle-pipe=1", "idle-pipe=1"}),
             parameters_of({"prefix-directories-attic=/a"}),
             parameters_of({"invocation-id-string="}),
             std::string("\n\n\nexec-runtime-dynamic-creds-group-copy=yes\n\n"),
             group_of({"allowed-cpus=0", "allowed-cpus=1"}),
             group_of({"io-device-weight=/a"}),
             group_of({"io-device-limit-Speed=/a 1"}),
             group_of({"socket-bind-allow=ipv5:any"}),
         })
        EXPECT_EQ(Invocation().read(text), -EINVAL) << text;
}

// The counterpart of the refusals: here the reader returns 0, drops what it doesn't know and keeps
// the rest.
TEST(InvocationStream, SkipsWhatItCannotUse) {
    Invocation i;
    // An unknown key is passed over, and so are a bind path with an unknown option and an image
    // without a destination. In the last image only the unknown partition "cellar" goes, while the
    // image stays with its options for usr.
    ASSERT_EQ(
        i.read(context_of({"colour=red", "bind-path=/a:/b:ro", "bind-path=-/a", "mount-image=/a",
                           "mount-image=/a /b cellar:ro usr:x"}) +
               "\n" + section("exec-parameters-", {"stdin-fd=99", "exec-fd=99"}) + "\n" +
               section("exec-cgroup-context-", {"disable-controllers=cpu telepathy", "io-device-weight=/d 1",
                                                "io-device-weight=/d 2", "device-allow=/dev/null"})),
        0);
    ASSERT_EQ(i.context.n_bind_mounts, 1u);
    // Without a second path the destination is the same as the source.
    EXPECT_STREQ(i.context.bind_mounts[0].destination, "/a");
    // The leading dash means that a missing source is no error, and without an option the mount is
    // recursive.
    EXPECT_TRUE(i.context.bind_mounts[0].ignore_enoent && i.context.bind_mounts[0].recursive);
    ASSERT_EQ(i.context.n_mount_images, 1u);
    EXPECT_STREQ(i.context.mount_images[0].mount_options->options, "x");
    // Number 99 is not in the set, so the field stays unused and the stream is still accepted.
    EXPECT_EQ(i.params.stdin_fd, -EBADF);
    // The known controller is kept although an unknown one stands beside it.
    EXPECT_EQ(i.group.disable_controllers, CGROUP_MASK_CPU);
    // A second weight for the same device replaces the first: 2 instead of 1, and still a single
    // entry in the list.
    EXPECT_EQ(i.group.io_device_weights->weight, 2u);
    EXPECT_EQ(i.group.io_device_weights->device_weights.next, nullptr);
    // A device without letters after it gets all permissions.
    EXPECT_EQ(i.group.device_allow->permissions, _CGROUP_DEVICE_PERMISSIONS_ALL);
}
