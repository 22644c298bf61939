/*
 * Gathers characters in a fixed buffer and writes them to standard error when it is full, flushed
 * or destroyed.
 */
#include "capture/utils/DebugOutput.h"

#include <cstdio>

VDebugOutputBuffer::VDebugOutputBuffer() {
    setp(m_Text.data(), m_Text.data() + m_Text.size());
}

VDebugOutputBuffer::~VDebugOutputBuffer() {
    VDebugOutputBuffer::sync();
}

VDebugOutputBuffer::int_type VDebugOutputBuffer::overflow(int_type character) {
    // Anything but end-of-file reports success, so a call without a character returns 0.
    if (character == traits_type::eof()) return 0;
    if (pptr() == epptr()) sync();
    return sputc(traits_type::to_char_type(character));
}

int VDebugOutputBuffer::sync() {
    std::fwrite(pbase(), 1, pptr() - pbase(), stderr);
    setp(pbase(), epptr());
    return 0;
}

std::ostream& DebugOutputStream() {
    // Constructed before the stream and so destroyed after it.
    static VDebugOutputBuffer buffer;
    static std::ostream stream(&buffer);
    return stream;
}
