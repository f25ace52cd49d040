// Parts as files.
#include <string>
#include <unordered_set>

#include "core/containers/ExtPtrArraySb.h"
#include "core/files/_zvFilePath.h"
#include "core/files/EnclosedDir.h"
#include "core/files/StandIn.h"
#include "core/files/WindowsNames.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Portable.h"
#include "core/streams/EnclosedOutput.h"
#include "core/strings/XString.h"
#include "crypto/random/ZelvaneRand.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/header/MimeText.h"
#include "mime/header/MimeTypes.h"

using namespace mimetext;

void MimeMessage2::getTypeFromExtension(const char* extension, StringBuffer& out) {
    zvTypeFromExtension(extension, out);
}

// Only the last extension counts: "a.tar.gz" is looked up as "gz". A null name, or one without a
// dot, is looked up with an empty extension.
void MimeMessage2::getTypeFromFilename(const char* name, StringBuffer& out) {
    const char* dot = name ? strrchr(name, '.') : nullptr;
    zvTypeFromExtension(dot ? dot + 1 : "", out);
}

void MimeMessage2::shortenFilename(StringBuffer& name) {
    constexpr size_t kLongestName = 250, kLongestExtension = 100;
    const Text whole = textOf(name), last = whole.substr(whole.rfind('/') + 1);
    // Only the last path component is measured, in bytes; a name of up to 250 is left untouched.
    if (last.size() <= kLongestName) return;
    const size_t dot = last.rfind('.');
    // The length includes the dot. A longer tail isn't taken for an extension and is shortened
    // with the rest.
    const bool hasExtension = dot != npos && last.size() - dot <= kLongestExtension;
    StringBuffer extension, shorter;
    if (hasExtension) append(extension, last.substr(dot));
    // The extension is set aside first and put back whole. For a name of 300 bytes that ends in
    // ".pdf", the extension takes 4 and the shortened rest gets the other 246.
    StandIn::appendWithRoom(XString(name.getString()), kLongestName - extension.getSize(), shorter);
    shorter.append(extension);
    name = shorter;
}

bool MimeMessage2::getMimeBodyForFile(DataBuffer& out) const {
    // The source holds the text in its own charset, so it goes out unchanged and needs no
    // conversion back.
    if (DataBuffer bytes; m_source && getNumParts() == 0) {
        StringBuffer charset;
        return m_source->readText(bytes, charset) && out.append(bytes);
    }
    const int codePage = getCharsetCodePage();
    const Text body = textOf(m_body);
    DataBuffer converted;
    // Rather all of it in UTF-8 than some of it in its charset.
    const bool converts = codePage && codePage != kUtf8 && isTextType() && isUtf8(body) &&
                          convertWhole(kUtf8, codePage == kUsAscii ? kLatin1 : codePage, body, converted);
    // Text goes back into its charset if all of it fits, with Latin-1 standing in for ASCII.
    // Otherwise m_body goes out as it is stored.
    return out.append(converts ? converted : m_body);
}

namespace {

// Walks the entity tree and writes each leaf that has a filename into one directory. The names
// claimed so far are kept for the whole walk, so that two parts of the same name get different
// files.
class PartSaver {
  public:
    PartSaver(ExtPtrArraySb& paths, const XString& directory, LogBase& log)
        : m_paths(paths), m_directory(directory), m_log(log) {}

    bool saveAll(const MimeMessage2& entity);

  private:
    bool save(const MimeMessage2& leaf);
    void chooseName(const MimeMessage2& leaf, StringBuffer& name);
    bool claim(const StringBuffer& name);

    ExtPtrArraySb& m_paths;
    const XString& m_directory;
    LogBase& m_log;
    EnclosedDir m_dir;
    std::unordered_set<std::string> m_names;  // in lower case, as some file systems see them
};

// False when the name was claimed before; "A.TXT" and "a.txt" count as the same.
bool PartSaver::claim(const StringBuffer& name) {
    StringBuffer key;
    setLowerCase(key, textOf(name));
    return m_names.emplace(withoutCase(key.getString())).second;
}

void PartSaver::chooseName(const MimeMessage2& leaf, StringBuffer& name) {
    const Text filename = leaf.getMimeFilename();
    // Only what follows the last slash is used, so "../../x.txt" gives "x.txt" and can't lead out
    // of the directory.
    append(name, filename.substr(filename.find_last_of("/\\") + 1));
    if (isOneOf(textOf(name), {"", ".", ".."})) {
        // Reached by filenames such as "dir/" or "..". The number is that of the paths so far plus
        // one: the third file becomes "part_3.dat" or "part_3.txt".
        name.setString("part_");
        name.append(m_paths.getSize() + 1);
        name.append(leaf.typeBeginsWith("text/") && leaf.getCharsetCodePage() ? ".txt" : ".dat");
    }
    MimeMessage2::shortenFilename(name);
    // Done before the claim, so that the claimed name is the one that is written.
    if (kIsWindows) name.setString(toWindowsName(name.getString()).c_str());
    if (claim(name)) return;

    constexpr char kSymbols[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
    constexpr int kLeastSymbols = 4;
    if (!name.containsChar('.')) name.append(".tmp");
    const auto dot = static_cast<unsigned int>(textOf(name).rfind('.'));
    // The symbols go between the underscore and the dot: "a.txt" becomes "a_.txt" and then, say,
    // "a_7KQ2.txt".
    name.insertCharAt('_', dot);
    // The first four symbols are added without a look at the directory. After that, one more
    // follows as long as the name exists there or is taken. The claim comes last in the condition,
    // so only a name that is free as a file gets claimed.
    for (int n = 0; n < kLeastSymbols || m_dir.isFile(name.getString(), m_log) || !claim(name); n++) {
        // The array has 36 symbols and a terminating zero, so sizeof is 37 and the last index is
        // 35.
        name.insertCharAt(kSymbols[ZelvaneRand::randomInt(0, sizeof kSymbols - 2)], dot + 1);
    }
}

bool PartSaver::save(const MimeMessage2& leaf) {
    if (!m_dir.open(m_directory.isEmpty() ? "." : m_directory.getUtf8(), m_log)) return false;
    StringBuffer name;
    chooseName(leaf, name);
    XString path;
    _zvFilePath::CombineDirAndFilename(m_directory, XString(name.getString()), path);
    m_log.LogDataX("savingFile", path);

    DataBuffer converted;
    const bool hasCharset = leaf.getCharsetCodePage() != 0;
    if (hasCharset && !leaf.getMimeBodyForFile(converted)) return false;
    // Without a charset there is nothing to convert, and the body is written without a copy.
    const DataBuffer& bytes = hasCharset ? converted : leaf.getMimeBodyDb();
    return EnclosedOutput(m_dir, name.getString()).writeAll(bytes, m_log) && m_paths.appendString(path.getUtf8());
}

bool PartSaver::saveAll(const MimeMessage2& entity) {
    m_log.LogData("contentType", entity.getContentType());
    if (*entity.getDisposition()) m_log.LogData("disposition", entity.getDisposition());
    if (*entity.getMimeFilename()) m_log.LogData("filename", entity.getMimeFilename());
    bool ok = true;
    for (int i = 0; i < entity.getNumParts(); i++) {
        LogContextExitor context(m_log, "subPart");
        // The call stands before `ok`, so a part that failed doesn't keep the later ones from
        // being saved.
        ok = saveAll(*entity.getPart(i)) && ok;
    }
    // Only leaves with a filename are written; inner nodes and unnamed bodies count as done.
    if (entity.getNumParts() || !*entity.getMimeFilename() || save(entity)) return ok;
    return failWith(m_log, "Failed to save the part.");
}

}  // namespace

bool MimeMessage2::extractPartsToFiles(ExtPtrArraySb& paths, const XString& directory, LogBase& log) const {
    return PartSaver(paths, directory, log).saveAll(*this);
}
