/*
 * Plays a transport stream. A TransportReader for the current direction takes in the data and
 * calls back with packets and tables. Program maps update the choice of the video and audio PIDs,
 * and handlePacket uses that choice to send each packet to a decoder or a hook. The base class
 * drives this through readMedia and decodeMedia, from the caller's thread or the buffer thread.
 */
#include "quarnel/strell/tools/MPEG2TSClientMediaHandler.h"

#include <algorithm>

#include "core/src/codecs/mpeg2/systems/transport/StreamChoice.h"
#include "core/src/codecs/mpeg2/systems/transport/TransportState.h"
#include "core/src/strell/tools/demultiplexing/TransportReader.h"
#include "quarnel/codecs/mpeg2/systems/TransportReverseStreamDecoder.h"
#include "quarnel/codecs/mpeg2/systems/TransportStreamDecoder.h"

namespace quarnel::strell::tools {

using codecs::mpeg2::PESPacket;
using codecs::mpeg2::ProgramAssociationTable;
using codecs::mpeg2::ProgramMapTable;

namespace {

bool contains(const std::list<unsigned short>& pids, unsigned short pid) {
    return std::ranges::find(pids, pid) != pids.end();
}

}  // namespace

// Holds a decoder and a reader for each direction, and the stream choices that both directions
// share. The decoders are declared before the readers because members are constructed in that
// order and the readers are built on them.
struct MPEG2TSClientMediaHandler::Streams {
    explicit Streams(const TransportReader::Receivers& receivers)
        : forward(forwardDecoder, receivers), reverse(reverseDecoder, receivers) {
        ignoreVideoLengths(forwardDecoder);
        ignoreVideoLengths(reverseDecoder);
    }

    // Any direction but FORWARD is read by the reverse reader.
    TransportReader& reader(MediaSource::DirectionEnum direction) {
        return direction == MediaSource::FORWARD ? forward : reverse;
    }

    codecs::mpeg2::TransportStreamDecoder forwardDecoder;
    codecs::mpeg2::TransportReverseStreamDecoder reverseDecoder;
    TransportReader forward;
    TransportReader reverse;
    codecs::mpeg2::StreamChoice video;
    codecs::mpeg2::StreamChoice audio;
};

// The receivers capture this, so the handler has to stay at the same address for as long as its
// streams exist.
MPEG2TSClientMediaHandler::MPEG2TSClientMediaHandler(codecs::VideoDecoder* videoDecoder,
                                                     codecs::AudioDecoder* audioDecoder,
                                                     Image* image, Audio* audio,
                                                     unsigned int imageIndex,
                                                     unsigned int audioIndex)
    : MPEG2ClientMediaHandler("MPEG2TSClientMediaHandler", videoDecoder, audioDecoder, image, audio,
                              imageIndex, audioIndex),
      _streams(std::make_unique<Streams>(TransportReader::Receivers{
          .packet = [this](PESPacket& packet, unsigned short pid) { handlePacket(packet, pid); },
          .associations = [this](auto& table) { onProgramAssociationTable(table); },
          .map = [this](auto& table) { handleMap(table); }})) {}

MPEG2TSClientMediaHandler::~MPEG2TSClientMediaHandler() {
    // A step of the thread reads through _streams and ends in this class's hooks, so it must be
    // over before either is gone.
    exitThread();
}

void MPEG2TSClientMediaHandler::enableVideoAutodetection() {
    _streams->video.detect();
}

void MPEG2TSClientMediaHandler::disableVideoAutodetection(unsigned short pid) {
    _streams->video.fix(pid);
}

void MPEG2TSClientMediaHandler::enableAudioAutodetection() {
    _streams->audio.detect();
}

void MPEG2TSClientMediaHandler::disableAudioAutodetection(unsigned short pid) {
    _streams->audio.fix(pid);
}

bool MPEG2TSClientMediaHandler::getVideoPID(unsigned short& pid) const {
    return _streams->video.get(pid);
}

bool MPEG2TSClientMediaHandler::getAudioPID(unsigned short& pid) const {
    return _streams->audio.get(pid);
}

void MPEG2TSClientMediaHandler::setIgnoredPIDs(const std::list<unsigned short>& pids) {
    // The list is kept for handlePacket, which checks it in both directions, and is also given to
    // the reverse decoder.
    _ignoredPIDs = pids;
    _streams->reverseDecoder.ignorePIDs(pids);
}

bool MPEG2TSClientMediaHandler::initialize() {
    if (!_streams->forwardDecoder.initialize()) {
        return fail("initialize", "The transport stream decoder failed to initialize.");
    }
    if (!_streams->reverseDecoder.initialize()) {
        return fail("initialize", "The transport reverse stream decoder failed to initialize.");
    }
    return MPEG2ClientMediaHandler::initialize();
}

bool MPEG2TSClientMediaHandler::mediaSourceSet(bool managesTiming) {
    // The thread uses the stream choices while it handles packets, so it ends before they change.
    // The base class calls exitThread again, which then returns at once.
    exitThread();
    // PIDs detected in the previous source need not fit the new one.
    _streams->video.forgetDetected();
    _streams->audio.forgetDetected();
    return MPEG2ClientMediaHandler::mediaSourceSet(managesTiming);
}

bool MPEG2TSClientMediaHandler::readMedia(const unsigned char* data, unsigned int length) {
    return _streams->reader(_direction).read(data, length);
}

bool MPEG2TSClientMediaHandler::decodeMedia() {
    // Only Advanced gives false, which asks the caller for another step. Any other progress ends
    // the decoding of the data read so far.
    return _streams->reader(_direction).step() != TransportReader::Progress::Advanced;
}

void MPEG2TSClientMediaHandler::resetDemultiplexers() {
    // Both readers are reset, whatever the direction, so that neither brings old data into the
    // next stretch.
    _streams->forward.reset();
    _streams->reverse.reset();
}

void MPEG2TSClientMediaHandler::handleMap(ProgramMapTable& table) {
    // Both choices take in the table before the hook sees it, so getVideoPID and getAudioPID
    // already reflect it when called from there.
    _streams->video.follow(table);
    _streams->audio.follow(table);
    onProgramMapTable(table);
}

void MPEG2TSClientMediaHandler::handlePacket(PESPacket& packet, unsigned short pid) {
    // The order of the tests sets the precedence: a PID in both lists is ignored, and one in
    // _otherPIDs does not reach a decoder even if it carries video. A packet that both choices
    // would claim goes to the video.
    if (contains(_ignoredPIDs, pid)) return;
    if (contains(_otherPIDs, pid)) {
        onOtherPID(&packet, pid);
    } else if (decodesVideo() && _streams->video.claims(pid, packet.isVideo())) {
        // The losses are counted on the forward decoder in either direction, as playVideo compares
        // them only when going forward. The result is not used, so onVideoPID also hears of
        // packets that were refused.
        playVideo(packet, countLosses(_streams->forwardDecoder));
        onVideoPID(&packet);
    } else if (decodesAudio() && _streams->audio.claims(pid, packet.isAudio())) {
        playAudio(packet);
        onAudioPID(&packet);
    } else {
        onOtherPESPacket(&packet, pid);
    }
}

void MPEG2TSClientMediaHandler::onOtherPID(PESPacket*, unsigned short) {}
void MPEG2TSClientMediaHandler::onVideoPID(PESPacket*) {}
void MPEG2TSClientMediaHandler::onAudioPID(PESPacket*) {}
void MPEG2TSClientMediaHandler::onOtherPESPacket(PESPacket*, unsigned short) {}
void MPEG2TSClientMediaHandler::onProgramAssociationTable(ProgramAssociationTable&) {}
void MPEG2TSClientMediaHandler::onProgramMapTable(ProgramMapTable&) {}

}  // namespace quarnel::strell::tools
