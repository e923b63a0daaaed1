/*
 * Gives scripts commands to create links under names, send packets over them and look at what has
 * come back. All of them share one table of links, and each lookup first moves new messages out of
 * the link's ring into its list. Scripts can thus ask for any earlier message by its index.
 */
#include "standins/senshost/LinkCommands.h"

#include <map>
#include <memory>
#include <vector>

#include "standins/script/CoreCommands.h"
#include "standins/senshost/LinkPeer.h"
#include "standins/senshost/SerialCommands.h"

namespace senshost {
namespace {

using script::Arguments;
using script::Error;
using script::number;
using script::Values;

struct Link {
  LinkPeer peer;
  std::vector<std::string> messages;  // all that came so far, with a packet each
};

class Links {
 public:
  // A name that is already there keeps its first link, since insert doesn't replace.
  void add(const std::string& name, LinkPeer peer) { links_.insert({name, {std::move(peer), {}}}); }

  Link& find(const std::string& name) {
    const auto found = links_.find(name);
    if (found == links_.end()) throw Error("there is no link " + name);
    // Collects here rather than on a timer, so every command sees all that has arrived by the time
    // it runs.
    Link& link = found->second;
    while (auto message = link.peer.receiveMessage()) link.messages.push_back(std::move(*message));
    return link;
  }

  // The reference points into the link's list, which a later lookup may move, so callers use or
  // copy it at once.
  const std::string& message(const Values& values) {
    const std::vector<std::string>& all = find(script::text(values[0])).messages;
    // Indices start at 0. With no messages the default wraps around to the largest number, which
    // the check below refuses.
    const std::uint64_t index = values.size() > 1 ? number(values[1]) : all.size() - 1;
    if (index >= all.size()) throw Error("there are " + std::to_string(all.size()) + " packets");
    return all[index];
  }

  // Takes the message's first packet; at() throws std::out_of_range if the message is too short
  // for one.
  HubPacket packet(const Values& values) { return HubPacket::decode(message(values)).at(0); }

 private:
  std::map<std::string, Link> links_;
};

}  // namespace

void addLinkCommands(script::Interpreter& interpreter, Host& host) {
  // The commands outlive this function, so each keeps a share of the table. The host is only
  // referred to and must outlive them.
  auto links = std::make_shared<Links>();
  interpreter.add({"link", "NAME DOORBELL LINE",
                   "Puts another processor at the end of a link, with the register that wakes it and the interrupt "
                   "line that it raises.",
                   [=, &host](Arguments& arguments) {
                     // Arguments are taken in statements of their own, because C++ doesn't fix the
                     // order in which a call's arguments are evaluated.
                     const std::string name = arguments.word();
                     const std::uint64_t doorbell = arguments.number();
                     // Checked here, before it becomes the identifier of an interrupt source,
                     // where a number out of range would abort.
                     const std::uint64_t line = script::below(InterruptController::kLines, arguments.number());
                     links->add(name, LinkPeer(host, doorbell, static_cast<unsigned>(line)));
                   }});
  interpreter.add({"send", "LINK KIND CODE INDEX [DATA...]", "That processor sends the firmware a packet.",
                   [=](Arguments& arguments) {
                     LinkPeer& peer = links->find(arguments.word()).peer;
                     HubPacket packet{};
                     // Given as a number of the enumeration, 1 for a request. Encoding keeps its
                     // low four bits, and the casts below keep the low 16 of code and index.
                     packet.kind = static_cast<HubPacket::Kind>(arguments.number());
                     packet.code = static_cast<std::uint16_t>(arguments.number());
                     packet.index = static_cast<std::uint16_t>(arguments.number());
                     const std::vector<std::uint8_t> data = arguments.data();
                     packet.payload.assign(data.begin(), data.end());
                     // Nothing was sent in this case and no interrupt was raised, so a script may
                     // try again once the firmware has read some.
                     if (!peer.send(packet)) throw Error("the ring has no room");
                   }});

  script::Scope& scope = interpreter.scope;
  scope.add({"place", "LINK TYPE", "What the host tells the firmware about the link: where it is.",
             [=](const Values& values) {
               // Made afresh from the type given, which the link doesn't keep.
               return links->find(script::text(values[0])).peer.place(static_cast<std::uint32_t>(number(values[1])));
             }});
  scope.add({"packets", "LINK", "How many packets that processor has got.", [=](const Values& values) {
               // Messages are never dropped from the list, so the number only grows, and a script
               // can wait for it to do so.
               return std::uint64_t{links->find(script::text(values[0])).messages.size()};
             }});
  scope.add({"packet", "LINK [INDEX]", "The data of one of them; the last one's without an index.",
             [=](const Values& values) { return links->packet(values).payload; }});
  scope.add({"packetcode", "LINK [INDEX]", "Its code.",
             [=](const Values& values) { return std::uint64_t{links->packet(values).code}; }});
  // Unlike the packet function, this one keeps the prefix and the header.
  scope.add({"rawpacket", "LINK [INDEX]", "All that stands in the link's ring for it, to be sent on by another script.",
             [=](const Values& values) { return links->message(values); }});
  addSerialCommands(interpreter, host);
}

}  // namespace senshost
