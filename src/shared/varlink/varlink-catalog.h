/*
 * Lets other code refer to constant tables by address, to offer an interface or to build a further
 * description from shared parts. The objects behind these names are longer than their declared
 * types, because their fields or symbols follow the head. Use them only through pointers: a copy
 * or a sizeof would miss what follows.
 */
#pragma once
// The descriptions of the interfaces that the system's own daemons offer.
#include "shared/varlink/varlink-schema.h"

CV_API_BEGIN
extern const VarlinkInterface vl_interface_io_corvane; // every server offers this one and the next
extern const VarlinkInterface vl_interface_org_varlink_service;
extern const VarlinkInterface vl_interface_io_corvane_service;
extern const VarlinkInterface vl_interface_io_corvane_UserDatabase;
extern const VarlinkInterface vl_interface_io_corvane_ManagedOOM;
extern const VarlinkInterface vl_interface_io_corvane_oom;
extern const VarlinkInterface vl_interface_io_corvane_Journal;
extern const VarlinkInterface vl_interface_io_corvane_PCRExtend;
extern const VarlinkInterface vl_interface_io_corvane_sysext;
extern const VarlinkInterface vl_interface_io_corvane_Resolve;
extern const VarlinkInterface vl_interface_io_corvane_Resolve_Monitor;

// Parts that other descriptions use, too.
extern const VarlinkSymbol vl_type_ControlGroup;
// A description that uses one of these should list the types inside it as well; ResourceRecord,
// for instance, brings in ResourceKey.
extern const VarlinkSymbol vl_type_ResourceKey;
extern const VarlinkSymbol vl_type_ResourceRecord;
extern const VarlinkSymbol vl_type_ResourceRecordArray;
extern const VarlinkSymbol vl_type_Answer;
extern const VarlinkSymbol vl_type_CacheEntry;
extern const VarlinkSymbol vl_type_ScopeCache;
extern const VarlinkSymbol vl_type_TransactionStatistics;
extern const VarlinkSymbol vl_type_CacheStatistics;
extern const VarlinkSymbol vl_type_DnssecStatistics;
extern const VarlinkSymbol vl_type_ServerState;
extern const VarlinkSymbol vl_method_SubscribeQueryResults;
extern const VarlinkSymbol vl_method_DumpCache;
extern const VarlinkSymbol vl_method_DumpServerState;
extern const VarlinkSymbol vl_method_DumpStatistics;
extern const VarlinkSymbol vl_method_ResetStatistics;
CV_API_END
