// Reads results for tests without a network from a file of the host. It has sections, each a heading such as "// FD"
// followed by lines of numbers.

#include <cstring>

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/filters/DCN/CVukDebugUtils.h"

namespace {

constexpr char kLogSource[] = "filters/DCN/CVukDebugUtils";
constexpr char kFileName[] = "fdad_test_values.txt";
constexpr std::uint64_t kFileBytesMax = 1024;
constexpr std::uint32_t kLinesMax = 15;

struct Section {
  bool Is(const char* other) const { return name && std::strcmp(name, other) == 0; }

  const char* name = nullptr;
  std::uint32_t count = 0;
  const char* lines[kLinesMax] = {};
};

bool ReadDecimal(const char*& text, float& value) {
  while (*text == ' ') ++text;
  const bool negative = *text == '-';
  if (negative || *text == '+') ++text;
  double digits = 0, divisor = 1;
  bool any = false;
  for (bool fraction = false; (*text >= '0' && *text <= '9') || (*text == '.' && !fraction); ++text) {
    if (*text == '.') {
      fraction = true;
      continue;
    }
    digits = digits * 10 + (*text - '0');
    if (fraction) divisor *= 10;
    any = true;
  }
  value = static_cast<float>((negative ? -digits : digits) / divisor);
  return any;
}

template <typename... Floats>
bool Read(const char* line, Floats&... values) {
  return line && (ReadDecimal(line, values) && ...);
}

// Hands each section to `parse`. Returns false if that fails, the file is missing, or data precedes the first heading.
template <typename Parse>
bool ForEachSection(Parse parse) {
  CDebugUtility* files = CDebugUtility::instance;
  std::uint64_t size = 0;
  if (!files || !files->getFileSize(kFileName, sizeof kFileName, &size) || size == 0 || size >= kFileBytesMax)
    return false;
  auto* text = static_cast<char*>(CSharedMemory::Malloc(kFileBytesMax, SharedMemoryTag("MISC"), nullptr, nullptr,
                                                        CACHE_MODE_LEGACY, kLogSource, __LINE__));
  if (!text) return false;

  bool good = files->loadDataFile(kFileName, sizeof kFileName, text, size);
  Section section;
  for (char *line = text, *end; good && line < text + size; line = end + 1) {
    end = std::find(line, text + size, '\n');
    if (end - line < 2) continue;
    end[-1] = '\0';  // The carriage return.
    if (line[0] == '/' && line[1] == '/') {
      good = !section.name || parse(section);
      section = {line[2] ? line + 3 : ""};
    } else if (!section.name) {
      good = false;
    } else if (section.count < kLinesMax) {
      section.lines[section.count++] = line;
    }
  }
  good = good && (!section.name || parse(section));
  CSharedMemory::Free(text);
  return good;
}

bool ParseFace(const Section& section, sFwDetectorFaceHead& face) {
  face = {.selected = 1, .box = {}, .score = 0, .orientation = kFaceUpright};
  return Read(section.lines[0], face.box.x, face.box.y, face.box.width, face.box.height, face.score);
}

bool ParseAttention(const Section& section, sCIspFwDetectorADResults& results) {
  const char* first = section.lines[0];
  const auto readFour = [&](float(&values)[4]) { return Read(first, values[0], values[1], values[2], values[3]); };
  if (section.Is("FD")) {
    sFwDetectorFaceHead face;
    if (!ParseFace(section, face)) return false;
    std::memcpy(&results, &face, sizeof face);
    return true;
  }
  if (section.Is("ATTENTION")) return (results.attended = Read(first, results.attentionScore));
  if (section.Is("GLASS")) return (results.glasses = Read(first, results.glassesScore));
  if (section.Is("ANGLE")) return readFour(results.angles);
  if (section.Is("OCCLUSION")) return (results.occluded = readFour(results.regionScores));
  if (!section.Is("LANDMARK")) return true;
  for (std::uint32_t i = 0; i < kDetectorLandmarks; ++i) {
    sFwDetectorLandmark& landmark = results.landmarks[i];
    if (!Read(section.lines[i], landmark.x, landmark.y, landmark.score)) return false;
  }
  return true;
}

}  // namespace

bool getDummyFDResult(sFwDetectorFaceHead& face) {
  bool found = false;
  ForEachSection([&](const Section& section) {
    if (!found && section.Is("FD")) found = ParseFace(section, face);
    return true;
  });
  return found;
}

bool getDummyADResult(sCIspFwDetectorADResults& results) {
  return ForEachSection([&](const Section& section) { return ParseAttention(section, results); });
}
