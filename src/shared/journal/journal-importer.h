#pragma once
// Reads entries in the journal's export format from a descriptor or from bytes that are pushed in, one step
// at a time. Whoever wrote them can't make it take more memory than one entry may have.
//
//     JournalImporter importer = {.fd = fd, .name = strdup("upload")};
//     while (!journal_importer_eof(&importer)) {
//         const int r = TRY(journal_importer_process_data(&importer));
//         if (r > 0) {
//             … importer.iovw, importer.timestamps, importer.boot_id …
//             journal_importer_drop_iovw(&importer);
#include "basic/identifier-type.h"
#include "basic/io/io-vectors.h"
#include "basic/time/time-units.h"
#include "fundamental/api.h"

#include <errno.h>
#include <stddef.h>
#include <stdint.h>

constexpr size_t DATA_SIZE_MAX = 768u * 1024 * 1024;  // of a value or a line
constexpr size_t ENTRY_SIZE_MAX = 770u * 1024 * 1024; // of all that is kept at a time
constexpr size_t LINE_CHUNK = 8u * 1024;

enum JournalImporterState : int {
    IMPORTER_STATE_FIELD_LINE,  // a line: a field, the name of a sized field, or the end of an entry
    IMPORTER_STATE_DATA_START,  // the size of a value
    IMPORTER_STATE_DATA,        // the value
    IMPORTER_STATE_DATA_FINISH, // the line end after it
    IMPORTER_STATE_EOF,
};

struct JournalImporter {
    int fd = -EBADF; // has to be valid; a passive importer doesn't read it
    bool passive = false;
    char *name = nullptr; // of the source, for messages

    char *buf = nullptr;
    size_t offset = 0;  // where the bytes begin that nobody has looked at
    size_t scanned = 0; // no line ends before this
    size_t filled = 0;

    size_t binary_name_len = 0; // of the sized field that is being read, with its "="
    uint64_t data_size = 0;

    iovec_wrapper iovw = {}; // the entry's fields, in buf
    int state = IMPORTER_STATE_FIELD_LINE;
    dual_timestamp timestamps = {};
    cv_id128_t boot_id = {};
};

CV_API_BEGIN
// 1: an entry is complete, 0: go on, -EAGAIN: more bytes have to come first.
int journal_importer_process_data(JournalImporter *importer);
int journal_importer_push_data(JournalImporter *importer, const char *data, size_t size);
// Makes room for the next entry.
void journal_importer_drop_iovw(JournalImporter *importer);
bool journal_importer_eof(const JournalImporter *importer);
void journal_importer_cleanup(JournalImporter *importer);
CV_API_END
