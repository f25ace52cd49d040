/*
 * Describes a header for people, either as an XML element from the parsed fields or field by field
 * from the raw block. The element is built by small lambdas that append to one output; a text is
 * converted from the archive's charset, rid of what XML forbids, and escaped, in that order. The
 * raw forms take names, offsets and sizes from one table, so the quoted-printable text and the log
 * show the same fields in the same order.
 */
#include <cstddef>
#include <cstring>
#include <string>

#include "archive/tar/TarHeader.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/time/ZelvaneSysTime.h"

// A header in words: for the XML listing and the log.

static void rfc822Date(unsigned int mtime, StringBuffer& out) {
    ZelvaneSysTime time;
    time.fromUnixTime(false, mtime);
    time.toLocalSysTime();
    time.getRfc822String(out);
}

// XML can't hold stray bytes and control characters, which names may have.
static void makeLegalXml(char* text) {
    constexpr unsigned int kLongest = 6;  // the zero byte behind the text ends a character that is cut off
    for (unsigned int n; *text; text += n) {
        n = 1;
        const auto lead = static_cast<unsigned char>(*text);
        if (lead >= ' ' && lead < 0x80) continue;
        n = _zvUtf::NumUtf8Bytes(reinterpret_cast<const unsigned char*>(text), kLongest);
        // What counts as one byte here is no plain ASCII, so only tab, carriage return and line
        // feed may stay. The '?' replaces exactly one byte, so the text keeps its length and can
        // be changed in its own buffer.
        if (n == 1 && !strchr("\t\r\n", *text)) *text = '?';
    }
}

bool TarHeader::toXmlEntry(StringBuffer& out, const char* content, const char* charset) const {
    bool complete = true;
    auto begin = [&](const char* tag, const char* attribute, const char* value) {
        out.append2("\t\t<", tag);
        if (attribute) {
            out.append3(" ", attribute, "=\"");
            out.append2(value, "\"");
        }
        out.appendChar('>');
    };
    auto end = [&](const char* tag) { out.append3("</", tag, ">\r\n"); };
    auto text = [&](const char* tag, const char* value) {
        XString unicode;
        // The conversion stands in front of the && so that it also runs after an earlier text has
        // failed: the element gets all its parts, and only the result tells of the loss.
        complete = unicode.appendFromEncoding(value, charset) && complete;
        makeLegalXml(unicode.getUtf8Sb_rw().pCharAt(0));
        begin(tag, nullptr, nullptr);
        out.appendXmlNoCdata(unicode.getUtf8());
        end(tag);
    };
    auto number = [&](const char* tag, int64_t value, const char* attribute = nullptr, const char* other = nullptr) {
        begin(tag, attribute, other);
        out.appendInt64(value);
        end(tag);
    };
    // The largest mode, 4294967295, has eleven octal digits, 37777777777; the twelfth place is for
    // the zero byte.
    char octal[12];
    zv_0o(mode, 1, octal);
    const char type[] = {typeflag, 0};
    StringBuffer date;
    rfc822Date(mtime, date);

    out.append("\t<entry>\r\n");
    text("filename", fullPath.getString());
    text("name", name.getString());
    text("prefix", prefix.getString());
    // The casts make values from 2147483648 on negative: a uid of 4294967295 is listed as -1.
    number("mode", static_cast<int>(mode), "octal", octal);
    number("uid", static_cast<int>(uid));
    number("gid", static_cast<int>(gid));
    number("size", size);
    text("magic", magic);
    text("version", version);
    text("typeFlag", type);
    begin("mtime", "t", std::to_string(static_cast<int>(mtime)).c_str());
    out.append(date);
    end("mtime");
    if (linkname.getSize()) text("linkname", linkname.getString());
    if (uname.getSize()) text("uname", uname.getString());
    if (gname.getSize()) text("gname", gname.getString());
    // Only these two types show their content; other extensions are listed by their header alone.
    if (content && typeflag == TarBlock::kLongName) text("longFilename", content);
    if (content && typeflag == TarBlock::kPax) text("extendedHeader", content);
    out.append("\t</entry>\r\n");
    return complete && !out.isIncomplete();
}

// Offset and size come from the member itself, so the table follows a changed layout of TarBlock,
// but a new member needs an entry of its own.
#define FIELD(name) #name, offsetof(TarBlock, name), sizeof(TarBlock::name)
static constexpr struct {
    const char* name;
    size_t offset;
    unsigned int size;
} kFields[] = {{FIELD(name)},   {FIELD(mode)},     {FIELD(uid)},      {FIELD(gid)},   {FIELD(size)},    {FIELD(mtime)},
               {FIELD(chksum)}, {FIELD(typeflag)}, {FIELD(linkname)}, {FIELD(magic)}, {FIELD(version)}, {FIELD(uname)},
               {FIELD(gname)},  {FIELD(devmajor)}, {FIELD(devminor)}, {FIELD(prefix)}};
#undef FIELD

void TarHeader::getFieldsQP(const TarBlock& block, StringBuffer& out) {
    out.clear();
    for (const auto& field : kFields) {
        if (&field != kFields) out.append("\r\n");
        out.append2(field.name, ": ");
        DataBuffer::encodeDB2("qp", reinterpret_cast<const char*>(&block) + field.offset, field.size, out);
    }
}

void TarHeader::debugLogTarHeader(const TarBlock& block, LogBase& log) {
    LogContextExitor context(log, "tarHeader");
    for (const auto& field : kFields)
        log.LogDataQP2(field.name, reinterpret_cast<const char*>(&block) + field.offset, field.size);
}
