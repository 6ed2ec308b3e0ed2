/*
 * Exercises the records that describe how a command is run: filling them, copying into them,
 * sorting, releasing and translating their names. The additions are followed through to the
 * release, since each record owns the strings and arrays it has been given. Particular care goes
 * to repeated use, to allocations that fail halfway and to the order of linked lists.
 */
#include "core/execution/execution-records.h"
#include "core/execution/kill-settings.h"

#include "basic/text/string-vector.h"
#include "tests/support/failing-allocations.h"

#include <gmock/gmock.h>
#include <signal.h>

using testing::ElementsAre;

// Starts zeroed and releases its items at the end of the scope, even when an ASSERT leaves the
// test early.
struct OwnedDirectory : ExecDirectory {
    OwnedDirectory() : ExecDirectory{} {}
    ~OwnedDirectory() { exec_directory_done(this); }
};

TEST(ExecContext, IsFilledFreedAndFilledAgain) {
    ExecContext c;
    exec_context_init(&c);
    EXPECT_EQ(c.umask, 0022u);
    // 0x4004 is 2 << 13 | 4, which means the class best-effort with level 4.
    EXPECT_EQ(c.ioprio, 0x4004);
    EXPECT_EQ(c.numa_policy.type, -1);
    // There is no second init between the rounds. The second one passes only if exec_context_done
    // has restored defaults, such as the mode 0755 that the first round changed to 0700.
    for (int round = 0; round < 2; round++) {
        EXPECT_EQ(c.directories[EXEC_DIRECTORY_LOGS].mode, 0755u);
        c.directories[EXEC_DIRECTORY_LOGS].mode = 0700;
        ASSERT_EQ(exec_directory_add(&c.directories[EXEC_DIRECTORY_LOGS], "web", nullptr), 1);
        ASSERT_EQ(strv_extend(&c.environment, "A=1"), 0);
        // The record points to literals, which must never be freed, so the context has to end up
        // with copies.
        const BindMount bind = {const_cast<char *>("/a"), const_cast<char *>("/b"), true, false, true, false};
        ASSERT_EQ(bind_mount_add(&c.bind_mounts, &c.n_bind_mounts, &bind), 0);
        ASSERT_EQ(temporary_filesystem_add(&c.temporary_filesystems, &c.n_temporary_filesystems, "/t", ""),
                  0);
        // Empty options are stored as none.
        EXPECT_EQ(c.temporary_filesystems[0].options, nullptr);
        exec_context_done(&c);
        EXPECT_EQ(c.environment, nullptr);
        EXPECT_EQ(c.n_bind_mounts + c.n_temporary_filesystems + c.directories[EXEC_DIRECTORY_LOGS].n_items,
                  0u);
    }
}

// Builds the options as a list on the stack, root before usr, and expects the copy to keep that
// order.
TEST(MountImage, KeepsTheOrderOfItsOptions) {
    MountOptions usr = {}, root = {};
    root.options = const_cast<char *>("ro");
    root.mount_options.next = &usr;
    usr.options = const_cast<char *>("nodev");
    const MountImage item = {const_cast<char *>("/x.raw"), nullptr, &root, true, MOUNT_IMAGE_EXTENSION};
    MountImage *images = nullptr;
    size_t n = 0;
    // Each round lets a different allocation fail until one passes undisturbed. A failed round
    // must leave the array as it was, so the count stays 0 until the last round makes it 1.
    for (FailingAllocation nth; nth.again();) {
        const int r = mount_image_add(&images, &n, &item);
        EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
        EXPECT_EQ(n, nth.failed() ? 0u : 1u);
    }
    ASSERT_EQ(n, 1u);
    EXPECT_EQ(images->destination, nullptr);
    EXPECT_STREQ(images->mount_options->options, "ro");
    EXPECT_STREQ(images->mount_options->mount_options.next->options, "nodev");
    images = mount_image_free_many(images, &n);
}

TEST(ExecDirectory, JoinsEqualPathsAndMarksWhatLiesBelowAnother) {
    OwnedDirectory d;
    EXPECT_EQ(exec_directory_add(&d, "foo", nullptr), 1);
    // A trailing slash makes no new path: 0 reports that the item existed already, and the link is
    // added to it.
    EXPECT_EQ(exec_directory_add(&d, "foo/", "bar"), 0);
    ASSERT_EQ(d.n_items, 1u);
    EXPECT_STREQ(d.items[0].symlinks[0], "bar");

    OwnedDirectory tree;
    // "a/b" lies below "a" and is marked to be only created. "ab" merely begins with the same
    // letter and stays unmarked.
    for (const char *path : {"a/b", "ab", "a", "c"})
        exec_directory_add(&tree, path, nullptr);
    exec_directory_sort(&tree);
    std::vector<std::string> sorted;
    for (size_t i = 0; i < tree.n_items; i++)
        sorted.push_back(tree.items[i].path + std::string(tree.items[i].only_create ? "!" : ""));
    EXPECT_THAT(sorted, ElementsAre("a", "a/b!", "ab", "c"));
}

TEST(ExecCommand, IsSetAppendedAndListed) {
    // Allocated one by one on the heap, because freeing the list at the end releases the commands
    // themselves too.
    ExecCommand *first = allocate_zeroed<ExecCommand>(), *second = allocate_zeroed<ExecCommand>(),
                *list = nullptr;
    ASSERT_EQ(exec_command_set(first, "/bin/echo", "a", nullptr), 0);
    ASSERT_EQ(exec_command_append(first, "b", "c", nullptr), 0);
    EXPECT_THAT(std::vector<std::string>(first->argv, first->argv + 4),
                ElementsAre("/bin/echo", "a", "b", "c"));
    // The new path is the command's own old one, so it has to be copied before the old value is
    // freed. The former arguments are replaced, which leaves the path alone in argv.
    ASSERT_EQ(exec_command_set(first, first->path, nullptr), 0);
    EXPECT_EQ(strv_length(first->argv), 1u);
    exec_command_append_list(&list, first);
    exec_command_append_list(&list, second);
    EXPECT_EQ(list->command.next, second);

    exec_status_start(&first->exec_status, 5);
    exec_status_exit(&first->exec_status, nullptr, 5, CLD_EXITED, 3);
    EXPECT_NE(first->exec_status.start_timestamp.monotonic, 0u);
    // Process 6 is not the one recorded at the start, so the start time of process 5 must not be
    // kept for it.
    exec_status_exit(&first->exec_status, nullptr, 6, CLD_EXITED, 3);
    EXPECT_EQ(first->exec_status.start_timestamp.monotonic, 0u) << "it was another process that started then";
    exec_command_free_array(&list, 1);
    EXPECT_EQ(list, nullptr);
}

TEST(ExecNames, TakeWordsAndBooleans) {
    EXPECT_EQ(exec_clean_mask_from_string("logs"), EXEC_CLEAN_LOGS);
    EXPECT_EQ(exec_clean_mask_from_string("fdstore"), EXEC_CLEAN_FDSTORE);
    // 63 is the sum of the six lowest bits, 1 + 2 + 4 + 8 + 16 + 32, one for each kind that can be
    // cleaned.
    EXPECT_EQ(exec_clean_mask_from_string("all"), 63u);
    EXPECT_EQ(exec_clean_mask_from_string("some"), _EXEC_CLEAN_MASK_INVALID);
    EXPECT_EQ(exec_preserve_mode_from_string("1"), EXEC_PRESERVE_YES);
    EXPECT_EQ(exec_preserve_mode_from_string("restart"), EXEC_PRESERVE_RESTART);
    EXPECT_EQ(protect_home_from_string("true"), PROTECT_HOME_YES);
    // Booleans are only understood where the setting has a plain yes, which this one lacks.
    EXPECT_EQ(protect_proc_from_string("true"), _PROTECT_PROC_INVALID);
}

TEST(KillContext, ShowsTheSignalsInForce) {
    KillContext c = {};
    kill_context_init(&c);
    // Only this signal is changed. The restart signal has none of its own and follows it, so
    // SIGINT appears twice below.
    c.kill_signal = SIGINT;
    char *text = nullptr;
    size_t size = 0;
    FILE *f = open_memstream(&text, &size);
    kill_context_dump(&c, f, "> ");
    fclose(f);
    EXPECT_STREQ(text, "> KillMode: control-group\n> KillSignal: SIGINT\n> RestartKillSignal: SIGINT\n"
                       "> FinalKillSignal: SIGKILL\n> SendSIGKILL: yes\n> SendSIGHUP: no\n");
    free(text);
}
