#pragma once

#include <quarnel/gis/FourCorners.h>
#include <quarnel/image/Image.h>
#include <quarnel/misb/UASDatalinkMetadata.h>

/// The telemetry of an aircraft that circles over farmland with its camera pointing straight down.
void describeFlight(quarnel::misb::UASDatalinkMetadata& datalink, double seconds,
                    double aspectRatio);

/// Paints the ground inside `footprint` into an `RGB24` image.
void paintGround(quarnel::Image& image, const quarnel::gis::FourCorners& footprint);
