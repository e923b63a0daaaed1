#include "standins/senshost/WaveFile.h"

#include <cstring>

#include "standins/script/Value.h"

namespace senshost {
namespace {

struct Format {
  std::uint16_t encoding;
  std::uint16_t channels;
  std::uint32_t sampleRate;
  std::uint32_t bytesPerSecond;
  std::uint16_t frameBytes;
  std::uint16_t sampleBits;
};
constexpr std::uint16_t kPcm = 1;
constexpr std::uint16_t kExtensible = 0xfffe;  // the encoding stands further on, at kExtendedEncoding
constexpr std::size_t kExtendedEncoding = 24;
constexpr std::size_t kChunkHeaderBytes = 8;  // a name and a size

std::string chunk(const char* name, const std::string& body) {
  const auto size = static_cast<std::uint32_t>(body.size());
  return std::string(name).append(reinterpret_cast<const char*>(&size), sizeof size) + body;
}

std::string findChunk(const std::string& bytes, const char* name) {
  for (std::size_t at = chunk("RIFF", "WAVE").size(); at + kChunkHeaderBytes <= bytes.size();) {
    std::uint32_t size;
    std::memcpy(&size, &bytes[at + 4], sizeof size);
    if (bytes.compare(at, 4, name) == 0) return bytes.substr(at + kChunkHeaderBytes, size);
    at += kChunkHeaderBytes + size + size % 2;
  }
  throw script::Error("this is no WAV file");
}

}  // namespace

WaveFile WaveFile::decode(const std::string& bytes) {
  Format format = {};
  const std::string header = findChunk(bytes, "fmt ");
  header.copy(reinterpret_cast<char*>(&format), sizeof format);
  if (format.encoding == kExtensible && header.size() > kExtendedEncoding)
    header.copy(reinterpret_cast<char*>(&format.encoding), sizeof format.encoding, kExtendedEncoding);
  if (format.encoding != kPcm || format.sampleBits != 16 || !format.channels)
    throw script::Error("the sound is not 16-bit PCM");
  const std::string data = findChunk(bytes, "data");
  WaveFile file{format.channels, format.sampleRate, std::vector<std::int16_t>(data.size() / 2)};
  data.copy(reinterpret_cast<char*>(file.samples.data()), 2 * file.samples.size());
  return file;
}

std::string WaveFile::encode() const {
  const auto frameBytes = static_cast<std::uint16_t>(2 * channels);
  const Format format{kPcm, channels, sampleRate, sampleRate * frameBytes, frameBytes, 16};
  return chunk("RIFF", "WAVE" + chunk("fmt ", {reinterpret_cast<const char*>(&format), sizeof format}) +
                           chunk("data", {reinterpret_cast<const char*>(samples.data()), 2 * samples.size()}));
}

}  // namespace senshost
