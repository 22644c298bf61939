#pragma once

#include <optional>

#include "capture/formats/x2d/CustomHeaders.h"
#include "capture/formats/x2d/DataHolders.h"
#include "capture/formats/x2d/IndexTable.h"

/// Walks the structure of an X2D file and leaves the records to the holders and custom headers
/// that it has been lent.
class VX2DImportImpl {
public:
    explicit VX2DImportImpl(int windowMiB) : m_File(windowMiB, 2) {}

    bool OpenFile(const char* fileName) { return fileName && m_File.OpenFile(fileName); }
    bool CloseFile() { return m_File.Close(); }
    bool IsOpen() const { return m_File.IsOpen(); }

    /// Closes the file and forgets all but the errors.
    void Reset();

    void AddCustomHeader(ICustomHeader* header) { m_CustomHeaders.push_back(header); }
    void AddDataHolder(IDataHolder* holder) { m_DataHolders.push_back(holder); }
    ICustomHeader* FindCustomHeader(std::uint16_t type) const;
    IDataHolder* FindDataHolder(std::uint16_t type) const;
    void ClearTargets();

    /// Reads all that precedes the frames, and the index.
    bool ReadHeader(bool rebuildIndex);

    bool SeekFrameIndex(std::uint32_t index);
    bool SeekFrameNumber(int frameNumber);

    /// A frame is a header, the data of each camera and, in some files, its information.
    bool ReadFrameHeader();
    bool ReadCameraData(bool clearTargets);
    /// False when the file has none.
    bool ReadFrameInfo();

    /// Logs the message and keeps it.
    void ReportError(const char* message);
    void GetErrors(std::vector<std::string>& errors) const { errors = m_Errors; }
    void ClearErrors() { m_Errors.clear(); }

    std::uint32_t GetNumberOfCameras() const { return m_State.m_Cameras; }
    std::uint32_t GetNumberOfFrames() const { return m_State.m_Frames; }
    int GetCurrentFrameNumber() const { return m_State.m_FrameNumber; }
    int GetCurrentCameraBlockValue() const { return m_State.m_CameraBlockValue; }
    const VIndexTable& GetIndexTable() const { return m_State.m_Index; }
    const std::vector<VDataFormatInfo>& GetDataFormats() const { return m_State.m_DataFormats; }
    const std::vector<VX2DItemHeader>& GetHeaderBlocks() const { return m_State.m_HeaderBlocks; }

private:
    /// What has been learnt from the present file.
    struct VState {
        std::uint32_t m_Cameras = 0;
        std::uint32_t m_Frames = 0;
        std::int64_t m_IndexOffset = 0;
        std::int64_t m_DataOffset = 0;
        std::vector<VDataFormatInfo> m_DataFormats;
        std::optional<VDataFormatInfo> m_FrameInfoFormat;
        std::vector<VX2DItemHeader> m_HeaderBlocks;
        VIndexTable m_Index;
        int m_FrameNumber = 0;
        int m_CameraBlockValue = 0;
    };

    bool ReadVersion();
    bool ReadLayout();
    void ReadFrameInfoFormat();
    bool ReadHeaderBlocks();
    bool ReadIndex(bool rebuildIndex);
    void RebuildIndex();
    bool ReadRecords(const VDataFormatInfo& format, std::uint64_t end);
    bool Fail(const std::string& message);

    X2D::VFile m_File;
    VState m_State;
    std::vector<IDataHolder*> m_DataHolders;
    std::vector<ICustomHeader*> m_CustomHeaders;
    VFrameInfoDataHolder m_FrameInfoHolder;
    std::vector<std::string> m_Errors;
};
