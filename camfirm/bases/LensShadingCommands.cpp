#include "camfirm/bases/LensShadingCommands.h"

#include <algorithm>
#include <iterator>

namespace {

bool HasUsableGrid(const sLSCalibrationChannel& channel) {
  return channel.columns >= 1 && channel.columns <= sLensShadingProfile::kColumnsMax && channel.rows >= 1 &&
         channel.rows <= sLensShadingProfile::kRowsMax;
}

std::size_t LengthWith(std::size_t gains) { return sizeof(sLSCalibrationHead) + gains * sizeof(std::uint16_t); }

}  // namespace

// Each channel is read on the grids of other channels too, with its own stride or without gaps between the rows.
std::size_t sCIspCmdVorteChLSCConfigure::Length() const {
  std::size_t columns = 0, rows = 0;
  for (const sLSCalibrationChannel& channel : channels) {
    if (!HasUsableGrid(channel)) return 0;
    columns = std::max<std::size_t>(columns, channel.columns);
    rows = std::max<std::size_t>(rows, channel.rows);
  }
  if (2 * rows * LSGainTablePitch(columns) > sLensShadingMeta::kTableBytes) return 0;

  std::size_t gains = 0;
  for (const sLSCalibrationChannel& channel : channels) {
    const std::size_t lastRow = std::max((rows - 1) * channel.stride / 2, (rows - 1) * columns);
    gains = std::max(gains, channel.offset + lastRow + columns);
  }
  return gains <= std::size(data) ? LengthWith(gains) : 0;
}

std::size_t sCIspCmdVorteChFlashLSCConfigure::Length() const {
  return HasUsableGrid(channels[0]) ? LengthWith(channels[0].columns * channels[0].rows) : 0;
}

bool sALS2Profiles::IsValid() const {
  const auto isValid = [&](const List& list) {
    return list.count <= kCandidatesMax &&
           std::all_of(list.index, list.index + list.count, [&](std::uint16_t index) { return index < candidates; });
  };
  return gridWidth == kGridWidth && gridHeight == kGridHeight && candidates <= kCandidatesMax && isValid(listA) &&
         isValid(listB);
}
