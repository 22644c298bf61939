/*
 * Hands each picture to a thread of its own and keeps the futures in a queue, oldest first. Adding
 * a picture first waits until the queue is short enough, and finishing empties it. A write that
 * failed throws from whichever of these waits reaches its future.
 */
#include "PictureFolder.h"

#include <quarnel/base/HardwareUtilities.h>

#include <filesystem>
#include <iomanip>
#include <memory>
#include <sstream>
#include <stdexcept>

using namespace quarnel;

namespace {

std::string pictureName(const std::string& directory, std::uint64_t number) {
    std::ostringstream name;
    // The width pads but does not cut: 42 becomes 000042, while 1234567 keeps its seven digits.
    name << directory << "/frame_" << std::setfill('0') << std::setw(6) << number << ".png";
    return name.str();
}

void savePicture(std::unique_ptr<Image> picture, const std::string& name) {
    if (!picture->writePNG(name)) throw std::runtime_error(name + ": cannot be written");
}

}  // namespace

PictureFolder::PictureFolder(const std::string& directory) : _directory(directory) {
    std::filesystem::create_directories(directory);
}

void PictureFolder::add(const Image& image, std::uint64_t number) {
    // With 8 processors at most 7 writes stay in the queue, and the new one makes 8.
    waitUntilAtMost(HardwareUtilities::getNumberOfProcessors() - 1);

    auto picture = std::make_unique<Image>();
    // The write goes on after this call returns, so it gets a picture that it owns instead of a
    // reference to the caller's.
    if (!image.copy(*picture)) throw std::bad_alloc();
    _writes.push_back(std::async(std::launch::async, savePicture, std::move(picture),
                                 pictureName(_directory, number)));
}

void PictureFolder::waitUntilAtMost(std::size_t writes) {
    // Taking the result waits for the oldest write and rethrows its exception.
    for (; _writes.size() > writes; _writes.pop_front()) _writes.front().get();
}
