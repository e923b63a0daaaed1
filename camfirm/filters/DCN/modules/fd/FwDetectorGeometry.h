#pragma once

#include <cmath>

#include "camfirm/filters/DCN/DetectorRecords.h"
#include "camfirm/filters/DCN/modules/fd/FwDetectorBuffer.h"

// The logistic function, which turns a logit into a probability.
inline float fwDetectorSigmoid(float logit) { return 1 / (1 + std::exp(-logit)); }

// Whether two boxes are close enough to show the same face.
bool fwDetectorBoxesOverlap(const sFwDetectorBox& a, const sFwDetectorBox& b);

// Returns the area of a box that lies within a disc of positive radius.
float fwDetectorRectCircleIntersectArea(float x, float y, float width, float height, float centerX, float centerY,
                                        float radius);

// Blends a face's box with the one that seven landmarks (x, y pairs) predict. The box moves the more, the lower the
// score and the worse the landmarks fit into it. Returns whether it changed.
bool fwDetectorFaceBBoxRegress(const float* landmarks, std::uint32_t bytes, float score, float threshold, float& x,
                               float& y, float& width, float& height);

// The maximum or minimum of each 3 x 3 neighbourhood; the border repeats its inner neighbours. Both views are of floats
// and have the same shape, of at least three rows and two columns.
void fwDetectorDilateBox3x3(const FwDetectorBuffer& input, FwDetectorBuffer& output);
void fwDetectorErodeBox3x3(const FwDetectorBuffer& input, FwDetectorBuffer& output);

// Samples a grid of n x n floats, n at least 2, at coordinates from 0 to 1.
float fwDetectorSampleBilinear(const void* grid, std::uint32_t columnBytes, std::uint32_t rowBytes, std::uint32_t n,
                               float u, float v);
