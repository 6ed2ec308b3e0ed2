#pragma once
// Every unit once, though the manager knows many by several names: for (Unit *u : all_units(m))
// Units that are made meanwhile may come, too; none may be freed.
#include "core/manager/manager.h"

class AllUnits {
public:
    struct End {};
    class Position {
    public:
        explicit Position(const Manager *m) : m_(m) { ++*this; }
        Unit *operator*() const { return u_; }
        Position &operator++() {
            do {
                u_ = u_ ? u_->units_by_type.next : nullptr;
                while (!u_ && ++type_ < _UNIT_TYPE_MAX)
                    u_ = m_->units_by_type[type_];
            } while (u_ && u_->load_state == UNIT_MERGED); // which only waits to be freed
            return *this;
        }
        bool operator!=(End) const { return u_; }

    private:
        const Manager *m_;
        int type_ = -1;
        Unit *u_ = nullptr;
    };
    explicit AllUnits(const Manager *m) : m_(m) {}
    Position begin() const { return Position(m_); }
    End end() const { return {}; }

private:
    const Manager *m_;
};
inline AllUnits all_units(const Manager *m) { return AllUnits(m); }
