#pragma once
// One request with every job that its dependencies call for. Nothing changes before it is activated.
#include "basic/collections/hash-containers.h"
#include "core/jobs/job.h"
#include "fundamental/flags.h"
#include "fundamental/ownership.h"

struct cv_bus_error;

struct Transaction {
    Hashmap *jobs; // unit → the first of its jobs
    Job *anchor_job;
    bool irreversible;
};

enum TransactionAddFlags : unsigned {
    TRANSACTION_MATTERS = 1u << 0,
    TRANSACTION_CONFLICTS = 1u << 1,
    TRANSACTION_IGNORE_REQUIREMENTS = 1u << 2,
    TRANSACTION_IGNORE_ORDER = 1u << 3,
    TRANSACTION_START_AS_RESTART = 1u << 4,   // also restart what a restart would
    TRANSACTION_IN_STOP_OR_RESTART = 1u << 5, // the unit was reached by the spreading of a stop
};
CV_FLAGS(TransactionAddFlags);

CV_API_BEGIN
Transaction *transaction_new(bool irreversible);
Transaction *transaction_free(Transaction *tr);
Transaction *transaction_abort_and_free(Transaction *tr);

int transaction_add_job_and_dependencies(Transaction *tr, JobType type, Unit *unit, Job *by,
                                         TransactionAddFlags flags, cv_bus_error *e);
void transaction_add_propagate_reload_jobs(Transaction *tr, Unit *unit, Job *by, TransactionAddFlags flags);
int transaction_add_isolate_jobs(Transaction *tr, Manager *m);
int transaction_add_triggering_jobs(Transaction *tr, Unit *u);

void transaction_delete_job(Transaction *tr, Job *j, bool delete_dependencies);
void transaction_unlink_job(Transaction *tr, Job *j, bool delete_dependencies);
void transaction_merge_and_delete_job(Transaction *tr, Job *j, Job *other, JobType t);
int transaction_activate(Transaction *tr, Manager *m, JobMode mode, Set *affected_jobs, cv_bus_error *e);
CV_API_END

using OwnedTransaction = Owned<Transaction, transaction_abort_and_free>;
