#pragma once
// Spin locks for code that also runs in interrupts, mutexes for code that may sleep.

struct SpinLock {
    unsigned taken;
};

struct Mutex {
    unsigned taken;
};

extern "C" {
void spin_lock_init(SpinLock *lock);
unsigned long spin_lock_irqsave(SpinLock *lock);
void spin_unlock_irqrestore(SpinLock *lock, unsigned long flags);
void cpu_relax();

void mutex_init(Mutex *mutex);
void mutex_lock(Mutex *mutex);
void mutex_unlock(Mutex *mutex);
}

// Holds a spin lock with this CPU's interrupts off.
class [[nodiscard]] InterruptsOff {
public:
    explicit InterruptsOff(SpinLock &lock) : lock_(lock), flags_(spin_lock_irqsave(&lock)) {}
    InterruptsOff(const InterruptsOff &) = delete;
    ~InterruptsOff() { spin_unlock_irqrestore(&lock_, flags_); }

    // Lets others have the lock for a moment.
    void yield() {
        spin_unlock_irqrestore(&lock_, flags_);
        cpu_relax();
        flags_ = spin_lock_irqsave(&lock_);
    }

private:
    SpinLock &lock_;
    unsigned long flags_;
};

class [[nodiscard]] Locked {
public:
    explicit Locked(Mutex &mutex) : mutex_(mutex) { mutex_lock(&mutex); }
    Locked(const Locked &) = delete;
    ~Locked() { mutex_unlock(&mutex_); }

private:
    Mutex &mutex_;
};
