/*
 * Compiles a locale into a scratch folder, points LOCPATH there and switches the whole process to
 * it until the object goes.
 */
#pragma once
// Another language for a scope: Language turkish("tr_TR"); it is false where the machine can't make its
// locale.
#include "tests/support/scratch-folder.h"

#include <locale.h>
#include <stdlib.h>
#include <string>

class Language {
public:
    explicit Language(const std::string &name) {
        const std::string locale = name + ".UTF-8", command = "localedef --no-archive -f UTF-8 -i " + name +
                                                              " '" + folder_.path(locale) +
                                                              "' 2>&1 >/dev/null";
        (void) !system(command.c_str());
        // Has to be set before setlocale(), which searches this folder.
        setenv("LOCPATH", folder_.path("").c_str(), true);
        // This decides whether the language is known, not the exit code of localedef.
        known_ = setlocale(LC_ALL, locale.c_str());
    }
    Language(const Language &) = delete;
    ~Language() {
        // Goes back to "C", whatever locale was set before.
        setlocale(LC_ALL, "C");
        unsetenv("LOCPATH");
    }
    explicit operator bool() const { return known_; }

private:
    ScratchFolder folder_;
    bool known_ = false;
};
