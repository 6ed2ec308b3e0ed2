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

// True when all of the bits are set; "flags & SOME" asks for any of them.
template <typename Value, typename Bits> constexpr bool FLAGS_SET(Value value, Bits bits) {
    return (value & bits) == bits;
}

// The flags, or none of them: flags | flag_if(relabel, MKDIR_LABEL)
template <typename Type> constexpr Type flag_if(bool condition, Type flags) {
    return condition ? flags : static_cast<Type>(0);
}

template <typename Value, typename... Candidates>
constexpr bool IN_SET(Value value, Candidates... candidates) {
    return ((value == static_cast<Value>(candidates)) || ...);
}

constexpr bool ISPOWEROF2(unsigned long number) { return number && !(number & (number - 1)); }

template <typename Item, unsigned long count> constexpr unsigned long ELEMENTSOF(const Item (&)[count]) {
    return count;
}

// Both store a result only when it fits, and say so.
template <typename Number> [[nodiscard]] constexpr bool add_fits(Number a, Number b, Number *ret) {
    Number sum{};
    return !__builtin_add_overflow(a, b, &sum) && (*ret = sum, true);
}
template <typename Number> [[nodiscard]] constexpr bool multiply_fits(Number a, Number b, Number *ret) {
    Number product{};
    return !__builtin_mul_overflow(a, b, &product) && (*ret = product, true);
}
