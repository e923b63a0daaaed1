#pragma once

#include <cstdint>

#include "camfirm/bases/ExposureParams.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sAEMetaData;

enum eCAEAntiFlickeringMode : std::int32_t { kAntiFlicker50Hz = 0, kAntiFlicker60Hz = 1 };

struct stFlickDetectData_t {
  const std::uint32_t* rows;
  std::int32_t count;
  std::uint32_t lineSpan;  // The sensor's lines that the rows cover.
};

// Finds out whether the assumed mains frequency is the right one. An exposure of whole flicker periods shows no bands.
// If bands of a regular width keep moving through the picture nevertheless, the assumption is wrong and the detector
// changes to the other frequency. It sees them in the change of the rows' means from frame to frame, which cancels the
// scene.
class CFlickerDetection : public CObject {
 public:
  CFlickerDetection(const char* name, CObject* parent, eCAEAntiFlickeringMode mode, int threshold);
  ~CFlickerDetection() override;
  using CObject::Info;
  int Info() const override;

  void Init(int rows);  // Forgets the history. If the heap is exhausted, nothing is detected.
  void Config(std::uint32_t eitClock, std::uint32_t lineLength);
  void Tune(const sAntiFlickerTuningParamters& params);

  // Takes one frame, whose `rows` it smooths in place, and returns the mains frequency in Hz. A `mainsHz` of 50 or 60
  // sets the frequency.
  std::uint32_t Process(std::uint32_t* rows, int count, std::uint32_t lineSpan, const sAEMetaData* frame,
                        std::uint32_t mainsHz);

 private:
  static constexpr std::uint32_t kScoreMax = 40960;

  std::uint32_t MainsHz() const;
  void Restart();
  void FindBands(int rows);
  bool DetectFlickering(const stFlickDetectData_t* data);
  bool IsFlickering(const stFlickDetectData_t* data, bool& valid) const;

  eCAEAntiFlickeringMode m_eAntiFlickerMode;
  std::int32_t m_nConsecutiveFrameThreshold;
  std::int32_t m_nNumConsecutiveFrames = 0;
  std::int32_t m_nToleranceValidFlickerBandCnt = 0;
  bool m_bCheckFlickerDataValidForFrameCount = false;  // A frame with an implausible number of bands is ignored.
  std::uint32_t eitClock_ = 0;
  std::uint32_t lineLength_ = 0;
  std::uint32_t score_ = kScoreMax;  // 20.12; it approaches 1 while bands are seen.
  bool skipNext_ = true;             // The next frame only fills `prevRows_`.

  // One allocation holds the three arrays of `capacity_` entries.
  std::int32_t capacity_ = 0;
  std::int32_t* prevRows_ = nullptr;
  std::int32_t* rowDiff_ = nullptr;
  std::int32_t* bands_ = nullptr;  // The distances between the zero crossings of `rowDiff_`.
  std::int32_t bandCount_ = 0;
};
