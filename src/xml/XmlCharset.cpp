#include "xml/XmlCharset.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

namespace {

const unsigned char* bytesOf(const char* text) { return reinterpret_cast<const unsigned char*>(text); }

// Which characters a charset has. Texts use few different ones, so the answers are kept.
class Repertoire {
  public:
    explicit Repertoire(int codePage) : m_codePage(codePage) {}

    bool has(const char* character, unsigned int size) {
        uint32_t key = 0;
        memcpy(&key, character, size);
        Answer& answer = m_answers[(key ^ key >> 8 ^ key >> 16) % kNumAnswers];
        if (answer.key != key) {
            DataBuffer converted;
            LogNull log;
            answer = {key, EncodingConvert().EncConvert(kUtf8, m_codePage, bytesOf(character), size, converted, log)};
        }
        return answer.has;
    }

  private:
    static constexpr int kNumAnswers = 256;
    struct Answer {
        uint32_t key = 0;
        bool has = false;
    };

    const int m_codePage;
    Answer m_answers[kNumAnswers];
};

// Walks through a text and knows where references may stand.
class ReferenceWriter {
  public:
    ReferenceWriter(const StringBuffer& xml, int codePage, StringBuffer& out)
        : m_p(xml.getString()), m_end(m_p + xml.getSize()), m_repertoire(codePage), m_out(out) {}

    bool write() {
        bool ok = true;
        while (ok && m_p != m_end) {
            if (*m_p != '<') {
                ok = copyTo(find('<'), true);
            } else if (isAt("<![CDATA[")) {
                ok = copyTo(findEnd("]]>"), false);
            } else if (isAt("<?")) {
                ok = copyTo(findEnd("?>"), false);
            } else {
                ok = isAt("<!") ? copyTo(declarationEnd(), false) : copyTag();
            }
        }
        return ok;
    }

  private:
    static constexpr ptrdiff_t kMaxSize = 4;  // of a character

    bool isAt(const char* what) const { return strncmp(m_p, what, strlen(what)) == 0; }
    const char* find(char c) const {
        const void* found = memchr(m_p, c, static_cast<size_t>(m_end - m_p));
        return found ? static_cast<const char*>(found) : m_end;
    }
    const char* findEnd(const char* what) const {
        const char* found = strstr(m_p, what);
        return found ? found + strlen(what) : m_end;
    }
    const char* declarationEnd() const {
        const char* p = m_p;
        for (int depth = 0; p != m_end; ++p) {
            if (*p == '<') ++depth;
            if (*p == '>' && --depth == 0) return p + 1;
        }
        return p;
    }

    bool copyTag() {
        while (m_p != m_end && *m_p != '>') {
            size_t outside = strcspn(m_p, "\">");
            if (!copyTo(m_p + outside, false)) return false;
            if (*m_p != '"') continue;
            if (!copyTo(m_p + 1, false) || !copyTo(find('"'), true) || !copyTo(m_p + (m_p != m_end), false))
                return false;
        }
        return copyTo(m_p + (m_p != m_end), false);
    }

    bool copyTo(const char* end, bool referencesAllowed) {
        const char* begin = m_p;
        while (m_p < end) {
            if (!(*m_p & 0x80)) {
                ++m_p;
                continue;
            }
            auto left = static_cast<unsigned int>(std::min<ptrdiff_t>(m_end - m_p, kMaxSize));
            unsigned int size = _zvUtf::NumUtf8Bytes(bytesOf(m_p), left);
            if (!m_repertoire.has(m_p, size)) {
                if (!referencesAllowed || !copy(begin, m_p) || !appendReference(size)) return false;
                begin = m_p + size;
            }
            m_p += size;
        }
        return copy(begin, m_p);
    }
    bool copy(const char* begin, const char* end) {
        return m_out.appendN(begin, static_cast<unsigned int>(end - begin));
    }
    bool appendReference(unsigned int size) {
        DataBuffer utf32;
        if (!_zvUtf::utf8toUtf32(false, bytesOf(m_p), size, utf32)) return false;
        unsigned int pos = 0, character = 0;
        return utf32.parseUint32(pos, true, character) && m_out.append("&#") && m_out.append(character) &&
               m_out.appendChar(';');
    }

    const char* m_p;
    const char* const m_end;
    Repertoire m_repertoire;
    StringBuffer& m_out;
};

bool convert(const StringBuffer& xml, int codePage, bool withPreamble, DataBuffer& out, LogBase& log) {
    EncodingConvert converter;
    auto function = withPreamble ? &EncodingConvert::EncConvertWithPreamble : &EncodingConvert::EncConvert;
    DataBuffer converted;
    return (converter.*function)(kUtf8, codePage, bytesOf(xml.getString()), xml.getSize(), converted, log) &&
           !converter.m_hadErrors && out.append(converted);
}

}  // namespace

bool xmlToCharset(const StringBuffer& utf8, const char* charset, bool withPreamble, DataBuffer& out, LogBase& log) {
    int codePage = CharsetNaming::GetCodePage_p(charset);
    if (codePage == 0) codePage = kUtf8;
    LogNull quiet;
    if (convert(utf8, codePage, withPreamble, out, quiet)) return true;
    StringBuffer withReferences;
    if (ReferenceWriter(utf8, codePage, withReferences).write() &&
        convert(withReferences, codePage, withPreamble, out, log)) {
        return true;
    }
    log.LogError("The XML has characters that its encoding lacks.");
    log.LogData("encoding", charset);
    return false;
}
