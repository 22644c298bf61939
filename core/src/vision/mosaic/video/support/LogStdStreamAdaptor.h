#pragma once

#include <ostream>
#include <streambuf>
#include <string>

#include "core/src/vision/mosaic/video/interfaces/Data.h"

namespace Tarrow {

/// While it lives, each line written to a stream goes to a callback, behind a prefix. Without a
/// callback the stream fails.
class LogStdStreamAdaptor : public std::streambuf {
public:
    LogStdStreamAdaptor(std::ostream& stream, ILogCallback* callback, const std::string& prefix);
    LogStdStreamAdaptor(const LogStdStreamAdaptor&) = delete;
    LogStdStreamAdaptor& operator=(const LogStdStreamAdaptor&) = delete;
    ~LogStdStreamAdaptor() override;

protected:
    int_type overflow(int_type character) override;

private:
    std::ostream& _stream;
    std::streambuf* _previousBuffer;
    ILogCallback* _callback;
    std::size_t _prefixLength;
    std::string _line;
};

}  // namespace Tarrow
