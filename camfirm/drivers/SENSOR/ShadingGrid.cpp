#include "camfirm/drivers/SENSOR/ShadingGrid.h"

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserBase.h"

namespace SensorFamily {
namespace {

constexpr float kX15[] = {0.01f, 0.04f, 0.12f, 0.2f, 0.28f, 0.36f, 0.43f, 0.5f,
                          0.57f, 0.64f, 0.72f, 0.8f, 0.88f, 0.96f, 0.99f};
constexpr float kY11[] = {0.01f, 0.05f, 0.17f, 0.28f, 0.4f, 0.5f, 0.6f, 0.72f, 0.83f, 0.95f, 0.99f};
constexpr float kX17[] = {0.01f, 0.03f, 0.05f, 0.1f,  0.18f, 0.26f, 0.34f, 0.42f, 0.5f,
                          0.58f, 0.66f, 0.74f, 0.82f, 0.9f,  0.95f, 0.97f, 0.99f};
constexpr float kY13[] = {0.01f, 0.04f, 0.07f, 0.14f, 0.26f, 0.38f, 0.5f, 0.62f, 0.74f, 0.86f, 0.93f, 0.96f, 0.99f};
constexpr float kX19[] = {0.01f, 0.03f, 0.05f, 0.08f, 0.12f, 0.18f, 0.26f, 0.34f, 0.42f, 0.5f,
                          0.58f, 0.66f, 0.74f, 0.82f, 0.88f, 0.92f, 0.95f, 0.97f, 0.99f};
constexpr float kY15[] = {0.01f, 0.03f, 0.06f, 0.1f, 0.14f, 0.26f, 0.38f, 0.5f,
                          0.62f, 0.74f, 0.86f, 0.9f, 0.94f, 0.97f, 0.99f};

// Calls `mend` for each corner of each plane, with a function that gives a node by its distances from that corner.
template <typename Mend>
void ForEachCorner(const ShadingGrid& grid, std::uint8_t* table, Mend mend) {
  const std::size_t columns = grid.x.size(), rows = grid.y.size();
  for (std::uint8_t* plane = table; plane != table + grid.Bytes(); plane += columns * rows) {
    for (const bool bottom : {false, true}) {
      for (const bool right : {false, true}) {
        mend([&](std::size_t row, std::size_t column) -> std::uint8_t& {
          return plane[(bottom ? rows - 1 - row : row) * columns + (right ? columns - 1 - column : column)];
        });
      }
    }
  }
}

}  // namespace

constinit const ShadingGrid kGrid15x11 = {kX15, kY11}, kGrid17x13 = {kX17, kY13}, kGrid19x15 = {kX19, kY15};

void ShadingGrid::InfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  *columns = static_cast<std::uint8_t>(x.size());
  *rows = static_cast<std::uint8_t>(y.size());
  *bytes = static_cast<std::uint16_t>(Bytes());
}

void ShadingGrid::PositionsGet(float* xPositions, float* yPositions) const {
  if (!xPositions || !yPositions) return;
  std::ranges::copy(x, xPositions);
  std::ranges::copy(y, yPositions);
}

bool ShadingGrid::TableGet(const CNVMParserBase& parser, std::uint8_t* table) const {
  return parser.GetLSCSize() == Bytes() && parser.GetLSC(table);
}

void ShadingGrid::CornersStretch(std::uint8_t* table) const {
  ForEachCorner(*this, table, [](auto node) {
    for (std::uint8_t* outer : {&node(0, 0), &node(0, 1), &node(1, 0)})
      *outer = Saturate<std::uint8_t>(*outer + (*outer - node(1, 1)) / 2);
  });
}

// A node is its inner neighbour plus the step between the same two columns of a row further in, modulo 256.
void ShadingGrid::CornersExtrapolate(std::uint8_t* table) const {
  ForEachCorner(*this, table, [](auto node) {
    const auto extrapolate = [&](int row, int column, int model) {
      node(row, column) =
          static_cast<std::uint8_t>(node(row, column + 1) + node(model, column) - node(model, column + 1));
    };
    extrapolate(2, 0, 3);
    for (const int row : {0, 1}) {
      extrapolate(row, 1, 2);
      extrapolate(row, 0, 2);
    }
  });
}

}  // namespace SensorFamily
