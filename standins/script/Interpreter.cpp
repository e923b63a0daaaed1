#include "standins/script/Interpreter.h"

#include <algorithm>
#include <istream>
#include <ostream>
#include <sstream>
#include <utility>

namespace script {
namespace {

constexpr char kLanguage[] =
    R"(A script has one command per line; # begins a comment. Words are separated by spaces, outside quotes and parentheses.

Values are numbers (12, 0x1f, 0b101, 1_000), times (10us, 5ms, 2s: numbers of microseconds), names, function calls,
characters packed into a number ('MISC', the first one highest) and texts ("a\n\0\x1b"). Between numbers stand
| ^ & << >> + - * / % and before them - ~. An expression is one word: spaces may stand only inside its parentheses.

CONDITION is VALUE == VALUE, or with != < <= > >= between numbers or texts, and contains or lacks between texts.
DATA is any number of values. Numbers take 4 bytes until u8, u16, u32 or u64 changes that for those that follow. A text
is its characters. hex "00 1f" gives these bytes and zeros 12 so many zeros.
)";

// Splits at spaces, except within quotes and parentheses.
std::vector<std::string> split(const std::string& line) {
  std::vector<std::string> words;
  std::string word;
  char quote = 0;
  int open = 0;
  for (std::size_t i = 0; i < line.size(); ++i) {
    const char c = line[i];
    if (!quote && c == '#') break;
    if (!quote && open <= 0 && std::isspace(c)) {
      if (!word.empty()) words.push_back(std::exchange(word, {}));
      continue;
    }
    word += c;
    if (quote && c == '\\' && i + 1 < line.size()) word += line[++i];
    if (quote ? c == quote : c == '"' || c == '\'') quote = quote ? 0 : c;
    if (!quote) open += (c == '(') - (c == ')');
  }
  if (quote) throw Error("a quote is not closed");
  if (open) throw Error("the parentheses do not match");
  if (!word.empty()) words.push_back(word);
  return words;
}

using Row = std::pair<std::string, std::string>;

void printRows(std::ostream& out, const std::string& title, const std::vector<Row>& rows) {
  constexpr std::size_t kWidth = 100;
  if (!rows.empty()) out << "\n" << title << "\n";
  for (const auto& [name, help] : rows) {
    out << "  " << name;
    std::istringstream words(help);
    std::size_t column = kWidth;
    for (std::string word; words >> word; column += word.size() + 1) {
      const bool full = column + word.size() >= kWidth;
      if (full) column = 0;
      out << (full ? "\n      " : " ") << word;
    }
    out << "\n";
  }
}

}  // namespace

Interpreter::Interpreter(std::ostream& out) : transcript(out) {
  add({"repeat", "TIMES [NAME]", "Runs the lines up to the matching end so many times; NAME counts from 0.",
       [this](Arguments& arguments) { repeat(arguments); }});
  add({"end", "", "Ends the lines of a repeat.", [this](Arguments&) { endTurn(); }});
}

void Interpreter::run(std::istream& script, const std::string& name) {
  try {
    load(script);
    for (next_ = 0; next_ < lines_.size();) {
      const Line& line = lines_[next_++];
      lineNumber_ = line.number;
      execute(line);
    }
  } catch (const std::exception& error) {
    const std::string reason = failure_.empty() ? error.what() : failure_;
    throw Error(name + ":" + std::to_string(lineNumber_) + ": " + reason);
  }
}

// Mistakes in spelling and nesting are found before anything runs.
void Interpreter::load(std::istream& script) {
  lines_.clear();
  loops_.clear();
  failure_.clear();
  std::vector<std::size_t> open;
  std::string text;
  for (lineNumber_ = 1; std::getline(script, text); ++lineNumber_) {
    Line line{lineNumber_, split(text), 0};
    if (line.words.empty()) continue;
    const std::string& name = command(line.words.front()).name;
    if (name == "repeat") open.push_back(lines_.size());
    if (name == "end") {
      if (open.empty()) throw Error("this end has no repeat");
      line.partner = open.back();
      lines_[open.back()].partner = lines_.size();
      open.pop_back();
    }
    lines_.push_back(std::move(line));
  }
  if (script.bad()) throw Error("cannot be read");
  if (open.empty()) return;
  lineNumber_ = lines_[open.back()].number;
  throw Error("this repeat has no end");
}

void Interpreter::execute(const Line& line) {
  const Command& found = command(line.words.front());
  const std::vector<std::string> words(line.words.begin() + 1, line.words.end());
  Arguments arguments(words, scope);
  found.run(arguments);
  if (!failure_.empty()) throw Error(failure_);
  if (!arguments.empty()) throw Error("'" + arguments.word() + "' is more than " + found.name + " takes");
}

const Command& Interpreter::command(const std::string& name) const {
  const auto found = std::ranges::find(commands_, name, &Command::name);
  if (found == commands_.end()) throw Error("there is no command " + name);
  return *found;
}

void Interpreter::fail(const std::string& text) {
  if (failure_.empty()) failure_ = text;
}

void Interpreter::repeat(Arguments& arguments) {
  const std::uint64_t turns = arguments.number();
  const std::string counter = arguments.empty() ? "" : arguments.name();
  if (turns == 0) {
    next_ = lines_[next_ - 1].partner + 1;
    return;
  }
  loops_.push_back({turns, 0, counter});
  if (!counter.empty()) scope.set(counter, std::uint64_t{0});
}

void Interpreter::endTurn() {
  Loop& loop = loops_.back();
  if (++loop.turn == loop.turns) {
    loops_.pop_back();
    return;
  }
  if (!loop.counter.empty()) scope.set(loop.counter, loop.turn);
  next_ = lines_[next_ - 1].partner + 1;
}

void Interpreter::printHelp(std::ostream& out) const {
  std::vector<Row> rows;
  out << kLanguage;
  for (const Command& row : commands_)
    rows.emplace_back(row.name + (row.arguments.empty() ? "" : " " + row.arguments), row.help);
  printRows(out, "Commands", rows);
  rows.clear();
  for (const Function& row : scope.functions()) rows.emplace_back(row.usage(), row.help);
  printRows(out, "Functions", rows);
  rows.clear();
  for (const auto& [name, value] : scope.values()) rows.emplace_back(name, show(value));
  printRows(out, "Names", rows);
}

}  // namespace script
