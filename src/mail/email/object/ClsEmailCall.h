#pragma once

// What the sources of the e-mail object have in common.
#include <utility>

#include "core/base/MethodCall.h"
#include "mail/email/object/ClsEmail.h"
#include "mail/email/tree/EmailTree.h"

inline bool setText(XString& out, mimetext::Text utf8) { return mimetext::append(emptiedText(out), utf8); }

// It lends the text's bytes.
struct Utf8Bytes : DataBuffer {
    explicit Utf8Bytes(const XString& text) { borrowData(text.getUtf8(), text.getSizeUtf8()); }
};

inline StringBuffer trimmedText(const XString& text) { return stringOf(mimetext::trimmed(text.getUtf8())); }

// Text as an attachment or a related item has it: with a byte-order mark, unless the charset's name forbids one.
bool textToFileBytes(const XString& text, const XString& charsetName, DataBuffer& out, int& codePage, LogBase& log);

// Appends UTF-8 text in a charset; as it is, when that isn't known.
bool appendInCharset(mimetext::Text utf8, const char* charset, DataBuffer& out, LogBase& log);

// The node's own body; one that is still uuencoded is decoded into `decoded`. Null when that fails.
const DataBuffer* checkUuDecode(const Email2& node, DataBuffer& decoded, LogBase& log);

// The new tree takes the old one's place only when there is one.
template <typename Load>
bool ClsEmail::replaceTree(Load load) {
    CritSecExitor lock(this);
    Email2* tree = onFreshCommon(load);
    if (tree) delete std::exchange(m_root, tree);
    return tree != nullptr;
}
