#pragma once

#include <cstdint>

// When a host command is accepted, and which cameras get it. One without traits is refused before START, accepted in
// every state of its channel that follows, and is for the camera that it names.
enum CommandTrait : std::uint16_t {
  kAnyTime = 1 << 0,      // from power-on, and in every state of the channel
  kBeforeStart = 1 << 1,  // from power-on, if the channel is set up
  kOnlyStreaming = 1 << 2,
  kNeverStreaming = 1 << 3,
  kNeverIgnored = 1 << 4,  // carried out even where ChannelCommandPreprocess() may ignore commands

  kForGroup = 1 << 5,        // for all cameras that run in step
  kForWide = 1 << 6,         // for the wide camera, whichever rear camera it names
  kForStatsMaster = 1 << 7,  // for the wide camera while its statistics serve the others
  kNeedsWhiteBalance = 1 << 8,
  kNeedsFocus = 1 << 9,

  kResets = 1 << 10,  // the channel, whose stream must have stopped: a pause isn't enough

  // What its camera must be able to give now. CDSControllerBase::RefusalOf() answers for a channel.
  kNeedsFrames = 1 << 11,    // a stream that doesn't pause
  kNeedsExposure = 1 << 12,  // free for a series of brackets
  kNeedsFlash = 1 << 13,     // exposure, free for a flash, and white balance, which measure it
  kNeedsRawFrames = 1 << 14  // the host's, in place of the sensor's
};

bool Has(std::uint16_t code, CommandTrait trait);
