// What is known of domain names.
#include <string_view>

#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "net/system/NetAddress.h"
#include "net/url/ZelvaneUrl.h"

using std::string_view;

static constexpr auto kNowhere = string_view::npos;

// Lists of labels, each with a space behind it.
static constexpr string_view kTopLevel =
    "com edu gov net org info it fr au jp uk nl us biz xxx de ad ae af ag ai al am an ao aq ar as at aw az ac ba "
    "bb bd be bf bg bh bi bj bm bn bo br bs bt bv bw by bz ca cc cf cg ch ci ck cd cl cm cn co cr cs cu cv cx cy "
    "cz dj dk dm do dz ec ee eg eh er es et fi fj fk fm fo fx ga gb gd ge gf gh gi gl gm gn gp gq gr gs gt gu gw "
    "gy hk hm hn hr ht hu id ie il in io iq ir is jm jo ke kg kh ki km kn kp kr kw ky kz la lb lc li lk lr ls lt "
    "lu lv ly ma mc md mg mh mk ml mm mn mo mp mq mr ms mt mu mv mw mx my mz na nc ne nf ng ni no np nr nt nu nz "
    "om pa pe pf pg ph pk pl pm pn pr pt pw py qa re ro ru rw sa sb sc sd se sg sh si sj sk sl sm sn so sr st su "
    "sv sx sy sz tc td tf tg th tj tk tm tn to tp tr tt tv tw tz ua ug um uy uz va vc ve vg vi vn vu wf ws ye yt "
    "yu za zm zr zw int mil aero coop name museum arpa nato ";
static constexpr string_view kGeneric = "com org edu net mil biz info coop name aero museum ";
static constexpr string_view kChineseProvinces =
    "ah bj cq fj gd gs gz gx ha hb he hi hl hn jl js jx ln nm nx qh sc sd sh sn sx tj xj xz yn zj ";
static constexpr string_view kRegistries = "co com edu org net ";

// Compares whole labels and heeds case. The space behind the last label of a list is needed, or
// the loop would end before testing it. An empty label matches nothing, since no list has an empty
// entry.
static bool isAmong(string_view list, string_view label) {
    for (size_t end; (end = list.find(' ')) != kNowhere; list.remove_prefix(end + 1)) {
        if (list.substr(0, end) == label) return true;
    }
    return false;
}

// The end of the name from its nth label from the end on; all of it when it has no more.
static string_view lastLabels(string_view name, int n) {
    // Counts dots from the end: for "a.b.test" and 2 the second dot is the one behind "a", which
    // gives "b.test".
    for (size_t i = name.size(); i > 0; --i) {
        if (name[i - 1] == '.' && --n == 0) return name.substr(i);
    }
    return name;
}

static string_view firstLabel(string_view name) { return name.substr(0, name.find('.')); }

// The result must reach to the end of the name, because GetDomainBase uses it as a C string.
static string_view baseOf(string_view name) {
    const string_view two = lastLabels(name, 2), three = lastLabels(name, 3);
    const string_view last = lastLabels(name, 1), second = firstLabel(two);
    // Generic endings are settled here, so "a.b.com" gives "b.com" before the rules for countries
    // apply.
    if (two.size() == name.size() || isAmong(kGeneric, last)) return two;
    if (last == "us") {
        if (second.size() != 2 && second != "dni" && second != "fed") return two;
        return name.substr(0, 4) == "www." ? name.substr(4) : name;
    }
    const bool isProvince = last == "cn" && isAmong(kChineseProvinces, second);
    // An empty third label doesn't count, so ".gov.uk" gives "gov.uk".
    const bool isGovernment = second == "gov" && last.size() == 2 && !firstLabel(three).empty();
    // "a.b.co.uk" has "co" in second place, a registry, so three labels stay: "b.co.uk".
    return isProvince || isGovernment || isAmong(kRegistries, second) ? three : two;
}

void ZelvaneUrl::GetDomainBase(const StringBuffer& host, StringBuffer& out) {
    StringBuffer name(host);
    name.trim2();
    for (const char end : {'%', '&', '?', '=', ' '}) name.chopAtFirstChar(end);
    name.trim2();
    const bool isAddress = NetAddress().parse(name.getString());
    out.setString(isAddress ? name.getString() : baseOf(name.getString()).data());
}

void ZelvaneUrl::BaseDomainFromUrl(const char* url, StringBuffer& out) {
    StringBuffer host;
    getHttpUrlHostname(url, host);
    GetDomainBase(host, out);
}

// Null and empty text give true, as no letter is found. An IPv6 address with a hex letter gives
// false.
bool ZelvaneUrl::IsDomainNumeric(const char* text) {
    for (; text && *text; ++text) {
        if ((*text >= 'a' && *text <= 'z') || (*text >= 'A' && *text <= 'Z')) return false;
    }
    return true;
}

bool ZelvaneUrl::IsTldValid(const char* label) { return label && isAmong(kTopLevel, label); }

bool ZelvaneUrl::IsValidDomain(const char* host) {
    const char* const dot = zvStrrChr(host, '.');
    // Only the label behind the last dot is judged. "a.com." fails, since that label is empty, and
    // so does a name without a dot.
    return dot && IsTldValid(dot + 1);
}

bool ZelvaneUrl::canonicalizeDomain(StringBuffer& host) {
    // The count is tested first, so a refused name such as "a.b.test" stays unchanged.
    return host.countCharOccurances('.') == 1 && host.prepend("www.");
}
