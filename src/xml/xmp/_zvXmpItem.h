#pragma once

#include "core/base/ZelvaneObject.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class ClsXml;
class ExtPtrArray;
class LogBase;
struct XmlSlice;

// An XMP packet of an image: its bytes as the image holds them, and the XML document in it once somebody asks for that.
class _zvXmpItem : public ZelvaneObject {
  public:
    _zvXmpItem() = default;
    ~_zvXmpItem() override;

    // Parses the packet. False when there is no XML in it.
    bool cacheXml(LogBase& log);
    // Brings the packet up to date with the document, if that has been changed. Everything around the XML stays, the
    // padding too. False when the document can't stand in a packet.
    bool renderToXmpPacket(LogBase& log);

    ClsXml* m_xml = nullptr;  // one reference to a handle on the root; null before it is needed
    DataBuffer m_packet;      // empty for a new packet
    bool m_removed = false;
    bool m_inImage = false;  // the image that the next save begins with has this packet

  private:
    void setPlace(const XmlSlice& element);
    bool render(StringBuffer& text, LogBase& log) const;

    unsigned int m_xmlAt = 0;  // where the document stands in the packet
    unsigned int m_xmlSize = 0;
    StringBuffer m_rendered;  // the document as the packet has it
};

// Deals packets out to whoever writes an image anew.
class XmpDealer {
  public:
    explicit XmpDealer(const ExtPtrArray& items);

    // For the next packet that the old image has; null when it is to go.
    _zvXmpItem* nextOld();
    // Whether one is still to come that stays. New packets belong behind them: the next save counts on that order.
    bool hasOld() const { return m_nextOld < m_endOfOld; }
    // The next packet that the old image doesn't have; null at the end.
    _zvXmpItem* nextNew();
    int numNew() const;  // how many are still to come

  private:
    _zvXmpItem* itemAt(int i) const;

    const ExtPtrArray& m_items;
    int m_endOfOld = 0;
    int m_nextOld = 0;
    int m_nextNew = 0;
};
