#pragma once

// SYSTEMTIME and FILETIME as an application has them. It comes behind the other headers.
#ifdef _WIN32
#include "core/platform/Win32.h"
#else
#include "zelvane/ZvDateTimeTypes.h"
#endif
