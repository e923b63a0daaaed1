#pragma once

#include "camfirm/drivers/SENSOR/RegisterList.h"
#include "camfirm/drivers/SENSOR/VD56Gx/Registers.h"

// Certificates, patches and analogue settings. They come from the sensors' maker and are not part of these sources:
// each list has its registers and its length, and holds zeros until a product supplies the values.
namespace VD56Gx {

inline constexpr std::uint16_t kBootCommandG0 = 0x0100, kBootCommandG2 = 0x0200;

template <std::size_t kBytes, std::uint16_t kArea, std::uint16_t kCommandRegister, std::uint8_t kCommand>
inline constexpr auto kImage =
    RegisterListBuilder<kBytes + 1>().Zeros(kArea, kBytes).Add({{kCommandRegister, kCommand}}).Done();
template <std::size_t kBytes>
inline constexpr RegisterList kCertificate = kImage<kBytes, kCertificateArea, kBootCommandG0, kCertificateDone>;
template <std::size_t kBytes>
inline constexpr RegisterList kPatch = kImage<kBytes, kPatchArea, kBootCommandG0, kPatchDone>;

struct BootImages {
  RegisterList certificate, patch;
};
inline constexpr BootImages kImagesB0 = {kCertificate<406>, kPatch<1666>};
inline constexpr BootImages kImagesB2Late = {kCertificate<405>, kPatch<1330>};
inline constexpr BootImages kImagesB2 = {kCertificate<394>, kPatch<354>};
inline constexpr BootImages kImagesBALate = {kCertificate<412>, kPatch<114>};
inline constexpr BootImages kImagesBA = {kCertificate<400>, kPatch<114>};
inline constexpr BootImages kImagesG2 = {kImage<400, kCertificateArea, kBootCommandG2, 2>,
                                         kImage<114, kPatchArea, kBootCommandG2, 4>};

// The A revisions take theirs as part of the initial settings.
inline constexpr RegisterList kPatchA0 = kImage<4020, kPatchArea, 0x0103, 0x20>;
inline constexpr auto kSecondPatchA0 =
    RegisterListBuilder<5249>().Zeros(0xB580, 3200).Zeros(0xA580, 2048).Add({{kBootCommandG0, kPostPatchDone}}).Done();
inline constexpr auto kAnalogA0 = RegisterListBuilder<147>().Zeros(0x3138, 146).Zeros(0x35E8, 1).Done();
inline constexpr RegisterList kPatchA4 = kImage<106, kPatchArea, 0x0103, 0x20>;
inline constexpr auto kAnalogA4 = RegisterListBuilder<5>().Zeros(0x3138, 5).Done();

}  // namespace VD56Gx
