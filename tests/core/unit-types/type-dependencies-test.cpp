// What units wait for by their nature, without a line in their files.
#include "basic/units/unit-names.h"
#include "tests/core/support/test-manager.h"

#include <gmock/gmock.h>

struct TypeDependencies : TestManager {};

TEST_F(TypeDependencies, ComeWithTheSettings) {
    // Rows with an empty text look at another dependency of a unit that an earlier row described,
    // so the order of rows matters.
    static constexpr struct {
        const char *name, *file;
        UnitDependency kind;
        const char *other;
    } cases[] = {
        {"daily.timer", "[Timer]\nOnCalendar=daily\n", UNIT_AFTER, "time-set.target"},
        {"daily.timer", "", UNIT_BEFORE, "daily.service"},
        {"srv-a.mount", "[Mount]\nWhat=server:/a\nWhere=/srv/a\nType=nfs\n", UNIT_AFTER,
         "network-online.target"},
        {"srv-a.mount", "", UNIT_BEFORE, "remote-fs.target"},
        {"srv-b.mount", "[Mount]\nWhat=/dev/b\nWhere=/srv/b\n", UNIT_BEFORE, "local-fs.target"},
        {"srv-b.mount", "", UNIT_REQUIRES, "dev-b.device"},
        {"srv-b.mount", "", UNIT_CONFLICTS, "umount.target"},
        {"srv-b.mount", "", UNIT_AFTER, "srv.mount"},
        {"a.socket", "[Socket]\nListenStream=/run/a\n", UNIT_BEFORE, "sockets.target"},
        {"b.path", "[Path]\nPathExists=/b\n", UNIT_BEFORE, "paths.target"},
        {"c.service", "[Service]\nExecStart=/bin/true\n", UNIT_CONFLICTS, "shutdown.target"},
    };
    // Only the file is added and nothing loads it here. The unit srv-b.mount has to find it by
    // itself, because /srv/b lies below /srv.
    add_file("srv.mount", "[Mount]\nWhat=/dev/srv\nWhere=/srv\n");
    for (const auto &c : cases) {
        const Unit *u = load(c.name, c.file);
        if (unit_name_to_type(c.other) == UNIT_DEVICE && !unit_type_supported(UNIT_DEVICE))
            continue; // as in many containers
        std::vector<std::string> names;
        // Dependencies are kept in two levels: the kind leads to a second map, whose keys are the
        // other units.
        for (const Unit *other : keys<Unit>(hashmap_get<Hashmap>(u->dependencies, number_pointer(c.kind))))
            names.push_back(other->id);
        EXPECT_THAT(names, testing::Contains(c.other)) << c.name;
    }
    // The mounts above lie below the root folder too, but looking for its unit must not leave an
    // empty one behind in the manager.
    EXPECT_EQ(manager_get_unit(m, "-.mount"), nullptr) << "made for a folder that has no mount unit";
}
