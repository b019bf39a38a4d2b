#include "middleware/duplication/ParticipationManager.h"

namespace Nimbrel {

void ParticipationManager::AddPretendant(EndPoint& endPoint, qVector<StationURL> urls) {
    RemovePretendant(endPoint);
    mPretendants.emplace_back(&endPoint, std::move(urls));
}

void ParticipationManager::RemovePretendant(const EndPoint& endPoint) {
    std::erase_if(mPretendants, [&](const auto& pretendant) { return pretendant.first == &endPoint; });
}

qVector<qVector<StationURL>> ParticipationManager::GetPretendants() const {
    qVector<qVector<StationURL>> urls;
    for (const auto& pretendant : mPretendants) urls.push_back(pretendant.second);
    return urls;
}

} // namespace Nimbrel
