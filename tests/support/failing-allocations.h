#pragma once
// Repeats a piece of a test with the first allocation failing, then the second, and so on, until one run
// needs fewer. What the test itself allocates with `new` always succeeds.
//
//     for (FailingAllocation nth; nth.again();) {
//         const int r = copy_list(list, &copy);
//         EXPECT_EQ(r, nth.failed() ? -ENOMEM : 0);
//     }

class FailingAllocation {
public:
    FailingAllocation() = default;
    FailingAllocation(const FailingAllocation &) = delete;
    ~FailingAllocation();

    bool again();
    bool failed() const; // whether this run met the failure

private:
    int n_ = 0;
};
