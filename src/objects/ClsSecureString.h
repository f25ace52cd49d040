#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/buffers/zvSecureString.h"
#include "core/strings/XString.h"

class ClsStringBuilder;

// A secret text, mostly a password. It is kept encrypted under a key of this object; plain copies exist only while
// somebody uses them, and are wiped. What is appended is wiped where it came from.
//
// With MaintainHash an application can check a text against this one without reading it.
class ClsSecureString : public ClsBase {
  public:
    static ClsSecureString* createNewCls();

    bool get_ReadOnly() const { return m_readOnly; }  // the text can't be changed
    void put_ReadOnly(bool readOnly) { m_readOnly = readOnly; }
    void get_MaintainHash(XString& out) const;
    // The name of a hash algorithm; empty for none. An unknown one maintains none.
    void put_MaintainHash(const XString& name);

    // Appending nothing is always a success.
    bool Append(XString& text);
    bool AppendSb(ClsStringBuilder& text);
    bool AppendSecure(const ClsSecureString& other);  // which keeps its text
    bool LoadFile(const XString& path, const XString& charset);

    bool Access(XString& out);  // the plain text
    bool SecStrEquals(const ClsSecureString& other);
    // The maintained hash; false, or an empty text, when there is none.
    bool VerifyHash(XString& hash, const XString& encoding);
    bool HashVal(const XString& encoding, XString& out);

    // ---- For other objects: the plain text. What they give becomes secure ----
    bool getSecStringX(XString& out, LogBase& log) const;
    bool getSecBytesUtf8(DataBuffer& out, LogBase& log) const;  // leaves `out` alone when there is no text
    bool appendX(XString& text, LogBase& log);

  private:
    bool isWritable(LogBase& log) const;
    bool isHashKnown();  // logs why not
    bool replaceText(const XString& text, LogBase& log);
    void updateHash(const XString& text);

    mutable DataBuffer m_key;  // used by nobody else
    zvSecureString m_text;
    StringBuffer m_hashName;
    int m_hashId = 0;                     // 0: none is maintained
    DataBuffer m_hash;                    // of the text in UTF-8
    std::atomic<bool> m_readOnly{false};  // read and set without the lock
};
