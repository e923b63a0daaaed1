/*
 * Lets scripts talk to the firmware's services. A command turns its arguments into a request,
 * sends it through a ServiceClient and runs the machine until the matching answer arrives. The
 * answer's status goes into the script's scope, and the rest is copied into host memory, where the
 * script finds it by address and length. Expressions look up reports among the packets received so
 * far, through an index that is brought up to date at each lookup. addServiceCommands ties all of
 * this to an interpreter and returns the buffered form of a request for callers in C++.
 */
#include "standins/senshost/ServiceCommands.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>

#include "standins/machine/RecentBlocks.h"
#include "standins/script/CoreCommands.h"
#include "standins/senshost/ServiceClient.h"

namespace senshost {
namespace {

using script::Arguments;
using script::Error;
using script::number;
using script::Values;

// Ten seconds; exchange() throws if no answer has come by then.
constexpr std::uint64_t kAnswerLimit = 10'000'000;  // microseconds
// An answer repeats its request's code with this bit set: a request of code 10 is answered with
// code 138.
constexpr std::uint16_t kAnswerBit = 0x80;

enum Code : std::uint16_t { kSetProperty = 4, kGetProperty = 10 };

// What services answer when they refuse a request; 0 is success.
constexpr std::pair<const char*, std::uint64_t> kStatuses[] = {
    {"ERROR", 0xe00002bc},       {"NO_DEVICE", 0xe00002c0},  {"NOT_ALLOWED", 0xe00002c1}, {"BAD_ARGUMENT", 0xe00002c2},
    {"UNSUPPORTED", 0xe00002c7}, {"UNMAPPABLE", 0xe00002c9}, {"NOT_OPEN", 0xe00002d7},    {"NOT_READY", 0xe00002d8},
    {"ABORTED", 0xe00002eb},     {"BUSY", 0xe00002d5},       {"NO_RESOURCE", 0xe00002be}, {"NOT_PERMITTED", 0xe00002e2},
};

// A kind of report is its code, or for a service's own data this mark and the type in its first byte.
constexpr std::uint64_t kMessageOfType = 1 << 16;

// Kinds below 65536 are compared with the whole packet code. For the others the cast keeps just
// the low byte: kind 65541 is 65536 + 5 and matches packets of code 196 whose payload begins with
// 5. An empty payload matches no such kind.
bool isOfKind(const HubPacket& packet, std::uint64_t kind) {
  constexpr std::uint16_t kServiceData = 196;
  if (kind < kMessageOfType) return packet.code == kind;
  return packet.code == kServiceData && packet.payload.starts_with(static_cast<char>(kind));
}

// Rewrites the arguments of messages and message so that the report lookups can serve them: type 5
// becomes kind 65541. The values are taken by copy, so the caller's stay as they are.
Values asMessage(Values values) {
  values[1] = kMessageOfType | script::below(256, number(values[1]));
  return values;
}

// One instance stands behind the commands and expressions, so the packets, the copied blocks and
// the report index carry over from one command to the next. It holds the interpreter, the machine
// and the host by reference, and they have to outlive it.
class ServiceCommands {
 public:
  ServiceCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host)
      : interpreter_(interpreter), machine_(machine), host_(host), client_(host.endpoints) {}

  void command(Arguments& arguments);
  void get(Arguments& arguments);
  void set(Arguments& arguments);
  void transfer(Arguments& arguments);
  void askWithBuffers(const std::string& name, std::uint16_t code, const std::string& input, std::uint32_t room);

  const ServiceClient::Service& service(const std::string& name);
  std::uint64_t count(const Values& values);
  std::uint64_t find(const Values& values);
  std::uint64_t timeOf(const Values& values) { return report(values).time; }

 private:
  using Packet = ServiceClient::Packet;

  const std::vector<std::size_t>& reports(const Values& values);
  const Packet& report(const Values& values);
  void ask(const std::string& name, std::uint16_t code, const std::string& input);
  std::string exchange(const std::string& name, std::uint16_t code, const std::string& input, HubPacket::Kind kind);
  void nameAnswer(const std::string& data);
  std::uint32_t lend(std::uint64_t size);
  std::uint64_t copy(const std::string& bytes);

  script::Interpreter& interpreter_;
  machine::Machine& machine_;
  Host& host_;
  ServiceClient client_;
  // Is told of each block that copy() hands to a script. The blocks from lend() don't go here,
  // because askWithBuffers frees them itself.
  machine::RecentBlocks recent_{host_.memory};

  // For each service and code that a script has asked for: where its reports stand among the packets seen so far.
  struct Reports {
    std::vector<std::size_t> positions;
    // Packets before this position have been examined already. That works only while the client's
    // list grows at its end and keeps its order.
    std::size_t seen = 0;
  };
  std::map<std::pair<std::string, std::uint64_t>, Reports> reports_;
};

std::string asText(const std::vector<std::uint8_t>& bytes) { return {bytes.begin(), bytes.end()}; }

// The key travels as the four bytes of a 32-bit number in the machine's own byte order, so key 200
// becomes c8 00 00 00 on a little-endian host. Higher bits are dropped.
std::string keyOf(Arguments& arguments) {
  const auto key = static_cast<std::uint32_t>(arguments.number());
  return {reinterpret_cast<const char*>(&key), sizeof key};
}

const ServiceClient::Service& ServiceCommands::service(const std::string& name) {
  if (const ServiceClient::Service* found = client_.find(name)) return *found;
  throw Error("the firmware has announced no service " + name);
}

void ServiceCommands::command(Arguments& arguments) {
  const std::string name = arguments.word();
  const auto code = static_cast<std::uint16_t>(arguments.number());
  ask(name, code, asText(arguments.data()));
}

void ServiceCommands::get(Arguments& arguments) {
  const std::string name = arguments.word();
  ask(name, kGetProperty, keyOf(arguments));
}

// The request is the key's four bytes followed by the value. Key and data are read in separate
// statements because reading moves on through the arguments, and C++ doesn't fix the order in
// which the operands of + are evaluated.
void ServiceCommands::set(Arguments& arguments) {
  const std::string name = arguments.word();
  const std::string key = keyOf(arguments);
  ask(name, kSetProperty, key + asText(arguments.data()));
}

void ServiceCommands::transfer(Arguments& arguments) {
  const std::string name = arguments.word();
  const auto code = static_cast<std::uint16_t>(arguments.number());
  const auto room = static_cast<std::uint32_t>(arguments.number());
  askWithBuffers(name, code, asText(arguments.data()), room);
}

void ServiceCommands::ask(const std::string& name, std::uint16_t code, const std::string& input) {
  nameAnswer(exchange(name, code, input, HubPacket::kRequest));
}

// The request itself holds only a description of two blocks in host memory, one with the input and
// one for the output. Both must stay allocated until the answer has come and its data has been
// copied.
void ServiceCommands::askWithBuffers(const std::string& name, std::uint16_t code, const std::string& input,
                                     std::uint32_t room) {
  // Goes to the service byte for byte: two 8-byte addresses, then two 4-byte sizes, 24 bytes
  // without padding. Reordering or resizing a field changes the request.
  const struct {
    std::uint64_t output;
    std::uint64_t input;
    std::uint32_t outputSize;
    std::uint32_t inputSize;
  } buffers{lend(room), lend(input.size()), room, static_cast<std::uint32_t>(input.size())};
  // The input has to be in place before the request goes out, since the service may read it as
  // soon as the machine runs.
  std::ranges::copy(input, host_.memory.at(buffers.input, input.size()));
  const std::string reply =
      exchange(name, code, {reinterpret_cast<const char*>(&buffers), sizeof buffers}, HubPacket::kBufferRequest);

  // Counted after the status, which exchange() has cut off, and the same offset that outputSize
  // has in the request. If the reply ends right there, length stays 0.
  constexpr std::size_t kLengthInReply = 16;
  std::uint32_t length = 0;
  reply.copy(reinterpret_cast<char*>(&length), sizeof length, kLengthInReply);
  // The length comes from the firmware, so it is checked against the room before that many bytes
  // are read. An answer that fills the buffer exactly is accepted.
  if (length > room) throw Error("the answer is longer than its buffer");
  nameAnswer({reinterpret_cast<const char*>(host_.memory.at(buffers.output, length)), length});
  host_.memory.free(buffers.input);
  host_.memory.free(buffers.output);
}

// The extra byte keeps a size of 0 from asking for an empty block. The sum is made in 64 bits, so
// even the largest 32-bit room doesn't wrap to 0.
std::uint32_t ServiceCommands::lend(std::uint64_t size) {
  const std::uint32_t address = host_.memory.allocate(size + 1, HostMemory::kPageBytes);
  if (!address) throw Error("no memory is left");
  return address;
}

// Names the status, and returns the rest of the answer.
std::string ServiceCommands::exchange(const std::string& name, std::uint16_t code, const std::string& input,
                                      HubPacket::Kind kind) {
  const ServiceClient::Service& to = service(name);
  // Noted before the request is sent, so that the search skips older packets. An earlier answer
  // with the same code and index can't be mistaken for this one.
  const std::size_t earlier = client_.packets().size();
  const std::optional<std::uint16_t> index = client_.request(to, code, input, kind);
  if (!index) throw Error("the service can't take a request now");
  const Packet* answer = nullptr;
  // Searches anew at each call and sets the pointer again, because the vector may move its packets
  // when it grows. The pointer is good only until the client receives more.
  const auto hasAnswered = [&] {
    const auto isAnswer = [&](const Packet& packet) {
      return packet.isFrom(to) && packet.code == (code | kAnswerBit) && packet.index == index;
    };
    const std::vector<Packet>& packets = client_.packets();
    const auto found = std::find_if(packets.begin() + earlier, packets.end(), isAnswer);
    answer = found == packets.end() ? nullptr : &*found;
    return answer != nullptr;
  };
  if (!script::runUntil(machine_, kAnswerLimit, hasAnswered)) throw Error("the request was not answered");

  // A status other than 0 is no error here: it is put in the scope for the script to judge. Only
  // an answer too short to hold the four bytes throws.
  std::uint32_t status;
  if (answer->payload.size() < sizeof status) throw Error("the answer has no status");
  std::memcpy(&status, answer->payload.data(), sizeof status);
  interpreter_.scope.set("status", std::uint64_t{status});
  return answer->payload.substr(sizeof status);
}

// Replaces the length and answer of the command before. Empty data still gets a block, so answer
// is then an address with length 0.
void ServiceCommands::nameAnswer(const std::string& data) {
  interpreter_.scope.set("length", std::uint64_t{data.size()});
  interpreter_.scope.set("answer", copy(data));
}

// Each call makes a new block, so asking twice for the same report gives two addresses. The
// additional byte gives empty data a block too; it isn't written here.
std::uint64_t ServiceCommands::copy(const std::string& bytes) {
  const std::uint32_t address = host_.memory.allocate(bytes.size() + 1);
  if (!address) throw Error("no memory is left");
  std::ranges::copy(bytes, host_.memory.at(address, bytes.size() + 1));
  recent_.adopt(address);
  return address;
}

const std::vector<std::size_t>& ServiceCommands::reports(const Values& values) {
  // Looked up before the index is touched, so an unknown service throws without leaving an entry
  // in the map.
  const ServiceClient::Service& from = service(script::text(values[0]));
  const std::uint64_t code = number(values[1]);
  Reports& found = reports_[{script::text(values[0]), code}];
  // Only packets that came since the last lookup of this service and kind are tested: with 40 seen
  // and 43 there, positions 40 to 42.
  for (const std::vector<Packet>& packets = client_.packets(); found.seen < packets.size(); ++found.seen)
    if (packets[found.seen].isFrom(from) && isOfKind(packets[found.seen], code)) found.positions.push_back(found.seen);
  return found.positions;
}

std::uint64_t ServiceCommands::count(const Values& values) { return reports(values).size(); }

const ServiceClient::Packet& ServiceCommands::report(const Values& values) {
  const std::vector<std::size_t>& all = reports(values);
  // With no reports the subtraction wraps to the largest 64-bit number, which fails the check
  // below and so ends in the error.
  const std::uint64_t index = values.size() > 2 ? number(values[2]) : all.size() - 1;
  if (index < all.size()) return client_.packets()[all[index]];
  throw Error("there are " + std::to_string(all.size()) + " such reports");
}

std::uint64_t ServiceCommands::find(const Values& values) { return copy(report(values).payload); }

}  // namespace

// Searches by hand because the endpoints' own operator[] would throw std::out_of_range for an
// unknown name, not a script's Error.
ServiceEndpoint& endpoint(Host& host, const std::string& name) {
  for (auto& [known, found] : host.endpoints)
    if (known == name) return found;
  throw Error("the host has no endpoint " + name);
}

AskService addServiceCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  // The closures below copy this pointer, which keeps the object alive for as long as any of them
  // exists.
  auto commands = std::make_shared<ServiceCommands>(interpreter, machine, host);
  interpreter.add({"command", "SERVICE CODE [DATA...]",
                   "Sends a service a command and waits for the answer: its status, and the address and length of its "
                   "data, are then named status, answer and length. A refusal doesn't end the script: see print "
                   "hex(status). sensfirm/Vnx/app/ServiceTable.cpp lists the services, and VnxCommand.h in "
                   "sensfirm/Vnx/service/ the codes that they share.",
                   [=](Arguments& arguments) { commands->command(arguments); }});
  interpreter.add({"transfer", "SERVICE CODE ROOM [DATA...]",
                   "As command, with the data and so much room for the answer in the host's memory.",
                   [=](Arguments& arguments) { commands->transfer(arguments); }});
  // Goes straight to the endpoint, past the ServiceClient, so status, answer and length stay as
  // they were. The capture by reference reaches the caller's host, not a local of this function.
  interpreter.add({"request", "ENDPOINT KEY DATA...", "Writes whatever data into the request ring and doesn't wait.",
                   [&](Arguments& arguments) {
                     ServiceEndpoint& to = endpoint(host, arguments.word());
                     const auto key = static_cast<std::uint32_t>(arguments.number());
                     if (!to.request(key, asText(arguments.data()))) throw Error("the ring has no room");
                   }});
  interpreter.add(
      {"get", "SERVICE KEY",
       "As command, reads a property. sensfirm/Vnx/sensor/SensorProperty.h lists those of all sensors; others are "
       "in a service's getProperty().",
       [=](Arguments& arguments) { commands->get(arguments); }});
  interpreter.add({"set", "SERVICE KEY DATA...", "As command, writes a property.",
                   [=](Arguments& arguments) { commands->set(arguments); }});

  script::Scope& scope = interpreter.scope;
  // Lets scripts compare status with a name, as in status == BUSY.
  for (const auto& [name, status] : kStatuses) scope.set(name, status);
  scope.add({"id", "SERVICE", "The service's number, by which others refer to it.",
             [=](const Values& values) { return std::uint64_t{commands->service(script::text(values[0])).id}; }});
  scope.add({"reports", "SERVICE CODE", "How many reports of this code the service has sent.",
             [=](const Values& values) { return commands->count(values); }});
  scope.add({"report", "SERVICE CODE [INDEX]", "The address of a report's data; the last one's without an index.",
             [=](const Values& values) { return commands->find(values); }});
  scope.add({"messages", "SERVICE TYPE", "How many of its reports of code 196 have begun with this byte.",
             [=](const Values& values) { return commands->count(asMessage(values)); }});
  scope.add({"message", "SERVICE TYPE [INDEX]", "The address of one of those; the last one's without an index.",
             [=](const Values& values) { return commands->find(asMessage(values)); }});
  scope.add({"reporttime", "SERVICE CODE [INDEX]", "The report's own time, in microseconds.",
             [=](const Values& values) { return commands->timeOf(values); }});
  // Holds a copy of the shared pointer too, so the returned function works even if the interpreter
  // drops its commands.
  return std::bind_front(&ServiceCommands::askWithBuffers, commands);
}

}  // namespace senshost
