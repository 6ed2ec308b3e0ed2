/*
 * Lays out what a track keeps between calls: its names, its handler and its links into two lists.
 */
#pragma once
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "libcorvane/cv-bus/cv-bus.h"

struct cv_bus_track {
    unsigned n_ref;
    unsigned n_adding; // while a name is being added the handler must wait
    cv_bus *bus;
    cv_bus_track_handler handler;
    void *userdata;
    Hashmap *names; // name → TrackItem
    // Apart from the links in tracks, so that a track can stand in both lists at once.
    ListLinks<cv_bus_track> queue;
    Iterator iterator;
    bool in_list : 1, in_queue : 1, modified : 1, recursive : 1;
    cv_bus_destroy_handler destroy_callback;
    ListLinks<cv_bus_track> tracks;
};

CV_API_BEGIN
void bus_track_dispatch(cv_bus_track *track);
void bus_track_close(cv_bus_track *track);
CV_API_END
