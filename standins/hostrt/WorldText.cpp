/*
 * Turns a text into changes of a world, line by line. applyLine finds the command by the first
 * word and hands the rest of the line, as a stream, to its function, which reads its arguments in
 * order and answers false if they make no sense. Edits of dictionaries are parsed into a Change, a
 * function from the old value to the new, which is applied at once or put around a stream's own
 * function. Lines before a bad one keep their effect.
 */
#include "standins/hostrt/WorldText.h"

#include <algorithm>
#include <functional>
#include <sstream>

#include "standins/hostrt/Parse.h"
#include "standins/hostrt/tavrosk/VexpaKeys.h"

namespace hostrt {
namespace {

using Change = std::function<Value(const Value&)>;

std::string readRest(std::istream& words) {
  std::string rest;
  std::getline(words >> std::ws, rest);
  // Trims the end, including the \r of Windows line ends, but keeps inner blanks, as names may
  // hold them. If nothing but blanks is left, npos + 1 is 0 and the result is empty.
  return rest.substr(0, rest.find_last_not_of(" \t\r") + 1);
}

std::optional<std::uint64_t> readCount(std::istream& words) {
  std::string word;
  words >> word;
  const Value number = readNumber(word);
  // A u64 of 2^63 or more also looks negative to asInt and is turned down.
  if (number.isNone() || number.asInt() < 0) return {};
  return number.asUInt();
}

std::shared_ptr<TvkVexpaCaptureStream> readStream(const World& world, std::istream& words) {
  std::string port;
  words >> port;
  return world.stream(port);
}

// Answers a changed copy, since values are immutable. None as the value removes the key, a known
// key keeps its place, and a new one goes to the end.
Value with(const Value& dict, const std::string& key, const Value& value) {
  Value::Dict entries = dict.entries();
  const auto entry = std::find_if(entries.begin(), entries.end(), [&](const auto& e) { return e.first == key; });
  if (value.isNone()) {
    if (entry != entries.end()) entries.erase(entry);
  } else if (entry == entries.end()) {
    entries.emplace_back(key, value);
  } else {
    entry->second = value;
  }
  return Value::dict(std::move(entries));
}

// "none", or entries KEY=VALUE. Null if it is neither.
Change readChange(std::istream& words) {
  Value::Dict changes;
  std::string word;
  while (words >> word) {
    // Wherever it stands, this word drops the whole dictionary: entries before it are discarded
    // and words after it aren't read.
    if (word == "none") return [](const Value&) { return Value(); };
    const std::size_t equals = word.find('=');
    if (equals == std::string::npos) return {};
    const std::string text = word.substr(equals + 1);
    const Value number = readNumber(text);
    // KEY=none stays none, which tells with to remove the entry. Other text that isn't a number
    // becomes a string.
    changes.emplace_back(word.substr(0, equals), number.isNone() && text != "none" ? Value(text) : number);
  }
  if (changes.empty()) return {};
  // Holds its own copy of the changes, because it can be called long after the line was read. They
  // apply in order, so the last of several for one key wins.
  return [changes](Value dict) {
    for (const auto& [key, value] : changes) dict = with(dict, key, value);
    return dict;
  };
}

bool refuse(World& world, std::istream& words) {
  // The text has to match what admit is given exactly, inner blanks included.
  const std::string call = readRest(words);
  world.refuse(call);
  return !call.empty();
}

bool remove(World& world, std::istream& words) { return world.remove(readRest(words)); }

bool addGroup(World& world, std::istream& words) {
  TvkVexpaCaptureStreams members;
  // Skipping blanks before the test for the end keeps a trailing blank from being read as one more
  // port without a name.
  while (!(words >> std::ws).eof()) {
    members.push_back(readStream(world, words));
    if (!members.back()) return false;
  }
  if (members.empty()) return false;
  world.groups.insert(world.groups.begin(), std::make_shared<TvkVexpaCaptureSynchronizedStreamsGroup>(members));
  return true;
}

bool changeStatus(World& world, std::istream& words) {
  const auto stream = readStream(world, words);
  const Change change = readChange(words);
  if (!stream || !change) return false;
  // Wraps the function that was there, so several lines for one camera add up, the later one
  // working on the result of the earlier.
  stream->status = [change, before = stream->status](std::int64_t frames) { return change(before(frames)); };
  return true;
}

bool changeErrors(World& world, std::istream& words) {
  const auto stream = readStream(world, words);
  const Change change = readChange(words);
  if (!stream || !change) return false;
  // Applied once, to the counters as they stand, since these are stored and not computed.
  stream->store(kVexpaCaptureStreamProperty_ErrorCounters,
                change(stream->read(kVexpaCaptureStreamProperty_ErrorCounters)));
  return true;
}

bool changeFrames(World& world, std::istream& words) {
  const auto stream = readStream(world, words);
  const auto first = readCount(words);
  const Change change = readChange(words);
  if (!stream || !first || !change) return false;
  stream->metadata = [change, first = *first, before = stream->metadata](std::int64_t frame) {
    // With N = 5, frame 4 is left as it was and frame 5 is the first to change. A second line with
    // N = 10 wraps this one, so frame 12 gets both changes.
    return static_cast<std::uint64_t>(frame) < first ? before(frame) : change(before(frame));
  };
  return true;
}

bool setCount(World& world, std::istream& words) {
  std::string count;
  words >> count;
  const Value number = readNumber(count);
  // The name comes last on the line and takes all that remains, so the number has to be read
  // first.
  World::Counter* counter = world.counter(readRest(words));
  if (!counter || (number.isNone() && count != "none")) return false;
  counter->count = number;
  return true;
}

bool setRise(World& world, std::istream& words) {
  const auto rise = readCount(words);
  World::Counter* counter = world.counter(readRest(words));
  if (!rise || !counter) return false;
  counter->rise = *rise;
  return true;
}

bool setModules(World& world, std::istream& words) {
  const auto count = readCount(words);
  // Checked before anything is cleared, so a bad number leaves the modules as they were.
  if (!count || *count > 16) return false;
  world.modules.clear();
  while (world.modules.size() < *count) world.modules.push_back(std::make_shared<TvkQuarnHIDDeviceInterface>());
  return true;
}

bool addInput(World& world, std::istream& words) {
  const std::string text = readRest(words);
  const auto report = text == "error" ? TvkQuarnHIDDeviceInterface::Report() : readHexBytes(text);
  // An empty report is what "input error" puts in, so hex without any bytes is turned down rather
  // than taken for it.
  if (!report || (report->empty() && text != "error")) return false;
  // Reaches only the modules that exist now. A later "modules" line replaces them and drops these
  // reports, so it belongs before "input".
  for (const auto& module : world.modules) module->firstInputs.push_back(*report);
  return true;
}

bool setDisplay(World& world, std::istream& words) {
  const std::string state = readRest(words);
  world.displayIsOn = state == "on";
  return state == "on" || state == "off";
}

// Each function gets the stream just behind the command's name. A command added here needs its
// line in kWorldHelp too.
constexpr struct {
  const char* name;
  bool (*apply)(World& world, std::istream& words);
} kCommands[] = {
    {"refuse", refuse},       {"absent", remove},      {"group", addGroup},     {"status", changeStatus},
    {"errors", changeErrors}, {"frame", changeFrames}, {"count", setCount},     {"rise", setRise},
    {"modules", setModules},  {"input", addInput},     {"display", setDisplay},
};

bool applyLine(World& world, const std::string& line) {
  std::istringstream words(line);
  std::string name;
  // Blank lines and comments count as understood, or describeWorld would stop at them.
  if (!(words >> name) || name[0] == '#') return true;
  for (const auto& command : kCommands) {
    if (name == command.name) return command.apply(world, words);
  }
  return false;
}

}  // namespace

const char kWorldHelp[] =
    R"(A file for --world describes what differs from hardware that is all there and well, one thing on each line:

refuse OBJECT ACTION       this fails. Objects are cameras (by their ports), device, group, capture, counters, display, hid
                           and Mivra; --calls shows what is asked of them: "refuse FrontFacingCamera start"
absent NAME                there is no such camera or counter
group PORT...              one more group of cameras, found before the others; the first camera is its master
status PORT KEY=VALUE...   Offset and FrameCount, as the device reports them of a camera in a group
errors PORT KEY=VALUE...   error counters of a camera: I2CErrorCount=1
frame PORT N KEY=VALUE...  metadata of a camera's frames from the Nth on: InfraredLightSource=0
count N NAME               where a counter stands
rise N NAME                how much it rises when a camera starts
modules N                  how many Mivra modules there are
input HEX                  a report that they send before their images, with its identifier; "input error" breaks them
display off

"none" in place of a value leaves the entry out, in place of all entries everything. Lines with # are comments.
)";

bool describeWorld(World& world, const std::string& text, Error* error) {
  std::istringstream lines(text);
  std::string line;
  while (std::getline(lines, line)) {
    if (applyLine(world, line)) continue;
    if (error) *error = {"hostrt", 3, "can't make sense of \"" + line + "\"", nullptr};
    return false;
  }
  return true;
}

}  // namespace hostrt
