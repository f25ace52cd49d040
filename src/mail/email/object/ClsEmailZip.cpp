// Attachments into a ZIP archive and out of one. Nothing is dropped before it has been taken over whole.
#include <algorithm>

#include "archive/zip/BasicZip.h"
#include "mail/email/object/ClsEmailCall.h"

// A message that is nothing but its attachment couldn't lose it.
static bool makeAttachmentsRemovable(Email2& root) {
    // An attachment that is the root itself moves into a first child here. dropParts looks only
    // below the node that it is called on, so it couldn't remove the root.
    return root.isMultipartMixed() || root.convertToMultipartX("multipart/mixed");
}

// The name is the sender's: it mustn't lead whoever unpacks the archive out of his folder.
static void getEntryName(const Email2& attachment, StringBuffer& name) {
    attachment.getFilenameUtf8(name);
    // Backslashes are turned first, so that the tests meet one form: "..\x" is judged as "../x",
    // "\x" as "/x", and "C:\x" by the colon in second place.
    name.replaceCharAnsi('\\', '/');
    if (name.containsSubstring("../") || name.charAt(0) == '/' || name.charAt(1) == ':') name.stripDirectory();
}

bool ClsEmail::ZipAttachments(const XString& filename) {
    MethodCall call(*this, "ZipAttachments");
    if (getNumAttachments() == 0) return true;
    m_log.LogDataX("ZipFilename", filename);
    m_log.LogDataLong("NumAttachments", getNumAttachments());
    const StringBuffer given = trimmedText(filename);
    const XString archiveName(given.getSize() ? given.getString() : "attach.zip");
    const std::unique_ptr<BasicZip> zip(BasicZip::createNewObject());
    if (!zip || !zip->newZip(archiveName, m_log) || !makeAttachmentsRemovable(*m_root)) return false;

    ExtPtrArray zipped;
    for (int i = 0; Email2* attachment = m_root->getAttachment(i); i++) {
        XString name;
        getEntryName(*attachment, emptiedText(name));
        const DataBuffer& bytes = attachment->getNonMultipartBody3();
        // An attachment that can't be added is logged and left out of `zipped`, so it stays in the
        // message beside the archive.
        const bool added = zip->appendData(name, bytes.getData2(), bytes.getSize(), m_log);
        if (added && !zipped.appendPtr(attachment)) return false;
        if (!added) m_log.LogError("Failed to add file to Zip archive");
        m_log.LogDataX(added ? "zippingAttachment" : "failed_filename", name);
    }
    DataBuffer archive;
    if (!zip->writeToMemory(archive, nullptr, m_log)) return failWith(m_log, "Failed to write Zip to memory");
    if (!addDataAttachment(archiveName.getUtf8(), nullptr, 0, archive))
        return failWith(m_log, "Failed to set Zip as an attachment");
    // This comes last, so a failure before it leaves the attachments in place. It goes by
    // pointers, not by numbers, so the part just added doesn't disturb it.
    m_root->dropParts(zipped);
    return true;
}

// The counts are those of the whole call: a few kilobytes can claim any amount.
bool ClsEmail::unzipAttachment(const Email2& archive, ExtPtrArray& files, uint64_t& numBytes, int& numEntries) {
    constexpr uint64_t kMostBytes = 1 << 30;
    constexpr int kMostEntries = 50000;
    const std::unique_ptr<BasicZip> zip(BasicZip::createNewObject());
    const DataBuffer& bytes = archive.getNonMultipartBody3();
    if (!zip || !zip->openFromMemory(bytes.getData2(), bytes.getSize(), m_log)) return false;
    for (int i = 0; i < zip->get_NumEntries(); i++) {
        if (zip->isDirectoryEntry(i)) continue;
        // A claimed size counts for at most one byte over the limit, so the sum can't wrap: an
        // entry that claims 2^64 - 1 bytes adds 1073741825 and is refused before it is inflated.
        // Once a limit is passed, later archives fail at their first file, too.
        numBytes += std::min(zip->getEntrySize(i), kMostBytes + 1);
        if (++numEntries > kMostEntries || numBytes > kMostBytes) return failWith(m_log, "The archives hold too much.");
        XString name;
        DataBuffer data;
        if (!zip->getEntryFilename(i, name) || !zip->inflateEntryToDb(i, data, nullptr, m_log)) return false;
        if (m_log.m_verboseLogging) m_log.LogDataX("zipEntryName", name);
        if (data.empty()) continue;
        OwnedEmail file(Email2::createAttachmentFromDataUtf8(common(), name.getUtf8(), nullptr, DataBuffer()));
        // Until the list has the node, `file` would delete it; afterwards the list owns it.
        if (!file || !files.appendPtr(file.get())) return false;
        file.release()->setBodyDb(data);
    }
    return true;
}

bool ClsEmail::UnzipAttachments() {
    MethodCall call(*this, "UnzipAttachments");
    if (getNumAttachments() == 0) return true;
    if (!makeAttachmentsRemovable(*m_root)) return false;
    ExtPtrArray unzipped, allFiles;
    allFiles.m_ownsObjects = true;
    uint64_t numBytes = 0;
    int numEntries = 0;
    bool ok = true;
    // New files are attached after this loop, so the numbering holds still, and a ZIP inside a ZIP
    // is attached as it is.
    for (int i = 0, count = getNumAttachments(); i < count; i++) {
        Email2* attachment = m_root->getAttachment(i);
        StringBuffer name;
        attachment->getFilenameUtf8(name);
        name.trim2();
        if (!name.endsWithIgnoreCase(".zip")) continue;
        ExtPtrArray files;
        files.m_ownsObjects = true;
        // `ok` stands last, so that a bad archive doesn't keep the next from being unpacked. With
        // a good a.zip and a damaged b.zip, b.zip stays attached and the result is false.
        ok = unzipAttachment(*attachment, files, numBytes, numEntries) && allFiles.transferPtrs(files) &&
             unzipped.appendPtr(attachment) && ok;
    }
    // addAttachment takes its node over even when it fails. So the list gives up ownership first,
    // and the loop hands over every node, with allAdded behind the call.
    allFiles.m_ownsObjects = false;
    bool allAdded = true;
    for (int i = 0; i < allFiles.getSize(); i++) allAdded = m_root->addAttachment(nodeAt(allFiles, i)) && allAdded;
    if (allAdded) m_root->dropParts(unzipped);
    return ok && allAdded;
}
