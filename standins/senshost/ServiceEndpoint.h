#pragma once

#include <deque>
#include <string>
#include <vector>

#include "standins/machine/SharedMemory.h"
#include "standins/senshost/HostMessages.h"
#include "standins/senshost/SharedRing.h"

namespace senshost {

// The host's side of an endpoint of the firmware's services. It gives the memory that the firmware asks for, and reads
// the reports whenever it is told of some.
class ServiceEndpoint {
 public:
  ServiceEndpoint(HostMessages& messages, machine::SharedMemory& memory, std::uint32_t number);
  ServiceEndpoint(const ServiceEndpoint&) = delete;
  ServiceEndpoint& operator=(const ServiceEndpoint&) = delete;

  bool request(std::uint32_t key, std::string bytes);  // false when the ring is full, or not there yet
  void suspend();                                      // the host no longer listens
  void resume();
  void neglect(bool on);  // reports are read when it is over, if the firmware has told of some

  void readReports();

  bool asleep = false;                     // the firmware has taken note of suspend()
  std::deque<SharedRing::Record> reports;  // take them from here
  std::deque<SharedRing::Record> history;  // filled by readReports
  std::vector<std::uint32_t> wakes;        // what woke the host
  std::vector<std::uint8_t> heard;         // types of all messages
  std::function<void(const std::string& text)> onComplaint;

 private:
  void send(std::uint8_t type, std::uint64_t payload = 0);
  void handle(std::uint64_t message);
  SharedRing place(std::uint64_t message) const;

  HostMessages& messages_;
  machine::SharedMemory& memory_;
  std::uint32_t number_;
  std::uint64_t shared_ = 0;  // address of the rings' memory
  std::uint64_t sharedSize_ = 0;
  SharedRing requestRing_;
  SharedRing reportRing_;
  SharedRing historyRing_;
  bool isNeglected_ = false;
  bool hasNews_ = false;  // told of meanwhile
};

}  // namespace senshost
