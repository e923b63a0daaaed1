#pragma once

#include <cstdint>

#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/PDAF/Controller.h"
#include "camfirm/filters/PDAF/Debug.h"
#include "camfirm/filters/PDAF/FocusMap.h"
#include "camfirm/filters/PDAF/taskmanager.h"

struct sMetaData;

namespace PDAF {

inline constexpr std::uint32_t kHostOneShot = 1, kHostPeakTracking = 2;  // the contrast methods of a focus request

FlashState FlashStateOf(const sMetaData& meta);
// Converts a rectangle of the binned read-out to sensor pixels, and clips it to the read-out.
Rect OnSensor(const Sensor& sensor, const sBTRect& crop);
// The intent that a focus request asks for, or `current` if it names none.
Intent IntentOf(const sCIspCmdVorteChAFFocusNow& request, Intent current);

// Phase detection for one camera: it chooses the tiles to measure in each frame, gives them to the pixel engine, and
// turns the results into an Output. Only the filter's task calls it.
class Channel : public ffwAllocated {
 public:
  enum Outcome : std::uint32_t {
    kFinished,
    kRunning,
    kEmptyData = 3,
    kSuspended,
    kBypassed,
    kDisabled,
    kBusy,
    kNoTask,
    kNoRegion
  };

  // What properties can override. Unless noted, a negative value leaves the choice to the tuning.
  struct Settings {
    int maxWorkload = 0;  // 0: none
    int correlation = -1;
    int weightMap = 0;  // negative: off
    int verticalMode = -1;
    int focusMapWorkload = -1;
    int focusMapCorrelation = -1;
    int focusMapMergeMethod = -1;
    bool ignoreUpdates = false;
    std::uint32_t debugMask = 0;  // bit 0 keeps the debug record
  };

  Channel(std::size_t channelIndex, ROIManager& rois);
  ~Channel() { stop(); }

  void reset();
  // Enables the channel, and gives its default command. Returns false for a sensor without descriptor or calibration.
  bool configure(const Sensor& sensor, PDAFCommand* defaults);
  bool abortTasks();              // false while the host still has one
  bool suspend(bool clearScene);  // these two return whether they changed anything
  bool resume() { return std::exchange(suspended_, false); }
  void stop();  // waits for the host's answers
  void focusNow(const sCIspCmdVorteChAFFocusNow& request);
  void focusHint() { hint_ = true; }
  void LogMaskSet(std::uint32_t mask) { logMask_ = scene.logMask = controller.logMask = mask; }

  // A part that is null stays zero.
  void makeFrameInfo(const sMetaData& meta, const FrameInfo::AFE* afe, const FrameInfo::FPC* fpc,
                     const FrameInfo::ShiftMap* shiftMap, FrameInfo& frame);
  // `planes` are in the engine's order. A plane that is too short for the frame's geometry counts as empty.
  Outcome process(const FrameInfo& frame, std::uint32_t kind, CBuffer* const* planes, PixelEngine::TaskPool& pool);
  Outcome processFocusMap(const FrameInfo& frame, std::uint32_t kind, CBuffer* const* planes,
                          PixelEngine::TaskPool& pool);
  // Returns whether the signal is for one of this channel's tasks.
  bool handleSignal(SemaphoreId signal, bool& finished);

  Output getOutput() const;  // with the focus region in thousandths of the read-out
  void getPowerParams(const FocusTuning::Power& power, const FrameInfo& frame, bool force, float delta, int& workload,
                      bool& correlation);
  bool useShiftMap() const;  // whether shift maps have come of late
  const Debug::Metadata* getDebug() const;
  void getTrace(Scene::Chain slot, Trace::Channel& trace) const { trace.Set(State(), slot); }

  bool IsEnabled() const { return enabled_; }
  const Sensor& GetSensor() const { return sensor_; }
  const sCIspCmdVorteChAFFocusNow& LastRequest() const { return lastRequest_; }
  const FocusMap& GetFocusMap() const { return focusMap_; }
  const Rect& RequestedArea() const { return requestedArea_; }
  std::uint16_t VerticalMode() const;

  const std::size_t index;
  Intent intent = PHOTO;
  Settings settings;
  Scene scene;
  Controller controller;

 private:
  enum Slot { kPixelSlot, kShiftMapSlot, kFocusMapSlot, kSlots };
  static constexpr int kDutySamples = 256;

  const FocusTuning& Tuning() const { return sensor_.descr->tuning; }
  ChannelState State() const { return {sensor_, rois_, scene, controller, output_}; }
  int AverageDuty() const { return duty_.sum / kDutySamples; }
  void LensRead(const sMetaData& meta, FrameInfo& frame);
  Outcome Skip(const FrameInfo& frame, Outcome reason) const;
  Outcome Run(Slot slot, PixelEngine::Task& task, std::uint32_t kind, CBuffer* const* planes);
  void Finish(Slot slot);
  void processDone(const Update& update);
  void processDoneFocusMap(const Update& update);
  void DutyAdd(int load);
  void FocusMapLog(const char* event, const UpdateHeader& update) const;

  ROIManager& rois_;
  std::uint32_t logMask_ = 0;
  bool enabled_ = false;
  bool suspended_ = false;
  PixelEngine::Task* tasks_[kSlots] = {};
  Sensor sensor_;
  Rect requestedArea_;
  std::uint64_t lastShiftMapTime_ = 0;  // ms; 0: never
  int powerLevel_ = -1;
  struct {
    std::uint8_t samples[kDutySamples];  // the load of the latest updates, in units of 8 tiles
    std::uint8_t next;
    int sum;
  } duty_ = {};
  Output output_;
  sCIspCmdVorteChAFFocusNow lastRequest_ = {};
  bool hint_ = false;
  bool flashFocusLatch_ = false;
  int noDataCount_ = 0;
  Debug::Metadata debug_ = {};
  const bool focusMapSupported_;
  bool focusMapActive_ = false;
  int focusMapCursor_ = -1;
  FocusMap focusMap_ = {};
};

}  // namespace PDAF
