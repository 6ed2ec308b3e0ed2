#pragma once
// The connection and its slots as the sources in this folder share them.
#include "basic/collections/hash-containers.h"
#include "basic/collections/linked-list.h"
#include "basic/collections/priority-queue.h"
#include "basic/net/socket-address.h"
#include "basic/time/time-units.h"
#include "libcorvane/cv-netlink/netlink-connection.h"

#include <sys/types.h>

struct cv_event_source;
struct GenlFamily;

constexpr unsigned NETLINK_RQUEUE_MAX = 64 * 1024;
constexpr unsigned NETLINK_REPLY_CALLBACKS_MAX = 64 * 1024 - 1;

enum NetlinkSlotType {
    NETLINK_REPLY_CALLBACK,
    NETLINK_MATCH_CALLBACK,
    _NETLINK_SLOT_INVALID = -EINVAL,
};

struct cv_netlink_slot {
    unsigned n_ref;
    NetlinkSlotType type;
    bool floating; // the connection owns it
    cv_netlink *netlink;
    void *userdata;
    cv_netlink_destroy destroy_callback;
    char *description;
    cv_netlink_message_handler callback;
    ListLinks<cv_netlink_slot> slots;

    // A reply that is waited for
    usec_t timeout;
    uint32_t serial;
    unsigned queue_index;

    // Broadcast messages that are listened to
    ListLinks<cv_netlink_slot> matches;
    uint32_t *groups;
    size_t n_groups;
    uint16_t message_type;
    uint8_t command; // 0: any
};

struct cv_netlink {
    unsigned n_ref;
    int fd;
    sockaddr_nl address;
    int protocol;
    pid_t original_pid;
    uint32_t serial; // of the next request

    Hashmap *broadcast_group_refs;
    bool keep_memberships; // the kernel can't list them, so one that isn't ours could be left

    OrderedSet *received;
    Hashmap *received_by_serial;
    Hashmap *partial_by_serial; // the last part so far of each incomplete reply; its next one is the first
    uint32_t answered;          // the reply that was read last: nobody waits for its acknowledgement
    void *receive_buffer;

    Hashmap *reply_callbacks; // by serial
    Prioq *reply_timeouts;
    cv_netlink_slot *matches;    // the newest first
    cv_netlink_slot *next_match; // while a message is delivered: who sees it next
    cv_netlink_slot *slots;
    bool processing;

    cv_event *event;
    cv_event_source *io_source;
    cv_event_source *time_source;

    Hashmap *genl_by_name;
    Hashmap *genl_by_id;
};

inline void *serial_key(uint32_t serial) { return reinterpret_cast<void *>(static_cast<uintptr_t>(serial)); }

CV_API_BEGIN
int socket_bind(cv_netlink *nl);
int socket_broadcast_group_ref(cv_netlink *nl, unsigned group);
int socket_broadcast_group_unref(cv_netlink *nl, unsigned group);
// The length of the next datagram, 0 when there is none.
int socket_recv_message(int fd, void *buffer, size_t size, uint32_t *ret_group, bool peek);
int socket_read_message(cv_netlink *nl);
int netlink_queue_received_message(cv_netlink *nl, cv_netlink_message *m);
void netlink_seal_message(cv_netlink *nl, cv_netlink_message *m);
usec_t timespan_to_timestamp(usec_t timeout);
int netlink_poll(cv_netlink *nl, bool need_more, usec_t timeout);

int netlink_add_match_internal(cv_netlink *nl, cv_netlink_slot **ret_slot, const uint32_t *groups,
                               size_t count, uint16_t type, uint8_t command,
                               cv_netlink_message_handler callback, cv_netlink_destroy destroy_callback,
                               void *userdata, const char *description);
int netlink_slot_allocate(cv_netlink *nl, bool floating, NetlinkSlotType type, void *userdata,
                          const char *description, cv_netlink_slot **ret);
void netlink_slot_disconnect(cv_netlink_slot *slot, bool unref);
int timeout_compare(const void *a, const void *b);
CV_API_END
