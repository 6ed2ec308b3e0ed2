/*
 * Getters of a device that answer through a return code and an out pointer become std::string
 * values here, so a test can check a result or an error in one comparison. Single values pass
 * through text_or_error, while iterations are joined with single spaces. The device comes from
 * device_at or the caller and is only borrowed by the helpers.
 */
#pragma once
// What devices say, as texts to compare: "-ENOENT" where they have nothing to say.
#include "libcorvane/cv-device/device.h"

#include <gtest/gtest.h>
#include <set>
#include <string.h>
#include <string>

// The code alone decides: -2 gives "-ENOENT" and the text isn't looked at. With 0 or more the
// getter must have set the text, as a std::string can't be made from null.
inline std::string text_or_error(int r, const char *text) {
    return r < 0 ? std::string("-") + strerrorname_np(-r) : text;
}

inline std::string ask(int (*get)(cv_device *device, const char **ret), const OwnedDevice &device) {
    const char *text = nullptr;
    const int r = get(device.get(), &text);
    return text_or_error(r, text);
}

inline std::string property(const OwnedDevice &device, const char *key) {
    const char *text = nullptr;
    const int r = cv_device_get_property_value(device.get(), key, &text);
    return text_or_error(r, text);
}

inline std::string attribute(const OwnedDevice &device, const char *name) {
    const char *text = nullptr;
    const int r = cv_device_get_sysattr_value(device.get(), name, &text);
    return text_or_error(r, text);
}

inline OwnedDevice device_at(const std::string &syspath) {
    OwnedDevice device;
    // EXPECT rather than ASSERT, which can't be used in a function that returns a value; so the
    // caller goes on even after a failure.
    EXPECT_EQ(cv_device_new_from_syspath(Out(device), syspath.c_str()), 0) << syspath;
    return device;
}

// All properties in order, as "A=1 B=2".
inline std::string properties(const OwnedDevice &device) {
    std::string all;
    const char *value;
    // Each step refills value along with the key, so both are copied into the result before the
    // next call.
    for (const char *key = cv_device_get_property_first(device.get(), &value); key;
         key = cv_device_get_property_next(device.get(), &value))
        all += (all.empty() ? "" : " ") + std::string(key) + "=" + value;
    return all;
}

// What an iteration gives, sorted: it comes in no particular order.
inline std::string listed(const OwnedDevice &device, const char *(*first)(cv_device *),
                          const char *(*next)(cv_device *) ) {
    // The set sorts, so "b" and "a" give "a b"; a text that came twice would show up once.
    std::set<std::string> texts;
    for (const char *text = first(device.get()); text; text = next(device.get()))
        texts.insert(text);
    std::string all;
    for (const std::string &text : texts)
        all += (all.empty() ? "" : " ") + text;
    return all;
}

inline std::string tags(const OwnedDevice &device) {
    return listed(device, cv_device_get_tag_first, cv_device_get_tag_next);
}
inline std::string current_tags(const OwnedDevice &device) {
    return listed(device, cv_device_get_current_tag_first, cv_device_get_current_tag_next);
}
inline std::string devlinks(const OwnedDevice &device) {
    return listed(device, cv_device_get_devlink_first, cv_device_get_devlink_next);
}
inline std::string attributes(const OwnedDevice &device) {
    return listed(device, cv_device_get_sysattr_first, cv_device_get_sysattr_next);
}
