#pragma once
// Ownership as a type. The C interfaces hand out plain pointers; these wrappers release them on every way
// out.

// Holds one object and releases it with the given function. Out() and InOut() pass it to the C interfaces.
template <typename T, auto free_object> class Owned {
public:
    constexpr Owned() = default;
    constexpr Owned(decltype(nullptr)) {}
    constexpr explicit Owned(T *object) : object_(object) {}
    Owned(Owned &&other) : object_(other.release()) {}
    Owned &operator=(Owned &&other) {
        reset(other.release());
        return *this;
    }
    ~Owned() { reset(); }

    T *get() const { return object_; }
    T *operator->() const { return object_; }
    auto &operator*() const { return *object_; }
    auto &operator[](auto index) const { return object_[index]; }
    explicit operator bool() const { return object_; }

    // Hands the object over: the caller releases it from now on.
    [[nodiscard]] T *release() {
        T *object = object_;
        object_ = nullptr;
        return object;
    }
    void reset(T *object = nullptr) {
        T *old = object_;
        object_ = object;
        if (old)
            (void) free_object(old);
    }

private:
    template <typename U, auto r> friend U **Out(Owned<U, r> &owned);
    template <typename U, auto r> friend U **InOut(Owned<U, r> &owned);
    T *object_ = nullptr;
};

// For a function that writes a new object on success.
template <typename T, auto free_object> T **Out(Owned<T, free_object> &owned) {
    owned.reset();
    return &owned.object_;
}

// For a function that changes or replaces the object it is given.
template <typename T, auto free_object> T **InOut(Owned<T, free_object> &owned) { return &owned.object_; }

// Runs a piece of code on every way out of the scope: OnExit restore([&] { umask(old); });
template <typename Action> class [[nodiscard]] OnExit {
public:
    explicit OnExit(Action action) : action_(action) {}
    OnExit(const OnExit &) = delete;
    ~OnExit() {
        if (armed_)
            action_();
    }
    void dismiss() { armed_ = false; }

private:
    Action action_;
    bool armed_ = true;
};
