#pragma once

#include <functional>

class StringBuffer;

// Names on a disk may be written in one of the process's code pages, where the library has UTF-8. Tries a call on a
// path in each form, until it succeeds or fails for another reason than that nothing is there. Tells the form that
// succeeded.
bool tryPathForms(const char* path, const std::function<bool(const char*)>& call, StringBuffer* foundPath = nullptr,
                  int* foundCodePage = nullptr);
