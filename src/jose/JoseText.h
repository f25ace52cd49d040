#pragma once

#include <string_view>

#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class ClsJsonObject;
class LogBase;

// The texts that tokens are made of: parts in base64url, between dots or in JSON.
namespace jose {

using Header = ClsRef<ClsJsonObject>;

inline std::string_view viewOf(const StringBuffer& text) { return {text.getString(), text.getSize()}; }
std::string_view trimmed(const StringBuffer& text);
bool appendText(std::string_view text, StringBuffer& out);

// False unless the text has exactly so many parts, which may be empty.
bool splitAtDots(std::string_view text, std::string_view* parts, unsigned int count);

bool appendEncoded(const DataBuffer& bytes, StringBuffer& out);
// "name":"base64url", with a comma before it unless it is the first of its object.
bool appendEncodedMember(const char* name, const DataBuffer& bytes, StringBuffer& out);
bool appendTextMember(const char* name, const StringBuffer& encoded, StringBuffer& out);
bool appendObjectMember(const char* name, ClsJsonObject& object, StringBuffer& out, LogBase& log);
bool appendMemberName(const char* name, StringBuffer& out);
// Replaces `out`. False unless the text is exactly what appendEncoded writes for the bytes (RFC 7515, section 2): what
// was skipped could be changed in a token that still holds. Only "=" may follow, which some issuers keep.
bool decode(std::string_view encoded, DataBuffer& out);
// For what an application has put into a header, in either alphabet. Foreign characters are skipped.
bool decodeAny(std::string_view encoded, DataBuffer& out);

// Each is null after a failure.
Header parse(std::string_view json, LogBase& log);
Header parseEncoded(std::string_view encoded, LogBase& log);
Header copyOfMember(ClsJsonObject& parent, const char* path);

// These replace `out`, and log nothing. The header may be null.
bool readParam(ClsJsonObject* header, const char* path, StringBuffer& out);
bool readEncodedParam(ClsJsonObject* header, const char* path, DataBuffer& out);  // as decode

// False when the header demands that its reader act on certain parameters: none of those that may be named so is known
// here (RFC 7515, section 4.1.11). The header may be null.
bool demandsNothing(ClsJsonObject* header, LogBase& log);

}  // namespace jose
