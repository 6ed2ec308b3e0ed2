#pragma once
// What the directories of a search path hold, read once. The states of many units follow from it without
// another look at every directory for each.
#include "basic/text/string-vector.h"

#include <stddef.h>

struct Hashmap;
struct LookupPaths;
struct Set;

// Why a link leads to a unit: its target bears the unit's name, or it does so itself, or both. A dependency
// such as "boot.target.wants/a.service" has no other target than the unit that it names, or that unit's
// template.
enum LinkReason : int { LINK_BY_TARGET, LINK_BY_NAME, LINK_BY_BOTH };

struct UnitLink {
    UnitLink *next; // to the same unit
    char *unit, *name;
    LinkReason reason;
};

struct UnitDirectory {
    const char *path;    // the text lies in the search path
    bool unlisted;       // it may hold anything
    Set *names;          // of all entries
    Hashmap *links;      // from the names of units to the links that lead to them
    int unreadable_link; // the first error

    bool may_have(const char *name) const;
};

class SearchPathContents {
public:
    SearchPathContents() = default;
    SearchPathContents(const SearchPathContents &) = delete;
    ~SearchPathContents();

    int read(const LookupPaths *paths);
    const UnitDirectory *begin() const { return directories_; }
    const UnitDirectory *end() const { return directories_ + n_; }

private:
    UnitDirectory *directories_ = nullptr;
    size_t n_ = 0;
};
