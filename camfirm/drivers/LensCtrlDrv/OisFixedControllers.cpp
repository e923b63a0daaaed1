#include "camfirm/drivers/LensCtrlDrv/OisFixedControllers.h"

#include <iterator>
#include <numeric>

namespace {

#include "camfirm/drivers/LensCtrlDrv/OisFixedTables.inc"

constexpr const Ois::FixedTable* kByVersion[][2] = {
    {&kLQGv14, &kLQGv14},         {&kLQGv15, &kLQGv15},       {&kLQGv16, &kLQGv16},
    {&kLQGv17, &kLQGv17},         {&kLQGv18, &kLQGv18},       {&kLQIvM3p05X, &kLQIvM3p05Y},
    {&kLQIvA3p11X, &kLQIvA3p11Y}, {&kLQIvA5p0X, &kLQIvA5p0Y}, {&kLQIvM4p1X, &kLQIvM4p1Y},
};

}  // namespace

float Ois::State::Output(const Matrices& m) const { return std::inner_product(x, x + m.states, m.C, 0.0f); }

void Ois::State::Advance(const Matrices& m, float reference, float measured) {
  const State old = *this;
  for (int i = 0; i < m.states; ++i)
    x[i] = std::inner_product(old.x, old.x + m.states, m.A[i], m.B[i][0] * reference + m.B[i][1] * measured);
}

COisControllerPositionStabilization::COisControllerPositionStabilization(std::uint32_t version, int axis)
    : table_(kByVersion[version < std::size(kByVersion) ? version : 0][axis]) {}

float COisControllerPositionStabilization::run(float reference, float measured) {
  const float output = state_.Output(table_->matrices);
  state_.Advance(table_->matrices, reference, measured);
  return output;
}
