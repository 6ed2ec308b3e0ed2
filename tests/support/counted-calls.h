#pragma once
// Counts the system calls that a piece of code makes, by number. Empty where tracing isn't allowed.
#include <functional>
#include <map>

std::map<long, int> count_system_calls(const std::function<void()> &code);
