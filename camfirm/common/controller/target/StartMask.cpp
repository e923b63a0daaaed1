#include "camfirm/common/controller/target/StartMask.h"

#include "camfirm/common/misc/BoardDesign.h"

namespace {

struct Rule {
  eBoard board;
  std::uint32_t mask;
};
using enum eBoard;
constexpr Rule kRules[] = {
    {Belqo, 5},     {Zuvek, 61},   {Board160, 5},  {Board161, 7}, {Board162, 15}, {Board167, 13},
    {Board172, 63}, {Board174, 5}, {Board175, 63}, {Kopri, 5},    {Parvo, 15},    {Hemko, 13},
};

}  // namespace

std::uint32_t DefaultStartMask(std::uint32_t platform, std::uint32_t previous) {
  for (const Rule& rule : kRules)
    if (rule.board == BoardDesignOf(platform)) return rule.mask;
  return previous;
}
