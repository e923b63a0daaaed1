/*
 * Serves device motion to the host at the interval it asked for and to FastPath clients at the
 * provider's full rate. The constructor links the service's one stream into a list, and once the
 * provider has entered itself there, both work on that stream under the provider's lock. Client
 * calls, the host's interval and its configuration only record wishes; updateStream then starts
 * the stream or arms the timer that ends it. Reports come back through publishReport, which thins
 * them out for the host. The stream can't start until ready has found its sensors and the provider
 * is set.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMService.h"

#include <algorithm>
#include <span>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMProvider.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxServiceInterface.h"
#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/PingPongBuffer.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr std::uint32_t kSampleInterval = 5 * kQvmMillisecond;
constexpr std::uint32_t kClientRecordBytesKey = 81;

}  // namespace

QvmVnxDMService::QvmVnxDMService(Instance instance) : instance_(instance) {
  stream_.usesCompass = instance != kWithoutCompass;
  stream_.followsCourse = instance == kWithCompassAndCourse;
  // The new stream becomes the head and the old head its successor. Nothing here unlinks it, so
  // the service has to live as long as the list is used.
  stream_.next = std::exchange(QvmVnxDMStream::first, &stream_);
}

void QvmVnxDMService::ready(RunLoop* runLoop) {
  QvmVnxServiceInterface needed;
  // Without these three isReady_ stays false: setProperty and processCommand then answer that the
  // service isn't ready, and updateStream does nothing.
  if (!needed.findByName("qvma") || !needed.findByUsage(kQvmAccelerometer) || !needed.findByUsage(kQvmGyroscope))
    return;
  inactivity_.init(methodAction<&QvmVnxDMService::endStream>, this);
  inactivity_.interval = 10 * kQvmSecond;
  runLoop->addEventSource(&inactivity_);
  isReady_ = true;
}

// Clients may come before the provider has started, and their list needs a lock even then.
MVK_lock* QvmVnxDMService::lock() { return stream_.provider ? stream_.provider->lock() : &lockWithoutProvider_; }

VnxStatus QvmVnxDMService::openClient(VnxClient* client) {
  const MVK_lock_guard guard(lock());
  if (fastPathCount_ == fastPath_.size()) return VNX_ST_BUSY;
  fastPath_[fastPathCount_++] = client;
  QVM_LOG("[QvmVnxDMService-%u] FastPath client open -> %u", instance_, fastPathCount_);
  // updateStream takes the same lock again, so this relies on a lock that its holder may take
  // twice.
  updateStream();
  return VNX_ST_OK;
}

VnxStatus QvmVnxDMService::closeClient(VnxClient* client) {
  const MVK_lock_guard guard(lock());
  const auto clients = std::span(fastPath_).first(fastPathCount_);
  // The last client moves into the gap, because publishReport goes through the first
  // fastPathCount_ entries only. Closing B of A, B, C leaves A, C.
  const auto slot = std::ranges::find(clients, client);
  if (slot == clients.end()) return VNX_ST_BAD_ARGUMENT;
  *slot = clients.back();
  fastPath_[--fastPathCount_] = nullptr;
  QVM_LOG("[QvmVnxDMService-%u] FastPath client close -> %u", instance_, fastPathCount_);
  updateStream();
  return VNX_ST_OK;
}

VnxStatus QvmVnxDMService::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  switch (key) {
    case SensorProperty::kSampleInterval:
      // The interval that is kept, not the one asked for: a wish of 12 ms is answered with 10 ms.
      return Vnx_answer(out, length, effectiveInterval_ ? decimation_ * kSampleInterval : 0);
    case SensorProperty::kState:
      return Vnx_answer(out, length, describeState());
    case kClientRecordBytesKey:
      return Vnx_answer(out, length, std::uint32_t{128});
    default:
      return VnxService::getProperty(key, out, length, extra);
  }
}

// A typed text: the status bits from the lowest on, and the number of FastPath clients.
std::array<char, 21> QvmVnxDMService::describeState() const {
  constexpr char kTextType = 2;
  // One type byte, 16 digits, a dash and two digits make 20 characters, and the last byte stays
  // zero to end the text. Two digits are enough for at most 16 clients; three clients give "-03".
  std::array<char, 21> text{kTextType};
  char* next = &text[1];
  for (int bit = 0; bit < 16; ++bit) *next++ = '0' + (stream_.status >> bit & 1);
  *next++ = '-';
  *next++ = '0' + fastPathCount_ / 10;
  *next = '0' + fastPathCount_ % 10;
  return text;
}

VnxStatus QvmVnxDMService::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  constexpr std::uint32_t kLongestInterval = 3600 * kQvmSecond;
  if (!isReady()) {
    QVM_LOG("[QvmVnxDMService-%u] setProperty() called when not ready.", instance_);
    return VNX_ST_NOT_READY;
  }
  if (key != SensorProperty::kSampleInterval) return VNX_ST_UNSUPPORTED;
  if (length != sizeof reportInterval_) return VNX_ST_BAD_ARGUMENT;
  if (extra && extra != endpoint()) return VNX_ST_UNSUPPORTED;

  Vnx_read(data, length, &reportInterval_);
  // More than an hour stands for no reports at all, and is stored as 0 so that updateStream needs
  // one test only.
  if (reportInterval_ > kLongestInterval) {
    reportInterval_ = 0;
    QVM_LOG("[QvmVnxDMService-%u] Push suspended", instance_);
  }
  updateStream();
  return VNX_ST_OK;
}

VnxStatus QvmVnxDMService::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  return QvmAnswerDescriptor(QvmByteReportDescriptor(instance_, sizeof(QvmMagneticMotionReport)), out, capacity,
                             length);
}

VnxStatus QvmVnxDMService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void*,
                                          std::uint32_t* length) {
  enum Command : std::uint8_t { kIgnored = 1, kConfigure = 2, kInvalid = 0xff };
  if (code != kQvmHostCommand) return VNX_ST_UNSUPPORTED;
  if (!isReady()) {
    QVM_LOG("[QvmVnxDMService-%u] processCommand() called when not ready.", instance_);
    return VNX_ST_NOT_READY;
  }
  // An input that yields no byte leaves this value, and is refused below.
  std::uint8_t command = kInvalid;
  Vnx_read(input, inputLength, &command);
  // A known code with the wrong length is treated like an unknown one: 5 bytes for kIgnored, 3 for
  // kConfigure.
  if ((command == kIgnored && inputLength != 5) || (command == kConfigure && inputLength != sizeof(Configuration)))
    command = kInvalid;
  QVM_LOG("[QvmVnxDMService-%u] Processing command 0x%02x", instance_, command);
  if (command != kIgnored && command != kConfigure) {
    QVM_LOG("[QvmVnxDMService-%u] Unsupported command 0x%02x", instance_, command);
    return VNX_ST_UNSUPPORTED;
  }
  if (Configuration wanted; command == kConfigure && Vnx_read(input, inputLength, &wanted)) configure(wanted);
  *length = 0;
  return VNX_ST_OK;
}

void QvmVnxDMService::configure(const Configuration& wanted) {
  QVM_LOG("[QvmVnxDMService-%u] Received configuration,alwaysOn,%d->%d,VisionCompassBiasCorrection,%d->%d", instance_,
          alwaysOn_, wanted.alwaysOn, visionCompassBiasCorrection_, wanted.visionCompassBiasCorrection);
  // A stream takes this setting only when it starts. A change therefore ends the stream at once,
  // and updateStream starts it again if it is still wanted.
  const bool restarts = wanted.visionCompassBiasCorrection != std::uint8_t{visionCompassBiasCorrection_};
  alwaysOn_ = wanted.alwaysOn;
  visionCompassBiasCorrection_ = wanted.visionCompassBiasCorrection;
  if (restarts) endStream();
  updateStream();
}

void QvmVnxDMService::updateStream() {
  if (!isReady()) return;
  const MVK_lock_guard guard(lock());
  // Each call takes back a pending end. Whoever returns within the 10 s finds the stream running
  // with its filter, since nothing is started while stream_.service is set.
  inactivity_.cancel();
  QVM_LOG("[QvmVnxDMService-%u] reportInterval,%u,enableAlwaysOn,%d,enableFastPath,%u", instance_, reportInterval_,
          alwaysOn_, fastPathCount_ != 0);
  if (!reportInterval_ && !alwaysOn_ && !fastPathCount_) {
    if (stream_.service) inactivity_.arm();
    return;
  }

  setHostReporting(reportInterval_);
  effectiveInterval_ = reportInterval_;
  // Rounded down to whole samples: 12 ms gives 2. Anything under 5 ms, 0 included, gives 1, so
  // publishReport never divides by zero.
  decimation_ = std::max(reportInterval_ / kSampleInterval, 1u);
  if (stream_.service) return;
  // This marks the stream as active, and magnetic() returns null without it, so it comes before
  // the calls to the provider.
  stream_.service = this;
  stream_.correctsVisionBias = visionCompassBiasCorrection_;
  stream_.provider->startStream(stream_);
  stream_.provider->updateState();
}

void QvmVnxDMService::endStream() {
  const MVK_lock_guard guard(lock());
  setHostReporting(false);
  // Has to be cleared before updateState, or the provider would still find the stream active.
  stream_.service = nullptr;
  stream_.provider->updateState();
  effectiveInterval_ = 0;
  decimation_ = 1;
  decimationCounter_ = 0;
}

void QvmVnxDMService::setHostReporting(bool on) {
  // The provider is told only of a change, as its choice of sensors depends on this flag.
  if (std::exchange(stream_.reportsToHost, on) != on) stream_.provider->updateState();
}

void QvmVnxDMService::publishReport(const void* report, std::uint32_t length, std::uint64_t time) {
  if (!endpointEnabled_) return;
  for (VnxClient* client : std::span(fastPath_).first(fastPathCount_))
    PingPongBuffer::publish(client, time, {report, length});
  if (!effectiveInterval_) return;
  // With a decimation of 2 the counter goes 0, 1, 2, and the reports at 0 and 2 are posted. Taking
  // the remainder first also brings an old count into range after the decimation has shrunk, and a
  // count of 0 lets a new stream's first report through.
  decimationCounter_ %= decimation_;
  if (!decimationCounter_++) Vnx_service_post_wake_hint(record(), 0, time, report, length);
}
