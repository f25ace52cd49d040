#pragma once

// Gives a setting another value until the end of the scope.
template <typename Value>
class Temporarily {
  public:
    Temporarily(Value& setting, const Value& value) : m_setting(setting), m_former(setting) { setting = value; }
    ~Temporarily() { m_setting = m_former; }
    Temporarily(const Temporarily&) = delete;

  private:
    Value& m_setting;
    const Value m_former;
};
