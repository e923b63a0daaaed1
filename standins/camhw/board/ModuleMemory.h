#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

namespace camhw {

// Builds the image of a camera module's memory as its factory would. at() sets the position, and each value moves it
// on:
//
//   memory.at(122).u16({300, 700}).at(174).f16({80});
//   memory.section(8, 0x100).u8({1, 0}).ratios({0.74, 0.33, 0.46, 0.52});
class ModuleMemory {
 public:
  struct Pixel {
    unsigned column, row;
  };
  using Integers = std::initializer_list<std::int64_t>;
  using Reals = std::initializer_list<double>;

  explicit ModuleMemory(std::size_t size) : bytes(size) {}

  ModuleMemory& at(std::size_t offset);
  // The start of an image of sections, and the start of a section whose offset the header keeps at `field`.
  ModuleMemory& header(std::uint8_t generation) { return at(0).u8({0xFE, 0, generation}); }
  ModuleMemory& section(std::size_t field, std::uint16_t offset) { return at(field).u16({offset}).at(offset); }

  // Values are little-endian, and floats are cut to their precision.
  ModuleMemory& u8(Integers values) { return integers(values, 1); }
  ModuleMemory& u16(Integers values) { return integers(values, 2); }
  ModuleMemory& bigEndian(std::uint64_t value, unsigned size);
  ModuleMemory& f16(Reals values) { return floats(values, 5, 10); }
  ModuleMemory& f24(Reals values) { return floats(values, 7, 16); }
  ModuleMemory& f32(Reals values) { return floats(values, 8, 23); }
  ModuleMemory& f64(Reals values) { return floats(values, 11, 52); }
  ModuleMemory& ratios(Reals values);  // of colours, with 11 fraction bits

  // Sixteen characters; the seventeenth checks them.
  ModuleMemory& serial(std::string_view text);
  // A lens-shading section with its checksum, which covers `extraBytes` zeros behind the table too.
  ModuleMemory& shading(std::uint8_t tag, std::uint8_t columns, std::uint8_t rows,
                        const std::vector<std::uint8_t>& table, std::size_t extraBytes = 0);
  // A directory of defects with blocks of 2 x 4 pixels in its first category and single pixels in its second.
  ModuleMemory& defects(const std::vector<Pixel>& blocks, const std::vector<Pixel>& pixels);
  ModuleMemory& hermits(const std::vector<Pixel>& pixels);

  std::vector<std::uint8_t> bytes;

 private:
  ModuleMemory& integers(Integers values, unsigned size);
  ModuleMemory& floats(Reals values, int exponentBits, int fractionBits);
  void defectEntries(const std::vector<Pixel>& pixels, int bitsEach, int skippedBits = 0);

  std::size_t position_ = 0;
};

// The module of the default board's wide camera, calibrated to the scene's optics.
ModuleMemory imx405Memory();
// That of its tele camera, whose lens is stabilised.
ModuleMemory imx353Memory();

}  // namespace camhw
