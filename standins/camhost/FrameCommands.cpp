/*
 * Gives scripts the commands and functions with which they play the host's side of the camera
 * stream and change the simulated hardware. A Stream takes messages from BUF_T2H, counts and
 * copies the buffers that a script waits for, and posts the lists back on BUF_H2T, so that the
 * firmware can fill the buffers again. The stream commands share one Stream, so the image and
 * records that frames keeps are what picture, mean and section read later. The other commands act
 * directly on the scene, the board and the chip. The channels must be open before frames can
 * receive.
 */
#include "standins/camhost/FrameCommands.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <span>

#include "camfirm/protocol/PoolKind.h"
#include "interproc/BufferMessage.h"
#include "interproc/HostMetaData.h"
#include "standins/camhost/DeliveredImage.h"
#include "standins/camhw/board/SecureSensors.h"
#include "standins/machine/RecentBlocks.h"
#include "standins/script/CoreCommands.h"

namespace camhost {
namespace {

using script::Arguments;
using script::Error;
using script::number;
using script::Values;

constexpr std::uint64_t kFrameLimit = 2'000'000;  // microseconds
// A pool's number is its channel times 31 plus its kind: pool 32 is 1 * 31 + 1, the second
// channel's preview. Division gives the channel, the remainder the kind.
constexpr std::uint32_t kPoolsPerChannel = 31;
constexpr std::uint32_t kMetadataPools[] = {POOL_META, POOL_FULL_RES_META};
constexpr std::uint32_t kPreviewPool = 1;
constexpr std::uint64_t kCameras = 4;
constexpr unsigned kProjectorInterrupt = 12;
constexpr std::uint32_t kLinkError = 1 << 7;

// A host that keeps a stream going: it takes every delivery, looks at it, and lends its buffers again.
class Stream {
 public:
  Stream(script::Interpreter& interpreter, machine::Machine& machine, Host& host)
      : interpreter_(interpreter), machine_(machine), host_(host) {}

  void frames(Arguments& arguments);
  void collect();
  void withhold(Arguments& arguments);
  void recycle();
  void setImageSize(Arguments& arguments);
  void savePicture(Arguments& arguments) { camhw::writePng(arguments.text(), image().toRgb()); }
  double mean(const Values& values) const;
  std::uint64_t section(const Values& values) const;
  std::uint64_t delivered(std::uint32_t pool) { return delivered_[pool]; }

 private:
  ffwInterProcMsg nextMessage();
  bool hasMessage() const;
  void keep(const ffwInterProcMsgBuff& delivery, std::uint32_t pool);
  void keepRecord(const char* name, std::uint32_t& copy, std::uint32_t address);
  void lendAgain(ffwInterProcMsg message);
  void post(const ffwInterProcMsg& message);
  const DeliveredImage& image() const;

  script::Interpreter& interpreter_;
  machine::Machine& machine_;
  Host& host_;
  // Built from host_, so it must stay declared after it: members are initialised in the order of
  // their declaration.
  machine::RecentBlocks lendings_{host_.window};
  std::map<std::uint32_t, std::uint64_t> delivered_;                // buffers by pool
  // An entry marks its channel as withheld even while its list is empty; without an entry, buffers
  // go straight back.
  std::map<std::uint32_t, std::vector<ffwInterProcMsg>> withheld_;  // by the channels that are lent nothing
  DeliveredImage image_;
  // 0 stands for no copy. The blocks lie in the shared window, and keepRecord replaces them.
  std::uint32_t metadata_ = 0;  // this and the next are addresses of copies
  std::uint32_t record_ = 0;
};

// Takes messages until the pool's total has grown by count: with 10 delivered so far and a count
// of 3, it stops at 13, or above that if one message lists several. A count of 0 returns at once
// and leaves the last image as it was.
void Stream::frames(Arguments& arguments) {
  const std::uint64_t count = arguments.number();
  const std::uint32_t pool = arguments.number(kPreviewPool);
  std::uint64_t deadline = machine_.clock.now() + script::ticks(kFrameLimit);
  for (const std::uint64_t last = delivered_[pool] + count; delivered_[pool] < last;) {
    // nextMessage fails on silence. This catches the other case, where messages keep coming but
    // bring nothing from the wanted pool.
    if (machine_.clock.now() > deadline) throw Error("buffers come, but none of that pool");
    const std::uint64_t before = delivered_[pool];
    const ffwInterProcMsg message = nextMessage();
    if (message.kind == ffwInterProcMsg::kDelivery) {
      for (std::uint32_t i = 0; i < message.buffers.count; ++i) ++delivered_[message.buffers.descriptor[i].pool];
      // Copies are made just for the message that reaches the target, and before lendAgain, since
      // the firmware may overwrite a buffer once it has it back.
      if (delivered_[pool] >= last) keep(message.buffers, pool);
    }
    // Progress renews the limit, so a long run may take its time as long as the pool's buffers
    // don't stop coming.
    if (delivered_[pool] != before) deadline = machine_.clock.now() + script::ticks(kFrameLimit);
    // Messages of other kinds come here too, as the buffers that they list must also go back.
    lendAgain(message);
  }
}

// Posts nothing, so the firmware is left without these buffers. They don't enter delivered_
// either, and a second call counts just what has come since.
void Stream::collect() {
  std::uint64_t buffers = 0;
  while (hasMessage()) buffers += nextMessage().buffers.count;
  interpreter_.scope.set("collected", buffers);
}

// Neither counts nor copies what it returns. Buffers of a withheld channel go to its list here
// too.
void Stream::recycle() {
  while (hasMessage()) lendAgain(nextMessage());
}

// False too while the channel doesn't exist, so collect and recycle then find nothing, where
// nextMessage would throw.
bool Stream::hasMessage() const {
  const HostChannel* from = host_.channels.find("BUF_T2H");
  return from && !from->arrivals.empty();
}

ffwInterProcMsg Stream::nextMessage() {
  HostChannel* from = host_.channels.find("BUF_T2H");
  if (!from) throw Error("the channels are not open yet");
  if (!script::runUntil(machine_, kFrameLimit, [&] { return !from->arrivals.empty(); })) throw Error("no frame came");
  const std::vector<std::uint8_t> content = std::move(from->arrivals.front().content);
  from->arrivals.pop_front();

  ffwInterProcMsg message;
  if (content.size() != sizeof message) throw Error("a message on BUF_T2H has the wrong size");
  std::memcpy(&message, content.data(), sizeof message);
  // Later code walks the descriptors up to this count, so it must not exceed the array.
  if (message.buffers.count > ffwInterProcMsgBuff::kDescriptorsMax) throw Error("a message lists too many buffers");
  return message;
}

// Keeps the buffer of that pool, which is an image or a record, and the metadata that came with it.
void Stream::keep(const ffwInterProcMsgBuff& delivery, std::uint32_t pool) {
  // Returns size bytes whatever the buffer holds, so that the image can be indexed in full. If
  // 307200 are wanted and the lent buffer has 100000, the rest stays 0. Where the window gives no
  // size for the address, the full size is read.
  const auto copy = [&](std::uint32_t address, std::size_t size) {
    std::vector<std::uint8_t> plane(size);
    const std::uint64_t lent = host_.window.sizeOf(address);  // The pool's images may be smaller than the preview's.
    const std::size_t readable = lent == 0 ? size : std::min<std::size_t>(size, lent);
    std::copy_n(script::memoryAt(machine_, address, readable), readable, plane.begin());
    return plane;
  };
  for (const ffwInterProcBuffDescr& buffer : std::span(delivery.descriptor, delivery.count)) {
    // The remainder drops the channel, so metadata of any channel in the message counts, and the
    // last in the list wins.
    if (std::ranges::count(kMetadataPools, buffer.pool % kPoolsPerChannel))
      keepRecord("metadata", metadata_, buffer.planeAddress[0]);
    // The number of planes tells a record, with one, from an image, with two.
    if (buffer.pool == pool && buffer.planes == 1) keepRecord("record", record_, buffer.planeAddress[0]);
    if (buffer.pool != pool || buffer.planes != 2) continue;
    image_.luma = copy(buffer.planeAddress[0], image_.width * image_.height);
    image_.chroma = copy(buffer.planeAddress[1], image_.width * image_.height / 2);
  }
}

// Replaces a copy with the contents of a lent buffer and gives its address to scripts under name.
// The old block is freed first, so an address that a script has saved from an earlier call no
// longer belongs to that record.
void Stream::keepRecord(const char* name, std::uint32_t& copy, std::uint32_t address) {
  const std::uint64_t size = host_.window.sizeOf(address);
  host_.window.free(copy);
  copy = host_.window.allocate(size);
  if (!copy) throw Error("the record is not in a buffer that the host has lent");
  std::memcpy(host_.window.at(copy, size), host_.window.at(address, size), size);
  interpreter_.scope.set(name, std::uint64_t{copy});
}

// Buffers that a command has named belong to no pool.
void Stream::lendAgain(ffwInterProcMsg message) {
  ffwInterProcMsgBuff& list = message.buffers;
  const auto isNamed = [](const auto& buffer) { return buffer.pool == POOL_DUMMY || buffer.pool == POOL_VIDEO_DUMMY; };
  list.count = std::remove_if(list.descriptor, list.descriptor + list.count, isNamed) - list.descriptor;
  if (list.count == 0) return;
  // The first buffer decides for the whole message: with pool 33, 33 / 31 gives channel 1.
  const auto withheld = withheld_.find(list.descriptor[0].pool / kPoolsPerChannel);
  if (withheld == withheld_.end())
    post(message);
  else
    withheld->second.push_back(message);
}

// With ON not 0 it marks the channel, and lendAgain then gathers its messages. With 0 it removes
// the mark and posts what has gathered, oldest first.
void Stream::withhold(Arguments& arguments) {
  const std::uint32_t channel = arguments.number();
  if (arguments.number() != 0) {
    // Creates an empty list if there is none and leaves an existing one alone, so repeating the
    // command loses nothing.
    withheld_[channel];
    return;
  }
  const auto withheld = withheld_.extract(channel);
  if (withheld.empty()) return;
  for (const ffwInterProcMsg& message : withheld.mapped()) post(message);
}

// The ring carries an address and not the message itself, so the list must first be written to
// shared memory.
void Stream::post(const ffwInterProcMsg& message) {
  HostChannel& to = *host_.channels.find("BUF_H2T");
  to.arrivals.clear();
  const std::uint32_t address = host_.window.allocate(sizeof message);
  if (!address) throw Error("no shared memory is left");
  // The firmware still has to read the block after this returns, so post doesn't free it but hands
  // it to lendings_.
  lendings_.adopt(address);
  std::memcpy(host_.window.at(address, sizeof message), &message, sizeof message);
  if (!to.ring.give(RingMessage{address, 0, HostChannels::kBufferList})) throw Error("BUF_H2T is full");
  // The bell comes last, when the message and its ring entry are both in place.
  host_.chip.port.ring(to.group % HostPort::kGroups);
}

void Stream::setImageSize(Arguments& arguments) {
  constexpr std::uint64_t kLimit = 1 << 14;
  const unsigned width = script::below(kLimit, arguments.number());
  const unsigned height = script::below(kLimit, arguments.number());
  if (width % 2 || height % 2) throw Error("an image's width and height are even");
  // Drops the old planes as well: they were laid out for the old width, and image throws until
  // frames has kept a new one.
  image_ = {width, height, {}, {}};
}

const DeliveredImage& Stream::image() const {
  if (image_.luma.empty()) throw Error("no image has come");
  return image_;
}

double Stream::mean(const Values& values) const {
  const auto component = static_cast<DeliveredImage::Component>(script::below(3, number(values[0])));
  const unsigned left = script::below(image().width, number(values[1]));
  const unsigned top = script::below(image().height, number(values[2]));
  // left is already known to be inside the image, so the subtraction can't wrap. The limit is
  // exclusive, hence the 1: from 600 in a width of 640, up to 40 columns may be taken.
  const unsigned width = script::below(image().width - left + 1, number(values[3]));
  const unsigned height = script::below(image().height - top + 1, number(values[4]));
  double sum = 0;
  for (unsigned y = top; y < top + height; ++y)
    for (unsigned x = left; x < left + width; ++x) sum += image_.sample(component, x, y);
  return sum / (width * height);
}

std::uint64_t Stream::section(const Values& values) const {
  const auto index = static_cast<eCISPMetaDataField>(script::below(kHostMetaSectionCount, number(values[0])));
  const std::uint32_t address = values.size() > 1 ? number(values[1]) : metadata_;
  const std::uint64_t size = host_.window.sizeOf(address);
  if (!size) throw Error("there is no metadata");
  std::uint8_t* record = host_.window.at(address, size);
  const std::uint8_t* found = HostMetaData(record, size).Bytes(index);
  // Bytes gives a pointer into the host's view of the record, but scripts need an address in the
  // window: 0x40 bytes into a record at 0x1000 becomes 0x1040.
  return found ? address + (found - record) : 0;
}

void setScene(camhw::Scene& scene, Arguments& arguments) {
  const auto atLeast = [&](double least) {
    const double value = arguments.real();
    // Written as a negation so that NaN, which compares false with any number, is refused too.
    if (!(value >= least)) throw Error("the value is below " + script::show(least));
    return value;
  };
  const auto region = [&] {
    // Braces evaluate from left to right, so the values are read as X, Y, WIDTH, HEIGHT.
    // Thousandths become fractions: 250 gives 0.25. The least of 1 keeps the sides above 0.
    return camhw::Region{atLeast(0) / 1000, atLeast(0) / 1000, atLeast(1) / 1000, atLeast(1) / 1000};
  };
  const std::string& name = arguments.word();
  if (name == "lux") {
    scene.lux = atLeast(0);
  } else if (name == "kelvin") {
    scene.kelvin = atLeast(1);
  } else if (name == "distance") {
    scene.metres = atLeast(1) / 1000;
  } else if (name == "flicker") {
    scene.flickerHz = atLeast(0);
  } else if (name == "texture") {
    scene.fineTexture = atLeast(0) != 0;
  } else if (name == "noise") {
    scene.noisePercent = atLeast(0);
  } else if (name == "shake") {
    scene.shakeDegrees = atLeast(0);
  } else if (name == "gravity") {
    scene.gravityZ = std::min(atLeast(-1), 1.0);
  } else if (name == "picture") {
    scene.subject = camhw::reflectancesOf(camhw::readPng(arguments.text()));
  } else if (name == "face") {
    // Cleared before reading, so the command without values leaves no faces, and a bad value
    // leaves those read before it.
    scene.faces.clear();
    while (!arguments.empty()) scene.faces.push_back(region());
  } else if (name == "block") {
    scene.block.reset();
    if (arguments.empty()) return;
    const camhw::Region place = region();
    scene.block = {place, atLeast(1) / 1000};
  } else {
    throw Error("the scene has no " + name);
  }
}

camhw::Camera& cameraOf(camhw::Board& board, const script::Value& channel) {
  return board.camera(script::below(kCameras, number(channel)));
}

script::Value sensorState(const camhw::SensorChip& sensor, const std::string& name) {
  if (name == "exposure") return sensor.exposureSeconds() * 1e6;
  if (name == "gain") return sensor.gain();
  if (name == "frames") return sensor.frames;
  throw Error("a sensor has no " + name);
}

// The code is not read from the camera directly but filled into a fresh Shot by completeShot. A
// camera without that callback, or whose callback sets no code, counts as one with a fixed focus.
double lensCode(const camhw::Camera& camera) {
  camhw::Shot shot;
  if (camera.completeShot) camera.completeShot(shot);
  if (!shot.lensCode) throw Error("that camera's focus is fixed");
  return *shot.lensCode;
}

// The commands keep a reference to board and run after this has returned, so the board must
// outlive them.
void addBoardCommands(script::Interpreter& interpreter, camhw::Board& board) {
  // Both commands share this body. present is captured by value, because the parameter is gone
  // when the command runs.
  const auto addPlug = [&](const char* name, const char* help, bool present) {
    interpreter.add({name, "BUS ADDRESS", help, [&board, present](Arguments& arguments) {
                       machine::I2CBus& bus = board.bus(script::below(std::size(board.i2c), arguments.number()));
                       bus.setAnswering(static_cast<std::uint8_t>(script::below(128, arguments.number())), present);
                     }});
  };
  addPlug("unplug", "Makes a chip on an I2C bus stop answering.", false);
  addPlug("plug", "Makes it answer again.", true);
  interpreter.add(
      {"holdclock", "BUS ON", "While ON is not 0, no transfer on an I2C bus ends.", [&board](Arguments& arguments) {
         camhw::I2CController& bus = board.i2c[script::below(std::size(board.i2c), arguments.number())];
         bus.holdClock(arguments.number() != 0);
       }});
  interpreter.add(
      {"telelens", "STATE", "Makes the tele camera's lens jammed or hot, or sound again.", [&](Arguments& arguments) {
         const std::string& state = arguments.word();
         if (state != "jammed" && state != "hot" && state != "sound") throw Error("no lens is " + state);
         // Both flags are set each time, so the states exclude each other: hot after jammed frees
         // the lens, and sound clears both.
         board.teleLens.jammed = state == "jammed";
         board.teleLens.overheated = state == "hot";
       }});
  interpreter.add({"olderlens", "", "Gives the tele camera's lens an AD5843 in place of its AD5844, before the boot.",
                   [&board](Arguments&) { board.teleLens.becomeAD5843(); }});
  interpreter.add({"fouroutputflash", "", "Gives the flash an LM3567 in place of its two LM3566, before the boot.",
                   [&board](Arguments&) { board.fitFourOutputFlash(); }});
  interpreter.add({"lensdriver", "NUMBER",
                   "Gives the wide camera's lens another driver chip in place of its AD5816, before the boot: 0x5820, "
                   "0x5823, 0x8750, 0x9712, 0x9717a, 0x64241 or 0x64742.",
                   [&board](Arguments& arguments) { board.fitLensDriver(arguments.number()); }});
  interpreter.add(
      {"module", "CHANNEL SENSOR [PROJECT]",
       "Gives a camera another sensor at the same bus address, before the boot. Its module's memory is blank "
       "but for the project that it was built for, which the older sensors read.",
       [&board](Arguments& arguments) {
         camhw::SensorChip& chip = cameraOf(board, arguments.number()).sensor;
         const auto sensor = static_cast<std::uint16_t>(arguments.number());
         constexpr std::uint16_t kImx414 = 0x414;
         camhw::SensorChip::Model model = sensor == kImx414 ? camhw::imx414(true) : camhw::familySensor(sensor);
         if (model.address != chip.model.address) throw Error("that sensor has another address");
         model.moduleMemory[1] = static_cast<std::uint8_t>(arguments.number(0));
         chip.become(std::move(model));
       }});
  interpreter.add({"modulememory", "CHANNEL OFFSET DATA",
                   "Writes into the memory of a camera's module, before the boot.", [&board](Arguments& arguments) {
                     auto& memory = cameraOf(board, arguments.number()).sensor.model.moduleMemory;
                     const std::uint64_t offset = arguments.number();
                     const std::vector<std::uint8_t> data = arguments.data();
                     // The offset is tested first, so the subtraction can't wrap. In a memory of
                     // 256 bytes, offset 250 leaves room for 6, and 7 are refused before anything
                     // is written.
                     if (offset > memory.size() || data.size() > memory.size() - offset)
                       throw Error("the module's memory ends before that");
                     std::ranges::copy(data, memory.begin() + static_cast<std::ptrdiff_t>(offset));
                   }});
  const auto addFreeze = [&](const char* name, const char* help, bool frozen) {
    interpreter.add({name, "CHANNEL", help, [&board, frozen](Arguments& arguments) {
                       cameraOf(board, arguments.number()).sensor.frozen = frozen;
                     }});
  };
  addFreeze("freeze", "Makes a sensor stop in the middle of its frame, while it streams or when it is started.", true);
  addFreeze("thaw", "Makes it send frames again.", false);
  interpreter.add(
      {"cover", "CHANNEL ON", "Puts a finger on a camera's lens, or takes it away.", [&](Arguments& arguments) {
         camhw::Camera& camera = cameraOf(board, arguments.number());
         camera.covered = arguments.number() != 0;
       }});
  interpreter.scope.add(
      {"sensor", "CHANNEL NAME", "What a sensor holds: \"exposure\" (us), \"gain\" or \"frames\".",
       [&](const Values& values) { return sensorState(cameraOf(board, values[0]).sensor, script::text(values[1])); }});
  interpreter.scope.add({"pulses", "", "How often the face module's projector has fired.",
                         [&](const Values&) { return std::uint64_t{board.projector.pulses}; }});
  interpreter.scope.add({"lens", "CHANNEL", "The code that a focus actuator holds.",
                         [&](const Values& values) { return lensCode(cameraOf(board, values[0])); }});
}

}  // namespace

void addFrameCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  // The lambdas that capture with = hold a copy of this pointer, so the Stream lives as long as
  // the commands and functions that share it. Those with & reach host and machine by reference, so
  // both must outlive them.
  const auto stream = std::make_shared<Stream>(interpreter, machine, host);
  interpreter.add(
      {"scene", "NAME VALUE...",
       "Changes what the cameras see: lux, kelvin, distance (mm), flicker (mains Hz), noise (percent of each "
       "level), shake (degrees), gravity (1 when the rear cameras face up, -1 when they face down), texture "
       "(1 gives phase pixels something to measure), picture (a PNG file in place of the chart), face (X Y "
       "WIDTH HEIGHT in thousandths, for each one), or block (the same for a part at another distance, and "
       "that in mm). Without values, face and block remove theirs. Without noise, as at first, the tele lens searches "
       "again and again after a tap to focus; a real sensor has some, and 0.5 is enough.",
       [&](Arguments& arguments) { setScene(host.chip.scene, arguments); }});
  interpreter.add(
      {"frames", "COUNT [POOL]",
       "Receives deliveries and lends their buffers again, until so many have come from the pool (1, the first "
       "channel's preview). Keeps the last image, and a copy of its metadata named metadata. A pool of "
       "records leaves a copy named record instead of an image.",
       [=](Arguments& arguments) { stream->frames(arguments); }});
  interpreter.add({"collect", "",
                   "Takes what the firmware has delivered or given back, lends nothing again, and names the number of "
                   "buffers: collected.",
                   [=](Arguments&) { stream->collect(); }});
  interpreter.add({"withhold", "CHANNEL ON",
                   "While ON is not 0, frames keeps the buffers of that channel, and lends them when it is 0 again.",
                   [=](Arguments& arguments) { stream->withhold(arguments); }});
  interpreter.add({"recycle", "", "Lends the buffers again that have come, without waiting for any.",
                   [=](Arguments&) { stream->recycle(); }});
  interpreter.add({"imagesize", "WIDTH HEIGHT", "Says how frames reads an image; 640 by 480 at first.",
                   [=](Arguments& arguments) { stream->setImageSize(arguments); }});
  interpreter.add({"picture", "\"FILE\"", "Saves the last image as a PNG.",
                   [=](Arguments& arguments) { stream->savePicture(arguments); }});

  addBoardCommands(interpreter, host.chip.board);
  interpreter.add({"projectorfault", "REGISTER BITS",
                   "The face module's projector finds faults, switches itself off, and interrupts the firmware. The "
                   "status registers are 0x7c, 0x7e, 0x80, 0x82 and 0x84.",
                   [&](Arguments& arguments) {
                     const auto status = static_cast<std::uint8_t>(script::below(0x85, arguments.number()));
                     host.chip.board.projector.interrupt(status, static_cast<std::uint8_t>(arguments.number()));
                     // Comes after the projector has been given the fault, so that the firmware
                     // can find it when the interrupt arrives.
                     host.chip.interrupt(kProjectorInterrupt);
                   }});
  interpreter.add({"linkerror", "CHANNEL", "A camera's sensor interface finds an error in what the sensor sends.",
                   [&](Arguments& arguments) {
                     const auto port = static_cast<std::uint32_t>(script::below(kCameras, arguments.number()));
                     host.chip.isp.top.raise(SensorInterfaceInterrupt(port), kLinkError);
                   }});
  interpreter.add({"enginesilent", "ON",
                   "While ON is not 0, the ISP engine finishes no job. With 2, a reset makes it work again.",
                   [&](Arguments& arguments) {
                     using enum camhw::Engine::Silence;
                     const std::uint64_t on = arguments.number();
                     // 0 ends the silence, 2 makes it last until a reset, and another number, such
                     // as 1, makes it Lasting.
                     host.chip.isp.engine.setSilent(on == 0 ? None : on == 2 ? UntilReset : Lasting);
                   }});
  interpreter.add(
      {"enginetime", "TIME", "How long the ISP engine needs for each part of a job from now on; 1 ms at first.",
       [&](Arguments& arguments) { host.chip.isp.engine.sourceTicks = script::ticks(arguments.number()); }});

  script::Scope& scope = interpreter.scope;
  // These names give scripts the values 0, 1 and 2 that mean takes as its first argument.
  scope.set("Y", std::uint64_t{DeliveredImage::kLuma});
  scope.set("Cb", std::uint64_t{DeliveredImage::kBlueChroma});
  scope.set("Cr", std::uint64_t{DeliveredImage::kRedChroma});
  scope.add({"mean", "PLANE X Y WIDTH HEIGHT", "The mean Y, Cb or Cr of a part of the last image.",
             [=](const Values& values) { return stream->mean(values); }});
  scope.add({"section", "INDEX [METADATA]", "The address of a section of the last frame's metadata; 0 if it is absent.",
             [=](const Values& values) { return stream->section(values); }});
  scope.add({"shaken", "CHANNEL", "The yaw in degrees that now reaches a camera's picture.", [&](const Values& values) {
               const camhw::Camera& camera = cameraOf(host.chip.board, values[0]);
               camhw::Shot shot;
               if (camera.completeShot) camera.completeShot(shot);
               const double now = static_cast<double>(machine.clock.now()) / machine::Clock::kHz;
               // What the stabiliser doesn't take away: a yaw of 0.5 degrees against a correction
               // of 0.4 leaves 0.1.
               return host.chip.scene.yawDegrees(now) - shot.stabiliserDegrees;
             }});
  // What collect and recycle took is not in this count, and a pool not seen yet gives 0.
  scope.add({"delivered", "POOL", "How many buffers of the pool frames has received.",
             [=](const Values& values) { return stream->delivered(number(values[0])); }});
}

}  // namespace camhost
