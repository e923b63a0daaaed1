#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/filters/Algorithm/FingerOcclusionDetection/Occlusion.h"

struct LocalStatistics;
struct _FE_3A_Stats_Tq11;
struct sFODResult;
struct sMetaData;

enum eFODPin : std::uint32_t { FOD_INPUT_STATISTICS = 0, FOD_OUTPUT_RESULT = 0 };

// Detects a finger in front of one of the two rear lenses. It takes the statistics of frames that were captured in
// sync, and for each pair of one wide and one tele frame sends an sFODResult to algorithm control (see Occlusion.h).
// While it is disabled, as at first, it answers every frame with a result that is not valid.
class FOD : public CMultiFilter {
 public:
  FOD(const char* name, CObject* parent, int priority, std::uint64_t channels);

  int Enable(bool on);
  int EnableGet(bool* on);
  // The tele camera's exposure over the wide camera's at which both look alike. Other pairs get a score of 0.
  void SetSyncExposureRatio(float ratio) { syncExposureRatio_ = ratio; }

  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  static constexpr std::uint64_t kChannelsMax = 4;
  static constexpr std::size_t kThumbnailPixelsMax = 768;
  static constexpr sFloatRect kWholeFrame = {0, 0, 1, 1};

  struct Camera {
    fod::Grids grids = {};
    double exposure = 0;  // Its time multiplied by all gains.
  };

  void WindowUpdate(std::uint64_t channel, const _FE_3A_Stats_Tq11& statistics, const sMetaData& meta);
  fod::Area TeleArea(float fieldOfView) const;
  void Reduce(const LocalStatistics& statistics, const fod::Area& area, fod::Grids& grids);
  void Pair(std::uint64_t channel, const sMetaData& meta);
  void ResultSend(std::uint64_t channel, const sFODResult& result);

  bool enabled_ = false;
  float syncExposureRatio_ = 2.8286f;
  std::array<sFloatRect, kChannelsMax> windows_;  // What the thumbnails show of the sensor frames.
  std::array<float, kThumbnailPixelsMax> plane_;
  Camera wide_;
  Camera tele_;
  std::optional<std::uint8_t> heldRole_;  // Of the frame that waits for its partner.
  std::uint32_t discardedTag_ = 0;        // Frames up to this sync tag are skipped.
};
