/*
 * Messages are made with the constructors, filled with the append functions and then sent
 * together, with or without waiting for the answers. They stay the caller's to release, also after
 * they were sent.
 */
#pragma once
// Netfilter netlink: requests to nftables, which the kernel takes in batches and carries out wholly or not at
// all.
#include "fundamental/api.h"
#include "libcorvane/cv-netlink/netlink-connection.h"
#include "libcorvane/cv-netlink/netlink-message.h"

CV_API_BEGIN
int cv_nfnl_socket_open(cv_netlink **ret);
// The flags are added to NLM_F_REQUEST and NLM_F_ACK.
int cv_nfnl_message_new(cv_netlink *nl, cv_netlink_message **ret, int nfproto, uint16_t subsystem,
                        uint16_t message_type, uint16_t flags);
int nfnl_message_get_subsys(cv_netlink_message *m, uint8_t *ret);
// message_type is NFNL_MSG_BATCH_BEGIN or NFNL_MSG_BATCH_END; others give -EINVAL.
int nfnl_message_new_batch(cv_netlink *nl, cv_netlink_message **ret, uint8_t subsystem,
                           uint16_t message_type);
// The messages must be of one subsystem and not sealed yet. ret_serials may be null; otherwise the
// caller frees the array.
int cv_nfnl_send_batch(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint32_t **ret_serials);
// The replies in the order of the messages; on a failure none.
int cv_nfnl_call_batch(cv_netlink *nl, cv_netlink_message **messages, size_t count, uint64_t timeout_usec,
                       cv_netlink_message ***ret_replies);

int cv_nfnl_nft_message_new_table(cv_netlink *nl, cv_netlink_message **ret, int nfproto, const char *table);
int cv_nfnl_nft_message_new_basechain(cv_netlink *nl, cv_netlink_message **ret, int nfproto,
                                      const char *table, const char *chain, const char *type, uint8_t hook,
                                      int priority);
int cv_nfnl_nft_message_new_rule(cv_netlink *nl, cv_netlink_message **ret, int nfproto, const char *table,
                                 const char *chain);
// key_length counts bytes.
int cv_nfnl_nft_message_new_set(cv_netlink *nl, cv_netlink_message **ret, int nfproto, const char *table,
                                const char *set_name, uint32_t set_id, uint32_t key_length);
// A nonzero add puts the elements in, 0 deletes them.
int cv_nfnl_nft_message_new_setelems(cv_netlink *nl, cv_netlink_message **ret, int add, int nfproto,
                                     const char *table, const char *set_name);
// data may be null, for a set that maps its keys to nothing.
int cv_nfnl_nft_message_append_setelem(cv_netlink_message *m, uint32_t index, const void *key,
                                       size_t key_length, const void *data, size_t data_length,
                                       uint32_t flags);
CV_API_END
