#include "camfirm/common/controller/target/StartMask.h"

namespace {

struct Rule {
  std::uint32_t first;  // platforms
  std::uint32_t last;
  std::uint32_t mask;
};
constexpr Rule kRules[] = {
    {44, 45, 5},    {80, 83, 61},  {160, 160, 5},  {161, 161, 7}, {162, 162, 15}, {167, 170, 13},
    {172, 173, 63}, {174, 174, 5}, {175, 175, 63}, {180, 183, 5}, {194, 195, 15}, {196, 196, 13},
};

}  // namespace

std::uint32_t DefaultStartMask(std::uint32_t platform, std::uint32_t previous) {
  for (const Rule& rule : kRules)
    if (rule.first <= platform && platform <= rule.last) return rule.mask;
  return previous;
}
