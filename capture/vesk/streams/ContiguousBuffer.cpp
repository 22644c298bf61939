#include "capture/vesk/streams/ContiguousBuffer.h"

#include <algorithm>
#include <utility>

#include "libs/diagnostics/Log.h"

namespace VideoDecoding {

VContiguousBuffer::VContiguousBuffer(TReadFunction read, TReleaseFunction release, void* user,
                                     int readAhead, std::string name)
    : m_Read(read),
      m_Release(release),
      m_User(user),
      m_ReadAhead(std::max(readAhead, 0)),
      m_Name(std::move(name)) {}

int VContiguousBuffer::Request(TBytePointer pointer, int length, std::int64_t& shift) {
    TBytePointer moved = pointer;
    const bool isReady = ShiftBetween(pointer, GetUsableEnd()) >= length;
    const int result = isReady ? 0 : MakeContiguous(moved, length);
    shift = ShiftBetween(pointer, moved);
    return result;
}

int VContiguousBuffer::MakeContiguous(TBytePointer& pointer, std::int64_t length) {
    std::size_t offset = 0;
    if (IsConcatenated()) {
        offset = pointer - m_Buffer.data();
        const bool isInNewestChunk = offset >= m_BufferMap.back().m_BufferOffset;
        if (isInNewestChunk && m_RawEnd - ToRaw(pointer) >= length) {
            pointer = ToRaw(pointer);
            m_MaxSize = std::max(m_MaxSize, m_Buffer.size());
            Reset();
            return 0;
        }
        offset -= DropReleasedBytes();
    } else {
        if (pointer == m_RawEnd) {
            if (const int result = ReadChunk()) return result;
            pointer = m_Uncopied;
            if (m_RawEnd - pointer >= length) {
                ++m_AlignedRequests;
                return 0;
            }
        }
        m_Uncopied = pointer;
        ++m_Usages;
    }
    const int result = ExtendCopy(offset + length);
    pointer = m_Buffer.data() + offset;
    return result;
}

int VContiguousBuffer::ReadChunk() {
    TBytePointer begin = nullptr;
    TBytePointer end = nullptr;
    while (begin == end) {
        if (const int result = m_Read(m_User, &begin, &end)) return result;
    }
    m_Uncopied = begin;
    m_RawEnd = end;
    return 0;
}

int VContiguousBuffer::ExtendCopy(std::size_t size) {
    while (m_Buffer.size() < size) {
        if (const int result = m_Uncopied == m_RawEnd ? ReadChunk() : 0) return result;
        const std::size_t count =
            std::min<std::size_t>(m_RawEnd - m_Uncopied, size + m_ReadAhead - m_Buffer.size());
        m_BufferMap.push_back({m_Buffer.size(), m_Uncopied});
        m_Buffer.insert(m_Buffer.end(), m_Uncopied, m_Uncopied + count);
        m_Uncopied += count;
        ++m_Concatenations;
    }
    return 0;
}

// Without this, a stream of small chunks would end up in the copy as a whole.
std::size_t VContiguousBuffer::DropReleasedBytes() {
    const std::size_t count = m_BufferMap.front().m_BufferOffset;
    m_Buffer.erase(m_Buffer.begin(), m_Buffer.begin() + count);
    for (VPiece& piece : m_BufferMap) piece.m_BufferOffset -= count;
    return count;
}

TBytePointer VContiguousBuffer::ToRaw(TBytePointer pointer) const {
    if (!IsInCopy(pointer)) return pointer;
    const std::size_t offset = pointer - m_Buffer.data();
    const VPiece& piece = *FindPiece(offset);
    return piece.m_Raw + (offset - piece.m_BufferOffset);
}

std::int64_t VContiguousBuffer::ReleaseUpTo(TBytePointer pointer) {
    const std::int64_t shift = m_Release(m_User, ToRaw(pointer));
    m_RawEnd = Shifted(m_RawEnd, shift);
    if (!IsConcatenated()) return shift;

    m_Uncopied = Shifted(m_Uncopied, shift);
    if (pointer == GetUsableEnd()) {
        Reset();
        return ShiftBetween(pointer, m_Uncopied);
    }
    if (IsInCopy(pointer)) {
        const VPiece rest{static_cast<std::size_t>(pointer - m_Buffer.data()), ToRaw(pointer)};
        m_BufferMap.erase(m_BufferMap.begin(), FindPiece(rest.m_BufferOffset));
        m_BufferMap.front() = rest;
    }
    for (VPiece& piece : m_BufferMap) piece.m_Raw = Shifted(piece.m_Raw, shift);
    return 0;
}

void VContiguousBuffer::Reset() {
    m_Buffer.clear();
    m_BufferMap.clear();
}

std::string VContiguousBuffer::GetStatistics() const {
    return Vantrace::Format(
        "%s buffer_num_usages=%d buffer_max_size=%d buffer_num_concatenates=%d aligned_requests=%d",
        m_Name, m_Usages, m_MaxSize, m_Concatenations, m_AlignedRequests);
}

// The end of the copy counts, and its released beginning does not.
bool VContiguousBuffer::IsInCopy(TBytePointer pointer) const {
    if (!IsConcatenated()) return false;
    const auto offset = static_cast<std::size_t>(ShiftBetween(m_Buffer.data(), pointer));
    return offset >= m_BufferMap.front().m_BufferOffset && offset <= m_Buffer.size();
}

TBytePointer VContiguousBuffer::GetUsableEnd() const {
    return IsConcatenated() ? m_Buffer.data() + m_Buffer.size() : m_RawEnd;
}

auto VContiguousBuffer::FindPiece(std::size_t offset) const -> std::vector<VPiece>::const_iterator {
    return std::ranges::upper_bound(m_BufferMap, offset, {}, &VPiece::m_BufferOffset) - 1;
}

}  // namespace VideoDecoding
