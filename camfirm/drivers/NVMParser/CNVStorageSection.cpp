#include "camfirm/drivers/NVMParser/CNVStorageSection.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "camfirm/ffw64_rtxc/board/Crc32.h"
#include "camfirm/ffw64_rtxc/board/Ecc.h"

namespace {

bool IsFilledWith(std::span<const std::uint8_t> bytes, std::uint8_t value) {
  return std::ranges::all_of(bytes, [value](std::uint8_t byte) { return byte == value; });
}

// Checks a section that ends in a Checksum and an Ecc word. An erased trailer and an all-zero section count as not
// programmed. If the checksum does not match, the code may locate one wrong bit, which is then flipped back.
template <typename Checksum, typename Ecc>
bool CheckAndRepair(std::span<std::uint8_t> section, int (*check)(const std::uint8_t*, std::size_t, Ecc),
                    int (*fix)(std::uint8_t*, std::size_t, Ecc*, int)) {
  constexpr std::size_t kTrailer = sizeof(Checksum) + sizeof(Ecc);
  if (section.size() < kTrailer || IsFilledWith(section.last(kTrailer), 0xff)) return false;
  const std::size_t dataBytes = section.size() - kTrailer;
  const auto checksumMatches = [&] {
    const auto checksum = static_cast<Checksum>(CRC32(section.data(), dataBytes));
    return std::memcmp(&section[dataBytes], &checksum, sizeof checksum) == 0;
  };
  if (checksumMatches()) return true;
  if (IsFilledWith(section, 0)) return false;

  const std::size_t coveredBytes = dataBytes + sizeof(Checksum);
  Ecc ecc;
  std::memcpy(&ecc, &section[coveredBytes], sizeof ecc);
  const int position = check(section.data(), coveredBytes, ecc);
  if (position <= 0) return false;
  const auto flip = [&] {
    fix(section.data(), coveredBytes, &ecc, position);
    std::memcpy(&section[coveredBytes], &ecc, sizeof ecc);
  };
  flip();
  if (checksumMatches()) return true;
  flip();  // Three wrong bits look like one to the code, and the bit that it names was sound.
  return false;
}

}  // namespace

CNVStorageSection::CNVStorageSection(const char* name, CObject* parent, const std::uint8_t* data, std::uint32_t size,
                                     eProtectionType protection, std::uint32_t banks)
    : CNVStorage(name, parent, 0),
      maxBanks_(banks),
      banks_(static_cast<std::uint8_t**>(_ffwCalloc(banks, sizeof *banks_))),
      protection_(protection) {
  if (!banks_) maxBanks_ = 0;
  if (data && CNVStorageSection::Init(size)) CNVStorageSection::Write(0, data, size);
}

CNVStorageSection::~CNVStorageSection() {
  CNVStorageSection::Reset();
  _ffwFree(banks_);
}

int CNVStorageSection::Info() const {
  CNVStorage::Info();
  outputter_("  Class: CNVStorageSection\n");
  outputter_("   Bank Size       = %d\n", size_);
  outputter_("   Bank Count      = %d\n", allocated_);
  outputter_("   Current Bank    = %d\n", current_);
  outputter_("   Protection Type = %d\n", protection_);
  return 0;
}

int CNVStorageSection::Reset() {
  for (std::uint32_t bank = 0; bank < maxBanks_; ++bank) _ffwFree(std::exchange(banks_[bank], nullptr));
  size_ = allocated_ = current_ = 0;
  return 0;
}

bool CNVStorageSection::Init(std::uint32_t size) {
  if (size == 0 || allocated_ != 0) return false;
  size_ = size;
  return SetBank(0);
}

bool CNVStorageSection::SetBank(std::uint32_t bank) {
  if (bank >= maxBanks_) return false;
  current_ = bank;
  if (banks_[bank]) return true;
  banks_[bank] = static_cast<std::uint8_t*>(_ffwCalloc(1, size_));
  if (!banks_[bank]) return false;
  ++allocated_;
  return true;
}

bool CNVStorageSection::Read(int offset, std::uint8_t* destination, std::uint32_t length) {
  if (!destination || length == 0 || !Contains(offset, length) || !GetDataPointer()) return false;
  std::memcpy(destination, GetDataPointer() + offset, length);
  return true;
}

bool CNVStorageSection::Write(int offset, const std::uint8_t* source, std::uint32_t length) {
  if (!source || length == 0 || !Contains(offset, length) || !GetDataPointer()) return false;
  std::memcpy(GetDataPointer() + offset, source, length);
  return true;
}

bool CNVStorageSection::Validate(eProtectionType protection) {
  if (protection == PROTECTION_NONE) return true;
  if (!GetDataPointer()) return false;
  const std::span section(GetDataPointer(), size_);
  if (protection == PROTECTION_CRC8_ECC8) return CheckAndRepair<std::uint8_t>(section, eccCheck8, eccFix8);
  return protection == PROTECTION_CRC32_ECC16 && CheckAndRepair<std::uint32_t>(section, eccCheck16, eccFix16);
}

eProtectionType CNVStorageSection::SetProtection(eProtectionType protection) {
  return std::exchange(protection_, protection);
}

int CNVStorageSection::Field(std::uint32_t offset, std::uint32_t bytes) const {
  if (!GetDataPointer() || !Contains(static_cast<int>(offset), bytes)) return -1;
  int value = 0;
  std::memcpy(&value, GetDataPointer() + offset, bytes);
  return value;
}
