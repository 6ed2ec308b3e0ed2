#pragma once
// What all connections of the manager have in common, from the first message to the last.
#include "core/manager/manager.h"

using ClosedBus = Owned<cv_bus, cv_bus_close_unref>; // what is still unsent is dropped

// Calls are checked, and reach the manager's objects.
int bus_offer_objects(Manager *m, cv_bus *bus);
// The manager forgets the connection once it is lost.
int bus_watch_for_loss(Manager *m, cv_bus *bus);
// Lets go of all that the manager keeps of clients on this connection.
void bus_forget_clients(Manager *m, cv_bus *bus);
void destroy_bus(Manager *m, cv_bus **bus);
