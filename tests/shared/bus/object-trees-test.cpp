/*
 * Registers a small tree of bus objects on a real connection, prints descriptions of a similar
 * tree, and splits XML into tokens. The static tables are shared: hut is the tree that gets
 * registered, while house adds cellar and is only described. Registration passes one counter as
 * userdata, and the property reads must find its value through both the fixed object and the one
 * found by callback. The description and token tests need no bus and compare text.
 */
#include "shared/bus/object-trees.h"

#include "fundamental/memory-blocks.h"
#include "shared/bus/xml-tokens.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/captured-output.h"

#include <thread>

namespace {

// Hands back the userdata given at registration, so Lamps is read from the same number as Doors.
// Only the kitchen exists; for other paths below the prefix the result is 0, meaning not found.
int find_room(cv_bus *, const char *path, const char *, void *userdata, void **ret, cv_bus_error *) {
    *ret = userdata;
    return strcmp(path, "/house/room/kitchen") == 0;
}
// The array is released to the caller, which has to free it.
int list_rooms(cv_bus *, const char *, void *, char ***ret, cv_bus_error *) {
    *ret = strv_new("/house/room/kitchen").release();
    return 0;
}

// The property has no getter here: its value is the uint32_t that userdata points to.
constexpr cv_bus_vtable house_table[] = {bus_vtable_start(), bus_property("Doors", "u"), bus_vtable_end()};
constexpr cv_bus_vtable room_table[] = {bus_vtable_start(), bus_property("Lamps", "u"), bus_vtable_end()};
constexpr const cv_bus_vtable *house_tables[] = {house_table, nullptr};
// An empty pair ends the list, as a null pointer ends the lists of tables and children.
constexpr BusObjectVtablePair room_tables[] = {{room_table, find_room}, {}};
// Cellar has the same path as its parent, but a different interface and fallback tables. This lets
// the description test tell a search by path from a search by interface.
constexpr BusObjectImplementation room = {.path = "/house/room",
                                          .interface = "test.House.Room",
                                          .fallback_vtables = room_tables,
                                          .node_enumerator = list_rooms},
                                  cellar = {.path = "/house",
                                            .interface = "test.House.Cellar",
                                            .fallback_vtables = room_tables};
constexpr const BusObjectImplementation *below[] = {&room, &cellar, nullptr}, *rooms[] = {&room, nullptr};
constexpr BusObjectImplementation hut = {.path = "/house",
                                         .interface = "test.House",
                                         .vtables = house_tables,
                                         .manager = true,
                                         .children = rooms},
                                  house = {.path = "/house",
                                           .interface = "test.House",
                                           .vtables = house_tables,
                                           .manager = true,
                                           .children = below},
                                  garden = {
                                      .path = "/garden", .interface = "test.Garden", .vtables = house_tables};
constexpr const BusObjectImplementation *objects[] = {&house, &garden, nullptr};

TEST(ObjectTrees, AreRegisteredWhole) {
    BusPair pair;
    // Serves as userdata for the whole tree, so it must outlive the registration's use; both
    // properties below have to read 5.
    uint32_t count = 5;
    ASSERT_EQ(bus_add_implementation(pair.server.get(), &hut, &count), 0);
    std::atomic<bool> done = false;
    // The client calls below block until they are answered, so the server needs a thread of its
    // own. Waiting at most 10 ms at a time lets it notice done soon after the last call.
    std::thread server([&] {
        while (!done)
            if (cv_bus_process(pair.server.get(), nullptr) == 0)
                (void) cv_bus_wait(pair.server.get(), 10 * USEC_PER_MSEC);
    });
    for (const auto &[path, interface, property] :
         std::initializer_list<std::tuple<const char *, const char *, const char *>>{
             {"/house", "test.House", "Doors"}, {"/house/room/kitchen", "test.House.Room", "Lamps"}}) {
        uint32_t value = 0;
        EXPECT_EQ(cv_bus_get_property_trivial(pair.client.get(), nullptr, path, interface, property, nullptr,
                                              'u', &value),
                  0);
        EXPECT_EQ(value, 5u) << path;
    }
    OwnedMessage reply;
    // Answered because hut has manager set.
    EXPECT_GT(cv_bus_call_method(pair.client.get(), nullptr, "/house", "org.freedesktop.DBus.ObjectManager",
                                 "GetManagedObjects", nullptr, Out(reply), nullptr),
              0);
    done = true;
    // Once the thread has ended, the server connection can be used from here again.
    server.join();
    // What is there already can't be registered again.
    errors_of([&] { EXPECT_EQ(bus_add_implementation(pair.server.get(), &hut, &count), -EEXIST); });
}

// The stream must be closed before text is read, since only a flush or close makes the buffer and
// its size current. The buffer comes from malloc and is freed by owner, after the returned string
// has been copied from it.
std::string description_of(const char *pattern, int expected = 0) {
    char *text = nullptr;
    size_t size;
    FILE *f = open_memstream(&text, &size);
    EXPECT_EQ(bus_introspect_implementations(f, pattern, objects), expected) << pattern;
    fclose(f);
    const OwnedString owner(text);
    return text;
}

TEST(ObjectTrees, AreDescribed) {
    // An implementation comes before its children, and children come in the order of their array:
    // room, then cellar, then garden as the next root.
    EXPECT_EQ(description_of("list"),
              "/house\ttest.House\n/house/room\ttest.House.Room\n/house\ttest.House.Cellar\n"
              "/garden\ttest.Garden\n");
    // A path shows the object with its manager interface and child nodes, but not cellar's Lamps.
    // An interface name shows that interface, and for cellar also the Doors of house, whose path
    // it shares, yet no ObjectManager.
    const struct {
        const char *pattern;
        std::vector<const char *> parts, absent;
    } cases[] = {
        {"/house", {"\"test.House\"", "Doors", "ObjectManager", "<node name=\"room\"/>"}, {"Lamps"}},
        {"test.House.Cellar",
         {"\"test.House\"", "Doors", "\"test.House.Cellar\"", "Lamps"},
         {"ObjectManager"}},
        {"test.House.Room", {"\"test.House.Room\"", "Lamps"}, {"Doors"}},
        {"test.Garden", {"\"test.Garden\"", "Doors"}, {"Lamps", "ObjectManager"}},
    };
    for (const auto &[pattern, parts, absent] : cases) {
        const std::string text = description_of(pattern);
        size_t at = 0;
        for (const char *part : parts) {
            EXPECT_NE(text.find(part), text.npos) << pattern << ": " << part << "\n" << text;
            at = std::min(at, text.find(part));
        }
        for (const char *part : absent)
            EXPECT_EQ(text.find(part), text.npos) << pattern << ": " << part;
        EXPECT_TRUE(text.ends_with("</node>\n"));
    }
    EXPECT_NE(errors_of([] { description_of("test.Attic", -ENOENT); }).find("Interface test.Attic not found"),
              std::string::npos);
    EXPECT_NE(errors_of([] { description_of("/attic", -ENOENT); }).find("Object path /attic not found"),
              std::string::npos);
}

// Writes each token as a mark, its value and a bar: "." is text, "<" an opened tag, "^" a closing
// tag, "/" an empty tag's end, "n" and "v" an attribute's name and value. So "<a/>" becomes
// "<a|/|". Bad input ends the result with "!" if the error is -EINVAL and the position hasn't
// moved, otherwise with "?".
std::string tokens_of(const char *text, unsigned *line = nullptr) {
    std::string result;
    // The tokenizer keeps its place between calls in state, which must start at 0 for a new text.
    for (int state = 0;;) {
        OwnedString value;
        const char *before = text;
        const int token = xml_tokenize(&text, Out(value), &state, line);
        if (token == XML_END)
            return result;
        if (token < 0)
            return result + (text == before && token == -EINVAL ? "!" : "?");
        result += "?.<^/nv"[token];
        result += value ? value.get() : "";
        result += "|";
    }
}

TEST(XmlTokens, Texts) {
    const struct {
        const char *text, *tokens;
        unsigned line;
    } cases[] = {
        {"", "", 1},
        {"<a/>", "<a|/|", 1},
        {"<a>t\n</a>\n", "<a|.t\n|^a|.\n|", 3},
        {"<a b='x \"y\"' c=z d=\"1\n2\" e f>", "<a|nb|vx \"y\"|nc|vz|nd|v1\n2|ne|nf|", 2},
        {"<?xml\n?><!DOCTYPE\nx>\n<!-- <a>\n --><b>", ".\n|<b|", 5},
        {"<a b='x>", "<a|nb|!", 1},
        {"<a b=x", "<a|nb|v|nx|!", 1},
        {"<a", "!", 1},
        {"<a =>", "<a|!", 1},
        {"<a / >", "<a|!", 1},
        {"x<!-- ", ".x|!", 1},
    };
    for (const auto &[text, tokens, line] : cases) {
        unsigned lines = 0;
        EXPECT_EQ(tokens_of(text, &lines), tokens) << text;
        if (*text != '<' || strlen(text) > 2) {
            EXPECT_EQ(lines ? lines : 1, line) << text;
        }
    }
}

} // namespace
