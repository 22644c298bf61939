#pragma once

#include <memory>

#include "capture/formats/frames/CentroidTracks.h"
#include "capture/formats/frames/Centroids.h"
#include "capture/formats/frames/EdgePairs.h"
#include "capture/formats/frames/GreyscaleBlobs.h"
#include "capture/formats/timecode/Timecode.h"
#include "capture/formats/x2d/CameraInfo.h"

class VX2DImportImpl;

/// Reads an X2D file: the 2-D data of an optical capture, by frame and camera. A failure gives
/// false and a message, which is logged in "X2DImport" and kept. For one thread at a time.
class VX2DImport {
public:
    explicit VX2DImport(int windowMiB = 256);
    virtual ~VX2DImport();

    /// Closes any earlier file. With `rebuildIndex`, a file without an index is scanned for frames.
    bool Open(const char* fileName, bool rebuildIndex);
    /// What the header said can still be asked afterwards.
    bool Close();
    bool IsOpen() const;

    std::uint32_t GetNumberOfCameras() const;
    std::uint32_t GetNumberOfFrames() const;

    /// The numbers of the first and the last frame; 1 and 0 when there are none.
    void GetFrameNumberRange(int& first, int& last) const;
    /// 0 for an index without a frame.
    int GetFrameNumber(std::uint32_t index) const;
    bool FindFrameIndex(int frameNumber, int& index) const;
    std::uint32_t GetFrameNumbers(std::vector<int>& numbers) const;

    /// A file may describe fewer cameras than it has.
    void GetCameraInfo(VCameraInfoList& info) const;
    double GetHeaderValue() const;
    /// Empty for a camera that is not described.
    const std::string& GetCameraName(std::uint32_t camera) const;
    bool GetStartTimecode(VTimecode& timecode) const;

    /// Fills those frames that are not null. Frames with the direct interface are filled in place,
    /// so a failure may leave them with part of the data.
    bool ReadFrame(std::uint32_t index, ICentroidFrame* centroids, ICentroidTrackFrame* tracks,
                   IGreyscaleBlobFrame* blobs, IEdgePairFrame* edges);
    bool ReadFrameByNumber(int frameNumber, ICentroidFrame* centroids, ICentroidTrackFrame* tracks,
                           IGreyscaleBlobFrame* blobs, IEdgePairFrame* edges);

    /// Every message since construction.
    void GetErrors(std::vector<std::string>& errors) const;

private:
    struct VDecoders;

    std::unique_ptr<VX2DImportImpl> m_Impl;
    std::unique_ptr<VDecoders> m_Decoders;
    std::vector<std::string> m_CameraNames;

    // Stand in for those of a caller's frames that cannot be filled in place.
    VCentroidFrame m_Centroids;
    VGreyscaleBlobFrame m_Blobs;
    VEdgePairFrame m_Edges;
};
