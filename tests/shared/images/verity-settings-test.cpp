/*
 * Checks where a root hash and its signature are taken from: a file that is named, an attribute of
 * the image, files next to it, or a signature partition with JSON inside. The first test works
 * with sidecar files in a scratch folder, the second writes small disks and describes their
 * partition by hand. In both, a refused load must leave no hash behind.
 */
#include "shared/images/verity-settings.h"

#include "basic/io/descriptor.h"
#include "shared/images/dissected-images.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

// 32 hex digits, which give the 16 bytes that the tests expect as the size.
constexpr char HASH[] = "00112233445566778899aabbccddeeff";

static std::string bytes(const uint8_t *data, size_t size) {
    return std::string(reinterpret_cast<const char *>(data), size);
}

TEST(VeritySettings, ComeFromFilesNextToAnImage) {
    const ScratchFolder scratch;
    const std::string image = scratch.file("os.raw");
    const auto load = [&](VeritySettings *verity, const char *hash = nullptr) {
        return verity_settings_load(verity, image.c_str(), hash, nullptr);
    };
    OwnedVeritySettings none, usr, given, bad;
    // The result is 1 though nothing was found, because the search was made; 0 is for when it is
    // not wanted.
    EXPECT_EQ(load(&none), 1);
    EXPECT_TRUE(!none.root_hash && none.designator < 0);

    const std::string data = scratch.file("os.verity");
    // The ending decides the designator: usrhash is for /usr. The newline after the digits does no
    // harm.
    scratch.file("os.usrhash", std::string(HASH) + "\n");
    scratch.file("os.usrhash.p7s", "signature");
    EXPECT_EQ(load(&usr), 1);
    EXPECT_EQ(usr.designator, PARTITION_USR);
    EXPECT_EQ(usr.root_hash_size, 16u);
    EXPECT_EQ(bytes(usr.root_hash_sig, usr.root_hash_sig_size), "signature");
    EXPECT_EQ(std::string(usr.data_path), data);

    // What is given or set already counts more; a hash that is too short counts for nothing.
    EXPECT_EQ(load(&given, scratch.file("other", HASH).c_str()), 1);
    EXPECT_EQ(given.designator, PARTITION_ROOT);
    EXPECT_FALSE(given.root_hash_sig);
    // 30 digits are only 15 bytes.
    EXPECT_EQ(load(&bad, scratch.file("short", std::string(HASH, 30)).c_str()), -EINVAL);
    EXPECT_FALSE(bad.root_hash);

    // The attribute of the image comes before its files.
    if (setxattr(image.c_str(), "user.verity.roothash", HASH, strlen(HASH), 0) == 0) {
        OwnedVeritySettings attribute;
        EXPECT_EQ(load(&attribute), 1);
        // The attribute without "usr" in its name means the root, so this result cannot come from
        // os.usrhash.
        EXPECT_EQ(attribute.designator, PARTITION_ROOT);
    }
    setenv("CORVANE_DISSECT_VERITY_SIDECAR", "0", 1);
    OwnedVeritySettings unwanted;
    EXPECT_EQ(load(&unwanted), 0);
    unsetenv("CORVANE_DISSECT_VERITY_SIDECAR");
    // A device node has no files next to it to look for, so this is 0 even with the variable gone.
    EXPECT_EQ(verity_settings_load(&unwanted, "/dev/sda", nullptr, nullptr), 0);

    // Nobody waits for what is no file.
    const std::string other = scratch.file("other.raw"), hash = scratch.file("hash", HASH);
    // Opening a FIFO for reading normally blocks until somebody writes.
    for (const char *name : {"other.roothash", "other.roothash.p7s"})
        ASSERT_EQ(mkfifo(scratch.path(name).c_str(), 0600), 0);
    // Without a hash the first FIFO is met; with a good one given, the search gets as far as the
    // FIFO for the signature.
    for (const char *given_hash : {static_cast<const char *>(nullptr), hash.c_str()}) {
        OwnedVeritySettings refused;
        EXPECT_EQ(verity_settings_load(&refused, other.c_str(), given_hash, nullptr), -EBADFD);
    }
}

TEST(VeritySettings, ComeFromThePartitionForThem) {
    const std::string json = std::string("{\"rootHash\":\"") + HASH + "\",\"signature\":\"c2lnbmVk\"}";
    const auto load = [&](const std::string &content, VeritySettings *verity, uint64_t size = 4096,
                          PartitionDesignator place = PARTITION_ROOT_VERITY_SIG) {
        const ScratchFolder scratch;
        const std::string path = scratch.file("disk", std::string(512, 'x') + content);
        // Makes the file longer with zeros, so the JSON is padded up to the end of the partition:
        // 512 bytes before it, then 4096.
        EXPECT_EQ(truncate(path.c_str(), 512 + 4096), 0);
        OwnedDissectedImage image;
        EXPECT_EQ(dissected_image_new(nullptr, Out(image)), 0);
        DissectedPartition &p = image->partitions[place];
        p.found = true;
        p.offset = 512;
        p.size = size;
        const OwnedFd fd(open(path.c_str(), O_RDONLY | O_CLOEXEC));
        // Only the found flag, offset and size of the partition are filled in, and the rest of the
        // image stays as it was created.
        return dissected_image_load_verity_sig_partition(image.get(), fd.get(), verity);
    };
    OwnedVeritySettings found;
    ASSERT_EQ(load(json, &found), 1);
    EXPECT_EQ(found.root_hash_size, 16u);
    EXPECT_EQ(bytes(found.root_hash_sig, found.root_hash_sig_size), "signed");
    EXPECT_EQ(found.designator, PARTITION_ROOT);
    OwnedVeritySettings usr;
    // The same content in the other partition now counts for /usr, so the designator follows from
    // the place.
    EXPECT_EQ(load(json, &usr, 4096, PARTITION_USR_VERITY_SIG), 1);
    EXPECT_EQ(usr.designator, PARTITION_USR);

    // Only zeros may follow the JSON. One byte over 4 MiB gives -EFBIG although the file is far
    // shorter, so the limit is checked before reading; 8192 is within it but reaches past the end
    // of the file.
    const struct {
        std::string content;
        int result;
        uint64_t size = 4096;
    } cases[] = {
        {json + std::string(1, '\0') + "x", -EINVAL},
        {json, -EFBIG, (4 << 20) + 1},
        {json, -EIO, 8192},
        {"{\"rootHash\":\"00\"}", -EINVAL},
        {"{\"rootHash\":1,\"signature\":\"\"}", -EINVAL},
        {"{\"rootHash\":\"\",\"signature\":\"c2lnbmVk\"}", -EINVAL},
        {std::string("{\"rootHash\":\"") + HASH + "\",\"signature\":\"\"}", -EINVAL},
        {"nothing", -EINVAL},
    };
    for (const auto &c : cases) {
        OwnedVeritySettings verity;
        EXPECT_EQ(load(c.content, &verity, c.size), c.result) << c.content;
        EXPECT_FALSE(verity.root_hash || verity.root_hash_sig);
    }

    // Another hash than the one that somebody trusts.
    uint8_t *signature = found.root_hash_sig;
    // The hash stays as the one already known, while the signature is to be loaded again. Clearing
    // the pointer keeps it from being freed twice.
    found.root_hash_sig = nullptr;
    free(signature);
    // One flipped bit is enough for a mismatch. Flipped back, the same settings load again, so the
    // failed attempt did not spoil them.
    found.root_hash[0] ^= 1;
    EXPECT_EQ(load(json, &found), -EINVAL);
    found.root_hash[0] ^= 1;
    EXPECT_EQ(load(json, &found), 1);
}
