#include "standins/camhost/ChannelCommands.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <ostream>

#include "interproc/BufferMessage.h"
#include "standins/camhost/HostileRecord.h"
#include "standins/machine/RecentBlocks.h"
#include "standins/script/CoreCommands.h"

namespace camhost {
namespace {

using script::Arguments;
using script::Error;
using script::hexadecimal;
using script::number;
using script::Values;

constexpr std::uint64_t kAnswerLimit = 10'000'000;  // microseconds
constexpr std::uint32_t kList = HostChannels::kBufferList;
constexpr std::uint64_t kNever = ~std::uint64_t{0};

struct RecordHeader {
  std::uint32_t unused;
  std::uint16_t code;
  std::uint16_t status;
};
constexpr std::uint16_t kNoStatus = 0xffff;  // until the firmware writes one

constexpr std::string_view kCodePrefix = "CISP_CMD_";
constexpr std::pair<std::string_view, std::uint64_t> kCommandCodes[] = {
#define HOST_COMMAND(code, name) {#name, code},
#include "camfirm/protocol/HostCommands.inc"
#undef HOST_COMMAND
};

class ChannelCommands {
 public:
  ChannelCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host)
      : interpreter_(interpreter), machine_(machine), host_(host) {}

  void record(Arguments& arguments);
  void post(Arguments& arguments);
  void entry(Arguments& arguments);
  void ring(Arguments& arguments) { ringFor(channel(arguments.word())); }
  void command(Arguments& arguments);
  void hostile(Arguments& arguments);
  void receive(Arguments& arguments);
  void setReply(Arguments& arguments);
  void giveBack(Arguments& arguments);
  void lend(Arguments& arguments);
  void list(Arguments&);
  std::uint64_t waiting(const std::string& name) { return channel(name).arrivals.size(); }
  std::uint64_t allocate(std::uint64_t size);

 private:
  HostChannel& channel(const std::string& name);
  void writeRecord(std::uint16_t code, std::uint64_t length, const std::vector<std::uint8_t>& payload);
  void sendRecord();
  template <typename Entry>
  void give(HostChannel& channel, const Entry& entry);
  void ringFor(const HostChannel& channel) { host_.chip.port.ring(channel.group % HostPort::kGroups); }
  void take(HostChannel& channel, std::deque<HostChannel::Arrival>::iterator arrival);
  RingMessage newBuffer(std::uint32_t pool, const std::vector<std::uint64_t>& planes);
  std::string describe(const HostChannel& channel, const HostChannel::Arrival& arrival);
  void set(const char* name, std::uint64_t value) { interpreter_.scope.set(name, value); }

  script::Interpreter& interpreter_;
  machine::Machine& machine_;
  Host& host_;
  machine::RecentBlocks recent_{host_.window};
  std::uint32_t tag_ = 0;      // of the buffer lent last
  std::uint32_t scratch_ = 0;  // memory for hostile records to name
};

HostChannel& ChannelCommands::channel(const std::string& name) {
  if (HostChannel* found = host_.channels.find(name)) return *found;
  throw Error(host_.channels.all().empty() ? "the channels are not open yet" : "there is no channel " + name);
}

std::uint64_t ChannelCommands::allocate(std::uint64_t size) {
  if (const std::uint32_t address = host_.window.allocate(size)) return address;
  throw Error("no shared memory is left for " + std::to_string(size) + " bytes");
}

template <typename Entry>
void ChannelCommands::give(HostChannel& channel, const Entry& entry) {
  if (!channel.ring.give(entry)) throw Error("the host holds no entry of " + channel.name);
}

void ChannelCommands::record(Arguments& arguments) {
  const std::uint64_t code = arguments.number();
  const std::uint64_t length = arguments.number();
  const std::vector<std::uint8_t> payload = arguments.data();
  if (code > 0xffff) throw Error("a command code has 16 bits");
  if (payload.size() + sizeof(RecordHeader) > length) throw Error("the record needs more than its length");
  writeRecord(static_cast<std::uint16_t>(code), length, payload);
}

void ChannelCommands::writeRecord(std::uint16_t code, std::uint64_t length, const std::vector<std::uint8_t>& payload) {
  const std::uint64_t address = allocate(length);
  const RecordHeader header{0, code, kNoStatus};
  std::memcpy(host_.window.at(address, length), &header, sizeof header);
  std::ranges::copy(payload, host_.window.at(address, length) + sizeof header);
  set("record", address);
  set("length", length);
}

void ChannelCommands::post(Arguments& arguments) {
  HostChannel& to = channel(arguments.word());
  RingMessage message;
  message.address = arguments.number();
  message.first = arguments.number();
  message.second = arguments.number();
  give(to, message);
}

void ChannelCommands::entry(Arguments& arguments) {
  HostChannel& to = channel(arguments.word());
  const std::vector<std::uint8_t> bytes = arguments.data();
  sRingEntry entry{};
  if (bytes.size() > sizeof entry) throw Error("an entry has 64 bytes");
  std::ranges::copy(bytes, reinterpret_cast<std::uint8_t*>(&entry));
  give(to, entry);
}

void ChannelCommands::command(Arguments& arguments) {
  record(arguments);
  sendRecord();
}

void ChannelCommands::hostile(Arguments& arguments) {
  constexpr std::uint64_t kScratchBytes = 1 << 20;
  if (!scratch_) scratch_ = static_cast<std::uint32_t>(allocate(kScratchBytes));
  const std::uint64_t number = arguments.number();
  const HostileRecord record = hostileRecord(number, host_.window, scratch_);
  const std::uint64_t length = sizeof(RecordHeader) + record.payload.size();
  interpreter_.transcript << "hostile " << number << ": " << hexadecimal(record.code) << " " << length << std::endl;
  writeRecord(record.code, length, record.payload);
  sendRecord();
}

// Earlier records may be answered on the way; those answers stay for `receive`.
void ChannelCommands::sendRecord() {
  HostChannel& io = channel("IO");
  const std::uint32_t address = number(interpreter_.scope.value("record"));
  const std::uint32_t length = number(interpreter_.scope.value("length"));
  give(io, RingMessage{address, length, length});
  ringFor(io);

  const auto answer = [&] {
    return std::ranges::find(io.arrivals, address, [](const auto& arrival) { return arrival.message.address; });
  };
  if (!script::runUntil(machine_, kAnswerLimit, [&] { return answer() != io.arrivals.end(); }))
    throw Error("the command was not answered");
  take(io, answer());
  set("status", host_.window.at<RecordHeader>(address)->status);
  recent_.adopt(address);
}

void ChannelCommands::receive(Arguments& arguments) {
  HostChannel& from = channel(arguments.word());
  const std::uint64_t limit = arguments.number(kAnswerLimit);
  if (!script::runUntil(machine_, limit, [&] { return !from.arrivals.empty(); }))
    throw Error("nothing came on " + from.name);
  take(from, from.arrivals.begin());
}

void ChannelCommands::take(HostChannel& channel, std::deque<HostChannel::Arrival>::iterator arrival) {
  const std::vector<std::uint8_t>& content = arrival->content;
  const std::uint64_t copy = content.empty() ? 0 : allocate(content.size());
  if (copy) std::ranges::copy(content, host_.window.at(copy, content.size()));
  if (copy) recent_.adopt(copy);
  set("address", arrival->message.address);
  set("first", arrival->message.first);
  set("second", arrival->message.second);
  set("entry", arrival->message.entry);
  set("message", copy);
  if (!host_.log.quiet) interpreter_.transcript << channel.name << ": " << describe(channel, *arrival) << std::endl;
  channel.arrivals.erase(arrival);
}

// Addresses are left out: they may differ between the native firmware and the image.
std::string ChannelCommands::describe(const HostChannel& channel, const HostChannel::Arrival& arrival) {
  const RingMessage& message = arrival.message;
  if (channel.name == "IO" || channel.name == "DEBUG" || channel.name == "IO_T2H") {
    // The firmware has its next message in the same place.
    const auto* header = arrival.content.size() >= sizeof(RecordHeader)
                             ? reinterpret_cast<const RecordHeader*>(arrival.content.data())
                             : host_.window.at<RecordHeader>(message.address);
    return header ? hexadecimal(header->code) + " status " + std::to_string(header->status) : "no record";
  }
  if (channel.name == "BUF_T2H" && arrival.content.size() == sizeof(ffwInterProcMsg)) {
    const auto& buffers = *reinterpret_cast<const ffwInterProcMsg*>(arrival.content.data());
    const std::string count = std::to_string(buffers.buffers.count) + " buffers";
    if (buffers.kind == ffwInterProcMsg::kGivenBack) return count + " given back";
    return count + " delivered on pin " + std::to_string(message.second & ~kList);
  }
  return hexadecimal(message.first) + " " + hexadecimal(message.second);
}

void ChannelCommands::setReply(Arguments& arguments) {
  HostChannel& of = channel(arguments.word());
  const std::uint64_t when = arguments.number();
  of.replyTicks = std::nullopt;
  if (when != kNever) of.replyTicks = script::ticks(when);
}

void ChannelCommands::giveBack(Arguments& arguments) {
  HostChannel& on = channel(arguments.word());
  std::optional<RingMessage> reply;
  if (!arguments.empty()) {
    reply.emplace();
    reply->address = arguments.number();
    reply->first = arguments.number();
    reply->second = arguments.number();
  }
  if (!host_.channels.reply(on, reply)) throw Error("every message on " + on.name + " has its reply");
}

void ChannelCommands::lend(Arguments& arguments) {
  HostChannel& to = channel("BUF_H2T");
  const std::uint32_t pool = arguments.number();
  const std::uint64_t count = arguments.number();
  std::vector<std::uint64_t> planes{arguments.number()};
  while (!arguments.empty()) planes.push_back(arguments.number());
  for (std::uint64_t i = 0; i < count; ++i) give(to, newBuffer(pool, planes));
  ringFor(to);
}

// One plane fits into the entry; more are described by a message.
RingMessage ChannelCommands::newBuffer(std::uint32_t pool, const std::vector<std::uint64_t>& planes) {
  ++tag_;
  if (planes.size() == 1) return {static_cast<std::uint32_t>(allocate(planes[0])), tag_, pool & ~kList};

  ffwInterProcMsg message{};
  message.buffers.count = 1;
  ffwInterProcBuffDescr& buffer = message.buffers.descriptor[0];
  if (planes.size() > std::size(buffer.planeAddress)) throw Error("a buffer has 4 planes at most");
  std::ranges::transform(planes, buffer.planeAddress, [this](std::uint64_t size) { return allocate(size); });
  buffer.planes = planes.size();
  buffer.pool = pool;
  buffer.tag[0] = tag_;
  const auto address = static_cast<std::uint32_t>(allocate(sizeof message));
  std::memcpy(host_.window.at(address, sizeof message), &message, sizeof message);
  return {address, 0, kList};
}

void ChannelCommands::list(Arguments&) {
  for (const HostChannel& channel : host_.channels.all()) {
    interpreter_.transcript << channel.name << ": type " << channel.type << ", group " << channel.group << ", "
                            << channel.ring.size() << " entries, " << channel.ring.given() << " given, "
                            << channel.ring.taken() << " taken, " << channel.unanswered.size() << " unanswered"
                            << std::endl;
  }
}

}  // namespace

void addChannelCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  const auto commands = std::make_shared<ChannelCommands>(interpreter, machine, host);
  const auto add = [&](const char* name, const char* arguments, const char* help, auto method) {
    interpreter.add({name, arguments, help, [commands, method](Arguments& words) { ((*commands).*method)(words); }});
  };
  add("command", "CODE LENGTH [DATA]",
      "Posts a command record of that length on IO, with DATA from its byte 8 on, rings, and waits for the answer, "
      "whose status is then named status. The codes have the names in camfirm/protocol/HostCommands.inc, without "
      "CISP_CMD_. "
      "The last 64 records and messages stay in memory.",
      &ChannelCommands::command);
  add("hostile", "NUMBER",
      "Sends a command with a senseless payload, as command does. The number determines code, length and payload; "
      "consecutive numbers go through all codes.",
      &ChannelCommands::hostile);
  interpreter.add({"quiet", "", "From here on shows only what the script prints, and the firmware's errors.",
                   [&host](Arguments&) { host.log.quiet = true; }});
  add("record", "CODE LENGTH [DATA]", "Only writes such a record, and names its address and length: record, length.",
      &ChannelCommands::record);
  add("post", "CHANNEL ADDRESS FIRST SECOND", "Posts an entry, without ringing.", &ChannelCommands::post);
  add("entry", "CHANNEL DATA", "Posts an entry of exactly these bytes, owner bit and all, without ringing.",
      &ChannelCommands::entry);
  add("ring", "CHANNEL", "Rings the doorbell of the channel's group.", &ChannelCommands::ring);
  add("receive", "CHANNEL [TIME]",
      "Waits for the firmware's next answer or message. As after command, its words are named address, first, second, "
      "its place in the ring entry, and a copy of what it brought (not of answers) message.",
      &ChannelCommands::receive);
  add("reply", "CHANNEL TIME",
      "Sets how long the firmware's messages on this channel wait for the host's reply: 0 at first, or never.",
      &ChannelCommands::setReply);
  add("return", "CHANNEL [ADDRESS FIRST SECOND]",
      "Replies to the oldest message that has no reply, as usual or with these words.", &ChannelCommands::giveBack);
  add("lend", "POOL COUNT SIZE...",
      "Lends new buffers with planes of these sizes to a host pool, and rings. Those of a delivery are lent again by "
      "post BUF_H2T message 0 1<<28.",
      &ChannelCommands::lend);
  add("channels", "", "Prints the state of all rings.", &ChannelCommands::list);
  interpreter.scope.set("never", kNever);
  for (const auto& [name, code] : kCommandCodes)
    interpreter.scope.define(name.substr(name.starts_with(kCodePrefix) ? kCodePrefix.size() : 0), code);
  interpreter.scope.add({"alloc", "SIZE", "The address of so much new memory, shared with the firmware and zeroed.",
                         [commands](const Values& values) { return commands->allocate(number(values[0])); }});
  interpreter.scope.add({"waiting", "CHANNEL",
                         "How many answers or messages came on a channel, such as \"IO\", and were not received yet.",
                         [commands](const Values& values) { return commands->waiting(script::text(values[0])); }});
}

}  // namespace camhost
