#include "standins/script/Interpreter.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <ostream>
#include <sstream>
#include <utility>

namespace script {
namespace {

constexpr char kLanguage[] =
    R"(A script has one command per line; # begins a comment. Words are separated by spaces, outside quotes and parentheses.

Values are numbers (12, 0x1f, 0b101, 1_000), real numbers (0.5), times (10us, 5ms, 2s: numbers of microseconds), names,
function calls, characters packed into a number ('MISC', the first one highest) and texts ("a\n\0\x1b"). Between numbers
stand | ^ & << >> + - * / % and before them - ~. Only real numbers have a sign, and one of them makes + - * / and
comparisons real. An expression is one word: spaces may stand only inside its parentheses.

CONDITION is VALUE == VALUE [within TOLERANCE], or with != < <= > >= between numbers or texts, or with contains or lacks
between texts. Several are joined by and and or; and binds more tightly.
DATA is any number of values. Numbers take 4 bytes until u8 u16 u32 u64 f32 or f64 changes that for what follows. A text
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
  add({"if", "CONDITION", "Runs the lines up to the matching else or end only if the condition holds.",
       [this](Arguments& arguments) {
         if (!arguments.condition().holds()) skipBlock();
       }});
  add({"else", "", "Begins the lines that run if the condition does not hold.", [this](Arguments&) { skipBlock(); }});
  add({"end", "", "Ends the lines of a repeat or an if.", [this](Arguments&) { endBlock(); }});
  add({"include", "\"FILE\"", "Stands for the lines of that file, which is found relative to this one.", nullptr});
}

void Interpreter::run(std::istream& script, const std::string& name) {
  lines_.clear();
  loops_.clear();
  failure_.clear();
  try {
    load(script, name, 0);
    for (next_ = 0; next_ < lines_.size();) {
      const Line& line = lines_[next_++];
      place_ = line.place;
      execute(line);
    }
  } catch (const std::exception& error) {
    throw Error(place_ + ": " + (failure_.empty() ? error.what() : failure_));
  }
}

// Mistakes in spelling and nesting are found before anything runs. A block ends in the file in which it begins.
void Interpreter::load(std::istream& script, const std::string& name, unsigned depth) {
  std::vector<std::size_t> open;
  std::string text;
  place_ = name + ":1";
  for (std::size_t number = 1; std::getline(script, text); ++number) {
    place_ = name + ":" + std::to_string(number);
    Line line{place_, split(text), 0};
    if (line.words.empty()) continue;
    const std::string& word = command(line.words.front()).name;
    if (word == "include") {
      include(line.words, name, depth);
      continue;
    }
    if (word == "else" && (open.empty() || lines_[open.back()].words.front() != "if"))
      throw Error("this else has no if");
    if (word == "end" || word == "else") {
      if (open.empty()) throw Error("this end has no repeat or if");
      line.partner = open.back();
      lines_[open.back()].partner = lines_.size();
      open.pop_back();
    }
    if (word == "repeat" || word == "if" || word == "else") open.push_back(lines_.size());
    lines_.push_back(std::move(line));
  }
  if (script.bad()) throw Error("cannot be read");
  if (open.empty()) return;
  place_ = lines_[open.back()].place;
  throw Error("this " + lines_[open.back()].words.front() + " has no end");
}

void Interpreter::include(const std::vector<std::string>& words, const std::string& from, unsigned depth) {
  constexpr unsigned kMaxDepth = 16;
  if (words.size() != 2) throw Error("include takes one file");
  if (depth == kMaxDepth) throw Error("the includes go round in a circle");
  const std::string relative = text(parseExpression(words[1], scope)());
  const std::string name = (std::filesystem::path(from).parent_path() / relative).lexically_normal();
  std::ifstream file(name);
  if (!file) throw Error(name + " cannot be read");
  load(file, name, depth + 1);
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
  if (turns == 0) return skipBlock();
  loops_.push_back({turns, 0, counter});
  if (!counter.empty()) scope.set(counter, std::uint64_t{0});
}

void Interpreter::endBlock() {
  if (lines_[lines_[next_ - 1].partner].words.front() != "repeat") return;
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
