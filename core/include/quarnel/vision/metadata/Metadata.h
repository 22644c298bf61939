#pragma once

#include <memory>

#include "quarnel/vision/metadata/Elements.h"

// Image-metadata XML: the time, lens, pose and ground registration of images.
namespace Metadata {

class QUARNEL_API IErrorHandler {
public:
    virtual void warning(const char* message) = 0;
    virtual void error(const char* message) = 0;

protected:
    ~IErrorHandler() = default;
};

/// Flags for the forms in which rotations are saved. A valid document has exactly one.
enum RotationFormEnum : int { QUATERNION = 4, ROTATION_MATRIX = 8, TAIT_BRYAN_ANGLES = 16 };

/// An empty document, whose getters create what they are asked for.
QUARNEL_API std::shared_ptr<IMetadata> createMetadata();

/// Reads a local file, and nothing that it refers to. Null, with a report to `handler`, unless it
/// is valid. Several threads may load at once.
QUARNEL_API std::shared_ptr<IMetadata> loadMetadata(const char* path,
                                                    IErrorHandler* handler = nullptr);

/// False without a document, or unless all of it was written.
QUARNEL_API bool saveMetadata(const char* path, const std::shared_ptr<IMetadata>& document,
                              int forms = QUATERNION);

}  // namespace Metadata
