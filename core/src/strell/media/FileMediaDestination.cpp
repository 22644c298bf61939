#include "quarnel/strell/media/FileMediaDestination.h"

#include "core/src/base/files/File.h"
#include "core/src/strell/media/Contract.h"
#include "core/src/strell/media/FileFailures.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

bool FileMediaDestination::open() {
    if (isOpen()) return true;
    _file.reset(files::open(_filename, _append ? "a" : "w").release());
    if (!isOpen()) return failToOpen("FileMediaDestination", _filename);
    std::setvbuf(_file.get(), nullptr, _IONBF, 0);
    return true;
}

bool FileMediaDestination::flush() {
    return isOpen() && std::fflush(_file.get()) == 0;
}

MediaDestination::StatusEnum FileMediaDestination::write(const unsigned char* data,
                                                         unsigned int length, unsigned int& written,
                                                         bool /*reverse*/) {
    written = 0;
    if (auto status = screenWrite(isOpen(), data, length)) return *status;
    written = static_cast<unsigned int>(std::fwrite(data, 1, length, _file.get()));
    if (written != 0) return SUCCESS;
    Logger::log("FileMediaDestination", "write", "Failed to write " + _filename + ".");
    return FAILURE;
}

}  // namespace quarnel::strell
