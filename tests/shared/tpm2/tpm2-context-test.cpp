/*
 * Tries the connection to a software chip, its storage root key, its sessions and the reading of
 * its registers. The cases run inside run_with_chip() and mostly talk to the chip through
 * ChipConnection, whose left_behind() shows whether handles were given back. One case puts a relay
 * in between that changes an answer of the chip, to show a command that the chip itself doesn't
 * have.
 */
#include "basic/io/descriptor.h"
#include "basic/text/string-vector.h"
#include "shared/tpm2/tpm2-keys.h"
#include "shared/tpm2/tpm2-pcr-selections.h"
#include "shared/tpm2/tpm2-pcr-values.h"
#include "shared/tpm2/tpm2-sessions.h"
#include "tests/shared/tpm2/chip-connection.h"
#include "tests/support/captured-output.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/software-chip.h"

#include <arpa/inet.h>
#include <thread>

namespace {

// connect() and bind() take the same arguments, so one function serves both ends of the relay.
OwnedFd tcp_socket(uint16_t port, decltype(&connect) connect_or_bind) {
    OwnedFd result(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const struct sockaddr_in address = {
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    (void) connect_or_bind(result.get(), reinterpret_cast<const struct sockaddr *>(&address), sizeof address);
    return result;
}

// Stands between callers and the chip, and puts a vendor's command behind those that the chip lists.
[[noreturn]] void pass_on_with_vendor_command(OwnedFd listener, uint16_t port) {
    for (;;) {
        // Callers are served one after the other, each with a new connection to the chip. Both are
        // closed when the caller hangs up and read() returns 0.
        const OwnedFd caller(accept(listener.get(), nullptr, nullptr)), chip = tcp_socket(port, connect);
        uint8_t message[8192];
        for (ssize_t n; (n = read(caller.get(), message, sizeof message)) > 0;) {
            // A request starts with a tag of 2 bytes, its size in 4 and the command code in 4, so
            // the code is at byte 6. Here it is 0x17a, which asks for capabilities, followed by
            // the capability 2, the commands. With the first property and the count, 4 bytes each,
            // that makes 10 + 12 = 22 bytes.
            constexpr uint8_t list_commands[] = {0, 0, 1, 0x7a, 0, 0, 0, 2},
                              vendor_command[] = {0x20, 0, 0, 0};
            // Has to be decided now, because the answer overwrites the request in the same buffer.
            const bool lists = n == 22 && memcmp(message + 6, list_commands, sizeof list_commands) == 0;
            EXPECT_EQ(write(chip.get(), message, static_cast<size_t>(n)), n);
            n = read(chip.get(), message, sizeof message);
            if (lists) {
                memcpy(message + n, vendor_command, sizeof vendor_command);
                n += sizeof vendor_command;
                // Numbers are big-endian, and the size ends at byte 5. An answer of 510 bytes
                // grows to 514, or 0x202, so both bytes become 2. The list's count ends at byte
                // 18, and raising that byte alone is enough while the count is below 255.
                message[4] = static_cast<uint8_t>(n >> 8); // the answer's size, and the list's
                message[5] = static_cast<uint8_t>(n);
                message[18]++;
            }
            EXPECT_EQ(write(caller.get(), message, static_cast<size_t>(n)), n);
        }
    }
}

TEST(Tpm2Context, VendorCommands) {
    run_with_chip([] {
        // The driver expects the control port right after the command port, so the relay listens
        // on 2331 and 2332 in the same order.
        for (const uint16_t port : {2321, 2322}) { // commands and control
            OwnedFd listener = tcp_socket(port + 10, bind);
            // Listening starts before the threads do, so the connection below can't come too
            // early.
            ASSERT_EQ(listen(listener.get(), 1), 0);
            // The relay never returns, so it could not be joined.
            std::thread(pass_on_with_vendor_command, std::move(listener), port).detach();
        }
        OwnedTpm2 c;
        ASSERT_EQ(tpm2_context_new("swtpm:host=127.0.0.1,port=2331", Out(c)), 0);
        // The first command is known only from the relay's addition. The second shows that the
        // chip's own entries survived it.
        EXPECT_TRUE(tpm2_supports_command(c.get(), TPM2_CC_Vendor_TCG_Test));
        EXPECT_TRUE(tpm2_supports_command(c.get(), TPM2_CC_CreateLoaded));
    });
}

TEST(Tpm2Context, Devices) {
    run_with_chip([] {
        // The inner block ends the first connection, so that its descriptors must be gone when the
        // two lists are compared.
        const auto before = open_descriptors();
        {
            const ChipConnection first;
            EXPECT_TRUE(tpm2_supports_alg(first, TPM2_ALG_SHA256));
            EXPECT_FALSE(tpm2_supports_alg(first, 0x7fff));
            EXPECT_TRUE(tpm2_supports_command(first, TPM2_CC_CreateLoaded));
            EXPECT_FALSE(tpm2_supports_command(first, TPM2_CC_Vendor_TCG_Test));
            EXPECT_TRUE(tpm2_supports_ecc_curve(first, TPM2_ECC_NIST_P256));
        }
        EXPECT_EQ(open_descriptors(), before);
        // A chip that is already running answers another startup with a code of its own, which
        // must not count as a failure.
        const ChipConnection second; // finds the chip started up
        OwnedTpm2 c;
        // A name needs a driver without slashes, then a colon, or it is invalid. The last two are
        // well formed, but there is no such driver or no chip at that port.
        for (const auto &[device, expected] : {std::pair{"", -EINVAL},
                                               {":/dev/tpm0", -EINVAL},
                                               {"swtpm", -EINVAL},
                                               {"a/b:c", -EINVAL},
                                               {"missing:x", -ENOTRECOVERABLE},
                                               {"swtpm:port=1", -ENOTRECOVERABLE}})
            EXPECT_EQ(tpm2_context_new(device, Out(c)), expected) << device;
    });
}

TEST(Tpm2Context, StorageRootKey) {
    run_with_chip([] {
        const ChipConnection c;
        OwnedTpm2Handle key;
        TPM2B_PUBLIC *first = nullptr, *second = nullptr;
        TPM2B_NAME *name = nullptr;
        // Only looks for the key. Finding none is no error, and nothing is handed out.
        EXPECT_EQ(tpm2_get_srk(c, nullptr, &first, &name, nullptr, Out(key)), 0);
        EXPECT_TRUE(!first && !name && !key);
        // 1 says that the key was made, 0 that it was already there. The second call must
        // therefore return the same public part.
        EXPECT_EQ(tpm2_get_or_create_srk(c, nullptr, &first, nullptr, nullptr, nullptr), 1);
        EXPECT_EQ(tpm2_get_or_create_srk(c, nullptr, &second, &name, nullptr, Out(key)), 0);
        ASSERT_TRUE(first && second && name && key);
        EXPECT_EQ(memcmp(first, second, sizeof *first), 0);
        // The name is 2 bytes for the hash algorithm and the 32 bytes of a SHA-256 digest.
        EXPECT_EQ(name->size, 34);
        EXPECT_EQ(first->publicArea.objectAttributes, 0x00030472u);

        TPM2_HANDLE index;
        EXPECT_EQ(tpm2_index_from_handle(c, key.get(), &index), 0);
        EXPECT_EQ(index, TPM2_SRK_HANDLE);
        // The top byte of a handle tells its type, and none of these types is accepted.
        for (const TPM2_HANDLE wrong : {0x00000001u, 0x02000000u, 0x03000000u, 0x40000001u, 0x90000000u})
            EXPECT_EQ(tpm2_index_to_handle(c, wrong, nullptr, nullptr, nullptr, nullptr, nullptr), -EINVAL)
                << wrong;
        // The key is persistent, while left_behind() counts transient objects and sessions.
        EXPECT_EQ(c.left_behind(), 0u);
        Esys_Freep(&first);
        Esys_Freep(&second);
        Esys_Freep(&name);
    });
}

TEST(Tpm2Context, Sessions) {
    run_with_chip([] {
        const ChipConnection c;
        OwnedTpm2Handle key, encryption, policy, other;
        ASSERT_EQ(tpm2_get_or_create_srk(c, nullptr, nullptr, nullptr, nullptr, Out(key)), 1);
        ASSERT_EQ(tpm2_make_encryption_session(c, key.get(), nullptr, Out(encryption)), 0);
        ASSERT_EQ(tpm2_make_policy_session(c, key.get(), encryption.get(), Out(policy)), 0);
        // A policy session can't stand in for the encryption session.
        EXPECT_EQ(tpm2_make_policy_session(c, key.get(), policy.get(), Out(other)), -EINVAL);
        // One more than the eight branches that a chip takes in a single call.
        const TPM2B_DIGEST branches[9] = {};
        EXPECT_EQ(tpm2_policy_or(c, policy.get(), branches, 9, nullptr), -EOPNOTSUPP);
        // Without a secret there is nothing to set, which is a success.
        EXPECT_EQ(tpm2_set_auth(c, key.get(), nullptr), 0);
        // The encryption and the policy session, both still held. The refused one has left
        // nothing.
        EXPECT_EQ(c.left_behind(), 2u);
    });
}

TEST(PcrReading, ValuesAndBanks) {
    run_with_chip([] {
        const ChipConnection c;
        TPML_PCR_SELECTION selection;
        OwnedBlock<Tpm2PCRValue> values;
        size_t n;
        tpm2_tpml_pcr_selection_from_mask(0xffffff, TPM2_ALG_SHA256, &selection);
        tpm2_tpml_pcr_selection_add_mask(&selection, TPM2_ALG_SHA1, 0x3);
        ASSERT_EQ(tpm2_pcr_read(c, &selection, Out(values), &n), 0);
        // All 24 registers of SHA256 and two of SHA1.
        ASSERT_EQ(n, 26u);
        EXPECT_TRUE(tpm2_pcr_values_valid(values.get(), n) &&
                    tpm2_pcr_values_has_all_values(values.get(), n));
        // The values come sorted by bank and then by register, and the number of SHA1 is the lower
        // one.
        EXPECT_TRUE(values[0].hash == TPM2_ALG_SHA1 && values[25].index == 23);

        // Nothing is measured yet.
        const auto best = [&](uint32_t mask, const char *message) {
            TPMI_ALG_HASH bank = 0;
            const std::string errors =
                errors_of([&] { EXPECT_EQ(tpm2_get_best_pcr_bank(c, mask, &bank), 0); });
            // An empty message asks for silence, any other only has to occur somewhere in the
            // output.
            EXPECT_TRUE(*message ? errors.find(message) != std::string::npos : errors.empty()) << errors;
            return bank;
        };
        // The mask 0x80 is register 7. It is untouched in both banks, so SHA256 is taken, with a
        // warning.
        EXPECT_EQ(best(0x80, "PCR policy effectively unenforced!"), TPM2_ALG_SHA256);
        char sha1[] = "sha1";
        char *banks[] = {sha1, nullptr};
        // Extends only the SHA1 bank, which makes it the only one with a measurement in register
        // 7.
        ASSERT_EQ(tpm2_extend_bytes(c, banks, 7, "x", 1, nullptr, 0, TPM2_EVENT_PHASE, nullptr), 0);
        EXPECT_EQ(best(0x80, "but only SHA1 PCRs are valid"), TPM2_ALG_SHA1);
        OwnedStrings names;
        ASSERT_EQ(tpm2_get_good_pcr_banks_strv(c, 0x80, Out(names)), 0);
        EXPECT_STREQ(names[0], "sha1");
        EXPECT_EQ(names[1], nullptr);
        // This extends both banks, so SHA256 is the choice again and there is nothing to warn of.
        c.extend(7, "y");
        EXPECT_EQ(best(0x80, ""), TPM2_ALG_SHA256);

        // Without any bank named, the best one is taken.
        ASSERT_EQ(tpm2_parse_pcr_argument("7+8", Out(values), &n), 0);
        // The argument named registers but no bank, so both the bank and the values are filled in
        // here.
        ASSERT_EQ(tpm2_pcr_read_missing_values(c, values.get(), n), 0);
        EXPECT_TRUE(values[0].hash == TPM2_ALG_SHA256 && values[0].value.size == 32 &&
                    values[1].value.size == 32);
    });
}

} // namespace
