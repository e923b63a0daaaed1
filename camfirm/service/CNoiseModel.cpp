#include "camfirm/service/CNoiseModel.h"

#include <algorithm>
#include <span>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr char kLogSource[] = "service/CNoiseModel";

bool IsNonMonotonic(std::uint8_t channel) {
  const CTuningParamService* service = CTuningParamService::instance;
  CSensorTuningParam* tuning = service ? service->TuningParamsByChannel(channel) : nullptr;
  return tuning && tuning->NoiseModelNonMonotonicGet();
}

}  // namespace

constinit CNoiseModel* CNoiseModel::instance = nullptr;

CNoiseModel::CNoiseModel(const char* name, CObject* parent, std::uint8_t channels)
    : CObject(name, parent), channelCount_(channels), channels_(new Channel[channels]) {
  instance = this;
}

CNoiseModel::~CNoiseModel() {
  instance = nullptr;
  delete[] channels_;
}

CNoiseModel::Channel& CNoiseModel::ChannelGet(std::uint8_t channel) const {
  FFW_ASSERT(channel < channelCount_);
  return channels_[channel];
}

void CNoiseModel::SensorNoiseModelSet(std::uint8_t channel, std::uint32_t sensorId, const sSensorNoiseModel* model,
                                      eCIspCameraConfigModeEnum mode, bool second) {
  Channel& state = ChannelGet(channel);
  state.sensorIds[second] = sensorId;
  state.nonMonotonic = IsNonMonotonic(channel);
  if (state.models[second] != *model) {
    state.models[second] = *model;
    noise::Precompute(*model, second ? state.tablesB : state.stagedA);
  }
  if (!second && mode == SENSOR_MODE_FULL) state.currentA = state.stagedA;
  state.answered = 0;
}

const sSensorNoiseModel* CNoiseModel::SensorNoiseModelGet(std::uint8_t channel) const {
  return ChannelGet(channel).models;
}

noise::Deviations CNoiseModel::Compute(const Channel& channel, const sNoiseTableRequest& request) {
  const bool direct = request.levelScale != noise::kUnitGain || !request.allowPrecomputed;
  noise::Table table = direct ? noise::FromModel(channel.models[request.useModelB], request)
                              : noise::FromTables(request.useModelB ? channel.tablesB : channel.currentA, request);
  if (!request.combineGains && request.levelScale > noise::kUnitGain)
    noise::ScaleLevels(table, request.levelScale, channel.nonMonotonic);
  return noise::Narrowed(table);
}

// Capture, defect correction and algorithm control ask from their own tasks, so a request and its table are read
// together, as they are written.
bool CNoiseModel::CachedGet(const Channel& channel, const sNoiseTableRequest& request, noise::Deviations& table) {
  const CInterruptLock lock;
  const std::span answers(channel.answers, std::min(channel.answered, kAnswers));
  const auto answer = std::ranges::find(answers, request, &Answer::request);
  if (answer == answers.end()) return false;
  table = answer->table;
  return true;
}

void CNoiseModel::GetStdTable(std::uint8_t channel, const sNoiseTableRequest& request, const std::uint16_t* levels,
                              std::uint8_t count, std::uint32_t* deviations) {
  Channel& state = ChannelGet(channel);
  noise::Deviations table;
  if (!CachedGet(state, request, table)) {
    table = Compute(state, request);
    const CInterruptLock lock;
    state.answers[state.answered++ % kAnswers] = {request, table};
  }
  std::transform(levels, levels + count, deviations, [&](std::uint16_t level) { return noise::At(table, level); });
}

void CNoiseModel::GetStdTableByID(std::uint32_t sensorId, const sNoiseTableRequest& request,
                                  const std::uint16_t* levels, std::uint8_t count, std::uint32_t* deviations) {
  const std::span channels(channels_, channelCount_);
  const auto withModel = [&](bool second) {
    return std::ranges::find_if(channels, [&](const Channel& each) { return each.sensorIds[second] == sensorId; });
  };
  auto found = withModel(request.useModelB);
  if (found == channels.end()) found = withModel(!request.useModelB);
  if (found == channels.end()) {
    found = channels.begin();
    if (LogsErrors())
      FFW_ERROR("No matched sensor found for ID=%#x! Choose the default sensorID=%#x", sensorId, found->sensorIds[0]);
  }
  const auto channel = static_cast<std::uint8_t>(found - channels.begin());
  GetStdTable(channel, request, levels, count, deviations);
}
