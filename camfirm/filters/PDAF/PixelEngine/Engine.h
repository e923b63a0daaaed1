#pragma once

#include <cstdint>
#include <span>

#include "camfirm/filters/PDAF/PixelEngine/Context.h"

// The pixel engine turns one frame's phase pixels into a defocus for each tile. It keeps no state and touches nothing
// but its planes and its Context, so that the host can run it as well.
namespace PDAF::PixelEngine {

inline constexpr int kPlanesMax = 4;
// A remote run's function number is this plus the number of planes.
inline constexpr std::uint32_t kRemoteFunctionBase = 13;

int PlaneCount(std::uint32_t inputKind);                   // 0 for an unknown kind
PlanePart PlanePartOf(const Context& context, int plane);  // what the update reads

// Lays out the scratch rows for the line records. Rows that don't fit get no room, and are then not correlated.
void SetupBuffers(Context* context);

// One entry for each number of planes; FPC planes come before AFE planes. An input kind that has another number of
// planes, or more than kTilesMax tiles, leaves an Output without results.
void Process_x1(const void* plane, Context* context);
void Process_x2(const void* plane0, const void* plane1, Context* context);
void Process_x4(const void* plane0, const void* plane1, const void* plane2, const void* plane3, Context* context);
void Process(std::span<const void* const> planes, Context* context);  // the one that fits

}  // namespace PDAF::PixelEngine
