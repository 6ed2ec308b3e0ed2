/*
 * Checks that credentials sealed under different kinds of key open again, and that damaged,
 * renamed, expired or foreign blobs are refused with the right error. The seal and open helpers
 * turn the C interface into strings and error codes that the tests can compare. Tests that need
 * the host's secret run with an empty /var/lib and a fixed machine identifier, because that secret
 * is a file bound to the machine. It is made by the first sealing that needs it, so the order of
 * sealing, opening and deleting the file matters. The last test follows the secret file itself
 * through creation, checks and replacement.
 */
#include "basic/process/capabilities.h"
#include "basic/text/binary-text.h"
#include "fundamental/memory-blocks.h"
#include "shared/credentials/credential-names.h"
#include "shared/secrets/encrypted-credentials.h"
#include "shared/secrets/host-secret.h"
#include "shared/tpm2/tpm2-support.h"
#include "tests/shared/tpm2/register-signer.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/software-chip.h"

#include <errno.h>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <optional>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr char SECRET_FILE[] = "/var/lib/corvane/credential.secret";

// With a machine identifier, and a folder of its own for the host's secret.
void run_on_own_machine(const std::function<void()> &body) {
    // Since /var/lib starts out empty, a body begins without a host secret and can count on
    // -ENOENT until something makes one.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/var/lib"}, .writable = {"/etc"}}, [&] {
        (void) unlink("/etc/machine-id");
        std::ofstream("/etc/machine-id") << "b61fdac612e94b9182285b998843061f\n";
        body();
    });
}

int seal(cv_id128_t key, const char *name, const std::string &text, std::string &ret,
         usec_t timestamp = USEC_INFINITY, usec_t not_after = USEC_INFINITY) {
    // Null and zero to begin with, so that a call that fails without setting them leaves an empty
    // string in ret and nothing to free.
    void *blob = nullptr;
    size_t size = 0;
    const int r = encrypt_credential_and_warn(key, name, timestamp, not_after, nullptr, 0, nullptr, 0,
                                              text.data(), text.size(), &blob, &size);
    ret.assign(static_cast<char *>(blob), size);
    free(blob);
    return r;
}

int open(const std::string &blob, const char *name = nullptr, std::string *ret = nullptr,
         usec_t time = USEC_INFINITY) {
    void *content = nullptr;
    size_t size = 0;
    const int r =
        decrypt_credential_and_warn(name, time, nullptr, nullptr, blob.data(), blob.size(), &content, &size);
    if (ret)
        ret->assign(static_cast<char *>(content), size);
    free(content);
    return r;
}

TEST(EncryptedCredentials, HostKey) {
    run_on_own_machine([] {
        std::string blob, content;
        ASSERT_EQ(seal(CREDENTIAL_KEY_HOST, "abcdef", "0123456789", blob), 0);
        // The blob without name and text below has 48 + 24 + 16 bytes. Here the text adds 10, and
        // the name makes the middle part grow from 24 to 32: 48 + 32 + 10 + 16 = 106.
        EXPECT_EQ(blob.size(), 106u);
        EXPECT_EQ(blob.find("0123456789"), std::string::npos);
        EXPECT_EQ(open(blob, "abcdef", &content), 0);
        EXPECT_EQ(content, "0123456789");

        // One flipped bit in any byte and every shorter length must be refused. No name is passed
        // to open, so a name that doesn't match can't be what makes these fail.
        for (size_t i = 0; i < blob.size(); i++) {
            std::string damaged = blob;
            damaged[i] = static_cast<char>(damaged[i] ^ 1);
            EXPECT_LT(open(damaged), 0) << "byte " << i;
            EXPECT_LT(open(blob.substr(0, i)), 0) << "length " << i;
        }

        // Another machine's blob doesn't open here.
        ASSERT_EQ(unlink(SECRET_FILE), 0);
        // Opening doesn't make a secret, so the missing file is reported. The sealing that follows
        // does make one, and then the old blob fails with -EBADMSG because the new secret gives
        // another key.
        EXPECT_EQ(open(blob), -ENOENT);
        ASSERT_EQ(seal(CREDENTIAL_KEY_HOST, nullptr, "", content), 0);
        EXPECT_EQ(content.size(), 48u + 24 + 16);
        EXPECT_EQ(open(content), 0);
        EXPECT_EQ(open(blob), -EBADMSG);
    });
}

TEST(EncryptedCredentials, KnownBlob) {
    // Made with another program: an IV of the bytes 1 to 12, the name "foo", the time 1000.
    void *blob;
    size_t size;
    // A fixed blob pins down the format: a round trip through seal and open would still pass if
    // both changed in the same way. It opens outside the isolated machine, so it can't depend on a
    // host secret.
    ASSERT_GE(unhexmem("058469daf6f54324800549da0f8ea2fb20000000010000000c00000010000000"
                       "0102030405060708090a0b0c000000004dcd7481d85d0ea0225d8cceb89b8fdd"
                       "1e10358bd98cc3d4edfd3120f4e8170b3626faf2640b277699fef90d",
                       &blob, &size),
              0);
    std::string content;
    EXPECT_EQ(open(std::string(static_cast<char *>(blob), size), "foo", &content), 0);
    EXPECT_EQ(content, "text");
    free(blob);
}

TEST(EncryptedCredentials, NameAndTimes) {
    run_in_child([] {
        std::string blob;
        ASSERT_EQ(seal(CREDENTIAL_KEY_NULL, "foo", "x", blob, 100, 200), 0);
        // Sealed at 100 and valid until 200: 150 is inside, 50 is before the sealing and still
        // accepted, "bar" is the wrong name, and 201 is one past the end.
        const auto outcomes = [&] {
            return std::vector{open(blob, "foo", nullptr, 150), open(blob, "foo", nullptr, 50),
                               open(blob, "bar"), open(blob, "foo", nullptr, 201)};
        };
        EXPECT_EQ(outcomes(), (std::vector{0, 0, -EREMOTE, -ESTALE}));
        // Only "0" turns the checks off. "odd" isn't a boolean and leaves them on, so a mistyped
        // setting doesn't weaken them.
        for (const auto &[value, name, time] :
             {std::tuple{"odd", -EREMOTE, -ESTALE}, {"1", -EREMOTE, -ESTALE}, {"0", 0, 0}}) {
            setenv("CORVANE_CREDENTIAL_VALIDATE_NAME", value, 1);
            setenv("CORVANE_CREDENTIAL_VALIDATE_NOT_AFTER", value, 1);
            EXPECT_EQ(outcomes(), (std::vector{0, 0, name, time})) << value;
        }
        // A blob that would expire at 99, before its own time of 100, is refused when it is
        // sealed, as are a name with a slash and the null identifier, which stands for no key.
        EXPECT_EQ(seal(CREDENTIAL_KEY_NULL, "foo", "x", blob, 100, 99), -EINVAL);
        EXPECT_EQ(seal(CREDENTIAL_KEY_NULL, "a/b", "x", blob), -EINVAL);
        EXPECT_EQ(seal(CV_ID128_NULL, "foo", "x", blob), -EINVAL);
        // A blob begins with the identifier of its key. The automatic one only asks seal to
        // choose, so it can't be the key of a blob that is to be opened.
        EXPECT_EQ(open(std::string(reinterpret_cast<const char *>(CREDENTIAL_KEY_AUTO.bytes), 16) + blob),
                  -EOPNOTSUPP);
    });
}

TEST(EncryptedCredentials, AutomaticKeyWithoutLastingSecret) {
    run_on_own_machine([] {
        if (tpm2_support() == TPM2_SUPPORT_FULL)
            GTEST_SKIP() << "this machine has a TPM2 chip";
        std::string blob;
        // The secret wouldn't last in this /var/lib, so the automatic choice fails and must not
        // leave a secret file behind. The variant for the initrd falls back to the null key
        // instead, which the first 16 bytes of the blob show.
        EXPECT_EQ(seal(CREDENTIAL_KEY_AUTO, nullptr, "x", blob), -ENOTRECOVERABLE);
        EXPECT_NE(access(SECRET_FILE, F_OK), 0);
        ASSERT_EQ(seal(CREDENTIAL_KEY_AUTO_INITRD, nullptr, "x", blob), 0);
        EXPECT_EQ(memcmp(blob.data(), CREDENTIAL_KEY_NULL.bytes, 16), 0);
    });
}

TEST(EncryptedCredentials, ChipWithoutLibraries) {
    if (tpm2_support() & TPM2_SUPPORT_LIBRARIES)
        GTEST_SKIP() << "the libraries are installed";
    // The sizes of key, block, IV and tag, the IV, then registers, algorithms and sizes of two parts.
    const std::string zeros(8, '\0'), rest("\40\0\0\0\1\0\0\0\14\0\0\0\20\0\0\0", 16),
        sealed("\13\0\43\0\1\0\0\0", 8), registers("\1\0\0\0\0\0\0\0", 8);
    for (const cv_id128_t key : {CREDENTIAL_KEY_TPM2, CREDENTIAL_KEY_TPM2_PUBKEY}) {
        std::string blob;
        EXPECT_EQ(seal(key, nullptr, "x", blob), -EOPNOTSUPP);
        const std::string id(reinterpret_cast<const char *>(key.bytes), 16);
        // This blob is well formed, so it gets as far as needing the libraries. The one of zeros
        // below fails sooner, which shows that the sizes are checked before the libraries are
        // asked for.
        EXPECT_EQ(open(id + rest + zeros + zeros + zeros + sealed + zeros + registers + std::string(99, 0)),
                  -EOPNOTSUPP);
        EXPECT_EQ(open(id + std::string(200, '\0')), -EBADMSG) << "damaged";
    }
}

TEST(EncryptedCredentials, SealedByTheChip) {
    run_with_chip([] {
        run_on_own_machine([] {
            const ScratchFolder folder;
            const RegisterSigner signer;
            const std::string key_file = folder.file("key", signer.public_key());
            std::optional<ChipConnection> chip(std::in_place);
            chip->extend(7, "firmware");
            chip->extend(11, "kernel");
            // The signature covers register 11 as it is now, after "kernel". Once that register is
            // extended again, the signature no longer fits.
            const std::string signature = folder.file("signature", signer.sign(*chip, 11, 11));
            const auto open_signed = [&](const std::string &blob) {
                void *content = nullptr;
                size_t size = 0;
                const int r = decrypt_credential_and_warn("name", USEC_INFINITY, nullptr, signature.c_str(),
                                                          blob.data(), blob.size(), &content, &size);
                EXPECT_EQ(std::string(static_cast<char *>(content), size), r < 0 ? "" : "content");
                free(content);
                return r;
            };
            chip.reset(); // it talks to one at a time

            // Kept in the order of the keys below, because later steps pick by index: 0 is bound
            // to the chip alone, 2 to the chip and the public key.
            std::vector<std::string> blobs;
            for (const cv_id128_t key : {CREDENTIAL_KEY_TPM2, CREDENTIAL_KEY_HOST_TPM2,
                                         CREDENTIAL_KEY_TPM2_PUBKEY, CREDENTIAL_KEY_HOST_TPM2_PUBKEY}) {
                void *blob;
                size_t size;
                // Register 7 is bound by its present value, register 11 through the public key, so
                // that any value signed with that key will do.
                ASSERT_EQ(encrypt_credential_and_warn(key, "name", USEC_INFINITY, USEC_INFINITY, nullptr,
                                                      1u << 7, key_file.c_str(), 1u << 11, "content", 7,
                                                      &blob, &size),
                          0);
                blobs.emplace_back(static_cast<char *>(blob), size);
                free(blob);
                EXPECT_EQ(open_signed(blobs.back()), 0);
            }
            const auto seal_with = [&](uint32_t mask, const std::string &key_path) {
                void *blob = nullptr;
                size_t size;
                const int r = encrypt_credential_and_warn(CREDENTIAL_KEY_TPM2_PUBKEY, "name", USEC_INFINITY,
                                                          USEC_INFINITY, nullptr, mask, key_path.c_str(),
                                                          1u << 11, "content", 7, &blob, &size);
                free(blob);
                return r;
            };
            // Nobody could open these.
            EXPECT_EQ(seal_with(1u << 24, key_file), -EINVAL);
            EXPECT_EQ(seal_with(1u << 7, folder.file("curve", pem_of(OwnedKey(EVP_EC_gen("P-256")).get()))),
                      -EOPNOTSUPP);
            OwnedKey too_long; // 4096 bits
            // Just the length of the modulus matters here, so 512 bytes of ones do, though no
            // private key belongs to them.
            ASSERT_EQ(rsa_pkey_from_n_e(std::string(512, '\xff').data(), 512, "\3", 1, Out(too_long)), 0);
            EXPECT_EQ(seal_with(1u << 7, folder.file("long", pem_of(too_long.get()))), -EOPNOTSUPP);

            constexpr size_t SIZE_OF_SEALED_KEY = 60;
            // Clears the four bytes of the length at offset 60, so the blob claims to hold no
            // sealed key and has to be refused as damaged.
            std::string nothing_sealed = blobs[0];
            nothing_sealed.replace(SIZE_OF_SEALED_KEY, 4, 4, '\0');
            EXPECT_EQ(open_signed(nothing_sealed), -EBADMSG);

            // Extending can't be undone, so register 11 changes first, while 7 still matches. The
            // blob without the public key doesn't depend on 11 and opens; the one with it fails
            // with -ENXIO, as the signature is for the old value. After 7 has changed too, the
            // first blob fails as well.
            chip.emplace();
            chip->extend(11, "another kernel");
            chip.reset();
            for (const bool has_key : {false, true})
                EXPECT_EQ(open_signed(blobs[has_key ? 2 : 0]), has_key ? -ENXIO : 0);
            chip.emplace();
            chip->extend(7, "another firmware");
            chip.reset();
            EXPECT_EQ(open_signed(blobs[0]), -EPERM);
        });
    });
}

TEST(EncryptedCredentials, ReadingWithDecryption) {
    run_on_own_machine([] {
        const ScratchFolder folder;
        folder.file("plain/one", "first");
        std::string blob;
        for (const auto &[name, text] :
             {std::pair{"two", std::string("second")}, {"binary", std::string("a\0b", 3)}}) {
            ASSERT_EQ(seal(CREDENTIAL_KEY_HOST, name, text, blob), 0);
            folder.file(std::string("sealed/") + name, blob);
        }
        // After the loop blob still holds the credential sealed as "binary", so under the file
        // name "moved" the name inside doesn't match and reading gives -EREMOTE.
        folder.file("sealed/moved", blob);
        // Values that are plainly wrong, so that the check below proves that a credential that
        // isn't found resets both to null and 0.
        void *content = &blob;
        size_t size = 1;
        unsetenv("CREDENTIALS_DIRECTORY");
        unsetenv("ENCRYPTED_CREDENTIALS_DIRECTORY");
        EXPECT_EQ(read_credential_with_decryption("two", &content, &size), 0);
        EXPECT_TRUE(!content && size == 0);

        setenv("CREDENTIALS_DIRECTORY", folder.path("plain").c_str(), 1);
        setenv("ENCRYPTED_CREDENTIALS_DIRECTORY", folder.path("sealed").c_str(), 1);
        for (const auto &[name, text] : {std::pair{"one", "first"}, {"two", "second"}}) {
            ASSERT_EQ(read_credential_with_decryption(name, &content, nullptr), 1) << name;
            EXPECT_STREQ(static_cast<char *>(content), text);
            free(content);
        }
        EXPECT_EQ(read_credential_with_decryption("three", &content, nullptr), 0);
        EXPECT_EQ(read_credential_with_decryption("moved", &content, &size), -EREMOTE);
        // Without a size the caller can only treat the content as a C string, which would end at
        // the null byte after "a". Such content is refused unless the size is asked for.
        EXPECT_EQ(read_credential_with_decryption("binary", &content, nullptr), -EBADMSG);
        ASSERT_EQ(read_credential_with_decryption("binary", &content, &size), 1);
        EXPECT_EQ(std::string(static_cast<char *>(content), size), std::string("a\0b", 3));
        free(content);
    });
}

TEST(HostSecret, MadeOnceAndGuarded) {
    run_on_own_machine([] {
        const auto get = [](HostSecretFlags flags, std::string *ret = nullptr) {
            void *secret = nullptr;
            size_t size = 0;
            const int r = get_credential_host_secret(flags, &secret, &size);
            if (ret)
                ret->assign(static_cast<char *>(secret), size);
            free(secret);
            return r;
        };
        std::string first, again;
        // Without the generate flag a missing secret is just reported. The refusal of a tmpfs has
        // to be tried before the first secret is made, as it concerns the making.
        EXPECT_EQ(get({}), -ENOENT);
        EXPECT_EQ(get(HOST_SECRET_GENERATE | HOST_SECRET_REFUSE_TMPFS), -ENOMEDIUM);
        ASSERT_EQ(get(HOST_SECRET_GENERATE, &first), 0);
        ASSERT_EQ(get(HOST_SECRET_GENERATE, &again), 0);
        EXPECT_EQ(first.size(), 4096u);
        EXPECT_EQ(first, again);
        struct stat status;
        ASSERT_EQ(stat(SECRET_FILE, &status), 0);
        EXPECT_EQ(status.st_mode, S_IFREG | 0400u);
        const std::string content = text_of_file(SECRET_FILE);
        // The file holds 16 bytes more than the 4096 of the secret. They come first and tell which
        // machine it belongs to.
        EXPECT_EQ(content.size(), 4112u);

        // A second link or a mode other than 0400 could let others get at the secret, so either
        // one is enough for -EPERM.
        EXPECT_EQ(link(SECRET_FILE, "/var/lib/corvane/other"), 0);
        EXPECT_EQ(get({}), -EPERM);
        EXPECT_EQ(unlink("/var/lib/corvane/other"), 0);
        EXPECT_EQ(chmod(SECRET_FILE, 0600), 0);
        EXPECT_EQ(get({}), -EPERM);
        // 16 bytes leave no room for a secret, and 4113 is one more than the right size. The mode
        // goes back to 0400 before each call, so that the size is what fails and not the mode.
        // Even with the generate flag a file of the wrong size isn't replaced.
        for (const auto &[size, expected] :
             {std::pair{off_t(16), -EINVAL}, {4113, -E2BIG}, {16 * 1024 * 1024 + 1, -E2BIG}}) {
            EXPECT_EQ(chmod(SECRET_FILE, 0600), 0);
            EXPECT_EQ(truncate(SECRET_FILE, size), 0);
            EXPECT_EQ(chmod(SECRET_FILE, 0400), 0);
            EXPECT_EQ(get(HOST_SECRET_GENERATE), expected) << size;
            std::ofstream(SECRET_FILE) << content;
        }

        // Another machine's file gives way to a new one only.
        const std::string foreign(4112, 'x');
        std::ofstream(SECRET_FILE) << foreign;
        EXPECT_EQ(get({}), -ENOENT);
        EXPECT_EQ(text_of_file(SECRET_FILE), foreign);
        ASSERT_EQ(get(HOST_SECRET_GENERATE, &again), 0);
        EXPECT_NE(first, again);
        // Each waits beside the file until the machine has its identifier again.
        const auto place = [](const std::string &secret) {
            return SECRET_FILE + std::string(".") + OwnedString(hexmem(secret.data(), 16)).get();
        };
        // The content is that of the first secret, but place uses just its 16 leading bytes, which
        // are the same for the present secret of this machine.
        EXPECT_EQ(rename(SECRET_FILE, place(content).c_str()), 0);
        EXPECT_EQ(rename(place(foreign).c_str(), SECRET_FILE), 0);
        EXPECT_EQ(text_of_file(SECRET_FILE), foreign);
        // With the generate flag too, the secret that waits beside the file must be found again,
        // not replaced by a new one.
        for (const HostSecretFlags flags : {HostSecretFlags(), HOST_SECRET_GENERATE}) {
            EXPECT_EQ(get(flags, &first), 0);
            EXPECT_EQ(first, again);
            (void) unlink(SECRET_FILE); // the other machine's, for which a full disk may have no room
        }

        // Without the right to link a file that has no name.
        setenv("CORVANE_CREDENTIAL_SECRET", "/var/lib/elsewhere/secret", 1);
        // Comes last, since the capability isn't given back. The new path makes sure that a secret
        // really has to be made, and its folder doesn't exist yet.
        EXPECT_EQ(drop_capability(CAP_DAC_READ_SEARCH), 0);
        ASSERT_EQ(get(HOST_SECRET_GENERATE, &again), 0);
        EXPECT_EQ(get({}, &first), 0);
        EXPECT_EQ(first, again);
    });
}

} // namespace
