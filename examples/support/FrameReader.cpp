/*
 * Steps through the video of a transport stream and turns the source's status codes into three
 * outcomes: a frame, the end, or an exception. The last status is kept, since it later tells
 * whether the file went on with other video. Frame times are made to rise strictly, which lets
 * callers use them as an order.
 */
#include "FrameReader.h"

#include <algorithm>

#include "Require.h"
#include "Ticks.h"

using namespace quarnel;
using vision::MPEG2TSVideoSource;

FrameReader::FrameReader(const std::string& path) : _path(path), _source(path, false) {
    // Both decoders are registered before initialize, where the source looks at the stream.
    _source.addDecoder(_mpeg2, MPEG2TSVideoSource::MPEG2);
    _source.addDecoder(_h264, MPEG2TSVideoSource::H264);
    _status = _source.initialize();
    require(_status != MPEG2TSVideoSource::FILE_ERROR, path, "cannot be read");
    require(_status == MPEG2TSVideoSource::SUCCESS, path,
            "not an MPEG transport stream with program tables and MPEG-2 or H.264 video");
}

bool FrameReader::next() {
    std::uint64_t time = 0;
    do {  // behind what the decoder refuses, it goes on
        _status = _source.getNextImage(_image, time, 0);
    } while (_status == MPEG2TSVideoSource::DECODE_ERROR);
    // Unsupported video also ends the reading without an exception; describeRest tells the two
    // ends apart.
    if (_status == MPEG2TSVideoSource::END_OF_STREAM ||
        _status == MPEG2TSVideoSource::UNSUPPORTED_STREAM) {
        return false;
    }
    require(_status == MPEG2TSVideoSource::SUCCESS, _path, "cannot be read");
    // Times 9000, 9000, 12000 become 9000, 9001, 12000. Starting from -1 lets a first time of 0
    // pass unchanged.
    _time = std::max<std::int64_t>(time, _time + 1);  // damaged files may repeat one
    // Set once and kept through a rewind, as the zero point for percentRead.
    if (!_firstTime) _firstTime = _time;
    return true;
}

void FrameReader::rewind() {
    _source.setBounds(0.0, 0.0);
    // Without this, the first frames would be pushed behind the last time reached before the
    // rewind.
    _time = -1;
}

void FrameReader::skipToEnd() {
    std::uint64_t time = 0;
    // Asks for a time one second past the end. The status is kept, while the frame time stays as
    // it was.
    _status = _source.getImageAtTime(_image, time, _source.getDurationSeconds() + 1);
}

int FrameReader::percentRead() const {
    // Before the first frame this is 0, since the time is then compared with itself. 30 of 120
    // seconds give 25 percent.
    const double seconds = double(_time - _firstTime.value_or(_time)) / kTicksPerSecond;
    // A single frame has no duration, and a file that grows soon has a longer one.
    return static_cast<int>(100 * seconds / std::max(_source.getDurationSeconds(), seconds + 1e-3));
}

std::string FrameReader::describeRest() const {
    if (_status != MPEG2TSVideoSource::UNSUPPORTED_STREAM) return {};
    return "the file goes on with video of another codec or PID, which was not read";
}
