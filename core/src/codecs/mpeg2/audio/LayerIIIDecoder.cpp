/*
 * Decodes layer III frames whose main data may have begun in earlier ones. Each call appends the
 * frame's main data to `_reservoir`, reads the side information, steps back by `mainDataBegin` and
 * decodes the granules from there. Within a granule both channels are read before stereo is
 * undone, and only then does each go through its hybrid filter and the synthesis. The filters
 * carry state over, so granules must be decoded in order.
 */
#include "core/src/codecs/mpeg2/audio/LayerIIIDecoder.h"

namespace quarnel::codecs::mpeg2 {
namespace {

/// How far back a frame's main data can begin, in bytes.
constexpr std::size_t kMaxReach = 511;

void keepLast(std::vector<std::uint8_t>& bytes, std::size_t count) {
    if (bytes.size() > count) bytes.erase(bytes.begin(), bytes.end() - count);
}

}  // namespace

struct LayerIIIDecoder::SideInformation {
    bool read(bytes::BitReader bits, const AudioFrameHeader& header) {
        const unsigned int channels = header.getChannels();
        if (header.isLowSamplingFrequency()) {
            granuleCount = 1;
            mainDataBegin = bits.read(8);
            bits.skip(channels);  // private
        } else {
            granuleCount = 2;
            mainDataBegin = bits.read(9);
            bits.skip(channels == 1 ? 5 : 3);  // private
            for (unsigned int channel = 0; channel < channels; ++channel) {
                scfsi[channel] = bits.read(4);
            }
        }
        for (unsigned int index = 0; index < granuleCount; ++index) {
            // Granules are stored by time first and channel second, as they are sent.
            for (Granule& granule : std::span(granules[index], channels)) {
                if (!granule.readSideInformation(bits, header)) return false;
            }
        }
        return true;
    }

    unsigned int mainDataBegin = 0;  ///< In bytes before this frame's own main data.
    unsigned int scfsi[kMaxChannels] = {};
    unsigned int granuleCount = 0;
    Granule granules[2][kMaxChannels];
};

bool LayerIIIDecoder::decodeSubbands(const AudioFrameHeader& header,
                                     std::span<const std::uint8_t> frame) {
    const auto mainData = frame.last(header.getMainDataLength());
    // A frame without main data empties the reservoir, as later frames could no longer count back
    // across it.
    keepLast(_reservoir, mainData.empty() ? 0 : kMaxReach);
    const std::size_t earlier = _reservoir.size();
    // Appended before anything can fail, so that later frames can still reach the main data of a
    // frame that is not decoded.
    _reservoir.insert(_reservoir.end(), mainData.begin(), mainData.end());

    SideInformation side;
    if (mainData.empty() || !side.read(bytes::BitReader(frame), header)) return false;
    if (side.mainDataBegin > earlier) return false;

    // Drops what lies before this frame's start. With 250 bytes from earlier, 300 of its own and a
    // `mainDataBegin` of 100, the last 400 of 550 bytes stay. The reader looks into the vector,
    // which must not change until the granules are done.
    keepLast(_reservoir, side.mainDataBegin + mainData.size());
    bytes::BitReader bits(_reservoir);
    for (unsigned int index = 0; index < side.granuleCount; ++index) {
        decodeGranule(header, side, index, bits);
    }
    keepLast(_reservoir, bits.rest().size());
    return true;
}

void LayerIIIDecoder::decodeGranule(const AudioFrameHeader& header, SideInformation& side,
                                    unsigned int index, bytes::BitReader& bits) {
    const unsigned int channels = header.getChannels();
    auto& granules = side.granules[index];

    Spectrum spectra[kMaxChannels];
    for (unsigned int channel = 0; channel < channels; ++channel) {
        Granule& granule = granules[channel];
        // Taken before the scale factors are read, because `part23Length` includes them.
        const std::size_t end = bits.position() + granule.part23Length;
        if (header.isLowSamplingFrequency()) {
            granule.readHalfRateScaleFactors(bits, channel == 1 && usesIntensityStereo(header));
        } else {
            // The first granule has nothing to take over, so its selection bits are 0.
            granule.readScaleFactors(bits, index == 0 ? 0 : side.scfsi[channel],
                                     side.granules[0][channel]);
        }
        readSpectrum(bits, end, granule, spectra[channel]);
        // `readSpectrum` works on a copy of the reader, so this is what moves past the lines and
        // any stuffing.
        bits.seek(end);
    }

    if (header.mode == AudioFrameHeader::kJointStereo) {
        separateChannels(header, granules[1], spectra[0], spectra[1]);
    }

    for (unsigned int channel = 0; channel < channels; ++channel) {
        HybridFilter::Slots slots;
        _hybridFilters[channel].transform(granules[channel], spectra[channel], slots);
        for (unsigned int slot = 0; slot < slots.size(); ++slot) {
            synthesize(channel, index * slots.size() + slot, slots[slot]);
        }
    }
}

}  // namespace quarnel::codecs::mpeg2
