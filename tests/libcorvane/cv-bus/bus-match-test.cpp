/*
 * Checks match rules in two stages: as text that is parsed into components and printed again, and
 * as a tree on a bus that decides which callbacks see a message. For the second stage the fixture
 * puts signals straight into the client's read queue and lets the pair settle, while the callbacks
 * add their letters to one shared string. A rule stays in force as long as its slot lives, so the
 * tests hold on to the slots they need.
 */
#include "libcorvane/cv-bus/bus-slot.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"

namespace {

struct ParsedRule {
    BusMatchComponent *components = nullptr;
    unsigned n = 0;
    // Declared last on purpose: members are initialised in this order, so the parser writes to
    // components and n after their defaults are set. Placed first, its output would be overwritten
    // with null and 0.
    int result;

    explicit ParsedRule(const char *rule) : result(bus_match_parse(rule, &components, &n)) {}
    // The destructor frees the components, so a copy would free them twice.
    ParsedRule(const ParsedRule &) = delete;
    ~ParsedRule() { bus_match_parse_free(components, n); }
    std::string text() const {
        const OwnedString text(bus_match_to_string(components, n));
        return text.get();
    }
};

TEST(BusMatch, Rules) {
    // The expected text follows the order of the parsed components, not that of the input:
    // interface before type comes out as type before interface. Two rules that differ only in
    // order thus end up the same.
    const struct {
        const char *rule, *result; // NULL: refused
        BusMatchScope scope = BUS_MATCH_GENERIC;
    } cases[] = {
        {"", ""},
        {"interface='a.b',type='signal'", "type='signal',interface='a.b'"},
        {"type='signal', sender='x.y',", "sender='x.y',type='signal'"},
        {"member='a\\'b'", "member='a'b'"},
        {"member=a\\,b", "member='a,b'"},
        {"arg63='x',arg0has='y',arg5path='/',arg5namespace='z'",
         "arg63='x',arg5path='/',arg5namespace='z',arg0has='y'"},
        {"sender='org.freedesktop.DBus'", "sender='org.freedesktop.DBus'", BUS_MATCH_DRIVER},
        {"path='/org/freedesktop/DBus/Local'", "path='/org/freedesktop/DBus/Local'", BUS_MATCH_LOCAL},
        {"type='signal',,member='X'", nullptr},
        {"type = 'signal'", nullptr},
        {"type='signals'", nullptr},
        {"member='ab", nullptr},
        {"member='ab\\", nullptr},
        {"member='a'b", nullptr},
        {"type='signal',type='error'", nullptr},
        {"Sender='a'", nullptr},
        {"root='a'", nullptr},
        {"arg64='x'", nullptr},
        {"arg05='x'", nullptr},
        {"arg1x='x'", nullptr},
        {"member", nullptr},
    };
    for (const auto &[rule, result, scope] : cases) {
        const ParsedRule parsed(rule);
        EXPECT_EQ(parsed.result, result ? 0 : -EINVAL) << rule;
        if (result) {
            EXPECT_EQ(parsed.text(), result);
            EXPECT_EQ(bus_match_get_scope(parsed.components, parsed.n), scope) << rule;
        }
    }
}

class MatchTree : public testing::Test {
protected:
    BusPair pair;
    // Borrowed from the pair, which has to be declared first because this initialiser uses it.
    cv_bus *bus = pair.client.get();
    std::string ran;

    // A rule with a letter that is noted when it runs.
    struct Rule {
        std::string *ran;
        char letter;
    };
    // The matches keep raw pointers to these rules as userdata. Holding each by unique_ptr keeps
    // its address fixed when the vector grows.
    std::vector<std::unique_ptr<Rule>> rules;
    OwnedSlot add(const char *match, char letter) {
        rules.push_back(std::make_unique<Rule>(Rule{&ran, letter}));
        OwnedSlot slot;
        EXPECT_EQ(cv_bus_add_match(bus, Out(slot), match, note, rules.back().get()), 0) << match;
        return slot;
    }
    static int note(cv_bus_message *, void *userdata, cv_bus_error *) {
        const auto *rule = static_cast<Rule *>(userdata);
        *rule->ran += rule->letter;
        return 0;
    }
    // Takes an unsealed message and can use it once, since a second seal is refused. The message
    // gets the next read counter, as dispatch works on received messages, and goes into the queue
    // without crossing the socket. The letters are sorted so that the order in which the tree is
    // walked does not matter.
    std::string run(cv_bus_message *m) {
        ran.clear();
        EXPECT_EQ(cv_bus_message_seal(m, 1, 0), 0);
        m->read_counter = ++bus->read_counter;
        EXPECT_EQ(cv_bus_enqueue_for_read(bus, m), 0);
        pair.settle();
        std::sort(ran.begin(), ran.end());
        return ran;
    }
    // Without types an empty signature is appended and the null arguments behind it are not read;
    // with "s" only the first one is.
    OwnedMessage signal(const char *path, const char *member, const char *types = nullptr,
                        const char *a = nullptr, const char *b = nullptr) {
        OwnedMessage m;
        EXPECT_EQ(cv_bus_message_new_signal(bus, Out(m), path, "a.b", member), 0);
        EXPECT_EQ(cv_bus_message_append(m.get(), types ? types : "", a, b), 1);
        return m;
    }
};

TEST_F(MatchTree, WhatEachRuleTakes) {
    const OwnedSlot slots[] = {
        add("", 'a'),
        add("type='signal',member='M'", 'b'),
        add("type='method_call'", 'c'),
        add("path_namespace='/x'", 'd'),
        add("arg0='one'", 'e'),
        add("arg1='two'", 'f'),
        add("arg0namespace='org.x'", 'g'),
        add("arg0path='/aa/'", 'h'),
        add("member='M',type='signal'", 'i'),
    };
    // A namespace takes the path itself as well as those below it. The signal has no arguments, so
    // the rules e to h stay silent, and c waits for a method call.
    EXPECT_EQ(run(signal("/x", "M").get()), "abdi");
    EXPECT_EQ(run(signal("/x/y", "N").get()), "ad");
    // "/xy" begins with "/x" but is not below it, so d is missing. The same boundary, at a dot,
    // keeps "org.xy" out of "org.x" further down.
    EXPECT_EQ(run(signal("/xy", "N", "ss", "one", "two").get()), "aef");
    EXPECT_EQ(run(signal("/", "N", "s", "org.x.y").get()), "ag");
    EXPECT_EQ(run(signal("/", "N", "s", "org.xy").get()), "a");
    EXPECT_EQ(run(signal("/", "N", "s", "/aa/bb").get()), "ah");
    const OwnedSlot has = add("arg0has='two'", 'j');
    // The first argument is an array that contains "one" and "two". arg0has looks inside it, while
    // arg0='one' wants a plain string, so e does not run.
    OwnedMessage m = signal("/", "N");
    EXPECT_EQ(cv_bus_message_append(m.get(), "asu", 2u, "one", "two", 3u), 1);
    EXPECT_EQ(run(m.get()), "aj");
    OwnedMessage number = signal("/", "N");
    EXPECT_EQ(cv_bus_message_append(number.get(), "us", 3u, "two"), 1);
    EXPECT_EQ(run(number.get()), "a"); // arguments behind a number are out of sight
}

// Any client can send a signal that looks like the broker's. Only its sender tells.
TEST_F(MatchTree, NobodySpeaksForTheBroker) {
    const OwnedSlot driver = add("sender='org.freedesktop.DBus'", 'a'),
                    service = add("sender='org.example.Service'", 'b'), other = add("sender=':1.8'", 'c');
    OwnedMessage forged = signal("/org/freedesktop/DBus", "NameOwnerChanged"), real = signal("/", "N");
    EXPECT_EQ(cv_bus_message_set_sender(forged.get(), ":1.7"), 0);
    // Path and member imitate the broker, but the sender ":1.7" rules out a. It also differs from
    // ":1.8". A unique name cannot tell whether its owner also holds org.example.Service, so b
    // lets the message through.
    EXPECT_EQ(run(forged.get()), "b");
    bus_message_set_sender_driver(bus, real.get());
    EXPECT_EQ(run(real.get()), "a");
}

TEST_F(MatchTree, ThousandsOfRulesAndChangesOnTheWay) {
    std::vector<OwnedSlot> slots;
    // Half of the rules differ in their value and half are identical. Of the first kind only
    // number 77 runs, of the second all 20000 do.
    for (int i = 0; i < 20000; ++i) {
        slots.push_back(add(("arg0='" + std::to_string(i) + "'").c_str(), 'a'));
        slots.push_back(add("member='M'", 'b'));
    }
    EXPECT_EQ(run(signal("/", "M", "s", "77").get()), "a" + std::string(20000, 'b'));

    // A rule that ends itself while it runs, before the others have had their turn.
    static OwnedSlot last;
    EXPECT_EQ(cv_bus_add_match(
                  bus, Out(last), "member='M'",
                  [](cv_bus_message *, void *, cv_bus_error *) {
                      last.reset();
                      return 0;
                  },
                  nullptr),
              0);
    // The message has no argument, so the arg0 rules are silent. The 20000 others must still run
    // although one of their neighbours was removed during the walk.
    EXPECT_EQ(run(signal("/", "M").get()), std::string(20000, 'b'));
    EXPECT_FALSE(last);
    slots.clear();
    // Releasing the last slot of a rule must also remove the inner nodes that led to it, or the
    // tree would keep growing.
    EXPECT_EQ(bus->match_callbacks.child, nullptr);
}

} // namespace
