/*
 * Takes the place of a stream's buffer, gathers characters into a line and sends it to a callback
 * at each line end. The stream has to outlive the adaptor, whose destructor puts the former buffer
 * back.
 */
#include "core/src/vision/mosaic/video/support/LogStdStreamAdaptor.h"

namespace Tarrow {

LogStdStreamAdaptor::LogStdStreamAdaptor(std::ostream& stream, ILogCallback* callback,
                                         const std::string& prefix)
    : _stream(stream),
      _previousBuffer(stream.rdbuf()),
      _callback(callback),
      _prefixLength(prefix.size()),
      _line(prefix) {
    stream.rdbuf(this);
}

LogStdStreamAdaptor::~LogStdStreamAdaptor() {
    _stream.rdbuf(_previousBuffer);
}

// No put area is set up, so characters written to the stream arrive here one by one.
LogStdStreamAdaptor::int_type LogStdStreamAdaptor::overflow(int_type character) {
    if (!_callback) return traits_type::eof();
    if (character == '\n' || character == '\r') {
        _callback->log(_line.c_str());
        _line.resize(_prefixLength);
    } else if (character != traits_type::eof()) {
        _line += traits_type::to_char_type(character);
    }
    return traits_type::not_eof(character);
}

}  // namespace Tarrow
