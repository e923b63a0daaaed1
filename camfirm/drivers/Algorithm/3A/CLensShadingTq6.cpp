/*
 * Lays gains out as the table that a shading configuration points to, and resamples a calibration
 * onto a grid that spans the front end's image. SetLSParamFullImage has to run first, because the
 * two methods that fill a configuration take its table or its column and row counts from the
 * shared members. For a cropped image only the configuration changes and the full table is reused,
 * while a profile gets its table written through the configuration's address. Resampled gains and
 * steps go to resampled_, from which GenerateLSProfile reads them.
 */
#include "camfirm/drivers/Algorithm/3A/CLensShadingTq6.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/CInterpolation.h"

namespace {

constexpr auto kTableOrder = eFEFirstPixelType{1};
constexpr unsigned kScaleBits = 10;

// Scales a calibration's gains so that the largest one leaves the headroom below 1.
class Normaliser {
 public:
  Normaliser(const sLSCalibrationHead& calibration, bool on) {
    // When off, the divisor stays at the unit gain, and each gain comes back unchanged.
    if (!on) return;
    const auto largest = std::ranges::max(calibration.channels, {}, &sLSCalibrationChannel::maxGain).maxGain;
    divisor_ = static_cast<std::uint32_t>(CLensShading::kAdaptiveHeadroom * largest);
  }
  std::uint16_t operator()(std::uint32_t gain) const {
    return Saturate<std::uint16_t>(Quotient(gain * sLensShadingProfile::kUnitGain + divisor_ / 2, divisor_));
  }

 private:
  std::uint32_t divisor_ = sLensShadingProfile::kUnitGain;
};

template <typename Convert>
void TableWrite(std::uint16_t* table, const sLSCoeffs& cell, std::uint32_t columns, std::uint32_t rows,
                Convert convert) {
  const std::uint32_t line = LSGainTablePitch(columns) / sizeof *table;
  for (std::uint32_t row = 0; row < rows; ++row)
    for (std::uint32_t column = 0; column < columns; ++column)
      for (std::uint32_t place = 0; place < std::size(cell.channel); ++place)
        table[(2 * row + place / 2) * line + 2 * column + place % 2] =
            convert(cell.channel[place][row * columns + column]);
}

void GridConfigure(std::uint16_t cellWidthMinus1, std::uint16_t cellHeightMinus1, std::uint16_t startX,
                   std::uint16_t startY, std::uint32_t columns, uLensShadingConfiguration& config) {
  // A cell of 16 by 16 has an area of 256 and a reciprocal of 2^32 / 256 = 16777216. The product
  // is taken in 64 bits because two such sizes can reach 2^32.
  const std::uint64_t area = std::uint64_t{cellWidthMinus1 + 1u} * (cellHeightMinus1 + 1u);
  // The right side is built before the assignment, so columns, rows and tableAddress carry over
  // from the old configuration, and the caller must have them in place.
  config = {.firstPixel = 1,
            .reserved1 = {},
            .cellWidthMinus1 = cellWidthMinus1,
            .cellHeightMinus1 = cellHeightMinus1,
            .startX = startX,
            .startY = startY,
            .gridSpacingH = 0,
            .gridSpacingV = 0,
            .cellAreaReciprocal = static_cast<std::uint32_t>((std::uint64_t{1} << 32) / area),
            .columns = config.columns,
            .rows = config.rows,
            .tableAddress = config.tableAddress,
            .tablePitch = LSGainTablePitch(columns)};
}

// Finds the nodes of the resampled grid in the calibration's, along one direction.
struct SourceAxis {
  struct Place {
    std::uint32_t node;
    std::uint32_t next;
    std::int32_t remainder;  // beyond `node`
  };

  // With a scale of 2048, which stands for 2, a resampled step of 10 and a start of 5, node 3 lies
  // at 65. On a calibration step of 16 that is node 4 with a remainder of 1, so `next` is 5. An
  // exact hit needs no neighbour, and beyond the last node both indexes stay on it, which holds
  // the edge value.
  Place At(std::uint32_t node) const {
    const auto position = static_cast<std::uint16_t>(FixedRound<kScaleBits>(node * scale * resampledStep) + start);
    const std::uint32_t before = Quotient<std::uint32_t>(position, step);
    const auto remainder = static_cast<std::int32_t>(Remainder<std::uint32_t>(position, step));
    return {std::min(before, nodes - 1), std::min(before + (remainder != 0), nodes - 1), remainder};
  }

  std::uint32_t scale;  // from the image to the sensor
  std::uint32_t resampledStep;
  std::uint32_t start;
  std::uint16_t step;
  std::uint32_t nodes;
};

std::uint16_t ScaleOf(std::uint32_t onSensor, std::uint32_t inImage) {
  return static_cast<std::uint16_t>(FixedRatio<kScaleBits>(onSensor, inImage));
}

}  // namespace

void CLensShadingTq6::SetLSParamFullImage(const Calibration* calibration, bool normalise) {
  fullImageColumns_ = calibration->channels[0].columns;
  fullImageRows_ = calibration->channels[0].rows;
  sLSCoeffs cell;
  GetOrderedCoeffs(kTableOrder, calibration, &cell);
  TableWrite(fullImageTable_, cell, fullImageColumns_, fullImageRows_, Normaliser(*calibration, normalise));
}

void CLensShadingTq6::GetLSParamsCroppedImage(const Calibration* calibration, const sLSParamsCropped* crop, bool,
                                              uLensShadingConfiguration* config) {
  const sLSCalibrationChannel& grid = calibration->channels[0];
  config->tableAddress = reinterpret_cast<std::uintptr_t>(fullImageTable_);
  GridConfigure(ShiftRight(grid.stepX, crop->shiftX) - 1, ShiftRight(grid.stepY, crop->shiftY) - 1,
                ShiftRight(crop->x, crop->shiftX), ShiftRight(crop->y, crop->shiftY), grid.columns, *config);
}

void CLensShadingTq6::GetLSParamsFromProfile(const sLensShadingProfile* profile, uLensShadingConfiguration* config) {
  config->columns = fullImageColumns_;
  config->rows = fullImageRows_;
  GridConfigure(profile->cellWidthMinus1, profile->cellHeightMinus1, profile->startX, profile->startY, profile->columns,
                *config);
  const auto& gains = profile->gains;
  // Planes 2, 0, 1 and 3 come from calibration channels 1, 0, 3 and 2, so this is the order that
  // kTableOrder gives the full-image table. The gains are written unchanged.
  TableWrite(reinterpret_cast<std::uint16_t*>(config->tableAddress), {{gains[2], gains[0], gains[1], gains[3]}},
             profile->columns, profile->rows, std::identity());
}

void CLensShadingTq6::GetLSConfigsFromProfiles(sLensShadingMeta* record) {
  record->PointersRenew();
  GetLSParamsFromProfile(&record->baseProfile, &record->baseConfig);
  GetLSParamsFromProfile(&record->adjustedProfile, &record->adjustedConfig);
}

bool CLensShadingTq6::ResampledStepsSet(const sLSCalibrationHead& calibration, const sLSParamsCropped& crop) {
  const sBTRect& image = crop.imageWindow;
  if (image.width == crop.imageWidth && image.height == crop.imageHeight) return false;
  const sLSCalibrationChannel& grid = calibration.channels[0];
  // Adding 1 after the division makes the grid reach past the image's edge: for a width of 1920
  // and 17 columns the step is 60 + 1, and 16 intervals of 122 span 1952. The division needs at
  // least two columns and two rows.
  resampled_.stepX = ShiftLeft(Quotient(image.width, 2u * grid.columns - 2) + 1, crop.shiftX);
  resampled_.stepY = ShiftLeft(Quotient(image.height, 2u * grid.rows - 2) + 1, crop.shiftY);
  return true;
}

void CLensShadingTq6::PlaneResample(const sLSCalibrationHead& calibration, const sLSParamsCropped& crop, bool normalise,
                                    const std::uint16_t* from, std::uint16_t* to, std::uint32_t columnsOut) const {
  const sLSCalibrationChannel& grid = calibration.channels[0];
  const sBTRect& window = crop.sensorWindow;
  // Steps count pairs of pixels, so both parts of the start are halved: a crop.x of 64 and a
  // window.x of 16 with a shift of 1 give 32 + 16 = 48.
  const SourceAxis across = {ScaleOf(window.width, crop.imageWindow.width), resampled_.stepX,
                             crop.x / 2 + ShiftLeft(window.x, crop.shiftX) / 2, grid.stepX, grid.columns};
  const SourceAxis down = {ScaleOf(window.height, crop.imageWindow.height), resampled_.stepY,
                           crop.y / 2 + ShiftLeft(window.y, crop.shiftY) / 2, grid.stepY, grid.rows};
  const _BIDataPointsCoord cell = {0, 0, grid.stepX, grid.stepY};
  const Normaliser normalised(calibration, normalise);
  const CInterpolation interpolation;
  for (std::uint32_t row = 0; row < grid.rows; ++row) {
    const SourceAxis::Place y = down.At(row);
    const std::uint16_t *upper = from + y.node * grid.columns, *lower = from + y.next * grid.columns;
    for (std::uint32_t column = 0; column < grid.columns; ++column) {
      const SourceAxis::Place x = across.At(column);
      const _BIDataPoints corners = {lower[x.node], upper[x.node], lower[x.next], upper[x.next]};
      to[row * columnsOut + column] =
          normalised(interpolation.BilinearInterpolate(&corners, &cell, x.remainder, y.remainder));
    }
  }
}

void CLensShadingTq6::GenerateLSParamFESCroppedImage(const Calibration* calibration, const sLSParamsCropped* crop,
                                                     bool normalise) {
  // GenerateLSProfile reads the resampled gains only while this flag is set, and the calibration's
  // own otherwise.
  resampled_.current = ResampledStepsSet(*calibration, *crop);
  if (!resampled_.current) return;
  for (std::uint32_t place = 0; place < Calibration::kChannels; ++place) {
    // Source and result share the channel's offset, so the calibration's head describes both
    // tables.
    const sLSCalibrationChannel& channel = calibration->channels[place ^ kTableOrder];
    PlaneResample(*calibration, *crop, normalise, calibration->data + channel.offset, resampled_.data + channel.offset,
                  channel.columns);
  }
}

void CLensShadingTq6::GenerateLSParamFESCroppedImage_flash(const FlashCalibration* flash, const sLSParamsCropped* crop,
                                                           bool normalise) {
  // The flash has one plane, at the start of its data. It writes the same step fields as the
  // method above but leaves the `current` flag alone.
  if (ResampledStepsSet(*flash, *crop))
    PlaneResample(*flash, *crop, normalise, flash->data, resampled_.flash, flash->channels[0].columns);
}
