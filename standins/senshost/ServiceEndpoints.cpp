/*
 * Creates the endpoints with consecutive numbers from 6 in the order of kNames, so misc is 6,
 * accel 7 and log 20. Inserting or moving a name renumbers those after it.
 */
#include "standins/senshost/ServiceEndpoints.h"

namespace senshost {
namespace {

constexpr std::uint32_t kFirstNumber = 6;
constexpr const char* kNames[] = {
    "misc",    "accel", "gyro", "compass",          "pressure",   "aggregate1", "qvma", "devmotion",  "xwq-audio",
    "profile", "prox",  "als",  "xwq-voicetrigger", "aggregate2", "log",        "ttw",  "devmotion6", "devmotion10"};

}  // namespace

ServiceEndpoints::ServiceEndpoints(HostMessages& messages, machine::SharedMemory& memory,
                                   std::function<void(const std::string& text)> onComplaint) {
  std::uint32_t number = kFirstNumber;
  // Built in place, since an endpoint can't be copied and its message handler keeps its address.
  for (const char* name : kNames)
    endpoints_.try_emplace(name, messages, memory, number++).first->second.onComplaint = onComplaint;
}

}  // namespace senshost
