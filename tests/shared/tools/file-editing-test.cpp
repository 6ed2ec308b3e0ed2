/*
 * Runs whole editing sessions with shell scripts in the place of an editor. run_with_editor()
 * installs such a script and sets the environment so that it is the one found; the body then adds
 * files to an EditFileContext, has them edited and installed, and releases the context. The editor
 * works on temporary copies, which replace the targets afterwards. The tests look at what the
 * editor was shown, at the resulting files and their modes, and at anything left behind.
 */
#include "shared/tools/file-editing.h"

#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <sys/stat.h>

namespace {

// An editor that notes its arguments and the first file's text, and then runs a script on the files.
void run_with_editor(const ScratchFolder &folder, const std::string &name, const std::string &script,
                     const std::function<void()> &body) {
    // The loop with the empty body leaves the last argument in $file, which the appended script
    // can use too. PATH is set again inside the script because the one it inherits leads to the
    // fake editor alone.
    const std::string program =
        folder.file("bin/" + name,
                    "#!/bin/sh\nPATH=/usr/bin:/bin\nfor file; do :; done\necho \"${0##*/} $*\" >" +
                        folder.path("arguments") + "; cat \"$file\" >" + folder.path("text") + "\n" + script);
    ASSERT_EQ(chmod(program.c_str(), 0755), 0);
    run_in_child([&] {
        // Nothing but the fake editor can be found here, so an editor installed on the machine
        // never starts.
        setenv("PATH", folder.path("bin").c_str(), true);
        unsetenv("CORVANE_EDITOR");
        unsetenv("VISUAL");
        // The editor asked for does not exist, which forces the search on to the well-known names
        // that the scripts bear.
        setenv("EDITOR", "no-such-editor --wait", true);
        body();
    });
}

TEST(FileEditing, OnlyWhatStandsBetweenTheMarkersCounts) {
    ScratchFolder folder;
    const std::string target = folder.path("etc/x.d/mine.conf"),
                      other = folder.file("usr/x.conf", "\n[A]\nb=1\n\n"), empty = folder.file("usr/y.conf");
    const char *const comments[] = {target.c_str(), other.c_str(), empty.c_str(), nullptr};
    run_with_editor(folder, "nano", "sed -i -e '1i lost' -e '4i \\ [A]\\nb=2' \"$file\"\n", [&] {
        EditFileContext context = {
            .marker_start = "### Above", .marker_end = "### Below", .remove_parent = true};
        EXPECT_EQ(edit_files_add(&context, target.c_str(), nullptr, comments), 1);
        // The same path with doubled slashes is recognised and not added twice, hence 0 instead of
        // 1.
        EXPECT_EQ(edit_files_add(&context, folder.path("/etc//x.d/mine.conf").c_str(), nullptr, nullptr), 0);
        EXPECT_EQ(do_edit_files_and_install(&context), 0);
        edit_file_context_done(&context);
        EXPECT_EQ(context.n_files, 0u);
    });
    // The target does not exist yet, so the space between the markers is blank. The other files
    // follow below as comments, each under its path, with blank lines at their ends removed.
    EXPECT_EQ(text_of_file(folder.path("text")), "### Editing " + target +
                                                     "\n### Above\n\n\n\n### Below\n\n\n### " + other +
                                                     "\n# [A]\n# b=1\n\n### " + empty);
    // The words of an editor that is missing are no files for the next one.
    const std::string arguments = text_of_file(folder.path("arguments"));
    EXPECT_EQ(arguments.find("nano +4 " + folder.path("etc/x.d/")), 0u) << arguments;
    // The blanks around the text are stripped and one newline ends it.
    EXPECT_EQ(text_of_file(target), "[A]\nb=2\n");
    EXPECT_EQ(folder.names("etc/x.d"), "mine.conf");
}

TEST(FileEditing, NothingChangesWithoutAResult) {
    // An editor that fails is an error, while an emptied file means that the user changed their
    // mind, which is no error. Neither may touch the targets.
    const std::tuple<const char *, int> cases[] = {{"exit 1", -EPROTO}, {": >\"$file\"", 0}};
    for (const auto &[script, result] : cases) {
        ScratchFolder folder;
        const std::string old = folder.file("etc/old.conf", "old\n"),
                          fresh = folder.path("etc/new.d/new.conf"),
                          origin = folder.file("usr/new.conf", "origin");
        run_with_editor(folder, "vi", script, [&] {
            EditFileContext context = {.remove_parent = true};
            // A context without files has nothing to edit.
            EXPECT_EQ(do_edit_files_and_install(&context), -ENOENT);
            EXPECT_EQ(edit_files_add(&context, old.c_str(), origin.c_str(), nullptr), 1);
            EXPECT_EQ(edit_files_add(&context, fresh.c_str(), origin.c_str(), nullptr), 1);
            EXPECT_EQ(do_edit_files_and_install(&context), result);
            edit_file_context_done(&context);
        });
        // The last file handed over is the copy of the new one, which begins with the text of its
        // origin.
        EXPECT_EQ(text_of_file(folder.path("text")), "origin");
        EXPECT_EQ(text_of_file(old), "old\n");
        // The folder new.d, needed for the copy, is gone again because the context asks for
        // remove_parent.
        EXPECT_EQ(folder.names("etc"), "old.conf");
    }
}

TEST(FileEditing, SecretsStaySecret) {
    ScratchFolder folder;
    const std::string old = folder.file("etc/old", "old"), origin = folder.file("usr/new", "origin"),
                      fresh = folder.path("etc/new"), open = folder.path("etc/open");
    ASSERT_EQ(chmod(old.c_str(), 0640), 0);
    ASSERT_EQ(chmod(origin.c_str(), 0400), 0);
    const std::string modes = folder.path("modes");
    // The modes are noted before the files are changed, so they are those of the copies as the
    // editor receives them.
    run_with_editor(folder, "vi", "stat -c %a \"$@\" >" + modes + "; for f; do echo more >>\"$f\"; done\n",
                    [&] {
                        EditFileContext context = {};
                        EXPECT_EQ(edit_files_add(&context, old.c_str(), nullptr, nullptr), 1);
                        EXPECT_EQ(edit_files_add(&context, fresh.c_str(), origin.c_str(), nullptr), 1);
                        EXPECT_EQ(edit_files_add(&context, open.c_str(), nullptr, nullptr), 1);
                        EXPECT_EQ(do_edit_files_and_install(&context), 0);
                        edit_file_context_done(&context);
                    });
    // An existing target passes on its own mode. A new one takes that of its origin with write
    // permission for the owner, so 0400 becomes 0600, and with neither of them it is 0644.
    EXPECT_EQ(text_of_file(modes), "640\n600\n644\n");
    struct stat status;
    ASSERT_EQ(stat(old.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0640u);
}

TEST(FileEditing, MaskedFilesDontBecomeWritableForAll) {
    ScratchFolder folder;
    const std::string other = folder.file("other"), masked = folder.path("masked");
    // Following the link would yield the mode of /dev/null, which is usually writable for
    // everybody.
    ASSERT_EQ(symlink("/dev/null", masked.c_str()), 0);
    const char *const comments[] = {other.c_str(), nullptr};
    run_with_editor(folder, "vi", "sed -i '4i text' \"$file\"\n", [&] {
        EditFileContext context = {.marker_start = "### Above", .marker_end = "### Below"};
        EXPECT_EQ(edit_files_add(&context, masked.c_str(), nullptr, comments), 1);
        EXPECT_EQ(do_edit_files_and_install(&context), 0);
        edit_file_context_done(&context);
    });
    struct stat status;
    // lstat() does not follow links, so this also proves that the link gave way to a regular file.
    ASSERT_EQ(lstat(masked.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode, S_IFREG | 0644u);
}

TEST(FileEditing, BeginsWithTheOriginalWhereAskedTo) {
    ScratchFolder folder;
    const std::string old = folder.file("a", "old"), origin = folder.file("b", " origin ");
    run_with_editor(folder, "editor", "", [&] {
        // The existing text is ignored in favour of the origin's. The editor changes nothing, yet
        // the file is installed, with the outer spaces removed and a newline added.
        EditFileContext context = {.overwrite_with_origin = true};
        EXPECT_EQ(edit_files_add(&context, old.c_str(), origin.c_str(), nullptr), 1);
        EXPECT_EQ(do_edit_files_and_install(&context), 0);
        edit_file_context_done(&context);
    });
    EXPECT_EQ(text_of_file(old), "origin\n");
}

} // namespace
