#pragma once

#include <functional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

class StringBuffer;

// All the ways in which HTML may refer to the parts beside it, and the paths of their files. A reference goes to the
// part that it names most exactly, and among equals to the first.
class ReferenceMap {
  public:
    // The following calls describe this part.
    void addPart(const StringBuffer& htmlPath);
    void addContentId(const StringBuffer& id);  // without angle brackets
    enum Closeness { kLocation, kShortLocation, kName, kNumKinds };
    void addReference(Closeness closeness, const char* reference);

    // In one pass: "cid:" references anywhere, the others in url() and in the attributes that name a file.
    bool rewrite(StringBuffer& html);

    struct Part {
        std::string path;
        bool isReferenced = false;
    };
    const std::vector<Part>& parts() const { return m_parts; }

  private:
    using Index = std::unordered_map<std::string, size_t>;

    Part* findContentId(const char* id, const char*& end);
    Part* findReference(const std::string& reference, bool mayBeName);
    const char* replaceCid(const char* colon, const char* text, const char*& written, StringBuffer& out);
    const char* replaceValue(const char* value, const char* stops, bool mayBeName, const char*& written,
                             StringBuffer& out);
    const char* replaceSrcset(const char* value, const char*& written, StringBuffer& out);

    std::vector<Part> m_parts;
    Index m_contentIds;
    std::set<size_t, std::greater<>> m_idLengths;
    Index m_exact[kNumKinds];
    Index m_loose[kNumKinds];  // decoded, and in lower case
};
