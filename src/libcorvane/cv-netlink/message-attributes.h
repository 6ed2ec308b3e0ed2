#pragma once
// Attributes as they lie in memory, one behind the other, and the checks before one is appended or read.
#include "libcorvane/cv-netlink/netlink-message.h"
#include "libcorvane/cv-netlink/netlink-policy.h"

#include <errno.h>

#include <linux/rtnetlink.h>

// for (const rtattr &attribute : AttributeRange(data, length)), up to the first that doesn't fit
class AttributeRange {
public:
    AttributeRange(const void *data, size_t length)
        : at_(static_cast<const uint8_t *>(data)), left_(length) {}

    struct End {};
    AttributeRange begin() const { return *this; }
    End end() const { return {}; }
    const rtattr &operator*() const { return *reinterpret_cast<const rtattr *>(at_); }
    bool operator!=(End) const {
        return left_ >= sizeof(rtattr) && (**this).rta_len >= sizeof(rtattr) && (**this).rta_len <= left_;
    }
    AttributeRange &operator++() {
        const size_t size = RTA_ALIGN((**this).rta_len);
        at_ += size;
        left_ = size < left_ ? left_ - size : 0;
        return *this;
    }

private:
    const uint8_t *at_;
    size_t left_;
};

constexpr uint16_t attribute_type(const rtattr &attribute) { return attribute.rta_type & NLA_TYPE_MASK; }
inline const void *attribute_data(const rtattr &attribute) { return &attribute + 1; }
constexpr size_t attribute_length(const rtattr &attribute) { return attribute.rta_len - sizeof(rtattr); }

inline uint8_t *message_bytes(const cv_netlink_message *m) { return reinterpret_cast<uint8_t *>(m->header); }

// Makes room for the next deeper level, which holds nothing yet.
int message_add_level(cv_netlink_message *m);

// What an attribute at the current level is, NULL when there is no such one.
inline const NetlinkPolicy *message_policy_of(const cv_netlink_message *m, uint16_t type) {
    const NetlinkPolicySet *set = m->containers[m->n_containers].policy_set;
    return set ? policy_set_get_policy(set, type) : nullptr;
}

inline int message_check_type(const cv_netlink_message *m, uint16_t type, NetlinkAttributeType wanted) {
    const NetlinkPolicy *policy = message_policy_of(m, type);
    if (!policy)
        return -EOPNOTSUPP;
    return policy->type == wanted ? 0 : -EINVAL;
}
