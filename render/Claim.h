#pragma once
// A few bytes of a record may ask for megabytes, as often as the file likes. So textures and films each take
// theirs from an allowance that all of their kind share, and hold it by one of these.

#include <cstddef>
#include <utility>

class Claim {
public:
    Claim() = default;
    ~Claim() { Release(); }
    Claim(const Claim&) = delete;
    Claim& operator=(const Claim&) = delete;

    // In place of what it held. False, and it holds nothing, when less than that is left.
    bool Take(size_t& allowance, size_t amount) {
        Release();
        if (amount > allowance) return false;
        allowance -= amount;
        mAllowance = &allowance;
        mAmount = amount;
        return true;
    }

    void Release() {
        if (mAllowance) *std::exchange(mAllowance, nullptr) += mAmount;
    }

private:
    size_t* mAllowance = nullptr;
    size_t mAmount = 0;
};
