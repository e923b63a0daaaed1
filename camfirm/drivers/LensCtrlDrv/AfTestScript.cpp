/*
 * Turns the text of a lens test script into a list of commands and hands them out one at a time,
 * in a loop. Append splits the text into lines, ParseScriptCmd splits each line into numbers, and
 * Next walks the resulting list. The list is one heap block that Append replaces and Clear frees,
 * so a reference from Next lasts only until either is called.
 */
#include "camfirm/drivers/LensCtrlDrv/AfTestScript.h"

#include <algorithm>

#include "camfirm/drivers/LensCtrlDrv/LensCtrlState.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace Lens {
namespace {

constexpr int kDecimal = 10;
constexpr int kInteger = 0;

bool IsLineEnd(char c) { return c == '\r' || c == '\n' || c == '\0'; }

// The word must not be empty. Its first character alone decides the sign, and parsing stops at the
// first character that does not fit: "-1.25x" gives -(125 / 100) = -1.25, or -1 without fractions.
float NumberOf(std::span<const char> word, bool withFraction) {
  auto at = std::ranges::find_if(word, [](char c) { return c != '+' && c != '-'; });
  double value = 0, divisor = 1;
  for (bool inFraction = false; at != word.end(); ++at) {
    if (*at == '.' && withFraction && !inFraction) {
      inFraction = true;
      continue;
    }
    if (*at < '0' || *at > '9') break;
    value = value * 10 + (*at - '0');
    if (inFraction) divisor *= 10;
  }
  return static_cast<float>((word.front() == '-' ? -value : value) / divisor);
}

}  // namespace

// Counts the words that a space follows: "1 2 3" fills three fields but returns 2, and a lone "5"
// returns 0. Only leading tabs are skipped; later ones do not separate words.
int ParseScriptCmd(std::span<const char> line, std::span<float> fields, int base) {
  auto at = std::ranges::find_if(line, [](char c) { return c != ' ' && c != '\t'; });
  if (at == line.end() || *at == '#' || *at == '/') return 0;
  std::size_t count = 0;
  while (at != line.end() && count < fields.size()) {
    const auto end = std::find(at, line.end(), ' ');
    if (base == kDecimal || base == kInteger) fields[count] = NumberOf({at, end}, base == kDecimal);
    if (end == line.end()) break;
    ++count;
    at = std::find_if(end, line.end(), [](char c) { return c != ' '; });
  }
  return static_cast<int>(count);
}

int AfTestScript::Append(std::span<const char> text) {
  // An upper bound, as n line ends make at most n + 1 lines. Blank lines, comments and the empty
  // line inside "\r\n" leave entries unused.
  const std::size_t room = count_ + std::ranges::count_if(text, IsLineEnd) + 1;
  auto* const list = static_cast<ScriptCommand*>(_ffwCalloc(room, sizeof(ScriptCommand)));
  // The old list is still in place here, so a failed allocation loses nothing.
  if (!list) return -1;
  std::copy_n(commands_, count_, list);
  _ffwFree(commands_);
  commands_ = list;
  index_ = 0;

  const std::uint32_t before = count_;
  for (auto at = text.begin(); at != text.end() && count_ < room;) {
    const auto end = std::find_if(at, text.end(), IsLineEnd);
    float fields[8] = {};
    const auto whole = [&](int field) { return Saturate<std::int32_t>(fields[field]); };
    if (ParseScriptCmd({at, end}, fields, kDecimal) > 0)
      list[count_++] = {whole(0), ToQ8(fields[1]), ToQ8(fields[2]), ToQ8(fields[3]),
                        whole(4), whole(5),        whole(6),        whole(7)};
    at = end == text.end() ? end : end + 1;
  }
  return static_cast<int>(count_ - before);
}

void AfTestScript::Clear() {
  _ffwFree(commands_);
  commands_ = nullptr;
  count_ = index_ = 0;
  started_ = false;
}

// Needs at least one command, because the index wraps modulo count_. With three commands, started_
// is true after the first two calls and false after the third.
const ScriptCommand& AfTestScript::Next() {
  const ScriptCommand& command = commands_[index_];
  index_ = (index_ + 1) % count_;
  started_ = index_ != 0;
  return command;
}

}  // namespace Lens
