#include "core/bus/job-signals.h"
#include "core/bus/object-tree.h"
#include "core/bus/unit-jobs.h"
#include "core/bus/unit-object.h"
#include "core/bus/unit-signals.h"
#include "core/jobs/job-life.h"
#include "core/unit-types/service.h"
#include "core/units/unit-freezer.h"
#include "core/units/unit-queues.h"
#include "tests/core/support/test-manager.h"
#include "tests/libcorvane/cv-bus/bus-pair.h"
#include "tests/support/bus-peer.h"
#include "tests/support/private-bus.h"
#include "tests/support/waiting.h"

// A client hears the manager's signals, and asks the object "/queue" for the job that the test prepares.
struct ClientsOfJobs : TestManager {
    Unit *unit = nullptr;
    JobType type = JOB_START;
    BusUnitQueueFlags flags = {};
    std::string heard; // in order, with the answers to calls

    static int find_unit_by_path(cv_bus *, const char *path, const char *, void *manager, void **ret,
                                 cv_bus_error *) {
        Unit *u;
        if (manager_load_unit_from_dbus_path(static_cast<Manager *>(manager), path, nullptr, &u) < 0)
            return 0;
        *ret = u;
        return 1;
    }

    void serve(cv_bus *bus) {
        static constexpr cv_bus_vtable announced[] = {
            bus_vtable_start(),
            bus_property("Id", "s", nullptr, offsetof(Unit, id), CV_BUS_VTABLE_PROPERTY_EMITS_CHANGE),
            bus_vtable_end(),
        };
        for (const char *interface : {BUS_MANAGER_NAME ".Unit", BUS_MANAGER_NAME ".Target"})
            EXPECT_GE(cv_bus_add_fallback_vtable(bus, nullptr, BUS_MANAGER_PATH "/unit", interface, announced,
                                                 find_unit_by_path, m),
                      0);
        EXPECT_GE(bus_add_implementation(bus, &job_object, m), 0);
        EXPECT_GE(cv_bus_add_object(bus, nullptr, "/queue", queue, this), 0);
        EXPECT_GE(cv_bus_add_object(bus, nullptr, "/restart", restart, this), 0);
        EXPECT_GE(cv_bus_add_object(bus, nullptr, "/enqueue", enqueue, this), 0);
    }
    static int restart(cv_bus_message *call, void *test, cv_bus_error *error) {
        return bus_unit_method_start_generic(call, static_cast<ClientsOfJobs *>(test)->unit, JOB_RESTART,
                                             true, error);
    }
    static int enqueue(cv_bus_message *call, void *test, cv_bus_error *error) {
        return bus_unit_method_enqueue_job(call, static_cast<ClientsOfJobs *>(test)->unit, error);
    }
    static int queue(cv_bus_message *call, void *userdata, cv_bus_error *error) {
        auto *test = static_cast<ClientsOfJobs *>(userdata);
        return bus_unit_queue_job(call, test->unit, test->type, JOB_REPLACE, test->flags, error);
    }

    // "UnitNew(a.target)": the member and its first text that isn't a path.
    static int hear(cv_bus_message *message, void *userdata, cv_bus_error *) {
        std::string &heard = static_cast<ClientsOfJobs *>(userdata)->heard;
        uint8_t kind;
        cv_bus_message_get_type(message, &kind);
        if (kind != CV_BUS_MESSAGE_SIGNAL ||
            streq(cv_bus_message_get_interface(message), "org.freedesktop.DBus"))
            return 0;
        const char *text = "?";
        if (cv_bus_message_has_signature(message, "uos") || cv_bus_message_has_signature(message, "uoss"))
            cv_bus_message_skip(message, "uo");
        cv_bus_message_read(message, "s", &text);
        heard += std::string(cv_bus_message_get_member(message)) + "(" + text;
        if (cv_bus_message_has_signature(message, "uoss") && cv_bus_message_read(message, "s", &text) > 0)
            heard += std::string(" ") + text;
        heard += ") ";
        return 0;
    }
    static int answered(cv_bus_message *reply, void *userdata, cv_bus_error *) {
        std::string &heard = static_cast<ClientsOfJobs *>(userdata)->heard;
        if (const cv_bus_error *error = cv_bus_message_get_error(reply)) {
            heard += error->message;
            return 1;
        }
        heard += "answer:";
        uint32_t id;
        const char *job, *name, *of_unit, *kind;
        if (cv_bus_message_has_signature(reply, "uososa(uosos)")) {
            EXPECT_EQ(cv_bus_message_read(reply, "uosos", &id, &job, &name, &of_unit, &kind), 1);
            heard += std::string(" ") + kind + " " + name;
            cv_bus_message_enter_container(reply, 'a', "(uosos)");
            while (cv_bus_message_read(reply, "(uosos)", &id, &job, &name, &of_unit, &kind) > 0)
                heard += std::string(" + ") + kind + " " + name;
        } else if (cv_bus_message_has_signature(reply, "a(usssoo)")) {
            const char *state;
            cv_bus_message_enter_container(reply, 'a', "(usssoo)");
            while (cv_bus_message_read(reply, "(usssoo)", &id, &name, &kind, &state, &job, &of_unit) > 0)
                heard += std::string(" ") + kind + " " + name + " " + state;
        }
        return 1;
    }
    std::string take() { return std::exchange(heard, {}); }
};

struct PrivateClients : ClientsOfJobs {
    BusPair buses;

    PrivateClients() {
        serve(buses.server.get());
        EXPECT_GE(set_ensure_put(&m->private_buses, nullptr, cv_bus_ref(buses.server.get())), 0);
        EXPECT_GE(cv_bus_add_filter(buses.client.get(), nullptr, hear, static_cast<ClientsOfJobs *>(this)),
                  0);
    }
    std::string news() {
        EXPECT_TRUE(buses.settle());
        return take();
    }
    template <typename... Values>
    std::string call(const std::string &path, const char *interface, const char *method,
                     const char *types = nullptr, Values... values) {
        EXPECT_GE(cv_bus_call_method_async(buses.client.get(), nullptr, nullptr, path.c_str(), interface,
                                           method, answered, static_cast<ClientsOfJobs *>(this), types,
                                           values...),
                  0);
        return news();
    }
    std::string ask(Unit *u, JobType t, BusUnitQueueFlags f = {}) {
        unit = u;
        type = t;
        flags = f;
        return call("/queue", "a.b", "Queue");
    }
    std::string call_job(const Job *j, const char *method) {
        return call(OwnedString(job_dbus_path(j)).get(), BUS_MANAGER_NAME ".Job", method);
    }
    Unit *load_quietly(const char *name, const std::string &text = {}) {
        Unit *u = load(name, text);
        while (m->dbus_unit_queue)
            bus_unit_send_change_signal(m->dbus_unit_queue.first);
        news();
        return u;
    }
};

static const char plain[] = "[Unit]\nDefaultDependencies=no\n";

TEST_F(PrivateClients, HearOfUnitsFromTheFirstToTheLast) {
    Unit *a = load("a.target", plain), *b = load("b.target", plain);
    bus_unit_send_pending_change_signal(a, false);
    EXPECT_EQ(news(), "");
    bus_unit_send_pending_change_signal(a, true);
    bus_unit_send_pending_change_signal(a, true); // there is nothing new
    EXPECT_EQ(news(), "UnitNew(a.target) ");

    unit_frozen(a);
    m->n_reloading++;
    bus_unit_send_pending_change_signal(a, true);
    EXPECT_EQ(news(), "");
    m->n_reloading--;
    bus_unit_send_pending_change_signal(a, false);
    EXPECT_EQ(news(), "PropertiesChanged(org.freedesktop.corvane1.Target) "
                      "PropertiesChanged(org.freedesktop.corvane1.Unit) ");

    unit_free(b);
    EXPECT_EQ(news(), "UnitNew(b.target) UnitRemoved(b.target) ");
    unit_free(a);
    EXPECT_EQ(news(), "UnitRemoved(a.target) ");
}

TEST_F(PrivateClients, HearOfTheJobBeforeTheirAnswer) {
    add_file("b.target", plain);
    Unit *a = load("a.target", std::string(plain) + "Wants=b.target\nAfter=b.target\n");
    EXPECT_EQ(ask(a, JOB_START, BUS_UNIT_QUEUE_VERBOSE_REPLY),
              "UnitNew(a.target) JobNew(a.target) answer: start a.target + start b.target");
    EXPECT_TRUE(a->job->held_by_private_bus);
    EXPECT_EQ(call_job(a->job, "GetBefore"), "answer: start b.target waiting");
    EXPECT_EQ(call_job(a->job, "GetAfter"), "answer:");
    Unit *b = manager_get_unit(m, "b.target");
    EXPECT_EQ(call_job(b->job, "GetAfter"), "answer: start a.target waiting");

    job_set_state(a->job, JOB_RUNNING);
    job_add_to_dbus_queue(a->job);
    bus_job_send_pending_change_signal(a->job, false);
    EXPECT_EQ(news(), "PropertiesChanged(org.freedesktop.corvane1.Job) ");

    // This one ends before anybody was told of it.
    job_finish_and_invalidate(b->job, JOB_CANCELED, false, false);
    EXPECT_EQ(news(), "UnitNew(b.target) JobNew(b.target) JobRemoved(b.target canceled) ");
    EXPECT_EQ(call_job(a->job, "Cancel"), "JobRemoved(a.target canceled) answer:");
    EXPECT_EQ(a->job, nullptr);
}

TEST_F(PrivateClients, AreRefusedWhatUnitsDontAllow) {
    EXPECT_EQ(ask(load_quietly("gone.service"), JOB_STOP), "Unit gone.service not loaded.");

    const std::string refusal = " may be requested by dependency only (it is configured to refuse manual "
                                "start/stop).";
    Unit *shy =
        load_quietly("shy.service", std::string(plain) + "RefuseManualStart=yes\n[Service]\n"
                                                         "ExecStart=/bin/true\nExecReload=/bin/true\n");
    const auto reload = BUS_UNIT_QUEUE_RELOAD_IF_POSSIBLE | BUS_UNIT_QUEUE_VERBOSE_REPLY;
    for (const JobType t : {JOB_START, JOB_RESTART, JOB_TRY_RESTART})
        EXPECT_EQ(ask(shy, t), "Operation refused, unit shy.service" + refusal);
    EXPECT_EQ(ask(shy, JOB_RESTART, reload), "Operation refused, unit shy.service" + refusal);
    as<Service>(shy)->state = SERVICE_RUNNING;
    EXPECT_EQ(ask(shy, JOB_RESTART, reload), "JobNew(shy.service) answer: reload shy.service");
    as<Service>(shy)->state = SERVICE_DEAD;

    Unit *named = load_quietly(
        "named.service", std::string(plain) + "[Service]\nType=dbus\nBusName=a.b\nExecStart=/bin/true\n");
    Unit *broker = load_quietly("dbus.service", std::string(plain) + "[Service]\nExecStart=/bin/true\n");
    EXPECT_EQ(ask(broker, JOB_STOP), "JobNew(dbus.service) answer:");
    EXPECT_EQ(ask(named, JOB_START), "Operation for unit named.service refused, D-Bus is shutting down.");
}

TEST_F(PrivateClients, NameTypesAndModes) {
    unit = load_quietly("a.service",
                        std::string(plain) + "[Service]\nExecStart=/bin/true\nExecReload=/bin/true\n");
    const char manager[] = BUS_MANAGER_NAME ".Manager", with_flags[] = "StartUnitWithFlags";
    EXPECT_EQ(call("/restart", "a.b", "C", "s", "often"), "Job mode often invalid");
    EXPECT_EQ(call("/restart", manager, with_flags, "st", "often", uint64_t(1)), "Job mode often invalid");
    EXPECT_EQ(call("/restart", manager, with_flags, "st", "replace", uint64_t(1)),
              "Invalid 'flags' parameter '1'");
    EXPECT_EQ(call("/enqueue", "a.b", "C", "ss", "reload-or-stop", "replace"),
              "Job type reload-or-stop invalid");
    EXPECT_EQ(call("/enqueue", "a.b", "C", "ss", "start", "often"), "Job mode often invalid");

    EXPECT_EQ(call("/enqueue", "a.b", "C", "ss", "reload-or-restart", "ignore-dependencies"),
              "JobNew(a.service) answer: start a.service");
    const std::string merged = "PropertiesChanged(org.freedesktop.corvane1.Job) answer:";
    EXPECT_EQ(call("/enqueue", "a.b", "C", "ss", "verify-active", "ignore-dependencies"),
              merged + " start a.service");
    EXPECT_EQ(call("/restart", manager, with_flags, "st", "ignore-dependencies", uint64_t(0)), merged);
    EXPECT_EQ(unit->job->type, JOB_START);
}

// On the bus with a broker a job belongs to those who asked for it, as long as they are there.
TEST_F(ClientsOfJobs, KeepTheirJobs) {
    const PrivateBus broker;
    if (!broker.runs())
        GTEST_SKIP() << "no message broker is installed";
    m->api_bus = connect_to(broker.address()).release();
    OwnedBus client = connect_to(broker.address());
    serve(m->api_bus);
    const auto work_until = [&](auto done) {
        EXPECT_TRUE(wait_until([&] {
            while (cv_bus_process(m->api_bus, nullptr) > 0 ||
                   (client && cv_bus_process(client.get(), nullptr) > 0))
                ;
            return done();
        }));
    };
    const char *server_name, *client_name;
    ASSERT_GE(cv_bus_get_unique_name(m->api_bus, &server_name), 0);
    ASSERT_GE(cv_bus_get_unique_name(client.get(), &client_name), 0);

    unit = load("dev-none.device"); // such a job waits until somebody plugs the device in
    EXPECT_GE(cv_bus_add_filter(client.get(), nullptr, hear, this), 0);
    EXPECT_GE(
        cv_bus_match_signal(client.get(), nullptr, server_name, nullptr, nullptr, "JobNew", nullptr, nullptr),
        0);
    ASSERT_GE(cv_bus_call_method_async(client.get(), nullptr, server_name, "/queue", "a.b", "Queue", answered,
                                       this, nullptr),
              0);
    work_until([&] { return heard.find("answer") != std::string::npos; });
    EXPECT_EQ(take(), "JobNew(dev-none.device) answer:");
    Job *j = unit->job;
    ASSERT_NE(j, nullptr);
    EXPECT_TRUE(cv_bus_track_contains(j->bus_track, client_name));

    // The names come back with the manager's state.
    j->bus_track = cv_bus_track_unref(j->bus_track);
    EXPECT_EQ(strv_extend(&j->subscribed_names, client_name), 0);
    EXPECT_GE(bus_job_coldplug_bus_track(j), 0);
    EXPECT_TRUE(cv_bus_track_contains(j->bus_track, client_name));
    EXPECT_EQ(j->subscribed_names, nullptr);
    EXPECT_FALSE(job_may_gc(j));

    client.reset();
    work_until([&] { return !j->bus_track; });
    EXPECT_TRUE(j->gc_queue.waits() && job_may_gc(j));
}
