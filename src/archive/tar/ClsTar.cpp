/*
 * Holds the parts of the archive object that neither read nor write TAR data themselves: its
 * creation, the properties that need more than a plain copy, and the call that builds a Debian
 * package. Simple settings go through the locked read and write of LockedSettings, while the
 * listing takes the lock itself.
 */
#include "archive/tar/ClsTar.h"

#include <new>

#include "archive/tar/DebPackage.h"
#include "core/base/MethodCall.h"

// The object is itself the lock for its settings.
ClsTar::ClsTar() : _zvOutput(kTar), LockedSettings(this) { m_clsType = 34; }

ClsTar::~ClsTar() { delete m_stream; }

ClsTar* ClsTar::createNewCls() { return new (std::nothrow) ClsTar; }

// ---- Properties ----

static const char* const kFormats[] = {"gnu", "pax", "ustar"};  // as in TarWriter::Settings::Format

void ClsTar::get_WriteFormat(XString& out) const { out.setFromUtf8(kFormats[read(m_writing.format)]); }

void ClsTar::put_WriteFormat(const XString& text) {
    // Case and outer blanks don't matter: " Pax " and "posix" both give kPax, "star" gives kUstar.
    StringBuffer name(text.getUtf8());
    name.trim2();
    const bool isPax = name.equalsIgnoreCase("pax") || name.equalsIgnoreCase("posix");
    const bool isUstar = name.equalsIgnoreCase("ustar") || name.equalsIgnoreCase("star");
    TarWriter::Settings::Format format = TarWriter::Settings::kGnu;
    if (isPax) format = TarWriter::Settings::kPax;
    if (isUstar) format = TarWriter::Settings::kUstar;
    write(m_writing.format, format);
}

void ClsTar::put_DirPrefix(const XString& dir) {
    // Slashes at the end go: "a//" becomes "a", and "/" becomes empty.
    StringBuffer path(dir.getUtf8());
    while (path.lastChar() == '/') path.shorten(1);
    write(m_dirPrefix, XString(path.getString()));
}

void ClsTar::get_XmlListing(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_xmlListing);
}

void ClsTar::put_XmlListing(const XString& xml) {
    CritSecExitor lock(this);
    m_xmlListing.setString(xml.getUtf8Sb());
}

// ---- Debian packages ----

bool ClsTar::CreateDeb(const XString& controlPath, const XString& dataPath, const XString& debPath) {
    MethodCall call(*this, "CreateDeb");
    return call.ends(createDebPackage(controlPath, dataPath, debPath, m_log));
}
