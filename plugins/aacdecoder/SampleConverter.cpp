/*
 * Resamples and mixes a decoded frame into 16-bit PCM with libswresample and stores it in an
 * `Audio`. The resampler is made at the first call and kept for the later ones.
 */
#include "plugins/aacdecoder/SampleConverter.h"

#include <bit>

extern "C" {
#include <libswresample/swresample.h>
}

namespace quarnel::plugins {

// `AV_SAMPLE_FMT_S16` has the byte order of the machine, while `convert` labels its samples
// little-endian.
static_assert(std::endian::native == std::endian::little);

void SampleConverter::ResamplerDeleter::operator()(SwrContext* resampler) const {
    swr_free(&resampler);
}

bool SampleConverter::convert(const AVFrame& frame, int channels, int sampleRate, Audio& audio) {
    if (!_resampler) _resampler.reset(swr_alloc());
    if (!_resampler) return false;

    const Frame pcm = makeFrame();
    pcm->format = AV_SAMPLE_FMT_S16;
    pcm->sample_rate = sampleRate;
    // With an equal count the frame's own layout is kept, so that no channels are mixed.
    if (channels == frame.ch_layout.nb_channels) {
        av_channel_layout_copy(&pcm->ch_layout, &frame.ch_layout);
    } else {
        av_channel_layout_default(&pcm->ch_layout, channels);
    }
    if (swr_convert_frame(_resampler.get(), pcm.get(), &frame) < 0) {
        swr_close(_resampler.get());  // a closed resampler adopts the formats that it is given
        if (swr_convert_frame(_resampler.get(), pcm.get(), &frame) < 0) return false;
    }
    // Checked before `audio` is cleared, so that a frame without output leaves it as it was.
    if (pcm->nb_samples == 0) return false;

    audio.clear();
    audio.setEncoding(Audio::ENCODING_PCM);
    audio.setBitResolution(16);
    audio.setLittleEndian(true);
    audio.setNumberOfChannels(channels);
    audio.setSampleRate(sampleRate);
    // 1024 samples in stereo make 1024 * 2 * 2 = 4096 bytes.
    return audio.write(pcm->data[0], pcm->nb_samples * channels * sizeof(std::int16_t));
}

}  // namespace quarnel::plugins
