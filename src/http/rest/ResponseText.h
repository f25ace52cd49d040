#pragma once

class DataBuffer;
class HttpResult;
class LogBase;
class XString;

// The body of an API's response as text: in the charset that its Content-Type names; without one, as UTF-8 if it is
// that; else as a browser would guess. Empties `body` and replaces `text`.
bool takeResponseText(DataBuffer& body, const HttpResult& result, XString& text, LogBase& log);
