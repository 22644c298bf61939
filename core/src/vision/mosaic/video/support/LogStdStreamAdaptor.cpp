#include "core/src/vision/mosaic/video/support/LogStdStreamAdaptor.h"

namespace Tarrow {

LogStdStreamAdaptor::LogStdStreamAdaptor(std::ostream& stream, ILogCallback* callback,
                                         const std::string& prefix)
    : m_stream(stream),
      m_previousBuffer(stream.rdbuf()),
      m_callback(callback),
      m_prefixLength(prefix.size()),
      m_line(prefix) {
    stream.rdbuf(this);
}

LogStdStreamAdaptor::~LogStdStreamAdaptor() {
    m_stream.rdbuf(m_previousBuffer);
}

LogStdStreamAdaptor::int_type LogStdStreamAdaptor::overflow(int_type character) {
    if (!m_callback) return traits_type::eof();
    if (character == '\n' || character == '\r') {
        m_callback->log(m_line.c_str());
        m_line.resize(m_prefixLength);
    } else if (character != traits_type::eof()) {
        m_line += traits_type::to_char_type(character);
    }
    return traits_type::not_eof(character);
}

}  // namespace Tarrow
