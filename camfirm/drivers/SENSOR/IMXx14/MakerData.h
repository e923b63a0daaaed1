#pragma once

#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"

// Certificates, patches, analogue settings and public keys. They come from the sensors' maker and are not part of these
// sources: each list has its registers and its length, and holds zeros until a product supplies the values.
namespace IMXx14 {

inline constexpr std::uint8_t kIMX414PublicKey[64] = {}, kIMX514PublicKey[64] = {};

struct PatchRegion {
  std::uint16_t address, length;
};

template <std::size_t kEntries>
constexpr auto PatchMake(RegisterList first, PatchRegion code, PatchRegion data) {
  RegisterListBuilder<kEntries> list;
  list.Add(first);
  for (std::uint16_t header = kPatchRegions; const PatchRegion region : {code, data}) {
    list.Value(header + 4, 4, region.length).Value(header, 4, region.address).Zeros(region.address, region.length);
    header += 8;
  }
  return list.Add(kBootStepEnd).Done();
}

constexpr auto IMX514CertificateMake() {
  return RegisterListBuilder<1455>()
      .Zeros(kPatchRegions, 16)
      .Zeros(0x2000, 1045)
      .Zeros(0x2424, 392)
      .Add(kBootStepEnd)
      .Done();
}
inline constexpr auto kIMX514CertificateXqt = IMX514CertificateMake(), kIMX514CertificateZjx = IMX514CertificateMake();

inline constexpr auto kIMX414Analog = RegisterListBuilder<241>()
                                          .Run(0x4200, {0x01, 0xE1, 0x01, 0xE1})
                                          .Run(0x4208, {0x02, 0x0E})
                                          .Zeros(0x5E6E, 232)
                                          .Run(0xDD66, {0x02, 0x04, 0x28})
                                          .Done();

inline constexpr auto IMX414_PatchBuff = PatchMake<424>({}, {0x1800, 406}, {});

// The boot settings of the IMX414's second revision, by fuse type and module.
inline constexpr auto kIMX414Fuse4Xqt = PatchMake<2090>(kClockList, {0x2000, 0x550}, {0x2560, 708});
inline constexpr auto kIMX414Fuse4Zjx = PatchMake<2090>(kClockList, {0x2000, 0x550}, {0x2560, 708});
inline constexpr auto kIMX414Fuse8Xqt = PatchMake<2161>(kClockList, {0x2000, 0x597}, {0x25A4, 708});
inline constexpr auto kIMX414Fuse8Zjx = PatchMake<2161>(kClockList, {0x2000, 0x597}, {0x25A4, 708});

}  // namespace IMXx14
