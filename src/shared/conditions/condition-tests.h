#pragma once
// The tests behind the kinds of conditions. Each answers 1, 0 or a negative errno value for the setting's
// parameter.
#include "shared/conditions/start-conditions.h"

typedef int (*ConditionTest)(char *parameter, strv_view environment);
ConditionTest condition_test_of(ConditionType type);

// Those whose parameters are a small language, or whose answer takes more than one look.
int condition_test_firmware(const char *parameter);
int condition_test_kernel_version(const char *parameter);
int condition_test_os_release(const char *parameter);
int condition_test_needs_update(const char *parameter);
int condition_test_psi(const char *resource, const char *parameter); // "memory", "cpu" or "io"
