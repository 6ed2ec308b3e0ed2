#pragma once
// Enumerations whose values are bits: CV_FLAGS(ForkFlags) makes FORK_WAIT | FORK_LOG a ForkFlags again.
// It stands outside of CV_API blocks; the enumeration names its underlying type.

#define CV_FLAGS(Type)                                                                                       \
    constexpr Type operator|(Type a, Type b) { return static_cast<Type>(+a | +b); }                          \
    constexpr Type operator&(Type a, Type b) { return static_cast<Type>(+a & +b); }                          \
    constexpr Type operator^(Type a, Type b) { return static_cast<Type>(+a ^ +b); }                          \
    constexpr Type operator~(Type a) { return static_cast<Type>(~+a); }                                      \
    constexpr Type &operator|=(Type &a, Type b) { return a = a | b; }                                        \
    constexpr Type &operator&=(Type &a, Type b) { return a = a & b; }                                        \
    static_assert(true)
