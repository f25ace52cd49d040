// The object, how it finds its entity, and the shape of the tree.
#include <memory>
#include <new>

#include "core/base/_clsPairLock.h"
#include "crypto/cipher/_zvCrypt.h"
#include "mime/header/MimeText.h"
#include "mime/object/ClsMimeCall.h"

using namespace mimetext;

// Binds each MIME object to one entity of a reference-counted tree that several objects can share,
// and changes the shape of that tree. point records the tree, the entity's id and address, and the
// tree's generation. Entity turns these back into a locked, current entity for one scope, and
// starts a new tree when there is none or the entity has gone. Members that add, remove or replace
// parts work through such a scope, and call reshaped first where entities may be destroyed, so
// that other objects look theirs up by id again.
SharedMime* SharedMime::newSharedMime() { return new (std::nothrow) SharedMime; }

ClsMime::ClsMime() : m_pkcs7CryptAlg(_zvCrypt::kAes) {
    // No tree is made here: m_sharedMime stays null until point is called, by GetPart for a part
    // or by the first Entity through initNew.
    m_unwrapInfo.m_stopAtMixed = false;
    m_encryptCerts.m_ownsObjects = true;
}

ClsMime::~ClsMime() { dispose(); }

ClsMime* ClsMime::createNewCls() { return new (std::nothrow) ClsMime; }

// ---- The object and its tree ----

void ClsMime::dispose() {
    // Settings and the certificate repository survive, as do m_part and m_partId, which mean
    // nothing until point sets them again.
    m_unwrapInfo.clearLists();
    m_encryptCerts.removeAllObjects();
    if (m_sharedMime) m_sharedMime->decRefCount();
    m_sharedMime = nullptr;
}

void ClsMime::point(SharedMime& tree, MimeMessage2& entity) {
    // Counted before dispose gives up the old reference: if both are the same tree, it could
    // otherwise be destroyed here.
    tree.incRefCount();
    if (m_sharedMime) dispose();
    m_sharedMime = &tree;
    m_partId = entity.getObjectId();
    m_part = &entity;
    m_generation = tree.generation();
}

bool ClsMime::initNew() {
    SharedMime* tree = SharedMime::newSharedMime();
    // When memory is short, the object keeps its old tree, lists and certificates.
    if (tree) point(*tree, tree->root());
    return tree != nullptr;
}

ClsMime::Entity::Entity(ClsMime& object, LogBase& log) {
    if (object.m_sharedMime) {
        if (find(object)) return;
        log.LogInfo("Internal MIME part no longer exists within the MIME document.");
        // Gives back the old tree's lock and reference before find overwrites m_tree, which would
        // otherwise lose track of both.
        release();
    }
    if (object.initNew()) find(object);
}

bool ClsMime::Entity::find(ClsMime& object) {
    m_tree = object.m_sharedMime;
    m_tree->incRefCount();
    m_tree->enterCriticalSection();
    // The stored address is good only within one generation. After a change, the id decides: the
    // search gives the entity's address, or null if it was destroyed.
    if (object.m_generation != m_tree->generation()) {
        object.m_part = m_tree->findPart_Careful(object.m_partId);
        object.m_generation = m_tree->generation();
    }
    m_entity = object.m_part;
    return m_entity != nullptr;
}

void ClsMime::Entity::release() {
    if (!m_tree) return;
    // The lock belongs to the tree, so it is left first: dropping the last reference may destroy
    // both.
    m_tree->leaveCriticalSection();
    m_tree->decRefCount();
    m_tree = nullptr;
}

// ---- Parts ----

int ClsMime::get_NumParts() {
    const PropertyRead read(*this);
    Entity entity(*this);
    return entity ? entity->getNumParts() : 0;
}

ClsMime* ClsMime::GetPart(int index) {
    ClsMime* object = nullptr;
    withEntity("GetPart", [&](Entity& entity) {
        MimeMessage2* part = entity->getPart(index);
        if (!part) {
            m_log.LogError("Failed to get MIME message part");
            m_log.LogDataLong("num_parts", entity->getNumParts());
            m_log.LogDataLong("requested_part_index", index);
            return false;
        }
        if (!(object = createNewCls())) return false;
        // The entity scope still holds the tree's lock, so the part can't vanish before the new
        // object has its id and address.
        object->point(*m_sharedMime, *part);
        object->put_UseXPkcs7(m_useXPkcs7);
        return true;
    });
    return object;
}

bool ClsMime::RemovePart(int index) {
    return changeEntity("RemovePart", [&](Entity& entity) {
        entity.reshaped().removePart(index);
        return true;
    });
}

// An entity that isn't multipart stays where it is for the other objects: this one goes on with a copy.
bool ClsMime::prepareToAddPart() {
    std::unique_ptr<MimeMessage2> copy;
    {
        // This scope ends before initNew, so the old tree is unlocked by the time the object
        // leaves it.
        Entity entity(*this);
        if (!entity) return false;
        if (entity->isMultipart()) return true;
        m_log.LogData("content-type", entity->getContentType());
        m_log.LogInfo("Not already multipart, therefore changing to multipart/mixed...");
        copy.reset(entity->cloneMimeMessage());
    }
    if (!copy || !initNew()) return false;
    // Used without an Entity: no other object knows the new tree yet. Its root becomes the
    // multipart, with the copy as first part.
    m_part->newMultipartMixed(m_log);
    return m_part->addPart(copy.release());
}

// Such as the original inside a reply to it.
static bool holdsDelimiter(const MimeMessage2& entity, Text delimiter) {
    for (int i = 0; i < entity.getNumParts(); i++) {
        if (holdsDelimiter(*entity.getPart(i), delimiter)) return true;
    }
    // A multipart is compared by its boundary, without the leading "--" that the caller must
    // supply: for "--abc", a nested boundary "abc" matches.
    if (entity.getNumParts()) return textOf(entity.m_contentType.m_boundary) == delimiter.substr(2);
    // Base64 text has no hyphens, so it can't hold a delimiter. Other bodies are searched
    // everywhere, not just at the start of lines.
    return !equalsNoCase(entity.getContentEncoding(), "base64") && contains(textOf(entity.getMimeBodyDb()), delimiter);
}

bool ClsMime::appendPart(MimeMessage2* part) {
    Entity entity(*this);
    if (!entity || !entity->addPart(part)) {
        // addPart takes the part over even when it fails, so it is deleted here only if addPart
        // was never reached.
        if (!entity) delete part;
        return false;
    }
    entity->noteChange();
    // Without a boundary of its own, neither could be read again.
    const StringBuffer& boundary = entity->m_contentType.m_boundary;
    if (boundary.getSize() == 0) entity->setNewBoundary(m_log);
    // With "b1" on both, the part gets a new boundary and the entity keeps its own.
    if (part->getNumParts() && boundary.equals(part->m_contentType.m_boundary)) part->setNewBoundary(m_log);
    StringBuffer delimiter("--");
    // What is left are matches deeper in the part or in its text. Changing the entity's one
    // boundary settles them all and leaves the nested content as it is.
    if (delimiter.append(boundary) && holdsDelimiter(*part, textOf(delimiter))) entity->setNewBoundary(m_log);
    return true;
}

bool ClsMime::AppendPart(ClsMime& other) {
    _clsPairLock locks(*this, other);
    MethodCall call(*this, "AppendPart");
    if (!prepareToAddPart()) return call.ends(false);
    MimeMessage2* copy = nullptr;
    // The source's tree is unlocked at the end of this statement, before appendPart locks this
    // object's tree. The two may also be the same.
    if (Entity source{other, m_log}) copy = source->cloneMimeMessage();
    return call.ends(appendPart(copy));
}

// ---- New content ----

bool ClsMime::NewMultipartMixed() {
    return changeEntity("NewMultipartMixed", [&](Entity& entity) {
        entity.reshaped().newMultipartMixed(m_log);
        return true;
    });
}

bool ClsMime::NewMultipartAlternative() {
    return changeEntity("NewMultipartAlternative", [&](Entity& entity) {
        entity.reshaped().newMultipartAlternative(m_log);
        return true;
    });
}

bool ClsMime::NewMultipartRelated() {
    return changeEntity("NewMultipartRelated", [&](Entity& entity) {
        entity.reshaped().newMultipartRelated(m_log);
        return true;
    });
}

bool ClsMime::NewMultipartReport(const XString& reportType) {
    return changeEntity("NewMultipartReport", [&](Entity& entity) {
        entity.reshaped().newMultipartReport(reportType.getUtf8(), m_log);
        return true;
    });
}

bool ClsMime::NewMessageRfc822(ClsMime& other) {
    _clsPairLock locks(*this, other);
    MethodCall call(*this, "NewMessageRfc822");
    XString text;
    DataBuffer message;
    // In a Unicode text, 8-bit parts are no longer in the charsets that they name.
    const bool ok =
        other.appendMimeText(false, text, m_log) &&
        (text.getUtf8Sb().is7bit(0) ? message.append(text.getUtf8Sb()) : other.getMimeBytes(message, m_log));
    if (!ok) return call.ends(false);
    // Opened only once the message is complete, so a failure to write the other object leaves this
    // entity untouched, and an object can wrap itself.
    Entity entity(*this);
    if (!entity) return call.ends(false);
    entity.reshaped().newMessageRfc822Sb(StringBuffer(), m_log);
    entity->noteChange();
    entity->takeMimeBody(message);
    return call.ends(true);
}

bool ClsMime::convertToMultipart(const char* method, void (MimeMessage2::*become)(LogBase&)) {
    return changeEntity(method, [&](Entity& entity) {
        // Copied before the entity is reset. Unlike in prepareToAddPart, the entity stays in its
        // tree, so other objects on it see the multipart, too.
        std::unique_ptr<MimeMessage2> content(entity->cloneMimeMessage());
        if (!content) return false;
        (entity.reshaped().*become)(m_log);
        // The copy became the inner part, so header fields that belong to the whole message go
        // back to the entity.
        if (!content->moveOuterFieldsTo(entity->m_header)) return false;
        entity->moveHeaderToBottom("Content-Type");
        entity->refreshCaches(m_log);
        return entity->addPart(content.release());
    });
}

bool ClsMime::ConvertToMultipartMixed() {
    return convertToMultipart("ConvertToMultipartMixed", &MimeMessage2::newMultipartMixed);
}

bool ClsMime::ConvertToMultipartAlt() {
    return convertToMultipart("ConvertToMultipartAlt", &MimeMessage2::newMultipartAlternative);
}
