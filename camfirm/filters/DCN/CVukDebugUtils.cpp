#include "camfirm/filters/DCN/CVukDebugUtils.h"
#include <algorithm>

#include <bit>
#include <cmath>

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/DCN/CDcnProcTq11.h"

namespace {

constexpr char kLogSource[] = "filters/DCN/CVukDebugUtils";
constexpr std::uint32_t kClientTag = 0x6e657430;  // "net0"
constexpr Ticks kRunTicks = 500;
constexpr std::uint64_t kAlignment = 64;

void NetDone(const sOzulIpcProgramCallParam*, std::uint32_t, void*) { CLogger::Print("Network done\n"); }
void IpcDownCb(void*) { CLogger::Print("IPC released\n"); }

bool Near(float a, float b) { return std::abs(a - b) < 0.001f; }

}  // namespace

std::span<std::uint8_t> CVukNetworkTest::buffer(std::uint32_t index) const {
  return {reinterpret_cast<std::uint8_t*>(addresses_[index]), model_.description.buffers[index].size};
}

int CVukNetworkTest::init(void* owner, std::uint32_t programId) {
  model_.programId = static_cast<std::uint16_t>(programId);
  model_.clientTag = kClientTag;
  input_ = output_ = kNone;
  if (CDcnProcTq11::NetInitialize(model_, NetDone, owner, IpcDownCb) != 0) return kFailed;
  const sOzulProgramDescription& description = model_.description;
  for (std::uint32_t i = 0; i < std::min(description.bufferCount, description.kBuffersMax); ++i) {
    if (description.buffers[i].type == OZUL_BUFFER_INPUT) input_ = i;
    if (description.buffers[i].type == OZUL_BUFFER_OUTPUT) output_ = i;
    allocator_.request(&addresses_[i], description.buffers[i].size, kAlignment);
  }
  return input_ == kNone || output_ == kNone ? kFailed : CDcnProcTq11::NetMemoryAllocate(allocator_, model_.memory);
}

int CVukNetworkTest::execute() {
  CDcnProcTq11::NetCallPrepare(call_, model_, model_.memory.handle, {}, {});
  std::copy_n(addresses_, call_.count - 1, call_.address + 1);
  return CDcnProcTq11::NetCall(call_);
}

int CVukNetworkTest::verifyOutput(std::span<const std::uint8_t> expected) {
  const std::span output = buffer(output_);
  std::size_t mismatches = 0, differences = 0, sum = 0;
  for (std::size_t i = 0; i < expected.size(); ++i) {
    const int value = i < output.size() ? output[i] : -1;
    mismatches += value != expected[i];
    differences += std::abs(value - expected[i]);
    sum += expected[i];
  }
  if (mismatches)
    FFW_WARNING("Net %d: %zu bytes differ, by %zu of %zu", model_.programId, mismatches, differences, sum);
  CDebugUtility::saveDebugFile(output.data(), output.size(), "output.raw");
  return mismatches ? kFailed : 0;
}

int CVukNetworkTest::verifyNet(void* owner, const Param& param) {
  int result = init(owner, param.programId);
  if (result == 0) {
    const std::span input = buffer(input_);
    std::copy_n(param.input.begin(), std::min(input.size(), param.input.size()), input.begin());
    result = execute();
  }
  if (result == 0) {
    KS_delay(0, kRunTicks);
    result = COzulClient::Ready() ? verifyOutput(param.expected) : kFailed;
  }
  allocator_.deallocate();
  return result;
}

void vukMemCount(std::size_t& total, const char* name, std::size_t size) {
  CLogger::Log("[mem] %s, %zu\n", name, size);
  total += size;
}

const char* vukEngagementStatusStrRepFirstMatch(std::uint32_t status) {
  static constexpr const char* kNames[] = {"NoFace",  "Close",  "TooFar",  "PoseOfR", "NoAttn",
                                           "FaceOcc", "CamObs", "FaceFov", "3DObs"};
  if (status == 0) return "Success";
  const std::size_t bit = std::countr_zero(status);
  return bit < std::size(kNames) ? kNames[bit] : "N/A";
}

void LogFDResult(const sCIspFwDetectorFace& face, eVukLogMode mode) {
  if (mode >= kVukSilent) return;
  const auto out = mode == kVukLog ? CLogger::Log : CLogger::Print;
  out("Face %c(%.1f %.1f %.1f %.1f) Score: %.3f\n", face.selected ? '*' : ' ', double{face.box.x}, double{face.box.y},
      double{face.box.width}, double{face.box.height}, double{face.score});
  out("\t Pose (%.3f %.3f %.3f) Z %.3f\n", double{face.pose[0]}, double{face.pose[1]}, double{face.angle},
      double{face.distance});
}

int compareFDResult(const sCIspFwDetectorFDResults& a, const sCIspFwDetectorFDResults& b) {
  const auto same = [](const sCIspFwDetectorFace& p, const sCIspFwDetectorFace& q) {
    return Near(p.box.x, q.box.x) && Near(p.box.y, q.box.y) && Near(p.box.width, q.box.width) &&
           Near(p.box.height, q.box.height) && std::ranges::equal(p.pose, q.pose, Near) && Near(p.angle, q.angle) &&
           Near(p.distance, q.distance) && p.orientation == q.orientation;
  };
  if (a.faceCount != b.faceCount) return -1;
  return std::equal(a.faces, a.faces + a.faceCount, b.faces, same) ? 0 : -2;
}

int compareADResult(const sCIspFwDetectorADResults& a, const sCIspFwDetectorADResults& b, eVukLogMode) {
  const auto same = [](const auto& p, const auto& q) {
    return Near(p.x, q.x) && Near(p.y, q.y) && Near(p.score, q.score);
  };
  if (a.faceIndex != b.faceIndex || a.attended != b.attended || a.glasses != b.glasses ||
      a.eyesClosed != b.eyesClosed || !Near(a.attentionScore, b.attentionScore) ||
      !Near(a.glassesScore, b.glassesScore) || !Near(a.eyes.closed, b.eyes.closed))
    return -2;
  if (!std::ranges::equal(a.landmarks, b.landmarks, same)) return -3;
  if (a.occluded != b.occluded) return -4;
  return std::ranges::equal(a.occlusionMap, b.occlusionMap, Near) ? 0 : -5;
}

int compareODResult(const sCIspFwDetectorOdResults& a, const sCIspFwDetectorOdResults& b, eVukLogMode) {
  if (a.found != b.found) return -1;
  return Near(a.score, b.score) ? 0 : -2;
}
