#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/text/_zvCharset.h"
#include "http/response/HttpResult.h"
#include "mail/mht/MarkupTag.h"
#include "mail/mht/Mhtml.h"
#include "mime/entity/MimeMessage2.h"

// How far the references of a document or a style sheet are trusted.
struct MhtmlTrust {
    // That of what has been fetched from the URL under this trust.
    MhtmlTrust following(const StringBuffer& url) const;
    bool allows(const StringBuffer& url) const;

    bool cameOverHttp = false;  // it may name no file
    HttpOrigin home;            // if it came over HTTP: no other server gets the login
};

// Something that is to become a part. There is one for each URL in a conversion.
struct MhtmlResource {
    enum State { kWanted, kPacked, kLeftOut };

    StringBuffer url;  // or a path, as the HTML has it
    StringBuffer contentId;
    MhtmlTrust trust;
    bool isFrame = false;
    State state = kWanted;
};

// One HTML document: the page, or a frame.
struct MhtmlContext {
    StringBuffer html;  // in UTF-8; as it came when it has no charset
    _zvCharset charset;
    StringBuffer baseUrl;   // of a directory; may be empty
    StringBuffer localDir;  // where relative paths begin
    bool isLocal = false;   // the references of its resources stay relative
    MhtmlTrust trust;
    int level = 0;  // 0 for the page
    bool dropsScripts = false;
    std::vector<MhtmlResource*> contentParts;  // in the order of the text
    std::unordered_set<std::string> importedSheets;
};

// One run of an Mhtml. Each document is rewritten in a single walk over its tags, which collects its resources; those
// are then fetched, frames by way of the same steps.
class MhtmlConversion {
  public:
    MhtmlConversion(Mhtml& builder, const Mhtml::Call& call) : m_builder(builder), m_call(call), m_log(call.log) {}

    // ---- Getting the page ----
    bool loadWebPage(const char* url, MhtmlContext& page);
    bool loadFile(const char* path, MhtmlContext& page);
    void takeGivenHtml(StringBuffer& utf8, MhtmlContext& page);

    // The whole message, from a page that one of the calls above has loaded.
    bool convertHtml1(MhtmlContext& page, StringBuffer& out);

  private:
    static constexpr int kMostLevels = 16;  // of frames, imports and includes
    static constexpr int kMostFetches = 10000;
    class Walk;

    // ---- Documents: MhtmlConversion.cpp ----
    void decodeDocument(DataBuffer& bytes, const StringBuffer& servedAs, const _zvCharset& otherwise,
                        MhtmlContext& document);
    void applyBaseTag(MhtmlContext& document);
    bool convertHtml2(MhtmlContext& document);  // one document in place, and the parts that it needs
    bool fillHtmlPart(MhtmlContext& document, MimeMessage2& part);
    bool emit(StringBuffer& out);

    // ---- Resolving and fetching: MhtmlFetch.cpp ----
    struct Fetched {
        DataBuffer bytes;
        HttpResult result;      // over HTTP
        StringBuffer location;  // the URL at the end of all redirects, or the file's path
    };
    void getRootAndBase(const StringBuffer& url, MhtmlContext& document);
    StringBuffer buildFullUrl(const MhtmlContext& document, const char* reference);
    StringBuffer buildFullImageUrl(const MhtmlContext& document, const char* reference);
    static bool isHtmlUrl(const StringBuffer& url);
    bool mayGoOn(int level);  // counts a fetch
    bool mayFetch(const MhtmlTrust& trust, const StringBuffer& url);
    bool quickRequest(const UrlObject& url, Fetched& out);
    bool getWebPageUtf8(const UrlObject& url, Fetched& out);
    bool getWebImage1(const StringBuffer& url, const MhtmlTrust& trust, Fetched& out);
    bool getFile(const char* reference, const StringBuffer& localDir, Fetched& out);
    bool getImage(const StringBuffer& url, const MhtmlTrust& trust, const StringBuffer& localDir, Fetched& out);
    void warnOfMissing(const StringBuffer& url, const Fetched& fetched);
    void processIncludes(StringBuffer& html, const StringBuffer& localDir, int level);

    // ---- References: MhtmlReferences.cpp ----
    bool rewriteReferences(MhtmlContext& document);
    void cleanHtmlTag(const StringBuffer& tag, StringBuffer& out);
    bool toBeEmbedded(const StringBuffer& url) const;
    MhtmlResource& addUrlToUniqueList(MhtmlContext& document, const StringBuffer& url, const MhtmlTrust& trust);
    StringBuffer referenceTo(const MhtmlResource& resource) const;

    // ---- Style sheets: MhtmlStyles.cpp. They append. ----
    struct Sheet {
        MhtmlContext& document;
        StringBuffer address;  // as the document would name it; empty for the document's own style elements
        MhtmlTrust trust;
        int level = 0;
    };
    StringBuffer resolveInSheet(const Sheet& sheet, const StringBuffer& reference);
    bool fetchSheet(Sheet& sheet, StringBuffer& text);
    void handleStyleImports(const Sheet& sheet, const StringBuffer& text, StringBuffer& out);
    bool importSheet(const Sheet& importer, const StringBuffer& reference, StringBuffer& out);
    void updateStyleUrls(const Sheet& sheet, const StringBuffer& text, StringBuffer& out);
    const char* updateStyleUrl(const Sheet& sheet, const char* argument, bool isPicture, StringBuffer& out);
    bool downloadStyle(Sheet sheet, const StringBuffer& attributes, StringBuffer& out);
    void addExtraStyleSheets(MhtmlContext& document, StringBuffer& out);

    // ---- Parts: MhtmlParts.cpp ----
    bool isPage(const Fetched& fetched);  // else it would be destroyed as a text
    bool isImageExcluded(const StringBuffer& url) const;
    bool addResources(MhtmlContext& document);
    bool addResource(MhtmlContext& document, MhtmlResource& resource);
    void describePart(const MhtmlResource& resource, const StringBuffer& type, MimeMessage2& part);
    bool fillPart(const MhtmlResource& resource, DataBuffer& bytes, MimeMessage2& part);
    bool convertSubDocument(const MhtmlContext& parent, const MhtmlResource& resource, Fetched& fetched,
                            MimeMessage2& part);
    void putBackUrls(MhtmlContext& document) const;

    Mhtml& m_builder;
    const Mhtml::Call& m_call;
    LogBase& m_log;
    StringBuffer m_pageUrl;
    MimeMessage2 m_message;
    std::unordered_map<std::string, MhtmlResource> m_resources;  // by URL or whole path
    int m_numFetches = 0;
    int m_frameCounter = 0;
    bool m_aborted = false;
};
