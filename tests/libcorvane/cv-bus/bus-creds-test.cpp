/*
 * Reads the credentials of live processes and checks which fields arrive, which are marked as
 * augmented and which error stands for an absent one. The dump test then writes hand-made
 * credentials, a message and pcap-ng blocks into strings and compares them with fixed text or with
 * numbers at fixed offsets. In the credential tests a mask asks for fields, the getters answer for
 * single fields, and the masks read back show what was really found.
 */
#include "basic/process/process-facts.h"
#include "libcorvane/cv-bus/bus-dump.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/written-text.h"

#include <sys/wait.h>
#include <unistd.h>

namespace {

TEST(BusCreds, FromAProcess) {
    OwnedCreds c, more;
    const uint64_t mask = CV_BUS_CREDS_PID | CV_BUS_CREDS_UID | CV_BUS_CREDS_COMM | CV_BUS_CREDS_CMDLINE |
                          CV_BUS_CREDS_EFFECTIVE_CAPS | CV_BUS_CREDS_CGROUP | CV_BUS_CREDS_SUPPLEMENTARY_GIDS;
    // Pid 0 stands for the calling process, so getuid() and getppid() can supply the expected
    // values.
    ASSERT_EQ(cv_bus_creds_new_from_pid(0, mask, Out(c)), 0);
    uid_t uid;
    pid_t ppid;
    const char *text;
    char **arguments;
    EXPECT_EQ(cv_bus_creds_get_uid(c.get(), &uid), 0);
    EXPECT_EQ(uid, getuid());
    EXPECT_EQ(cv_bus_creds_get_comm(c.get(), &text), 0);
    EXPECT_EQ(cv_bus_creds_get_cmdline(c.get(), &arguments), 0);
    EXPECT_NE(strstr(arguments[0], "test-"), nullptr);
    EXPECT_EQ(cv_bus_creds_get_cgroup(c.get(), &text), 0);
    // Whether capability 0 is held depends on who runs the test, so only an error code fails here.
    EXPECT_GE(cv_bus_creds_has_effective_cap(c.get(), 0), 0);
    EXPECT_EQ(cv_bus_creds_has_effective_cap(c.get(), 63), 0);
    // PPID was not in the mask. -ENODATA says that the field was not obtained, while -ENXIO in the
    // next test says that the thread has no such thing.
    EXPECT_EQ(cv_bus_creds_get_ppid(c.get(), &ppid), -ENODATA);
    const uint64_t augmented = cv_bus_creds_get_augmented_mask(c.get());
    EXPECT_EQ(augmented, mask & ~CV_BUS_CREDS_PID);

    // What is added later never washes off the mark of what was there.
    ASSERT_EQ(bus_creds_extend_by_pid(
                  c.get(), CV_BUS_CREDS_UID | CV_BUS_CREDS_PID | CV_BUS_CREDS_PPID | CV_BUS_CREDS_AUGMENT,
                  Out(more)),
              0);
    EXPECT_EQ(cv_bus_creds_get_ppid(more.get(), &ppid), 0);
    EXPECT_EQ(ppid, getppid());
    // UID keeps the mark it had in the first object and PPID gets one because it was just looked
    // up. PID stays unmarked, and the AUGMENT flag itself does not show up in the result.
    EXPECT_EQ(cv_bus_creds_get_augmented_mask(more.get()), CV_BUS_CREDS_UID | CV_BUS_CREDS_PPID);

    // The child must be reaped before the lookup: until waitpid() returns, its pid would still
    // exist as a zombie and -ESRCH could not be expected.
    const pid_t ended = fork();
    if (ended == 0)
        _exit(0);
    (void) waitpid(ended, nullptr, 0);
    EXPECT_EQ(cv_bus_creds_new_from_pid(ended, CV_BUS_CREDS_COMM, Out(c)), -ESRCH);
    // Pid 0 is valid, so this refusal comes from the flag, which is accepted above when existing
    // credentials are extended.
    EXPECT_EQ(cv_bus_creds_new_from_pid(0, CV_BUS_CREDS_AUGMENT, Out(c)), -EOPNOTSUPP);
}

// It runs no program, so it has no command line and nothing that could be confused with a process that has
// gone.
TEST(BusCreds, OfAKernelThread) {
    // On Linux pid 2 is kthreadd, but inside a pid namespace it may be an ordinary process or
    // absent. Both cases skip the test.
    constexpr pid_t THREAD = 2;
    if (pid_is_kernel_thread(THREAD) <= 0)
        GTEST_SKIP() << "no kernel thread is visible";
    OwnedCreds c;
    const uint64_t mask = CV_BUS_CREDS_PPID | CV_BUS_CREDS_UID | CV_BUS_CREDS_COMM | CV_BUS_CREDS_EXE |
                          CV_BUS_CREDS_CMDLINE | CV_BUS_CREDS_TTY | CV_BUS_CREDS_EFFECTIVE_CAPS;
    ASSERT_EQ(cv_bus_creds_new_from_pid(THREAD, mask, Out(c)), 0);
    pid_t ppid;
    const char *text;
    char **arguments;
    EXPECT_EQ(cv_bus_creds_get_ppid(c.get(), &ppid), -ENXIO);
    EXPECT_EQ(cv_bus_creds_get_cmdline(c.get(), &arguments), -ENXIO);
    EXPECT_EQ(cv_bus_creds_get_tty(c.get(), &text), -ENXIO);
    EXPECT_EQ(cv_bus_creds_get_comm(c.get(), &text), 0);
    EXPECT_EQ(cv_bus_creds_has_effective_cap(c.get(), 0), 1);
    // Only those who may look at the thread learn that there is no program.
    const uint64_t found = cv_bus_creds_get_mask(c.get());
    EXPECT_EQ(cv_bus_creds_get_exe(c.get(), &text), found & CV_BUS_CREDS_EXE ? -ENXIO : -ENODATA);
    // PID is present without having been asked for. Adding EXE on the left makes the comparison
    // hold whether or not the caller was allowed to look at it.
    EXPECT_EQ(found | CV_BUS_CREDS_EXE, mask | CV_BUS_CREDS_PID);
    EXPECT_EQ(cv_bus_creds_get_augmented_mask(c.get()), found & ~CV_BUS_CREDS_PID);
}

TEST(BusDump, TextAndPackets) {
    cv_bus_creds known{};
    known.pid = 7;
    known.uid = 8;
    known.mask = CV_BUS_CREDS_PID | CV_BUS_CREDS_UID;
    EXPECT_EQ(written([&](FILE *f) { bus_creds_dump(&known, f, true); }), "  PID=7\n  UID=8\n");
    EXPECT_EQ(written([&](FILE *f) { bus_creds_dump(&known, f, false); }), "PID=7\nUID=8\n");

    BusPair pair;
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_signal(pair.client.get(), Out(m), "/a", "b.c", "D"), 0);
    ASSERT_EQ(cv_bus_message_append(m.get(), "s(uv)", "x", 3u, "b", 1), 1);
    ASSERT_EQ(cv_bus_message_seal(m.get(), BUS_SYNTHETIC_COOKIE, 0), 0);
    EXPECT_EQ(
        written([&](FILE *f) { cv_bus_message_dump(m.get(), f, 0); }),
        "MESSAGE \"s(uv)\" {\n        STRING \"x\";\n        STRUCT \"uv\" {\n                UINT32 3;\n"
        "                VARIANT \"b\" {\n                        BOOLEAN true;\n                };\n        "
        "};\n};\n\n");
    const std::string with_header =
        written([&](FILE *f) { cv_bus_message_dump(m.get(), f, CV_BUS_MESSAGE_DUMP_WITH_HEADER); });
    // The synthetic cookie is printed as -1, and "Endian=l" ties this line to little-endian
    // machines. The text stops at the timestamp because its value changes with each run.
    EXPECT_NE(with_header.find(" Type=signal  Endian=l  Flags=1  Version=1 Cookie=-1  Timestamp=\""),
              std::string::npos)
        << with_header;
    EXPECT_NE(with_header.find("\n  Path=/a  Interface=b.c  Member=D\n"), std::string::npos);
    EXPECT_EQ(cv_bus_message_dump(m.get(), stdout, 4), -EINVAL);

    // Copies the four bytes instead of casting the pointer, so the offset needs no alignment. The
    // number is read in host byte order.
    auto number = [](const std::string &bytes, size_t at) {
        uint32_t value;
        memcpy(&value, bytes.data() + at, 4);
        return value;
    };
    // A pcap-ng block carries its total length at offset 4. Without options to describe the
    // system, the first block has 32 bytes.
    EXPECT_EQ(number(written([](FILE *f) { bus_pcap_header(100, nullptr, nullptr, f); }), 4), 32u);
    const std::string head = written([](FILE *f) { bus_pcap_header(100, "Linux", nullptr, f); });
    // "Linux" adds a 4-byte option head and 5 letters padded to 8, so 32 + 12 = 44. The interface
    // block behind it takes another 20, which gives 64 in all.
    EXPECT_EQ(number(head, 4), 44u);
    EXPECT_EQ(head.size(), 64u);
    const std::string wire = wire_form(m.get());
    // The body has 20 bytes and the header is padded to 8, so the wire size is a multiple of 4.
    // Cutting off 3 bytes leaves a remainder of 1, the one case that needs padding; 20 cuts early
    // and 4096 does not cut.
    for (const size_t limit : {size_t(20), wire.size() - 3, size_t(4096)}) {
        const std::string packet = written([&](FILE *f) { bus_message_pcap_frame(m.get(), limit, f); });
        const size_t captured = std::min(limit, wire.size());
        EXPECT_EQ(number(packet, 20), captured);
        EXPECT_EQ(number(packet, 24), wire.size());
        EXPECT_EQ(packet.substr(28, captured), wire.substr(0, captured));
        EXPECT_EQ(packet.size(), number(packet, 4));
        // The length is repeated at the end of the block, so that a reader can also walk
        // backwards.
        EXPECT_EQ(number(packet, packet.size() - 4), packet.size());
    }
}

} // namespace
