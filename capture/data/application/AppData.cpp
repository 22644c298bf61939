/*
 * Sets up the application state and carries out its setters, each of which stores the new value
 * before it notifies. Listeners run inside the call and can already read that value. A change of
 * the frame range can fire two notifiers, first that of the current frame and then that of the
 * range.
 */
#include "capture/data/application/AppData.h"

#include "capture/data/application/ApplicationProperties.h"
#include "capture/data/application/Random.h"

namespace Fenra {
namespace {

using TBound = std::optional<std::uint64_t>;

bool GetBounds(const TBound& lower, const TBound& upper, std::uint64_t& first,
               std::uint64_t& last) {
    // One bound alone counts as no range.
    if (!lower || !upper) return false;
    first = *lower;
    last = *upper;
    return true;
}

}  // namespace

VAppData::VAppData() : m_PropertyManager(std::make_shared<VPropertyManager>()) {
    InitRandomEngine(m_RandomEngine);
    RegisterApplicationProperties(m_PropertyManager);
}

VAppData::~VAppData() = default;

void VAppData::SetCurrentFrameIndex(std::uint64_t index) {
    m_CurrentFrameIndex = index;
    m_CurrentFrameChanged();
}

void VAppData::SetFrameRange(std::uint64_t first, std::uint64_t last, bool notify) {
    m_FrameRangeFirst = first;
    m_FrameRangeLast = last;
    // With the current frame at 5, a range of 10 to 20 moves it to 10. The bounds are stored by
    // then, so a listener of the current frame sees the new range.
    if (m_CurrentFrameIndex < first) {
        SetCurrentFrameIndex(first);
    } else if (m_CurrentFrameIndex > last) {
        SetCurrentFrameIndex(last);
    }
    if (notify) m_FrameRangeChanged();
}

bool VAppData::GetFrameRange(std::uint64_t& first, std::uint64_t& last) const {
    return GetBounds(m_FrameRangeFirst, m_FrameRangeLast, first, last);
}

bool VAppData::GetFallbackFrameRange(std::uint64_t& first, std::uint64_t& last) const {
    return GetBounds(m_FallbackFrameRangeFirst, m_FallbackFrameRangeLast, first, last);
}

void VAppData::SetIdSet(const std::vector<std::int32_t>& ids) {
    // The set drops repeated ids, and its overload does the storing and notifying.
    SetIdSet(std::set(ids.begin(), ids.end()));
}

void VAppData::SetIdSet(const std::set<std::int32_t>& ids) {
    m_IdSet = ids;
    m_IdSetChanged();
}

void VAppData::GetIdSet(std::vector<std::int32_t>& ids) const {
    ids.assign(m_IdSet.begin(), m_IdSet.end());
}

}  // namespace Fenra
