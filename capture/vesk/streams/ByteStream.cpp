#include "capture/vesk/streams/ByteStream.h"

#include <algorithm>
#include <boost/function/function_base.hpp>
#include <iostream>
#include <utility>

#include "capture/utils/File64.h"

namespace VideoDecoding {
namespace {

int Visit(const IByteStream::TVisitor& visitor, TBytePointer piece, std::size_t size) {
    if (!visitor) throw boost::bad_function_call();
    return visitor(piece, size);
}

}  // namespace

int VByteStream::GetNextChunk(TBytePointer& begin, TBytePointer& end) {
    std::vector<std::uint8_t> chunk(std::min(m_ChunkSize, m_Unread));
    std::uint64_t size = 0;
    const int result = FileRead64(m_Fd, chunk.data(), chunk.size(), &size);
    if (result < 0) return result;
    m_Unread = result == kEndOfData ? 0 : m_Unread - size;
    if (size == 0) return kEndOfData;

    chunk.resize(size);
    m_EndPosition += size;
    begin = m_Chunks.emplace_back(std::move(chunk)).data();
    end = begin + size;
    return 0;
}

std::uint64_t VByteStream::GetPosition(TBytePointer pointer) {
    const auto index = FindChunk(pointer);
    if (!index) return m_FirstPosition;
    return m_FirstPosition + *index * m_ChunkSize + (pointer - m_Chunks[*index].data());
}

TBytePointer VByteStream::GetPointer(std::uint64_t position) {
    if (m_Chunks.empty() || position < m_FirstPosition || position > m_EndPosition) return nullptr;
    const std::uint64_t offset = position - m_FirstPosition;
    const std::uint64_t index = std::min<std::uint64_t>(offset / m_ChunkSize, m_Chunks.size() - 1);
    return m_Chunks[index].data() + (offset - index * m_ChunkSize);
}

int VByteStream::ForEachPiece(const TVisitor& visitor, std::uint64_t begin, std::uint64_t end) {
    if (begin < m_FirstPosition || end > m_EndPosition) return -1;
    while (begin < end) {
        const std::uint64_t size = std::min(end - begin, m_ChunkSize - begin % m_ChunkSize);
        if (const int result = Visit(visitor, GetPointer(begin), size)) return result;
        begin += size;
    }
    return 0;
}

std::int64_t VByteStream::Release(TBytePointer pointer) {
    const std::size_t count = FindChunk(pointer).value_or(0);
    m_Chunks.erase(m_Chunks.begin(), m_Chunks.begin() + count);
    m_FirstPosition += count * m_ChunkSize;
    return 0;
}

std::optional<std::size_t> VByteStream::FindChunk(TBytePointer pointer) const {
    for (std::size_t index = m_Chunks.size(); index-- > 0;) {
        const std::int64_t offset = ShiftBetween(m_Chunks[index].data(), pointer);
        if (offset >= 0 && offset <= std::ssize(m_Chunks[index])) return index;
    }
    ReportStrayPointer(pointer);
    return std::nullopt;
}

void VByteStream::ReportStrayPointer(TBytePointer pointer) const {
    const auto address = [](const void* place) { return place; };
    const auto end = [&](const auto& chunk) { return address(chunk.data() + chunk.size()); };

    std::cerr << __FILE__ << ':' << __LINE__ << ": error. (void*)pos=" << address(pointer)
              << " self->m_chunks.size()=" << m_Chunks.size() << '\n';
    for (std::size_t i = 0; i < m_Chunks.size(); ++i) {
        std::cerr << " i=" << i << " (void*)self->m_chunks[i]=" << address(m_Chunks[i].data())
                  << " (void*)(self->m_chunks[i] + self->m_chunk_size)=" << end(m_Chunks[i])
                  << '\n';
    }
    if (!m_Chunks.empty()) {
        std::cerr << " (void*)self->m_chunks.back()=" << address(m_Chunks.back().data())
                  << " (void*) ( self->m_chunks.back() + self->m_chunk_size)="
                  << end(m_Chunks.back()) << '\n';
    }
    std::cerr << std::endl;
}

int VByteStreamMemory::GetNextChunk(TBytePointer& begin, TBytePointer& end) {
    if (std::exchange(m_Delivered, true)) return kEndOfData;
    begin = m_Begin;
    end = m_Begin + m_Size;
    return 0;
}

TBytePointer VByteStreamMemory::GetPointer(std::uint64_t position) {
    return position <= m_Size ? m_Begin + position : nullptr;
}

int VByteStreamMemory::ForEachPiece(const TVisitor& visitor, std::uint64_t begin,
                                    std::uint64_t end) {
    if (begin > end || end > m_Size) return -1;
    return Visit(visitor, m_Begin + begin, end - begin);
}

}  // namespace VideoDecoding
