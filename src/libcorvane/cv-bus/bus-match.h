#pragma once
// Match rules, such as type='signal',member='NameOwnerChanged', and the tree of them that each message runs
// through: rules that begin alike share its branches, and exact values are found by hash.
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "libcorvane/cv-bus/cv-bus.h"

enum BusMatchNodeType : int {
    BUS_MATCH_ROOT,
    BUS_MATCH_VALUE,
    BUS_MATCH_LEAF,

    // What a rule can compare; rules are sorted by these numbers.
    BUS_MATCH_SENDER,
    BUS_MATCH_MESSAGE_TYPE,
    BUS_MATCH_DESTINATION,
    BUS_MATCH_INTERFACE,
    BUS_MATCH_MEMBER,
    BUS_MATCH_PATH,
    BUS_MATCH_PATH_NAMESPACE,
    BUS_MATCH_ARG,
    BUS_MATCH_ARG_PATH = BUS_MATCH_ARG + 64,
    BUS_MATCH_ARG_NAMESPACE = BUS_MATCH_ARG_PATH + 64,
    BUS_MATCH_ARG_HAS = BUS_MATCH_ARG_NAMESPACE + 64,
    _BUS_MATCH_NODE_TYPE_MAX = BUS_MATCH_ARG_HAS + 64,
};
static_assert(_BUS_MATCH_NODE_TYPE_MAX == 266);

constexpr bool BUS_MATCH_IS_COMPARE(int type) {
    return type >= BUS_MATCH_SENDER && type < _BUS_MATCH_NODE_TYPE_MAX;
}

// What a rule can match at most.
enum BusMatchScope {
    BUS_MATCH_GENERIC,
    BUS_MATCH_LOCAL,  // messages that the library makes up itself
    BUS_MATCH_DRIVER, // those of the broker
};

struct BusMatchComponent {
    int type;
    uint8_t value_u8; // for BUS_MATCH_MESSAGE_TYPE, where value_str is NULL
    char *value_str;
};

struct BusMatchCallback;

// A rule is a way from the root to a leaf: compare nodes and the value nodes below them take turns.
struct BusMatchNode {
    int type;
    BusMatchNode *parent;
    ListLinks<BusMatchNode> siblings;
    BusMatchNode *child;

    struct {
        char *str;
        uint8_t u8;
    } value;
    BusMatchCallback *callback; // of a leaf
    struct {
        Hashmap *children; // by value, for exact comparisons; the others list their values in child
    } compare;
};

struct BusMatchCallback {
    cv_bus_message_handler callback, install_callback;
    cv_bus_slot *install_slot; // while the broker hasn't answered yet
    unsigned last_iteration;
    uint64_t after; // messages read up to this one came before the rule was installed
    char *match_string;
    BusMatchNode *match_node;
};

CV_API_BEGIN
int bus_match_parse(const char *match, BusMatchComponent **ret, unsigned *ret_n);
void bus_match_parse_free(BusMatchComponent *components, unsigned n);
BusMatchScope bus_match_get_scope(const BusMatchComponent *components, unsigned n);
char *bus_match_to_string(const BusMatchComponent *components, unsigned n);

int bus_match_add(BusMatchNode *root, BusMatchComponent *components, unsigned n, BusMatchCallback *callback);
int bus_match_remove(BusMatchNode *root, BusMatchCallback *callback);
int bus_match_run(cv_bus *bus, BusMatchNode *node, cv_bus_message *m);
void bus_match_free(BusMatchNode *node);
void bus_match_dump(FILE *f, BusMatchNode *node, unsigned level);

const char *bus_match_node_type_to_string(int type, char *buffer, size_t size);
int bus_match_node_type_from_string(const char *key, size_t length);

int bus_add_match_full(cv_bus *bus, cv_bus_slot **ret_slot, bool asynchronous, const char *match,
                       cv_bus_message_handler callback, cv_bus_message_handler install_callback,
                       void *userdata, uint64_t timeout_usec);
int bus_add_match_internal(cv_bus *bus, const char *match, uint64_t timeout_usec, uint64_t *ret_counter);
int bus_add_match_internal_async(cv_bus *bus, cv_bus_slot **ret_slot, const char *match,
                                 cv_bus_message_handler callback, void *userdata, uint64_t timeout_usec);
int bus_remove_match_internal(cv_bus *bus, const char *match);
CV_API_END
