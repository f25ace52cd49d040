#pragma once

#include "http/client/_clsHttp.h"

class ClsXml;
class ProgressEvent;
class ZelvaneSysTime;

// One element of an RSS document: the whole, a channel, an item or an image. Members work on its direct children, by
// their tags as written; getters are false, or 0, for what isn't there, and setters add it.
//
// Objects that are returned are the caller's, and stand on the same document. Loading moves this object alone, and
// changes nothing when the text is no feed.
class ClsRss : public _clsHttp {
  public:
    static ClsRss* createNewCls();
    ~ClsRss() override;

    // ---- The document ----
    void NewRss();
    bool LoadRssString(const XString& text);
    bool LoadRssFile(const XString& path);
    bool DownloadRss(const XString& url, ProgressEvent* event);
    bool ToXmlString(XString& out);

    // ---- Channels, items and images. In RSS 1.0 a channel's items and image are those beside it. ----
    int get_NumChannels() const;
    int get_NumItems() const;
    ClsRss* GetChannel(int index);
    ClsRss* GetItem(int index);
    ClsRss* GetImage();
    ClsRss* AddNewChannel();
    ClsRss* AddNewItem();
    ClsRss* AddNewImage();

    // ---- The first child with a tag ----
    int GetCount(const XString& tag);
    bool GetString(const XString& tag, XString& out);
    int GetInt(const XString& tag);
    bool GetAttr(const XString& tag, const XString& name, XString& out);
    bool GetDate(const XString& tag, ZelvaneSysTime& out);  // always true; cleared without a date
    bool GetDateStr(const XString& tag, XString& out);      // as it stands
    void SetString(const XString& tag, const XString& value);
    void SetInt(const XString& tag, int value);
    void SetAttr(const XString& tag, const XString& name, const XString& value);
    void SetDate(const XString& tag, const ZelvaneSysTime& localTime);
    void SetDateNow(const XString& tag);
    void SetDateStr(const XString& tag, const XString& date);
    void Remove(const XString& tag);

    // ---- The child at an index among those with a tag. The setters add one right behind the last. ----
    bool MGetString(const XString& tag, int index, XString& out);
    bool MGetAttr(const XString& tag, int index, const XString& name, XString& out);
    bool MSetString(const XString& tag, int index, const XString& value);
    bool MSetAttr(const XString& tag, int index, const XString& name, const XString& value);

  private:
    explicit ClsRss(ClsXml* element);
    static ClsRss* standingOn(ClsXml* element);  // takes the handle over; null for null
    bool moveTo(ClsXml* element);                // likewise
    bool load(const StringBuffer& text, LogBase& log);
    ClsXml* holderOf(const char* tag) const;
    ClsRss* getPart(const char* methodName, const char* tag, int index);
    ClsRss* addPart(const char* methodName, const char* tag);
    bool getText(const char* methodName, const XString& tag, int index, XString& out);
    bool setText(const char* methodName, const XString& tag, int index, const char* text);
    void setDate(const char* methodName, const XString& tag, ZelvaneSysTime& time);

    ClsXml* m_xml;  // owned; never null
};
