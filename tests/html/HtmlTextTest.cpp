/*
 * Each test loads a snippet into a _zvHtml, runs one operation through a function pointer, and
 * compares either the changed HTML or the list of links collected from it. A new object per case
 * keeps cases apart.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/containers/ExtPtrArraySb.h"
#include "html/_zvHtml.h"

namespace {

// unSpam decodes inside tags only, so the outer %41 stays; %68 becomes h, but %80 is kept. An
// address that would decode to a quote or angle bracket is left whole. Deleting between markers
// needs both of them.
TEST(HtmlText, Changes) {
    const struct {
        void (*change)(_zvHtml&);
        const char *before, *after;
    } cases[] = {
        {[](_zvHtml& h) { h.removeComments(); }, "a<!-- x -->b<!DOCTYPE html>c<!open", "abc"},
        {[](_zvHtml& h) { h.unSpam(); }, "%41<A href=\"%68ttp://&#119;eb%80%00&#46\">%41",
         "%41<A href=\"http://web%80.\">%41"},
        {[](_zvHtml& h) { h.unSpam(); }, "<a width=\"100%\" href=\"%22%3E&#60;b\">",
         "<a width=\"100%\" href=\"%22%3E&#60;b\">"},
        {[](_zvHtml& h) { h.replaceCommentDelimited("n", "new"); }, "<!--/n -->a<!--n -->old<!--/n -->b",
         "<!--/n -->a<!--n -->new<!--/n -->b"},
        {[](_zvHtml& h) { h.deleteCommentDelimited("n"); }, "a<!--n -->old<!--/n -->b", "ab"},
        {[](_zvHtml& h) { h.deleteCommentDelimited("n"); }, "a<!--n -->old", "a<!--n -->old"},
    };
    for (const auto& c : cases) {
        _zvHtml html;
        html.setHtml(c.before);
        c.change(html);
        EXPECT_STREQ(html.getHtml_CAREFUL(), c.after);
    }
}

// getHyperlinkUrls2 reduces addresses to scheme and host in lower case, without user names. An "@"
// after a slash, "#" or backslash isn't part of the host, so evil.org wins over bank.com. getHrefs
// cuts "/x+y" to "/x"; getHrefsNoChopping keeps "a?b&c".
TEST(HtmlText, Links) {
    const auto sites = [](_zvHtml& h, ExtPtrArraySb& out) { h.getHyperlinkUrls2(out); };
    const struct {
        void (*collect)(_zvHtml&, ExtPtrArraySb&);
        const char *html, *found;
    } cases[] = {
        {sites, "<a href=\"HTTP://bank.com@Evil.Org/p?q\">", "http://evil.org "},
        {sites, "<a href=\"https://a.b/@user.name\">", "https://a.b "},
        {sites, R"("http://evil.org#@bank.com" "http://evil.net\@bank.com")", "http://evil.org http://evil.net "},
        {sites, "https://c.d/x see http://%61.b, http://localhost/ http://", "http://a.b https://c.d "},
        {[](_zvHtml& h, ExtPtrArraySb& out) { h.getHrefs(out); },
         "<a HREF=\"mailto:u@a.b?s\"><a href=\"\"><a href=\"/x+y", "a.b /x "},
        {[](_zvHtml& h, ExtPtrArraySb& out) { h.getHrefsNoChopping(out); },
         "<A title='>' href=a?b&c><abbr href=x><a name=n><a href='d'", "a?b&c d "},
    };
    for (const auto& c : cases) {
        _zvHtml html;
        html.setHtml(c.html);
        ExtPtrArraySb list;
        // Set before collecting, so that the list frees the strings added to it.
        list.m_ownsObjects = true;
        c.collect(html, list);
        std::string found;
        for (int i = 0; i < list.getSize(); ++i) found += list.strAt(i) + std::string(" ");
        EXPECT_EQ(found, c.found);
    }
}

}  // namespace
