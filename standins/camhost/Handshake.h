#pragma once

#include <map>
#include <vector>

#include "standins/camhost/HostChannels.h"
#include "standins/camhost/LogBufferReader.h"

namespace camhost {

// The host's part in the firmware's start, in three steps. Once started, each is taken as soon as the firmware is ready
// for it; a script may take them one by one instead.
class Handshake {
 public:
  Handshake(machine::Machine& machine, HostPort& port, SharedWindow& window, HostChannels& channels,
            LogBufferReader& logBuffer);

  std::map<std::size_t, std::uint32_t> words;  // of the boot information, where they differ from the usual ones
  std::vector<std::uint32_t> arguments;

  void start();
  bool done() const { return next_ == Done && !port_.shared(kHostReady); }
  void reset();  // the firmware starts from the beginning

  void giveInformation();
  void openChannels();
  void finish();

 private:
  static constexpr unsigned kAddress = 0;  // shared registers
  static constexpr unsigned kTableSize = 1;
  static constexpr unsigned kHostReady = 3;  // holds the wanted extra heap before
  static constexpr unsigned kReady = 7;
  enum Step { Information, Channels, Ready, Done };

  void firmwareIsReady();
  std::vector<std::uint32_t> information();

  machine::Machine& machine_;
  HostPort& port_;
  SharedWindow& window_;
  HostChannels& channels_;
  LogBufferReader& logBuffer_;
  bool started_ = false;
  Step next_ = Information;
};

}  // namespace camhost
