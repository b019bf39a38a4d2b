#include "tests/fuzz/driver/Mutator.h"

#include <algorithm>
#include <cstring>

std::string Mutator::Next() {
    std::string input = Any();
    for (size_t changes = 1 + Below(1 << Below(4)); changes > 0 && !input.empty(); --changes) Damage(input);
    return input;
}

// Most damage leaves everything in its place, since a record is lost behind the first byte that has moved.
void Mutator::Damage(std::string& input) {
    const size_t at = Below(input.size());
    const size_t length = 1 + Below(std::min<size_t>(input.size() - at, 1 << Below(8)));
    const std::string& other = Any();
    const std::string piece = other.substr(Below(other.size() + 1), length);
    switch (Below(16)) {
    case 0:
        input.resize(at);
        break;
    case 1:
        input.erase(at, length);
        break;
    case 2:
        input.insert(at, input.substr(at, length));
        break;
    case 3:
        input.insert(at, piece);
        break;
    case 4:
        input.replace(at, piece.size(), piece);
        break;
    case 5:
        input.replace(at, std::string::npos, other, std::min(at, other.size()), std::string::npos);
        break;
    case 6:
    case 7:
        input[at] ^= char(1 << Below(8));
        break;
    case 8:
        input[at] = char(mRandom());
        break;
    case 9:
    case 10:
        input[at] += char(Below(9) - 4);
        break; // revisions, counts, names that differ in a digit
    case 11:
        input[at] = char(Below(40));
        break;
    default:
        PutNumber(input, at);
        break;
    }
}

void Mutator::PutNumber(std::string& input, size_t at) {
    // Of lengths and counts; then as floats 1, -1, huge, tiny, infinite and no number.
    static constexpr uint32_t kEdges[] = {0,          1,          0x7f,       0xff,       0x7fff,
                                          0xffff,     0xffffff,   0x7fffffff, 0x80000000, 0xffffffff,
                                          0x3f800000, 0xbf800000, 0x7e800000, 0xfe800000, 0x00800000,
                                          0x7f800000, 0x7fc00000};
    uint32_t number = kEdges[Below(std::size(kEdges))];
    if (Below(2)) number = __builtin_bswap32(number);
    std::memcpy(&input[at], &number, std::min<size_t>(sizeof(number), input.size() - at));
}
