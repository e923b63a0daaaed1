/*
 * Turns script commands into motion of the rigid body. The motion commands only append segments to
 * the body's queue, and play lets the machine run for as long as that queue lasts. The fault
 * commands take effect on the body's settings at once, and attitude and down read its present
 * orientation. All the lambdas refer to the body, and play to the machine, so both must outlive
 * the commands.
 */
#include "standins/senshost/BodyCommands.h"

#include <algorithm>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>
#include <utility>

#include "standins/script/CoreCommands.h"

namespace senshost {
namespace {

using script::Arguments;
using script::Error;
using script::Values;

// The cast comes before the division, so that fractions of a second survive.
double seconds(Arguments& arguments) {
  return static_cast<double>(script::ticks(arguments.number())) / machine::Clock::kHz;
}

// Braces guarantee evaluation from left to right, so the arguments are read as x, y, z.
// Parentheses would not.
Vector vector(Arguments& arguments) { return {arguments.real(), arguments.real(), arguments.real()}; }

// A row holds until the next one's time. Lines that don't start with a number are headings or comments. Some programs
// write each field in quotes.
void addTrace(RigidBody& body, const std::string& name) {
  std::ifstream file(name);
  if (!file) throw Error("can't read " + name);
  std::optional<RigidBody::Reading> previous;
  double previousTime = 0;
  bool moves = false;
  for (std::string line; std::getline(file, line);) {
    // With quotes gone and commas as spaces, the stream can read the fields as plain numbers:
    // "0.5","2" becomes 0.5 2.
    std::erase(line, '"');
    std::ranges::replace(line, ',', ' ');
    std::istringstream row(line);
    double time;
    if (!(row >> time)) continue;
    RigidBody::Reading reading;
    // A stream that has failed stays failed, so one test after the loop finds a field missing
    // anywhere in the row.
    for (Vector* v : {&reading.acceleration, &reading.rate, &reading.field}) row >> v->x >> v->y >> v->z;
    if (!row || (previous && time <= previousTime))
      throw Error(name + " has a short row, or one that is out of order: " + line);
    // For the first row this is no duration, and it goes unused; the call matters there because it
    // stores the time.
    const double duration = time - std::exchange(previousTime, time);
    if (previous) {
      // A row becomes a segment only when the next one tells how long it lasted. Rows at 0 s and
      // 0.02 s with a rate of 50 degrees per second give a turn of 1 degree. The last row only
      // ends the one before it.
      body.add({.seconds = duration, .turn = previous->rate * duration, .recorded = previous});
      moves = true;
    }
    previous = reading;
  }
  if (!moves) throw Error(name + " has no two rows of ten numbers");
}

void addSegments(script::Interpreter& interpreter, RigidBody& body) {
  interpreter.add({"rest", "TIME",
                   "The device holds still. Like the next four, this only joins the queue of what the device will do.",
                   [&](Arguments& arguments) { body.add({.seconds = seconds(arguments)}); }});
  interpreter.add(
      {"turn", "TIME X Y Z", "It turns evenly by these degrees about its own axes; at once if the time is 0.",
       [&](Arguments& arguments) { body.add({.seconds = seconds(arguments), .turn = vector(arguments)}); }});
  interpreter.add({"lift", "TIME DEGREES METRES",
                   "A hand raises it and tips its top up, or with negative numbers lowers it.",
                   [&](Arguments& arguments) {
                     // Members in braces are initialized in order, so the degrees are read before
                     // the metres. The turn is about the x axis alone.
                     body.add({.seconds = seconds(arguments),
                               .turn = {arguments.real(), 0, 0},
                               .rise = arguments.real(),
                               .eased = true});
                   }});
  interpreter.add({"walk", "STEPS CADENCE BOUNCE [METRES]",
                   "It is carried for so many steps, at so many a second, and climbs so far. A walk bounces with about "
                   "0.3 g, and a run with 1.",
                   [&](Arguments& arguments) {
                     const auto steps = static_cast<unsigned>(arguments.number());
                     const double cadence = arguments.real();
                     const double bounce = arguments.real();
                     // Put this way the test also refuses a NaN, which "cadence <= 0" would let
                     // through.
                     if (!(cadence > 0)) throw Error("the cadence must be positive");
                     body.add(RigidBody::gait(steps, cadence, bounce, arguments.empty() ? 0 : arguments.real()));
                   }});
  interpreter.add(
      {"trace", "\"FILE\"",
       "It feels what a CSV file has recorded: seconds, then three numbers each of acceleration in g, of "
       "rate in degrees per second, and of field in microtesla. At rest acceleration points down: a device on "
       "its back reads -1 along z. Where a recording has +1 there, change the sign of all three.",
       [&](Arguments& arguments) { addTrace(body, arguments.text()); }});
}

void addFaults(script::Interpreter& interpreter, RigidBody& body) {
  interpreter.add({"gyrobias", "X Y Z", "What the gyroscope reads at rest, in degrees per second.",
                   [&](Arguments& arguments) { body.faults.gyroBias = vector(arguments); }});
  interpreter.add({"hardiron", "X Y Z", "The device's own field at the compass, in microtesla.",
                   [&](Arguments& arguments) { body.faults.hardIron = vector(arguments); }});
  interpreter.add(
      {"noise", "ACCELERATION RATE FIELD HEIGHT [SEED]",
       "The sensors' standard deviations, in g, degrees per second, microtesla and metres.", [&](Arguments& arguments) {
         RigidBody::Faults& faults = body.faults;
         for (double* each : {&faults.accelNoise, &faults.gyroNoise, &faults.fieldNoise, &faults.heightNoise})
           *each = arguments.real();
         // Without a seed it is 1, so a script gets the same noise on every run.
         body.random.seed(arguments.number(1));
       }});
}

}  // namespace

void addBodyCommands(script::Interpreter& interpreter, machine::Machine& machine, RigidBody& body) {
  addSegments(interpreter, body);
  addFaults(interpreter, body);
  interpreter.add(
      {"play", "", "Lets the firmware run until the device has done all that is in its queue.", [&](Arguments&) {
         // Rounded up to whole microseconds, so that the last segment isn't cut short: 1.2
         // microseconds left become 2. The condition is never true, so only the time ends the run.
         script::runUntil(machine, static_cast<std::uint64_t>(std::ceil(body.secondsLeft() * 1e6)),
                          [] { return false; });
       }});
  interpreter.scope.add({"attitude", "INDEX",
                         "The x, y, z or w of the quaternion that turns the device's axes into north, west and up.",
                         [&](const Values& values) {
                           // Indexes 0 to 2 are the vector part, and 3 is w.
                           const std::uint64_t index = script::below(4, script::number(values[0]));
                           return index == 3 ? body.attitude().w : body.attitude().axis[index];
                         }});
  interpreter.scope.add(
      {"down", "AXIS", "The x, y or z of the direction down, in the device's axes.", [&](const Values& values) {
         // Down is -1 along the world's third axis, which points up; toDevice() expresses it in
         // the device's axes.
         return body.attitude().toDevice({0, 0, -1})[script::below(3, script::number(values[0]))];
       }});
}

}  // namespace senshost
