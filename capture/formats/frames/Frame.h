#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

/// One set for each camera, reached only by copying. An index without a set is ignored.
template <class Set>
class IFrame {
public:
    virtual ~IFrame() = default;
    virtual std::uint32_t Count() const = 0;
    virtual void Resize(std::uint32_t count) = 0;
    virtual void GetSet(std::uint32_t camera, Set& set) const = 0;
    virtual void SetSet(std::uint32_t camera, const Set& set) = 0;
    virtual void Erase(std::uint32_t camera) = 0;
    virtual void CopyTo(IFrame& destination) const = 0;

    void CopyFrom(const IFrame& source) { source.CopyTo(*this); }
};

/// A frame that a reader can fill in place.
template <class Set, class DirectSet>
class IFrameDirect : public IFrame<Set> {
public:
    /// Null for an index without a set; otherwise valid for as long as the frame lives.
    virtual const DirectSet* GetSetPtr(std::uint32_t camera) const = 0;
    virtual DirectSet* GetSetPtr(std::uint32_t camera) = 0;
};

/// Keeps sets that fall out of use, cleared, so that reading frame after frame stops allocating.
template <class PlainSet, class DirectSet, class Set>
class VFramePool : public IFrameDirect<PlainSet, DirectSet> {
public:
    VFramePool() = default;
    VFramePool(const VFramePool& other) : IFrameDirect<PlainSet, DirectSet>() { *this = other; }
    explicit VFramePool(const IFrame<PlainSet>& source) { source.CopyTo(*this); }

    VFramePool& operator=(const VFramePool& other) {
        other.CopyTo(*this);
        return *this;
    }

    std::uint32_t Count() const override { return m_Count; }

    void Resize(std::uint32_t count) override {
        for (std::uint32_t camera = count; camera < m_Count; ++camera) m_Pool[camera]->Clear();
        m_Pool.reserve(count);
        while (m_Pool.size() < count) m_Pool.push_back(std::make_unique<Set>());
        m_Count = count;
    }

    void GetSet(std::uint32_t camera, PlainSet& set) const override {
        if (camera < m_Count) m_Pool[camera]->CopyTo(set);
    }

    void SetSet(std::uint32_t camera, const PlainSet& set) override {
        if (camera < m_Count) set.CopyTo(*m_Pool[camera]);
    }

    void Erase(std::uint32_t camera) override {
        if (camera >= m_Count) return;
        const auto erased = m_Pool.begin() + camera;
        std::rotate(erased, erased + 1, m_Pool.begin() + m_Count);
        Resize(m_Count - 1);
    }

    void CopyTo(IFrame<PlainSet>& destination) const override {
        if (&destination == this) return;
        destination.Resize(m_Count);
        for (std::uint32_t camera = 0; camera < m_Count; ++camera) {
            destination.SetSet(camera, *m_Pool[camera]);
        }
    }

    const Set* GetSetPtr(std::uint32_t camera) const override { return Find(camera); }
    Set* GetSetPtr(std::uint32_t camera) override { return Find(camera); }

    /// Empties every set and keeps their number.
    void ClearSets() {
        for (std::uint32_t camera = 0; camera < m_Count; ++camera) {
            m_Pool[camera]->ClearForNextFrame();
        }
    }

private:
    Set* Find(std::uint32_t camera) const {
        return camera < m_Count ? m_Pool[camera].get() : nullptr;
    }

    std::uint32_t m_Count = 0;
    std::vector<std::unique_ptr<Set>> m_Pool;
};
