#pragma once

// What the log of every call says about the library.
const char* zvVersion();    // 9.5.0.0
const char* zvBuildDate();  // Jul 4 2025
