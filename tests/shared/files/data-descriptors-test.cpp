#include "shared/files/data-descriptors.h"

#include "basic/io/descriptor.h"

#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

TEST(DataDescriptors, AreCarriedByWhatIsAllowed) {
    constexpr auto no_memory = ACQUIRE_NO_MEMFD, no_pipe = no_memory | ACQUIRE_NO_PIPE,
                   no_unnamed = no_pipe | ACQUIRE_NO_TMPFILE;
    const struct {
        AcquireDataFdFlags flags;
        size_t size;
        mode_t kind;
    } cases[] = {{{}, 0, S_IFCHR},          {ACQUIRE_NO_DEV_NULL, 0, S_IFREG}, {{}, 100, S_IFREG},
                 {no_memory, 100, S_IFIFO}, {no_memory, 100'000, S_IFIFO},     {no_pipe, 100, S_IFREG},
                 {no_unnamed, 100, S_IFREG}};
    for (const auto &[flags, size, kind] : cases) {
        const std::string data(size, 'x');
        const OwnedFd fd(acquire_data_fd(data.data(), size, flags));
        struct stat status;
        ASSERT_EQ(fstat(fd.get(), &status), 0) << flags;
        EXPECT_EQ(status.st_mode & S_IFMT, kind) << flags << " " << size;
        std::string content(size + 1, 0);
        size_t n = 0;
        for (ssize_t r; (r = read(fd.get(), &content[n], content.size() - n)) > 0;)
            n += static_cast<size_t>(r);
        EXPECT_TRUE(content.substr(0, n) == data) << flags << " " << size;
        EXPECT_LT(write(fd.get(), "y", 1), kind == S_IFCHR ? 0 : 1);
        if (kind == S_IFREG) {
            EXPECT_EQ(status.st_nlink, 0u);
        }
    }
    EXPECT_EQ(acquire_data_fd("x", 1, no_unnamed | ACQUIRE_NO_REGULAR), -EOPNOTSUPP);
}
