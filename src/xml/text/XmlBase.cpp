#include "xml/text/XmlBase.h"

#include <algorithm>
#include <vector>

using std::string_view;

namespace {

// Each part with what introduces or ends it; so an empty one isn't there.
struct Parts {
    string_view scheme, authority, path, query;

    explicit Parts(string_view uri) {
        uri = uri.substr(0, uri.find('#'));
        // A colon ends a scheme only when no "/" or "?" comes before it, so "a/b:c" is all path.
        const size_t schemeEnd = uri.find_first_of(":/?");
        if (schemeEnd != string_view::npos && uri[schemeEnd] == ':') scheme = take(uri, schemeEnd + 1);
        if (uri.substr(0, 2) == "//") authority = take(uri, uri.find_first_of("/?", 2));
        path = take(uri, uri.find('?'));
        query = uri;
    }

  private:
    static string_view take(string_view& text, size_t size) {
        const string_view taken = text.substr(0, size);
        text.remove_prefix(taken.size());
        return taken;
    }
};

std::string withoutDotSegments(string_view path) {
    const bool isAbsolute = !path.empty() && path[0] == '/';
    bool isFolder = false;
    std::vector<string_view> kept;
    for (size_t at = 0; at < path.size();) {
        const size_t end = std::min(path.find('/', at), path.size());
        const string_view segment = path.substr(at, end - at);
        isFolder = end < path.size() || segment == "." || segment == "..";
        at = end + 1;
        if (segment.empty() || segment == ".") continue;
        // A relative path keeps a ".." that has nothing left to cancel, as in "../../x"; an
        // absolute one drops it at the root.
        if (segment != ".." || (!isAbsolute && (kept.empty() || kept.back() == ".."))) {
            kept.push_back(segment);
        } else if (!kept.empty()) {
            kept.pop_back();
        }
    }
    std::string out(isAbsolute ? "/" : "");
    for (size_t i = 0; i < kept.size(); ++i) out.append(i ? "/" : "").append(kept[i]);
    return isFolder && !kept.empty() ? out + '/' : out;
}

}  // namespace

std::string joinXmlBases(string_view outer, string_view inner) {
    const Parts base(outer), given(inner);
    const bool hasPlace = !given.scheme.empty() || !given.authority.empty();
    std::string path(given.path), query(given.query);
    if (!hasPlace && path.empty()) {
        path = base.path;
        if (query.empty()) query = base.query;
    } else if (!hasPlace && path[0] != '/') {
        const size_t folderEnd = base.path.rfind('/') + 1;
        const string_view last = base.path.substr(folderEnd);
        std::string folder(last == ".." ? base.path : base.path.substr(0, folderEnd));
        // A last ".." names a folder, and a path behind an authority needs a slash, or "//h" and
        // "x" would become "//hx".
        if (last == ".." || (folder.empty() && !base.authority.empty())) folder += '/';
        path = folder + path;
    }
    std::string joined(given.scheme.empty() ? base.scheme : given.scheme);
    return joined.append(hasPlace ? given.authority : base.authority).append(withoutDotSegments(path)).append(query);
}
