#pragma once
// What every program of the profiler is: where it lives, its version, its messages and its settings.
#include "platform/profiler/program-services.h"

#include <memory>

class Application {
public:
    // Without a home the program's own folder is the run directory.
    Application(int argc, char **argv, char *fdhome = nullptr);
    virtual ~Application();
    Application(const Application &) = delete;

    virtual void usage() = 0;
    // Handles "-V"; returns the index of the first argument that isn't an option.
    virtual int check_args(int argc, char **argv);

    // The path of a program that was started by this name, new; nullptr: of the running one.
    char *get_realpath(const char *name);
    void set_name(const char *name);
    const char *get_name() const { return name_; }
    const char *get_path() const { return path_.get(); }
    char *get_cur_dir();
    void set_run_dir(char *dir);
    const char *get_run_dir() const { return run_dir_.get(); }
    // When the run directory is only a link to it.
    const char *get_real_run_dir() const { return real_run_dir_.get(); }
    int get_number_of_worker_threads();

    Emsg *fetch_comments();
    void queue_comment(Emsg *message);
    void delete_comments();

    int set_progress(int percent, const char *text);
    static int (*progress_func)(int percent, const char *text);

    void print_version_info();

protected:
    int worker_threads_ = 1;

private:
    std::unique_ptr<Emsgqueue> comments_;
    std::unique_ptr<Settings> settings_;
    OwnedString version_, path_, run_dir_, real_run_dir_, current_dir_;
    const char *name_ = nullptr; // the last part of the path
};

extern Application *theApplication; // the one that was made last
