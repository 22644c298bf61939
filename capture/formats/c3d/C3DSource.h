#pragma once

#include <vector>

#include "capture/formats/c3d/C3DRecords.h"
#include "capture/formats/timecode/Timecode.h"

/// A trial as the C3D writer sees it. The defaults describe one with points only, in millimetres.
/// Samples are asked for by frame, then index; false means that the sample is missing.
class VC3DSource {
public:
    using Frame = std::uint32_t;
    using Index = std::uint32_t;

    virtual ~VC3DSource() = default;

    /// Both ends belong to the range.
    virtual void GetFrameRange(Frame& first, Frame& last) = 0;
    virtual float GetFrameRate() = 0;
    /// That of the first frame.
    virtual bool GetTimecode(VTimecode& timecode) = 0;
    virtual void GetAxisDirections(int& x, int& y, int& z);
    virtual bool IsStatic() { return false; }
    /// Of all points in all frames. Without any, `minimum` lies above `maximum`.
    virtual void GetBoundingBox(VC3DPosition& minimum, VC3DPosition& maximum);

    virtual Index GetSubjectCount() = 0;
    virtual void GetSubjectName(Index subject, std::string& name) = 0;
    virtual void GetSubjectMarkerSet(Index, std::string& markerSet) { markerSet.clear(); }
    /// Such a subject is not in the SUBJECTS group, and its name prefixes no label.
    virtual bool IsSubjectUnlisted(Index) { return false; }

    virtual Index GetPointCount() = 0;
    virtual void GetPointInfo(Index point, VC3DLabelInfo& info) = 0;
    virtual bool GetPointPosition(Frame frame, Index point, VC3DPosition& position,
                                  double& residual) = 0;

    virtual Index GetScalarCount() { return 0; }
    virtual void GetScalarInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetScalar(Frame, Index, double&) { return false; }

    virtual Index GetAngleCount() { return 0; }
    virtual void GetAngleInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetAngle(Frame, Index, VC3DPosition&) { return false; }

    virtual Index GetPowerCount() { return 0; }
    virtual void GetPowerInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetPower(Frame, Index, VC3DPosition&) { return false; }

    virtual Index GetForceMomentCount() { return 0; }
    virtual void GetForceMomentInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetForceMoment(Frame, Index, VC3DPosition& /*force*/, VC3DPosition& /*moment*/) {
        return false;
    }

    virtual Index GetForceCount() { return 0; }
    virtual void GetForceInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetForce(Frame, Index, VC3DPosition&) { return false; }

    virtual Index GetMomentCount() { return 0; }
    virtual void GetMomentInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetMoment(Frame, Index, VC3DPosition&) { return false; }

    virtual Index GetModeledMarkerCount() { return 0; }
    virtual void GetModeledMarkerInfo(Index, VC3DLabelInfo&) {}
    virtual bool GetModeledMarker(Frame, Index, VC3DPosition&) { return false; }

    virtual Index GetUserOutputCount() { return 0; }
    virtual void GetUserOutputInfo(Index, VC3DLabelInfo&) {}
    virtual void GetUserOutputComponents(Index, std::vector<std::string>&) {}
    virtual bool GetUserOutput(Frame, Index, VC3DPosition&) { return false; }

    virtual void GetPointUnits(std::string& units) { units = "mm"; }
    virtual void GetScalarUnits(std::string& units) { units = "mm"; }
    virtual void GetAngleUnits(std::string& units) { units = "deg"; }
    virtual void GetPowerUnits(std::string& units) { units = "W"; }
    virtual void GetForceUnits(std::string& units) { units = "N"; }
    virtual void GetMomentUnits(std::string& units) { units = "Nmm"; }

    /// A list of samples that is shorter than `m_SamplesPerFrame` is filled up with zeros.
    virtual void GetAnalogSettings(VC3DAnalogSettings& settings) { settings = {}; }
    virtual Index GetForcePlateCount() { return 0; }
    virtual void GetForcePlate(Index, VC3DForcePlate&) {}
    virtual bool GetForcePlateSamples(Frame, Index, std::vector<VC3DForcePlateSample>&) {
        return false;
    }
    /// The channels besides those of the force plates.
    virtual Index GetAnalogChannelCount() { return 0; }
    virtual void GetAnalogChannel(Index, VC3DAnalogChannel&) {}
    virtual bool GetAnalogChannelSamples(Frame, Index, std::vector<double>&) { return false; }

    virtual Index GetEventContextCount() { return 0; }
    virtual void GetEventContext(Index, VC3DEventContext&) {}
    virtual Index GetEventCount() { return 0; }
    virtual void GetEvent(Index, VC3DEvent&) {}

    virtual Index GetMovieCount() { return 0; }
    virtual void GetMovie(Index, VC3DMovie&) {}
    virtual Index GetAnalysisCount() { return 0; }
    virtual void GetAnalysisValue(Index, VC3DAnalysisValue&) {}
    virtual Index GetProcessingCount() { return 0; }
    virtual void GetProcessingValue(Index, std::string& /*name*/, float& /*value*/) {}
    virtual bool GetManufacturer(std::string& /*company*/, std::string& /*software*/,
                                 std::string& /*version*/) {
        return false;
    }

    /// More records for the parameter section, in the file's processor type. Give their groups
    /// ids above those of the writer's own eleven.
    virtual bool GetExtraParameters(std::vector<std::uint8_t>&) { return false; }

    virtual void OnLabelTruncated(const std::string& /*message*/) {}
    virtual void OnEventsTruncated(const std::string& /*message*/) {}

    /// The writer uses neither.
    virtual int GetReservedValue() { return 1; }
    virtual void ReservedOperation() {}
};
