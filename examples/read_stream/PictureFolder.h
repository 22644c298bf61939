#pragma once

#include <quarnel/image/Image.h>

#include <cstdint>
#include <deque>
#include <future>
#include <string>

/// Saves frames as DIRECTORY/frame_000042.png. Compressing a picture takes far longer than decoding
/// it, so several are written at once. Throws when one cannot be written.
class PictureFolder {
public:
    explicit PictureFolder(const std::string& directory);

    void add(const quarnel::Image& image, std::uint64_t number);
    /// Waits for the pictures that are still being written.
    void finish() { waitUntilAtMost(0); }

private:
    void waitUntilAtMost(std::size_t writes);

    std::string _directory;
    std::deque<std::future<void>> _writes;
};
