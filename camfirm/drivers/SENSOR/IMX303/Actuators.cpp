// The stabiliser's and the focus actuator's calibration in the IMX303's module.

#include <tuple>

#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"

using namespace Legacy;

namespace {

constexpr std::size_t kOisOverrides = 986, kDeltaBlock = 2176;

// The layout has changed with the module's project, version and build.
struct Module {
  explicit Module(Fields memory) : image(memory) {}

  // Version 10 keeps the early layout whatever its build.
  bool IsBuildFrom(std::uint8_t first) const { return build >= first && version != 10; }

  const Fields image;
  const Fields delta = image.From(kDeltaBlock);
  const std::uint8_t version = image[kVersion], build = image[kBuild], plant = image[kPlant] >> 3;
  const bool wide = image[kProject] == kQZT, tele = image[kProject] == kKZX;
  // A wide module that was calibrated on its own, and not as one of a pair.
  const bool single = wide && (version == 10 || version == 12 || version == 22);
};

std::int16_t WordOrFallback(Fields image, std::size_t at, std::size_t fallback) {
  return image.Signed(image.Word(at) != 0 ? at : fallback);
}

void HallChannelsDecode(Fields image, sApsCalData* aps) {
  for (const auto& [c, a, cAt, aAt] : {std::tuple(aps->APS_West_C, aps->APS_West_A, 1248, 1320),
                                       std::tuple(aps->APS_East_C, aps->APS_East_A, 1256, 1338)}) {
    image.WordsCopy(cAt, c, 4);
    image.WordsCopy(aAt, a, 3);
    c[4] = c[5] = a[3] = a[4] = 0;
  }
  aps->alpha_W = image.Signed(1312);
  aps->beta_W = image.Signed(1314);
  aps->rho_W = image.Signed(1328);
  aps->alpha_E = image.Signed(1330);
  aps->beta_E = image.Signed(1332);
  aps->rho_E = image.Signed(1346);
  aps->chi_W = aps->d2_W = aps->lambda_W = aps->chi_E = aps->d2_E = aps->lambda_E = 0;
  aps->ApsInitialTemp_W = aps->ApsInitialTemp_E = aps->coil_init_temp = WordOrFallback(image, 1266, 1230);
  aps->coil_res = WordOrFallback(image, 1264, 1228);
}

void CouplingsDecode(Fields image, sApsCalData* aps) {
  image.WordsCopy(1424, aps->W_ois_inter_c, 6);
  image.WordsCopy(1436, aps->E_ois_inter_c, 6);
  aps->W_B1_emCoupling = image.Signed(1448);
  aps->W_B2_emCoupling = image.Signed(1450);
  aps->E_B1_emCoupling = image.Signed(1452);
  aps->E_B2_emCoupling = image.Signed(1454);
  image.WordsCopy(1472, aps->W_ois_inter_macro_c, 6);
  image.WordsCopy(1484, aps->E_ois_inter_macro_c, 6);
  aps->w_Bz_emCoupling_p = ConvertQS(image[1418], 1, 7);
  aps->w_Bz_emCoupling_n = ConvertQS(image[1419], 1, 7);
  aps->e_Bz_emCoupling_p = ConvertQS(image[1420], 1, 7);
  aps->e_Bz_emCoupling_n = ConvertQS(image[1421], 1, 7);
}

void HandedOnWordsDecode(Fields image, sApsCalData* aps) {
  const auto doubled = [&](std::size_t at) { return static_cast<std::uint16_t>(image[at] * 0x0101); };
  const std::uint16_t j[] = {image.Word(1236), image.Word(1238), image.Word(1224), image.Word(1226)};
  const std::uint16_t k[] = {image.Word(1242), image.Word(1230), doubled(1446), doubled(1445)};
  const std::uint16_t l[] = {image.Word(1270), image.Word(1278), image.Word(1286), image.Word(1394), image.Word(1398),
                             image[1406],      image.Word(1396), image.Word(1400), image[1408]};
  std::ranges::copy(j, aps->apsLegacyWordsJ);
  std::ranges::copy(k, aps->apsLegacyWordsK);
  std::ranges::copy(l, aps->apsLegacyWordsL);
}

void RegistersDecode(const Module& module, sApsCalData* aps) {
  constexpr std::uint16_t kLaterOisBias = 6939;
  const Fields image = module.image;
  aps->afeOffsetReg = image.LittleWord(1202);
  aps->oisBiasReg = module.IsBuildFrom(0x50) ? kLaterOisBias : image.LittleWord(900);
  if (module.wide) {
    aps->controllerVersion = 4;
    aps->apsCurrentBiasReg = image.LittleWord(1200);
    aps->afeGainReg = image.Word(1206);
  } else if (module.tele) {
    aps->controllerVersion = ApsTeleControllerOf(*aps);
    aps->apsCurrentBiasReg = image[1200];
    aps->afeOffsetRegC = image.LittleWord(1204);
    aps->afeGainReg = image.LittleWord(1206);
  }
}

void SensitivityDecode(const Module& module, sApsCalData* aps) {
  const float code = aps->microsToB;
  if (module.IsBuildFrom(0x40))
    aps->vcmSensitivity = (module.tele ? code / 256 * 2 : code / 100) + 2;
  else
    aps->vcmSensitivity = static_cast<float>(code / 100 + (module.build == 0x30 && module.wide ? 2.0 : 1.6));
  if (module.build >= 0x40) return;
  aps->pflZEstimate = module.image.AS(1872, 15, 16);
  aps->vcmHighPrecision = static_cast<float>(module.image.As<Nvm::BeU24>(1469)) / (1 << 20);
  if (module.build != 0x30 || !module.single) aps->vcmSensitivity = aps->vcmHighPrecision;
}

void FocalLengthsDecode(const Module& module, sApsCalData* aps) {
  const Fields image = module.image;
  if (module.single) {
    const auto packed = [&](std::size_t at) { return image[at] << 14 | image[at + 1] << 8; };
    const auto quarters = [&](std::size_t at) { return image.Word(at) * 0.25f; };
    aps->aps_EFL = packed(1352) != 0 ? packed(1352) : static_cast<std::int32_t>(kWideFocalLength * 65536);
    aps->EFL = packed(2246);
    aps->apsSingleModulePFL = static_cast<float>(packed(1352) + 2 * image.Signed(1350)) / 65536;
    aps->apsPflChartDistance = quarters(1356);
    aps->pflChartDistance = quarters(2250);
    return;
  }
  if (!module.tele && !(module.wide && module.version == 13)) return;
  const float nominal = module.tele ? kTeleFocalLength : kWideFocalLength;
  if (module.build >= 0x50) {
    const int difference = image.Word(1843) & 0x7FFE;
    aps->aps_EFL = static_cast<std::int32_t>(nominal * 65536.0 + (image[1843] & 0x80 ? difference : -difference));
  } else {
    aps->aps_EFL = aps->EFL = static_cast<std::int32_t>(FocalLengthQ16(image.As<Nvm::BeU32>(1512), nominal));
    aps->apsFocalLengthQ16 = static_cast<float>(FocalLengthQ16(image.As<Nvm::BeU32>(1722), nominal));
  }
}

// The hall readings at the principal focal length.
void ReadingsDecode(const Module& module, sApsCalData* aps) {
  const Fields image = module.image;
  if (!module.single && module.build >= 0x50) {
    aps->aps_W_ADC_PFL = static_cast<std::int16_t>(ConvertWord(image[1814], 8, image.Word(1815), 4));
    aps->aps_E_ADC_PFL = static_cast<std::int16_t>(ConvertWord(image[1815], 4, image.Word(1816), 8));
  } else {
    aps->aps_W_ADC_PFL = image.Signed(module.single ? 1224 : 1898);
    aps->aps_E_ADC_PFL = image.Signed(module.single ? 1226 : 1848);
  }
}

void TemperaturesDecode(const Module& module, sApsCalData* aps) {
  const Fields image = module.image;
  float degrees = image.Unsigned8_8(module.single ? 1230 : 1948);
  if (module.IsBuildFrom(0x50)) {
    degrees = static_cast<float>(SensorDegrees(image[1833]));
  } else if (module.build >> 4 == 4) {
    if (!module.single) degrees = module.plant == 3 ? static_cast<float>(SensorDegrees(image[1948])) : image[1948];
  } else if (module.single) {
    const bool ownReading =
        module.delta[0] == 0xFD || (module.plant == 2 && (image[kConfig] == 0x35 || image[kConfig] == 0x32));
    aps->aps_PFL_T = ownReading ? image.Unsigned8_8(1232) : degrees;
  }
  aps->aps_EFL_Model_T = aps->aps_PFL_temp = degrees;

  if (module.single) return ApsWideTemperaturesDecode(module.delta, aps);
  ApsTeleTemperaturesDecode(module.tele ? module.delta : Fields({}), aps);
}

}  // namespace

void CImageSensorIMX303::ModuleInfoGetQZT() {
  const Module module(Image());
  ois_.calFlags |= sOisCalData::PRESENT;
  ois_.calFudgeFactor = module.IsBuildFrom(0x40) ? 1 : module.image.Unsigned8_8(Image()[kOisOverrides] & 4 ? 999 : 902);
  OisCalDataLoadFromNVM();
  ApsCalDataLoadFromNVM();
  DistortionCalDataLoadFromNVM();
}

int CImageSensorIMX303::OisCalFudgeFactorSet(float factor) {
  ois_.calFudgeFactor = factor;
  OisCalDataLoadFromNVM();
  return 0;
}

void CImageSensorIMX303::OisCalDataLoadFromNVM() {
  const Module module(Image());
  const Fields image = module.image;
  const std::size_t neutral = module.wide && module.version == 13 && image[kOisOverrides] & 2 ? 987 : 920;
  OisDecode(image,
            {.neutral = {image.Signed(neutral), image.Signed(neutral + 2)},
             .stopDrive = module.build == 0x30 || module.build >= 0x40 ? 818 : 1024,
             .format = image[kFormat]},
            &ois_);
  ois_.controllerVersion = module.IsBuildFrom(0x40) ? 2 : OisControllerOf(image);
  ois_.focusActuatorId = image[kActuator];
}

void CImageSensorIMX303::ApsCalDataLoadFromNVM() {
  const Module module(Image());
  const Fields image = module.image;
  const int dacOffset = module.tele ? 0 : kDacOffset;
  aps_.cameraVersion = module.version;
  aps_.cameraBuild = module.build;
  ApsCommonDecode(image, &aps_);
  HallChannelsDecode(image, &aps_);
  CouplingsDecode(image, &aps_);
  HandedOnWordsDecode(image, &aps_);
  RegistersDecode(module, &aps_);
  SensitivityDecode(module, &aps_);
  FocalLengthsDecode(module, &aps_);
  ReadingsDecode(module, &aps_);
  TemperaturesDecode(module, &aps_);

  ApsDeltaDecode(module.delta, dacOffset, &aps_);
  if (aps_.apsCalibrationOption == 0) aps_.apsCalibrationOption = image[1223];
  aps_.coilInitialRes_Delta = image.QS(2202, 8, 8);
  aps_.endstop_MI_W = image.Word(2272);

  for (std::size_t i = 0; i < std::size(aps_.chartZEstimate); ++i)
    aps_.chartZEstimate[i] = image.AS(1832 + 20 * i, 15, 16);
  ApsChartDistancesDecode(image, module.tele, &aps_);
  const bool known = module.wide || module.tele;
  ApsStepsDecode(image, module.delta, image[kFormat], known ? std::optional(dacOffset) : std::nullopt, &aps_);
  const std::size_t peaks = FocusLimitsOffset(image) - 6;
  if (!known) return ApsPeaksSet(0, 0, 0, &aps_);
  ApsPeaksSet(image.Word(peaks) + dacOffset, image.Word(peaks + 2) + dacOffset, module.tele ? 400 : 100, &aps_);
}
