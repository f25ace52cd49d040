/*
 * Writes a listing as XML by appending pieces of text in the order of the entries. Tags are fixed
 * strings and numbers need no escaping, while names go through appendNameAsXml, since they may
 * hold characters that XML reserves. What the buffer already holds stays in front, so it must be
 * empty if the declaration is to come first.
 */
#include "ftp/listing/ListingXml.h"

#include <cstdio>

#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneSysTime.h"
#include "ftp/listing/FtpListing.h"

static constexpr char kDeclaration[] = "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n";

// What stands for the character in XML; null for itself.
static const char* escapeOf(char c, bool inAttribute) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '"':
            return inAttribute ? "&quot;" : nullptr;
        default:
            // Without the cast, bytes from 0x80 on would be negative where char is signed, and
            // each byte of a UTF-8 letter would be replaced. Tabs and line breaks are below the
            // blank and are replaced, too.
            return static_cast<unsigned char>(c) < ' ' ? "\xEF\xBF\xBD" : nullptr;
    }
}

void appendNameAsXml(const char* name, bool inAttribute, StringBuffer& out) {
    for (; *name; ++name) {
        const char* const escape = escapeOf(*name, inAttribute);
        if (escape)
            out.append(escape);
        else
            out.appendChar(*name);
    }
}

static void appendTimeAttributes(const char* nameOfWhole, const ZelvaneFileTime& time, StringBuffer& out) {
    ZelvaneSysTime t;
    time.toSystemTime_gmt(t);
    t.toLocalSysTime();
    char text[160];
    // Only the first value is padded with zeros: 09:07:00 on 5 March 2021 gives "20210305-090700",
    // but then 3, 5 and 9 for month, day and hour.
    snprintf(text, sizeof text, R"( %s="%04d%02d%02d-%02d%02d%02d" y="%d" m="%d" d="%d" hh="%d" mm="%d" ss="%d")",
             nameOfWhole, t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute, t.m_second, t.m_year, t.m_month, t.m_day,
             t.m_hour, t.m_minute, t.m_second);
    out.append(text);
}

void appendRemoteDirXml(const FtpListing& listing, StringBuffer& out) {
    out.append2(kDeclaration, "<remoteDir>\r\n");
    for (int i = 0; i < listing.size(); ++i) {
        const FtpEntry& entry = *listing.entry(i);
        if (!entry.isDirectory) {
            out.append("  <file>\r\n    <name>");
            appendNameAsXml(listing.name(i), false, out);
            out.append("</name>\r\n    <size>");
            out.appendInt64(entry.size);
            out.append("</size>\r\n    <lastModTime");
            appendTimeAttributes("full", entry.lastModified, out);
            out.append(" />\r\n  </file>\r\n");
        } else if (!isDotName(listing.name(i))) {
            out.append("  <dir");
            appendTimeAttributes("lastModTime", entry.lastModified, out);
            out.append(">");
            appendNameAsXml(listing.name(i), false, out);
            out.append("</dir>\r\n");
        }
    }
    out.append("</remoteDir>\r\n");
}

void appendNlstXml(const FtpListing& listing, StringBuffer& out) {
    out.append2(kDeclaration, "<nlst>\r\n");
    for (int i = 0; i < listing.size(); ++i) {
        // A copy, because trim2 changes it and the listing has to stay as it is.
        StringBuffer name(listing.name(i));
        name.trim2();
        if (name.getSize() == 0) continue;
        out.append("<e>");
        appendNameAsXml(name.getString(), false, out);
        out.append("</e>\r\n");
    }
    out.append("</nlst>\r\n");
}
