/*
 * Evaluates textual conditions against a record of named values and checks whether they hold. The
 * expression asks its term source for the value of a name, and Record answers from a fixed table,
 * so each case is decided by its text and that table alone. Broken input counts as well: it has to
 * give a result, not an error.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/log/LogNull.h"
#include "core/strings/parse/_zvExpression.h"
#include "core/strings/parse/ExpressionTermSource.h"

namespace {

class Record : public ExpressionTermSource {
  public:
    // A name that isn't in the table leaves the buffer as it is, so an unknown term such as body
    // is empty and counts as false. Names are compared with their case.
    void supplyTermValue(const char* term, StringBuffer& out) override {
        // Organization and Not-Before begin like operators and must still be read as whole terms.
        // The term "or" can be reached only as \or.
        static const struct {
            const char *name, *value;
        } fields[] = {{"Subject", "Monthly REPORT"},
                      {"X-Count", "10"},
                      {"zero", "00"},
                      {"x", "1"},
                      {"y", "2"},
                      {"z", "3"},
                      {"word", "Monthly report"},
                      {"a b", "escaped"},
                      {"Organization", "Acme"},
                      {"Not-Before", "1"},
                      {"or", "2"}};
        for (const auto& field : fields) {
            if (!strcmp(term, field.name)) out.append(field.value);
        }
    }
};

bool holds(const char* text) {
    Record record;
    return _zvExpression(text).evaluate(record);
}

TEST(Expression, Evaluates) {
    // Comparisons ignore case and go by text, so "10" is less than "9". A bare word on the right
    // is a term whose value is used, but a bare number is a literal. "and" and "or" have equal
    // rank: the case with || and && is (true or true) and false. Missing or surplus parentheses
    // are tolerated.
    static const struct {
        const char* text;
        bool holds;
    } cases[] = {
        {"", false},
        {"Subject = \"monthly report\"", true},
        {"Subject <> \"monthly report\"", false},
        {"Subject like \"*report*\"", true},
        {"Subject like \"monthly?report\"", false},
        {"Subject like word", true},
        {"Subject CONTAINS \"REP\"", true},
        {"X-Count > \"9\"", false},  // as texts
        {"X-Count <= \"10\"", true},
        {"(x = \"1\"", true},
        {"x = \"1\")", true},
        {"not body", true},
        {"!zero", true},
        {"zero", false},
        {"Subject", true},
        {"not \"literal\"", true},
        {"x = \"1\" and y = \"0\" or z = \"3\"", true},
        {"x = \"0\" and (y = \"0\" or z = \"3\")", false},
        {"x = \"1\" || y = \"2\" && z = \"0\"", false},  // from left to right
        {"not (x = \"0\")", true},
        {"\"a\\\"b\" = \"a\\\"b\"", true},
        {"\\not", false},  // a term of that name
        {"Organization = \"Acme\"", true},
        {"Notes = \"Acme\"", false},
        {"Not-Before = \"1\" and(\\or = \"2\")", true},
        {"Subject like\"*report*\" OR!x", true},
        {"x=\"1\"and y=2", true},
        {"x!=1 or Subject=1", false},
        {"\\", false},
        {"\"open\\", false},
        {"x \\ = \"1\"", true},
        {")(", false},
    };
    for (const auto& c : cases) EXPECT_EQ(c.holds, holds(c.text)) << c.text;
}

TEST(Expression, TakesDeepNesting) {
    // A parser that called itself for each level could run out of stack here. The parentheses are
    // never closed, which is allowed.
    std::string text(200000, '(');
    EXPECT_TRUE(holds((text + "x = \"1\"").c_str()));
    // The number is odd, so the negations turn the true x into false.
    text.assign(200001, '!');
    EXPECT_FALSE(holds((text + "x").c_str()));
}

}  // namespace
