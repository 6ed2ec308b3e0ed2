#include "shared/journal/audit-types.h"

#include <gtest/gtest.h>

TEST(AuditTypes, NamesAndGaps) {
    for (const auto &[type, name] : {std::pair{1000, "GET"},
                                     {1130, "SERVICE_START"},
                                     {1300, "SYSCALL"},
                                     {1400, "AVC"},
                                     {2507, "VIRT_MIGRATE_OUT"},
                                     {8560, "MESSAGE_TEXT_MAX"}})
        EXPECT_STREQ(audit_type_to_string(type), name);
    int named = 0;
    for (int type = -1; type < 10000; type++)
        named += audit_type_to_string(type) != nullptr;
    EXPECT_EQ(named, 226);
    for (const int type : {-1, 999, 1301, 2508, 8559})
        EXPECT_EQ(audit_type_to_string(type), nullptr) << type;
}
