#pragma once

struct EndpointRunLoopEventSource;

// Lets endpoints of different run loops handle their messages one after the other.
namespace MessageTurns {

bool begin(EndpointRunLoopEventSource* source);  // false: it is signalled again when it may
void end();

}  // namespace MessageTurns
