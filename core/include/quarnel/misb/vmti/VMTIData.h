/*
 * Gives typed access to what a sender reports about one video frame: single items such as time,
 * frame size and fields of view, and a series of `VTarget` packs. The single items go by tag
 * through the inherited `get`, `set` and `setText`, while the targets go through the pack
 * functions of `SeriesSet`. `update` takes both from a local set and `encode` writes them to one.
 * Nothing here derives one item from another, so a caller sets each of them before encoding.
 */
#pragma once

#include "quarnel/misb/vmti/SeriesSet.h"
#include "quarnel/misb/vmti/VTarget.h"

namespace quarnel::misb {

/// The moving targets of one video frame (MISB ST 0903).
class QUARNEL_API VMTIData : public SeriesSet {
public:
    static constexpr unsigned char LOCAL_SET_KEY[16] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x0B,
                                                        0x01, 0x01, 0x0E, 0x01, 0x03, 0x03,
                                                        0x06, 0x00, 0x00, 0x00};
    /// Tags of its items are below this.
    static constexpr unsigned int MAXIMUM_ITEMS = 102;

    enum LocalDataSetTagEnum : unsigned int {
        // Has no accessor in this class. Whether a checksum is left out is chosen by the argument
        // of `encode`.
        CHECKSUM = 1,
        UNIX_TIMESTAMP = 2,
        SYSTEM_NAME = 3,
        VERSION_NUMBER = 4,
        TARGETS_DETECTED = 5,
        TARGETS_REPORTED = 6,
        VIDEO_FRAME_NUMBER = 7,
        FRAME_WIDTH = 8,
        FRAME_HEIGHT = 9,
        SOURCE_SENSOR = 10,
        HORIZONTAL_FOV = 11,
        VERTICAL_FOV = 12,
        // The highest tag. `MAXIMUM_ITEMS` is one more, 102, and has to grow with any higher tag
        // added here.
        VTARGET_SERIES = 101,
    };

    VMTIData();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set);
    /// A set that travels inside another omits its checksum.
    bool encode(klv::LocalSet& set, bool omitChecksum = false) const;
    // The series is not among the single items, so its copying is handed to `copyTo` as an
    // additional step.
    bool copy(VMTIData& target) const {
        return copyTo(target, [&] { copySeries(target); });
    }
    using MetadataSet::clear;
    void clear(LocalDataSetTagEnum tag) { clearItem(tag); }

    unsigned int getNumberOfVTargets() const { return countPacks(); }
    /// False also for an ill-formed target, which does not affect the others.
    bool getVTarget(VTarget& target, unsigned int index) const { return getPack(target, index); }
    /// False for a target that cannot be encoded. Does not count it among the reported targets.
    bool addVTarget(const VTarget& target) { return addPack(target); }

    bool getUNIXTimestamp(unsigned long long& value) const { return get(UNIX_TIMESTAMP, value); }
    // Counts microseconds, so frames at 25 per second lie 40000 apart.
    bool setUNIXTimestamp(unsigned long long value) { return set(UNIX_TIMESTAMP, value); }

    /// Up to 127 bytes.
    bool getVMTISystemName(std::string& value) const { return get(SYSTEM_NAME, value); }
    bool setVMTISystemName(const std::string& value) { return setText(SYSTEM_NAME, value); }
    bool getVMTISourceSensor(std::string& value) const { return get(SOURCE_SENSOR, value); }
    bool setVMTISourceSensor(const std::string& value) { return setText(SOURCE_SENSOR, value); }

    /// The edition of MISB ST 0903, by which `encode` codes real numbers.
    bool getVMTILDSVersionNumber(unsigned short& value) const { return get(VERSION_NUMBER, value); }
    // Set this before `encode`, because the form of real numbers such as the fields of view
    // depends on it.
    bool setVMTILDSVersionNumber(unsigned short value) { return set(VERSION_NUMBER, value); }

    bool getTotalNumberOfTargetsDetected(unsigned short& value) const {
        return get(TARGETS_DETECTED, value);
    }
    bool setTotalNumberOfTargetsDetected(unsigned short value) {
        return set(TARGETS_DETECTED, value);
    }

    bool getNumberOfReportedTargets(unsigned short& value) const {
        return get(TARGETS_REPORTED, value);
    }
    // This is an item of its own, apart from the packs that `getNumberOfVTargets` counts, so set
    // it after adding targets. The parameter has 16 bits: a count of 65536 would arrive as 0.
    bool setNumberOfReportedTargets(unsigned short value) { return set(TARGETS_REPORTED, value); }

    /// 24 bits.
    bool getVideoFrameNumber(unsigned int& value) const { return get(VIDEO_FRAME_NUMBER, value); }
    // The parameter is wider than the item: 0xFFFFFF (16777215) is the highest number, and
    // 0x1000000 fits only the parameter.
    bool setVideoFrameNumber(unsigned int value) { return set(VIDEO_FRAME_NUMBER, value); }

    /// 1 to 0xFFFFFF.
    bool getFrameWidth(unsigned int& value) const { return get(FRAME_WIDTH, value); }
    // Pixel numbers can be turned into rows and columns only with this width. At 1920, pixel 1920
    // ends the first row and pixel 1921 starts the second.
    bool setFrameWidth(unsigned int value) { return set(FRAME_WIDTH, value); }
    bool getFrameHeight(unsigned int& value) const { return get(FRAME_HEIGHT, value); }
    bool setFrameHeight(unsigned int value) { return set(FRAME_HEIGHT, value); }

    /// Degrees, 0 to 180.
    bool getVMTISensorHorizontalFOV(double& value) const { return get(HORIZONTAL_FOV, value); }
    bool setVMTISensorHorizontalFOV(double value) { return set(HORIZONTAL_FOV, value); }
    bool getVMTISensorVerticalFOV(double& value) const { return get(VERTICAL_FOV, value); }
    bool setVMTISensorVerticalFOV(double value) { return set(VERTICAL_FOV, value); }

private:
    struct Definition;
};

}  // namespace quarnel::misb
