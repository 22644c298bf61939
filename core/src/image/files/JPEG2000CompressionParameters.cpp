/*
 * Holds the settings of a JPEG 2000 encoder and refuses those out of range. Whatever lies in
 * `_coding` is set through `change`, which also refuses while a profile is chosen, because the
 * profile dictates these values. `setProfile` overwrites them, so settings made before it are lost
 * and later ones return false until the profile is PROFILE_NONE again. Format, resolutions,
 * markers, mode switches and comment stay free throughout.
 */
#include "quarnel/image/JPEG2000CompressionParameters.h"

#include <utility>

namespace quarnel {
namespace {

constexpr std::size_t kMaxLayers = 100;

bool isCodeBlockSide(unsigned int samples) {
    return samples >= 4 && samples <= 1024;
}

}  // namespace

// A refused value leaves the setting as it was.
template <typename T>
bool JPEG2000CompressionParameters::change(T& setting, T value, bool valid) {
    if (!valid || _profile != PROFILE_NONE) return false;
    setting = std::move(value);
    return true;
}

// Drops the profile too, so that `change` accepts values again.
void JPEG2000CompressionParameters::reset() {
    *this = JPEG2000CompressionParameters();
}

bool JPEG2000CompressionParameters::getModeSwitchEnabled(ModeSwitchEnum modeSwitch) const {
    return modeSwitch < _modeSwitches.size() && _modeSwitches[modeSwitch];
}

bool JPEG2000CompressionParameters::setFormat(FormatEnum format) {
    _format = format;
    return true;
}

bool JPEG2000CompressionParameters::setProfile(ProfileEnum profile) {
    _profile = profile;
    // Assigned directly, as `change` would already refuse. Going back to PROFILE_NONE only lifts
    // the lock: the values of the last profile stay until they are changed.
    if (profile != PROFILE_NONE) {
        _coding = Coding();
        _coding.codeBlockSize = Size(32, 32);
        _coding.progressionOrder = CPRL;
        _coding.dwt97Enabled = true;
    }
    return true;
}

bool JPEG2000CompressionParameters::setNumberOfResolutions(unsigned int count) {
    _numberOfResolutions = count;
    return true;
}

bool JPEG2000CompressionParameters::setSOPEnabled(bool enabled) {
    _sopEnabled = enabled;
    return true;
}

bool JPEG2000CompressionParameters::setEPHEnabled(bool enabled) {
    _ephEnabled = enabled;
    return true;
}

bool JPEG2000CompressionParameters::setModeSwitchEnabled(ModeSwitchEnum modeSwitch, bool enabled) {
    if (modeSwitch >= _modeSwitches.size()) return false;
    _modeSwitches[modeSwitch] = enabled;
    return true;
}

bool JPEG2000CompressionParameters::setComment(const std::string& comment) {
    _comment = comment;
    return true;
}

bool JPEG2000CompressionParameters::setCompressionRatios(std::vector<float> ratios) {
    // Ratios and PSNR values exclude each other: accepting one list, even an empty one, clears the
    // other. A refusal leaves both alone, as the clearing comes last.
    return ratios.size() <= kMaxLayers && change(_coding.compressionRatios, std::move(ratios)) &&
           change(_coding.psnrValues, {});
}

bool JPEG2000CompressionParameters::setPSNRValues(std::vector<float> decibels) {
    return decibels.size() <= kMaxLayers && change(_coding.psnrValues, std::move(decibels)) &&
           change(_coding.compressionRatios, {});
}

bool JPEG2000CompressionParameters::setCodeBlockSize(const Size& size) {
    // 64 x 64 and 1024 x 4 just reach the limit of 4096 samples, while 128 x 64 exceeds it. The
    // sides are tested first, which keeps the product small.
    return change(_coding.codeBlockSize, size,
                  isCodeBlockSide(size.getWidth()) && isCodeBlockSide(size.getHeight()) &&
                      size.getWidth() * size.getHeight() <= 4096);
}

bool JPEG2000CompressionParameters::setTileSize(const Size& size) {
    // A size with a zero side, such as 512 x 0, is not refused but replaced by a default Size.
    return change(_coding.tileSize, size.getWidth() > 0 && size.getHeight() > 0 ? size : Size());
}

bool JPEG2000CompressionParameters::setProgressionOrder(ProgressionOrderEnum order) {
    return change(_coding.progressionOrder, order);
}

bool JPEG2000CompressionParameters::setSubsamplingX(unsigned int step) {
    return change(_coding.subsamplingX, step, step > 0);
}

bool JPEG2000CompressionParameters::setSubsamplingY(unsigned int step) {
    return change(_coding.subsamplingY, step, step > 0);
}

bool JPEG2000CompressionParameters::setROI(unsigned int component, unsigned int shift) {
    // The first call tests both numbers, so the other two cannot fail and the three settings
    // change together or not at all.
    return change(_coding.roiEnabled, true, component <= 2 && shift <= 37) &&
           change(_coding.roiComponent, component) && change(_coding.roiShift, shift);
}

bool JPEG2000CompressionParameters::setImageOffset(const Point<unsigned int>& offset) {
    return change(_coding.imageOffset, offset);
}

bool JPEG2000CompressionParameters::setTilesOffset(const Point<unsigned int>& offset) {
    return change(
        _coding.tilesOffset, offset,
        offset.getX() >= _coding.imageOffset.getX() && offset.getY() >= _coding.imageOffset.getY());
}

bool JPEG2000CompressionParameters::setDWT97Enabled(bool enabled) {
    return change(_coding.dwt97Enabled, enabled);
}

}  // namespace quarnel
