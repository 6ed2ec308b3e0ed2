/*
 * Queues a signal to its own process and runs the event loop once for each, then checks what
 * sigrtmin18_handler did to the log level, the log target or the trim counter.
 */
#include "shared/process/control-signal.h"

#include "basic/log/log.h"

#include <gtest/gtest.h>

namespace {

TEST(ControlSignal, ObeysQueuedValuesOnly) {
    OwnedEvent loop;
    OwnedEventSource s;
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    int trims = 0;
    TrimHandler handler{[](cv_event_source *, void *userdata) { return ++*static_cast<int *>(userdata), 0; },
                        &trims};
    ASSERT_EQ(cv_event_add_signal(loop.get(), Out(s), (SIGRTMIN + 18) | CV_EVENT_SIGNAL_BLOCK,
                                  sigrtmin18_handler, &handler),
              0);
    const auto queue = [&](int value) {
        EXPECT_EQ(sigqueue(getpid(), SIGRTMIN + 18, {.sival_int = value}), 0);
        EXPECT_EQ(cv_event_run(loop.get(), 0), 1);
    };
    // The log settings belong to the whole process, so they are put back for later tests.
    const OnExit restore([target = log_get_target(), level = log_get_max_level()] {
        log_set_target(target);
        log_set_max_level(level);
    });
    log_set_target(LOG_TARGET_NULL);
    queue(0x107);
    EXPECT_EQ(log_get_max_level(), LOG_DEBUG);
    // 0x107 chose level 7, debug; 8 is past the last level and is ignored.
    queue(0x108);
    EXPECT_EQ(log_get_max_level(), LOG_DEBUG);
    queue(0x103);
    EXPECT_EQ(log_get_max_level(), LOG_ERR);
    queue(0x300);
    EXPECT_EQ(trims, 1);
    queue(0x301);
    queue(0x200);
    EXPECT_EQ(log_get_target(), LOG_TARGET_CONSOLE);
    // raise() sends no queued value, so the event is dispatched but changes nothing.
    raise(SIGRTMIN + 18);
    EXPECT_EQ(cv_event_run(loop.get(), 0), 1);
    EXPECT_EQ(log_get_max_level(), LOG_ERR);
}

} // namespace
