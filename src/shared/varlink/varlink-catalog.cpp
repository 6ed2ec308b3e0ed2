// The objects that varlink-catalog.h declares. Each is defined with room for exactly its own fields or
// symbols, so it has a longer type here than others see, and this source doesn't include that header.
#include "shared/varlink/varlink-schema.h"

#include <stddef.h>

// A constant at namespace scope would be local to this source; extern "C" gives it external
// linkage and an unmangled name, so the linker can match it to a declaration of another type.
// Nothing compares the two, so a name that is misspelt here only shows up when a user fails to
// link. constexpr has the whole table built at compile time, so it is ready before any constructor
// runs.
#define EXPORTED extern "C" [[gnu::visibility("default")]] constexpr auto

namespace {

// One description with its n fields behind it. The head must stay first: the address of the object
// is then also the address of its VarlinkSymbol, which is what other sources take it for. The
// extra element is an empty field that ends the list, so even a symbol without fields, such as
// Ping, has one.
template <size_t n> struct Symbol {
    VarlinkSymbol head;
    VarlinkField fields[n + 1];
};

// Holds pointers to its symbols and not copies, so one symbol can belong to several interfaces, as
// vl_type_ControlGroup does. The extra element is the null pointer that ends the list.
template <size_t n> struct Interface {
    VarlinkInterface head;
    const VarlinkSymbol *symbols[n + 1];
};

// What a field can hold, kept apart from the field's name and direction. It exists only while the
// tables are being built: field() takes it to pieces, and no table contains one.
struct Type {
    VarlinkFieldType type;
    VarlinkFieldFlags flags = {};
    const VarlinkSymbol *symbol = nullptr;

    // Both constructors are left implicit, so that an elementary constant or a whole Symbol can
    // stand wherever a Type is wanted.
    constexpr Type(VarlinkFieldType elementary) : type(elementary) {}
    // Keeps the address of the symbol's head, so the symbol must be a static object defined
    // further up. In optional(ImageClass), ImageClass first turns into a named Type that points to
    // it, and then gets the nullable flag.
    template <size_t n>
    constexpr Type(const Symbol<n> &named) : type(VARLINK_FIELD_NAMED), symbol(&named.head) {}
};

constexpr Type boolean = VARLINK_FIELD_BOOL, integer = VARLINK_FIELD_INT, text = VARLINK_FIELD_STRING,
               object = VARLINK_FIELD_OBJECT;

// Works on its own copy, so the shared constants such as text stay as they are. Flags add up:
// optional(list(text)) is a string with both the array and the nullable flag. The nesting order
// leaves no trace, so list(optional(text)) would give the same result.
constexpr Type with(Type type, VarlinkFieldFlags flags) {
    type.flags |= flags;
    return type;
}
constexpr Type optional(Type type) { return with(type, VARLINK_FIELD_NULLABLE); }
constexpr Type list(Type type) { return with(type, VARLINK_FIELD_ARRAY); }

// The default direction suits fields of errors, structures and enumerations, which have no input
// or output side. For a named type the symbol's name is stored next to the pointer: field("key",
// vl_type_ResourceKey) gets "ResourceKey", while an elementary type gets null for both.
constexpr VarlinkField field(const char *name, Type type,
                             VarlinkFieldDirection direction = VARLINK_DIR_REGULAR) {
    return {name, type.type, type.flags, direction, type.symbol, type.symbol ? type.symbol->name : nullptr};
}
// A method keeps its parameters and its results in one list, where only the direction tells them
// apart. The same name may therefore occur once on each side, as "flags" does in ResolveHostname.
constexpr VarlinkField in(const char *name, Type type) { return field(name, type, VARLINK_DIR_INPUT); }
constexpr VarlinkField out(const char *name, Type type) { return field(name, type, VARLINK_DIR_OUTPUT); }

template <typename... Fields>
constexpr auto symbol(const char *name, VarlinkSymbolType type, Fields... fields) {
    // The number of arguments sets the size, so no count has to be kept by hand. SetLogLevel
    // passes one field and becomes a Symbol<1> with two elements, the second being the empty one
    // that ends the list.
    return Symbol<sizeof...(Fields)>{{name, type}, {fields..., {}}};
}
template <typename... Fields> constexpr auto method(const char *name, Fields... fields) {
    return symbol(name, VARLINK_METHOD, fields...);
}
template <typename... Fields> constexpr auto error(const char *name, Fields... fields) {
    return symbol(name, VARLINK_ERROR, fields...);
}
template <typename... Fields> constexpr auto type(const char *name, Fields... fields) {
    return symbol(name, VARLINK_STRUCT_TYPE, fields...);
}
// Values are stored as fields that have a name but no data type of their own. ImageClass gets two
// of them, "sysext" and "confext", and then the empty end.
template <typename... Names> constexpr auto enumeration(const char *name, Names... values) {
    return symbol(name, VARLINK_ENUM_TYPE, field(values, VARLINK_ENUM_VALUE)...);
}

// The symbols come by reference because their addresses are kept; with copies the pointers would
// lead to parameters that are gone after the return. Each symbol may have a different n, and
// taking the head gives them all one pointer type.
template <size_t... n> constexpr auto interface(const char *name, const Symbol<n> &...symbols) {
    return Interface<sizeof...(n)>{{name}, {&symbols.head..., nullptr}};
}

// Symbols carry their short name only. Callers put the interface's name and a dot in front, as in
// "io.corvane.service.SetLogLevel".
constexpr auto Disconnected = error("Disconnected");
constexpr auto TimedOut = error("TimedOut");
constexpr auto Protocol = error("Protocol");
constexpr auto System = error("System", field("errno", integer));

} // namespace

// This is an Interface<4> with five pointers, the last one null. The symbols above stay private to
// this source and are reached through this object.
EXPORTED vl_interface_io_corvane = interface("io.corvane", Disconnected, TimedOut, Protocol, System);

namespace {
constexpr auto GetInfo = method("GetInfo", out("vendor", text), out("product", text), out("version", text),
                                out("url", text), out("interfaces", list(text)));
constexpr auto GetInterfaceDescription =
    method("GetInterfaceDescription", in("interface", text), out("description", text));
// The errors about a missing or unusable name send that name back in their one field, so a client
// can tell which one was meant.
constexpr auto InterfaceNotFound = error("InterfaceNotFound", field("interface", text));
constexpr auto MethodNotFound = error("MethodNotFound", field("method", text));
constexpr auto MethodNotImplemented = error("MethodNotImplemented", field("method", text));
constexpr auto InvalidParameter = error("InvalidParameter", field("parameter", text));
constexpr auto PermissionDenied = error("PermissionDenied");
constexpr auto ExpectedMore = error("ExpectedMore");
} // namespace

// Only what is listed here belongs to the description. A new constant above has no effect until it
// is added to this list as well.
EXPORTED vl_interface_org_varlink_service =
    interface("org.varlink.service", GetInfo, GetInterfaceDescription, InterfaceNotFound, MethodNotFound,
              MethodNotImplemented, InvalidParameter, PermissionDenied, ExpectedMore);

namespace {
constexpr auto Ping = method("Ping");
constexpr auto Reload = method("Reload");
// The description can only say that the level is an integer. The permitted range, LOG_EMERG to
// LOG_DEBUG, is checked by varlink_method_set_log_level().
constexpr auto SetLogLevel = method("SetLogLevel", in("level", integer));
} // namespace

EXPORTED vl_interface_io_corvane_service = interface("io.corvane.service", Ping, Reload, SetLogLevel);

namespace {
// Both keys are nullable, so the description admits a call with either, both or neither of them.
// Only "service" has to be given.
constexpr auto GetUserRecord =
    method("GetUserRecord", in("uid", optional(integer)), in("userName", optional(text)), in("service", text),
           out("record", object), out("incomplete", optional(boolean)));
constexpr auto GetGroupRecord =
    method("GetGroupRecord", in("gid", optional(integer)), in("groupName", optional(text)),
           in("service", text), out("record", object), out("incomplete", optional(boolean)));
// Both names appear on each side with different rules: they may be left out of the call, but a
// reply always has the two of them.
constexpr auto GetMemberships =
    method("GetMemberships", in("userName", optional(text)), in("groupName", optional(text)),
           in("service", text), out("userName", text), out("groupName", text));
constexpr auto NoRecordFound = error("NoRecordFound");
constexpr auto BadService = error("BadService");
constexpr auto ServiceNotAvailable = error("ServiceNotAvailable");
// Services send "ConflictingRecordFound". Both names are in use, so that error goes without a description.
constexpr auto ConflictingRecordNotFound = error("ConflictingRecordNotFound");
constexpr auto EnumerationNotSupported = error("EnumerationNotSupported");
} // namespace

EXPORTED vl_interface_io_corvane_UserDatabase =
    interface("io.corvane.UserDatabase", GetUserRecord, GetGroupRecord, GetMemberships, NoRecordFound,
              BadService, ServiceNotAvailable, ConflictingRecordNotFound, EnumerationNotSupported);

// Exported by itself because two interfaces share it, once as a result and once as a parameter. It
// has to be defined before the methods that point to it.
EXPORTED vl_type_ControlGroup = type("ControlGroup", field("mode", text), field("path", text),
                                     field("property", text), field("limit", optional(integer)));

namespace {
constexpr auto SubscribeManagedOOMCGroups =
    method("SubscribeManagedOOMCGroups", out("cgroups", list(vl_type_ControlGroup)));
constexpr auto SubscriptionTaken = error("SubscriptionTaken");
constexpr auto ReportManagedOOMCGroups =
    method("ReportManagedOOMCGroups", in("cgroups", list(vl_type_ControlGroup)));
} // namespace

// The type is listed here and again in the next interface, because a field refers to it by name
// and each description has to explain the names it uses.
EXPORTED vl_interface_io_corvane_ManagedOOM =
    interface("io.corvane.ManagedOOM", SubscribeManagedOOMCGroups, vl_type_ControlGroup, SubscriptionTaken);
EXPORTED vl_interface_io_corvane_oom =
    interface("io.corvane.oom", ReportManagedOOMCGroups, vl_type_ControlGroup);

namespace {
constexpr auto Synchronize = method("Synchronize");
constexpr auto Rotate = method("Rotate");
constexpr auto FlushToVar = method("FlushToVar");
constexpr auto RelinquishVar = method("RelinquishVar");
constexpr auto NotSupportedByNamespaces = error("NotSupportedByNamespaces");
} // namespace

EXPORTED vl_interface_io_corvane_Journal =
    interface("io.corvane.Journal", Synchronize, Rotate, FlushToVar, RelinquishVar, NotSupportedByNamespaces);

namespace {
// Of the three parameters only "pcr" is required. That "text" and "data" are both nullable means
// the description doesn't demand either of them.
constexpr auto Extend =
    method("Extend", in("pcr", integer), in("text", optional(text)), in("data", optional(text)));
} // namespace

EXPORTED vl_interface_io_corvane_PCRExtend = interface("io.corvane.PCRExtend", Extend);

namespace {
// The enumerations come before the methods, since a constexpr table can only use constants that
// are already defined.
constexpr auto ImageClass = enumeration("ImageClass", "sysext", "confext");
constexpr auto ImageType = enumeration("ImageType", "directory", "subvolume", "raw", "block");
constexpr auto Merge = method("Merge", in("class", optional(ImageClass)), in("force", optional(boolean)),
                              in("noReload", optional(boolean)), in("noexec", optional(boolean)));
// Takes neither "force" nor "noexec", unlike Merge and Refresh, whose parameters are the same.
constexpr auto Unmerge =
    method("Unmerge", in("class", optional(ImageClass)), in("noReload", optional(boolean)));
constexpr auto Refresh = method("Refresh", in("class", optional(ImageClass)), in("force", optional(boolean)),
                                in("noReload", optional(boolean)), in("noexec", optional(boolean)));
// The parameter "class" and the result "Class" are two fields whose names differ only in case. The
// first may be left out, the second may not.
constexpr auto List =
    method("List", in("class", optional(ImageClass)), out("Class", ImageClass), out("Type", ImageType),
           out("Name", text), out("Path", optional(text)), out("ReadOnly", boolean),
           out("CreationTimestamp", optional(integer)), out("ModificationTimestamp", optional(integer)),
           out("Usage", optional(integer)), out("UsageExclusive", optional(integer)),
           out("Limit", optional(integer)), out("LimitExclusive", optional(integer)));
constexpr auto NoImagesFound = error("NoImagesFound");
constexpr auto AlreadyMerged = error("AlreadyMerged", field("hierarchy", text));
} // namespace

EXPORTED vl_interface_io_corvane_sysext = interface("io.corvane.sysext", ImageClass, ImageType, Merge,
                                                    Unmerge, Refresh, List, NoImagesFound, AlreadyMerged);

namespace {
// The address is an array of integers and not text, so "family" is needed along with it and isn't
// nullable.
constexpr auto ResolvedAddress = type("ResolvedAddress", field("ifindex", optional(integer)),
                                      field("family", integer), field("address", list(integer)));
constexpr auto ResolvedName = type("ResolvedName", field("ifindex", optional(integer)), field("name", text));
constexpr auto ResolveHostname =
    method("ResolveHostname", in("ifindex", optional(integer)), in("name", text),
           in("family", optional(integer)), in("flags", optional(integer)),
           out("addresses", list(ResolvedAddress)), out("name", text), out("flags", integer));
// The reverse of ResolveHostname: family and address are required here, while there the family may
// be left out.
constexpr auto ResolveAddress = method(
    "ResolveAddress", in("ifindex", optional(integer)), in("family", integer), in("address", list(integer)),
    in("flags", optional(integer)), out("names", list(ResolvedName)), out("flags", integer));
constexpr auto NoNameServers = error("NoNameServers");
constexpr auto NoSuchResourceRecord = error("NoSuchResourceRecord");
constexpr auto QueryTimedOut = error("QueryTimedOut");
constexpr auto MaxAttemptsReached = error("MaxAttemptsReached");
constexpr auto InvalidReply = error("InvalidReply");
constexpr auto QueryAborted = error("QueryAborted");
// Among the errors of this group only this one and DNSError have a field, which holds the detail
// behind the failure.
constexpr auto DNSSECValidationFailed = error("DNSSECValidationFailed", field("result", text));
constexpr auto NoTrustAnchor = error("NoTrustAnchor");
constexpr auto ResourceRecordTypeUnsupported = error("ResourceRecordTypeUnsupported");
constexpr auto NetworkDown = error("NetworkDown");
constexpr auto NoSource = error("NoSource");
constexpr auto StubLoop = error("StubLoop");
constexpr auto DNSError = error("DNSError", field("rcode", integer));
constexpr auto CNAMELoop = error("CNAMELoop");
constexpr auto BadAddressSize = error("BadAddressSize");
} // namespace

EXPORTED vl_interface_io_corvane_Resolve =
    interface("io.corvane.Resolve", ResolveHostname, ResolveAddress, ResolvedAddress, ResolvedName,
              NoNameServers, NoSuchResourceRecord, QueryTimedOut, MaxAttemptsReached, InvalidReply,
              QueryAborted, DNSSECValidationFailed, NoTrustAnchor, ResourceRecordTypeUnsupported, NetworkDown,
              NoSource, StubLoop, DNSError, CNAMELoop, BadAddressSize);

// Stands first because the records, the cache entries and the query results below all point to it.
EXPORTED vl_type_ResourceKey =
    type("ResourceKey", field("class", integer), field("type", integer), field("name", text));
// One type for the data of every kind of record.
EXPORTED vl_type_ResourceRecord = type(
    "ResourceRecord", field("key", vl_type_ResourceKey), field("priority", optional(integer)),
    field("weight", optional(integer)), field("port", optional(integer)), field("name", optional(text)),
    field("cpu", optional(text)), field("os", optional(text)), field("items", optional(list(text))),
    field("address", optional(list(integer))), field("mname", optional(text)), field("rname", optional(text)),
    field("serial", optional(integer)), field("refresh", optional(integer)),
    field("expire", optional(integer)), field("minimum", optional(integer)),
    field("exchange", optional(text)), field("version", optional(integer)), field("size", optional(integer)),
    field("horiz_pre", optional(integer)), field("vert_pre", optional(integer)),
    field("latitude", optional(integer)), field("longitude", optional(integer)),
    field("altitude", optional(integer)), field("keyTag", optional(integer)),
    field("algorithm", optional(integer)), field("digestType", optional(integer)),
    field("digest", optional(text)), field("fptype", optional(integer)), field("fingerprint", optional(text)),
    field("flags", optional(integer)), field("protocol", optional(integer)), field("dnskey", optional(text)),
    field("signer", optional(text)), field("typeCovered", optional(integer)),
    field("labels", optional(integer)), field("originalTtl", optional(integer)),
    field("expiration", optional(integer)), field("inception", optional(integer)),
    field("signature", optional(text)), field("nextDomain", optional(text)),
    field("types", optional(list(integer))), field("iterations", optional(integer)),
    field("salt", optional(text)), field("hash", optional(text)), field("certUsage", optional(integer)),
    field("selector", optional(integer)), field("matchingType", optional(integer)),
    field("data", optional(text)), field("tag", optional(text)), field("value", optional(text)));
// Describes a single element in spite of its name; the array comes from list() in CacheEntry.
// "raw" is always there, while "rr" may be null, so a reader must be able to do without the
// decoded form.
EXPORTED vl_type_ResourceRecordArray =
    type("ResourceRecordArray", field("rr", optional(vl_type_ResourceRecord)), field("raw", text));
EXPORTED vl_type_Answer = type("Answer", field("rr", optional(vl_type_ResourceRecord)), field("raw", text),
                               field("ifindex", optional(integer)));
// "rrs" and "type" are each nullable, so an entry may come without records. The key and "until"
// are always present.
EXPORTED vl_type_CacheEntry = type("CacheEntry", field("key", vl_type_ResourceKey),
                                   field("rrs", optional(list(vl_type_ResourceRecordArray))),
                                   field("type", optional(text)), field("until", integer));
EXPORTED vl_type_ScopeCache = type("ScopeCache", field("protocol", text), field("family", optional(integer)),
                                   field("ifindex", optional(integer)), field("ifname", optional(text)),
                                   field("cache", list(vl_type_CacheEntry)));
EXPORTED vl_type_TransactionStatistics =
    type("TransactionStatistics", field("currentTransactions", integer), field("totalTransactions", integer),
         field("totalTimeouts", integer), field("totalTimeoutsServedStale", integer),
         field("totalFailedResponses", integer), field("totalFailedResponsesServedStale", integer));
EXPORTED vl_type_CacheStatistics =
    type("CacheStatistics", field("size", integer), field("hits", integer), field("misses", integer));
EXPORTED vl_type_DnssecStatistics =
    type("DnssecStatistics", field("secure", integer), field("insecure", integer), field("bogus", integer),
         field("indeterminate", integer));
EXPORTED vl_type_ServerState = type(
    "ServerState", field("Server", text), field("Type", text), field("Interface", optional(text)),
    field("InterfaceIndex", optional(integer)), field("VerifiedFeatureLevel", text),
    field("PossibleFeatureLevel", text), field("DNSSECMode", text), field("DNSSECSupported", boolean),
    field("ReceivedUDPFragmentMax", integer), field("FailedUDPAttempts", integer),
    field("FailedTCPAttempts", integer), field("PacketTruncated", boolean), field("PacketBadOpt", boolean),
    field("PacketRRSIGMissing", boolean), field("PacketInvalid", boolean), field("PacketDoOff", boolean));

// Every result is nullable, so the description allows a reply that carries just some of them, and
// a client has to check each before using it.
EXPORTED vl_method_SubscribeQueryResults =
    method("SubscribeQueryResults", out("ready", optional(boolean)), out("state", optional(text)),
           out("rcode", optional(integer)), out("errno", optional(integer)),
           out("question", optional(list(vl_type_ResourceKey))),
           out("collectedQuestions", optional(list(vl_type_ResourceKey))),
           out("answer", optional(list(vl_type_Answer))));
// The reply nests several levels deep: a ScopeCache holds CacheEntry elements, these hold
// ResourceRecordArray elements, and those a ResourceRecord with its ResourceKey.
EXPORTED vl_method_DumpCache = method("DumpCache", out("dump", list(vl_type_ScopeCache)));
EXPORTED vl_method_DumpServerState = method("DumpServerState", out("dump", list(vl_type_ServerState)));
EXPORTED vl_method_DumpStatistics =
    method("DumpStatistics", out("transactions", vl_type_TransactionStatistics),
           out("cache", vl_type_CacheStatistics), out("dnssec", vl_type_DnssecStatistics));
EXPORTED vl_method_ResetStatistics = method("ResetStatistics");

// Lists the types that the methods use directly and also those found only inside other types, such
// as ResourceRecord. A type added to one of them later has to be added here too.
EXPORTED vl_interface_io_corvane_Resolve_Monitor =
    interface("io.corvane.Resolve.Monitor", vl_method_SubscribeQueryResults, vl_method_DumpCache,
              vl_method_DumpServerState, vl_method_DumpStatistics, vl_method_ResetStatistics,
              vl_type_ResourceKey, vl_type_ResourceRecord, vl_type_ResourceRecordArray, vl_type_Answer,
              vl_type_CacheEntry, vl_type_ScopeCache, vl_type_TransactionStatistics, vl_type_CacheStatistics,
              vl_type_DnssecStatistics, vl_type_ServerState);
