#pragma once

#include <array>
#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"

namespace quarnel {

/// The settings of `Image::writeJPEG2000`; the defaults give a lossless JP2 file.
///
/// A setter that refuses its value returns false and changes nothing. A cinema profile fixes the
/// settings in the second group of setters, which refuse everything while it is set.
class QUARNEL_API JPEG2000CompressionParameters {
public:
    enum FormatEnum : unsigned int {
        FORMAT_JP2 = 0,
        FORMAT_J2K = 1,  ///< A raw codestream.
    };

    enum ProfileEnum : unsigned int {
        PROFILE_NONE = 0,
        PROFILE_CINEMA_2K_24 = 1,
        PROFILE_CINEMA_2K_48 = 2,
        PROFILE_CINEMA_4K_24 = 3,
    };

    enum ProgressionOrderEnum : unsigned int { LRCP = 0, RLCP = 1, RPCL = 2, PCRL = 3, CPRL = 4 };

    /// The bit numbers of the code-block style (ISO/IEC 15444-1, table A.19).
    enum ModeSwitchEnum : unsigned int {
        BYPASS = 0,
        RESET = 1,
        RESTART = 2,
        VERTICALLY_CAUSAL = 3,
        PREDICTABLE_TERMINATION = 4,
        SEGMENTATION_SYMBOLS = 5,
    };

    void reset();

    FormatEnum getFormat() const { return _format; }
    ProfileEnum getProfile() const { return _profile; }
    unsigned int getNumberOfResolutions() const { return _numberOfResolutions; }
    bool getSOPEnabled() const { return _sopEnabled; }
    bool getEPHEnabled() const { return _ephEnabled; }
    bool getModeSwitchEnabled(ModeSwitchEnum modeSwitch) const;
    std::string getComment() const { return _comment; }

    Size getCodeBlockSize() const { return _coding.codeBlockSize; }
    /// 0 x 0 without tiling.
    Size getTileSize() const { return _coding.tileSize; }
    unsigned int getSubsamplingX() const { return _coding.subsamplingX; }
    unsigned int getSubsamplingY() const { return _coding.subsamplingY; }
    bool getCompressionRatiosEnabled() const { return !_coding.compressionRatios.empty(); }
    std::vector<float> getCompressionRatios() const { return _coding.compressionRatios; }
    bool getPSNRValuesEnabled() const { return !_coding.psnrValues.empty(); }
    std::vector<float> getPSNRValues() const { return _coding.psnrValues; }
    ProgressionOrderEnum getProgressionOrder() const { return _coding.progressionOrder; }
    bool getROIEnabled() const { return _coding.roiEnabled; }
    unsigned int getROIComponent() const { return _coding.roiComponent; }
    unsigned int getROIShift() const { return _coding.roiShift; }
    Point<unsigned int> getImageOffset() const { return _coding.imageOffset; }
    Point<unsigned int> getTilesOffset() const { return _coding.tilesOffset; }
    bool getDWT97Enabled() const { return _coding.dwt97Enabled; }

    // Settings that are free under any profile

    bool setFormat(FormatEnum format);
    bool setProfile(ProfileEnum profile);
    /// The encoder uses fewer where the image or its tiles are too small for so many.
    bool setNumberOfResolutions(unsigned int count);
    bool setSOPEnabled(bool enabled);
    bool setEPHEnabled(bool enabled);
    bool setModeSwitchEnabled(ModeSwitchEnum modeSwitch, bool enabled);
    /// The encoder refuses more than 65,531 bytes.
    bool setComment(const std::string& comment);

    // Settings that a cinema profile fixes

    /// One value for each quality layer, at most 100. Either list replaces the other.
    bool setCompressionRatios(std::vector<float> ratios);
    bool setPSNRValues(std::vector<float> decibels);
    /// From 4 to 1024 each way, and at most 4096 samples.
    bool setCodeBlockSize(const Size& size);
    /// An empty size turns tiling off.
    bool setTileSize(const Size& size);
    bool setProgressionOrder(ProgressionOrderEnum order);
    bool setSubsamplingX(unsigned int step);
    bool setSubsamplingY(unsigned int step);
    /// Favours a whole component (0 to 2) by `shift` bit planes (at most 37). The encoder
    /// shifts by no more than can be decoded again.
    bool setROI(unsigned int component, unsigned int shift);
    bool setImageOffset(const Point<unsigned int>& offset);
    /// Refuses an offset before the image's. The encoder in turn refuses one beyond it, since no
    /// tile would then cover the first pixel.
    bool setTilesOffset(const Point<unsigned int>& offset);
    /// The irreversible 9/7 wavelet in place of the reversible 5/3.
    bool setDWT97Enabled(bool enabled);

private:
    /// What a profile fixes.
    struct Coding {
        Size codeBlockSize{64, 64};
        Size tileSize;
        unsigned int subsamplingX = 1;
        unsigned int subsamplingY = 1;
        std::vector<float> compressionRatios;
        std::vector<float> psnrValues;
        ProgressionOrderEnum progressionOrder = LRCP;
        bool roiEnabled = false;
        unsigned int roiComponent = 0;
        unsigned int roiShift = 0;
        Point<unsigned int> imageOffset;
        Point<unsigned int> tilesOffset;
        bool dwt97Enabled = false;
    };

    /// Stores `value` if it is `valid` and no profile is set.
    template <typename T>
    bool change(T& setting, T value, bool valid = true);

    FormatEnum _format = FORMAT_JP2;
    ProfileEnum _profile = PROFILE_NONE;
    unsigned int _numberOfResolutions = 6;
    bool _sopEnabled = false;
    bool _ephEnabled = false;
    std::array<bool, 6> _modeSwitches{};
    std::string _comment;
    Coding _coding;
};

}  // namespace quarnel
