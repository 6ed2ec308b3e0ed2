/*
 * Switches the process's TZ for one scope and puts back the old value, or its absence, with tzset
 * after each change.
 */
#pragma once
// Another local time zone for a scope: ZoneScope zone("Europe/Berlin");
#include <optional>
#include <stdlib.h>
#include <string>
#include <time.h>

class ZoneScope {
public:
    explicit ZoneScope(const std::string &name) {
        // Copied first, since setenv may invalidate getenv's pointer.
        if (const char *value = getenv("TZ"))
            before_ = value;
        setenv("TZ", name.c_str(), true);
        tzset();
    }
    ZoneScope(const ZoneScope &) = delete;
    ~ZoneScope() {
        if (before_)
            setenv("TZ", before_->c_str(), true);
        else
            unsetenv("TZ");
        tzset();
    }

private:
    std::optional<std::string> before_;
};
