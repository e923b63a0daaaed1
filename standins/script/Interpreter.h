#pragma once

#include <functional>
#include <iosfwd>
#include <string>
#include <vector>

#include "standins/script/Arguments.h"

namespace script {

struct Command {
  std::string name;
  std::string arguments;  // as the help text shows them
  std::string help;
  std::function<void(Arguments&)> run;
};

// Runs a text of one command per line. What commands print is the run's transcript.
class Interpreter {
 public:
  explicit Interpreter(std::ostream& transcript);
  Interpreter(const Interpreter&) = delete;
  Interpreter& operator=(const Interpreter&) = delete;

  Scope scope;
  std::ostream& transcript;

  void add(Command command) { commands_.push_back(std::move(command)); }

  // Throws an Error that begins with the name and the line.
  void run(std::istream& script, const std::string& name);

  // Ends the script after the current command: for faults found inside the firmware's calls, where nothing may throw.
  void fail(const std::string& text);

  void printHelp(std::ostream& out) const;

 private:
  struct Line {
    std::string place;  // "file:number"
    std::vector<std::string> words;
    // Links the lines of a block: `repeat`, `if` and `else` name the next one, and `end` the one before it.
    std::size_t partner;
  };
  struct Loop {
    std::uint64_t turns;
    std::uint64_t turn;
    std::string counter;
  };

  void load(std::istream& script, const std::string& name, unsigned depth);
  void include(const std::vector<std::string>& words, const std::string& from, unsigned depth);
  void execute(const Line& line);
  const Command& command(const std::string& name) const;
  void repeat(Arguments& arguments);
  void endBlock();
  void skipBlock() { next_ = lines_[next_ - 1].partner + 1; }

  std::vector<Command> commands_;
  std::vector<Line> lines_;
  std::size_t next_ = 0;
  std::string place_;  // of the line that is being loaded or run
  std::vector<Loop> loops_;
  std::string failure_;
};

}  // namespace script
