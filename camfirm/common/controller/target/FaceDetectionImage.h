#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

struct sDSCConfiguration;
struct sDSCFrontEndScaler;

// What the face detector looks at: a part of the frame, scaled to an image whose size suits the detector.

// How many of the sensor's pixels one pixel of the frame stands for, in each direction, in quarters.
std::uint32_t PixelPitch(const sDSCConfiguration& configuration, const sDSCFrontEndScaler& fes);

// The image for a crop. It keeps the crop's aspect as far as the hardware allows.
sRectSize FaceDetectionImageSize(const sBTRect& crop, std::uint32_t pitch);

// The crop, made larger in one direction until it has the image's aspect.
sBTRect Widened(const sBTRect& crop, const sRectSize& image);

sBTRect MovedInside(const sBTRect& crop, std::uint32_t width, std::uint32_t height);
