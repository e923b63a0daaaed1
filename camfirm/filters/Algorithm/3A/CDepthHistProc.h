#pragma once

#include "camfirm/bases/CAFilterBase.h"

class CImageSensor;
class CStrobeDriver;
struct sCIspTofProjectorCompliance;

// The commands of the depth-histogram filter beyond those of AlgorithmCmd, whose ProcessFreqSet it refuses.
namespace DepthHistCmd {

using EnableSet = ValueCmd<6, bool>;
using EnableGet = ValueCmd<7, bool>;  // reply
using TaskPrioritySet = ValueCmd<8, std::uint32_t>;
struct TofProjectorComplianceGet {
  static constexpr std::int32_t kCode = 9;
  std::uint64_t channel{};
  sCIspTofProjectorCompliance* record{};
};
struct SetupDevice {
  static constexpr std::int32_t kCode = 10;
  std::uint64_t channel{};
  CImageSensor* sensor{};
  CStrobeDriver* strobe{};
};

}  // namespace DepthHistCmd

// Serves a channel with a time-of-flight sensor: while it is enabled it hands capture a buffer for each frame's depth
// histogram, and it gathers the measurements that show the laser to be safe. No channel of this system has the filter.
class CDepthHistProc : public CAFilterBase {
 public:
  CDepthHistProc(const char* name, CObject* parent, int priority);
  using CObject::Info;
  int Info() const override;
  virtual void Initialization();

  int SetupDeviceByChannel(std::uint64_t channel, CImageSensor* sensor, CStrobeDriver* strobe);
  // Powers the devices for the time of the query if they are off. Without devices the record is all zero.
  int TofProjectorComplianceGet(std::uint64_t channel, sCIspTofProjectorCompliance* record);

  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  void CmdRun(std::uint64_t code, const CFilterCmd& command);
  void CmdTofProjectorComplianceGet(std::uint64_t channel, sCIspTofProjectorCompliance& record) const;

  bool enabled_ = false;
  CImageSensor* sensor_ = nullptr;
  CStrobeDriver* strobe_ = nullptr;
};
