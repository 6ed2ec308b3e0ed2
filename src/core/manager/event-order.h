#pragma once
// The order in which process 1 hears what is new, first to last. Something may be understood only with what
// stands before it: a process's end after the last that it said, a stopped unit after the end of its
// processes.
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-loop.h"

enum class EventOrder : int64_t {
    UsersOfCommands = CV_EVENT_PRIORITY_NORMAL - 11, // and groups, which starting commands have found out
    MountsAndSwaps,                                  // that commands made, which end then
    ControlGroups,
    Notifications,
    OutOfMemory = Notifications,
    ProcessEnds,
    Signals,
    EmptyGroups,
    ExecutedCommands = CV_EVENT_PRIORITY_NORMAL - 3,
    Clock = CV_EVENT_PRIORITY_NORMAL - 1, // that was set: timers see the new time first
    AllOthers = CV_EVENT_PRIORITY_NORMAL,
    // These take turns: who asks without end is in nobody's way.
    Jobs = CV_EVENT_PRIORITY_IDLE,
    Clients = Jobs,
    Connections = Jobs, // to sockets of units
    Paths = Jobs,
    MissingSigns = Jobs, // of life, after all that have come
    LostProcesses = Jobs,
};

// Adds a source with the function of the event loop for its kind, and its arguments. None stays if that
// fails.
template <typename... Parameters, typename... Arguments>
int add_event_source(EventOrder order, const char *description, cv_event_source **ret,
                     int (*add)(cv_event *, cv_event_source **, Parameters...), cv_event *event,
                     Arguments... arguments) {
    OwnedEventSource source;
    TRY(add(event, Out(source), arguments...));
    (void) cv_event_source_set_description(source.get(), description);
    TRY(cv_event_source_set_priority(source.get(), static_cast<int64_t>(order)));
    *ret = source.release();
    return 0;
}
