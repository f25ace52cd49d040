#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// The C functions that the descriptions give, called by their names.

struct Parameter {
    std::string type, name;
};

struct Function {
    std::string name, result;
    std::vector<Parameter> parameters;  // the first is the object
};

// In alphabetical order.
std::vector<std::string> exportedClasses();

// The functions of a class's C header that work on an object which stays.
std::vector<Function> membersOf(const std::string& cls);

// "ZvXmlU" for "const ZvXmlU*"; empty for what is no object.
std::string classIn(const std::string& type);

// Every argument but a double travels as a word; the doubles are whatever their registers hold.
using Words = std::array<uintptr_t, 16>;

bool isExported(const std::string& name);
uintptr_t call(const std::string& name, const Words& words = {});

// What a member returns as a text, with "?" for what is beyond ASCII; empty for null.
std::string utf8(const void* text);

class Object {
  public:
    explicit Object(const std::string& cls) : m_class(cls), m_handle(call(named("_Create"))) {}
    Object(const std::string& cls, uintptr_t handle) : m_class(cls), m_handle(handle) {}
    ~Object() { call(named("_Dispose"), {m_handle}); }
    Object(const Object&) = delete;

    // For the next call. Nobody feeds a stream here, so it isn't to wait.
    uintptr_t handle() const;

  private:
    std::string named(const char* what) const { return m_class + what + (m_class.back() == 'U' ? "W" : "A"); }

    const std::string m_class;
    const uintptr_t m_handle;
};
