#pragma once

#include <cstdint>

// The boards by their design. The host gives a board's number at boot. The boards of one design are alike but for what
// the detectors' library makes of that number, and Boards.h tells what they have. Those without a name of their own
// have that of their first number. A few older boards, of which only one driver knows, have no design here.
enum class eBoard : std::uint8_t {
  Unknown,
  Belqo,
  Zuvek,
  Board144,
  Board145,
  Board146,
  Board149,
  Board156,
  Board160,
  Board161,
  Board162,
  Board164,
  Board167,
  Board172,
  Board174,
  Board175,
  Kopri,
  Board192,
  Parvo,
  Hemko,
  Board224,
};

// Returns Unknown for a number that has no design.
constexpr eBoard BoardDesignOf(std::uint32_t platform) {
  using enum eBoard;
  constexpr struct {
    std::uint32_t first, last;  // platforms
    eBoard board;
  } kDesigns[] = {{44, 45, Belqo},      {80, 83, Zuvek},      {144, 144, Board144}, {145, 145, Board145},
                  {146, 146, Board146}, {149, 150, Board149}, {156, 157, Board156}, {160, 160, Board160},
                  {161, 161, Board161}, {162, 162, Board162}, {164, 164, Board164}, {167, 170, Board167},
                  {172, 173, Board172}, {174, 174, Board174}, {175, 175, Board175}, {180, 183, Kopri},
                  {192, 192, Board192}, {194, 195, Parvo},    {196, 196, Hemko},    {224, 224, Board224}};
  for (const auto& row : kDesigns)
    if (row.first <= platform && platform <= row.last) return row.board;
  return Unknown;
}
