/*
 * Reads and edits the properties of an XMP packet that is held as an XML tree. A job opens a
 * logged call, then a call on the XML document, and looks for the description element that fits
 * the property's name; the jobs that add make one when there is none. Simple values, arrays and
 * structures share this lookup. It is steered by namespace declarations: the prefix that a new
 * description declares is what brings the next property with that prefix to the same place.
 */
#include <cstring>
#include <initializer_list>

#include "core/base/MethodCall.h"
#include "core/platform/Portable.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "objects/ClsStringArray.h"
#include "xml/ClsXmlCall.h"
#include "xml/xmp/ClsXmp.h"
#include "xml/xmp/PartLog.h"
#include "xml/xmp/XmpNamespaces.h"

// Properties in an XMP document: <x:xmpmeta><rdf:RDF><rdf:Description xmlns:dc="…"><dc:format>…

// ---- Elements ----

static const char kDescription[] = "rdf:Description";

// "xmlns:" with the prefix of a name.
static StringBuffer declarationOf(const char* name) {
    // For dc:format the part before the colon is "dc", so the result is xmlns:dc. Without a colon
    // the whole name is taken as the prefix: "format" gives xmlns:format.
    StringBuffer result("xmlns:");
    result.appendN(name, static_cast<unsigned int>(findCharOrEnd(name, ':') - name));
    return result;
}

static bool setAttribute(TreeNode& node, const char* name, const char* value) {
    return node.updateAttribute2(name, zvStrLen(name), value, zvStrLen(value));
}

// With a null text the element gets no content, as for containers that are filled afterwards. The
// result is null when the element can't be made or doesn't take its text, so callers can chain
// steps and test only the last one.
static TreeNode* addChild(TreeNode& parent, const char* tag, const char* text) {
    TreeNode* child = TreeNode::createNode(&parent, tag);
    return child && (!text || child->setTnContentUtf8(text)) ? child : nullptr;
}

// Packets may begin with the inner element.
static TreeNode* findRdf(TreeNode& root) { return root.tagEquals("rdf:RDF") ? &root : root.getFirstChild(); }

// Puts the declaration of the name's prefix on an element. A prefix that nobody knows gets an empty one, by which its
// next property finds the same description.
void ClsXmp::declareNamespace(TreeNode& node, const char* name) {
    const StringBuffer declaration = declarationOf(name);
    // The declaration begins with "xmlns:", so there is a colon to find, and what follows the
    // first one is the bare prefix: "dc" for xmlns:dc.
    StringBuffer prefix(strchr(declaration.getString(), ':') + 1);
    prefix.trim2();
    StringBuffer uri(xmpNamespace(prefix.getString()));
    // The prefixes that the caller has registered are asked only after the table of known schemas,
    // so they can add to that table but not override it.
    if (uri.getSize() == 0) m_namespaces.getAttributeValue(prefix.getString(), uri);
    if (uri.getSize() == 0)
        m_log.LogError("No namespace is known for the prefix, so other programs may refuse the XMP.");
    setAttribute(node, declaration.getString(), uri.getString());
}

// Looks for the best match in two grades. A description that has the property itself, as attribute
// or as child, wins at once; otherwise the first one that declares the prefix is returned after
// the loop. If two descriptions declare dc and dc:format stands in the second, a search for
// dc:format gives the second and one for a missing dc:title the first. A result therefore doesn't
// prove that the property exists, and callers have to look for it themselves.
TreeNode* ClsXmp::findDescription(TreeNode& root, const char* name) {
    TreeNode* rdf = findRdf(root);
    TreeNode* node = rdf ? rdf->getFirstChild() : nullptr;
    if (!node) m_log.LogInfo(rdf ? "Did not find rdf:Description" : "Did not find rdf:RDF");
    if (!node) return nullptr;
    const StringBuffer declaration = declarationOf(name);
    const bool verbose = m_log.m_verboseLogging;
    if (verbose) m_log.LogDataSb("checkingForAttribute", declaration);
    if (verbose) m_log.LogData("rootTag", root.getTag());
    PartLog nodeLog(m_log);
    TreeNode* declaring = nullptr;
    // The tag isn't compared, so each child of the RDF element is treated as a description.
    for (; node; node = node->getNextSibling()) {
        if (verbose) nodeLog.next().LogData("checkingNode", node->getTag());
        if (node->hasAttribute(name) || node->getChild(name)) return node;
        if (!declaring && node->hasAttribute(declaration.getString())) declaring = node;
    }
    if (!declaring) m_log.LogInfo("Failed to find matching attribute");
    return declaring;
}

// A name with nothing before the ":" would make the whole packet unreadable.
static bool isName(const char* name, LogBase& log) {
    // Only the first character counts: ":format" and an empty name are refused, while "format"
    // without a prefix passes.
    return (*name && *name != ':') || failWith(log, "A name has the form prefix:name, as in dc:format.");
}

// Adds a description only when the search has found none. If the packet's one description declares
// just xmp, then dc:title gets a second one beside it, with xmlns:dc. Null comes back for a bad
// name, for a root that is no rdf:RDF and has no child, or when the element can't be added.
TreeNode* ClsXmp::obtainDescription(TreeNode& root, const char* name) {
    if (!isName(name, m_log)) return nullptr;
    TreeNode* found = findDescription(root, name);
    if (found) return found;
    TreeNode* rdf = findRdf(root);
    if (!rdf) m_log.LogError("This XML is no XMP: it has no rdf:RDF element.");
    if (rdf) m_log.LogInfo("Did not find rdf:Description. Adding one..");
    TreeNode* added = rdf ? addChild(*rdf, kDescription, nullptr) : nullptr;
    if (!added) return nullptr;
    // An empty rdf:about says that the properties describe the very resource that holds the
    // packet. holdsProperties doesn't count this attribute as content.
    setAttribute(*added, "rdf:about", "");
    declareNamespace(*added, name);
    return added;
}

// ---- Simple properties ----

// An array gets one more item: callers add keywords in this way.
static bool setSimple(TreeNode& description, const char* name, const char* value) {
    // What is already there decides the form. An attribute gets the new value and stays an
    // attribute, a missing property becomes a child element, and an element without an array gets
    // new text. If dc:subject holds a rdf:Bag with two items, the call adds a third.
    if (description.hasAttribute(name)) return setAttribute(description, name, value);
    TreeNode* property = description.getChild(name);
    if (!property) return addChild(description, name, value);
    // These are the three containers that RDF has for arrays. Without this step the text would be
    // set on the property itself, next to its container.
    for (const char* array : {"rdf:Bag", "rdf:Alt", "rdf:Seq"}) {
        if (TreeNode* items = property->getChild(array)) return addChild(*items, "rdf:li", value);
    }
    return property->setTnContentUtf8(value);
}

// The common part of the typed methods, which turn their value into text beforehand. Name and
// value are logged before the document is opened, so they show up even if that fails. The date
// serves only the log; what gets stored is the text.
bool ClsXmp::addSimple(const char* methodName, ClsXml& xml, const XString& name, const char* value,
                       const ZelvaneSysTime* date) {
    MethodCall call(*this, methodName);
    m_log.LogDataX("propName", name);
    m_log.LogData("propVal", value);
    if (date) m_log.LogSystemTime("dateTime", *date);
    ClsXml::Call document(xml);
    TreeNode* description = document ? obtainDescription(*document->getRoot(), name.getUtf8()) : nullptr;
    bool ok = description && setSimple(*description, name.getUtf8(), value);
    return call.ends(ok);
}

bool ClsXmp::AddSimpleStr(ClsXml& xml, const XString& name, const XString& value) {
    return addSimple("AddSimpleStr", xml, name, value.getUtf8());
}

bool ClsXmp::AddSimpleInt(ClsXml& xml, const XString& name, int value) {
    // A temporary that decimal returns lives until the end of the full expression, so the pointer
    // into it stays valid while addSimple runs.
    return addSimple("AddSimpleInt", xml, name, decimal(value).getString());
}

bool ClsXmp::AddSimpleDate(ClsXml& xml, const XString& name, const ZelvaneSysTime& value) {
    XString text;
    DateToString(value, text);
    return addSimple("AddSimpleDate", xml, name, text.getUtf8(), &value);
}

// Reads a property from its child element or, if there is none, from the attribute of that name.
// Finding a description isn't enough, since it may merely declare the prefix. With a date given,
// the text is also parsed into it.
bool ClsXmp::getSimple(const char* methodName, ClsXml& xml, const XString& name, StringBuffer& out,
                       ZelvaneSysTime* date) {
    MethodCall call(*this, methodName);
    m_log.LogDataX("propName", name);
    ClsXml::Call document(xml);
    const TreeNode* description = document ? findDescription(*document->getRoot(), name.getUtf8()) : nullptr;
    const TreeNode* property = description ? description->getChild(name.getUtf8()) : nullptr;
    bool ok = property ? property->copyDecodeContent(out)
                       : description && description->getAttributeValue(name.getUtf8(), out);
    if (!ok) notFound(m_log, "property", name.getUtf8());
    if (!ok && !date) m_log.LogError("No prop name or attribute exists.");
    if (ok && date) {
        constexpr unsigned int kShown = 100;
        // The value comes from the packet and may be long, so the log gets no more than its first
        // part.
        m_log.LogDataSbN("dateTimeStr", out, kShown);
        // XMP also has dates such as "2024", so one that can't be read is no failure.
        _zvDateParser::AtomDateToSysTime(out, *date, nullptr);
        m_log.LogSystemTime("dateTimeParsed", *date);
    }
    return call.ends(ok);
}

bool ClsXmp::GetSimpleStr(ClsXml& xml, const XString& name, XString& out) {
    StringBuffer value;
    bool found = getSimple("GetSimpleStr", xml, name, value);
    // The text is handed over before `found` is looked at. The other way round, && would skip the
    // call for a missing property and `out` would keep its old text.
    return out.takeFromUtf8Sb(value) && found;
}

// The result is -1 when the property is missing, which looks the same as a property whose value is
// -1.
int ClsXmp::GetSimpleInt(ClsXml& xml, const XString& name) {
    StringBuffer value;
    return getSimple("GetSimpleInt", xml, name, value) ? value.intValue() : -1;
}

// True means that the property is there, not that its text was a readable date.
bool ClsXmp::GetSimpleDate(ClsXml& xml, const XString& name, ZelvaneSysTime& out) {
    StringBuffer value;
    return getSimple("GetSimpleDate", xml, name, value, &out);
}

// ---- Removing ----

static bool holdsProperties(const TreeNode& description) {
    StringBuffer name;
    for (int i = 0; i < description.getNumAttributes(); ++i) {
        description.getAttributeName(i, name);
        if (!name.equals("rdf:about") && !name.equals("about") && !name.beginsWith("xmlns:")) return true;
    }
    return description.getNumChildren() > 0;
}

bool ClsXmp::removeProperty(const char* methodName, ClsXml& xml, const XString& name) {
    MethodCall call(*this, methodName);
    // The methods that take nodes out of the tree open the document with a RemovingCall, those
    // that read or add with a Call. AddArray is of the first kind because it drops the property's
    // old value.
    ClsXml::RemovingCall document(xml);
    if (!document) return false;
    TreeNode* description = findDescription(*document->getRoot(), name.getUtf8());
    // A property that isn't there is already in the wanted state, so this is a success, as is a
    // description without the property further down.
    if (!description) return true;
    TreeNode* property = description->getChild(name.getUtf8());
    if (!property) {
        description->removeAttribute(name.getUtf8());
        return true;
    }
    // The description is checked after the property has gone. If dc:format was its last child and
    // only declarations are left, the description goes too, and its pointer must not be used from
    // then on.
    return property->removeAndDrop() && (holdsProperties(*description) || description->removeAndDrop());
}

// ---- Arrays ----

static const char* arrayTag(const XString& type) {
    // The prefix is optional and case doesn't matter: "RDF:seq" loses its first 4 characters, and
    // "seq" gives rdf:Seq. A type that is neither bag nor seq becomes rdf:Alt.
    StringBuffer name(type.getUtf8());
    if (name.beginsWithIgnoreCase("rdf:")) name.removeChunk(0, 4);
    return name.equalsIgnoreCase("bag") ? "rdf:Bag" : name.equalsIgnoreCase("seq") ? "rdf:Seq" : "rdf:Alt";
}

// Sets the array as a whole, where AddSimpleStr would append one item to an existing array. A list
// without strings gives an empty container and counts as success.
bool ClsXmp::AddArray(ClsXml& xml, const XString& arrayType, const XString& name, ClsStringArray& values) {
    MethodCall call(*this, "AddArray");
    m_log.LogDataX("arrayType", arrayType);
    m_log.LogDataX("propName", name);
    ClsXml::RemovingCall document(xml);
    TreeNode* description = document ? obtainDescription(*document->getRoot(), name.getUtf8()) : nullptr;
    TreeNode* old = description ? description->getChild(name.getUtf8()) : nullptr;
    // The old value goes in both of its forms, as element and as attribute. Otherwise the name
    // would stand in the description twice.
    if (old) old->removeAndDrop();
    if (description) description->removeAttribute(name.getUtf8());
    TreeNode* property = description ? addChild(*description, name.getUtf8(), nullptr) : nullptr;
    TreeNode* array = property ? addChild(*property, arrayTag(arrayType), nullptr) : nullptr;
    bool ok = array != nullptr;
    for (int i = 0; ok && i < values.get_Count(); ++i) ok = addChild(*array, "rdf:li", values.getStringUtf8(i));
    return call.ends(ok);
}

// Takes the property's first child as the container, whatever its tag, and returns the text of
// each child of it in document order. An array without items gives an empty list; null means that
// there is no array or that no list could be made.
ClsStringArray* ClsXmp::GetArray(ClsXml& xml, const XString& name) {
    MethodCall call(*this, "GetArray");
    m_log.LogDataX("propName", name);
    ClsXml::Call document(xml);
    const TreeNode* description = document ? findDescription(*document->getRoot(), name.getUtf8()) : nullptr;
    const TreeNode* property = description ? description->getChild(name.getUtf8()) : nullptr;
    const TreeNode* array = property ? property->getFirstChild() : nullptr;
    if (!array) notFound(m_log, "array", name.getUtf8());
    if (!array) m_log.LogError("Array not found.");
    ClsStringArray* values = array ? ClsStringArray::createNewCls() : nullptr;
    for (const TreeNode* item = values ? array->getFirstChild() : nullptr; item; item = item->getNextSibling()) {
        // A new buffer for each item keeps the text of one item out of the next, even when copying
        // gives nothing.
        StringBuffer text;
        item->copyDecodeContent(text);
        values->appendUtf8(text.getString());
    }
    logSuccessFailure(values != nullptr);
    return values;
}

// ---- Structures ----

// Their fields may stand in a description of their own.
static TreeNode* holderOfFields(TreeNode* structure) {
    // Only a single child with the description tag is unwrapped. A structure with two fields
    // directly below it is its own holder, and so is one without children.
    TreeNode* only = structure->getNumChildren() == 1 ? structure->getFirstChild() : nullptr;
    return only && only->tagEquals(kDescription) ? only : structure;
}

// Gives the element whose children are the fields, so callers needn't know which form the
// structure has. Without a text for noDescription, a missing description is reported with the same
// message as a missing structure.
TreeNode* ClsXmp::findStructure(TreeNode& root, const char* name, const char* noStructure, const char* noDescription) {
    TreeNode* description = findDescription(root, name);
    TreeNode* structure = description ? description->getChild(name) : nullptr;
    if (structure) return holderOfFields(structure);
    notFound(m_log, "structure", name);
    m_log.LogError(description || !noDescription ? noStructure : noDescription);
    return nullptr;
}

// Walks from the element up to the root, because an XML declaration also holds for everything
// below the element that carries it.
static bool isPrefixDeclared(const TreeNode* node, const char* name) {
    const StringBuffer declaration = declarationOf(name);
    while (node && !node->hasAttribute(declaration.getString())) node = node->getParent();
    return node != nullptr;
}

// Creates what is missing on the way: the description, the structure and the field. A structure
// that exists keeps its form, so m_structInnerDescrip matters only for new ones, and a field that
// exists gets new text.
bool ClsXmp::AddStructProp(ClsXml& xml, const XString& structName, const XString& field, const XString& value) {
    MethodCall call(*this, "AddStructProp");
    m_log.LogDataX("structName", structName);
    m_log.LogDataX("propName", field);
    m_log.LogDataX("propVal", value);
    ClsXml::Call document(xml);
    // The field's name is tested before obtainDescription, so that a bad one doesn't leave a new,
    // empty description behind. The structure's name is tested in there.
    bool hasField = document && isName(field.getUtf8(), m_log);
    TreeNode* description = hasField ? obtainDescription(*document->getRoot(), structName.getUtf8()) : nullptr;
    TreeNode* holder = description ? description->getChild(structName.getUtf8()) : nullptr;
    if (holder) {
        holder = holderOfFields(holder);
    } else if (description) {
        holder = addChild(*description, structName.getUtf8(), nullptr);
        // RDF would read an element directly inside a property as a node and not as a field.
        // Either an inner description or the parseType attribute makes the children count as
        // fields.
        if (holder && m_structInnerDescrip) {
            holder = addChild(*holder, kDescription, nullptr);
        } else if (holder) {
            setAttribute(*holder, "rdf:parseType", "Resource");
        }
    }
    TreeNode* element = holder ? holder->getChild(field.getUtf8()) : nullptr;
    if (!element && holder) element = addChild(*holder, field.getUtf8(), nullptr);
    bool ok = element && element->setTnContentUtf8(value.getUtf8());
    // A new description declares only the structure's prefix. For a field stRef:documentID in
    // xmpMM:DerivedFrom, xmlns:stRef may thus be missing and is then put on the field. The element
    // must already hang in the tree, since the test goes up through its parents.
    if (ok && !isPrefixDeclared(element, field.getUtf8())) declareNamespace(*element, field.getUtf8());
    return call.ends(ok);
}

bool ClsXmp::GetStructValue(ClsXml& xml, const XString& structName, const XString& field, XString& out) {
    MethodCall call(*this, "GetStructValue");
    m_log.LogDataX("structName", structName);
    m_log.LogDataX("propName", field);
    ClsXml::Call document(xml);
    const TreeNode* holder = document ? findStructure(*document->getRoot(), structName.getUtf8(),
                                                      "Struct does not exist.", "Failed to find Descrip")
                                      : nullptr;
    const TreeNode* element = holder ? holder->getChild(field.getUtf8()) : nullptr;
    // When there is no holder, findStructure has already logged the reason.
    if (holder && !element) notFound(m_log, "field", field.getUtf8());
    if (holder && !element) m_log.LogError("Failed to get child content");
    StringBuffer text;
    bool ok = element && element->copyDecodeContent(text);
    logSuccessFailure(ok);
    // As in GetSimpleStr, the text is handed over first, so that `out` is replaced on failure too.
    return out.takeFromUtf8Sb(text) && ok;
}

// The names are the tags with their prefixes, in document order, in the form that GetStructValue
// takes as a field.
ClsStringArray* ClsXmp::GetStructPropNames(ClsXml& xml, const XString& structName) {
    MethodCall call(*this, "GetStructPropNames");
    m_log.LogDataX("structName", structName);
    ClsXml::Call document(xml);
    const TreeNode* holder =
        document ? findStructure(*document->getRoot(), structName.getUtf8(), "struct does not exist.") : nullptr;
    ClsStringArray* names = holder ? ClsStringArray::createNewCls() : nullptr;
    for (const TreeNode* field = names ? holder->getFirstChild() : nullptr; field; field = field->getNextSibling()) {
        names->appendUtf8(field->getTag());
    }
    logSuccessFailure(names != nullptr);
    return names;
}

// Unlike a missing property in removeProperty, a missing field is a failure here. The structure
// stays in place even when its last field has gone.
bool ClsXmp::RemoveStructProp(ClsXml& xml, const XString& structName, const XString& field) {
    MethodCall call(*this, "RemoveStructProp");
    m_log.LogDataX("structName", structName);
    m_log.LogDataX("propName", field);
    ClsXml::RemovingCall document(xml);
    TreeNode* holder =
        document ? findStructure(*document->getRoot(), structName.getUtf8(), "struct not found.") : nullptr;
    bool ok = holder && (holder->removeChild(field.getUtf8()) || notFound(m_log, "field", field.getUtf8()));
    return call.ends(ok);
}

// Gives XML access to the property's element. A property that stands as an attribute has no
// element and is reported as not found.
ClsXml* ClsXmp::GetProperty(ClsXml& xml, const XString& name) {
    MethodCall call(*this, "GetProperty");
    m_log.LogDataX("propName", name);
    ClsXml::Call document(xml);
    TreeNode* description = document ? findDescription(*document->getRoot(), name.getUtf8()) : nullptr;
    TreeNode* property = description ? description->getChild(name.getUtf8()) : nullptr;
    if (!property) notFound(m_log, "property", name.getUtf8());
    if (!property) m_log.LogError("Failed to find XML child with prop name.");
    logSuccessFailure(property != nullptr);
    return xml.createFromTn(property);
}
