#pragma once

#include "quarnel/Export.h"

namespace quarnel::vision {

/// Makes mosaics from overlapping still images.
class QUARNEL_API StillImageMosaicker {
public:
    enum ResultEnum : int {
        SUCCESS = 0,
        NOT_INITIALIZED = 2,
        INVALID_MOSAIC_FOLDER = 4,
        INVALID_OUTPUT_FOLDER = 5,
        NO_IMAGES = 6,
        INVALID_AREA = 7,
        GPS_PAIRING_FAILED = 8,
        THREAD_START_FAILED = 9,
        THREAD_POOL_START_FAILED = 10,
        NO_CLUSTERS = 11,
        FILE_MISSING = 12,
        UNSUPPORTED_IMAGE_FORMAT = 13,
        OUT_OF_MEMORY = 14,
        UNKNOWN_IMAGE_DIMENSIONS = 15,
        NO_FIELD_OF_VIEW = 16,
        FOCAL_LENGTH_NOT_CONSTANT = 17,
        NO_GPS_METADATA = 18,
        HASH_FAILED = 19,
    };

    enum RenderTypeEnum : int {
        NO_RENDERING = 0,
        PREVIEW = 1,        ///< One grey TIFF, from thumbnails.
        SIMPLE_KML = 2,     ///< One TIFF, with a KML overlay if it is georegistered.
        SUPER_KML = 3,      ///< A pyramid of PNG tiles that a KML viewer loads on demand.
        GEOTIFF_TILES = 4,  ///< A folder of GeoTIFF tiles, each with a KML overlay.
    };
};

}  // namespace quarnel::vision
