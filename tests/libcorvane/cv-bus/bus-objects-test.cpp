/*
 * Puts objects on the server end of a connected pair of buses and looks at them from the client
 * end, through calls, properties, signals and introspection. A request goes out by ask(), is
 * dispatched through a table such as door_table to a handler or straight to a field of a Door, and
 * comes back through note() as one line of text to compare. Handlers get the Door as userdata, so
 * a test sees their effect in the fixture. Signals take the same way into a string once a match is
 * added. A message has to be settled through the pair before its outcome is looked at.
 */
#include "libcorvane/cv-bus/bus-introspect.h"
#include "libcorvane/cv-bus/bus-slot.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/fair-time.h"

#include <fcntl.h>
#include <unistd.h>

namespace {

// The state behind the tables. Properties without a getter or setter are read and written in place
// through offsetof, so a field's C type must fit its signature: "b" needs an int and not a bool,
// "as" a null-terminated string array. In seen the handlers note the order they ran in.
struct Door {
    char *name;
    unsigned angle;
    int open;
    char **keys;
    int fd;
    std::string seen;
};

// The signature is checked against the table before a handler runs, so the read can't fail here; a
// call with wrong arguments that got this far would fail the expectation.
int open_door(cv_bus_message *m, void *userdata, cv_bus_error *) {
    auto *door = static_cast<Door *>(userdata);
    EXPECT_EQ(cv_bus_message_read(m, "u", &door->angle), 1);
    door->seen += "open;";
    return cv_bus_reply_method_return(m, "s", "opened");
}
// A negative result becomes the error reply, so the caller sees "EBUSY".
int break_door(cv_bus_message *, void *, cv_bus_error *) { return -EBUSY; }
// The byte 0xfc is not valid UTF-8, which a bus string must be. The error's name has to reach the
// caller all the same.
int fail_in_latin1(cv_bus_message *, void *, cv_bus_error *error) {
    return cv_bus_error_set(error, "x.Stuck", "T\xfcr");
}
// The table announces "s" for this one, so the "u" must not go out.
int wrong_reply(cv_bus_message *m, void *, cv_bus_error *) { return cv_bus_reply_method_return(m, "u", 3u); }

// Members differ in their flags so that the tests can tell what each flag changes. Argument names
// stand in one string, inputs first and then outputs, with a NUL after each. A null handler is
// allowed where there are no inputs, and gives an empty reply.
const cv_bus_vtable door_table[] = {
    bus_vtable_start(),
    bus_method("Open", "u", "s", open_door, CV_BUS_VTABLE_UNPRIVILEGED, 0, "angle\0result\0"),
    bus_method("Break", "", "", break_door, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("Stick", "", "", fail_in_latin1, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("Lie", "", "s", wrong_reply, CV_BUS_VTABLE_UNPRIVILEGED),
    bus_method("Nothing", "", "", nullptr, CV_BUS_VTABLE_UNPRIVILEGED | CV_BUS_VTABLE_DEPRECATED),
    bus_method("Secret", "", "", break_door, CV_BUS_VTABLE_HIDDEN),
    bus_signal("Opened", "u", "angle\0"),
    bus_writable_property("Name", "s", nullptr, nullptr, offsetof(Door, name),
                          CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE | CV_BUS_VTABLE_UNPRIVILEGED),
    bus_property("Angle", "u", nullptr, offsetof(Door, angle), CV_BUS_VTABLE_PROPERTY_EMITS_INVALIDATION),
    bus_property("Open", "b", nullptr, offsetof(Door, open), CV_BUS_VTABLE_PROPERTY_CONST),
    bus_property("Keys", "as", nullptr, offsetof(Door, keys), CV_BUS_VTABLE_PROPERTY_EXPLICIT),
    bus_property("Odd", "u", nullptr, offsetof(Door, angle), CV_BUS_VTABLE_HIDDEN),
    bus_writable_property("Fd", "h", nullptr, nullptr, offsetof(Door, fd),
                          CV_BUS_VTABLE_UNPRIVILEGED | CV_BUS_VTABLE_PROPERTY_EXPLICIT),
    bus_vtable_end(),
};
// Nothing here is marked unprivileged, so calling Lock depends on who the caller is.
const cv_bus_vtable lock_table[] = {
    bus_vtable_start(),
    bus_method("Lock", "", "", break_door),
    bus_property("Locked", "b", nullptr, offsetof(Door, open)),
    bus_vtable_end(),
};

// What a message says, in one line.
std::string text_of(cv_bus_message *m) {
    // The stream sets text and size when it is flushed or closed, so fclose must come before text
    // is read; the buffer is then ours to free.
    char *text = nullptr;
    size_t size;
    FILE *f = open_memstream(&text, &size);
    // Of an error only the part after the last dot is kept:
    // "org.freedesktop.DBus.Error.InvalidArgs" gives "InvalidArgs". Its message is not compared.
    if (const cv_bus_error *error = cv_bus_message_get_error(m))
        fprintf(f, "%s", strrchr(error->name, '.') + 1);
    else
        (void) cv_bus_message_dump(m, f, CV_BUS_MESSAGE_DUMP_SUBTREE_ONLY);
    fclose(f);
    std::string line;
    // Runs of white space shrink to one blank and leading ones vanish, so the expected texts don't
    // depend on the dump's indentation. Blanks inside a string value shrink as well.
    for (const char *c = text; *c; ++c)
        if (!isspace(*c) || (!line.empty() && line.back() != ' '))
            line += isspace(*c) ? ' ' : *c;
    free(text);
    while (!line.empty() && line.back() == ' ')
        line.pop_back();
    return line;
}

// A connected pair with the objects on its server end and the callers on its client end. The bus
// pointer is borrowed from the pair, so the pair must be declared before it.
class Objects : public testing::Test {
protected:
    BusPair pair;
    cv_bus *bus = pair.server.get();
    // The name must come from malloc, since the destructor frees whatever string is there at the
    // end, be it this one or one set over the bus. A descriptor of -1 means there is none to
    // close.
    Door door{strdup("front"), 30, 1, nullptr, -1, {}};
    std::string answer;

    ~Objects() override {
        free(door.name);
        if (door.fd >= 0)
            close(door.fd);
    }
    // Appends instead of replacing, so several signals add up in one string and nothing gets lost
    // unseen. Whoever reuses the string has to clear it first.
    static int note(cv_bus_message *reply, void *userdata, cv_bus_error *) {
        *static_cast<std::string *>(userdata) += text_of(reply);
        return 0;
    }
    // The call is asynchronous because the same test has to drive the server that answers it;
    // settle() does that for both ends. An empty result stands for a reply without values, but
    // would look the same if no reply had come.
    template <typename... Values>
    std::string ask(const char *path, const char *interface, const char *member, const char *types = nullptr,
                    Values... values) {
        answer.clear();
        EXPECT_EQ(cv_bus_call_method_async(pair.client.get(), nullptr, nullptr, path, interface, member, note,
                                           &answer, types, values...),
                  1);
        EXPECT_TRUE(pair.settle());
        return answer;
    }
};
#define PROPERTIES "org.freedesktop.DBus.Properties"

TEST_F(Objects, MethodsAndTheirErrors) {
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", door_table, &door), 0);
    // The angle arrives in the fixture's Door, which shows that the handler got the right
    // userdata.
    EXPECT_EQ(ask("/door", "x.Door", "Open", "u", 45u), "STRING \"opened\";");
    EXPECT_EQ(door.angle, 45u);
    EXPECT_EQ(ask("/door", "x.Door", "Open", "i", 45), "InvalidArgs");
    // No handler, but still a reply: empty, and not an error.
    EXPECT_EQ(ask("/door", "x.Door", "Nothing"), "");
    EXPECT_EQ(ask("/door", "x.Door", "Close"), "UnknownMethod");
    // An unknown interface on a known path is reported as an unknown method, while an unknown path
    // has an error of its own. "/doors" merely begins with the same letters and is not below
    // "/door".
    EXPECT_EQ(ask("/door", "x.Window", "Open"), "UnknownMethod");
    EXPECT_EQ(ask("/doors", "x.Door", "Open", "u", 1u), "UnknownObject");
    EXPECT_EQ(ask("/door", "x.Door", "Stick"), "Stuck");
    EXPECT_EQ(ask("/door", "x.Door", "Lie"), "ENOMSG"); // no reply of another form than announced
}

TEST_F(Objects, TablesThatAreRefused) {
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", door_table, &door), 0);
    EXPECT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", door_table, &door), -EEXIST);
    // One path can't hold both a plain table and a fallback table, even for different interfaces.
    EXPECT_EQ(cv_bus_add_fallback_vtable(bus, nullptr, "/door", "x.Lock", lock_table, nullptr, &door),
              -EPROTOTYPE);
    // The interfaces that the library answers itself can't be taken over.
    EXPECT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "org.freedesktop.DBus.Peer", lock_table, &door),
              -EINVAL);
    // One fault per row: a bad character, inputs without a handler, one name for two arguments, an
    // incomplete signature, a flag that signals can't have, a struct without a getter, two types
    // in one property, change flags that contradict each other, and a writable constant. The last
    // row is fine in itself and only collides with the table registered above.
    const cv_bus_vtable bad[] = {
        bus_method("Has-dash", "", "", nullptr),
        bus_method("NoHandler", "u", "", nullptr),
        bus_method("Names", "uu", "", open_door, 0, 0, "one\0"),
        bus_method("Signature", "a", "", open_door),
        bus_signal("Signal", "", "", CV_BUS_VTABLE_UNPRIVILEGED),
        bus_property("Struct", "(ss)"),
        bus_property("Two", "ss"),
        bus_property("Flags", "s", nullptr, 0,
                     CV_BUS_VTABLE_PROPERTY_CONST | CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE),
        bus_writable_property("Const", "s", nullptr, nullptr, 0, CV_BUS_VTABLE_PROPERTY_CONST),
        bus_method("Open", "", "", nullptr), // the first table has it
    };
    for (const cv_bus_vtable &element : bad) {
        // The good method comes before the faulty element, so a refusal has to take back what was
        // already added. The call to "Fine" at the end looks for leftovers.
        const cv_bus_vtable table[] = {bus_vtable_start(), bus_method("Fine", "", "", nullptr), element,
                                       bus_vtable_end()};
        // Found by address, which works because the loop variable is a reference into the array.
        const bool collides = &element == &bad[ELEMENTSOF(bad) - 1];
        EXPECT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", table, &door),
                  collides ? -EEXIST : -EINVAL)
            << element.x.method.member;
    }
    // Not const, so that the element size in the start entry can be falsified. A table whose
    // elements have an unexpected size can't be walked and must be refused.
    cv_bus_vtable odd[] = {bus_vtable_start(), bus_vtable_end()};
    odd[0].x.start.element_size = 52;
    EXPECT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Odd", odd, &door), -EINVAL);
    EXPECT_EQ(ask("/door", "x.Door", "Open", "u", 45u), "STRING \"opened\";"); // as before
    EXPECT_EQ(ask("/door", "x.Door", "Fine"), "UnknownMethod");
}

TEST_F(Objects, Properties) {
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", door_table, &door), 0);
    EXPECT_EQ(ask("/door", PROPERTIES, "Get", "ss", "x.Door", "Name"),
              "VARIANT \"s\" { STRING \"front\"; };");
    // The keys pointer is null, which reads as an empty array.
    EXPECT_EQ(ask("/door", PROPERTIES, "Get", "ss", "x.Door", "Keys"),
              "VARIANT \"as\" { ARRAY \"s\" { }; };");
    EXPECT_EQ(ask("/door", PROPERTIES, "Get", "ss", "x.Door", "Colour"), "UnknownProperty");
    EXPECT_EQ(ask("/door", PROPERTIES, "Get", "s", "x.Door"), "InvalidArgs");
    EXPECT_EQ(ask("/door", PROPERTIES, "Set", "ssv", "x.Door", "Name", "s", "back"), "");
    EXPECT_STREQ(door.name, "back");
    // A variant with the wrong type inside is an invalid argument; a plain string where the
    // variant belongs is an invalid signature.
    EXPECT_EQ(ask("/door", PROPERTIES, "Set", "ssv", "x.Door", "Name", "u", 3u), "InvalidArgs");
    EXPECT_EQ(ask("/door", PROPERTIES, "Set", "sss", "x.Door", "Name", "s"), "InvalidSignature");
    EXPECT_EQ(ask("/door", PROPERTIES, "Set", "ssv", "x.Door", "Angle", "u", 3u), "PropertyReadOnly");
    // The properties come in the order of the table. Keys and Fd are missing because they are
    // explicit, Odd because it is hidden. Angle is still 30, so the refused Set above left it
    // alone.
    EXPECT_EQ(ask("/door", PROPERTIES, "GetAll", "s", "x.Door"),
              "ARRAY \"{sv}\" { DICT_ENTRY \"sv\" { STRING \"Name\"; VARIANT \"s\" { STRING \"back\"; }; }; "
              "DICT_ENTRY \"sv\" { STRING \"Angle\"; VARIANT \"u\" { UINT32 30; }; }; "
              "DICT_ENTRY \"sv\" { STRING \"Open\"; VARIANT \"b\" { BOOLEAN true; }; }; };");
    // A built-in interface has no properties to list but does exist, so the answer is an empty
    // array and not an error.
    EXPECT_EQ(ask("/door", PROPERTIES, "GetAll", "s", "org.freedesktop.DBus.Peer"), "ARRAY \"{sv}\" { };");
    EXPECT_EQ(ask("/door", PROPERTIES, "GetAll", "s", "x.Window"), "UnknownInterface");

    // A damaged value is the caller's fault, and nobody else's.
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_method_call(pair.client.get(), Out(m), nullptr, "/door", PROPERTIES, "Set"),
              0);
    ASSERT_EQ(cv_bus_message_append(m.get(), "ssv", "x.Door", "Name", "s", "side"), 1);
    // Sealing by hand fixes the serial and the layout, which the wire form needs; the message
    // doesn't go through the client's own sending.
    ASSERT_EQ(cv_bus_message_seal(m.get(), 1000, 0), 0);
    std::string bytes = wire_form(m.get());
    // The pattern is the signature inside a variant: length 1, the letter, a NUL. The length of 3
    // is passed because the NUL would otherwise end the string. Header fields are variants too, so
    // the last match is taken, and its letter is replaced by one that is no type.
    bytes[bytes.rfind(std::string("\1s\0", 3)) + 1] = '!';
    ASSERT_EQ(write(pair.client->output_fd, bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
    // The connection has to survive the damaged message, and the name must not become "side".
    EXPECT_TRUE(pair.settle());
    EXPECT_STREQ(door.name, "back");

    // The message's descriptor goes away with it; the object's stays.
    const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
    // The descriptor is closed on this side right after the call, so the write below works only if
    // the object kept a duplicate of its own.
    EXPECT_EQ(ask("/door", PROPERTIES, "Set", "ssv", "x.Door", "Fd", "h", null), "");
    close(null);
    EXPECT_EQ(write(door.fd, "x", 1), 1);
}

TEST_F(Objects, ChangeSignals) {
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", door_table, &door), 0);
    std::string seen;
    ASSERT_EQ(cv_bus_add_match(pair.client.get(), nullptr, "type='signal'", note, &seen), 0);
    // With all set, a null list is passed, which means every property that announces changes; that
    // is not the same as an empty list, which sends nothing and gives 0. Name is sent with its
    // value, Angle only by name as invalidated. Asking for one that doesn't announce changes gives
    // -EDOM, an unknown one -ENOENT and an impossible name -EINVAL.
    const struct {
        std::vector<const char *> names;
        bool all;
        int result;
        const char *signal = "";
    } cases[] = {
        {{},
         true,
         1,
         "STRING \"x.Door\"; ARRAY \"{sv}\" { DICT_ENTRY \"sv\" { STRING \"Name\"; VARIANT \"s\" { STRING "
         "\"front\"; }; }; }; "
         "ARRAY \"s\" { STRING \"Angle\"; };"},
        {{"Angle"}, false, 1, "STRING \"x.Door\"; ARRAY \"{sv}\" { }; ARRAY \"s\" { STRING \"Angle\"; };"},
        {{}, false, 0},
        {{"Open"}, false, -EDOM},
        {{"Odd"}, false, -EDOM},
        {{"Colour"}, false, -ENOENT},
        {{"Not valid"}, false, -EINVAL},
    };
    for (const auto &[names, all, result, signal] : cases) {
        // The call wants a null-terminated array of char pointers, hence the cast and the null at
        // the end. A case without names still gets a valid, empty list.
        std::vector<char *> list;
        for (const char *name : names)
            list.push_back(const_cast<char *>(name));
        list.push_back(nullptr);
        seen.clear();
        EXPECT_EQ(cv_bus_emit_properties_changed_strv(bus, "/door", "x.Door", all ? nullptr : list.data()),
                  result);
        pair.settle();
        // Compared for the refused cases too: they must not send anything, not even a part.
        EXPECT_EQ(seen, signal);
    }
    EXPECT_EQ(cv_bus_emit_properties_changed(bus, "/window", "x.Door", "Name", nullptr), -ENOENT);
}

// Decides for a fallback whether an object exists: 1 for yes, with the userdata to use in ret, and
// 0 for no. Both children share the one Door.
int find_child(cv_bus *, const char *path, const char *, void *userdata, void **ret, cv_bus_error *) {
    *ret = userdata;
    return !strcmp(path, "/doors/a") || !strcmp(path, "/doors/b");
}
// The paths are out of order on purpose of the checks below, "/doors/a" is also registered as an
// object, and "/elsewhere" lies outside the enumerated prefix. The caller takes over the list,
// hence release().
int list_children(cv_bus *, const char *, void *, char ***ret, cv_bus_error *) {
    *ret = strv_new("/doors/b", "/doors/a", "/elsewhere").release();
    return 0;
}

TEST_F(Objects, FallbacksManagersAndIntrospection) {
    ASSERT_EQ(cv_bus_add_fallback_vtable(bus, nullptr, "/doors", "x.Lock", lock_table, find_child, &door), 0);
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/doors/a", "x.Door", door_table, &door), 0);
    ASSERT_EQ(cv_bus_add_node_enumerator(bus, nullptr, "/doors", list_children, nullptr), 0);
    // The fallback answers for "/doors/b" because find_child accepts it. It refuses "/doors/c",
    // and the path then counts as unknown.
    EXPECT_EQ(ask("/doors/b", PROPERTIES, "Get", "ss", "x.Lock", "Locked"),
              "VARIANT \"b\" { BOOLEAN true; };");
    EXPECT_EQ(ask("/doors/c", PROPERTIES, "Get", "ss", "x.Lock", "Locked"), "UnknownObject");
    // The path is known here, though find_child refuses it; what is missing is the interface,
    // until a manager is added.
    EXPECT_EQ(ask("/doors", "org.freedesktop.DBus.ObjectManager", "GetManagedObjects"), "UnknownMethod");
    ASSERT_EQ(cv_bus_add_object_manager(bus, nullptr, "/doors"), 0);

    // Each object once, with the interfaces of all levels.
    const std::string all = ask("/doors", "org.freedesktop.DBus.ObjectManager", "GetManagedObjects");
    // Counts occurrences in the reply. "/doors/a" is both registered and enumerated and must still
    // appear once; x.Lock appears twice, as the fallback serves both children, and x.Door once.
    auto count = [&](const std::string &word) {
        int n = 0;
        for (size_t at = all.find(word); at != std::string::npos; at = all.find(word, at + 1))
            ++n;
        return n;
    };
    EXPECT_EQ(count("OBJECT_PATH \"/doors/a\""), 1) << all;
    EXPECT_EQ(count("OBJECT_PATH \"/doors/b\""), 1);
    EXPECT_EQ(count("STRING \"x.Door\""), 1);
    EXPECT_EQ(count("STRING \"x.Lock\""), 2);
    EXPECT_LT(all.find("x.Door"), all.find("x.Lock", all.find("x.Door")));

    std::string seen;
    // The signals about objects come from the manager's path and not from the object's, so the
    // match on "/doors" catches them.
    ASSERT_EQ(cv_bus_add_match(pair.client.get(), nullptr, "type='signal',path='/doors'", note, &seen), 0);
    EXPECT_EQ(cv_bus_emit_object_removed(bus, "/doors/a"), 1);
    pair.settle();
    // A removal names the built-in interfaces first, then the object's own, then those of the
    // fallback above it.
    EXPECT_EQ(seen,
              "OBJECT_PATH \"/doors/a\"; ARRAY \"s\" { STRING \"org.freedesktop.DBus.Peer\"; "
              "STRING \"org.freedesktop.DBus.Introspectable\"; STRING \"org.freedesktop.DBus.Properties\"; "
              "STRING \"x.Door\"; STRING \"x.Lock\"; };");
    seen.clear();
    EXPECT_EQ(cv_bus_emit_interfaces_added(bus, "/doors/b", "x.Lock", nullptr), 1);
    pair.settle();
    EXPECT_NE(seen.find("STRING \"x.Lock\"; ARRAY \"{sv}\" { DICT_ENTRY \"sv\" { STRING \"Locked\""),
              std::string::npos);
    // The object exists, but x.Door was registered for "/doors/a" alone. For "/other" the trouble
    // is a different one: no manager stands above it to send the signal.
    EXPECT_EQ(cv_bus_emit_interfaces_added(bus, "/doors/b", "x.Door", nullptr), -ENOENT);
    EXPECT_EQ(cv_bus_emit_object_added(bus, "/other"), -ESRCH);

    // What "/" has makes no other object exist.
    for (const char *nowhere : {"/none", "/none/deep", "/doors/a/below"})
        EXPECT_EQ(ask(nowhere, "org.freedesktop.DBus.Introspectable", "Introspect"), "UnknownObject");

    BusError error;
    OwnedString xml;
    bool found;
    EXPECT_EQ(introspect_path(bus, "/doors", nullptr, false, false, &found, Out(xml), &error), 1);
    // Child nodes are named relative to the path and keep the enumerator's order. "/doors/a" comes
    // once despite its two sources, and "/elsewhere" is dropped.
    const std::string tail = " </interface>\n <node name=\"b\"/>\n <node name=\"a\"/>\n</node>\n",
                      text = xml.get();
    EXPECT_EQ(text.substr(text.size() - tail.size()), tail);
}

TEST_F(Objects, TheDescriptionOfATable) {
    BusIntrospect i;
    OwnedString xml;
    // Begin, write, finish, done is the order to keep; the finished text belongs to xml and is
    // still readable after introspect_done().
    ASSERT_EQ(introspect_begin(&i, false), 0);
    ASSERT_EQ(introspect_write_interface(&i, "x.Door", door_table), 0);
    ASSERT_EQ(introspect_finish(&i, Out(xml)), 0);
    introspect_done(&i);
    // Secret and Odd don't appear, being hidden. Name has no annotation, as announcing a change
    // with its value is what a reader assumes by default; the other ways of announcing are spelled
    // out. An argument without a name, as in Lie, simply lacks the attribute.
    const char *expected =
        " <interface name=\"x.Door\">\n"
        "  <method name=\"Open\">\n"
        "   <arg type=\"u\" name=\"angle\" direction=\"in\"/>\n"
        "   <arg type=\"s\" name=\"result\" direction=\"out\"/>\n"
        "  </method>\n"
        "  <method name=\"Break\">\n"
        "  </method>\n"
        "  <method name=\"Stick\">\n"
        "  </method>\n"
        "  <method name=\"Lie\">\n"
        "   <arg type=\"s\" direction=\"out\"/>\n"
        "  </method>\n"
        "  <method name=\"Nothing\">\n"
        "   <annotation name=\"org.freedesktop.DBus.Deprecated\" value=\"true\"/>\n"
        "  </method>\n"
        "  <signal name=\"Opened\">\n"
        "   <arg type=\"u\" name=\"angle\"/>\n"
        "  </signal>\n"
        "  <property name=\"Name\" type=\"s\" access=\"readwrite\">\n"
        "  </property>\n"
        "  <property name=\"Angle\" type=\"u\" access=\"read\">\n"
        "   <annotation name=\"org.freedesktop.DBus.Property.EmitsChangedSignal\" value=\"invalidates\"/>\n"
        "  </property>\n"
        "  <property name=\"Open\" type=\"b\" access=\"read\">\n"
        "   <annotation name=\"org.freedesktop.DBus.Property.EmitsChangedSignal\" value=\"const\"/>\n"
        "  </property>\n"
        "  <property name=\"Keys\" type=\"as\" access=\"read\">\n"
        "   <annotation name=\"org.freedesktop.corvane1.Explicit\" value=\"true\"/>\n"
        "   <annotation name=\"org.freedesktop.DBus.Property.EmitsChangedSignal\" value=\"false\"/>\n"
        "  </property>\n"
        "  <property name=\"Fd\" type=\"h\" access=\"readwrite\">\n"
        "   <annotation name=\"org.freedesktop.corvane1.Explicit\" value=\"true\"/>\n"
        "   <annotation name=\"org.freedesktop.DBus.Property.EmitsChangedSignal\" value=\"false\"/>\n"
        "  </property>\n"
        " </interface>\n"
        "</node>\n";
    // What comes before the root element's line is skipped and not compared.
    EXPECT_STREQ(strstr(xml.get(), "<node>\n") + strlen("<node>\n"), expected);
}

// Handlers that change the tree below the walk.
OwnedSlot changing_slot;
// Removes its own registration and sends a signal while the bus is still busy with this call. The
// walk over the handlers must get past both and go on to the table's method.
int change_and_handle(cv_bus_message *m, void *userdata, cv_bus_error *) {
    auto *door = static_cast<Door *>(userdata);
    door->seen += "change;";
    changing_slot.reset();
    EXPECT_EQ(cv_bus_emit_properties_changed(m->bus, "/door", "x.Door", "Name", nullptr), 1);
    return 0; // whoever is there now may answer
}
// Adds a node to the object tree in the middle of a Set. The userdata is already moved by the
// property's offset, so it points to the angle itself and not to the Door. The read gives 1, and a
// positive result counts as success.
int set_and_change(cv_bus *bus, const char *, const char *, const char *, cv_bus_message *value,
                   void *userdata, cv_bus_error *) {
    EXPECT_EQ(cv_bus_add_object_manager(bus, nullptr, "/new/one"), 0);
    return cv_bus_message_read(value, "u", userdata);
}

TEST_F(Objects, MayChangeWhileACallIsAtWork) {
    // Static, because the registration lasts longer than the test body: the bus goes away later,
    // with the fixture.
    static const cv_bus_vtable changing_table[] = {
        bus_vtable_start(),
        bus_writable_property("Number", "u", nullptr, set_and_change, offsetof(Door, angle),
                              CV_BUS_VTABLE_UNPRIVILEGED),
        bus_vtable_end(),
    };
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Door", door_table, &door), 0);
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Change", changing_table, &door), 0);
    // The slot is kept in a global, where the handler can reach it to drop itself.
    ASSERT_EQ(cv_bus_add_object(bus, Out(changing_slot), "/door", change_and_handle, &door), 0);
    EXPECT_EQ(ask("/door", "x.Door", "Open", "u", 7u), "STRING \"opened\";");
    // The plain object handler runs before the tables of the same path, and its 0 lets the call go
    // on to Open.
    EXPECT_EQ(door.seen, "change;open;");
    // The value is set, and the caller hears of it.
    EXPECT_EQ(ask("/door", PROPERTIES, "Set", "ssv", "x.Change", "Number", "u", 5u), "");
    EXPECT_EQ(door.angle, 5u);
}

TEST_F(Objects, DeepPathsCostLittle) {
    // A fallback high up in the tree, so that the search for one has something to find; it returns
    // 0 and leaves the call unanswered.
    ASSERT_EQ(cv_bus_add_fallback(
                  bus, nullptr, "/door", [](cv_bus_message *, void *, cv_bus_error *) { return 0; }, nullptr),
              0);
    std::string deep;
    while (deep.size() < 65000)
        deep += "/a";
    // The path has 65000 characters in 32500 levels, just inside the length limit. Copying the
    // prefix anew at each level would move about 32500 times 32500 bytes, roughly a billion, so
    // the time bound tells that from a walk in place.
    EXPECT_LT(seconds_of([&] { EXPECT_EQ(ask(deep.c_str(), "x.Door", "Open"), "UnknownObject"); }), 0.2);
}

TEST_F(Objects, PrivilegedMembersAskWhoCalls) {
    ASSERT_EQ(cv_bus_add_object_vtable(bus, nullptr, "/door", "x.Lock", lock_table, &door), 0);
    // The other end is this very process: as an ordinary user it may do everything here, as root it needs the
    // capability, which a socket doesn't tell.
    EXPECT_EQ(ask("/door", "x.Lock", "Lock"), "EBUSY");
    // Pretends that the peer is another user. The call is then refused before break_door runs, or
    // the answer would be "EBUSY".
    bus->ucred.uid = getuid() + 1;
    EXPECT_EQ(ask("/door", "x.Lock", "Lock"), "AccessDenied");
    // A trusted bus skips the question of who calls, although the foreign user id is still in
    // place.
    bus->trusted = true;
    EXPECT_NE(ask("/door", "x.Lock", "Lock"), "AccessDenied");
}

TEST_F(Objects, PrivilegeRestsOnCapabilitiesWhereTheyAreKnown) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can be several users";
    enum Known { HAS, LACKS, UNKNOWN };
    // Where capabilities are known and the service runs as root, they decide, even against a root
    // sender. A service of user 7 also accepts user 7 and root without them. With unknown
    // capabilities just the user ids count, and so they do when -1 asks for no capability: user 7
    // then fails against root in spite of having it.
    const struct {
        uid_t own, sender;
        Known capability;
        int asked, verdict;
    } cases[] = {
        {0, 0, HAS, 21, 1},     {0, 0, LACKS, 21, 0},   {0, 0, UNKNOWN, 21, 1}, {0, 7, HAS, 21, 1},
        {0, 7, UNKNOWN, 21, 0}, {7, 7, LACKS, 21, 1},   {7, 0, LACKS, 21, 1},   {7, 8, LACKS, 21, 0},
        {7, 7, UNKNOWN, 21, 1}, {7, 0, UNKNOWN, 21, 1}, {7, 8, UNKNOWN, 21, 0}, {0, 0, LACKS, -1, 1},
        {0, 7, HAS, -1, 0},
    };
    OwnedMessage call;
    ASSERT_EQ(cv_bus_message_new_method_call(bus, Out(call), nullptr, "/", "a.b", "C"), 0);
    ASSERT_EQ(cv_bus_message_seal(call.get(), 1, 0), 0);
    for (const auto &[own, sender, capability, asked, verdict] : cases) {
        uint32_t sets[8]{};
        // Capability 21 is bit 21 of the set's first 32-bit word.
        sets[4] = capability == HAS ? 1u << 21 : 0; // the effective set
        cv_bus_creds &creds = call->creds;
        creds.mask =
            capability == UNKNOWN ? 0 : CV_BUS_CREDS_UID | CV_BUS_CREDS_EUID | CV_BUS_CREDS_EFFECTIVE_CAPS;
        // The socket's user id is set as well, since it is what remains to judge by when the
        // message has no credentials.
        creds.uid = creds.euid = bus->ucred.uid = sender;
        creds.capability = sets;
        // Changes the real user id alone. The effective and saved ones stay 0, and without them
        // the way back to root below would be closed.
        ASSERT_EQ(setresuid(own, 0, 0), 0);
        EXPECT_EQ(cv_bus_query_sender_privilege(call.get(), asked), verdict)
            << own << " " << sender << " " << capability << " " << asked;
        ASSERT_EQ(setresuid(0, 0, 0), 0);
        creds.augmented = CV_BUS_CREDS_EUID; // read from /proc: no ground for a decision
        // The own user id is 0 again at this point. With message credentials the doubtful user id
        // is refused as -EPERM; without them the socket's id decides, and just root passes.
        EXPECT_EQ(cv_bus_query_sender_privilege(call.get(), -1), creds.mask ? -EPERM : sender == 0) << sender;
        creds.augmented = 0;
    }
    // The pointer still leads to an array of the last round, which is gone, and must be cleared
    // before the message is released.
    call->creds.capability = nullptr;
}

} // namespace
