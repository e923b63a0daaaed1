#pragma once

// What the other C library names __locale_t, POSIX and this one name locale_t.
#include <locale.h>
#define __locale_t locale_t
#include_next <bits/c++locale.h>
#undef __locale_t
