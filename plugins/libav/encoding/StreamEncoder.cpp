/*
 * Runs one encoding from start to reset, with a queue between it and the readers. Images go
 * through put into the encoding, whose callback queues the coded pictures for the write methods.
 * finish gives up the encoding but leaves _initialized set, so the queue can still be emptied;
 * another start needs a reset.
 */
#include "quarnel/thirdparty/mainconcept/StreamEncoder.h"

#include <algorithm>

#include "libs/checks/Guarded.h"
#include "plugins/libav/encoding/Encoding.h"

namespace quarnel::thirdparty::mainconcept {

StreamEncoder::StreamEncoder(unsigned int highestLevel)
    : _output(std::make_unique<plugins::OutputQueue>()), _highestLevel(highestLevel) {}

StreamEncoder::~StreamEncoder() = default;

bool StreamEncoder::setPerformanceLevel(unsigned int level) {
    if (_initialized) return false;
    _performanceLevel = std::min(level, _highestLevel);
    return true;
}

bool StreamEncoder::start(std::unique_ptr<plugins::Encoding> encoding) {
    if (_initialized) return false;
    // The listener pointer is copied, so setListener does not affect an encoding already started.
    // The picture is queued first so that the listener can fetch it from inside frameEncoded.
    const auto deliver = [output = _output.get(),
                          listener = _listener](plugins::EncodedPicture picture) {
        output->push(std::move(picture));
        if (listener) listener->frameEncoded();
    };
    if (!checks::guarded([&] { return encoding->open(_multipleThreads, deliver); })) return false;
    _encoding = std::move(encoding);
    _initialized = true;
    return true;
}

bool StreamEncoder::put(const Image& image, std::optional<std::uint64_t> timestamp,
                        std::span<const std::uint8_t> insert) {
    return _encoding && checks::guarded([&] { return _encoding->put(image, timestamp, insert); });
}

bool StreamEncoder::encode(const Image& image, std::uint64_t timestamp) {
    return put(image, timestamp);
}

bool StreamEncoder::encode(const Image& image) {
    return put(image, std::nullopt);
}

bool StreamEncoder::finish() {
    if (!_initialized) return false;
    // Moving the encoding out makes later calls of put fail and destroys it on return, even if its
    // own finish fails. A second finish returns true.
    const auto encoding = std::move(_encoding);
    return !encoding || checks::guarded([&] { return encoding->finish(); });
}

bool StreamEncoder::write(Buffer& out, std::uint64_t& timestamp, bool& timestampValid) {
    std::optional<std::uint64_t> attached;
    if (!_initialized || !_output->takePicture(out, attached)) return false;
    timestampValid = attached.has_value();
    if (attached) timestamp = *attached;
    return true;
}

bool StreamEncoder::write(Buffer& out) {
    if (!_initialized) return false;
    std::optional<std::uint64_t> ignored;
    // Ends when the queue is empty or a write to out fails; the result is true even if nothing was
    // taken.
    while (_output->takePicture(out, ignored)) {
    }
    return true;
}

bool StreamEncoder::write(unsigned char* data, unsigned int size, unsigned int& written) {
    written = 0;
    if (!_initialized || !data || size == 0) return false;
    written = _output->takeBytes({data, size});
    return true;
}

bool StreamEncoder::reset() {
    _initialized = false;
    // The encoding goes before the queue is cleared, because its callback pushes there.
    _encoding.reset();
    _output->clear();
    return true;
}

}  // namespace quarnel::thirdparty::mainconcept
