/*
 * Gives frame-wise access to a file by joining a reader, which walks the file's blocks, with
 * decoders, which turn records into data. `Open` registers the decoders with the reader before the
 * header is read. `ReadFrame` then points the decoders at one camera's sets after another and lets
 * the reader fill them. Because the reader's position and the decoders' targets are shared state,
 * the cameras of a frame must be read in file order.
 */
#include "capture/formats/x2d/X2DImport.h"

#include "capture/formats/x2d/X2DImportImpl.h"

struct VX2DImport::VDecoders {
    VCameraInfoHeader m_CameraInfo;
    VStartTimecodeHeader m_StartTimecode;
    // The ranges matter only for writing. Reading uses the steps in the file's own format and
    // takes just the type id from this one.
    VCentroidDataHolder m_Centroids{0u, 0u};
    VCentroidTrackDataHolder m_Tracks;
    VGreyscaleBlobDataHolder m_Blobs;
    VCameraFrameInfoDataHolder m_CameraFrameInfo;
    VEdgeDataHolder m_Edges;

    // The reader keeps bare pointers to these members, so this object must stay in place until the
    // reader is reset.
    void RegisterWith(VX2DImportImpl& reader) {
        reader.AddCustomHeader(&m_CameraInfo);
        reader.AddCustomHeader(&m_StartTimecode);
        reader.AddDataHolder(&m_Centroids);
        reader.AddDataHolder(&m_Tracks);
        reader.AddDataHolder(&m_Blobs);
        reader.AddDataHolder(&m_CameraFrameInfo);
        reader.AddDataHolder(&m_Edges);
    }
};

namespace {

/// Where one kind of record goes during a `ReadFrame`: into the caller's frame, into a stand-in
/// that is copied to it at the end, or nowhere.
template <class Holder, class Set, class DirectSet>
class VDestination {
public:
    using Direct = IFrameDirect<Set, DirectSet>;

    VDestination(Holder& holder, IFrame<Set>* wanted, IFrameDirect<Set, DirectSet>* standIn,
                 std::uint32_t cameras)
        : m_Holder(holder), m_Wanted(wanted), m_Filled(dynamic_cast<Direct*>(wanted)) {
        if (wanted && !m_Filled) m_Filled = standIn;
        if (m_Filled) m_Filled->Resize(cameras);
    }
    // A copy's destructor would take the target away from a holder still in use.
    VDestination(const VDestination&) = delete;
    // Runs on early returns from `ReadFrame` too, so no holder is left pointing into a caller's
    // frame.
    ~VDestination() { m_Holder.SetTarget(nullptr); }

    /// Sends the next records to a camera's set, and gives that set, if any.
    DirectSet* Select(std::uint32_t camera) {
        DirectSet* set = m_Filled ? m_Filled->GetSetPtr(camera) : nullptr;
        m_Holder.SetTarget(set);
        return set;
    }

    void Finish(const std::vector<std::string>& names) {
        if (!m_Filled) return;
        // Cameras beyond the described ones are given no name.
        for (std::uint32_t camera = 0; camera < names.size() && camera < m_Filled->Count();
             ++camera) {
            m_Filled->GetSetPtr(camera)->SetName(VStringStdAdapterConst(names[camera]));
        }
        if (m_Filled != m_Wanted) m_Filled->CopyTo(*m_Wanted);
    }

private:
    Holder& m_Holder;
    IFrame<Set>* m_Wanted;
    Direct* m_Filled;
};

}  // namespace

VX2DImport::VX2DImport(int windowMiB)
    : m_Impl(std::make_unique<VX2DImportImpl>(windowMiB)),
      m_Decoders(std::make_unique<VDecoders>()) {}

// Defined here because the header only declares the two types that the unique pointers must be
// able to delete.
VX2DImport::~VX2DImport() = default;

bool VX2DImport::Open(const char* fileName, bool rebuildIndex) {
    // The reader has to forget the old decoders before the next line destroys them.
    m_Impl->Reset();
    m_Decoders = std::make_unique<VDecoders>();
    m_CameraNames.clear();
    if (!m_Impl->OpenFile(fileName)) return false;

    // Must come before `ReadHeader`, which passes over header blocks that have no registered
    // reader.
    m_Decoders->RegisterWith(*m_Impl);
    const bool isReadable = m_Impl->ReadHeader(rebuildIndex);
    // Runs even when the header is not readable, with the cameras found up to then. An id of 7
    // gives "qv:7".
    for (const VCameraInfo& camera : m_Decoders->m_CameraInfo.GetCameraInfo().m_Cameras) {
        m_CameraNames.push_back("qv:" + std::to_string(camera.m_Id));
    }
    return isReadable;
}

bool VX2DImport::Close() {
    return m_Impl->CloseFile();
}

bool VX2DImport::IsOpen() const {
    return m_Impl->IsOpen();
}

std::uint32_t VX2DImport::GetNumberOfCameras() const {
    return m_Impl->GetNumberOfCameras();
}

std::uint32_t VX2DImport::GetNumberOfFrames() const {
    return m_Impl->GetNumberOfFrames();
}

// Goes by position in the index, not by value: numbers 5, 9, 2 give 5 and 2. The range 1 to 0
// makes a loop from first to last do nothing.
void VX2DImport::GetFrameNumberRange(int& first, int& last) const {
    const std::uint32_t frames = GetNumberOfFrames();
    first = frames ? GetFrameNumber(0) : 1;
    last = frames ? GetFrameNumber(frames - 1) : 0;
}

int VX2DImport::GetFrameNumber(std::uint32_t index) const {
    VIndexEntry entry;
    return m_Impl->GetIndexTable().GetEntry(index, entry) ? entry.m_FrameNumber : 0;
}

bool VX2DImport::FindFrameIndex(int frameNumber, int& index) const {
    return m_Impl->GetIndexTable().FindIndex(frameNumber, index);
}

std::uint32_t VX2DImport::GetFrameNumbers(std::vector<int>& numbers) const {
    return m_Impl->GetIndexTable().GetFrameNumbers(numbers);
}

void VX2DImport::GetCameraInfo(VCameraInfoList& info) const {
    m_Decoders->m_CameraInfo.GetCameraInfo(info);
}

double VX2DImport::GetHeaderValue() const {
    return m_Decoders->m_CameraInfo.GetCameraInfo().m_HeaderValue;
}

// The reference to a described camera's name is valid until the next `Open`; the empty one is
// static and stays valid.
const std::string& VX2DImport::GetCameraName(std::uint32_t camera) const {
    static const std::string none;
    return camera < m_CameraNames.size() ? m_CameraNames[camera] : none;
}

bool VX2DImport::GetStartTimecode(VTimecode& timecode) const {
    return m_Decoders->m_StartTimecode.GetStartTimecode(timecode);
}

bool VX2DImport::ReadFrame(std::uint32_t index, ICentroidFrame* centroids,
                           ICentroidTrackFrame* tracks, IGreyscaleBlobFrame* blobs,
                           IEdgePairFrame* edges) {
    if (!m_Impl->SeekFrameIndex(index) || !m_Impl->ReadFrameHeader()) return false;

    const std::uint32_t cameras = GetNumberOfCameras();
    const auto& described = m_Decoders->m_CameraInfo.GetCameraInfo().m_Cameras;
    VDestination toCentroids(m_Decoders->m_Centroids, centroids, &m_Centroids, cameras);
    // Track frames have the direct interface by type, so the caller's frame can stand in for
    // itself and needs no copy.
    VDestination toTracks(m_Decoders->m_Tracks, tracks, tracks, cameras);
    VDestination toBlobs(m_Decoders->m_Blobs, blobs, &m_Blobs, cameras);
    VDestination toEdges(m_Decoders->m_Edges, edges, &m_Edges, cameras);

    for (std::uint32_t camera = 0; camera < cameras; ++camera) {
        // The targets must be chosen before `ReadCameraData`, which first empties them and then
        // appends this camera's records.
        ICentroidSet* centroidSet = toCentroids.Select(camera);
        IGreyscaleBlobSet* blobSet = toBlobs.Select(camera);
        toTracks.Select(camera);
        toEdges.Select(camera);
        if (!m_Impl->ReadCameraData(true)) return false;
        // Only after the read does the datum hold the value that came with this camera's block.
        if (blobSet) blobSet->SetFrameInfo(m_Decoders->m_CameraFrameInfo.GetDatum().m_Value);
        if (centroidSet) {
            // A file may describe fewer cameras than it has; the others get 0.
            centroidSet->SetCameraValue(camera < described.size() ? described[camera].m_CameraValue
                                                                  : 0);
        }
    }
    m_Impl->ReadFrameInfo();  // Optional: a frame is whole without it.

    toCentroids.Finish(m_CameraNames);
    toTracks.Finish(m_CameraNames);
    toBlobs.Finish(m_CameraNames);
    toEdges.Finish(m_CameraNames);
    return true;
}

bool VX2DImport::ReadFrameByNumber(int frameNumber, ICentroidFrame* centroids,
                                   ICentroidTrackFrame* tracks, IGreyscaleBlobFrame* blobs,
                                   IEdgePairFrame* edges) {
    int index = 0;
    return FindFrameIndex(frameNumber, index) && ReadFrame(index, centroids, tracks, blobs, edges);
}

void VX2DImport::GetErrors(std::vector<std::string>& errors) const {
    m_Impl->GetErrors(errors);
}
