
#include "core/time/ZelvaneSysTime.h"
#include "http/feeds/ClsAtom.h"
#include "http/feeds/ClsRss.h"
#include "RestClient.h"
#include "support/Mutations.h"

using std::string;

namespace {

string textOf(const Own<ClsRss>& rss, const char* tag, int index = 0) {
    XString out;
    return rss->MGetString(x(tag), index, out) ? out.getUtf8() : "false";
}

string textOf(const Own<ClsAtom>& atom, const char* tag, int index = 0) {
    XString out;
    return atom->GetElement(x(tag), index, out) ? out.getUtf8() : "false";
}

const string kMixed = "<div xmlns=\"http://www.w3.org/1999/xhtml\">Hello <b>big</b> &lt;world&#33;<br/></div>";
const string kAtom =
    "<a:feed xmlns:a='http://www.w3.org/2005/Atom'><a:entry><a:link rel='self' href='s'/><a:link href='h'/>"
    "<a:title>&lt;i&gt;</a:title><a:content type='xhtml'>\n" +
    kMixed + "\n</a:content></a:entry></a:feed>";

}  // namespace

TEST(Rss, ItemsStandOnTheirDocument) {
    const Own<ClsRss> rss;
    ASSERT_TRUE(
        rss->LoadRssString(x("<r:RDF><channel><title>It&#8217;s &amp;lt;</title></channel>"
                             "<item><dc:c>1</dc:c><dc:c><![CDATA[&lt;]]></dc:c></item></r:RDF>")));
    EXPECT_FALSE(rss->LoadRssString(x("<html><channel/></html>")));
    const Own<ClsRss> channel(rss->GetChannel(0)), item(channel->GetItem(0));
    ASSERT_TRUE(item);
    EXPECT_EQ(textOf(channel, "title") + textOf(item, "dc:c", 1), "It’s &lt;&lt;");
    EXPECT_EQ(textOf(rss, "channel|title") + textOf(rss, "0"), "falsefalse");
    EXPECT_TRUE(item->MSetString(x("dc:c"), 2, x("a\x02<")));
    EXPECT_FALSE(item->MSetString(x("dc:c"), 4, x("b")));
    item->Remove(x("dc:c"));
    for (const char* refused : {"no date", "Mon, 28 Dec 2026 10:00:00 XYZ"}) item->SetDateStr(x("pubDate"), x(refused));
    EXPECT_TRUE(has(rss.text(&ClsRss::ToXmlString), "<dc:c>a&lt;</dc:c>"));
    rss->NewRss();
    EXPECT_EQ(textOf(item, "dc:c", 1) + textOf(item, "pubDate"), "a<false");

    ZelvaneSysTime time;
    item->SetDateStr(x("pubDate"), x("2024-03-05T07:08:09+01:00"));
    EXPECT_TRUE(item->GetDate(x("pubDate"), time));
    EXPECT_EQ(time.toUnixTime_gmt64(), 1709618889);
    EXPECT_TRUE(item->GetDate(x("dc:c"), time));
    EXPECT_EQ(time.m_year, 0);
}

TEST(Atom, MarkupKeepsItsOrder) {
    const Own<ClsAtom> feed;
    ASSERT_TRUE(feed->LoadXml(x(kAtom)));
    const Own<ClsAtom> entry(feed->GetEntry(0));
    ASSERT_TRUE(entry);
    EXPECT_EQ(textOf(entry, "a:content") + textOf(entry, "a:title"), kMixed + "<i>");
    XString href;
    EXPECT_TRUE(entry->GetLinkHref(x("alternate"), href));
    EXPECT_TRUE(href.equalsUtf8("h"));

    EXPECT_EQ(entry->AddElementXml(x("x"), x("<?xml version='1.0'?><p>a<q/>b</p><second/>")), 0);
    EXPECT_EQ(entry->AddElementXHtml(x("x"), x("<p><b></p></b>")), -1);
    EXPECT_FALSE(entry->UpdateElementXHtml(x("x"), 0, x("<p>")) || entry->UpdateElement(x("x"), 1, x("no")));
    EXPECT_TRUE(entry->UpdateElementDateStr(x("a:content"), 0, x("Tue, 05 Mar 2024 07:08:09 +0100")));
    EXPECT_TRUE(feed->AddEntry(x(entry.text(&ClsAtom::ToXmlString))));
    EXPECT_FALSE(feed->AddEntry(x("<other/>")));
    const string xml = feed.text(&ClsAtom::ToXmlString);
    for (const string& piece : {kMixed, string("><p>a<q/>b</p></x>"), string("<a:content>2024-03-05T06:08:09Z<")})
        EXPECT_TRUE(has(xml, piece)) << xml;
}

TEST(Atom, NoTextBecomesMarkup) {
    for (const char* hostile :
         {"<t>\x01&lt;evil/></t>", "<t>&#1;&lt;evil/><![CDATA[]]></t>", "<t a='&#x01;&lt;evil/>'/>"}) {
        const Own<ClsAtom> feed;
        ASSERT_TRUE(feed->LoadXml(x(string("<feed>") + hostile + "</feed>")));
        feed->AddElement(x("u"), x("\x01<evil/>"));
        feed->SetTopAttr(x("v"), x("\x01<evil/>"));
        const string xml = feed.text(&ClsAtom::ToXmlString);
        EXPECT_FALSE(has(xml, "><evil")) << xml;
        EXPECT_FALSE(has(xml, "\"<evil")) << xml;
        EXPECT_FALSE(has(xml, "\x01")) << xml;
    }
    Mutations damaged(5000, "<>/&'\x01 !");
    while (damaged.next()) {
        const string text = damaged.copyOf(kAtom);
        const Own<ClsAtom> feed;
        feed->LoadXml(x(text));
        feed->AddElementXml(x("x"), x(text));
        const Own<ClsAtom> entry(feed->GetEntry(0));
        ASSERT_FALSE(has(feed.text(&ClsAtom::ToXmlString), "\x01"));
    }
}

TEST(Feeds, TellWhenTheyWereCutOff) {
    const Own<ClsRss> rss;
    const Own<ClsAtom> atom;
    const TempDir dir;
    EXPECT_TRUE(rss->LoadRssString(x("<rss><channel><item><link>https://example.")));
    EXPECT_TRUE(atom->LoadXml(x("<feed><entry><id>https://example.")));
    EXPECT_TRUE(has(rss.text(&ClsRss::get_LastErrorText), "is missing"));
    EXPECT_TRUE(has(atom.text(&ClsAtom::get_LastErrorText), "is missing"));
    EXPECT_FALSE(rss->LoadRssFile(x(dir.write("empty.xml", ""))));
    EXPECT_TRUE(has(rss.text(&ClsRss::get_LastErrorText), "The feed is empty"));
}

TEST(FeedsPeer, Downloads) {
    const string type = "Content-Type: application/rss+xml";
    ScriptedServer server(ScriptedServer::httpResponses({
        response("200 OK", type + "; charset=iso-8859-1\r\n",
                 "<?xml version='1.0' encoding='utf-8'?><item><t>\xE9</t></item>"),
        response("200 OK", type + "\r\n", "<?xml version='1.0' encoding='iso-8859-15'?><item><t>\xA4</t></item>"),
        response("404 No", "", "<item/>"),
    }));
    const Own<ClsRss> rss;
    for (const char* expected : {"1é", "1€", "0€"}) {
        const bool ok = rss->DownloadRss(x(server.url()), nullptr);
        EXPECT_EQ(std::to_string(ok) + textOf(rss, "t"), expected);
    }
    const Own<ClsAtom> atom;
    atom->LoadXml(x(kAtom));
    EXPECT_FALSE(atom->DownloadAtom(x(server.url()), nullptr) || atom->get_NumEntries() > 0);
}
