#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <utility>

#include "core/log/LogBase.h"
// The system's header comes last.
#include "core/platform/Win32.h"

class SharedLibrary;

// A library of Windows that is loaded when it is first needed, and stays. Any thread may be the first.
class SystemDll {
  public:
    constexpr explicit SystemDll(const char* name) : m_name(name) {}

    bool load(LogBase& log);       // a failure is final, and is logged once
    void* find(const char* name);  // null when the library or the function is missing

  private:
    const char* m_name;
    std::once_flag m_once;
    SharedLibrary* m_library = nullptr;
};

// A function of one, called like the function itself. One that is missing answers 0, with ERROR_INVALID_FUNCTION.
template <typename Signature>
class SystemFunction;

template <typename Result, typename... Arguments>
class SystemFunction<Result(Arguments...)> {
  public:
    constexpr SystemFunction(SystemDll& dll, const char* name) : m_dll(dll), m_name(name) {}

    const char* name() const { return m_name; }
    bool isThere() { return address(); }
    Result operator()(Arguments... arguments) {
        if (void* function = address()) return reinterpret_cast<Result (*)(Arguments...)>(function)(arguments...);
        SetLastError(ERROR_INVALID_FUNCTION);
        return Result();
    }

  private:
    void* address() {
        if (!m_address) m_address = m_dll.find(m_name);
        return m_address;
    }

    SystemDll& m_dll;
    const char* m_name;
    std::atomic<void*> m_address{nullptr};
};

// Declares the function of that name in a namespace that has a SystemDll `dll`.
#define SYSTEM_FUNCTION(name) \
    inline SystemFunction<decltype(::name)> name { dll, #name }

// One of the handles of CryptoAPI and CNG, which are all numbers, released at the end of the scope.
template <void (*release)(ULONG_PTR)>
class OwnedHandle {
  public:
    OwnedHandle() = default;
    ~OwnedHandle() { reset(); }
    OwnedHandle(const OwnedHandle&) = delete;
    OwnedHandle& operator=(const OwnedHandle&) = delete;

    operator ULONG_PTR() const { return m_handle; }
    void reset() {
        if (m_handle) release(m_handle);
        m_handle = 0;
    }
    // Empty, for a function to put a new one there.
    ULONG_PTR* receive() {
        reset();
        return &m_handle;
    }

  private:
    ULONG_PTR m_handle = 0;
};

// Logs the thread's last error, then the message unless that is null, and answers false.
bool failWithOsError(LogBase& log, const char* message = nullptr);

std::string utf8Of(const wchar_t* text);  // null is empty
std::string utf8OfAnsi(const char* text);
std::string trimmed(const char* text);  // likewise
