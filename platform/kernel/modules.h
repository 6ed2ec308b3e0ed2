#pragma once
// What makes an object file a kernel module: its own record, its description, its exports and parameters.
#include <errno.h>
#include <stddef.h>
#include <stdint.h>

struct Module {
    char name[56];
    int (*init)();
    void (*exit)();
};

// One exported function. Only a module that imports the name space gets at it.
struct ExportedSymbol {
    void (*address)();
    const char *name;
    const char *name_space;
};

struct ModuleParameter {
    const char *name;
    int *value;
    uint16_t permission; // of its file in sysfs, 0: not visible
};

// The record by which the kernel and other subsystems know this module.
extern "C" Module __this_module;

#define KERNEL_VERSION_MAGIC "6.18.33-1.hfx26 SMP preempt mod_unload modversions "

#define MODULE_NAME_(prefix, number) prefix##number
#define MODULE_NAME(prefix, number) MODULE_NAME_(prefix, number)

#define IN_SECTION(name) [[gnu::section(name), gnu::used]]

// A "name=value" text for the tools that list, load and match modules.
#define MODULE_INFO(text)                                                                                    \
    IN_SECTION(".modinfo") alignas(1) static const char MODULE_NAME(module_info_, __COUNTER__)[] = text

#define MODULE(name, init, exit)                                                                             \
    IN_SECTION(".gnu.linkonce.this_module") Module __this_module{name, init, exit};                          \
    MODULE_INFO("name=" name);                                                                               \
    MODULE_INFO("vermagic=" KERNEL_VERSION_MAGIC)

#define EXPORT_SYMBOL_GPL(symbol, name_space)                                                                \
    IN_SECTION("__ksymtab_gpl")                                                                              \
    static const ExportedSymbol exported_##symbol = {(void (*)()) symbol, #symbol, name_space}

#define MODULE_PARAMETER(variable, permission, description)                                                  \
    IN_SECTION("__param")                                                                                    \
    static const ModuleParameter parameter_##variable = {#variable, &variable, permission};                  \
    MODULE_INFO("parmtype=" #variable ":int");                                                               \
    MODULE_INFO("parm=" #variable ":" description)

// Functions that return an object give an error as one of the last addresses.
template <typename T> bool is_error(const T *object) { return (uintptr_t) object >= (uintptr_t) -4095; }
template <typename T> int error_of(const T *object) { return (int) (intptr_t) object; }

// The object that has the given one as its member.
#define OWNER_OF(object, Type, member)                                                                       \
    reinterpret_cast<Type *>(reinterpret_cast<char *>(object) - offsetof(Type, member))

extern "C" {
void *kzalloc(size_t size);
void kfree(const void *memory);
void get_random_bytes(void *bytes, size_t size);
void cond_resched();
}
