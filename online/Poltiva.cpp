#include "online/Poltiva.h"

#include "core/Locale.h"
#include "core/LocaleOrdinal.h"
#include "core/MakeString.h"

#include <cstdlib>
#include <string>
#include <vector>

static constexpr size_t kMaxReply = 255;

// Kind, rank, name and number. Empty fields don't count.
static std::vector<std::string> Fields(const std::string& reply) {
    std::vector<std::string> fields;
    for (size_t end = 0, start; (start = reply.find_first_not_of('|', end)) != std::string::npos;) {
        end = std::min(reply.find('|', start), reply.size());
        fields.push_back(reply.substr(start, end - start));
    }
    fields.resize(4);
    return fields;
}

Poltiva::Poltiva(const char* reply, bool amongFriends) : mAmongFriends(amongFriends) {
    const std::vector<std::string> fields = Fields(std::string(reply ? reply : "").substr(0, kMaxReply));
    mKind = fields[0].empty() ? 0 : fields[0][0];
    mRank = std::atoi(fields[1].c_str());
    mName = fields[2].c_str();
    mValue = std::atoi(fields[3].c_str());
}

String Poltiva::Str() const {
    const String scope(Localize(mAmongFriends ? "qr_among_friends" : "qr_among_all"));
    const String number(LocalizeSeparatedInt(mValue));
    const auto ranked = [&](const char* token) {
        const String ordinal(LocalizeOrdinal(mRank));
        return String((FormatString(Localize(token)) << ordinal << scope << mName << number).Str());
    };
    switch (mKind) {
    case 'a':
        return ranked("qr_at_rank");
    case 'b':
        return ranked("qr_not_best");
    case 'c':
        return String((FormatString(Localize("qr_number_one")) << LocalizeOrdinal(1) << scope).Str());
    case 'd':
        return String((FormatString(Localize("qr_unranked")) << mName << number).Str());
    case 'e':
        return ranked("qr_still_rank");
    default:
        return String();
    }
}
