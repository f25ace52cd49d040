#include "core/strings/parse/_zvExpression.h"

#include <cstring>
#include <string>
#include <vector>

#include "core/strings/chars/CStrings.h"
#include "core/strings/parse/ExpressionTermSource.h"

namespace {

enum Kind {
    kFalse,
    kTrue,
    kNot,
    kAnd,
    kOr,
    kLike,
    kContains,
    kEqual,
    kNotEqual,
    kGreater,
    kLess,
    kGreaterOrEqual,
    kLessOrEqual,
    kLiteral,
    kTerm,
    kOpen,
    kClose
};

struct Token {
    Kind kind;
    std::string text;

    bool isTruth() const { return kind == kFalse || kind == kTrue; }
    bool isValue() const { return kind == kLiteral || kind == kTerm; }
    bool isComparison() const { return kind >= kLike && kind <= kLessOrEqual; }
};

// In the order in which they are tried.
const struct {
    const char* text;
    Kind kind;
} kSymbols[] = {
    {"(", kOpen},
    {")", kClose},
    {"like", kLike},
    {"contains", kContains},
    {"not", kNot},
    {"or", kOr},
    {"||", kOr},
    {"and", kAnd},
    {"&&", kAnd},
    {"<=", kLessOrEqual},
    {">=", kGreaterOrEqual},
    {"!=", kNotEqual},
    {"!", kNot},
    {"<>", kNotEqual},
    {"=", kEqual},
    {">", kGreater},
    {"<", kLess},
};

constexpr char kBlanks[] = " \t\r\n";
constexpr char kBrackets[] = " \t\r\n()";
constexpr char kTermEnds[] = " \t\r\n()\"!=<>";    // no blank is needed before a comparison
constexpr char kWordEnds[] = " \t\r\n()\"!=<>&|";  // "Organization" is a term, and no "or"

// A backslash takes the next character as it is; at the end of the text it counts for nothing.
std::string readLiteral(const char*& p) {
    std::string text;
    for (; *p && *p != '"'; p++) {
        if (*p == '\\' && !*++p) return text;
        text += *p;
    }
    if (*p) p++;
    return text;
}

std::string readTerm(const char*& p) {
    std::string text;
    while (*p && !strchr(kTermEnds, *p)) {
        if (*p == '\\') {
            p++;
            if (!*p || strchr(kBrackets, *p)) break;  // these it doesn't protect
        }
        text += *p++;
    }
    return text;
}

Token readToken(const char*& p) {
    for (const auto& symbol : kSymbols) {
        size_t n = strlen(symbol.text);
        const bool isWord = *symbol.text >= 'a' && *symbol.text <= 'z';
        if (zvStrNICmp(p, symbol.text, n) != 0 || (isWord && !strchr(kWordEnds, p[n]))) continue;
        p += n;
        return {symbol.kind, {}};
    }
    if (*p != '"') {
        const bool isEscaped = *p == '\\';
        std::string term = readTerm(p);
        const bool isNumber = !isEscaped && !term.empty() && term.find_first_not_of("0123456789") == term.npos;
        return {isNumber ? kLiteral : kTerm, std::move(term)};
    }
    p++;
    return {kLiteral, readLiteral(p)};
}

class Evaluation {
  public:
    explicit Evaluation(ExpressionTermSource& source) : m_source(source) {}

    void push(Token token) {
        m_stack.push_back(std::move(token));
        while (reduce()) {
        }
    }
    bool result() { return !m_stack.empty() && isTrue(m_stack.front()); }

  private:
    // True when there may be more to do.
    bool reduce() {
        const size_t n = m_stack.size();
        if (n < 2) return false;
        Token& top = m_stack[n - 1];
        Token& second = m_stack[n - 2];
        if (n >= 3) {
            Token& third = m_stack[n - 3];
            if (third.kind == kOpen && top.kind == kClose && (second.isValue() || second.isTruth())) {
                third = second;
                m_stack.resize(n - 2);
                return true;
            }
            const bool joins = top.isTruth() && third.isTruth() && (second.kind == kAnd || second.kind == kOr);
            if (joins || (top.isValue() && third.isValue() && second.isComparison())) {
                bool truth = joins ? join(third, second.kind, top) : compare(third, second.kind, top);
                third = {truth ? kTrue : kFalse, {}};
                m_stack.resize(n - 2);
                return true;
            }
        }
        if (second.kind == kNot && (top.isValue() || top.isTruth())) {
            second.kind = isTrue(top) ? kFalse : kTrue;
            m_stack.pop_back();
            return true;
        }
        if (second.kind == kClose && top.kind == kOpen) m_stack.resize(n - 2);
        return false;
    }

    static bool join(const Token& left, Kind how, const Token& right) {
        return how == kAnd ? left.kind == kTrue && right.kind == kTrue : left.kind == kTrue || right.kind == kTrue;
    }

    void valueOf(const Token& token, StringBuffer& out) {
        if (token.kind == kLiteral) {
            out.append(token.text.c_str());
        } else {
            m_source.supplyTermValue(token.text.c_str(), out);
        }
    }

    bool compare(const Token& leftToken, Kind how, const Token& rightToken) {
        StringBuffer left, right;
        valueOf(leftToken, left);
        valueOf(rightToken, right);
        switch (how) {
            case kContains:
                return left.containsSubstringNoCase(right.getString());
            case kLike:
                if (rightToken.kind == kLiteral && right.containsChar('*'))
                    return wildcardMatch(left.getString(), right.getString(), false);
                return left.equalsIgnoreCase(right);
            case kEqual:
                return left.equalsIgnoreCase(right);
            case kNotEqual:
                return !left.equalsIgnoreCase(right);
            case kGreater:
                return left.compareNoCase(right.getString()) > 0;
            case kLess:
                return left.compareNoCase(right.getString()) < 0;
            case kGreaterOrEqual:
                return left.compareNoCase(right.getString()) >= 0;
            default:
                return left.compareNoCase(right.getString()) <= 0;
        }
    }

    // A term is true unless it is empty or a number that is 0; a literal never is.
    bool isTrue(const Token& token) {
        if (token.kind != kTerm) return token.kind == kTrue;
        StringBuffer value;
        m_source.supplyTermValue(token.text.c_str(), value);
        const char* p = value.getString();
        p += strspn(p, kBlanks);
        if (*p == '-' || *p == '+') p++;
        const size_t zeros = strspn(p, "0");
        const bool isZero = zeros && (p[zeros] < '1' || p[zeros] > '9');
        return value.getSize() > 0 && !isZero;
    }

    ExpressionTermSource& m_source;
    std::vector<Token> m_stack;
};

}  // namespace

bool _zvExpression::evaluate(ExpressionTermSource& source) const {
    int64_t open = 0;  // parentheses that lack their partner, quoted ones included
    for (const char* p = m_text.getString(); *p; p++) {
        if (*p == '(') ++open;
        if (*p == ')') --open;
    }

    Evaluation evaluation(source);
    for (int64_t i = open; i < 0; i++) evaluation.push({kOpen, {}});
    const char* p = m_text.getString();
    for (p += strspn(p, kBlanks); *p; p += strspn(p, kBlanks)) evaluation.push(readToken(p));
    for (int64_t i = 0; i < open; i++) evaluation.push({kClose, {}});
    return evaluation.result();
}
