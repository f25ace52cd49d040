#pragma once

// Stand-ins of our own for what the Windows library binds at run time, through SharedLibrary. Each holds while its
// object lives. Most tables are bound once for the process: for those, make the object at namespace scope.

#include <string>

// A function of this name is found here, in whichever library it is looked for. Null: no library has it.
class StandInFunction {
  public:
    template <typename Function>
    StandInFunction(const char* name, Function* function) : StandInFunction(name, reinterpret_cast<void*>(function)) {}
    StandInFunction(const char* name, void* function);
    ~StandInFunction();

  private:
    std::string m_name;
};

// A library of this file name, in any case and any directory, loads though there is none, or fails though there is one.
class StandInLibrary {
  public:
    enum Presence { kPresent, kMissing };
    StandInLibrary(const char* fileName, Presence presence);
    ~StandInLibrary();

  private:
    std::string m_name;
};

// The system's own function, for a stand-in that passes calls on. Its library stays loaded.
void* systemFunction(const char* library, const char* name);
