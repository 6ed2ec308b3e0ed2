#pragma once
// The units that want to hear of a process: the one in whose control group it is, and those that watch it.
// They are taken once, as their handlers change the tables.
#include "basic/process/process-reference.h"
#include "core/manager/manager.h"
#include "fundamental/memory-blocks.h"

#include <initializer_list>

class ProcessUnits {
public:
    ProcessUnits(Manager *m, pid_t pid);

    Unit *by_group() const { return by_group_; }
    // The same unit may come more than once.
    void each(auto tell) const {
        for (Unit *u : {by_group_, first_watching_})
            if (u)
                tell(u);
        for (Unit **u = others_.get(); u && *u; u++)
            tell(*u);
    }

private:
    Unit *by_group_, *first_watching_;
    OwnedBlock<Unit *> others_; // ended by NULL
};
