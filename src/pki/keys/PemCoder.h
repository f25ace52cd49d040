#pragma once

#include "core/strings/StringBuffer.h"

class DataBuffer;
class LogBase;
class XString;

// The first block of a PEM text, whatever its label. What it holds is wiped when it goes. Outputs are replaced.
class PemCoder {
  public:
    PemCoder() { m_body.setSecureBuf(true); }

    // A failure leaves the body of an earlier load.
    bool loadPemSb(const StringBuffer& text, LogBase& log);
    bool loadPemString(const XString& text, LogBase& log);
    bool loadPemFile(const XString& path, LogBase& log);

    void get_EncapsulationBoundaryMsg(XString& out) const;  // the label
    bool getPemBody(DataBuffer& out) const;                 // decoded; false when it is empty

    // ---- The header fields of a key in the traditional encrypted form ----
    bool isOpenSshEncrypted() const;
    void get_EncryptAlgorithm(XString& out) const;
    void get_IV(DataBuffer& out) const;

  private:
    StringBuffer m_label;
    StringBuffer m_body;
};
