/*
 * Sums up what a unit used (CPU time, peaks of memory, disk and IP traffic) in one structured log
 * record. unit_log_resources passes an Account through collect, where each source adds exact
 * fields for programs and phrases for people, and may raise the level of the record. Only then is
 * it known whether the unit's log level lets the record through; if so, add_message makes a
 * sentence of the phrases and log_account sends everything. A counter that can't be read is left
 * out and doesn't stop the others.
 */
#include "core/units/used-resources.h"

#include "basic/log/log-context.h"
#include "basic/log/log-records.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/execution/execution-records.h"
#include "core/manager/manager.h"
#include "core/units/unit-execution.h"
#include "fundamental/result.h"

#include <iterator>
#include <string.h>

namespace {

struct Account {
    OwnedStrings fields, texts; // exact numbers, and words for people
    int level = LOG_DEBUG;

    // A more severe level has a smaller number, so the level only goes down in number and the most
    // notable value decides. The bounds are exclusive: with disk traffic, exactly 1 MiB stays at
    // debug, 5 MiB gives info and 11 MiB gives notice.
    void raise(uint64_t value, uint64_t above_for_info, uint64_t above_for_notice) {
        const int wanted = value > above_for_notice ? LOG_NOTICE
                           : value > above_for_info ? LOG_INFO
                                                    : LOG_DEBUG;
        if (wanted < level)
            level = wanted;
    }
};

// A counter of traffic. Only amounts of bytes have words.
struct Metric {
    const char *field, *before, *after;
};
struct Traffic {
    // The index is cast to the accounting enumeration when a counter is read, so the entries must
    // stay in the order of CGroupIOAccountingMetric and CGroupIPAccountingMetric.
    Metric metrics[4];
    uint64_t above_for_info, above_for_notice;
    const char *nothing;
};

constexpr uint64_t MIB = 1024 * 1024;
constexpr Traffic disk = {{{"IO_METRIC_READ_BYTES", "read", "from disk"},
                           {"IO_METRIC_WRITE_BYTES", "written", "to disk"},
                           {"IO_METRIC_READ_OPERATIONS", nullptr, nullptr},
                           {"IO_METRIC_WRITE_OPERATIONS", nullptr, nullptr}},
                          MIB,
                          10 * MIB,
                          "no IO"};
// With a bound of 0, a single byte of IP traffic already lifts the record to info.
constexpr Traffic network = {{{"IP_METRIC_INGRESS_BYTES", "received", "IP traffic"},
                              {"IP_METRIC_INGRESS_PACKETS", nullptr, nullptr},
                              {"IP_METRIC_EGRESS_BYTES", "sent", "IP traffic"},
                              {"IP_METRIC_EGRESS_PACKETS", nullptr, nullptr}},
                             0,
                             128 * MIB,
                             "no IP traffic"};

} // namespace

// The result may point into the buffer, so the caller has to keep the buffer until the text has
// been used.
static const char *bytes_text(uint64_t bytes, BytesText &buffer) {
    buffer = format_bytes(bytes);
    return *buffer.text ? buffer.text : "n/a";
}

static int add_cpu_time(Unit *u, Account &account) {
    nsec_t used;
    if (unit_get_cpu_usage(u, &used) < 0 || used == NSEC_INFINITY)
        return 0;
    TRY(strv_extendf(InOut(account.fields), "CPU_USAGE_NSEC=%lu", used));
    account.raise(used, NSEC_PER_SEC, 600 * NSEC_PER_SEC);
    return strv_extendf(InOut(account.texts), "consumed %s CPU time",
                        timespan_text(used / NSEC_PER_USEC, USEC_PER_MSEC).text);
}

// Peaks are reported but never raise the level: a unit that stands out by its memory alone is
// still logged at debug.
static int add_memory(Unit *u, Account &account) {
    static constexpr struct {
        CGroupMemoryAccountingMetric metric;
        const char *field, *text;
    } peaks[] = {{CGROUP_MEMORY_PEAK, "MEMORY_PEAK", "memory peak"},
                 {CGROUP_MEMORY_SWAP_PEAK, "MEMORY_SWAP_PEAK", "memory swap peak"}};
    for (const auto &[metric, field, text] : peaks) {
        uint64_t bytes;
        if (unit_get_memory_accounting(u, metric, &bytes) < 0 || bytes == UINT64_MAX)
            continue;
        BytesText buffer;
        TRY(strv_extendf(InOut(account.fields), "%s=%lu", field, bytes));
        TRY(strv_extendf(InOut(account.texts), "%s %s", bytes_text(bytes, buffer), text));
    }
    return 0;
}

// read(metric, &value) gives one of the four counters.
static int add_traffic(Account &account, const Traffic &kind, auto read) {
    // Kept apart until all counters are read: if every one is zero, a single phrase such as "no
    // IO" replaces them.
    OwnedStrings texts;
    bool known = false, any = false;
    for (size_t i = 0; i < std::size(kind.metrics); i++) {
        const auto &[field, before, after] = kind.metrics[i];
        uint64_t value;
        if (read(static_cast<int>(i), &value) < 0 || value == UINT64_MAX)
            continue;
        known = true;
        any = any || value > 0;
        TRY(strv_extendf(InOut(account.fields), "%s=%lu", field, value));
        // Counts of operations and packets end here, so they get a field but no words and no say
        // in the level.
        if (!before)
            continue;
        BytesText buffer;
        TRY(strv_extendf(InOut(texts), "%s %s %s", before, bytes_text(value, buffer), after));
        account.raise(value, kind.above_for_info, kind.above_for_notice);
    }
    if (any)
        return strv_extend_strv(InOut(account.texts), texts.get(), false);
    // Nothing is said when no counter could be read, as that doesn't mean there was no traffic.
    return known ? strv_extend(InOut(account.texts), kind.nothing) : 0;
}

static int collect(Unit *u, Account &account) {
    TRY(add_cpu_time(u, account));
    TRY(add_memory(u, account));
    TRY(add_traffic(account, disk, [u](int metric, uint64_t *ret) {
        // Relies on add_traffic asking for metric 0 first, which takes the fresh look.
        const bool allow_cache = metric > 0; // one look at the group serves all
        return unit_get_io_accounting(u, static_cast<CGroupIOAccountingMetric>(metric), allow_cache, ret);
    }));
    return add_traffic(account, network, [u](int metric, uint64_t *ret) {
        return unit_get_ip_accounting(u, static_cast<CGroupIPAccountingMetric>(metric), ret);
    });
}

static int add_message(const Unit *u, Account &account) {
    // Fields can exist without phrases, for example when only the counts of disk operations could
    // be read and they aren't zero.
    if (strv_is_empty(account.texts.get()))
        TRY(strv_extendf(InOut(account.fields), "MESSAGE=%s: Completed.", u->id));
    else {
        const OwnedString joined = TRY_NEW(strv_join(account.texts.get(), ", "));
        joined[0] = ascii_toupper(joined[0]);
        TRY(strv_extendf(InOut(account.fields), "MESSAGE=%s: %s.", u->id, joined.get()));
    }
    TRY(strv_extend(InOut(account.fields), "MESSAGE_ID=ae8f7b866b0347b9af31fe1c80b127c0"));
    TRY(strv_extendf(InOut(account.fields), "%s%s", u->manager->unit_log_field, u->id));
    return strv_extendf(InOut(account.fields), "%s%s", u->manager->invocation_log_field,
                        u->invocation_id_string);
}

static int log_account(const Unit *u, const Account &account) {
    const size_t count = strv_length(account.fields.get());
    const OwnedBlock<iovec> fields(TRY_NEW(allocate<iovec>(count)));
    // The entries point into the account's strings, which must outlive the log call.
    for (size_t i = 0; i < count; i++)
        fields[i] = {account.fields[i], strlen(account.fields[i])};
    const ExecContext *c = unit_get_exec_context(u);
    // Not used by name, but it has to live until the record is sent, so that the unit's own extra
    // fields are in the log context.
    const LogFields extra(c ? log_context_new_iov(c->log_extra_fields, c->n_log_extra_fields, false)
                            : nullptr);
    log_struct_iovec(account.level, fields.get(), count);
    return 0;
}

int unit_log_resources(Unit *u) {
    Account account;
    int r = collect(u, account);
    // This must come before add_message, which always adds fields and would hide that nothing was
    // measured.
    if (r >= 0 && (strv_is_empty(account.fields.get()) || !unit_log_level_test(u, account.level)))
        return 0;
    if (r >= 0)
        r = add_message(u, account);
    if (r >= 0)
        r = log_account(u, account);
    return r < 0 ? log_oom() : 0;
}
