#pragma once

#include "standins/rtxc/Rtxc.h"

namespace rtxc {

// Takes a message that nobody has received out of its mailbox; any other stays as it is.
void withdraw(RTXCMSG& message);

}  // namespace rtxc
