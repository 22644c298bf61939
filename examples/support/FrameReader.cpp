#include "FrameReader.h"

#include <quarnel/codecs/mpeg2/systems/SystemUtilities.h>

#include <algorithm>
#include <fstream>

#include "Require.h"
#include "Ticks.h"

using namespace quarnel;
using codecs::mpeg2::SystemUtilities;
using vision::MPEG2TSVideoSource;

namespace {

bool isTransportStream(const std::string& path) {
    std::string start(1 << 16, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(start.data(), start.size());
    Buffer bytes;
    bytes.write(start.substr(0, file.gcount()));
    SystemUtilities::SystemTypeEnum type{};
    return SystemUtilities::detect(bytes, type) && type == SystemUtilities::TRANSPORT_STREAM;
}

}  // namespace

FrameReader::FrameReader(const std::string& path) : _path(path), _source(path, false) {
    _source.addDecoder(_mpeg2, MPEG2TSVideoSource::MPEG2);
    _source.addDecoder(_h264, MPEG2TSVideoSource::H264);
    _status = _source.initialize();
    require(_status != MPEG2TSVideoSource::FILE_ERROR, path, "cannot be read");
    require(_status == MPEG2TSVideoSource::SUCCESS, path,
            isTransportStream(path) ? "lists no MPEG-2 or H.264 video"
                                    : "not an MPEG transport stream");
}

bool FrameReader::next() {
    std::uint64_t time = 0;
    do {  // behind what the decoder refuses, it goes on
        _status = _source.getNextImage(_image, time, 0);
    } while (_status == MPEG2TSVideoSource::DECODE_ERROR);
    const bool hasEnded = _status == MPEG2TSVideoSource::END_OF_STREAM ||
                          _status == MPEG2TSVideoSource::UNSUPPORTED_STREAM;
    require(_status == MPEG2TSVideoSource::SUCCESS || hasEnded, _path, "cannot be read");
    if (hasEnded) return false;
    _time = std::max<std::int64_t>(time, _time + 1);
    if (!_firstTime) _firstTime = _time;
    return true;
}

void FrameReader::rewind() {
    _source.setBounds(0.0, 0.0);
    _time = -1;
}

int FrameReader::percentRead() const {
    const double seconds = double(_time - _firstTime.value_or(_time)) / kTicksPerSecond;
    return static_cast<int>(100 * seconds / std::max(_source.getDurationSeconds(), seconds + 1e-3));
}

std::string FrameReader::describeRest() const {
    if (_status != MPEG2TSVideoSource::UNSUPPORTED_STREAM) return {};
    return "the file goes on with video of another codec or PID, which was not read";
}
