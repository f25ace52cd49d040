#pragma once

#include "core/base/ClsBase.h"

class Asn1;
class ClsBinData;

// A handle on one node of an ASN.1 tree, or on none. Objects that it returns are the caller's, and stand for nodes of
// the same tree, which they keep alive. An unknown encoding counts as base64.
class ClsAsn : public ClsBase {
  public:
    ~ClsAsn() override { hold(nullptr); }
    static ClsAsn* createNewCls();
    void dotNetDispose() override;

    // ---- The node. Setting its content makes one when there is none. ----
    void get_Tag(XString& out);  // makes an empty SEQUENCE when there is none
    int get_TagValue() const;
    bool get_Constructed() const;
    bool get_BoolValue() const;
    void put_BoolValue(bool value);
    int get_IntValue() const;  // 0 for anything but an INTEGER that fits
    void put_IntValue(int value);
    // A constructed node has no content of its own, and takes none.
    void get_ContentStr(XString& out) const;
    void put_ContentStr(const XString& text);
    bool GetEncodedContent(const XString& encoding, XString& out);
    bool SetEncodedContent(const XString& encoded, const XString& encoding);

    // ---- Its parts ----
    int get_NumSubItems() const;
    ClsAsn* GetSubItem(int index);
    ClsAsn* GetLastSubItem();
    bool DeleteSubItem(int index);

    // ---- Appending: false for a primitive node. Without a node, to a new SEQUENCE. ----
    bool AppendNull();
    bool AppendBool(bool value);
    bool AppendInt(int value);
    bool AppendBigInt(const XString& encoded, const XString& encoding);
    bool AppendBits(const XString& encoded, const XString& encoding);
    bool AppendOctets(const XString& encoded, const XString& encoding);
    bool AppendOid(const XString& oid);
    bool AppendString(const XString& stringType, const XString& text);
    bool AppendTime(const XString& timeType, const XString& dateTime);
    bool AppendContextConstructed(int tag);
    bool AppendContextPrimitive(int tag, const XString& encoded, const XString& encoding);
    bool AppendSequence();
    bool AppendSet();
    // These return the new part,
    ClsAsn* AppendSequenceR();
    ClsAsn* AppendSetR();
    // and these move to it.
    bool AppendSequence2();
    bool AppendSet2();

    // ---- Loading the first element of the data; a failure leaves no node ----
    bool LoadBinary(const DataBuffer& der);
    bool LoadBd(const ClsBinData& der);
    bool LoadEncoded(const XString& encoded, const XString& encoding);
    bool LoadBinaryFile(const XString& path);
    bool LoadAsnXml(const XString& xml);

    // ---- Writing: false without a node ----
    bool GetBinaryDer(DataBuffer& out);
    bool WriteBd(ClsBinData& out);  // appends
    bool GetEncodedDer(const XString& encoding, XString& out);
    bool WriteBinaryDer(const XString& path);
    bool AsnToXml(XString& out);

  private:
    void hold(Asn1* node);  // takes a reference over
    bool ensureDefault();
    bool isUniversal(unsigned int tag) const;
    bool append(Asn1* part);  // takes it over; it may be null
    Asn1* sharePart(int index) const;
    ClsAsn* newHandleOn(int index) const;
    bool moveToLastPart();
    bool load(const DataBuffer& der);
    bool appendDer(DataBuffer& out);

    Asn1* m_node = nullptr;  // one reference
};
