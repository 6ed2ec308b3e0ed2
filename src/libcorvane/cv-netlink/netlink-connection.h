#pragma once
// A conversation with the kernel over one netlink socket: requests and their replies, one at a time or with
// callbacks, and news that the kernel broadcasts. It works only in the process that opened it (-ECHILD
// elsewhere).
#include "basic/time/time-units.h"
#include "fundamental/api.h"
#include "fundamental/ownership.h"

#include <stddef.h>
#include <stdint.h>

struct cv_event;
struct cv_netlink;
struct cv_netlink_message;
struct cv_netlink_slot;
struct sock_filter;

typedef int (*cv_netlink_message_handler)(cv_netlink *nl, cv_netlink_message *m, void *userdata);
typedef void (*cv_netlink_destroy)(void *userdata);

CV_API_BEGIN
int cv_netlink_open(cv_netlink **ret); // for links, addresses and routes
int cv_netlink_open_fd(cv_netlink **ret, int fd);
int netlink_open_family(cv_netlink **ret, int protocol);
cv_netlink *cv_netlink_ref(cv_netlink *nl);
cv_netlink *cv_netlink_unref(cv_netlink *nl);
int cv_netlink_increase_rxbuf(cv_netlink *nl, size_t size);
int cv_netlink_attach_filter(cv_netlink *nl, size_t count, const sock_filter *filter);
bool netlink_pid_changed(const cv_netlink *nl);

int cv_netlink_send(cv_netlink *nl, cv_netlink_message *m, uint32_t *ret_serial);
int cv_netlink_sendv(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint32_t **ret_serials);
// 1: a reply, 0: an empty one. The kernel's refusal is the result. A time-out of 0 is the default one.
int cv_netlink_read(cv_netlink *nl, uint32_t serial, uint64_t timeout_usec, cv_netlink_message **ret);
int cv_netlink_call(cv_netlink *nl, cv_netlink_message *m, uint64_t timeout_usec, cv_netlink_message **ret);

// Without a place for the slot, the connection keeps it.
int cv_netlink_call_async(cv_netlink *nl, cv_netlink_slot **ret_slot, cv_netlink_message *m,
                          cv_netlink_message_handler callback, cv_netlink_destroy destroy_callback,
                          void *userdata, uint64_t timeout_usec, const char *description);
// News that come while the receive buffer is full are lost, and nobody is told. Who may be busy for a second
// makes room with cv_netlink_increase_rxbuf().
int cv_netlink_add_match(cv_netlink *nl, cv_netlink_slot **ret_slot, uint16_t type,
                         cv_netlink_message_handler callback, cv_netlink_destroy destroy_callback,
                         void *userdata, const char *description);
// One unit of work: 1 when there was any. A message that nobody waits for goes to the caller.
int cv_netlink_process(cv_netlink *nl, cv_netlink_message **ret);
int cv_netlink_wait(cv_netlink *nl, uint64_t timeout_usec);
int cv_netlink_get_events(cv_netlink *nl);
int cv_netlink_get_timeout(cv_netlink *nl, uint64_t *ret);
size_t netlink_get_reply_callback_count(cv_netlink *nl);

int cv_netlink_attach_event(cv_netlink *nl, cv_event *event, int64_t priority);
int cv_netlink_detach_event(cv_netlink *nl);
cv_event *cv_netlink_get_event(cv_netlink *nl);

cv_netlink_slot *cv_netlink_slot_ref(cv_netlink_slot *slot);
cv_netlink_slot *cv_netlink_slot_unref(cv_netlink_slot *slot);
cv_netlink *cv_netlink_slot_get_netlink(cv_netlink_slot *slot);
void *cv_netlink_slot_get_userdata(cv_netlink_slot *slot);
void *cv_netlink_slot_set_userdata(cv_netlink_slot *slot, void *userdata);
int cv_netlink_slot_get_destroy_callback(cv_netlink_slot *slot, cv_netlink_destroy *ret);
int cv_netlink_slot_set_destroy_callback(cv_netlink_slot *slot, cv_netlink_destroy callback);
int cv_netlink_slot_get_floating(cv_netlink_slot *slot);
int cv_netlink_slot_set_floating(cv_netlink_slot *slot, int floating);
int cv_netlink_slot_get_description(cv_netlink_slot *slot, const char **ret);
int cv_netlink_slot_set_description(cv_netlink_slot *slot, const char *description);
CV_API_END

using OwnedNetlink = Owned<cv_netlink, cv_netlink_unref>;
using OwnedNetlinkSlot = Owned<cv_netlink_slot, cv_netlink_slot_unref>;
