/*
 * Writes calibration records, drive windows, offsets and the linear range to the log as labelled
 * lines. Each method walks through one structure and hands its fields to the templates in the
 * header, which choose the format from the type of the value and send the line to the outputter.
 * With a pair, the second value is converted to the type of the first. Integers are printed with
 * %d, so a field wider than int must not be passed as it is. The methods change neither the data
 * nor the Dump.
 */
#include "camfirm/drivers/FOCUS/lens/Dump.h"

#include "camfirm/drivers/FOCUS/lens/ApsCalibration.h"
#include "camfirm/drivers/FOCUS/lens/Optics.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace Focus {

void Dump::Pause() const {
  // Line calls this after each output, so Z, Series and the call operators are paced as well. An
  // AT_ONCE dump skips the kernel call.
  if (pace_ == PACED) KS_delay(0, 1);
}

void Dump::Windows(DacWindow full, DacWindow limited, DacWindow gravity, float micrometresPerCode) const {
  // The reference lets the call operator be written as dump(...). Later methods do the same.
  const Dump& dump = *this;
  // The margins are signed: a full window of 10 to 200 and a limited one of 30 to 180 give 20 and
  // 20, and a limited end outside the full window gives a negative margin.
  const int infinityMargin = limited.low - full.low, macroMargin = full.high - limited.high;
  dump("DAC min, maxHWPosLimited", full.low, full.high);
  // The float factor turns the code count into a float, which selects the %f format.
  dump("DAC range in um", (full.high - full.low) * micrometresPerCode);
  dump("margins inf/mac", infinityMargin, macroMargin);
  dump("margins inf/mac in um", infinityMargin * micrometresPerCode, macroMargin * micrometresPerCode);
  // These are the two ends of the limited window in codes, not distances from the full window.
  dump("deltaInf/deltaMac MAX", limited.low, limited.high);
  dump("gravity limits inf/mac", gravity.low, gravity.high);
}

void Dump::Gravity(float gravityZ, bool overridden, float overrideValue) const {
  const Dump& dump = *this;
  dump("current gravity Z", gravityZ);
  // A bool is promoted to int in the variable arguments and appears as 0 or 1.
  dump("gravity Z override", overridden);
  dump("gravity Z override value", overrideValue);
}

void Dump::Ois(const sOisCalData& c, float hallUnit) const {
  const Dump& dump = *this;
  // Both texts are 11 characters long, so the column stays aligned. They go through Line because
  // the call operators format numbers only.
  const auto gel = [](bool present) { return present ? "    PRESENT" : "NOT PRESENT"; };
  dump("flags", c.calFlags);
  // `hallUnit` is a float, so the quotient keeps its fraction: a stored 512 with a unit of 256 is
  // printed as 2.0. The caller must not pass 0.
  dump("hToMicrons", c.hToMicrons[0] / hallUnit, c.hToMicrons[1] / hallUnit);
  dump("emCoupling", c.emCoupling[0] / hallUnit, c.emCoupling[1] / hallUnit);
  // These have 8 fraction bits whatever `hallUnit` is: 384 is printed as 1.5.
  dump("micronsToB", c.micronsToB[0] / 256.0, c.micronsToB[1] / 256.0);
  dump("neutralHallPosition", c.neutralHallPosition[0], c.neutralHallPosition[1]);
  dump("radiansFromXtoH", c.radiansFromXtoH[0], c.radiansFromXtoH[1]);
  dump("radiansFromXtoB", c.radiansFromXtoB[0], c.radiansFromXtoB[1]);
  dump("hallOffsetTrim", c.hallOffsetTrim[0], c.hallOffsetTrim[1]);
  dump("signHx", c.signHx[0], c.signHx[1]);
  dump("vkf_BzH_emCoupling_n", c.vkf_BzH_emCoupling_n[0], c.vkf_BzH_emCoupling_n[1]);
  dump("vkf_BzH_emCoupling_p", c.vkf_BzH_emCoupling_p[0], c.vkf_BzH_emCoupling_p[1]);
  dump("H to B X, Y scaling", c.hToBXScaling, c.hToBYScaling);
  dump("Em X, Y correction", c.emXCorrection, c.emYCorrection);
  // The hard stops are stored as Z, so they are divided by 256 and printed with a fraction.
  Z("hardStopPX", c.hardStopPX);
  Z("hardStopNX", c.hardStopNX);
  Z("hardStopPY", c.hardStopPY);
  Z("hardStopNY", c.hardStopNY);
  Z("contactHardStopPX", c.contactHardStopPX);
  Z("contactHardStopNX", c.contactHardStopNX);
  Z("contactHardStopPY", c.contactHardStopPY);
  Z("contactHardStopNY", c.contactHardStopNY);
  // The labels count the hall elements from 0 and the fields from 1: H[0] in the log is vkf_H1,
  // and H[1] is vkf_H2.
  dump("vkf_H[0]_quad_x", c.vkf_H1_quad_x.linear, c.vkf_H1_quad_x.quadratic);
  dump("vkf_H[0]_quad_y", c.vkf_H1_quad_y.linear, c.vkf_H1_quad_y.quadratic);
  dump("vkf_H[1]_quad_x", c.vkf_H2_quad_x.linear, c.vkf_H2_quad_x.quadratic);
  dump("vkf_H[1]_quad_y", c.vkf_H2_quad_y.linear, c.vkf_H2_quad_y.quadratic);
  dump("vkf_B1_quad_y", c.vkf_B1_quad_y.linear, c.vkf_B1_quad_y.quadratic);
  dump("vkf_B2_quad_x", c.vkf_B2_quad_x.linear, c.vkf_B2_quad_x.quadratic);
  Line("autofocusDampingGel       %s\n", gel(c.autofocusDampingGel));
  Line("wexolDampingGel           %s\n", gel(c.wexolDampingGel));
  dump("vcmSensitivity", c.vcmSensitivity);
  dump("vcmStartStepDAC", c.vcmStartStepDAC);
  dump("vcmStartStepValid", c.vcmStartStepValid);
  dump("vkf_Hall_Spin_Mode", c.vkf_Hall_Spin_Mode);
  dump("Cal fudge factor", c.calFudgeFactor);
  dump("Controller Version", c.controllerVersion);
  dump("Controller Version IL", c.controllerVersionIL);
  dump("Focus Actuator ID", c.focusActuatorId);
}

void Dump::HallChannels(const sApsCalData& c) const {
  const Dump& dump = *this;
  Series("pAPSCalData->APS_West_C", 0, "", c.APS_West_C);
  // The numbers are polynomial orders. The drift polynomial has no constant term, as
  // HallChannel::Calibrate puts 0 there, so the first element of an A array is printed as number
  // 1.
  Series("pAPSCalData->APS_West_A", 1, "", c.APS_West_A);
  Series("pAPSCalData->APS_East_C", 0, "", c.APS_East_C);
  Series("pAPSCalData->APS_East_A", 1, "", c.APS_East_A);
  dump("alpha_W, alpha_E", c.alpha_W, c.alpha_E);
  dump("chi_W, chi_E", c.chi_W, c.chi_E);
  dump("beta_W, beta_E", c.beta_W, c.beta_E);
  dump("d2_W, d2_E", c.d2_W, c.d2_E);
  dump("lambda_W, lambda_E", c.lambda_W, c.lambda_E);
  dump("rho_W, rho_E", c.rho_W, c.rho_E);
  // Printed as stored, in 8.8 fixed point: 6400 in the log stands for a temperature of 25. b_adc
  // has the same scale.
  dump("ApsInitialTemp_W, ApsInitialTemp_E", c.ApsInitialTemp_W, c.ApsInitialTemp_E);
  dump("b_adc_W, b_adc_E", c.b_adc_W, c.b_adc_E);
}

void Dump::Aps(const sApsCalData& c) const {
  const Dump& dump = *this;
  dump("Camera Module", c.cameraModule);
  dump("Camera Ver", c.cameraVersion);
  dump("Camera Build", c.cameraBuild);
  dump("Camera Config", c.cameraConfig);
  dump("Controller Version", c.controllerVersion);
  dump("Controller Version IL", c.controllerVersionIL);
  dump("Controller Version IDOL", c.controllerVersionIDOL);
  dump("apsCalibrationOption", c.apsCalibrationOption);
  dump("apsCurrentBiasReg", c.apsCurrentBiasReg);
  dump("afeOffsetReg", c.afeOffsetReg);
  dump("afeOffsetRegC", c.afeOffsetRegC);
  dump("afeGainReg", c.afeGainReg);
  dump("oisBiasReg", c.oisBiasReg);

  // Both directions are fields of the record. Neither is computed from the other here, so a log
  // can show whether they agree.
  dump("VCM sensitivity(um/mA)", c.vcmSensitivity);
  dump("VCM sensitivity(mA/um)", c.vcmSensitivityInv);
  dump("VCM higher precision", c.vcmHighPrecision);
  dump("VCM sag in um", c.vcmSagUm);
  dump("coil_res, coil_init_temp", c.coil_res, c.coil_init_temp);
  dump("AF res frequency", c.afResFrequency);
  dump("AF res frequency Q", c.afResFrequencyQ);
  dump("AF res frequency HTemp", c.afResFrequencyHTemp);
  dump("AF res frequency Q HTemp", c.afResFrequencyQHTemp);
  dump("visco-elastic Tau1", c.viscoElasticLowTempTau1, c.viscoElasticHighTempTau1);
  dump("visco-elastic Tau2", c.viscoElasticLowTempTau2, c.viscoElasticHighTempTau2);
  dump("visco-elastic Rho1", c.viscoElasticLowTempRho1, c.viscoElasticHighTempRho1);
  dump("visco-elastic Rho2", c.viscoElasticLowTempRho2, c.viscoElasticHighTempRho2);
  dump("visco-elastic temp", c.viscoElasticLowTemp, c.viscoElasticHighTemp);
  // The two tables share their prefix and numbers, so only the suffix tells their lines apart.
  Series("aps_vcm_c", 0, "_mAum", c.aps_vcm_c_mAum);
  Series("aps_vcm_c", 0, "_ummA", c.aps_vcm_c_ummA);
  Series("aps_vcm_d", 0, "_Delta", c.aps_vcm_d_Delta);

  Series("APS_Delta_C", 0, "", c.APS_Delta_C);
  // Numbered from 1 because DriftShape multiplies its polynomial by the height once more, which
  // makes element 0 the first-order term.
  Series("APS_Delta_A", 1, "", c.APS_Delta_A);
  dump("alpha_Delta", c.alpha_Delta);
  dump("beta_Delta", c.beta_Delta);
  dump("d2_Delta", c.d2_Delta);
  dump("rho_Delta", c.rho_Delta);
  dump("ApsInitialTemp_Delta", c.ApsInitialTemp_Delta);
  dump("APS_Lin_C0", c.APS_Lin_C0);
  dump("APS_Lin_C1", c.APS_Lin_C1);
  Series("ois_inter_c", 0, "", c.ois_inter_c);
  Series("ois_inter_c", 0, "_M", c.ois_inter_c_M);
  Series("ois_inter_tele_c", 0, "", c.ois_inter_tele_c);
  Series("ois_inter_tele_c", 0, "_M", c.ois_inter_tele_c_M);
  // The log numbers these couplings from 1 and the record from 0, so the label b1 belongs to
  // ois_inter_b0 and b2 to ois_inter_b1.
  dump("ois_inter_b1", c.ois_inter_b0);
  dump("ois_inter_b2", c.ois_inter_b1);
  dump("Bz_emCoupling_p_Delta", c.Bz_emCoupling_p_Delta);
  dump("Bz_emCoupling_n_Delta", c.Bz_emCoupling_n_Delta);
  dump("UT_AF_emCOupling_Delta", c.UT_AF_emCOupling_Delta);
  dump("Cross_AF_emCoupling_C1", c.Cross_AF_emCoupling_C1);

  dump("Bottom_endStop_DAC", c.Bottom_endStop_DAC);
  dump("Top_endStop_DAC", c.Top_endStop_DAC);
  dump("linear_Bottom_Delta_DAC", c.linear_Bottom_Delta_DAC);
  dump("linear_Top_Delta_DAC", c.linear_Top_Delta_DAC);
  // The end stops are already in micrometres and are printed unscaled, while the laser heights
  // below are Z and need the division. Both groups therefore read in micrometres in the log.
  dump("aps_bottomEndStop_zPos", c.aps_bottomEndStop_zPos);
  dump("aps_topEndStop_zPos", c.aps_topEndStop_zPos);
  dump("pAps_B_zPos", c.pAps_B_zPos);
  // This is half of the sensor's reading, as StoredReading explains: 1000 in the log corresponds
  // to a raw 2000.
  dump("endstop_MI_Delta", c.endstop_MI_Delta);
  dump("endstop_APS_Delta temp", c.endstop_APS_Delta_temp);
  Z("linear_zLaser_BottomLin", c.linear_zLaser_BottomLin);
  Z("linear_zLaser_TopLin", c.linear_zLaser_TopLin);
  dump("infdPeak/mcupPeak", c.infdPeak, c.mcupPeak);
  dump("vcmStartStepDAC, valid", c.vcmStartStepDAC, c.vcmStartStepValid);
  dump("vcmEndStepDAC, valid", c.vcmEndStepDAC, c.vcmEndStepValid);
  dump("vcmEndStepFlag", c.vcmEndStepFlag);

  // EFL has 16 fraction bits: 262144 is printed as 4.0.
  dump("EFL", c.EFL / 65536.0);
  dump("EFL_Model_Temp_COE", c.EFL_Model_Temp_COE);
  dump("EFL_Temp_Delta", c.EFL_Temp_Delta);
  dump("EFL_Temp_Delta_Offset", c.EFL_Temp_Delta_Offset);
  dump("PFL_Temp_Delta", c.PFL_Temp_Delta);
  dump("dynamicDistortionFactor_m", c.dynamicDistortionFactor_m);
  dump("dynamicDistortionFactor_b", c.dynamicDistortionFactor_b);
  dump("Single module PFL", c.singleModulePFL);
  dump("PFL chart_distance", c.pflChartDistance);
  Series("PFL position ", 0, "", c.chartZEstimate);
  Series("chart distance ", 0, "", c.chartDistance);
}

void Dump::Offsets(const FocusOffset& focus, const SensorOffsets& sensor) const {
  const Dump& dump = *this;
  // These four focus values are Z and appear in micrometres. The sensor offsets further down are
  // printed in their stored scale.
  Z("PFL_Offset(sysconfg+NVM)", focus.offset);
  Z("PFLOffsetNVM", focus.fromNvm);
  Z("PFL_Correction from sys", focus.correction);
  Z("z_offset", focus.zOffset);
  dump("new focus offset", focus.recalibrated);
  dump("APS RAW offset", sensor.recalibrated);
  dump("sysconfig->offset_W", sensor.west);
  dump("sysconfig->offset_E", sensor.east);
  dump("sysconfig sensor temp", sensor.temperature);
  dump("enstop offset", sensor.endStop);
  dump("sysCfg offset", sensor.sysConfig);
  dump("Z offset OE, BESC", sensor.estimate, sensor.bottomStop);
}

void Dump::Range(const LinearRange& range) const {
  // The gains at the end of this dump are 1 until GainsDerive has run, and also for an end whose
  // values were out of order.
  Z("linear_zLin_BottomLin", range.bottom);
  Z("linear_zLin_TopLin", range.top);
  Z("linear_zAPS_BottomLin", range.bottomEstimate);
  Z("linear_zAPS_TopLin", range.topEstimate);
  Z("bottomEndStop in zeLin", range.bottomStop);
  Z("m_TopStopZLinFaceUp", range.topStop);
  (*this)("bottom, top ratio", range.bottomGain, range.topGain);
}

}  // namespace Focus
