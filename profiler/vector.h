#pragma once
// The profiler's growable array of plain values, and its sort, which hands a context to the comparison.
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <type_traits>
#include <utility>

struct int_pair_t {
    int x, y;
};

template <typename T> using CompareItems = int (*)(const T *a, const T *b, void *context);

// Sorts in place, not stable.
template <typename T> void qsort(T *base, size_t count, CompareItems<T> compare, void *context) {
    const auto order = [&](T *a, T *b) {
        if (compare(a, b, context) > 0)
            std::swap(*a, *b);
    };
    while (count > 5) {
        T *low = base, *high = base + count - 1, *middle = base + count / 2;
        order(low, middle);
        order(middle, high);
        order(low, middle);

        // Everything before `low` is no greater than the middle element, everything after `high` no less.
        // Equal elements are swapped too: that spreads them over both sides.
        for (low++, high--;;) {
            while (low < middle && compare(low, middle, context) < 0)
                low++;
            while (high > middle && compare(high, middle, context) > 0)
                high--;
            if (low == high)
                break;
            std::swap(*low, *high);
            if (low == middle)
                middle = high;
            else if (high == middle)
                middle = low;
            low += low != middle;
            high -= high != middle;
        }

        const auto before = static_cast<size_t>(middle - base), after = count - before - 1;
        if (before < after) {
            qsort(base, before, compare, context);
            base = middle + 1;
            count = after;
        } else {
            qsort(middle + 1, after, compare, context);
            count = before;
        }
    }
    for (size_t i = 1; i < count; i++)
        for (T *item = base + i; item > base && compare(item - 1, item, context) > 0; item--)
            std::swap(item[-1], *item);
}

// Owns the array, never what its elements point to.
template <typename T> class Vector {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    Vector() = default;
    Vector(const Vector &) = delete;
    Vector &operator=(const Vector &) = delete;
    virtual ~Vector() { free(data_); }
    virtual int type() { return 0; }
    virtual void dump(const char *) {}

    int64_t size() const { return count_; }
    T &fetch(int64_t index) const { return data_[index]; }
    T *begin() const { return data_; }
    T *end() const { return data_ + count_; }

    void append(T item) { store(count_, item); }

    // A gap before the element is filled with zeros.
    void store(int64_t index, T item) {
        if (index >= limit_)
            grow(index);
        if (index >= count_) {
            memset(static_cast<void *>(data_ + count_), 0, static_cast<size_t>(index - count_) * sizeof(T));
            count_ = index + 1;
        }
        data_[index] = item;
    }

    void sort(CompareItems<T> compare, void *context) {
        qsort(data_, static_cast<size_t>(count_), compare, context);
        sorted_ = true;
    }

private:
    void grow(int64_t index) {
        constexpr int64_t MOST_AT_ONCE = int64_t{1} << 30;
        if (limit_ < 16)
            limit_ = 16;
        while (limit_ <= index)
            limit_ += limit_ <= MOST_AT_ONCE ? limit_ : MOST_AT_ONCE;
        void *grown = reallocarray(data_, static_cast<size_t>(limit_), sizeof(T));
        if (!grown) {
            fprintf(stderr, "Out of memory\n");
            abort();
        }
        data_ = static_cast<T *>(grown);
    }

    T *data_ = nullptr;
    int64_t count_ = 0;
    int64_t limit_ = 0;
    bool sorted_ = false;
};
