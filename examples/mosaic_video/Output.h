#pragma once

#include <quarnel/vision/Mosaic.h>

#include <filesystem>
#include <fstream>
#include <string>

/// Writes the mosaics of one run into a folder, as `mosaic_0.png` and so on. What the last run
/// wrote there goes first: the hidden file `.mosaic_video` lists it. A file gets its name once it
/// is whole, so that a full disk or a killed run leaves no damaged pictures.
class OutputFolder {
public:
    explicit OutputFolder(const std::filesystem::path& folder);
    OutputFolder(const OutputFolder&) = delete;
    OutputFolder& operator=(const OutputFolder&) = delete;
    ~OutputFolder();

    /// A georegistered mosaic also gets a world file, in degrees of WGS 84. Returns a line that
    /// describes them, and throws when they cannot be written.
    std::string save(quarnel::vision::Mosaic& mosaic);

private:
    /// Lists the unfinished file, and then gives it its name.
    void finish(const std::filesystem::path& file);

    std::filesystem::path _folder;
    std::filesystem::path _unfinished;
    std::ofstream _list;
    int _count = 0;
};
