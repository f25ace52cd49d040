#pragma once

#include <functional>

class LogBase;
class XString;
class _zvOutput;

// Has a program written beside its place, and moves it there in one step when all has gone well. Otherwise what was
// there stays, and nothing else does. `cannotCreate` is logged when there is no file to write.
bool replaceExeFile(const XString& path, const char* cannotCreate, LogBase& log,
                    const std::function<bool(_zvOutput&)>& write);
