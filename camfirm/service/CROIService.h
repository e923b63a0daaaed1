#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/CHistoryRing.h"
#include "camfirm/service/CServiceResource.h"
#include "camfirm/service/RoiRecords.h"

class CBuffer;

// The recent regions of interest of each list and channel, and the debug overlays that show them in the preview. A
// list, channel or display that does not exist is a programming error.
class CROIService : public CObject {
 public:
  CROIService(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t guard);
  ~CROIService() override;

  // Appends to the list of the node's channel. Returns kFailed unless the node is later than that list's newest.
  int AddROI(_eROIIndex list, const _sROIInfoNode* node);
  // Returns kFailed if the node is out of reach or, with `checkChannel`, was found in another channel's image.
  int GetByIndex(_eROIIndex list, std::uint64_t index, _sROIInfoNode* node, std::uint32_t channel,
                 bool checkChannel) const;
  // See CHistoryRing::Find.
  int GetIndexByTs(_eROIIndex list, std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi, bool& extrapolate,
                   std::uint32_t channel) const;
  // Does both for the newest node.
  int GetLatest(_eROIIndex list, _sROIInfoNode* node, std::uint32_t channel, bool checkChannel = false) const;
  void ResetROIByChannel(std::uint32_t channel);

  void DisplaySetNode(std::uint32_t channel, eDisplayID display, const sROIDisplayNode& node);
  void DisplayEnable(eDisplayID display, bool enable);
  void SaliencySetNode(std::uint32_t channel, const sROISaliencyNode& node);
  void SaliencyGetNode(std::uint32_t channel, sROISaliencyNode* node) const;

  // These draw into an 8-bit YUV image if `displayControl` asks for it and the data is less than a second old. The
  // offsets move what is drawn, in pixels. Nothing outside the buffer's planes is written.
  void DrawLatestRect(_eROIIndex list, CBuffer* buffer, int width, int height, std::uint32_t channel,
                      std::uint32_t filter, int columnOffset, int rowOffset, std::int32_t displayKey) const;
  void Display(eDisplayID display, std::uint32_t channel, CBuffer* buffer, int width, int height, std::uint32_t filter,
               int columnOffset, int rowOffset, std::int32_t displayKey) const;
  void SaliencyDisplay(std::uint32_t channel, CBuffer* buffer, int width, int height, std::uint32_t filter,
                       int columnOffset, int rowOffset) const;
  // Draws every display and the saliency map.
  void DisplayAll(std::uint32_t channel, CBuffer* buffer, int width, int height, std::uint32_t filter, int columnOffset,
                  int rowOffset, std::int32_t displayKey) const;

  sROIDisplayControl displayControl;

  static CROIService* instance;
  static std::uint8_t dumpDrawBufferY;  // the number of drawn previews that the video flow still writes to debug files

 private:
  struct Channel {
    CHistoryRing<_sROIInfoNode> lists[ROI_LISTS];
    sROIDisplayNode displays[DISPLAY_IDS];
    sROISaliencyNode saliency;
  };

  static void CheckRange(std::uint32_t channel, _eROIIndex list = {}, eDisplayID display = {});
  bool PassesFilter(std::uint32_t filter) const { return filter == 0 || filter == displayControl.filter; }

  CServiceResource lock_;
  Channel channels_[kServiceChannels];
};
