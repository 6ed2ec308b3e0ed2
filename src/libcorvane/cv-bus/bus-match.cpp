#include "libcorvane/cv-bus/bus-match.h"

#include "basic/text/text-builder.h"
#include "libcorvane/cv-bus/bus-names.h"
#include "libcorvane/cv-bus/bus-slot.h"

#include <stdlib.h>

// ---- Keys ----

struct MatchKey {
    const char *name;
    int type;
};
static constexpr MatchKey match_keys[] = {
    {"root", BUS_MATCH_ROOT},           {"value", BUS_MATCH_VALUE},
    {"leaf", BUS_MATCH_LEAF},           {"sender", BUS_MATCH_SENDER},
    {"type", BUS_MATCH_MESSAGE_TYPE},   {"destination", BUS_MATCH_DESTINATION},
    {"interface", BUS_MATCH_INTERFACE}, {"member", BUS_MATCH_MEMBER},
    {"path", BUS_MATCH_PATH},           {"path_namespace", BUS_MATCH_PATH_NAMESPACE},
};
// What can follow "arg" and a number.
static constexpr MatchKey argument_keys[] = {
    {"", BUS_MATCH_ARG},
    {"path", BUS_MATCH_ARG_PATH},
    {"namespace", BUS_MATCH_ARG_NAMESPACE},
    {"has", BUS_MATCH_ARG_HAS},
};

const char *bus_match_node_type_to_string(int type, char *buffer, size_t size) {
    if (type < 0 || type >= _BUS_MATCH_NODE_TYPE_MAX)
        return nullptr;
    if (type < BUS_MATCH_ARG)
        return match_keys[type].name;
    const int kind = (type - BUS_MATCH_ARG) / 64;
    return snprintf_ok(buffer, size, "arg%i%s", (type - BUS_MATCH_ARG) % 64, argument_keys[kind].name);
}

static bool is_key(const char *key, size_t length, const char *name) {
    return strlen(name) == length && memcmp(key, name, length) == 0;
}

int bus_match_node_type_from_string(const char *key, size_t length) {
    for (const auto &[name, type] : match_keys)
        if (BUS_MATCH_IS_COMPARE(type) && is_key(key, length, name))
            return type;
    if (length < 4 || memcmp(key, "arg", 3) != 0 || !is_digit(key[3]))
        return -EINVAL;
    int number = key[3] - '0';
    size_t end = 4;
    if (number > 0 && length > 4 && is_digit(key[4])) {
        number = number * 10 + (key[4] - '0');
        end = 5;
    }
    if (number > 63)
        return -EINVAL;
    for (const auto &[name, type] : argument_keys)
        if (is_key(key + end, length - end, name))
            return type + number;
    return -EINVAL;
}

// ---- Rules ----

void bus_match_parse_free(BusMatchComponent *components, unsigned n) {
    for (unsigned i = 0; i < n; ++i)
        free(components[i].value_str);
    free(components);
}

struct ParsedRule {
    BusMatchComponent *components = nullptr;
    size_t n = 0;

    ~ParsedRule() { bus_match_parse_free(components, static_cast<unsigned>(n)); }
};

// A backslash takes the meaning from the character behind it.
static int parse_value(const char **at, char **ret) {
    const bool quoted = **at == '\'';
    *at += quoted;
    TextBuilder value;
    for (bool escaped = false;; ++*at) {
        const char c = **at;
        if (!c) {
            if (quoted)
                return -EINVAL;
            break;
        }
        if (!escaped) {
            if (c == '\\') {
                escaped = true;
                continue;
            }
            if (c == (quoted ? '\'' : ','))
                break;
        }
        TRY(value.add(&c, 1));
        escaped = false;
    }
    *at += quoted;
    *ret = value.release();
    return *ret ? 0 : -ENOMEM;
}

static int compare_components(const void *a, const void *b) {
    return static_cast<const BusMatchComponent *>(a)->type - static_cast<const BusMatchComponent *>(b)->type;
}

int bus_match_parse(const char *match, BusMatchComponent **ret, unsigned *ret_n) {
    ParsedRule rule;
    for (const char *at = match; *at;) {
        at += strspn(at, " ");
        const char *equals = strchr(at, '=');
        if (!equals)
            return -EINVAL;
        BusMatchComponent component{
            TRY(bus_match_node_type_from_string(at, static_cast<size_t>(equals - at))), 0, nullptr};
        at = equals + 1;
        TRY(parse_value(&at, &component.value_str));
        if (!greedy_append(rule.components, rule.n, component)) {
            free(component.value_str);
            return -ENOMEM;
        }
        if (component.type == BUS_MATCH_MESSAGE_TYPE) {
            BusMatchComponent &type = rule.components[rule.n - 1];
            TRY(bus_message_type_from_string(type.value_str, &type.value_u8));
            free(type.value_str);
            type.value_str = nullptr;
        }
        if (!*at)
            break;
        if (*at++ != ',')
            return -EINVAL;
    }
    if (rule.n > 1)
        qsort(rule.components, rule.n, sizeof *rule.components, compare_components);
    for (size_t i = 1; i < rule.n; ++i)
        if (rule.components[i].type == rule.components[i - 1].type)
            return -EINVAL;
    *ret = rule.components;
    *ret_n = static_cast<unsigned>(rule.n);
    rule.components = nullptr;
    rule.n = 0;
    return 0;
}

BusMatchScope bus_match_get_scope(const BusMatchComponent *components, unsigned n) {
    bool from_driver = false;
    for (unsigned i = 0; i < n; ++i) {
        const BusMatchComponent &c = components[i];
        if ((IN_SET(c.type, BUS_MATCH_SENDER, BUS_MATCH_INTERFACE) && streq(c.value_str, BUS_LOCAL_NAME)) ||
            (c.type == BUS_MATCH_PATH && streq(c.value_str, BUS_LOCAL_PATH)))
            return BUS_MATCH_LOCAL;
        from_driver |= c.type == BUS_MATCH_SENDER && streq(c.value_str, BUS_DRIVER_NAME);
    }
    return from_driver ? BUS_MATCH_DRIVER : BUS_MATCH_GENERIC;
}

char *bus_match_to_string(const BusMatchComponent *components, unsigned n) {
    TextBuilder text;
    for (unsigned i = 0; i < n; ++i) {
        const BusMatchComponent &c = components[i];
        char buffer[32];
        const char *value = c.value_str ? c.value_str : bus_message_type_to_string(c.value_u8);
        for (const char *piece : {i ? "," : "", bus_match_node_type_to_string(c.type, buffer, sizeof buffer),
                                  "='", or_empty(value), "'"})
            if (text.add(piece) < 0)
                return nullptr;
    }
    return text.release();
}

// ---- The tree ----

static bool is_hashed(int type) {
    return IN_SET(type, BUS_MATCH_MESSAGE_TYPE, BUS_MATCH_DESTINATION, BUS_MATCH_INTERFACE, BUS_MATCH_MEMBER,
                  BUS_MATCH_PATH) ||
           (type >= BUS_MATCH_ARG && type < BUS_MATCH_ARG_PATH) ||
           (type >= BUS_MATCH_ARG_HAS && type < _BUS_MATCH_NODE_TYPE_MAX);
}

static const void *value_key(int compare_type, uint8_t number, const char *text) {
    return compare_type == BUS_MATCH_MESSAGE_TYPE ? number_pointer(number) : text;
}

static BusMatchNode *add_node(BusMatchNode *parent, int type) {
    auto *node = allocate_zeroed<BusMatchNode>();
    if (node) {
        node->type = type;
        node->parent = parent;
        list_prepend<&BusMatchNode::siblings>(parent->child, node);
    }
    return node;
}

static void free_node(BusMatchNode *node) {
    if (node->parent) {
        BusMatchNode *parent = node->parent;
        const bool in_table = node->type == BUS_MATCH_VALUE && is_hashed(parent->type);
        if (in_table)
            hashmap_remove(parent->compare.children,
                           value_key(parent->type, node->value.u8, node->value.str));
        else
            list_remove<&BusMatchNode::siblings>(parent->child, node);
    }
    free(node->value.str);
    hashmap_free(node->compare.children);
    if (node->type != BUS_MATCH_ROOT)
        free(node);
}

void bus_match_free(BusMatchNode *node) {
    if (!node)
        return;
    while (auto *value = hashmap_first<BusMatchNode>(node->compare.children))
        bus_match_free(value);
    while (node->child)
        bus_match_free(node->child);
    free_node(node);
}

// Takes away what no rule uses any more, from the bottom up.
static void prune(BusMatchNode *node) {
    while (node && node->type != BUS_MATCH_ROOT && !node->child && hashmap_isempty(node->compare.children)) {
        BusMatchNode *parent = node->parent;
        free_node(node);
        node = parent;
    }
}

static BusMatchNode *find_compare_node(BusMatchNode *where, int type) {
    for (BusMatchNode *child : each_in_list<&BusMatchNode::siblings>(where->child))
        if (child->type == type)
            return child;
    return nullptr;
}

static BusMatchNode *find_value_node(BusMatchNode *compare, const BusMatchComponent &component) {
    if (is_hashed(compare->type))
        return hashmap_get<BusMatchNode>(compare->compare.children,
                                         value_key(compare->type, component.value_u8, component.value_str));
    for (BusMatchNode *value : each_in_list<&BusMatchNode::siblings>(compare->child))
        if (streq(value->value.str, component.value_str))
            return value;
    return nullptr;
}

static int add_value_node(BusMatchNode *compare, const BusMatchComponent &component, BusMatchNode **ret) {
    OwnedString text;
    if (component.value_str)
        text = TRY_NEW(copy_text(component.value_str));
    BusMatchNode *node;
    if (is_hashed(compare->type)) {
        node = allocate_zeroed<BusMatchNode>();
        if (!node)
            return -ENOMEM;
        const hash_ops *ops = compare->type == BUS_MATCH_MESSAGE_TYPE ? &trivial_hash_ops : &string_hash_ops;
        const int r = hashmap_ensure_put(&compare->compare.children, ops,
                                         value_key(compare->type, component.value_u8, text.get()), node);
        if (r < 0) {
            free(node);
            return r;
        }
        node->type = BUS_MATCH_VALUE;
        node->parent = compare;
    } else {
        node = add_node(compare, BUS_MATCH_VALUE);
        if (!node)
            return -ENOMEM;
    }
    node->value.u8 = component.value_u8;
    node->value.str = text.release();
    *ret = node;
    return 0;
}

int bus_match_add(BusMatchNode *root, BusMatchComponent *components, unsigned n, BusMatchCallback *callback) {
    BusMatchNode *at = root;
    for (unsigned i = 0; i < n; ++i) {
        BusMatchNode *compare = find_compare_node(at, components[i].type);
        if (!compare)
            compare = add_node(at, components[i].type);
        BusMatchNode *value = compare ? find_value_node(compare, components[i]) : nullptr;
        const int r = !compare ? -ENOMEM : value ? 0 : add_value_node(compare, components[i], &value);
        if (r < 0) {
            prune(compare ? compare : at);
            return r;
        }
        at = value;
    }
    BusMatchNode *leaf = add_node(at, BUS_MATCH_LEAF);
    if (!leaf) {
        prune(at);
        return -ENOMEM;
    }
    leaf->callback = callback;
    callback->match_node = leaf;
    return 1;
}

int bus_match_remove(BusMatchNode *, BusMatchCallback *callback) {
    BusMatchNode *leaf = callback->match_node;
    if (!leaf)
        return 0;
    callback->match_node = nullptr;
    BusMatchNode *parent = leaf->parent;
    free_node(leaf);
    prune(parent);
    return 1;
}

// ---- Running a message ----

// A value of the rule against the text in the message; both forms of names of senders need the message
// itself.
static bool sender_matches(const char *rule, cv_bus_message *m) {
    if (streq(rule, m->sender))
        return true;
    // The names of the bus itself belong to nobody else. Any client could forge its signals otherwise.
    if (streq_any(rule, BUS_DRIVER_NAME, BUS_LOCAL_NAME))
        return false;
    if (m->creds.mask & CV_BUS_CREDS_WELL_KNOWN_NAMES)
        return strv_contains(m->creds.well_known_names, rule);
    // The broker forwards what a name's owner sent; the message bears only the owner's unique name.
    return *rule != ':' && m->sender && *m->sender == ':';
}

static bool value_matches(int type, const char *rule, const char *text, cv_bus_message *m) {
    if (type == BUS_MATCH_SENDER)
        return sender_matches(rule, m);
    if (type == BUS_MATCH_PATH_NAMESPACE)
        return path_simple_pattern(rule, text);
    return text && (type < BUS_MATCH_ARG_NAMESPACE ? path_complex_pattern(rule, text)
                                                   : namespace_simple_pattern(rule, text));
}

static const char *text_of_message(int type, cv_bus_message *m) {
    switch (type) {
    case BUS_MATCH_DESTINATION:
        return m->destination;
    case BUS_MATCH_INTERFACE:
        return m->interface;
    case BUS_MATCH_MEMBER:
        return m->member;
    case BUS_MATCH_PATH:
    case BUS_MATCH_PATH_NAMESPACE:
        return m->path;
    default: {
        const char *argument = nullptr;
        const auto i = static_cast<unsigned>(type - BUS_MATCH_ARG) % 64;
        return type >= BUS_MATCH_ARG && bus_message_get_arg(m, i, &argument) > 0 ? argument : nullptr;
    }
    }
}

static bool is_modified(const cv_bus *bus) { return bus && bus->match_callbacks_modified; }

static int run_compare(cv_bus *bus, BusMatchNode *node, cv_bus_message *m) {
    if (node->type == BUS_MATCH_MESSAGE_TYPE)
        return bus_match_run(
            bus, hashmap_get<BusMatchNode>(node->compare.children, number_pointer(m->header->type)), m);
    if (node->type >= BUS_MATCH_ARG_HAS) {
        OwnedStrings elements;
        if (bus_message_get_arg_strv(m, static_cast<unsigned>(node->type - BUS_MATCH_ARG_HAS),
                                     Out(elements)) <= 0)
            return 0;
        for (const char *element : each_string(elements)) {
            const int r = bus_match_run(bus, hashmap_get<BusMatchNode>(node->compare.children, element), m);
            if (r != 0 || is_modified(bus))
                return r;
        }
        return 0;
    }
    const char *text = text_of_message(node->type, m);
    if (is_hashed(node->type))
        return text ? bus_match_run(bus, hashmap_get<BusMatchNode>(node->compare.children, text), m) : 0;
    for (BusMatchNode *value = node->child; value; value = value->siblings.next)
        if (value_matches(node->type, value->value.str, text, m)) {
            const int r = bus_match_run(bus, value, m);
            if (r != 0 || is_modified(bus))
                return r;
        }
    return 0;
}

static int run_leaf(cv_bus *bus, BusMatchNode *leaf, cv_bus_message *m) {
    BusMatchCallback *match = leaf->callback;
    if (bus) {
        // Not yet installed, read before it was, or run for this message already.
        if (match->install_slot || m->read_counter <= match->after ||
            match->last_iteration == bus->iteration_counter)
            return 0;
        match->last_iteration = bus->iteration_counter;
    }
    TRY(cv_bus_message_rewind(m, true));
    if (!match->callback)
        return 0;
    cv_bus_slot *slot = slot_of<&cv_bus_slot::match_callback>(match);
    BusError error;
    const int r = bus ? bus_call_handler(bus, slot, match->callback, m, &error)
                      : match->callback(m, slot->userdata, &error);
    return bus_maybe_reply_error(m, r, &error);
}

int bus_match_run(cv_bus *bus, BusMatchNode *node, cv_bus_message *m) {
    if (!node || is_modified(bus))
        return 0;
    // Thousands of rules can hang side by side, so siblings take turns in a loop.
    for (BusMatchNode *child = node->child; child; child = child->siblings.next) {
        const int r = child->type == BUS_MATCH_LEAF ? run_leaf(bus, child, m) : run_compare(bus, child, m);
        if (r != 0 || is_modified(bus)) // the tree may be another one now
            return r;
    }
    return 0;
}

void bus_match_dump(FILE *f, BusMatchNode *node, unsigned level) {
    char buffer[32];
    fprintf(f, "%*s[%s]", static_cast<int>(level * 2), "",
            bus_match_node_type_to_string(node->type, buffer, sizeof buffer));
    if (node->type == BUS_MATCH_VALUE) {
        if (node->parent->type == BUS_MATCH_MESSAGE_TYPE)
            fprintf(f, " <%u>\n", node->value.u8);
        else
            fprintf(f, " <%s>\n", node->value.str);
    } else if (node->type == BUS_MATCH_ROOT)
        fputs(" root\n", f);
    else if (node->type == BUS_MATCH_LEAF)
        fprintf(f, " %p/%p\n", reinterpret_cast<void *>(node->callback->callback),
                slot_of<&cv_bus_slot::match_callback>(node->callback)->userdata);
    else
        fputs("\n", f);
    for (auto *value : values<BusMatchNode>(node->compare.children))
        bus_match_dump(f, value, level + 1);
    for (BusMatchNode *child : each_in_list<&BusMatchNode::siblings>(node->child))
        bus_match_dump(f, child, level + 1);
}
