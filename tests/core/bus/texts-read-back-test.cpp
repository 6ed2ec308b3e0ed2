// Whatever a client gives to a new unit is what it has, and the unit's file brings it back unchanged.
#include "core/bus/object-tables.h"
#include "core/bus/transient-units.h"
#include "core/execution/execution-queries.h"
#include "tests/core/bus/bus-settings.h"

#include <gmock/gmock.h>
#include <sstream>

// Sends settings one at a time to a fresh transient unit, reads the file written for it into a
// second unit, the twin, and expects both to show the same property. try_all walks a property
// table and picks values, try_property makes up the texts, and try_text does the round trip with
// request, read and property. Two members carry state between them: append takes its numbers from
// number, and n_taken gives the units their names. A refused value is no failure here, so the
// count at the end of the test matters.
struct TextsReadBack : BusSettings {
    unsigned n_taken = 0;
    uint64_t number = 0;

    // The texts are used in turn, the last one for all that follow. Numbers are all the same, and arrays have
    // one element.
    using Texts = std::vector<std::string>;
    // An a adds one to the length of the element type behind it, and a bracket runs on to its
    // partner. For "a(sbbs)s" this gives 1 + 6 = 7, which leaves the last s for the next round in
    // append.
    static size_t length_of_type(const char *types) {
        if (*types == 'a')
            return 1 + length_of_type(types + 1);
        size_t length = 0;
        for (int depth = 0; length == 0 || depth > 0; length++)
            depth += types[length] == '(' ? 1 : types[length] == ')' ? -1 : 0;
        return length;
    }
    // next goes through the recursion by reference, so a nested struct carries on with the texts
    // where the outer level stopped. texts must have at least one element, because texts.size() -
    // 1 would wrap around otherwise.
    void append(cv_bus_message *m, std::string_view types, const Texts &texts, size_t &next) {
        while (!types.empty()) {
            const std::string type(types.substr(0, length_of_type(types.data())));
            types.remove_prefix(type.size());
            const std::string &text = texts[std::min(next, texts.size() - 1)];
            // This has to come before the test for other arrays: the whole text becomes one byte
            // array, not an array with a single element.
            if (type == "ay") {
                ASSERT_GE(cv_bus_message_append_array(m, 'y', text.data(), text.size()), 0);
                next++;
            } else if (type[0] == 'a' || type[0] == '(') {
                // For "a(ss)" inside is "(ss)", and the recursive call then opens the struct and
                // goes on with "ss".
                const std::string inside = type[0] == 'a' ? type.substr(1) : type.substr(1, type.size() - 2);
                ASSERT_GE(cv_bus_message_open_container(m, type[0] == 'a' ? 'a' : 'r', inside.c_str()), 0);
                append(m, inside, texts, next);
                ASSERT_GE(cv_bus_message_close_container(m), 0);
            } else if (type[0] == 's') {
                ASSERT_GE(cv_bus_message_append_basic(m, 's', text.c_str()), 0);
                next++;
            } else {
                // A boolean is passed as an int and so needs a variable of its own. Other types
                // read as many bytes of number as they are wide; on a little-endian machine
                // UINT64_MAX thus becomes -1 for a signed type.
                const int flag = !!number;
                ASSERT_GE(cv_bus_message_append_basic(
                              m, type[0], type[0] == 'b' ? &flag : static_cast<const void *>(&number)),
                          0);
            }
        }
    }
    OwnedMessage request(const char *name, const char *types, const Texts &texts) {
        OwnedMessage m;
        size_t next = 0;
        EXPECT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
        // bus_unit_set_properties takes an array of name and variant pairs, here with one pair. A
        // variant holds exactly one complete type, so types must not list several.
        cv_bus_message_open_container(m.get(), 'a', "(sv)");
        cv_bus_message_open_container(m.get(), 'r', "sv");
        cv_bus_message_append_basic(m.get(), 's', name);
        cv_bus_message_open_container(m.get(), 'v', types);
        append(m.get(), types, texts, next);
        // Closes the variant, the struct and the array, the innermost first.
        for (int i = 0; i < 3; i++)
            EXPECT_GE(cv_bus_message_close_container(m.get()), 0);
        EXPECT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);
        return m;
    }

    // text is taken by value because fmemopen wants memory that is not const, and this memory must
    // last until fclose.
    void read(Unit *u, const char *file, std::string text) {
        FILE *f = fmemopen(text.data(), text.size(), "r");
        EXPECT_GE(config_parse(u->id, file, f, UNIT_VTABLE(u)->sections, config_item_perf_lookup,
                               perf_table(load_fragment_gperf_lookup), ConfigParseFlags{}, u, nullptr),
                  0);
        fclose(f);
    }
    std::string property(Unit *u, const cv_bus_vtable *table, void *record, const char *name) {
        const std::string all = shown_with_blanks(u, table, record);
        const size_t start = all.find("STRING \"" + std::string(name) + "\";");
        EXPECT_NE(start, std::string::npos) << name;
        // The last property has no DICT_ENTRY after it. npos minus start still reaches past the
        // end, so substr then takes all the rest.
        return all.substr(start, all.find("DICT_ENTRY", start) - start);
    }

    // As a dump shows it: "STRING \"x\";"
    static std::string last_value(cv_bus_message *request) {
        std::istringstream dump(
            ::written([&](FILE *f) { cv_bus_message_dump(request, f, CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY); }));
        // Each line that is neither blank nor a closing bracket replaces the one before. For
        // "a(ss)" with "FIFO" and "/x" the line with "/x" remains.
        std::string value;
        for (std::string line; std::getline(dump, line);)
            if (const size_t start = line.find_first_not_of(' '); start != line.npos && line[start] != '}')
                value = line.substr(start);
        return value;
    }

    // These show other forms, leave out names that nobody knows, or show what is there in their place.
    static constexpr const char *changed[] = {"SystemCallFilter",
                                              "SystemCallLog",
                                              "RestrictNetworkInterfaces",
                                              "PIDFile",
                                              "Listen",
                                              "What",
                                              "Type",
                                              "Options",
                                              "LimitNICE",
                                              "LimitNICESoft",
                                              "IOSchedulingClass",
                                              "TimerSlackNSec"};
    // The name becomes a std::string so that characters are compared, not pointers. A setting
    // found here must still be the same in unit and twin; only the comparison with the sent value
    // is left out.
    bool is_changed(const char *name) const {
        return std::ranges::count(changed, std::string(name)) ||
               (number == 0 && strstr(name, "Timeout")); // none
    }

    // Whether the text is one for this setting.
    bool try_text(const char *type, const cv_bus_vtable *table, void *(*record)(Unit *u), const char *name,
                  const char *types, const Texts &texts) {
        const OwnedMessage wanted = request(name, types, texts);
        // A refused text leaves n_taken as it is, so the next call asks for the same name again
        // and can meet a unit that is transient already.
        Unit *u = load("next" + std::to_string(n_taken) + type);
        EXPECT_TRUE(u->transient || unit_make_transient(u) == 0);
        BusError error;
        // Without UNIT_RUNTIME the value is only checked. The message has been read to its end
        // afterwards, hence the rewind before it is applied.
        if (bus_unit_set_properties(u, wanted.get(), {}, false, &error) < 0)
            return false;
        n_taken++;
        cv_bus_message_rewind(wanted.get(), true);
        // The text has passed the check, so it counts as one for this setting even if applying it
        // fails, and try_property does not try it again with a kind in front.
        if (bus_unit_set_properties(u, wanted.get(), UNIT_RUNTIME, false, &error) < 0)
            return true;
        // Closing also writes out what is still buffered, so it has to come before the file's text
        // is read.
        fclose(u->transient_file); // there are more units than files that a process may open
        u->transient_file = nullptr;
        const std::string file = text_of_file(u->fragment_path);
        Unit *twin = load("twin-" + std::string(u->id));
        const std::string complaints = errors_of([&] { read(twin, u->fragment_path, file); });
        const std::string shown = property(u, table, record(u), name);
        EXPECT_EQ(shown, property(twin, table, record(twin), name)) << name << "\n" << file << complaints;
        // Unit and twin could have changed the value in the same way and still agree, so it is
        // also compared with what the client sent.
        if (!is_changed(name)) {
            EXPECT_THAT(shown, testing::HasSubstr(last_value(wanted.get()))) << file;
        }
        return true;
    }

    // Lines have masks without the bits that mean nothing, and shares to a hundredth of a percent.
    static constexpr const char *inexact[] = {"SecureBits",          "CapabilityBoundingSet",
                                              "AmbientCapabilities", "RestrictNamespaces",
                                              "CPUQuotaPerSecUSec",  "ManagedOOMMemoryPressureLimit"};
    void try_all(const char *type, const cv_bus_vtable *table, void *(*record)(Unit *u)) {
        // First the properties made of numbers alone. The single empty text is only there because
        // append needs one.
        for (const cv_bus_vtable *p = table; p->type != _CV_BUS_VTABLE_END; p++)
            if (p->type == _CV_BUS_VTABLE_PROPERTY && !strpbrk(p->x.property.signature, "syo") &&
                !(p->flags & CV_BUS_VTABLE_HIDDEN) &&
                !std::ranges::count(inexact, std::string(p->x.property.member)))
                for (const uint64_t value :
                     {0ul, 1ul, 7ul, 1500ul, 90000000ul, uint64_t(UINT32_MAX), UINT64_MAX}) {
                    number = value;
                    try_text(type, table, record, p->x.property.member, p->x.property.signature, {""});
                }
        // The texts below may stand beside numbers and booleans, which are all zero from here on.
        number = 0;
        for (const cv_bus_vtable *p = table; p->type != _CV_BUS_VTABLE_END; p++)
            if ((p->type == _CV_BUS_VTABLE_PROPERTY || p->type == _CV_BUS_VTABLE_WRITABLE_PROPERTY) &&
                strpbrk(p->x.property.signature, "sy") && !(p->flags & CV_BUS_VTABLE_HIDDEN) &&
                !streq(p->x.property.member, "Description")) // which may lose its line breaks
                try_property(type, table, record, p->x.property.member, p->x.property.signature);
    }
    void try_property(const char *type, const cv_bus_vtable *table, void *(*record)(Unit *u),
                      const char *name, const char *types) {
        const std::string very_long(5000, 'x');
        // What stands first makes the texts valid for the one or other setting.
        for (const char *first : {"", "/x/", "A=", "https://x/"})
            for (const char *text : {"a \"b' c", "50%n", "a\\b\\x41", "a\\", "a\tb", "a\nb", "ä€:b", "!a",
                                     "|a", "~a", "a ", " a", "$a;#", "%", "a/../b", very_long.c_str()}) {
                const std::string whole = std::string(first) + text;
                // In a list of structs the first string is often a kind that the setting must
                // know. For "a(ss)" the texts {"FIFO", "/x/a"} make the pair FIFO and /x/a, while
                // one text alone would fill both places.
                if (!try_text(type, table, record, name, types, {whole}) && startswith(types, "a("))
                    for (const char *kind : {"root", "Stream", "FIFO", "PathExists", "ConditionHost"})
                        try_text(type, table, record, name, types, {kind, whole});
            }
    }
};

static void *whole_unit(Unit *u) { return u; }

TEST_F(TextsReadBack, Everywhere) {
    // The record is looked up by a function because unit and twin each have their own.
    try_all(".service", bus_exec_vtable, [](Unit *u) -> void * { return unit_get_exec_context(u); });
    try_all(".service", bus_service_vtable, whole_unit);
    try_all(".service", bus_cgroup_vtable, [](Unit *u) -> void * { return unit_get_cgroup_context(u); });
    try_all(".socket", bus_socket_vtable, whole_unit);
    try_all(".mount", bus_mount_vtable, whole_unit);
    try_all(".automount", bus_automount_vtable, whole_unit);
    try_all(".path", bus_path_vtable, whole_unit);
    try_all(".timer", bus_unit_vtable, whole_unit);
    try_property(".timer", bus_unit_vtable, whole_unit, "Conditions", "a(sbbs)");
    // Refused texts pass silently, so without this the test would also succeed if no setting were
    // ever taken.
    EXPECT_GT(n_taken, 1000u);
}
