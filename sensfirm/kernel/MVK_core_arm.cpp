/*
 * Identifies the core from its identification register and sets the bits that its kind needs in
 * registers of its own. MVK_core_configure depends on MVK_core_kind, which panics on a core that
 * the table lacks, so a new core needs an entry first.
 */
#include "sensfirm/kernel/MVK_core.h"

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_patchbay.h"
#include "sensfirm/kernel/MVK_system_register_arm.h"

#define SET_BITS(name, bits) MVK_WRITE_SYSTEM(name, MVK_READ_SYSTEM(name) | (bits))

namespace {

constexpr std::uint64_t kVariantAndRevision = 0xf0000f;

struct Core {
  std::uint32_t identification;
  std::uint32_t kind;
};
constexpr Core kCores[] = {
    {0x610f00d0, 2}, {0x610f00f0, 2}, {0x610f00e0, 6}, {0x610f0140, 7},
    {0x610f0150, 3}, {0x610f2400, 4}, {0x610f2410, 4}, {0x610f2420, 8},
    {0x610f2430, 5}, {0x610f2440, 5}, {0x610f2450, 9}, {0x410fd0b0, 0},  // the emulator's
};

constexpr std::uint64_t bit(unsigned number) { return std::uint64_t{1} << number; }

void set_c8_0_field() {
  constexpr std::uint64_t kField = std::uint64_t{7} << 32;
  constexpr std::uint64_t kValue = std::uint64_t{4} << 32;
  // The field is cleared first, unlike with SET_BITS, which can only add: an old 3 combined with 4
  // would give 7.
  MVK_WRITE_SYSTEM(s3_0_c15_c8_0, (MVK_READ_SYSTEM(s3_0_c15_c8_0) & ~kField) | kValue);
}

}  // namespace

std::uint32_t MVK_core_kind() {
  // Variant and revision are masked out before the comparison, so 0x612f0143 matches 0x610f0140
  // and yields 7.
  const std::uint64_t midr = MVK_READ_SYSTEM(midr_el1);
  for (const Core& core : kCores)
    if (core.identification == (midr & ~kVariantAndRevision)) return core.kind;
  MVK_panic("!MIDR: 0x%llx", static_cast<unsigned long long>(midr));
}

void MVK_core_configure() {
  const std::uint32_t kind = MVK_core_kind();
  const bool extra = MVK_patchbay_get<std::uint8_t>("IGNT");
  if (!kind) return;
  if (kind == 6 || kind == 7) {
    if (extra) SET_BITS(s3_0_c15_c1_3, bit(46));
    SET_BITS(s3_0_c15_c10_0, bit(50));
    set_c8_0_field();
  }
  if (kind == 2) {
    if (extra) SET_BITS(s3_0_c15_c10_1, bit(20));
    SET_BITS(s3_0_c15_c3_1, bit(2));
    SET_BITS(s3_0_c15_c4_1, bit(39));
    SET_BITS(s3_0_c15_c10_1, bit(17) | bit(19));
    set_c8_0_field();
  }
  constexpr std::uint64_t kGranule = 3 << 14;  // 0: pages of 4 KB, with which the bit below goes
  // The translation register must hold its final page size before this runs, as the choice is made
  // once and the bit isn't cleared here.
  if (!(MVK_READ_SYSTEM(tcr_el1) & kGranule)) SET_BITS(s3_0_c15_c1_2, bit(34));
}
