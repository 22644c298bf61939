#pragma once

#include <array>
#include <ostream>
#include <streambuf>

/// Passes text to the standard error stream, where a debugger shows it, at each flush and whenever
/// 512 characters have gathered.
class VDebugOutputBuffer : public std::streambuf {
public:
    VDebugOutputBuffer();
    VDebugOutputBuffer(const VDebugOutputBuffer&) = delete;
    VDebugOutputBuffer& operator=(const VDebugOutputBuffer&) = delete;
    ~VDebugOutputBuffer() override;

protected:
    int_type overflow(int_type character) override;
    int sync() override;

private:
    std::array<char, 512> m_Text{};
};

/// The process's stream over a `VDebugOutputBuffer`; for one thread at a time.
std::ostream& DebugOutputStream();
