#pragma once

#include <cstddef>
#include <cstdint>

// The calibration of a camera module, as the parsers of its memory and the sensor drivers hand it on. A parser writes
// only the fields that its section has. Pairs are X and Y.

// The coefficients of a gain's change with the displacement.
struct sOisQuadratic {
  float linear = 0;
  float quadratic = 0;
};

// A model of a suspension's damping.
struct sViscoElastic {
  float tau1 = 0;
  float tau2 = 0;
  float rho1 = 0;
  float rho2 = 0;
  float resFreqHz = 0;
  float resFreqQ = 0;
  float temp = 0;  // of the measurement
};

// The optical image stabiliser. Its hall sensors (H) and coils (B) are counted from 1.
struct sOisCalData {
  enum eFlags : std::uint8_t {
    FLOAT24_LAYOUT = 0x01,
    FLOAT24_APPLIED = 0x02,
    PRESENT = 0x08,
    HALL_SWAP = 0x10,  // the first hall sensor measures Y
    CONTACT_HARD_STOPS_VALID = 0x20,
    DERIVED = 0x40,  // the parser derived gains and hard stops, and chose the controllers
    CONTACT_HARD_STOPS_TRIMMED = 0x80,
  };

  std::uint8_t calFlags = 0;
  std::int32_t hToMicrons[2] = {};           // 16.16
  std::int32_t emCoupling[2] = {};           // 16.16
  std::int32_t neutralHallPosition[2] = {};  // 24.8
  std::int16_t micronsToB[2] = {};           // 8.8
  float radiansFromXtoH[2] = {};
  float radiansFromXtoB[2] = {};
  float hToBXScaling = 0, hToBYScaling = 0;
  float emXCorrection = 0, emYCorrection = 0;

  // Limits of the travel in the positive and negative directions, in 24.8.
  std::int32_t hardStopPX = 0, hardStopNX = 0, hardStopPY = 0, hardStopNY = 0;
  std::int32_t contactHardStopPX = 0, contactHardStopNX = 0, contactHardStopPY = 0, contactHardStopNY = 0;

  std::uint16_t hallOffsetTrim[2] = {};
  float vkf_BzH_emCoupling_n[2] = {};  // of the focus coil into the hall sensors, by direction of its drive
  float vkf_BzH_emCoupling_p[2] = {};
  std::uint8_t autofocusDampingGel = 0;
  std::uint8_t wexolDampingGel = 0;
  float vcmSensitivity = 0;
  float vcmSensitivityLegacy = 0;
  std::uint16_t vcmStartStepDAC = 0;
  std::uint8_t vcmStartStepValid = 0;
  sOisQuadratic vkf_H1_quad_y, vkf_H2_quad_x, vkf_B1_quad_y, vkf_B2_quad_x, vkf_H2_quad_y, vkf_H1_quad_x;

  // Resonances of the stabiliser and of the focus actuator: frequencies in Hz and quality factors.
  float wexolXResFreq = 0, wexolYResFreq = 0, wexolXResQ = 0, wexolYResQ = 0;
  float apsXResFreq = 0, apsYResFreq = 0, apsXResQ = 0, apsYResQ = 0;
  sViscoElastic viscoElasticX, viscoElasticY;
  std::int32_t viscoElasticFlags = 0;  // the number of terms in use
  std::uint8_t viscoElasticValid = 0;  // the resonance fields are filled

  float calFudgeFactor = 0;  // scales the hall sensitivities; 1.0 without a re-calibration
  std::int32_t controllerVersion = 0;
  std::int32_t controllerVersionIL = 0;  // of the inner loop; 26 and more: none
  std::uint8_t focusActuatorId = 0;
  std::uint8_t vkf_Hall_Spin_Mode = 0;
  std::int32_t signHx[2] = {};  // +1 or -1
  std::int32_t calProject = 0;  // the camera project whose model the record follows
};
static_assert(sizeof(sOisCalData) == 304);

// The focus actuator and its absolute position sensor (APS), which has a west and an east hall channel. Delta is the
// model of their difference. Arrays of coefficients start at order 0, those named A at order 1. Positions are µm.
struct sApsCalData {
  static constexpr std::int32_t kNoController = 23;

  // The actuator's driver fills these from the actuator's own memory.
  std::int16_t APS_West_C[6] = {}, APS_West_A[5] = {};
  std::int16_t alpha_W = 0, chi_W = 0, beta_W = 0, d2_W = 0, lambda_W = 0, rho_W = 0, ApsInitialTemp_W = 0;
  std::int16_t APS_East_C[6] = {}, APS_East_A[5] = {};
  std::int16_t alpha_E = 0, chi_E = 0, beta_E = 0, d2_E = 0, lambda_E = 0, rho_E = 0, ApsInitialTemp_E = 0;
  std::int16_t b_adc_W = 0, b_adc_E = 0;
  // How the stabiliser's coils act on the sensor, at the neutral position and at the macro end.
  std::int16_t W_ois_inter_c[6] = {}, W_B1_emCoupling = 0, W_B2_emCoupling = 0;
  std::int16_t E_ois_inter_c[6] = {}, E_B1_emCoupling = 0, E_B2_emCoupling = 0;
  std::int16_t W_ois_inter_macro_c[6] = {}, E_ois_inter_macro_c[6] = {};

  // The controllers of the closed, the inner and the open loop, and the driver chip's registers.
  std::int32_t controllerVersion = 0, controllerVersionIL = 0, controllerVersionIDOL = 0;
  std::uint16_t apsCurrentBiasReg = 0, afeOffsetReg = 0, afeOffsetRegC = 0, afeGainReg = 0, oisBiasReg = 0;
  std::int8_t microsToB = 0;  // an exponent
  float vcmSensitivity = 0;   // µm per mA
  std::int16_t coil_res = 0, coil_init_temp = 0;

  // The effective (EFL) and the principal focal length (PFL), and the sensor's readings there.
  std::int32_t aps_EFL = 0;  // mm, 16.16
  float aps_EFL_Model_T = 0, aps_PFL_T = 0, EFL_Model_Temp_COE = 0;
  std::int16_t aps_W_ADC_PFL = 0, aps_E_ADC_PFL = 0;
  float aps_PFL_temp = 0, pflZEstimate = 0;
  std::uint16_t apsNeutralW = 0, apsNeutralE = 0;
  float vcmHighPrecision = 0, vcmSensitivityInv = 0;

  std::int16_t endstop_offset_W = 0, endstop_offset_E = 0, endstop_sensor_temp = 0, endstop_coil_res = 0;
  float w_Bz_emCoupling_p = 0, w_Bz_emCoupling_n = 0, e_Bz_emCoupling_p = 0, e_Bz_emCoupling_n = 0;
  float aps_vcm_c[4] = {}, aps_vcm_d_Delta[4] = {};  // from drive to position

  // From the build information. The calibration option chooses the sensor's model.
  std::uint8_t cameraModule = 0, cameraVersion = 0, cameraBuild = 0, cameraConfig = 0;
  std::uint8_t apsCalibrationOption = 0, integratorPlantCode = 0, apsSensorType = 0;

  float afResFrequency = 0, afResFrequencyQ = 0, afResFrequencyHTemp = 0, afResFrequencyQHTemp = 0;
  float dynamicDistortionFactor_m = 0, dynamicDistortionFactor_b = 0;  // slope and intercept of the focus breathing
  std::int16_t Bottom_endStop_DAC = 0, Top_endStop_DAC = 0;
  float aps_bottomEndStop_zPos = 0, aps_topEndStop_zPos = 0, pAps_B_zPos = 0;

  // The delta model.
  std::int16_t linear_Bottom_Delta_DAC = 0, linear_Top_Delta_DAC = 0;
  float APS_Delta_C[6] = {}, APS_Delta_A[5] = {};
  float alpha_Delta = 0, beta_Delta = 0, d2_Delta = 0, rho_Delta = 0, ApsInitialTemp_Delta = 0;
  float coilInitialRes_Delta = 0, coil_init_temp_Delta = 0;
  float APS_Lin_C0 = 0, APS_Lin_C1 = 0;
  float ois_inter_c[6] = {}, ois_inter_b0 = 0, ois_inter_b1 = 0, ois_inter_c_M[6] = {};  // M: at the macro end
  float ois_inter_tele_c[6] = {}, ois_inter_tele_c_M[6] = {};
  float Bz_emCoupling_p_Delta = 0, Bz_emCoupling_n_Delta = 0;
  std::uint16_t emCouplingCodeP = 0, emCouplingCodeN = 0;
  float UT_AF_emCOupling_Delta = 0, Cross_AF_emCoupling_C0 = 0, Cross_AF_emCoupling_C1 = 0;
  float aps_vcm_c_mAum[4] = {}, aps_vcm_c_ummA[4] = {};
  std::uint16_t apsDeltaValid = 0;
  std::int32_t apsDeltaMode = 0;

  // End stops and the linear region between them.
  std::uint16_t endstop_MI_W = 0, endstop_MI_E = 0;
  float endstop_temp_W = 0, endstop_temp_E = 0;
  std::int32_t linear_zLaser_BottomLin = 0, linear_zLaser_TopLin = 0;  // 24.8
  std::int16_t endstop_MI_Delta = 0;
  float endstop_APS_Delta_temp = 0;
  std::uint16_t apsAuxCode3 = 0;  // a fourth reading at the end stop, and its temperature
  float apsAuxValue3 = 0;

  std::uint16_t pflDac = 0;
  float EFL_Temp_Delta = 0, PFL_Temp_Delta = 0;
  std::int32_t EFL = 0;  // mm, 16.16
  float singleModulePFL = 0, pflChartDistance = 0;
  std::int32_t apsAuxQ8 = 0;  // a temperature coefficient of the PFL, 24.8
  std::int16_t bottomEndStopZDAC = 0, topEndStopZDAC = 0;

  // Measurements on five charts. Distances are mm.
  float chartZEstimate[5] = {}, chartDistance[5] = {};
  float apsOpticalOffset = 0;  // mm
  std::int16_t chartFocusDAC[5] = {};
  std::uint16_t infdPeak = 0, mcupPeak = 0, peak3 = 0;
  float afCalChartDistance = 0;
  // The conditions under which the two peaks were found.
  float APS_sensor_infinity_temp = 0, APS_sensor_macro_temp = 0;
  float APS_infinity_ChartDistance = 0, APS_macro_ChartDistance = 0;

  std::uint16_t vcmStartStepDAC = 0;
  std::uint8_t vcmStartStepValid = 0;
  std::uint16_t vcmEndStepDAC = 0;
  std::uint8_t vcmEndStepValid = 0, vcmEndStepFlag = 0;
  float vcmSagUm = 0, vcmSagUmStereo = 0;  // under gravity
  float afResFrequencyQSaddle = 0, afResFrequencyQSaddleHTemp = 0, afResFrequencyPhaseSaddle = 0;
  float aps_bottomFullLinearRegionZPos = 0, aps_topFullLinearRegionZPos = 0;
  std::int16_t aps_bottomFullLinearRegionADC = 0, aps_topFullLinearRegionADC = 0;
  std::int16_t aps_bottomFullLinearRegionDAC = 0, aps_topFullLinearRegionDAC = 0;

  // The damping at a low and at a high temperature.
  float viscoElasticLowTempTau1 = 0, viscoElasticLowTempTau2 = 0, viscoElasticLowTempRho1 = 0,
        viscoElasticLowTempRho2 = 0;
  float viscoElasticLowTemp = 0;
  float viscoElasticHighTempTau1 = 0, viscoElasticHighTempTau2 = 0, viscoElasticHighTempRho1 = 0,
        viscoElasticHighTempRho2 = 0;
  float viscoElasticHighTemp = 0;
  float EFL_Temp_Delta_Offset = 0;
  std::uint8_t viscoElasticValid = 0;
  std::uint8_t viscoElasticValid2 = 0;  // The open loop may use these values.
  std::uint8_t apsAuxFlag = 0;          // The second set is a measurement of its own.

  // What the parsers choose for the module's camera project.
  std::uint8_t apsFeatureFlagA = 0;  // multiplies the inner loop's gain
  std::uint8_t apsFeatureFlagB = 0;  // afResQScale applies
  std::uint8_t apsFeatureFlagC = 0;  // Ringing control stays on during the end-stop calibration.
  std::uint8_t apsFeatureFlagD = 0;
  std::uint8_t apsModeFlagA = 0;  // That calibration steps in the positive direction.
  std::uint8_t apsModeFlagB = 0;
  float afResQScale = 0;                                // a factor on the sensitivity,
  float apsLimitFactorLow = 0, apsLimitFactorHigh = 0;  // and its bounds
  std::uint16_t apsAuxCount = 0;                        // the sensor's reading at the second end stop
  std::int32_t apsAuxValue = 0;
  float apsAuxParam = 0;  // the limit of the offset at the end stop; 0: the controller's own

  // Values that are only handed on: two from distortion sections of revision 3, the others from the IMX405's module.
  std::uint16_t distortionAuxCode = 0;
  float distortionAuxValue = 0;
  float apsBlockCoefA[4] = {}, apsBlockCoefB[4] = {};
  std::uint16_t apsBlockDac[2] = {};
  float apsNvmHalf[2] = {}, apsBlockHalf[2] = {};
  // And these from modules without sections. The second and the sixth word of the block are b_adc_W and b_adc_E.
  std::uint16_t apsLegacyBlock[8] = {}, apsLegacyWordsA[4] = {}, apsLegacyWordsC[4] = {};
  std::uint16_t apsLegacyWordsJ[4] = {}, apsLegacyWordsK[4] = {}, apsLegacyWordsL[9] = {};
  float apsLegacyFloatA = 0, apsFocalLengthQ16 = 0, apsPflChartDistance = 0, apsSingleModulePFL = 0;
};

// The host reads the two records below whole. Their doubles lie four bytes off their alignment, so take no pointers to
// them. Lengths are mm and temperatures °C unless a name says otherwise.
#pragma pack(push, 1)

// One chart of the distortion calibration, measured at five focus positions.
struct sDistortionChartC3 {
  double mag_oc_x, mag_oc_y;  // the centre of magnification
  double focus_pfl[5];
  double focus_dac[5];
  double focus_pfl_zestimate[5];  // µm
  double focus_sensor_temp[5];
  double wexol_h1, wexol_h2, wexol_b1, wexol_b2;
};
static_assert(sizeof(sDistortionChartC3) == 208);

// The lens distortion of one camera. The version chooses the layout.
struct sDistortionCalData {
  static constexpr std::uint32_t kFirstChartVersion = 0xC301;
  static constexpr std::uint32_t kWemsaVersion = 0xC302;
  static constexpr std::uint32_t kDrumkaV2Version = 0xC304;
  static constexpr std::uint32_t kLastChartVersion = 0xC305;
  static constexpr std::uint32_t kPolynomialVersion = 0xC306;
  static constexpr std::uint32_t kFloatVersion = 0xC401;

  // Coefficients are of the even orders from 2 on. The dynamic part depends on the focus.
  struct ChartLayout {
    double error_reprojection_mean, error_reprojection_max;  // pixels
    double efl, radius;
    double oc_x, oc_y, dis_oc_x, dis_oc_y;  // the optical centre and that of the distortion, from the sensor's
    double base_inverse[7], dynamic_inverse[7], base[7], dynamic[7];
    double base_approx_inverse_coef[8], dynamic_approx_inverse_coef[8], base_approx_coef[8], dynamic_approx_coef[8];
    sDistortionChartC3 chart[5];  // at 400, 700, 1000, 1500 and 2000 mm
    double aps_model_linear_m, aps_model_linear_b, apsOpticalOffset;
    double lensTempEFLTempCo_um_degC, lensTempEFLTempCo_mA_ohm, lensTempEFLTempCo_um_ohm;
    double lensTempT1EFLmm, lensTempT1Bz_mA, lensTempT1AFRESohm, lensTempT1ze_um, lensTempT1degC;
    double lensTempChangeEFLmm, lensTempChangeBz_mA, lensTempChangeAFRESohm, lensTempChangeze_um, lensTempChangedegC;
    double pixSize_um;
  };

  struct PolynomialLayout {
    double efl, radius;
    double oc_X, oc_Y, dis_oc_x, dis_oc_y;
    double baseInverseCoef[8], dynInverseCoef[8], baseCoef[8], dynCoef[8];
    std::uint8_t basePolynomialOrder[8], dynPolynomialOrder[8];
    double chartPflZEstimate[4];  // µm
    double chartSensorTemp[4];
    double apsModelLinearM, apsModelLinearB, apsOpticalOffset;
    double focusPFLChartMin, focusPFLChartMax;
    double pixSize_um;
    double pixelScale;
  };

  // Coefficients are of the even orders from 0 on. The pixel size is where the charts have it.
  struct FloatLayout {
    struct Chart {
      float mag_oc[2], focus_pfl[5], focus_dac[5], focus_aps_e[5], focus_aps_w[5];
      struct {
        float sensor, driver;
      } focus_temp[5];
      float coil_resistance_e[5], coil_resistance_w[5], coil_temp[5];
      float wexol_h[2], wexol_b[2];
    };

    float error_reprojection[2], efl, radius;
    float oc[2], dis_oc[2];
    float baseInverse[8], dynamicInverse[8], base[8], dynamic[8];
    Chart chart[5];
  };

  std::uint32_t version;
  union {
    ChartLayout charts;
    PolynomialLayout polynomial;
    FloatLayout floats;
  };
  double calSensorTemp;
  double projectFactor;  // the same in all modules of a camera project; 0 in most projects
  std::uint8_t dual_info_CalibrationPosture;
  std::uint8_t reserved0;
  // Pixels. The second of each pair serves the distortion driver's mode 1, the first all others.
  std::uint16_t outputWindowWidth[2], outputWindowHeight4x3[2], outputWindowHeightWide[2];
  std::uint8_t reserved1[2];
  double pixSize_nm;
};
static_assert(sizeof(sDistortionCalData) == 1764 && offsetof(sDistortionCalData, calSensorTemp) == 1724);
static_assert(offsetof(sDistortionCalData, charts.chart) == 548);
static_assert(offsetof(sDistortionCalData, polynomial.pixelScale) == 436);
static_assert(offsetof(sDistortionCalData, floats.chart) == 164 &&
              sizeof(sDistortionCalData::FloatLayout::Chart) == 204);

// How two cameras stand to each other. The version chooses the layout; rotations are in degrees.
struct sExtBaseCalData {
  static constexpr std::uint32_t kSingleSetVersion1 = 0x9010;
  static constexpr std::uint32_t kSingleSetVersion2 = 0x9020;
  static constexpr std::uint32_t kCameraPairsVersion = 0x9030;  // and every version that is not named here
  static constexpr std::uint32_t kWideAndTeleVersion = 0x6550;
  static constexpr std::uint32_t kSensorVersion = 0xC300;
  static constexpr std::uint32_t kFloatPoseVersion = 0xC400;

  template <typename T>
  struct Pose {
    T transX, transY, transZ, rotX, rotY, rotZ;
  };
  // Disparities on the five charts, and the errors of the fit.
  struct Fit {
    double disChart400, disChart700, disChart1000, disChart1500, disChart2000;
    double errEuclideanMean, errParallelMean, errPerpendicularMean;
    double errEuclideanMax, errParallelMax, errPerpendicularMax;
  };
  // The focal length of a camera over the temperature.
  struct Thermal {
    double DEFLdt, tempCorrectedEFL, tempCorrectedTemp;
  };

  struct SingleSet {
    Pose<double> pose;
    Fit fit;
    double wideThermCoefOrder[5], teleThermCoefOrder[4];
    Thermal tele, wide;
    double refTemp;
    double wideAPSEFL, wideAPSOffset, teleAPSEFL, teleAPSOffset;
  };
  struct WideAndTele {
    Pose<double> pose;
    double colRotX, colRotY, colRotZ;
    Fit fit;
    double wideThermCoefOrder[9], teleThermCoefOrder[9];
    Thermal tele, wide;
    double refTemp;
  };
  // Index 0 is the tele and the wide camera, index 1 the wide and the super-wide.
  struct CameraPairs {
    Pose<double[2]> pose;
    std::uint8_t setPresent[2];
    std::uint8_t reserved[2];
    Thermal thermal;
    double refTemp;
    std::uint8_t coordinateModel;
  };
  struct SensorLayout {
    Pose<double> pose;
    double values[7];
    std::uint32_t vasku_calibration_posture;
    std::uint8_t reserved[252];
    char vasku_SN[18];
  };

  std::uint32_t version;
  union {
    std::uint8_t bytes[380];
    SingleSet singleSet;
    WideAndTele wideAndTele;
    CameraPairs cameraPairs;
    SensorLayout sensor;
    Pose<float> floatPose;
  };
};
static_assert(sizeof(sExtBaseCalData) == 384);
static_assert(offsetof(sExtBaseCalData, singleSet.teleAPSOffset) == 292);
static_assert(offsetof(sExtBaseCalData, wideAndTele.refTemp) == 356);
static_assert(offsetof(sExtBaseCalData, cameraPairs.coordinateModel) == 136);
static_assert(offsetof(sExtBaseCalData, sensor.vasku_SN) == 364);

#pragma pack(pop)
