#pragma once
// The descriptors that this process holds, to compare before and after: EXPECT_EQ(open_descriptors(),
// before);
#include <map>
#include <string>

std::map<int, std::string> open_descriptors();
