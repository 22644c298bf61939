#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/media/MediaDestination.h"

namespace quarnel::strell {

/// Writes a plain file. Nothing is held back, so a full disk shows in the `write` that meets it.
class QUARNEL_API FileMediaDestination : public MediaDestination {
public:
    /// Unless `append`, opening empties an existing file.
    explicit FileMediaDestination(const std::string& filename, bool append = false)
        : _filename(filename), _append(append) {}

    bool isOpen() const override { return _file != nullptr; }
    bool open() override;
    void close() override { _file.reset(); }
    bool flush() override;

    StatusEnum write(const unsigned char* data, unsigned int length, unsigned int& written,
                     bool reverse) override;

private:
    std::string _filename;
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> _file{nullptr, std::fclose};
    bool _append;
};

}  // namespace quarnel::strell
