#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "xmlsig/DSigReference.h"
#include "xmlsig/XmlSigAlgorithms.h"
#include "xmlsig/XmlSigMap.h"

struct XmlSigQuirks;

// A document's text as references see it. Transforms don't edit it: they name elements to leave out, and the
// referenced element is canonicalised once, so a reference costs what it covers.
class SignedText {
  public:
    enum Reason {
        kOk = 0,
        kMismatch = 1,
        kNoExternalData = 2,
        kNoReference = 3,
        kNotCanonical = 5,
        kOtherFailure = 99
    };
    // The signature that has the reference. While that is being made, there is only the element that is to hold it.
    struct Owner {
        int signature;
        int parent;
    };

    explicit SignedText(const XmlSigQuirks& quirks) : m_quirks(quirks) {}
    bool load(const StringBuffer& text, LogBase& log);  // which must stay as it is; as XmlSigMap::scan
    const XmlSigMap& map() const { return m_map; }

    // Of a reference into this document, in base64.
    Reason digest(const DSigReference& reference, const Owner& owner, StringBuffer& out, LogBase& log);

    // A sender can have the same text read over and over, before any key is tried. From here on, digests fail once they
    // have gone through many times the document.
    void limitWork();

    // Whether the enveloped-signature transform has two readings.
    bool hasFollowing(int signature) { return signatureAndFollowing(signature).size() > 1; }

    // The element that stands for the document around one in a SignedInfo; kNone for the document itself. A DTE counts
    // once a reference has led into it.
    int topAround(int element) const;
    // Appends the element as if `top` were the document element.
    bool canonicalize(int element, int top, const xmlsig::Canonicalization& method, StringBuffer& out,
                      LogBase& log) const {
        return canonicalize({element, top}, {}, method, nullptr, out, log);
    }

  private:
    struct Target {
        int element;  // kNone: the whole document
        int top;
    };
    struct Cuts {
        const std::vector<int>* elements;  // in document order, none inside another
        bool afterSelection;               // those around the target don't matter any more
    };
    // What the transforms of a reference come to.
    struct Plan {
        std::vector<Cuts> cuts;
        std::vector<int> ownSignatures;
        std::vector<xmlsig::Canonicalization> methods;
        bool namesCuts = false;  // other than the one that goes without saying
        bool base64 = false;
    };
    // An element of which a document may have one at most.
    struct Single {
        int element = XmlSigMap::kNone;
        bool isDoubled = false;
    };

    Single findSingle(const char* name, char behindName) const;
    bool mayGoOn(LogBase& log) const;
    Reason findTargets(const StringBuffer& fragment, const Single& document, std::vector<Target>& targets,
                       LogBase& log);
    bool plan(const DSigReference& reference, const StringBuffer& fragment, const Owner& owner, Plan& plan,
              LogBase& log);
    const std::vector<int>* cutsOfXPath(const DSigReference::Transform& transform, const Owner& owner, LogBase& log);
    bool isInNamespaceOfSignatures(const XmlSigMap& map, int element) const;
    const std::set<std::string_view>& ownNames();
    bool isOnlySignature(const XmlSigMap& map, int signature);
    const std::vector<int>& signatureAndFollowing(int signature);
    bool cutsInside(int element, const Plan& plan, std::vector<int>& cuts) const;
    Reason digestTargets(const std::vector<Target>& targets, const Plan& plan, const Owner& owner, int hashId,
                         StringBuffer& out, LogBase& log) const;
    // With a drain, `out` gets only what that hasn't taken.
    bool transform(const Target& target, const Plan& plan, const Owner& owner, XmlCanon::Drain* drain,
                   StringBuffer& out, LogBase& log) const;
    bool transformWithout(const Target& target, const std::vector<int>& cuts, const Plan& plan, XmlCanon::Drain* drain,
                          StringBuffer& out, LogBase& log) const;
    bool canonicalize(const Target& target, const std::vector<int>& cuts, const xmlsig::Canonicalization& method,
                      XmlCanon::Drain* drain, StringBuffer& out, LogBase& log) const;

    const XmlSigQuirks& m_quirks;
    XmlSigMap m_map;
    Single m_doda, m_cmaDocument;
    int m_lastDte = XmlSigMap::kNone;
    std::map<std::string, std::vector<int>> m_cutsByXPath;
    std::map<int, std::vector<int>> m_following;           // by signature, which comes first
    std::map<std::string, std::string> m_digests;          // of equal references
    std::optional<std::set<std::string_view>> m_ownNames;  // once they are needed
    mutable uint64_t m_work = 0;                           // bytes read and written
    uint64_t m_workLimit = UINT64_MAX;
};
