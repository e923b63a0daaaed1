#pragma once

#include <cstdint>

// An exception's frame as handlers get it: 38 words, named by ARM_GetContextString.
namespace ExceptionFrame {
enum eWord : unsigned { Link, Flags, Lr, Sp, Esr, Far, Elr, Spsr, X0, Words = 38 };
}

enum eExceptionType : int { SynchronousException, InterruptException, FastInterruptException, SystemErrorException };

// Tells of an exception that nobody expects. The core stops whatever it answers.
using ExceptionHandler = int (*)(int type, std::uint64_t* frame);
ExceptionHandler BSP_exception_register(ExceptionHandler handler);  // the previous one
extern "C" [[noreturn]] void CommonCExceptionHandler(int type, std::uint64_t* frame);

const char* ARM_GetExceptionString(int type);
const char* ARM_GetContextString(std::uint64_t word);  // null behind the last

// Where the image lies in the host's memory, for whoever reads the addresses of a report.
extern std::uint64_t __bsp_physical_base;
void bsp_physical_base_set(std::uint64_t base);
