#pragma once

#include <span>
#include <type_traits>

#include "camfirm/bases/CAFilterBase.h"

// The command table of a filter that derives from CAFilterBase. A handler is a function of the filter and the command's
// struct, which also supplies the row's code. If it takes the struct by non-const reference, that is sent back as the
// reply.
struct sFilterCommandRow {
  std::int32_t code;
  CDeferredCommands::Handler handler;
};

template <auto handler>
constexpr sFilterCommandRow Serve() {
  return []<typename Filter, typename Argument>(void (*)(Filter&, Argument)) {
    using Command = std::remove_cvref_t<Argument>;
    return sFilterCommandRow{Command::kCode, [](void* filter, std::uint64_t, std::uint64_t, void* data) {
                               const CFilterCmd block(data);
                               auto command = block.Get<Command>();
                               handler(static_cast<Filter&>(*static_cast<CAFilterBase*>(filter)), command);
                               if constexpr (std::is_same_v<Argument, Command&>) block.Reply(command);
                             }};
  }(handler);
}

// Runs or defers a command; the other arguments are CmdProcessor's. Returns kFailed for a code that has no row.
inline int FilterCommandDispatch(std::span<const sFilterCommandRow> table, CDeferredCommands& queue, std::int32_t code,
                                 std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  for (const sFilterCommandRow& row : table) {
    if (row.code != code) continue;
    queue.Dispatch(CFilterCmd(data).Now(), code, length, replyCapacity, data, row.handler);
    return 0;
  }
  return kFailed;
}
