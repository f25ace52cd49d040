#pragma once

#include "mime/header/MimeText.h"

// Cuts the body of a multipart entity into its parts, in place. What stands before the first delimiter and behind the
// closing one belongs to none.
class PartSplitter {
  public:
    enum class Where { AtLineStarts, Anywhere };

    explicit PartSplitter(mimetext::Text body) : m_body(body) {}

    // Finds the first delimiter; false when no part follows one. May be tried again in another way.
    bool start(mimetext::Text boundary, Where where);
    // Be it only a closing one. Behind the last part, that it has an end.
    bool sawDelimiter() const { return m_last.begin != mimetext::npos; }
    bool next(mimetext::Text& part);

  private:
    struct Delimiter {
        size_t begin = mimetext::npos;
        size_t end = mimetext::npos;  // behind its line
        bool closes = false;
        bool endsInCrLf = false;
    };
    Delimiter findDelimiter(size_t from) const;

    const mimetext::Text m_body;
    StringBuffer m_dashBoundary;
    Where m_where = Where::AtLineStarts;
    Delimiter m_last;
};
