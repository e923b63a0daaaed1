#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace senshost {

// Sound of 16 bits, as a WAV file holds it.
struct WaveFile {
  static WaveFile decode(const std::string& bytes);  // throws a script::Error for any other kind of file
  std::string encode() const;

  std::uint16_t channels;
  std::uint32_t sampleRate;           // Hz
  std::vector<std::int16_t> samples;  // interleaved
};

}  // namespace senshost
