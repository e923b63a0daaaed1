/*
 * Starts the emulator as a child process and talks to it over two pipes and a socket. The command
 * line is built before the fork, and the child then puts the pipes on its standard input and
 * output and executes it. From then on wake() and sleep() pass single bytes, one pipe for each
 * direction, while registers() uses the socket as a console. The death of the child shows as the
 * end of its output pipe, so no copy of that pipe's writing end may stay open here.
 */
#include "standins/machine/Emulator.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <string_view>
#include <system_error>
#include <vector>

#include "standins/emulator/Exchange.h"

namespace machine {
namespace {

// `errno` must still be that of the wrapped call, so nothing may come between the call and this
// check.
int checked(int result) {
  if (result < 0) throw std::system_error(errno, std::generic_category(), "cannot start the emulator");
  return result;
}

// A closed writing end also ends the wait, because poll() reports a hang-up unasked; the read that
// follows then gives 0.
bool readable(int file, std::chrono::milliseconds limit) {
  pollfd entry{file, POLLIN, 0};
  return poll(&entry, 1, static_cast<int>(limit.count())) != 0;
}

// Both descriptors go in as numbers, and /proc/self is looked up by the emulator itself, so they
// must be open there under the same numbers as here.
std::vector<std::string> commandLine(int memoryFile, int console, const std::string& monitor) {
  const std::string bytes = std::to_string(emulator::kRamBytes + emulator::kHiddenBytes);
  const std::string file = "/proc/self/fd/" + std::to_string(memoryFile);
  // clang-format off
  std::vector<std::string> command{"qemu-system-aarch64", "-nodefaults", "-display", "none",
          "-machine", "none,memory-backend=ram", "-accel", "tcg", "-cpu", "cortex-a76,has_el3=off",
          "-m", bytes + "B",
          "-object", "memory-backend-file,id=ram,share=on,size=" + bytes + ",mem-path=" + file,
          "-device", "loader,cpu-num=0,file=" + monitor,
          "-semihosting-config", "enable=on,target=native",
          "-chardev", "socket,id=console,fd=" + std::to_string(console), "-mon", "chardev=console"};
  // clang-format on
  if (const char* port = Emulator::debuggerPort())
    command.insert(command.end(), {"-S", "-gdb", std::string("tcp:localhost:") + port});
  // The value is passed on as one argument, so the plug-in's own arguments must be part of it.
  if (const char* plugin = std::getenv("EMULATOR_PLUGIN")) command.insert(command.end(), {"-plugin", plugin});
  return command;
}

// In the child, between fork and exec.
[[noreturn]] void become(std::vector<std::string>& command, pid_t parent, int input, int output,
                         std::initializer_list<int> kept) {
  // The signal is asked for only after the fork, so a parent that died before this line is found
  // by comparing its process number.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (getppid() != parent) _exit(EXIT_FAILURE);  // it died before it could tell
  // The copies made by dup2() stay open across exec, although the originals are marked to close.
  dup2(input, STDIN_FILENO);
  dup2(output, STDOUT_FILENO);
  // Clears the close-on-exec flag, or the descriptors named on the command line would be gone when
  // the emulator starts.
  for (int file : kept) fcntl(file, F_SETFD, 0);
  std::vector<char*> arguments;
  for (std::string& argument : command) arguments.push_back(argument.data());
  arguments.push_back(nullptr);
  execvp(arguments[0], arguments.data());
  perror(arguments[0]);
  // Ends the child without running the parent's exit handlers. The parent sees a failed exec as
  // kDied in sleep().
  _exit(EXIT_FAILURE);
}

}  // namespace

Emulator::Emulator(int memoryFile, const std::string& monitor) {
  int input[2], output[2], console[2];
  checked(pipe2(input, O_CLOEXEC));
  checked(pipe2(output, O_CLOEXEC));
  checked(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, console));
  std::vector<std::string> command = commandLine(memoryFile, console[1], monitor);
  const pid_t parent = getpid();
  process_ = checked(fork());
  if (process_ == 0) become(command, parent, input[0], output[1], {memoryFile, console[1]});
  // With output[1] left open here, a dead emulator would never bring the end of the pipe, and
  // sleep() could only time out.
  for (int file : {output[1], console[1]}) close(file);
  held_ = input[0];
  input_ = input[1];
  output_ = output[0];
  console_ = console[0];
}

Emulator::~Emulator() {
  // The kill must come first, since waitpid() blocks until the child has ended; it also clears
  // away the zombie.
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
  for (int file : {held_, input_, output_, console_}) close(file);
}

// A dead emulator is noticed by the next sleep.
void Emulator::wake() {
  const char byte = 0;
  [[maybe_unused]] const ssize_t written = write(input_, &byte, 1);
}

Emulator::Sleep Emulator::sleep(std::chrono::milliseconds limit) {
  if (!readable(output_, limit)) return Sleep::kTooLong;
  char byte;
  return read(output_, &byte, 1) == 0 ? Sleep::kDied : Sleep::kWoken;
}

std::string Emulator::registers() {
  constexpr std::string_view kCommand = "stop\ninfo registers\n";
  // Without MSG_NOSIGNAL, writing to a dead emulator would raise SIGPIPE here.
  if (send(console_, kCommand.data(), kCommand.size(), MSG_NOSIGNAL) < 0) return {};
  std::string text;
  char part[4096];
  // The five seconds hold for each wait, not for the whole answer. The text may arrive in pieces,
  // so the search covers all that was gathered.
  while (text.find("PSTATE=") == text.npos && readable(console_, std::chrono::seconds(5))) {
    const ssize_t size = read(console_, part, sizeof part);
    if (size <= 0) break;
    text.append(part, size);
  }
  std::erase(text, '\r');
  // Without "PC=" the search gives npos, which substr() would throw on; the minimum turns that
  // into an empty result.
  const std::size_t begin = std::min(text.find("PC="), text.size());
  return text.substr(begin, text.find("PSTATE=") - begin);
}

}  // namespace machine
