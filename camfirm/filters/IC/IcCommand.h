#pragma once

#include <cstdint>
#include <type_traits>

#include "camfirm/bases/CaptureCommands.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"

// A row of the capture filter's command tables, built from a lambda without captures:
//
//   ic::Immediate([](CAutoFocusDevice& focus, const ICCmd::FocusStepSizeSet& c) { focus.StepSizeSet(c.value); })
//
// The second parameter is the command, which gives the row its code. A command that is taken by non-const reference
// goes back to its sender with the handler's changes. The first parameter is the filter or one of its devices, and the
// command does nothing if that device is absent.
struct IcCommand {
  enum eKind {
    kImmediate,  // Runs when it arrives, in every state.
    kQueued,     // Runs at a frame boundary; its sender has gone on by then.
  };

  std::int32_t code;
  eKind kind;
  void (*run)(CImageCaptureTq6& filter, void* data);
};

namespace ic {

template <class Target>
Target* TargetOf(CImageCaptureTq6& filter) {
  if constexpr (std::is_same_v<Target, CImageCaptureTq6>) return &filter;
  if constexpr (std::is_same_v<Target, CImageSensor>) return filter.Devices().sensor;
  if constexpr (std::is_same_v<Target, CAutoFocusDevice>) return filter.Devices().focus;
  if constexpr (std::is_same_v<Target, COisDevice>) return filter.Devices().ois;
  if constexpr (std::is_same_v<Target, CStrobeDriver>) return filter.Devices().strobe;
}

// `Block` is CChannelCmd, or CFilterCmd for a command without a channel.
template <class Block, class Handler, class Target, class Command>
constexpr IcCommand Row(IcCommand::eKind kind, void (Handler::*)(Target&, Command&) const) {
  return {Command::kCode, kind, [](CImageCaptureTq6& filter, void* data) {
            Target* target = TargetOf<Target>(filter);
            if (!target) return;
            const Block block(data);
            auto command = block.template Get<std::remove_const_t<Command>>();
            Handler{}(*target, command);
            if constexpr (!std::is_const_v<Command>) block.Reply(command);
          }};
}

template <class Block = CChannelCmd, class Handler>
constexpr IcCommand Immediate(Handler) {
  return Row<Block>(IcCommand::kImmediate, &Handler::operator());
}

template <class Handler>
constexpr IcCommand Queued(Handler) {
  return Row<CChannelCmd>(IcCommand::kQueued, &Handler::operator());
}

// A command that is accepted and has no effect.
constexpr IcCommand Ignored(std::int32_t code, IcCommand::eKind kind = IcCommand::kImmediate) {
  return {code, kind, [](CImageCaptureTq6&, void*) {}};
}

}  // namespace ic
