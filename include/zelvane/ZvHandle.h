#pragma once

#include "zelvane/ZvObject.h"

class ClsBase;
class XString;
class ZvString;

// What all classes that do work have in common. Each of their objects is a handle on an implementation object, which
// lives on while a background task still uses it. They can't be copied or moved: a std::vector takes pointers to them.
// What the members of all classes mean by an encoding and a charset stands in zelvane/c/ZvTypes.h.
class ZV_API ZvHandle : public ZvObject {
  public:
    ZvHandle(const ZvHandle&) = delete;
    ZvHandle& operator=(const ZvHandle&) = delete;
    ~ZvHandle() override;

    // How the last call went: all that the object noted on its way, as text, XML or HTML.
    void LastErrorText(ZvString& out) const;
    void LastErrorXml(ZvString& out) const;
    void LastErrorHtml(ZvString& out) const;
    // Whether the last call succeeded. Many members leave it as it was, so go by what they return.
    bool get_LastMethodSuccess() const;
    void put_LastMethodSuccess(bool success);
    // More detail in these texts.
    bool get_VerboseLogging() const;
    void put_VerboseLogging(bool verbose);
    // A file that gets the same notes as they are made, also when the program crashes; empty: none.
    void get_DebugLogFilePath(ZvString& out) const;
    void get_Version(ZvString& out) const;

    // Lets go of what the object holds open. It stays usable.
    void dispose();

    // Members whose names begin with a small letter return a text that the object keeps. It stays valid through the
    // next nine such calls on the same object; this frees all of them at once.
    void clearResultStrings();

    // ---- For the library itself ----
    ClsBase* getImpl() const { return m_impl; }
    // Takes over one reference on the object, which is of the class that belongs to this one, and releases the previous
    // object. Null is ignored.
    void inject(ClsBase* impl);

  protected:
    explicit ZvHandle(ClsBase* impl) : m_impl(impl) {}

    void releaseImpl();
    bool isIntact() const { return m_signature == kAlive; }
    // An empty string for the next text to return. Null when memory is short.
    ZvString* nextResult();

    bool saveLastError(const XString& path) const;
    void setDebugLogFilePath(const XString& path);

  private:
    static constexpr int kResults = 10;
    static constexpr uint32_t kAlive = 0x81F0CA3B;

    ClsBase* volatile m_impl;  // one reference; volatile, so that a destroyed object reads as empty
    volatile uint32_t m_signature = kAlive;
    uint32_t m_resultIdx = 0;
    ZvString* m_results[kResults] = {};  // owned, each made on first use
};
