#include "objects/files/ClsDirTree.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/files/_zvFilePath.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/text/NameBytes.h"

ClsDirTree::ClsDirTree() { _zvFilePath::GetFullPathname(XString("."), m_baseDir); }

ClsDirTree::~ClsDirTree() {
    while (ZelvaneObject* dir = m_pending.pop()) ZelvaneObject::deleteObject(dir);
}

ClsDirTree* ClsDirTree::createNewCls() { return new (std::nothrow) ClsDirTree; }

void ClsDirTree::get_BaseDir(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_baseDir);
}

void ClsDirTree::put_BaseDir(const XString& path) {
    CritSecExitor lock(this);
    _zvFilePath::GetFullPathname(path, m_baseDir);
}

bool ClsDirTree::get_Recurse() const {
    CritSecExitor lock(this);
    return m_recurse;
}

void ClsDirTree::put_Recurse(bool recurse) {
    CritSecExitor lock(this);
    m_recurse = recurse;
}

bool ClsDirTree::get_DoneIterating() const {
    CritSecExitor lock(this);
    return m_done;
}

// ---- Stepping ----

bool ClsDirTree::BeginIterate() {
    MethodCall call(*this, "BeginIterate");
    return call.ends(beginIterate(m_log));
}

bool ClsDirTree::AdvancePosition() {
    MethodCall call(*this, "AdvancePosition");
    return advancePosition(m_log) || failWith(m_log, "There is nothing further in the directory.");
}

bool ClsDirTree::beginIterate(LogBase& log) {
    CritSecExitor lock(this);
    if (m_baseDir.isEmpty()) _zvFilePath::GetFullPathname(XString("."), m_baseDir);
    log.LogDataX("baseDir", m_baseDir);
    while (ZelvaneObject* dir = m_pending.pop()) ZelvaneObject::deleteObject(dir);
    m_reader.closeDirectory();
    m_rootLength = m_baseDir.getSizeUtf8();
    m_done = false;
    return push(StringBuffer::createNewSB(m_baseDir.getUtf8Sb())) &&
           (advancePosition(log) || failWith(log, "There is nothing in the directory."));
}

// Takes over the path of a directory that is to be read. An iteration that can't keep one ends.
bool ClsDirTree::push(StringBuffer* dir) {
    if (dir && m_pending.push(dir)) return true;
    StringBuffer::deleteSb(dir);
    m_done = true;
    return false;
}

bool ClsDirTree::advancePosition(LogBase& log) {
    CritSecExitor lock(this);
    if (m_done) return false;
    XString name;
    do {
        if (!readNextEntry(log)) return false;
        m_reader.getFfFilename(name);
    } while (name.equalsUtf8(".") || name.equalsUtf8(".."));
    if (!m_reader.isDirectory() || !m_recurse) return true;
    StringBuffer path;
    getPath(path);
    return push(path.isIncomplete() ? nullptr : StringBuffer::createNewSB(path));
}

// Goes on to the next directory when the one that is open has no more; those that can't be read are passed over.
bool ClsDirTree::readNextEntry(LogBase& log) {
    if (!m_reader.noMoreDirEntries()) m_reader.advanceToNext(log);
    while (m_reader.noMoreDirEntries()) {
        m_reader.closeDirectory();
        auto* dir = static_cast<StringBuffer*>(m_pending.pop());
        m_done = !dir;
        if (m_done) return false;
        m_dir.takeSb(*dir);
        StringBuffer::deleteSb(dir);
        m_reader.openDirectory(XString(m_dir.getString()), log);
    }
    return true;
}

// ---- The current entry ----

bool ClsDirTree::get_IsDirectory() const {
    CritSecExitor lock(this);
    return m_reader.isDirectory();
}

long long ClsDirTree::get_FileSize64() const {
    CritSecExitor lock(this);
    return m_reader.getFileSize64();
}

int ClsDirTree::get_FileSize32() const {
    const long long size = get_FileSize64();
    return size > INT32_MAX ? 0 : static_cast<int>(size);
}

void ClsDirTree::get_FileSizeStr(XString& out) {
    const PropertyRead read(*this);
    out.clear();
    if (!m_done) out.appendInt64(m_reader.getFileSize64());
}

void ClsDirTree::getPath(StringBuffer& out) const {
    XString name;
    m_reader.getFfFilename(name);
    _zvFilePath::join(m_dir.getString(), name.getUtf8(), out);
}

// As a text that leads to the file, even if its name is none.
void ClsDirTree::setPathText(const StringBuffer& path, XString& out) const {
    out.clear();
    StringBuffer& text = out.getUtf8Sb_rw();
    if (kIsWindows)
        text.append(path);
    else
        appendPathText(path, "utf-8", text);
}

void ClsDirTree::get_FullPath(XString& out) {
    const PropertyRead read(*this);
    StringBuffer path;
    if (!m_done) getPath(path);
    setPathText(path, out);
}

void ClsDirTree::get_FullUncPath(XString& out) {
    const PropertyRead read(*this);
    out.clear();
    if (m_done) return;
    StringBuffer path;
    getPath(path);
    setPathText(path, out);
    _zvFilePath::buildLongPath(out, out, nullptr);
}

void ClsDirTree::get_RelativePath(XString& out) {
    const PropertyRead read(*this);
    out.clear();
    if (m_done) return;
    StringBuffer path;
    getPath(path);
    const char* below = path.getString() + m_rootLength;
    setPathText(StringBuffer(below + strspn(below, "/")), out);
}
