#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

class ClsEmail;

// Classifies a received e-mail as a bounce, an automatic reply or the like. The properties tell of the last examination
// that succeeded; a mail that is nothing of the kind is a success, with type 0.
class ClsBounce : public ClsBase {
  public:
    static ClsBounce* createNewCls();

    bool ExamineEmail(ClsEmail& email);
    bool ExamineMime(const XString& mime);
    bool ExamineEml(const XString& path);

    int get_BounceType() const { return m_bounceType; }  // a BounceCheck::Type
    void get_BounceAddress(XString& out) const;
    void get_BounceData(XString& out) const;
    static const char* getBounceTypeDescrip(int type);

  private:
    bool examineEmail(ClsEmail& email);

    XString m_bounceAddress;
    XString m_bounceData;
    std::atomic<int> m_bounceType{0};
};
