/*
 * Runs import_credentials() on a machine faked to have just started, and checks which credentials
 * it gathers. The tests first plant credentials where firmware, the kernel command line, a boot
 * loader or an initrd would leave them, then import, then compare folder names, contents and
 * environment variables. Planting in the system folder has to precede the import, which leaves
 * that folder read-only. run_at_boot gives a body empty folders and a known environment, so
 * nothing carries over from one boot to the next.
 */
#include "core/manager/boot-credentials.h"

#include "basic/io/descriptor.h"
#include "shared/secrets/encrypted-credentials.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <errno.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr char SYSTEM[] = "/run/credentials/@system", ENCRYPTED[] = "/run/credentials/@encrypted",
               INITRD[] = "/run/credentials/@initrd";

// Makes the parent folders first, as the isolated /run, /sys and /.extra start out empty. The text
// goes out by its length, so zero bytes inside it are written too.
void write_file(const std::filesystem::path &path, const std::string &text) {
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

// Goes through a set because a directory lists its entries in no fixed order. A space follows each
// name, the last one included, so "one two " is two files and an empty folder gives an empty
// string.
std::string names_in(const char *folder) {
    std::set<std::string> names;
    for (const auto &entry : std::filesystem::directory_iterator(folder))
        names.insert(entry.path().filename());
    std::string all;
    for (const std::string &name : names)
        all += name + " ";
    return all;
}

// Keeps a variable that is not set apart from one that is set to an empty string.
std::string variable(const char *name) {
    const char *value = getenv(name);
    return value ? value : "unset";
}

// A machine that has just started: process 1, no container, and only the credentials that the case gives it.
void run_at_boot(const char *kernel_arguments, bool in_initrd, const std::function<void()> &body) {
    // A new PID namespace takes effect for a child, not for its creator, so the body runs in a
    // process of its own and its setenv calls don't reach the other tests.
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/run", "/sys", "/.extra"}}, [&] {
        setenv("container", "", 1);
        setenv("CORVANE_IN_INITRD", in_initrd ? "1" : "0", 1);
        setenv("CORVANE_PROC_CMDLINE", kernel_arguments, 1);
        // The tests look at these three after the import, so values inherited from whoever runs
        // the tests would spoil the result.
        for (const char *name : {"CREDENTIALS_DIRECTORY", "ENCRYPTED_CREDENTIALS_DIRECTORY", "NOTIFY_SOCKET"})
            unsetenv(name);
        // Just the parent folder is made here: SwitchedOff checks that @system doesn't exist
        // unless the import creates it.
        std::filesystem::create_directory("/run/credentials");
        body();
    });
}

// Copies the layout in which the kernel shows QEMU's firmware entries: a folder per entry with the
// length as a decimal line and the bytes beside it. The text "firmware" gives a size of "8\n".
void give_by_firmware(const std::string &name, const std::string &text) {
    const std::string folder = "/sys/firmware/qemu_fw_cfg/by_name/opt/io.corvane.credentials/" + name;
    write_file(folder + "/size", std::to_string(text.size()) + "\n");
    write_file(folder + "/raw", text);
}

TEST(BootCredentials, FirstSourceWins) {
    // Here "one" is also given by the firmware and the initrd, and the firmware's text wins. YQBi
    // is base64 for the three bytes a, zero, b. The argument "bad" has no colon and so no value,
    // and it leaves no file. Both spellings, with underscores and with hyphens, are understood.
    run_at_boot("corvane.set_credential=one:late corvane.set-credential-binary=argument:YQBi "
                "corvane.set_credential=bad corvane.set_credential=vmm.notify_socket:/run/news",
                false, [] {
                    give_by_firmware("one", "firmware");
                    // Either of these could come in alone, but together they take 1200 KiB, and
                    // the expected list has big1 without big2. The arguments still get in, so one
                    // credential too many doesn't end the import.
                    give_by_firmware("big1", std::string(600 * 1024, 'x'));
                    give_by_firmware("big2", std::string(600 * 1024, 'x'));
                    // The colon makes this name unusable for a credential, and the expected list
                    // lacks it.
                    give_by_firmware("bad:name", "x");
                    using namespace std::string_literals;
                    write_file("/sys/firmware/dmi/entries/11-0/raw",
                               "\x0b\x05\0\0\x04"s + "io.corvane.credential:oem=a=b\0"s +
                                   "something else\0"s + "io.corvane.credential:nothing\0"s +
                                   "io.corvane.credential.binary:oem.binary=YQBi\0"s +
                                   "io.corvane.credential.binary:oem.odd=???\0\0"s);
                    write_file(std::string(INITRD) + "/one", "initrd");
                    write_file(std::string(INITRD) + "/handed.over", "initrd");

                    EXPECT_EQ(import_credentials(), 0);
                    EXPECT_EQ(names_in(SYSTEM),
                              "argument big1 handed.over oem oem.binary one vmm.notify_socket ");
                    const auto content = [](const std::string &name) {
                        return text_of_file(std::string(SYSTEM) + "/" + name);
                    };
                    EXPECT_EQ(content("one"), "firmware");
                    EXPECT_EQ(content("oem"), "a=b");
                    EXPECT_EQ(content("oem.binary"), "a\0b"s);
                    EXPECT_EQ(content("argument"), "a\0b"s);
                    EXPECT_EQ(content("handed.over"), "initrd");
                    EXPECT_EQ(variable("CREDENTIALS_DIRECTORY"), SYSTEM);
                    // No encrypted credential was given, so its variable stays away instead of
                    // naming an empty folder.
                    EXPECT_EQ(variable("ENCRYPTED_CREDENTIALS_DIRECTORY"), "unset");
                    // The credential vmm.notify_socket is stored like the others and also becomes
                    // this variable.
                    EXPECT_EQ(variable("NOTIFY_SOCKET"), "/run/news");

                    struct stat status;
                    ASSERT_EQ(stat((std::string(SYSTEM) + "/one").c_str(), &status), 0);
                    EXPECT_EQ(status.st_mode, S_IFREG | 0400u);
                    // Root may ignore permission bits, so a plain mode would not stop this call.
                    // EROFS shows that the folder is mounted read-only.
                    EXPECT_LT(creat((std::string(SYSTEM) + "/more").c_str(), 0400), 0);
                    EXPECT_EQ(errno, EROFS);
                });
}

// The kernel hands out such a record a page at a time, as this pipe does.
TEST(BootCredentials, TheMachinesStringsMayBeLong) {
    // The record has 9088 bytes: 5 of header, twice 3027 and once 3029. It arrives as 4096, 4096
    // and 896 bytes, and the strings for two and three each lie across a boundary, so a reader
    // that stops after its first read gets just the first one whole.
    run_at_boot("", false, [] {
        const char *record = "/sys/firmware/dmi/entries/11-0/raw";
        std::filesystem::create_directories(std::filesystem::path(record).parent_path());
        ASSERT_EQ(mkfifo(record, 0400), 0);
        // Opening a pipe for writing waits for a reader, so this needs a thread that runs beside
        // the import. If the import never opened the record, join() below would not return.
        std::thread kernel([record] {
            // The explicit length is needed because the header contains zero bytes.
            std::string text("\x0b\x05\0\0\x03", 5);
            for (const char *name : {"one", "two", "three"})
                text += "io.corvane.credential:" + std::string(name) + "=" + std::string(3000, *name) + '\0';
            const OwnedFd to(open(record, O_WRONLY | O_CLOEXEC));
            for (size_t at = 0; at < text.size(); at += 4096)
                (void) !write(to.get(), text.data() + at, std::min<size_t>(text.size() - at, 4096));
        });
        EXPECT_EQ(import_credentials(), 0);
        kernel.join();
        EXPECT_EQ(names_in(SYSTEM), "one three two ");
        EXPECT_EQ(text_of_file(std::string(SYSTEM) + "/three"), std::string(3000, 't'));
    });
}

TEST(BootCredentials, EncryptedOnesFromTheBootLoader) {
    run_at_boot("", true, [] {
        void *blob;
        size_t size;
        // The name is sealed in together with the text, and 9 is the length of "/run/news" without
        // a closing zero. With this key the test needs neither a host key nor a TPM.
        ASSERT_EQ(encrypt_credential_and_warn(CREDENTIAL_KEY_NULL, "vmm.notify_socket", USEC_INFINITY,
                                              USEC_INFINITY, nullptr, 0, nullptr, 0, "/run/news", 9, &blob,
                                              &size),
                  0);
        write_file("/.extra/credentials/vmm.notify_socket.cred",
                   std::string(static_cast<char *>(blob), size));
        free(blob);
        // Without the .cred ending this is no credential, and the import passes it over.
        write_file("/.extra/credentials/readme", "x");
        // The name exists in both folders and the first folder wins. Had "second" been taken,
        // there would be nothing to decrypt and NOTIFY_SOCKET would stay unset.
        write_file("/.extra/global_credentials/vmm.notify_socket.cred", "second");
        // This is no valid encrypted blob, yet it is expected in the folder: the import copies
        // encrypted credentials without opening them first.
        write_file("/.extra/global_credentials/other.cred", "x");
        write_file(std::string(INITRD) + "/for.the.host", "x");

        EXPECT_EQ(import_credentials(), 0);
        EXPECT_EQ(names_in(ENCRYPTED), "other vmm.notify_socket ");
        // While still in the initrd, the import leaves this folder alone, as it is meant for the
        // host's manager.
        EXPECT_EQ(names_in(INITRD), "for.the.host ");
        EXPECT_EQ(variable("CREDENTIALS_DIRECTORY"), "unset");
        EXPECT_EQ(variable("ENCRYPTED_CREDENTIALS_DIRECTORY"), ENCRYPTED);
        EXPECT_EQ(variable("NOTIFY_SOCKET"), "/run/news");
    });
}

TEST(BootCredentials, EarlierStages) {
    run_at_boot("corvane.set_credential=one:first", false, [&] {
        ASSERT_EQ(import_credentials(), 0);
        // The second import finds @system filled and read-only. It has to add "two", keep "one" as
        // it is, remove the initrd's folder and end with @system read-only again.
        write_file(std::string(INITRD) + "/two", "second");
        EXPECT_EQ(import_credentials(), 0);
        EXPECT_EQ(names_in(SYSTEM), "one two ");
        EXPECT_EQ(text_of_file(std::string(SYSTEM) + "/one"), "first");
        EXPECT_NE(access(INITRD, F_OK), 0);
        EXPECT_LT(creat((std::string(SYSTEM) + "/more").c_str(), 0400), 0);

        write_file(std::string(INITRD) + "/two", "third"); // nothing new
        EXPECT_EQ(import_credentials(), 0);
        EXPECT_EQ(text_of_file(std::string(SYSTEM) + "/two"), "second");
        EXPECT_LT(creat((std::string(SYSTEM) + "/more").c_str(), 0400), 0);
    });
    run_at_boot("", false, [&] { // the boot loader alone had some
        write_file(std::string(ENCRYPTED) + "/one", "first");
        write_file(std::string(INITRD) + "/two", "second");
        // Stands for an earlier stage that had encrypted credentials and no plain ones. Having one
        // kind must not keep the other from being set up.
        setenv("ENCRYPTED_CREDENTIALS_DIRECTORY", ENCRYPTED, 1);
        EXPECT_EQ(import_credentials(), 0);
        EXPECT_EQ(names_in(SYSTEM), "two ");
        EXPECT_EQ(variable("CREDENTIALS_DIRECTORY"), SYSTEM);
    });
    // Somebody else has already named a folder for credentials. The import then links @system to
    // it, relative to /run/credentials, and takes neither the argument nor what the initrd left.
    run_at_boot("corvane.set_credential=late:x", false, [&] {
        write_file("/run/given/one", "first");
        write_file(std::string(INITRD) + "/two", "second");
        setenv("CREDENTIALS_DIRECTORY", "/run/given", 1);
        EXPECT_EQ(import_credentials(), 0);
        EXPECT_EQ(std::filesystem::read_symlink(SYSTEM), "../given");
        EXPECT_EQ(names_in(SYSTEM), "one ");
        EXPECT_EQ(names_in(INITRD), "two ");
    });
}

TEST(BootCredentials, SwitchedOff) {
    // Switching the import off counts as success, and it leaves neither a folder nor a variable
    // although an argument offers a credential.
    run_at_boot("corvane.import_credentials=no corvane.set_credential=one:x", false, [] {
        EXPECT_EQ(import_credentials(), 0);
        EXPECT_NE(access(SYSTEM, F_OK), 0);
        EXPECT_EQ(variable("CREDENTIALS_DIRECTORY"), "unset");
    });
}

} // namespace
