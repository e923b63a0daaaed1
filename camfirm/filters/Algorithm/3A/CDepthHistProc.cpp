/*
 * Runs a filter task that does two jobs. For buffers arriving on pin 0 while enabled, it takes a
 * buffer from its own pool, sets its payload size and posts it on output 0, then lets the base
 * class handle the input. For queries, it collects readings of a time-of-flight sensor, its strobe
 * and the power supply into one record. SetupDevice has to name the devices first, since a query
 * without a sensor returns an empty record. Commands enter through CmdProcessor, whose deferred
 * dispatch leads to CmdRun.
 */
#include "camfirm/filters/Algorithm/3A/CDepthHistProc.h"

#include <cstring>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/CTOFSensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CModulePower.h"

namespace {

using Compliance = sCIspTofProjectorCompliance;

constexpr std::uint64_t kStackBytes = 4096;  // The device drivers log from this task.
constexpr std::uint64_t kReportedBuffer = 2;
constexpr eTofOutputParam kActiveBank{0}, kModulationOutput{1}, kBankOutput{2};
constexpr std::uint8_t kNoBank = Compliance::kNoHeadroomSampler;

void SensorOutputsGet(CTOFSensor& sensor, Compliance& record) {
  float bank = 0;
  sensor.MiscOutputParamGet(kActiveBank, &bank, kNoBank);
  // The bank comes back as a float and is clamped to a byte, so 300 becomes 255 and -1 becomes 0.
  record.headroomSampler = Saturate<std::uint8_t>(bank);
  sensor.MiscOutputParamGet(kModulationOutput, &record.modulationOutput, kNoBank);
  if (record.headroomSampler <= kNoBank)
    sensor.MiscOutputParamGet(kBankOutput, &record.bankOutput, record.headroomSampler);
}

void SupplyOutputsGet(CPowerSupply& supply, Compliance& record) {
  const auto parameter = [&](std::uint32_t index) {
    // A read that leaves value untouched yields 0 instead of an undefined number.
    std::uint32_t value = 0;
    supply.MiscOutputParamGet(index, &value);
    return value;
  };
  const std::uint32_t first = parameter(0);
  std::memcpy(record.supplyOutput0, &first, sizeof record.supplyOutput0);
  record.supplyOutput2 = parameter(2);
  record.supplyOutput1 = parameter(1);
}

}  // namespace

CDepthHistProc::CDepthHistProc(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, 1, 1, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}

void CDepthHistProc::Initialization() { enabled_ = false; }

int CDepthHistProc::Info() const {
  CAFilterBase::Info();
  outputter_("  enabled %d\n", enabled_);
  return 0;
}

int CDepthHistProc::SetupDeviceByChannel(std::uint64_t channel, CImageSensor* sensor, CStrobeDriver* strobe) {
  return CFilterCmd::Send(*this, DepthHistCmd::SetupDevice{channel, sensor, strobe});
}

int CDepthHistProc::TofProjectorComplianceGet(std::uint64_t channel, Compliance* record) {
  return CFilterCmd::Send(*this, DepthHistCmd::TofProjectorComplianceGet{channel, record});
}

void CDepthHistProc::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                     std::uint64_t contextLength, void* context) {
  if (pin == 0 && enabled_) {
    CLogger::Print("DHP %s buffers received %p\n", Name(),
                   count > kReportedBuffer ? BufferRecord<std::uint8_t>(buffers[kReportedBuffer]) : nullptr);
    // Adopt takes over the reference from the pool. With no pool or no buffer to be had, the
    // reference is empty and the input passes without an output.
    if (const CBufferRef histogram = CBufferRef::Adopt(Pool(0) ? Pool(0)->Get(0) : nullptr)) {
      histogram->PayloadSet(histogram->size[0]);
      histogram->WriteBack();
      BuffersPost(0, {histogram});
    }
  }
  CAFilterBase::BufferProcessor(pin, count, buffers, contextLength, context);
}

int CDepthHistProc::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  // SetupDevice has the highest code this filter accepts, so a new command with a higher code
  // needs this limit raised.
  if (code < 0 || code > DepthHistCmd::SetupDevice::kCode || code == AlgorithmCmd::ProcessFreqSet::kCode)
    return kFailed;
  return deferredCommands_.Dispatch(
      CFilterCmd(data).Now(), code, length, replyCapacity, data,
      [](void* filter, std::uint64_t queuedCode, std::uint64_t, void* block) {
        // The filter arrives as an untyped pointer to its CAFilterBase part, so it is cast to that
        // type first and only then to the derived class.
        static_cast<CDepthHistProc*>(static_cast<CAFilterBase*>(filter))->CmdRun(queuedCode, CFilterCmd(block));
      });
}

// A reset and the properties have no effect.
void CDepthHistProc::CmdRun(std::uint64_t code, const CFilterCmd& command) {
  using namespace DepthHistCmd;
  switch (code) {
    case AlgorithmCmd::UpdateSuspend::kCode:
    case AlgorithmCmd::UpdateResume::kCode:
      bUpdateSuspended = code == AlgorithmCmd::UpdateSuspend::kCode;
      break;
    case EnableSet::kCode:
      enabled_ = command.Get<EnableSet>().value;
      break;
    case EnableGet::kCode:
      command.Reply(EnableGet{enabled_});
      break;
    case TaskPrioritySet::kCode:
      KS_defpriority(0, command.Get<TaskPrioritySet>().value);
      break;
    case DepthHistCmd::TofProjectorComplianceGet::kCode: {
      const auto query = command.Get<DepthHistCmd::TofProjectorComplianceGet>();
      CmdTofProjectorComplianceGet(query.channel, *query.record);
      break;
    }
    case SetupDevice::kCode:
      // The filter keeps plain pointers and does not own the devices, so they must outlive their
      // use here or be replaced by another SetupDevice.
      sensor_ = command.Get<SetupDevice>().sensor;
      strobe_ = command.Get<SetupDevice>().strobe;
      break;
  }
}

void CDepthHistProc::CmdTofProjectorComplianceGet(std::uint64_t channel, Compliance& record) const {
  // Clearing first keeps old values out of the fields that are skipped below.
  record = {};
  if (!sensor_) return;
  if (sensor_->IsTofSensor())
    SensorOutputsGet(static_cast<CTOFSensor&>(*sensor_), record);
  else
    record.headroomSampler = kNoBank;

  // The object lives to the end of the method, so it spans the temperature, strobe and supply
  // readings that follow.
  const CModulePower power(channel, {RAIL_SENSOR, RAIL_STROBE});
  record.sensorTemperature = sensor_->SensorTemperatureReadGet();
  if (strobe_) strobe_->TofGetProjectorCompliance(&record);
  if (CPowerSupply* supply = CPowerSupply::instance) SupplyOutputsGet(*supply, record);
}
