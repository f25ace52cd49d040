#pragma once

#include "http/client/_clsHttp.h"

class ClsDateTime;
class ClsXml;
class ProgressEvent;
class ZelvaneSysTime;

// An Atom feed, or one entry. Members work on the root's children, by their tag as written and an index among those
// with that tag. Those that add one answer its index, or -1; those that update one add it when the index is 0.
//
// XHTML and XML contents keep their text as it was given. Objects that are returned are the caller's.
class ClsAtom : public _clsHttp {
  public:
    static ClsAtom* createNewCls();
    ~ClsAtom() override;

    // ---- The document ----
    bool NewFeed();
    bool NewEntry();
    bool LoadXml(const XString& text);                            // a failure changes nothing
    bool DownloadAtom(const XString& url, ProgressEvent* event);  // a failure leaves an empty feed
    bool ToXmlString(XString& out);
    bool GetTopAttr(const XString& name, XString& out);
    bool SetTopAttr(const XString& name, const XString& value);

    // ---- Entries and links, with any prefix ----
    int get_NumEntries() const;
    ClsAtom* GetEntry(int index);  // a copy
    bool AddEntry(const XString& text);
    bool GetLinkHref(const XString& rel, XString& out);  // a link without rel is an "alternate" one
    bool AddLink(const XString& rel, const XString& href, const XString& title, const XString& type);

    // ---- Reading elements ----
    bool HasElement(const XString& tag) { return GetElementCount(tag) > 0; }
    int GetElementCount(const XString& tag);
    bool GetElement(const XString& tag, int index, XString& out);
    bool GetElementAttr(const XString& tag, int index, const XString& name, XString& out);
    bool GetElementDate(const XString& tag, int index, ZelvaneSysTime& out);
    bool GetElementDateStr(const XString& tag, int index, XString& out);
    ClsDateTime* GetElementDt(const XString& tag, int index);  // also without such an element
    bool GetPersonInfo(const XString& tag, int index, const XString& name, XString& out);

    // ---- Adding ----
    int AddElement(const XString& tag, const XString& text);
    int AddElementHtml(const XString& tag, const XString& html);
    int AddElementXHtml(const XString& tag, const XString& xhtml);
    int AddElementXml(const XString& tag, const XString& xml);
    int AddElementDate(const XString& tag, const ZelvaneSysTime& time);
    int AddElementDateStr(const XString& tag, const XString& date);
    int AddElementDt(const XString& tag, ClsDateTime& time);
    bool AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email);

    // ---- Changing ----
    bool UpdateElement(const XString& tag, int index, const XString& text);
    bool UpdateElementHtml(const XString& tag, int index, const XString& html);
    bool UpdateElementXHtml(const XString& tag, int index, const XString& xhtml);
    bool UpdateElementXml(const XString& tag, int index, const XString& xml);
    bool UpdateElementDate(const XString& tag, int index, const ZelvaneSysTime& time);
    bool UpdateElementDateStr(const XString& tag, int index, const XString& date);
    bool UpdateElementDt(const XString& tag, int index, ClsDateTime& time);
    bool UpdatePerson(const XString& tag, int index, const XString& name, const XString& uri, const XString& email);
    bool SetElementAttr(const XString& tag, int index, const XString& name, const XString& value);
    bool DeleteElementAttr(const XString& tag, int index, const XString& name);
    bool DeleteElement(const XString& tag, int index);
    bool DeletePerson(const XString& tag, int index);

  private:
    class Content;

    explicit ClsAtom(ClsXml* root);
    static ClsAtom* standingOn(ClsXml* root);  // takes the handle over; null for null
    bool moveTo(ClsXml* root);                 // likewise
    ClsXml* elementToUpdate(const XString& tag, int index, LogBase& log);
    bool getDate(const XString& tag, int index, ZelvaneSysTime& out, LogBase& log) const;
    int add(const char* methodName, const XString& tag, Content content);
    bool update(const char* methodName, const XString& tag, int index, Content content);

    ClsXml* m_xml;  // owned; never null
};
