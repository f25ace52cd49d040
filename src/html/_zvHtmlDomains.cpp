// The one errand of _zvHtml that needs the floor of URLs.
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArraySb.h"
#include "html/_zvHtml.h"
#include "net/url/ZelvaneUrl.h"

void _zvHtml::addHyperlinkedDomains(_zvHashMap& hosts) const {
    ExtPtrArraySb urls;
    urls.m_ownsObjects = true;
    getHyperlinkUrls2(urls);
    for (int i = 0; i < urls.getSize(); ++i) {
        StringBuffer host;
        ZelvaneUrl::getHttpUrlHostname(urls.strAt(i), host);
        if (host.getSize() > 0 && !hosts.hashContainsSb(host)) hosts.hashAddKey(host.getString());
    }
}
