#pragma once
// Damages inputs in the ways that break readers: single bits, cuts, repeats, pieces of other inputs, and
// numbers at their edges.

#include <random>
#include <string>
#include <vector>

class Mutator {
public:
    void Add(std::string input) { mInputs.push_back(std::move(input)); }
    size_t Count() const { return mInputs.size(); }
    std::string Next();

private:
    size_t Below(size_t limit) { return mRandom() % limit; }
    const std::string& Any() { return mInputs[Below(mInputs.size())]; }
    void Damage(std::string& input);
    void PutNumber(std::string& input, size_t at);

    std::vector<std::string> mInputs;
    std::mt19937 mRandom{std::random_device()()};
};
