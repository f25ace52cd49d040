// Address lists as mailers really write them: little is refused, and nothing in a name ever becomes a recipient. Commas
// and semicolons separate complete addresses only: "Doe, Jo <jo@x>" and "old@x <new@x>" are one mailbox each.
#include <algorithm>

#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogContextExitor.h"
#include "mime/header/_zvEmailAddress.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

namespace {

constexpr int kMostDepth = 32;

enum class Token { Word, Quoted, EncodedWord, Comment, Open, Close, Comma, Semicolon, End, BrokenWord };

class Scanner {
  public:
    explicit Scanner(Text text) : m_rest(text) {}

    Token parseNextToken();
    Text text() const { return textOf(m_token); }
    bool followsSpace() const { return m_followsSpace; }
    Text rest() const { return m_rest; }

    bool m_inBrackets = false;  // ";" and "(" belong to an address there, and so does "," before the "@"

  private:
    Token take(size_t length, Token kind);
    Token encodedWord();
    Token quoted();
    Token word();
    size_t commentLength();

    Text m_rest;
    StringBuffer m_token;
    bool m_followsSpace = false;
    bool m_commentsClose = true;  // one search to the end is enough
};

Token Scanner::take(size_t length, Token kind) {
    length = std::min(length, m_rest.size());
    appendOneLine(m_token, m_rest.substr(0, length));
    m_rest.remove_prefix(length);
    return kind;
}

Token Scanner::parseNextToken() {
    m_token.weakClear();
    m_followsSpace = !m_rest.empty() && isSpace(m_rest[0]);
    m_rest = trimmedLeft(m_rest);
    if (m_rest.empty()) return Token::End;
    switch (m_rest[0]) {
        case '<':
            return take(1, Token::Open);
        case '>':
            return take(1, Token::Close);
        case ',':
            return take(1, Token::Comma);
        case ';':
            return take(1, Token::Semicolon);
        case '"':
            return quoted();
        case '(':
            if (const size_t length = commentLength()) return take(length, Token::Comment);
            break;
        case '=':
            if (beginsWith(m_rest, "=?")) return encodedWord();
            break;
    }
    return word();
}

Token Scanner::encodedWord() {
    const size_t mark = m_rest.find('?', 2);
    if (mark == npos) return take(npos, Token::BrokenWord);
    if (!hasQBIndicators(m_rest.substr(mark, 3))) return take(mark + 1, Token::BrokenWord);
    const size_t end = find(m_rest, "?=", mark + 3);
    return end == npos ? take(npos, Token::BrokenWord) : take(end + 2, Token::EncodedWord);
}

Token Scanner::quoted() {
    size_t at = 1;
    for (; at < m_rest.size() && m_rest[at] != '"'; at++) {
        if (m_rest[at] == '\\' && ++at == m_rest.size()) break;
        if (!isLineEnd(m_rest[at])) m_token.appendChar(m_rest[at]);
    }
    if (at + 1 < m_rest.size() && m_rest[at + 1] == '@') {  // a local part, which keeps its quotes
        m_token.weakClear();
        take(at + 1, Token::Word);
        return word();
    }
    m_rest.remove_prefix(std::min(at + 1, m_rest.size()));
    return Token::Quoted;
}

Token Scanner::word() {
    bool isAddress = false;
    size_t length = 0, groupName = 0;
    for (; length < m_rest.size(); length++) {
        const char c = m_rest[length];
        if (isSpace(c) || c == '<' || c == '>' || c == '"') break;
        if (c == ',' && (isAddress || !m_inBrackets)) break;
        if ((c == ';' || c == '(') && isAddress && !m_inBrackets) break;
        if (c == ':' && !isAddress && !m_inBrackets) groupName = length + 1;
        if (c == '@' && groupName) return take(groupName, Token::Word);  // Team:ann@example.com
        isAddress = isAddress || c == '@';
    }
    return take(length, Token::Word);
}

// 0 for a parenthesis that is never closed, or that would swallow a mailbox.
size_t Scanner::commentLength() {
    size_t depth = 0;
    for (size_t at = 0; m_commentsClose && at < m_rest.size() && m_rest[at] != '<'; at++) {
        if (m_rest[at] == '\\') {
            at++;
        } else if (m_rest[at] == '(') {
            depth++;
        } else if (m_rest[at] == ')' && --depth == 0) {
            return at + 1;
        }
    }
    m_commentsClose = false;
    return 0;
}

// Builds one mailbox after the other from the tokens.
class ListParser {
  public:
    ListParser(Text text, ExtPtrArray& list, int depth, bool isOneMailbox, LogBase& log)
        : m_scanner(text), m_list(list), m_depth(depth), m_isOneMailbox(isOneMailbox), m_log(log) {}

    bool parseList();

  private:
    enum class State { Start, InBrackets, AfterAddress, InName, BeforeClose };

    void step(Token token);
    bool isLocalMailbox() const;
    void takeAddress();
    void takeComment();
    void takeSeparator();
    void appendTo(StringBuffer& name, Token token);
    void takeNameAsAddress();
    void finish();
    void add(Text address);

    Scanner m_scanner;
    ExtPtrArray& m_list;
    const int m_depth;
    const bool m_isOneMailbox;  // all before its bracket is the name
    LogBase& m_log;
    State m_state = State::Start;
    Token m_previous = Token::Comma;
    StringBuffer m_name;
    bool m_nameStandsAlone = true;      // nothing but a separator came before it
    _zvEmailAddress* m_last = nullptr;  // the list's
    bool m_hasMemory = true;

    // What may yet turn out to be the name of an address in brackets, with the entries that were made of it.
    StringBuffer m_wholeName;
    int m_firstOfName = m_list.getSize();
    bool m_hasAddress = false;
};

bool endsMailbox(Text rest) {
    rest = trimmedLeft(rest);
    return rest.empty() || rest[0] == ',' || rest[0] == ';';
}

bool looksLikeAddress(Text word) {
    return (contains(word, '@') && word != "@") || contains(word, "CN=") || contains(word, "PN=");
}

void ListParser::add(Text address) {
    m_last = _zvEmailAddress::createNewObject();
    if (!m_last || !m_last->m_address.setN(address.data(), address.size()) || !m_last->m_friendlyName.set(m_name) ||
        !m_list.appendPtr(m_last)) {
        delete m_last;
        m_last = nullptr;
        m_hasMemory = false;
    }
    m_name.weakClear();
    m_nameStandsAlone = false;
}

void ListParser::appendTo(StringBuffer& name, Token token) {
    const bool betweenEncodedWords = m_previous == Token::EncodedWord && token == Token::EncodedWord;
    const bool afterWord = m_previous == Token::Word && token != Token::Semicolon && token != Token::Comma;
    if (name.getSize() && (afterWord || (m_scanner.followsSpace() && !betweenEncodedWords))) name.appendChar(' ');
    append(name, m_scanner.text());
}

// One word in brackets, as in "Cron Daemon <root>", is the address when a mailbox ends there.
bool ListParser::isLocalMailbox() const {
    if (m_state != State::InBrackets || m_previous != Token::Open || m_hasAddress) return false;
    const Text rest = trimmedLeft(m_scanner.rest());
    return beginsWith(rest, ">") && endsMailbox(rest.substr(1));
}

void ListParser::takeAddress() {
    m_hasAddress = true;
    if (m_state != State::InBrackets) {
        add(m_scanner.text());
        m_state = State::AfterAddress;
        return;
    }
    while (m_list.getSize() > m_firstOfName) delete m_list.pop();
    m_name.takeSb(m_wholeName);
    add(m_scanner.text());
    m_firstOfName = m_list.getSize();
    m_state = State::BeforeClose;
}

// a@b (Ann)
void ListParser::takeComment() {
    const Text comment = m_scanner.text();
    if (!m_last || !m_last->m_friendlyName.isEmpty()) return;
    const Text name = trimmed(comment.substr(1, comment.size() - 2));
    m_last->m_friendlyName.setN(name.data(), name.size());
}

void ListParser::takeNameAsAddress() {
    StringBuffer address;
    address.takeSb(m_name);
    if (address.getSize()) add(textOf(address));
}

void ListParser::takeSeparator() {
    if (m_state == State::InName) takeNameAsAddress();
    m_state = State::Start;
    m_nameStandsAlone = true;
    if (!m_hasAddress || m_isOneMailbox) return;
    m_wholeName.weakClear();
    m_firstOfName = m_list.getSize();
    m_hasAddress = false;
}

void ListParser::step(Token token) {
    const bool isBehindAddress = m_state == State::AfterAddress || m_state == State::BeforeClose;
    const bool isAddress = token == Token::Word && (looksLikeAddress(m_scanner.text()) || isLocalMailbox());
    const bool isSeparator = token == Token::Comma || (token == Token::Semicolon && m_name.getSize() == 0);
    const bool endsName = token == Token::Open || token == Token::Close || token == Token::BrokenWord ||
                          (isAddress && m_state == State::InBrackets) || (isSeparator && m_wholeName.getSize() == 0);
    if (!endsName) appendTo(m_wholeName, token);
    if (isAddress) {
        takeAddress();
    } else if (token == Token::Comment && isBehindAddress) {
        takeComment();
    } else if (token == Token::Comment && m_state == State::InName && !m_name.containsChar(' ') &&
               endsMailbox(m_scanner.rest())) {
        takeNameAsAddress();
        takeComment();
        m_state = State::AfterAddress;
        m_hasAddress = true;
    } else if (isSeparator) {
        takeSeparator();
    } else if (token == Token::Open) {
        m_state = State::InBrackets;
    } else if (token == Token::Close || token == Token::BrokenWord) {
        m_state = token == Token::Close && m_state == State::BeforeClose ? State::AfterAddress : State::Start;
    } else if (token != Token::Comment || m_state != State::InBrackets) {
        appendTo(m_name, token);
        m_state = State::InName;
    }
    m_scanner.m_inBrackets = m_state == State::InBrackets;
    m_previous = token;
}

// A last name without an address: some mailers encode a whole mailbox as one word.
void ListParser::finish() {
    if (!m_name.containsSubstring("?B?") && !m_name.containsSubstring("?Q?")) return takeNameAsAddress();
    if (!m_nameStandsAlone) return;
    ContentCoding::QB_DecodeToUtf8(m_name, m_log);
    _zvEmailAddress inner;
    if (!inner.loadSingleEmailAddr(m_name.getString(), m_depth, m_log)) return;
    m_name.setString(inner.m_friendlyName.getString());
    add(textOf(inner.m_address));
}

bool ListParser::parseList() {
    for (Token token; m_hasMemory && (token = m_scanner.parseNextToken()) != Token::End;) step(token);
    finish();
    return m_hasMemory;
}

// Decoding it then can't let a name pass for the address: there is no other.
bool isAllEncoded(Text text) {
    if (!beginsWith(text, "=?") || !endsWith(trimmed(text), "?=")) return false;
    Scanner scanner(text);
    for (Token token; (token = scanner.parseNextToken()) != Token::End;) {
        if (token != Token::EncodedWord && contains(scanner.text(), '@')) return false;
    }
    return true;
}

bool parse(Text text, bool isOneMailbox, ExtPtrArray& list, int depth, LogBase& log) {
    if (!isAllEncoded(text)) return ListParser(text, list, depth, isOneMailbox, log).parseList();
    StringBuffer decoded;
    append(decoded, text);
    ContentCoding::QB_DecodeToUtf8(decoded, log);
    return ListParser(textOf(decoded), list, depth, isOneMailbox, log).parseList();
}

}  // namespace

bool _zvEmailAddress::parseAndLoadList(const char* text, ExtPtrArray& list, int depth, LogBase& log) {
    if (!text || depth > kMostDepth) return false;
    LogContextExitor context(log, "parseEmailAddressList", log.m_verboseLogging);
    return parse(text, false, list, depth, log);
}

bool _zvEmailAddress::loadSingleEmailAddr(const char* text, int depth, LogBase& log) {
    if (!text || depth >= kMostDepth) return false;
    ExtPtrArray list;
    list.m_ownsObjects = true;
    parse(text, true, list, depth + 1, log);
    clearEmailAddress();
    if (list.getSize() == 0) return false;
    copyEmailAddress(*static_cast<_zvEmailAddress*>(list.elementAt(0)));

    // All of "Ann <a@b>" stood in quotes.
    const Text address = textOf(m_address);
    if (m_friendlyName.isEmpty() && findUnquoted(address, '<') != npos && contains(address, '>')) {
        list.removeAllObjects();
        parse(address, true, list, depth + 1, log);
        if (list.getSize()) copyEmailAddress(*static_cast<_zvEmailAddress*>(list.elementAt(0)));
    }
    return true;
}
