/*
 * Works out where the running program lives and keeps that together with its version, queued
 * messages and settings for the rest of the profiler. The constructor resolves the program's path
 * first, derives the run directory from it unless a home is given, and only then sets up the
 * locale and the settings, which build on these. The object owns the strings its getters return,
 * so callers must not free them; get_realpath is the exception and returns a new one.
 */
#include "profiler/application.h"

#include <libintl.h>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

Application *theApplication;
int (*Application::progress_func)(int percent, const char *text);

namespace {

constexpr char COMMENT_QUEUE[] = "app_commentq";
constexpr char LINKS[] = "/tmp/.kelvarLinks";

// Everybody may make this folder. It is used only when nobody else can change what its links lead to.
bool links_are_ours() {
    // The result of mkdir is ignored because the folder may exist already; the test below decides.
    // lstat doesn't follow links, so a link to a folder fails S_ISDIR. The mode must be exactly
    // 0700: 0755 is refused, and so is 01700.
    struct stat status;
    (void) mkdir(LINKS, 0700);
    return lstat(LINKS, &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
           (status.st_mode & 07777) == 0700;
}

} // namespace

Application::Application(int argc, char **argv, char *fdhome) : version_(strdup("2.41")) {
    theApplication = this;
    // Without a slash argv[0] doesn't say where the program is, so get_realpath is left to ask
    // /proc/self/exe.
    set_name(argc > 0 && strchr(argv[0], '/') ? argv[0] : nullptr);
    comments_ = std::make_unique<Emsgqueue>(COMMENT_QUEUE);
    set_run_dir(fdhome);
    init_locale(run_dir_.get());
    settings_ = std::make_unique<Settings>(this);
}

Application::~Application() {
    // A later object may have taken over theApplication, and its pointer must survive.
    if (theApplication == this)
        theApplication = nullptr;
}

char *Application::get_realpath(const char *name) {
    if (!name)
        name = "/proc/self/exe";
    if (char *path = realpath(name, nullptr))
        return path;
    // PATH is searched only for a name without a slash. If nothing is found, the name itself is
    // returned as a copy, so the caller can free every result.
    const char *search = strchr(name, '/') ? nullptr : getenv("PATH");
    while (search && *search) {
        const size_t length = strcspn(search, ":");
        if (length > 0) {
            OwnedString candidate(dbe_sprintf("%.*s/%s", static_cast<int>(length), search, name));
            if (char *path = realpath(candidate.get(), nullptr))
                return path;
        }
        // For "/a:/b" the first part has length 2 and the step is 3, past the colon. The last part
        // has no colon, so the step ends on the terminating zero and stops the loop.
        search += length + (search[length] == ':');
    }
    return strdup(name);
}

void Application::set_name(const char *name) {
    path_.reset(get_realpath(name));
    const char *slash = strrchr(path_.get(), '/');
    // name_ points into path_, so a name from get_name is valid only until the next set_name.
    name_ = slash ? slash + 1 : path_.get();
}

void Application::set_run_dir(char *dir) {
    real_run_dir_.reset();
    if (dir) {
        struct stat status;
        run_dir_.reset(dbe_sprintf("%s/bin", dir));
        if (stat(run_dir_.get(), &status) < 0)
            run_dir_.reset(strdup(dir));
        return;
    }
    // realpath gives an absolute path, so there is a last slash to cut at.
    run_dir_.reset(realpath(path_.get(), nullptr));
    if (!run_dir_) {
        fprintf(stderr, gettext("Can't find location of %s\n"), path_.get());
        run_dir_.reset(strdup(get_cur_dir()));
        return;
    }
    *strrchr(run_dir_.get(), '/') = '\0';
    // Some of the tools that are started from there can't cope with blanks.
    if (strchr(run_dir_.get(), ' ') && links_are_ours())
        if (char *link = dbe_create_symlink_to_path(run_dir_.get(), LINKS)) {
            // The real path is moved away before run_dir_ takes the link; the other order would
            // free it.
            real_run_dir_ = static_cast<OwnedString &&>(run_dir_);
            run_dir_.reset(link);
        }
}

char *Application::get_cur_dir() {
    // The folder is looked up once, so a later chdir doesn't show.
    if (!current_dir_) {
        char buffer[4096];
        if (!getcwd(buffer, sizeof buffer)) {
            perror(path_.get());
            exit(1);
        }
        current_dir_.reset(strdup(canonical_path(buffer)));
    }
    return current_dir_.get();
}

int Application::check_args(int argc, char **argv) {
    // Silences getopt's own messages, since usage answers an unknown option.
    opterr = 0;
    optind = 0; // starts anew, even after an earlier run that ended in the middle
    for (int option; (option = getopt(argc, argv, "V")) != -1;) {
        if (option == 'V') {
            print_version_info();
            exit(0);
        }
        usage();
    }
    return optind;
}

int Application::get_number_of_worker_threads() { return worker_threads_; }

Emsg *Application::fetch_comments() { return comments_ ? comments_->fetch() : nullptr; }

void Application::queue_comment(Emsg *message) { comments_->append(message); }

void Application::delete_comments() {
    if (comments_)
        comments_ = std::make_unique<Emsgqueue>(COMMENT_QUEUE);
}

int Application::set_progress(int percent, const char *text) {
    return progress_func ? progress_func(percent, text) : 0;
}

void Application::print_version_info() {
    printf("%s %s\n", name_, version_.get());
    fputs(gettext("Use and copying are governed by the licence that comes with this program.\n"
                  "There is no warranty, to the extent that the law permits.\n"),
          stdout);
}
