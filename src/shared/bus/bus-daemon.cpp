/*
 * Lets a daemon leave the bus without dropping calls, and answers requests for its memory
 * statistics. The idle loop waits for a quiet period, then asks the broker to take the name back
 * and keeps running. The broker's signal that the name has no owner any more reaches
 * name_given_up(), which ends the loop. The memory part stands apart: one match, one handler.
 */
#include "shared/bus/bus-daemon.h"

#include "basic/files/memory-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-stream.h"
#include "fundamental/result.h"
#include "libcorvane/cv-daemon/readiness-message.h"
#include "shared/bus/bus-locators.h"

#include <malloc.h>

// Runs when the broker reports the name as free. The userdata is the event loop, as passed by
// bus_async_unregister_and_exit().
static int name_given_up(cv_bus_message *m, void *userdata, cv_bus_error *) {
    cv_bus_close(cv_bus_message_get_bus(m));
    (void) cv_event_exit(static_cast<cv_event *>(userdata), 0);
    return 1;
}

int bus_async_unregister_and_exit(cv_event *event, cv_bus *bus, const char *name) {
    check(event);
    check(bus);
    check(name);
    const char *own_name;
    TRY(cv_bus_get_unique_name(bus, &own_name));
    // In NameOwnerChanged arg0 is the name, arg1 the old owner and arg2 the new one. With the
    // unique name ":1.5" the match fires when the name passes from ":1.5" to nobody.
    const OwnedString match = TRY_NEW(strjoin("sender='org.freedesktop.DBus',"
                                              "type='signal',"
                                              "interface='org.freedesktop.DBus',"
                                              "member='NameOwnerChanged',"
                                              "path='/org/freedesktop/DBus',"
                                              "arg0='",
                                              name, "',arg1='", own_name, "',arg2=''"));
    // The match must be requested before the release, or the signal could pass unseen and the loop
    // would never end.
    TRY(cv_bus_add_match_async(bus, nullptr, match.get(), name_given_up, nullptr, event));
    TRY(cv_bus_release_name_async(bus, nullptr, name, nullptr, nullptr));
    return 0;
}

int bus_event_loop_with_idle(cv_event *event, cv_bus *bus, const char *name, usec_t timeout,
                             bus_idle_check check_idle, void *userdata) {
    check(event);
    check(bus);
    check(name);
    bool exiting = false;
    while (TRY(cv_event_get_state(event)) != CV_EVENT_FINISHED) {
        const bool idle = !check_idle || check_idle(userdata);
        // Each handled event starts the full timeout anew: with 30 s, an event after 29 s means
        // another 30 s of waiting. A busy daemon waits without limit, as only an event can make it
        // idle, and so does one that waits for the broker's signal.
        const int handled = TRY(cv_event_run(event, exiting || !idle ? USEC_INFINITY : timeout));
        if (handled > 0 || exiting || !idle)
            continue;
        // Whoever started us may start us again from here on.
        (void) cv_notify(false, "STOPPING=1");
        TRY(bus_async_unregister_and_exit(event, bus, name));
        // Keeps the name from being released twice. The loop goes on, so calls that are already on
        // their way still get handled.
        exiting = true;
    }
    int code;
    TRY(cv_event_get_exit_code(event, &code));
    return code;
}

static int answer_malloc_info(cv_bus_message *m, void *, cv_bus_error *) {
    MemStream stream;
    FILE *f = TRY_NEW(memstream_init(&stream));
    if (malloc_info(0, f) < 0)
        return -errno;
    OwnedString text;
    size_t size;
    TRY(memstream_finalize(&stream, Out(text), &size));
    // The statistics travel in a sealed memory file; the reply holds just its descriptor, type
    // "h".
    const OwnedFd fd(TRY(memfd_new_and_seal("malloc-info", text.get(), size)));
    TRY(cv_bus_reply_method_return(m, "h", fd.get()));
    return 1;
}

int bus_register_malloc_status(cv_bus *bus, const char *destination) {
    check(bus);
    check(!is_empty(destination));
    const OwnedString match = TRY_NEW(strjoin("type='method_call',"
                                              "interface='org.freedesktop.MemoryAllocation1',"
                                              "path='/org/freedesktop/MemoryAllocation1',"
                                              "destination='",
                                              destination, "',member='GetMallocInfo'"));
    // A broker may refuse to pass on calls that weren't meant for us. We need only our own.
    const int r = cv_bus_add_match_async(bus, nullptr, match.get(), answer_malloc_info,
                                         dummy_install_callback, nullptr);
    // Catches only a failure to send the request. The broker's answer comes later and is ignored
    // by dummy_install_callback().
    if (r < 0)
        return log_debug_errno(
            r, "Failed to subscribe to GetMallocInfo() calls on MemoryAllocation1 interface: %m");
    return 0;
}
