/*
 * Checks the record of which unit triggered a start, in the three forms it is passed on:
 * environment variables, name and value pairs, and lines of text for the next manager. Helpers
 * turn each form into one string, or write a record out and read it back. Timers and paths add
 * fields of their own to the common unit name.
 */
#include "core/units/activation-details.h"

#include "core/unit-types/path.h"
#include "core/unit-types/timer.h"
#include "tests/core/units/units-by-name.h"

struct ActivationDetailsOf : UnitsByName {
    // As commands, bus clients and the next manager see them.
    static std::string env(const ActivationDetails *details) {
        OwnedStrings list;
        const int n = activation_details_append_env(details, InOut(list));
        EXPECT_EQ(n, static_cast<int>(strv_length(list.get())));
        return strv_join(list.get(), " ").get();
    }
    static std::string pairs(const ActivationDetails *details) {
        OwnedStrings list;
        const int n = activation_details_append_pair(details, InOut(list));
        // The function counts pairs, while the list holds two strings for each.
        EXPECT_EQ(n * 2, static_cast<int>(strv_length(list.get())));
        return strv_join(list.get(), " ").get();
    }
    static OwnedActivationDetails reread(const ActivationDetails *details) {
        char *text = nullptr;
        size_t size;
        FILE *f = open_memstream(&text, &size);
        activation_details_serialize(details, f);
        // The buffer and its size are only certain once the stream is flushed or closed, so this
        // comes before reading the text.
        fclose(f);
        // It starts out empty, and the line with the unit type creates the record.
        OwnedActivationDetails copy;
        std::istringstream lines(text);
        free(text);
        for (std::string line; std::getline(lines, line);) {
            const size_t equals = line.find('=');
            EXPECT_EQ(activation_details_deserialize(line.substr(0, equals).c_str(),
                                                     line.substr(equals + 1).c_str(), InOut(copy)),
                      0)
                << line;
        }
        return copy;
    }
};

TEST_F(ActivationDetailsOf, TimersAndPathsReachTheStartedUnit) {
    OwnedActivationDetails timer(activation_details_new(make("a.timer"))),
        path(activation_details_new(make("a.path")));
    // A start without a trigger has no record, which adds nothing to either form.
    EXPECT_EQ(env(nullptr) + pairs(nullptr), "");
    EXPECT_EQ(env(timer.get()), "TRIGGER_UNIT=a.timer");
    EXPECT_EQ(pairs(path.get()), "trigger_unit a.path");

    // The record was made for a timer, so the larger type with the timer's fields lies behind the
    // common pointer.
    reinterpret_cast<ActivationDetailsTimer *>(timer.get())->last_trigger = {5, 6};
    reinterpret_cast<ActivationDetailsPath *>(path.get())->trigger_path_filename = strdup("/x");
    timer = reread(timer.get());
    path = reread(path.get());
    EXPECT_EQ(env(timer.get()),
              "TRIGGER_UNIT=a.timer TRIGGER_TIMER_REALTIME_USEC=5 TRIGGER_TIMER_MONOTONIC_USEC=6");
    EXPECT_EQ(pairs(timer.get()),
              "trigger_unit a.timer trigger_timer_realtime_usec 5 trigger_timer_monotonic_usec 6");
    EXPECT_EQ(env(path.get()), "TRIGGER_UNIT=a.path TRIGGER_PATH=/x");
    EXPECT_EQ(pairs(path.get()), "trigger_unit a.path trigger_path /x");
}

TEST_F(ActivationDetailsOf, OnlyKnownLinesMakeARecord) {
    OwnedActivationDetails details;
    const auto read = [&](const char *key, const char *value) {
        return activation_details_deserialize(key, value, InOut(details));
    };
    // The type has to come first, since it decides which kind of record is made. A name before it
    // has nowhere to go.
    EXPECT_EQ(read("activation-details-unit-name", "a.path"), -EINVAL);
    EXPECT_EQ(read("activation-details-unit-type", "service"), -EINVAL);
    EXPECT_FALSE(details);
    EXPECT_EQ(read("activation-details-unit-type", "path"), 0);
    // The record is one for a path by now, so fields of a timer are refused.
    EXPECT_EQ(read("activation-details-timer-last-trigger", "5 6"), -EINVAL);
    EXPECT_EQ(read("activation-details-path-filename", "/x"), 0);
}
