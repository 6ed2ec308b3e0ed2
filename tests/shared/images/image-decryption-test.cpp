// With a library of the test's own: few machines that build this may map devices.
#include "shared/images/dissected-images.h"

#include "tests/support/failing-calls.h"
#include "tests/support/isolated-case.h"
#include "tests/support/password-agent.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/test-modules.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <string.h>
#include <unistd.h>

namespace {

// The library, with mapped devices in a folder.
class Volumes {
public:
    // The library gets a pointer to the characters of folder_, not a copy, so this object has to
    // stay alive for as long as mapped devices are used. RTLD_GLOBAL offers the library's symbols
    // to whatever is loaded after it, which is why the tests make a Volumes before they decrypt
    // anything.
    explicit Volumes(const ScratchFolder &scratch) : folder_(scratch.folder("mapper")) {
        library_ = dlopen(test_module("libcryptsetup.so.12").c_str(), RTLD_NOW | RTLD_GLOBAL);
        EXPECT_TRUE(library_) << dlerror();
        *static_cast<const char **>(dlsym(library_, "volume_folder")) = folder_.c_str();
    }
    // This writes straight into a variable of the loaded library, so it holds for each later call
    // in the same process until somebody sets it again.
    void refuse_signatures() { *static_cast<int *>(dlsym(library_, "volume_signature_result")) = -ENOKEY; }
    // Turns the library's log into one string for comparison: "load VERITY\nfree x\nverify y\n"
    // becomes "load VERITY;verify y;". An empty log gives "". Reading also empties the log, so a
    // call whose result is dropped serves to forget what came before.
    std::string calls() { // since the last time; what is released doesn't count
        char *text = static_cast<char *>(dlsym(library_, "volume_calls"));
        std::string result;
        // strtok cuts the library's own buffer into pieces by writing zeros over the line ends, so
        // the log can't be read a second time after this loop.
        for (const char *line = strtok(text, "\n"); line; line = strtok(nullptr, "\n"))
            if (strncmp(line, "free", 4) != 0)
                result += std::string(line) + ";";
        // After the loop the buffer still begins with its first line. Without this the next call
        // would report that line again.
        text[0] = 0;
        return result;
    }

private:
    // Set before the constructor's body runs, which hands its characters to the library.
    std::string folder_;
    void *library_;
};

// An image whose partitions were found.
OwnedDissectedImage found_image(const std::string &root, const char *fstype) {
    // Fills in by hand what a dissection would have found, so no partition table is needed. The
    // root and its hash partition both refer to the same file. The type is a mere claim: the file
    // holds ext4 even when fstype says "crypto_LUKS".
    OwnedDissectedImage image;
    EXPECT_EQ(dissected_image_new(nullptr, Out(image)), 0);
    const auto find = [&](PartitionDesignator d, const char *type) {
        image->partitions[d].found = true;
        image->partitions[d].node = strdup(root.c_str());
        image->partitions[d].fstype = strdup(type);
        image->partitions[d].mount_node_fd = open(root.c_str(), O_RDONLY | O_CLOEXEC);
    };
    find(PARTITION_ROOT, fstype);
    find(PARTITION_ROOT_VERITY, "DM_verity_hash");
    // An image is either encrypted or ready for verity here, never both: "crypto_LUKS" sets the
    // first, any other type the second.
    image->encrypted = strcmp(fstype, "crypto_LUKS") == 0;
    image->verity_ready = !image->encrypted;
    return image;
}

// The name "disk1" matters: the tests expect devices named after it, "disk1-decrypted" and
// "disk1-verity".
std::string make_file_system(const ScratchFolder &scratch) {
    const std::string path = scratch.file("disk1");
    EXPECT_EQ(system(("mkfs.ext4 -q -F " + path + " 2M").c_str()), 0);
    return path;
}

// The literal has 16 bytes and a closing zero, which root_hash_size leaves out. The array can be
// changed, and verity points at it, so a changed byte shows up in each VeritySettings copied from
// verity as well.
uint8_t hash[] = "\x01\x23\x45\x67\x89\xab\xcd\xef\x01\x23\x45\x67\x89\xab\xcd\xef";
const VeritySettings verity = {.root_hash = hash, .root_hash_size = 16, .designator = PARTITION_ROOT};
// The 16 bytes of the hash as hexadecimal digits, with a suffix. Images with the same root hash
// thus arrive at the same device name.
constexpr char SHARED[] = "0123456789abcdef0123456789abcdef-verity";

} // namespace

TEST(ImageDecryption, OpensEncryptedPartitions) {
    run_in_child([] {
        const ScratchFolder scratch;
        const std::string disk = make_file_system(scratch);
        Volumes volumes(scratch);
        OwnedDissectedImage image = found_image(disk, "crypto_LUKS");
        // No passphrase at all and a wrong one are told apart, so that a caller knows whether
        // asking again makes sense. Neither may leave a decrypted image behind.
        EXPECT_EQ(dissected_image_decrypt(image.get(), nullptr, nullptr, {}), -ENOKEY);
        EXPECT_EQ(dissected_image_decrypt(image.get(), "wrong", nullptr, {}), -EKEYREJECTED);
        EXPECT_FALSE(image->decrypted_image);
        ASSERT_EQ(dissected_image_decrypt(image.get(), "right", nullptr, {}), 1);
        EXPECT_EQ(image->partitions[PARTITION_ROOT].decrypted_node, scratch.path("mapper/disk1-decrypted"));
        EXPECT_STREQ(image->partitions[PARTITION_ROOT].decrypted_fstype, "ext4");
        // Others may join, if they know the passphrase.
        OwnedDissectedImage second = found_image(disk, "crypto_LUKS");
        EXPECT_EQ(dissected_image_decrypt(second.get(), "wrong", nullptr, {}), -EKEYREJECTED);
        ASSERT_EQ(dissected_image_decrypt(second.get(), "right", nullptr, {}), 1);
        // Both images use one device. The wrong passphrase was refused just before although that
        // device was already open.
        EXPECT_STREQ(second->partitions[PARTITION_ROOT].decrypted_node,
                     image->partitions[PARTITION_ROOT].decrypted_node);
        EXPECT_EQ(dissected_image_relinquish(second.get()), 0);
        second.reset();
        // Drops what was logged so far, so that the last check sees just what the first image
        // does.
        volumes.calls();
        EXPECT_EQ(dissected_image_relinquish(image.get()), 0);
        // Giving up twice and then destroying the image must still lead to a single removal.
        EXPECT_EQ(dissected_image_relinquish(image.get()), 0);
        image.reset();
        EXPECT_EQ(volumes.calls(), "remove disk1-decrypted;");
    });
}

// They may have several, and not all the same.
TEST(ImageDecryption, TakesAnotherPassphraseAfterOneThatFitsSomePartitions) {
    run_in_child([] {
        const ScratchFolder scratch;
        const Volumes volumes(scratch);
        const OwnedDissectedImage image = found_image(make_file_system(scratch), "crypto_LUKS");
        // A second encrypted partition, on a file of its own. The passphrase "disk1" fits the root
        // but not this one.
        DissectedPartition &home = image->partitions[PARTITION_HOME];
        home.found = true;
        home.node = strdup(scratch.file("disk2").c_str());
        home.fstype = strdup("crypto_LUKS");
        EXPECT_EQ(dissected_image_decrypt(image.get(), "disk1", nullptr, {}), -EKEYREJECTED);
        // The root was not kept open after the failure on the other partition, so the next
        // passphrase starts anew with both.
        EXPECT_FALSE(image->partitions[PARTITION_ROOT].decrypted_node);
        EXPECT_EQ(dissected_image_decrypt(image.get(), "right", nullptr, {}), 1);
    });
}

TEST(ImageDecryption, AsksAPersonAfterAWrongStoredPassphrase) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        const ScratchFolder scratch, credentials;
        const Volumes volumes(scratch);
        const OwnedDissectedImage image = found_image(make_file_system(scratch), "crypto_LUKS");
        // The stored passphrase has to be in place, and the variable has to point to it, before
        // decryption begins. It is wrong, so the result 1 can come only from the agent's answer.
        credentials.file("dissect.passphrase", "wrong");
        setenv("CREDENTIALS_DIRECTORY", credentials.path().c_str(), 1);
        dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO); // so that agents are asked
        PasswordAgent agent({"right"});
        EXPECT_EQ(dissected_image_decrypt_interactively(image.get(), nullptr, nullptr, {}), 1);
        agent.messages();
    });
}

TEST(ImageDecryption, SharesVerifiedDevices) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/dev/mapper"}}, [] {
        const ScratchFolder scratch;
        const std::string disk = make_file_system(scratch);
        // Something that can be opened under the name of the device mapper's control node, in a
        // /dev/mapper that starts out empty. The file system is made earlier, while ioctl still
        // works as usual for mkfs.
        std::filesystem::create_symlink("/dev/null", "/dev/mapper/control");
        refuse_calls({{SYS_ioctl, 0}}); // removals are called off, as far as anybody can tell
        Volumes volumes(scratch);
        OwnedDissectedImage first = found_image(disk, "ext4"), second = found_image(disk, "ext4"),
                            third = found_image(disk, "ext4");
        ASSERT_EQ(dissected_image_decrypt(first.get(), nullptr, &verity, {}), 1);
        EXPECT_EQ(first->partitions[PARTITION_ROOT].protection, PARTITION_POLICY_VERITY);
        EXPECT_EQ(volumes.calls(), std::string("load VERITY;verify ") + SHARED + ";");
        ASSERT_EQ(dissected_image_decrypt(second.get(), nullptr, &verity, {}), 1);
        // The second image finds the shared name in use with the same hash and joins: no "verify"
        // this time.
        EXPECT_EQ(volumes.calls(), "load VERITY;");
        EXPECT_STREQ(second->partitions[PARTITION_ROOT].decrypted_node,
                     first->partitions[PARTITION_ROOT].decrypted_node);

        // Something else has the name.
        scratch.file(std::string("mapper/") + SHARED + ".hash", "another");
        // The hash kept beside the shared name now differs, so the device there is of no use to
        // the third image. It ends up with one named after its own node, "disk1-verity".
        ASSERT_EQ(dissected_image_decrypt(third.get(), nullptr, &verity, {}), 1);
        EXPECT_EQ(volumes.calls(),
                  std::string("load VERITY;remove ") + SHARED + ";load VERITY;verify disk1-verity;");
    });
}

TEST(ImageDecryption, ChecksSignaturesItselfWhenTheKernelCannot) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        const ScratchFolder scratch;
        // What gets signed is the root hash as 32 hexadecimal digits, without the suffix and
        // without a line end.
        const std::string disk = make_file_system(scratch),
                          text = scratch.file("hash", std::string(SHARED, 32));
        std::filesystem::create_directory("/run/verity.d");
        // Makes a key with its own certificate and a detached signature in DER form. With -nocerts
        // the signature doesn't carry the certificate, so whoever checks it has to find that
        // elsewhere; -binary keeps the text from being converted.
        const std::string command =
            "cd " + scratch.path() +
            " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=test -keyout key -out crt &&"
            " openssl smime -sign -nocerts -noattr -binary -in hash -inkey key -signer crt"
            " -outform der -out signature";
        if (system(("(" + command + ") >/dev/null 2>&1").c_str()) != 0)
            GTEST_SKIP() << "openssl is missing";
        std::string signature = text_of_file(scratch.path("signature"));
        // A copy of the settings, but its root_hash still points at the global array, and its
        // signature at the string above, which has to outlive it.
        VeritySettings is_signed = verity;
        is_signed.root_hash_sig = reinterpret_cast<uint8_t *>(signature.data());
        is_signed.root_hash_sig_size = signature.size();

        Volumes volumes(scratch);
        volumes.refuse_signatures();
        // Each call gets a fresh image, which is released when the call returns.
        const auto decrypt = [&] {
            return dissected_image_decrypt(found_image(disk, "ext4").get(), nullptr, &is_signed, {});
        };
        EXPECT_EQ(decrypt(), -ENOKEY); // nobody is trusted yet
        std::filesystem::copy_file(scratch.path("crt"), "/run/verity.d/test.crt");
        EXPECT_EQ(decrypt(), 1);
        // Removes what the successful run left among the mapped devices, so that the next one
        // can't build on it.
        std::filesystem::remove_all(scratch.path("mapper"));
        scratch.folder("mapper");
        // The first byte turns from 0x01 into 0x00, and the signature no longer belongs to this
        // hash, though its certificate is known. Doing the same again below restores the array.
        hash[0] ^= 1;
        EXPECT_EQ(decrypt(), -ENOKEY);
        hash[0] ^= 1;
    });
}
