// What units have together, whoever of them is first, changes or goes.
#include "tests/programs/manager-calls.h"

TEST(PartnerUnits, ShareOnWhenTheOneThatBeganIsGone) {
    in_small_machine([](SmallMachine &machine) {
        // %p is the name before the suffix, so first.service writes the link of its network
        // namespace, a text that begins with "net:", to /srv/first. Equal texts mean the same
        // namespace.
        const std::string shows =
            "[Service]\nPrivateNetwork=yes\nExecStart=/bin/sh -c 'readlink /proc/self/ns/net > /srv/%p; "
            "exec sleep 100'\n";
        machine.unit("app.service", shows);
        for (const char *name : {"first.service", "helper.service"})
            machine.unit(name, "[Unit]\nJoinsNamespaceOf=app.service\n" + shows);
        machine.boot("first.service");
        EXPECT_TRUE(machine.writes("first", "net:"));
        const std::string network = machine.text("first");
        // Without this change the default target would keep first.service loaded after its stop,
        // and the manager would not drop it.
        machine.unit("default.target", "[Unit]\n"); // which nobody wants the first for any more
        machine.inside([] {
            // The helper must run before first.service stops, as from then on it alone keeps the
            // namespace in use. app.service starts last and has to find the network through the
            // helper.
            call_manager("StartUnit", "ss", "helper.service", "replace");
            call_manager("Reload", "");
            call_manager("StopUnit", "ss", "first.service", "replace");
        });
        EXPECT_TRUE(machine.logs("first.service: Collecting."));
        machine.inside([] { call_manager("StartUnit", "ss", "app.service", "replace"); });
        EXPECT_TRUE(machine.writes("app", network));
        EXPECT_EQ(machine.text("helper"), network);
    });
}

TEST(PartnerUnits, BecomePartnersAtTheirNextStart) {
    in_small_machine([](SmallMachine &machine) {
        const std::string names[] = {"a", "b", "c", "d"};
        std::string all, text = "[Service]\nType=oneshot\nRemainAfterExit=yes\nPrivateTmp=yes\n"
                                "ExecStart=/bin/sh -c 'echo %i > /tmp/name; rm -f /srv/%i'\n"
                                "ExecReload=/bin/sh -c 'cat /tmp/name > /srv/%i'\n";
        for (const std::string &name : names)
            all += " one@" + name + ".service";
        const auto change = [&](const std::string &more) {
            // The text grows with each change, so the second one keeps the JoinsNamespaceOf of the
            // first.
            machine.unit("one@.service", text += more);
            machine.inside([] { call_manager("Reload", ""); });
        };
        const auto expect_own_file = [&](const std::string &name) {
            const std::string unit = "one@" + name + ".service";
            EXPECT_TRUE(wait_until([&] { // a start that still runs swallows the reload
                machine.inside([&] { call_manager("ReloadUnit", "ss", unit.c_str(), "replace"); });
                return machine.text(name) == name + "\n";
            })) << machine.text(name);
        };
        machine.unit("one@.service", text);
        machine.boot(all);
        EXPECT_TRUE(machine.logs("default.target: Job"));
        // The services still run with the /tmp from their own start, so each has to go on showing
        // its own letter although they are partners now.
        change("[Unit]\nJoinsNamespaceOf=" + all + "\n");
        for (const std::string &name : names)
            expect_own_file(name);

        machine.inside([] { call_manager("RestartUnit", "ss", "one@b.service", "replace"); });
        // ExecStart removes the file after writing the name, so its loss shows that the new start
        // got that far. The old content could otherwise pass for the answer to the next reload.
        EXPECT_TRUE(machine.loses("/srv/b"));
        change("[Service]\nPrivateNetwork=yes\n");
        expect_own_file("b");
    });
}
