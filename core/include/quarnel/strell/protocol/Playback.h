#pragma once

namespace quarnel::strell {

// What a client and a server agree on for the delivery of an archive. `ClientConduit` knows both
// enumerations under the same names.

enum ArchiveDeliveryProtocolEnum : unsigned int { TCP = 0, UDP = 1 };

/// Each step doubles the rate.
enum PlaybackSpeedEnum : unsigned int {
    SPEED_1X = 0,
    SPEED_2X = 1,
    SPEED_4X = 2,
    SPEED_8X = 3,
    SPEED_16X = 4
};

}  // namespace quarnel::strell
