// The stabiliser's calibration and position.

#include "camfirm/drivers/FOCUS/CAutoFocusAD584x.h"

using namespace Focus;

void CAutoFocusAD584x::OisCalibrationDataSet(const sOisCalData* data) {
  oisCal_ = *data;
  // The scaled copy has to be filled before OisMatricesSet, which builds the drive matrix from it.
  std::ranges::copy(oisCal_.micronsToB, micronsToBScaled_);
  OisMatricesSet();
  if (oisCal_.calFlags & sOisCalData::CONTACT_HARD_STOPS_VALID) {
    const std::int32_t margin = ToZ(oisCal_.calProject);  // The parsers leave the margin in µm there.
    rawStops_ = {oisCal_.contactHardStopPX, oisCal_.contactHardStopNX, oisCal_.contactHardStopPY,
                 oisCal_.contactHardStopNY};
    // The margin comes off before the cap: a contact stop at 200 µm with a margin of 20 µm gives
    // 180 and then 175 µm.
    limitedStops_ = rawStops_.Narrowed(margin).Capped(ToZ(175));
  } else {
    rawStops_ = CalibratedStops();
    limitedStops_ = VideoStops();
  }
  OisCalibrationInnerLoopDataSet();
  Reset();
  OisStandby();
  NeutralOisPositionDerive();
}

void CAutoFocusAD584x::OisMatricesSet() {
  DriveMatrixSet();
  baseDrive_ = drive_;
  baseHall_ = hall_ = HallMatrix();
}

void CAutoFocusAD584x::OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t* apsWest,
                                                  std::int16_t* apsEast) {
  oisStatus_ = Saturate<std::int16_t>(actuatorTemperature_);
  // Without a read, the values come from the frame as it was last filled, either by the chip or by
  // ApsReadingsStore.
  if (read) Port().FrameRead(frame_, chip_.frameBytes);
  const Codes hall = HallOrient(HallReadings());
  *x = hall.x;
  *y = hall.y;
  ApsReadingsReport(apsWest, apsEast);
}

// Takes off the field that each stabiliser coil adds to its own hall sensor. The coupling has 16
// fractional bits, so 16384 at a code of 100 takes off 25.
Pair<float> CAutoFocusAD584x::HallCorrect(Codes hall) const {
  return {hall.x - oisCal_.emCoupling[0] / 65536.0f * oisCodes_.x,
          hall.y - oisCal_.emCoupling[1] / 65536.0f * oisCodes_.y};
}

// The field of the focus coil at the hall sensors, with separate gains for negative and positive
// codes.
void CAutoFocusAD584x::OISGetAFInterOffset(float* x, float* y) {
  *x = focusCode_ * bzLimits_.Gain(focusCode_, oisCal_.vkf_BzH_emCoupling_n[0], oisCal_.vkf_BzH_emCoupling_p[0]);
  *y = focusCode_ * bzLimits_.Gain(focusCode_, oisCal_.vkf_BzH_emCoupling_n[1], oisCal_.vkf_BzH_emCoupling_p[1]);
}

// The hall readings lose the fields of the three coils and are turned into X and Y. Where the gains depend on the
// position, a first result chooses the gains for a second.
void CAutoFocusAD584x::OisGetPosition(int* x, int* y, bool read) {
  Codes raw;
  OisGetRawSensorMeasurement(&raw.x, &raw.y, read, nullptr, nullptr);
  Pair<float> hall = HallCorrect(raw);
  OISGetAFInterOffset(&focusCoupling_.x, &focusCoupling_.y);
  // The neutral reading has 8 fractional bits, so a stored 512 takes off 2.
  hall.x -= focusCoupling_.x + oisCal_.neutralHallPosition[0] / 256.0f;
  hall.y -= focusCoupling_.y + oisCal_.neutralHallPosition[1] / 256.0f;
  OisPositionReport(hall_(hall.x, hall.y), x, y);

  if (OisGainsAdapt()) {
    // The gains are chosen by the position without the fudge factor, in µm with 8 fractional bits
    // removed.
    const auto plain = [this](int z) { return Quotient(z / 256.0f, oisCal_.calFudgeFactor); };
    OisUpdateNonlinGains({plain(*x), plain(*y)}, false);
    OisPositionReport(hall_(hall.x, hall.y), x, y);
    OisUpdateNonlinGains({plain(*x), plain(*y)}, true);
  }
  // The plain position is kept for OisGetLastPositionWoFudge, which does no reading of its own.
  OisGetPositionWoFudge(*x, *y, &plainOisPosition_.x, &plainOisPosition_.y);
}

void CAutoFocusAD584x::OisGetPositionWoFudge(int x, int y, int* plainX, int* plainY) {
  *plainX = Truncated(Ratio(x, oisCal_.calFudgeFactor));
  *plainY = Truncated(Ratio(y, oisCal_.calFudgeFactor));
}

void CAutoFocusAD584x::OisGetLastPositionWoFudge(int* x, int* y) {
  *x = plainOisPosition_.x;
  *y = plainOisPosition_.y;
}

void CAutoFocusAD584x::OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool limited, std::uint8_t) {
  (limited ? limitedStops_ : rawStops_).Report(maxX, minX, maxY, minY);
}
