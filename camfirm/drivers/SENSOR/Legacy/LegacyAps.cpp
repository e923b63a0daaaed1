// The focus actuator's calibration, as far as the fixed layouts agree on it.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/CalDumps.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"

namespace Legacy {
namespace {

// How the stabiliser's position acts on the sensor: a polynomial of the second order in its two axes.
void InteractionDecode(Fields terms, float (&c)[6]) {
  constexpr int kWholeBits[] = {12, 8, 1, 8, 1, 1};
  for (std::size_t i = 0; i < std::size(c); ++i) c[i] = terms.QS(2 * i, kWholeBits[i], 16 - kWholeBits[i]);
}

}  // namespace

void ApsCommonDecode(Fields image, sApsCalData* aps) {
  aps->microsToB = static_cast<std::int8_t>(image[kSensitivityCode]);
  aps->afResFrequency = image.Unsigned8_8(1208);
  image.WordsCopy(1268, aps->apsLegacyBlock, 8);
  aps->b_adc_W = static_cast<std::int16_t>(aps->apsLegacyBlock[1]);
  aps->b_adc_E = static_cast<std::int16_t>(aps->apsLegacyBlock[5]);
  image.WordsCopy(1361, aps->apsLegacyWordsA, 4);
  aps->endstop_offset_W = image.Signed(1370);
  aps->endstop_offset_E = image.Signed(1374);
  aps->endstop_sensor_temp = image.Signed(1382);
  aps->endstop_coil_res = image.Signed(1378);
  image.WordsCopy(1386, aps->apsLegacyWordsC, 4);
  aps->aps_vcm_c[0] = image.QS24(1457, 10, 14);
  aps->aps_vcm_c[1] = image.QS24(1460, 4, 20);
  aps->aps_vcm_c[2] = image.QS24(1463, 6, 18, 10);
  aps->aps_vcm_c[3] = image.QS24(1466, 6, 18, 20);
  aps->dynamicDistortionFactor_m = image.QS(2118, 2, 14, 8);
  aps->dynamicDistortionFactor_b = image.QS(2120, 4, 12);
  aps->apsDeltaValid = image.Word(2208);
  aps->endstop_MI_E = image.Word(2274);
}

void ApsDeltaDecode(Fields block, int dacOffset, sApsCalData* aps) {
  aps->apsCalibrationOption = block[0];
  const float c[] = {block.QS(18, 10, 6), block.QS(20, 2, 14), block.QS(22, 12, 4, 20), block.QS(24, 14, 2, 30), 0, 0};
  const float a[] = {block.QS(58, 6, 10), block.QS(60, 4, 12, 10), block.QS(62, 6, 10, 20), 0, 0};
  std::ranges::copy(c, aps->APS_Delta_C);
  std::ranges::copy(a, aps->APS_Delta_A);
  aps->ApsInitialTemp_Delta = block.QS(28, 8, 8);
  aps->apsLegacyFloatA = block.QS(40, 8, 8);
  aps->beta_Delta = block.QS(56, 8, 8);
  aps->rho_Delta = block.QS(64, 6, 10, 10);
  aps->d2_Delta = 0;
  aps->UT_AF_emCOupling_Delta = block.QS(78, 4, 12);
  aps->endstop_MI_Delta = block.Signed(80);
  aps->endstop_APS_Delta_temp = block.QS(88, 8, 8);
  aps->endstop_temp_W = block.QS(104, 8, 8);
  aps->endstop_temp_E = block.QS(106, 8, 8);
  aps->Bz_emCoupling_p_Delta = block.QS(112, 1, 15);
  aps->Bz_emCoupling_n_Delta = block.QS(114, 1, 15);
  aps->ois_inter_b0 = block.QS(116, 1, 15);
  aps->ois_inter_b1 = block.QS(118, 1, 15);
  InteractionDecode(block.From(120), aps->ois_inter_c);
  InteractionDecode(block.From(132), aps->ois_inter_c_M);
  aps->bottomEndStopZDAC = static_cast<std::int16_t>(block.Word(176) + dacOffset);
  aps->topEndStopZDAC = static_cast<std::int16_t>(block.Word(178) + dacOffset);
}

// The principal focal length is stored as half its difference from the effective one.
void ApsWideTemperaturesDecode(Fields block, sApsCalData* aps) {
  aps->pflDac = block.Word(2);
  aps->EFL_Temp_Delta = block.QS(8, 8, 8);
  aps->PFL_Temp_Delta = block.Word(4) != 0 ? block.QS(4, 8, 8) : aps->EFL_Temp_Delta;
  aps->singleModulePFL = static_cast<float>(aps->EFL + 2 * block.Signed(68)) / 65536;
}

void ApsTeleTemperaturesDecode(Fields block, sApsCalData* aps) {
  aps->pflDac = block.Word(2);
  aps->PFL_Temp_Delta = block.QS(8, 8, 8);
  aps->EFL_Temp_Delta = aps->aps_EFL_Model_T;
}

void ApsChartDistancesDecode(Fields image, bool measured, sApsCalData* aps) {
  for (std::size_t i = 0; i < std::size(aps->chartDistance); ++i) {
    const auto nominal = static_cast<float>(Nvm::kChartDistances[i]);
    aps->chartDistance[i] = measured ? ConvertAS(image.Word(964 + 2 * i), 7, 8, 1.0f, nominal) : nominal;
  }
}

void ApsStepsDecode(Fields image, Fields block, std::uint8_t format, std::optional<int> dacOffset, sApsCalData* aps) {
  aps->vcmEndStepFlag = image[2347];
  const bool hasEnd = format & 0x0E;
  const int start = image.Word(hasEnd ? 1219 : 1212);
  const int end = !hasEnd ? 0 : aps->vcmEndStepFlag ? block.Word(174) : image.Word(1221);
  aps->vcmStartStepDAC = static_cast<std::uint16_t>(dacOffset ? start + *dacOffset : 0);
  aps->vcmEndStepDAC = static_cast<std::uint16_t>(dacOffset ? end + *dacOffset : 0);
  aps->vcmStartStepValid = dacOffset.has_value();
  aps->vcmEndStepValid = dacOffset && hasEnd;
}

void ApsPeaksSet(int infinity, int macro, float distance, sApsCalData* aps) {
  aps->infdPeak = static_cast<std::uint16_t>(infinity);
  aps->mcupPeak = static_cast<std::uint16_t>(macro);
  aps->afCalChartDistance = distance;
}

std::int32_t ApsTeleControllerOf(const sApsCalData& aps) { return aps.afResFrequency < 80 ? 6 : 7; }

std::uint32_t FocalLengthQ16(std::uint32_t raw, float nominal) {
  return Saturate<std::uint32_t>(ConvertAS(raw, 1, 30, 1.0f, nominal) * 65536);
}

}  // namespace Legacy
