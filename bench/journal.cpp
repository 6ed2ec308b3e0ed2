// A log of 100 000 entries with twelve fields each. SQLite writes ahead and has an index that fits each
// search.
#include "basic/time/time-values.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/cv-journal.h"
#include "libcorvane/cv-journal/journal-appending.h"
#include "shared/journal-files/file-archiving.h"
#include "shared/journal-files/file-verification.h"
#include "shared/journal/entry-output.h"

#include <array>
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <filesystem>
#include <sqlite3.h>
#include <string>

namespace {

// The counts divide evenly: 100 000 entries over 250 units and 4 priorities leave 100 for each
// pair, which the search benchmark checks. n_entries must also stay a multiple of n_at_once,
// because the full log is filled in whole batches.
constexpr int n_entries = 100000, n_at_once = 100, n_units = 250, n_priorities = 4;
// In microseconds, so neighbouring entries lie 1 ms apart and the full log spans 100 seconds.
constexpr usec_t begin = 1'700'000'000 * USEC_PER_SEC, step = 1000;

// The order is binding: entry() returns its values in the same order, and both logs pair name and
// value by position.
constexpr const char *names[] = {"MESSAGE",  "PRIORITY",  "_PID",  "_UID",
                                 "_GID",     "_COMM",     "_EXE",  "SYSLOG_IDENTIFIER",
                                 "_CMDLINE", "_HOSTNAME", "_UNIT", "_TRANSPORT"};
constexpr size_t n_fields = std::size(names);

std::string unit(int i) { return "service-" + std::to_string(i % n_units) + ".service"; }
// Dividing by n_units first lets every unit meet all four priorities: entries 0 to 249 get 3, 250
// to 499 get 4, and entry 1000 is back at 3. With a plain i % 4 a unit would see just two of them,
// as 250 and 4 share the factor 2.
std::string priority(int i) { return std::to_string(i / n_units % n_priorities + 3); }

std::array<std::string, n_fields> entry(int i) {
    const std::string number = std::to_string(i % n_units), program = "program-" + number;
    // The L keeps the product from overflowing an int, since the append benchmark may count far
    // beyond n_entries. Entry 1 gives 7919 % 1000, so 919 ms.
    return {"Request " + std::to_string(i) + " was answered after " + std::to_string(i * 7919L % 1000) +
                " ms",
            priority(i),
            std::to_string(1000 + i % n_units * 3),
            std::to_string(i % 20),
            std::to_string(i % 20),
            program,
            "/usr/lib/" + program,
            program,
            "/usr/lib/" + program + " --port " + number,
            "machine",
            unit(i),
            "journal"};
}

// Unlike assert, this stays in builds with NDEBUG, so calls that do the real work may stand inside
// it.
void must(bool good) {
    if (!good)
        abort();
}

// Opened on the first call and shared from then on, so that the JSON benchmarks pay for formatting
// and not for a disk.
FILE *nowhere() {
    static FILE *const f = fopen("/dev/null", "we");
    return f;
}

class Journal {
public:
    static constexpr const char *name = "ours";

    explicit Journal(const std::string &path) : path_(path + ".journal"), cache_(mmap_cache_new()) {
        must(journal_file_open(-EBADF, path_.c_str(), O_RDWR | O_CREAT, JOURNAL_FILE_COMPRESS, 0600,
                               UINT64_MAX, nullptr, cache_.get(), nullptr, Out(file_)) >= 0);
    }

    void append(int first) {
        const cv_id128_t boot = CV_ID128("b0070000000000000000000000000000");
        for (int i = first; i < first + n_at_once; i++) {
            auto values = entry(i);
            // These point into the strings of values and copy nothing, so values has to live until
            // the entry is appended.
            iovec fields[n_fields];
            for (size_t k = 0; k < n_fields; k++) {
                // The name goes in before the address is taken in the next line: insert() may move
                // the string to new memory and would leave the pointer dangling.
                values[k].insert(0, std::string(names[k]) + "=");
                fields[k] = {values[k].data(), values[k].size()};
            }
            const usec_t time = static_cast<usec_t>(i) * step;
            // Wall-clock time first, then monotonic time. The added 1 gives entry 0 a monotonic
            // time other than zero.
            const dual_timestamp stamp = {begin + time, time + 1};
            must(journal_file_append_entry(file_.get(), &stamp, &boot, fields, n_fields, nullptr, nullptr,
                                           nullptr, nullptr) >= 0);
        }
    }

    // Both matches have to hold for an entry to count. They stay set on the shared reader, so they
    // are dropped before the search and again after it; otherwise a later read() or to_json()
    // would see the entries of this unit alone.
    int search(const std::string &unit, const std::string &priority) {
        cv_journal_flush_matches(reader());
        must(cv_journal_add_match(reader(), ("_UNIT=" + unit).c_str(), 0) >= 0 &&
             cv_journal_add_match(reader(), ("PRIORITY=" + priority).c_str(), 0) >= 0);
        const int found = read();
        cv_journal_flush_matches(reader());
        return found;
    }

    // Going back to the head first makes the result independent of where an earlier search or seek
    // left the reader. With matches set, it counts what they let through, which is how search()
    // uses it.
    int read() {
        int found = 0;
        for (must(cv_journal_seek_head(reader()) >= 0); cv_journal_next(reader()) > 0; found++)
            read_message();
        return found;
    }

    void seek(usec_t time) {
        // Seeking sets a position between entries; the step after it lands on an entry whose data
        // can be read.
        must(cv_journal_seek_realtime_usec(reader(), time) >= 0 && cv_journal_next(reader()) > 0);
        read_message();
    }

    int to_json() {
        int n = 0;
        // Time and boot live outside the loop because every call gets the same two variables, so
        // what one entry leaves there is seen by the next.
        dual_timestamp time = {};
        cv_id128_t boot = {};
        for (must(cv_journal_seek_head(reader()) >= 0); cv_journal_next(reader()) > 0; n++)
            must(show_journal_entry(nowhere(), reader(), OUTPUT_JSON, 0, {}, nullptr, nullptr, nullptr, &time,
                                    &boot) >= 0);
        return n;
    }

    void verify() { must(journal_file_verify(file_.get(), nullptr, nullptr, nullptr, nullptr, false) >= 0); }

private:
    // The reader is opened on first use and then kept, so a log that is merely appended to has
    // none. It opens the file by its path, apart from file_, which does the writing.
    cv_journal *reader() {
        const char *paths[] = {path_.c_str(), nullptr};
        must(reader_ || cv_journal_open_files(Out(reader_), paths, 0) >= 0);
        return reader_.get();
    }
    // Fetches the one field that the SQLite queries select too, so both sides do comparable work
    // per entry.
    void read_message() {
        const void *data;
        size_t size;
        must(cv_journal_get_data(reader(), "MESSAGE", &data, &size) >= 0);
    }

    // Members are destroyed from the last to the first, so file_ goes before cache_, which it was
    // opened with. Keep cache_ above file_ for the constructor as well, which needs the cache
    // ready.
    std::string path_;
    OwnedMMapCache cache_;
    OwnedWrittenFile file_;
    OwnedJournal reader_;
};

class Sqlite {
public:
    static constexpr const char *name = "sqlite";

    explicit Sqlite(const std::string &path) {
        must(sqlite3_open((path + ".db").c_str(), &db_) == SQLITE_OK);
        // Three lists grow from the same names: column definitions, placeholders, and the
        // arguments of json_object. The first two start with a comma because a time column or its
        // placeholder stands before them.
        std::string columns, places, members = "'time', time";
        for (const char *field : names) {
            columns += std::string(", ") + field;
            places += ", ?";
            members += std::string(", '") + field + "', " + field;
        }
        // With these settings a commit appends to the write-ahead log without waiting for the
        // disk; syncing is left to checkpoints.
        run("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;"
            "CREATE TABLE log (id INTEGER PRIMARY KEY, time INTEGER" +
            columns + ");");
        // The text serves as both the index's name and its column list, hence the quotes around
        // the name: "by _UNIT, PRIORITY" covers both columns that search() compares.
        for (const char *index :
             {"time", "_UNIT, PRIORITY", "PRIORITY", "_PID", "_UID", "_COMM", "_EXE", "SYSLOG_IDENTIFIER"})
            run(std::string("CREATE INDEX \"by ") + index + "\" ON log (" + index + ")");
        // NULL lets SQLite number the rows in order of insertion, which is what ORDER BY id relies
        // on below. Place 1 is the time and places 2 to 13 are the fields. Preparing has to wait
        // until the table exists.
        insert_ = prepare("INSERT INTO log VALUES (NULL, ?" + places + ")");
        search_ = prepare("SELECT MESSAGE FROM log WHERE _UNIT = ? AND PRIORITY = ? ORDER BY id");
        read_ = prepare("SELECT MESSAGE FROM log ORDER BY id");
        json_ = prepare("SELECT json_object(" + members + ") FROM log ORDER BY id");
        seek_ = prepare("SELECT MESSAGE FROM log WHERE time >= ? ORDER BY time LIMIT 1");
        verify_ = prepare("PRAGMA integrity_check");
    }
    Sqlite(const Sqlite &) = delete;
    // Statements go first, since sqlite3_close() refuses to close a connection that still has
    // some.
    ~Sqlite() {
        for (sqlite3_stmt *statement : {insert_, search_, read_, json_, seek_, verify_})
            sqlite3_finalize(statement);
        sqlite3_close(db_);
    }

    void append(int first) {
        // One transaction holds the whole batch; without it each of the 100 inserts would be a
        // commit of its own.
        run("BEGIN");
        for (int i = first; i < first + n_at_once; i++) {
            const auto values = entry(i);
            sqlite3_bind_int64(insert_, 1, static_cast<int64_t>(begin + static_cast<usec_t>(i) * step));
            // Places count from 1 and the first belongs to the time, so field 0 goes to place 2.
            for (size_t k = 0; k < n_fields; k++)
                bind(insert_, static_cast<int>(k) + 2, values[k]);
            must(sqlite3_step(insert_) == SQLITE_DONE);
            // A statement that was stepped has to be reset before new values can be bound. The old
            // bindings still point at the strings of this round, but the next round replaces them
            // before it steps.
            sqlite3_reset(insert_);
        }
        run("COMMIT");
    }

    int search(const std::string &unit, const std::string &priority) {
        bind(search_, 1, unit);
        bind(search_, 2, priority);
        return rows(search_);
    }
    int read() { return rows(read_); }
    // SQLite builds the text of each row itself; printing it to the null device matches what the
    // journal's side does with its output.
    int to_json() {
        int n = 0;
        for (; sqlite3_step(json_) == SQLITE_ROW; n++)
            fprintf(nowhere(), "%s\n", reinterpret_cast<const char *>(sqlite3_column_text(json_, 0)));
        sqlite3_reset(json_);
        return n;
    }
    void seek(usec_t time) {
        sqlite3_bind_int64(seek_, 1, static_cast<int64_t>(time));
        // LIMIT 1 allows one row at most, so this fails just when no entry has the time or a later
        // one.
        must(rows(seek_) == 1);
    }
    void verify() { must(rows(verify_) == 1); }

private:
    void run(const std::string &sql) {
        must(sqlite3_exec(db_, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK);
    }
    sqlite3_stmt *prepare(const std::string &sql) {
        sqlite3_stmt *statement = nullptr;
        must(sqlite3_prepare_v2(db_, sql.c_str(), -1, &statement, nullptr) == SQLITE_OK);
        return statement;
    }
    // SQLITE_STATIC means that SQLite keeps the pointer and makes no copy: the value must stay
    // unchanged until the statement has run.
    static void bind(sqlite3_stmt *statement, int place, const std::string &value) {
        sqlite3_bind_text(statement, place, value.data(), static_cast<int>(value.size()), SQLITE_STATIC);
    }
    // Runs a bound statement to its end and counts the rows. The first column is fetched so that
    // its text is really read, and the reset makes the statement ready for another run and ends
    // its read.
    static int rows(sqlite3_stmt *statement) {
        int found = 0;
        for (; sqlite3_step(statement) == SQLITE_ROW; found++)
            benchmark::DoNotOptimize(sqlite3_column_text(statement, 0));
        sqlite3_reset(statement);
        return found;
    }

    sqlite3 *db_ = nullptr;
    sqlite3_stmt *insert_, *search_, *read_, *json_, *seek_, *verify_;
};

// Set by main() before the benchmarks run; the logs take their paths from it when they are
// created.
std::string folder;

// One filled log per type, shared by the benchmarks that don't append. Statics make the filling
// happen once, although the library may call a benchmark function several times to find its number
// of iterations.
template <typename Log> Log &full_log() {
    static Log log(folder + "/full");
    static const bool filled = [] {
        for (int i = 0; i < n_entries; i += n_at_once)
            log.append(i);
        return true;
    }();
    benchmark::DoNotOptimize(filled);
    return log;
}

// Runs the work with 0, 1, 2 …; it returns how many items that were.
template <typename Log> void add(const char *work, auto run) {
    benchmark::RegisterBenchmark((std::string(work) + "/" + Log::name).c_str(),
                                 [run](benchmark::State &state) {
                                     // Fetched before the loop, so that filling the log on the
                                     // first call stays out of the measured time.
                                     Log &log = full_log<Log>();
                                     int64_t items = 0;
                                     int i = 0;
                                     for (auto _ : state)
                                         items += run(log, i++);
                                     state.SetItemsProcessed(items);
                                 });
}

template <typename Log> void add_all() {
    benchmark::RegisterBenchmark((std::string("append/") + Log::name).c_str(), [](benchmark::State &state) {
        // Counts runs, not entries, so that every run starts with an empty log. Each log type has
        // its own counter, and the endings .journal and .db keep equal numbers apart.
        static int n_logs;
        Log log(folder + "/" + std::to_string(n_logs++));
        int i = 0;
        for (auto _ : state) {
            log.append(i);
            i += n_at_once;
        }
        state.SetItemsProcessed(i);
    });
    add<Log>("search by unit and priority", [](Log &log, int i) {
        // The factor 7 changes the priority about every 36 steps and not every 250: step 100 asks
        // for unit 100 and 700 / 250 % 4 + 3 = 5. Whatever the pair, the full log holds 100 such
        // entries.
        must(log.search(unit(i), priority(i * 7)) == n_entries / n_units / n_priorities);
        return 1;
    });
    add<Log>("seek by time", [](Log &log, int i) {
        // 7919 shares no factor with 100 000, so the targets jump about and visit each entry once
        // before they repeat: step 13 seeks entry 2947.
        log.seek(begin + static_cast<usec_t>(i * 7919L % n_entries) * step);
        return 1;
    });
    add<Log>("read in order", [](Log &log, int) { return log.read(); });
    add<Log>("write as JSON", [](Log &log, int) { return log.to_json(); });
    add<Log>("verify", [](Log &log, int) {
        log.verify();
        return n_entries;
    });
}

} // namespace

int main(int argc, char **argv) {
    char pattern[] = "/tmp/bench-journal-XXXXXX";
    // mkdtemp() writes the final name into the array, so the pattern can't be a string literal.
    must(mkdtemp(pattern));
    folder = pattern;
    add_all<Journal>();
    add_all<Sqlite>();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(folder);
}
