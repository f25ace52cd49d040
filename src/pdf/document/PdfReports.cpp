#include "pdf/document/PdfReports.h"

#include "core/log/LogContextExitor.h"
#include "json/ClsJsonObject.h"
#include "pdf/document/PdfJson.h"
#include "pdf/syntax/PdfSyntax.h"

static constexpr char kNotFound[] = ", NOT FOUND";

// ---- Sections ----

bool PdfReports::reportCrossReferenceSections(bool withObjects) {
    LogContextExitor context(m_log, "reportCrossReferenceSections");
    for (const _zvPdfXrefSubSection& run : m_doc.xref().subSections()) {
        PdfSyntax("---- subsection ----\n", run.m_count, " objects, first object number = ", run.m_firstObjNum, '\n')
            .appendTo(m_out);
        for (uint32_t i = 0; i < run.m_count; ++i) {
            const PdfXrefEntry& entry = m_doc.xref().entryAt(run, i);
            reportEntry({run.m_firstObjNum + i, entry.genNum()}, entry, withObjects);
        }
    }
    return !m_out.isIncomplete();
}

void PdfReports::reportEntry(PdfId id, const PdfXrefEntry& entry, bool withObject) {
    static constexpr const char* kValueNames[] = {", (f), next free objNum = ", ", (n), offset = ", ", (c), objStm= "};
    const char* genName = entry.type == PdfXrefEntry::kCompressed ? ", index = " : ", genNum = ";
    PdfSyntax(id.objNum, kValueNames[entry.type], entry.value, genName, uint32_t{entry.gen}).appendTo(m_out);
    if (entry.type != PdfXrefEntry::kFree) {
        const PdfObject object = m_doc.fetchPdfObject(id, m_log);
        if (!object) m_out.append(kNotFound);
        if (object) reportKind(*object);
        if (object && withObject) reportContents(*object);
    }
    m_out.appendChar('\n');
}

void PdfReports::reportKind(const _zvPdfIndirectObj& object) {
    PdfSyntax(", type=", object.getObjectTypeStr(), ", szEstimate=", object.uncompressedSizeEstimate()).appendTo(m_out);
}

void PdfReports::reportContents(_zvPdfIndirectObj& object) {
    StringBuffer text;
    ClsJsonObject json;
    PdfJson(m_doc, PdfJson::kNoReferences, text, m_log).toJsonObject(object.token());
    json.load(text.getString(), text.getSize(), m_log);
    json.put_EmitCompact(false);
    m_out.appendChar('\n');
    json.emitToSb(m_out, m_log);
    DataBuffer data;
    StringBuffer printable;
    if (object.m_objType == PdfKind::kStream && object.easyGetStreamData(m_doc, data, m_log) &&
        data.encodeDB("qp", printable))
        m_out.append2("\nstream data:\n", printable.getString());
    m_out.appendChar('\n');
}

bool PdfReports::reportDictType(const char* typeName) {
    LogContextExitor context(m_log, "reportDictType");
    m_log.LogData("dictType", typeName);
    return m_doc.xref().forEach([&](PdfId id, const PdfXrefEntry& entry) {
        if (entry.type == PdfXrefEntry::kFree) return true;
        const PdfObject object = m_doc.fetchPdfObject(id, m_log);
        if (!object) m_out.append(kNotFound);
        if (object && PdfElements::findValue(object->token(), "/Type") == typeName) m_out.appendChar('\n');
        return bool(object);
    });
}

// ---- What is in use ----

bool PdfReports::findAllAccessibleObjects(PdfMarks& accessible) {
    LogContextExitor context(m_log, "findAllAccessibleObjects");
    if (!m_doc.numTrailers()) return failWith(m_log, "No trailer.");
    accessible.set(m_doc.m_linearizedObjNum, 1);
    for (uint32_t i = 0; i < m_doc.numTrailers(); ++i) accessible.set(m_doc.trailerAt(i).id().objNum, 1);

    PdfList<PdfText> waiting;
    bool ok = waiting.append(m_doc.trailerAt(0).token());
    while (ok && !waiting.empty()) {
        PdfText token = waiting.pop();
        PdfId id;
        if (beginsWith(token, "[") || beginsWith(token, "<<")) {
            for (PdfElements elements(token); ok && elements.next(token);) ok = waiting.append(token);
        } else if (PdfScanner::readReference(token, id) && m_doc.xref().exists(id) &&
                   accessible.isFirstVisit(id.objNum)) {
            const PdfXrefEntry& entry = *m_doc.xref().find(id.objNum);
            if (entry.type == PdfXrefEntry::kCompressed) accessible.set(entry.value, 1);
            const PdfObject object = m_doc.fetchPdfObject(id, m_log);
            if (object) ok = waiting.append(object->token());
        }
    }
    return ok || pdfParseError(42433, m_log);
}

bool PdfReports::reportUnusedObjects() {
    LogContextExitor context(m_log, "reportUnusedObjects");
    m_log.LogDataUint32("numXrefObjects", m_doc.xref().totalNumXrefObjects());
    PdfMarks accessible;
    return findAllAccessibleObjects(accessible) && m_doc.xref().forEach([&](PdfId id, const PdfXrefEntry& entry) {
        if (entry.type == PdfXrefEntry::kFree || accessible.get(id.objNum) || !m_doc.xref().exists(id)) return true;
        PdfSyntax(id.objNum, ' ', id.genNum).appendTo(m_out);
        const PdfObject object = m_doc.fetchPdfObject(id, m_log);
        if (object) reportKind(*object);
        return m_out.append(object ? "\n\n" : kNotFound) && object;
    });
}

// ---- All as JSON ----

bool PdfReports::reportAsJson() {
    PdfJson json(m_doc, PdfJson::kNoReferences, m_out, m_log);
    m_out.append("{\r\n\"pdfVersion\": ");
    json.toJson(PdfSyntax(PdfSyntax::Literal{m_doc.m_versionText.getString()}));
    writeObjectsJson();
    writeCrossRefJson();
    m_out.append(",\r\n\"trailers\": [");
    for (uint32_t i = 0; i < m_doc.numTrailers(); ++i) {
        m_out.append(i ? ",\r\n" : "\r\n");
        json.toJson(m_doc.trailerAt(i).token());
    }
    return m_out.append("\r\n]\r\n}") && !m_out.isIncomplete();
}

void PdfReports::writeObjectsJson() {
    m_out.append(",\r\n\"objects\": {");
    const char* comma = "";
    m_doc.xref().forEach([&](PdfId id, const PdfXrefEntry& entry) {
        if (entry.type == PdfXrefEntry::kFree) return true;
        PdfSyntax(std::exchange(comma, ","), "\r\n  \"", id.objNum, ' ', id.genNum, "\": ").appendTo(m_out);
        const PdfObject object = m_doc.fetchPdfObject(id, m_log);
        return PdfJson(m_doc, PdfJson::kNoReferences, m_out, m_log).toJson(object ? object->token() : "(NOT FOUND)");
    });
    m_out.append("\r\n}");
}

void PdfReports::writeCrossRefJson() {
    m_out.append(",\r\n\"crossRef\": [");
    for (const _zvPdfXrefSubSection& run : m_doc.xref().subSections()) {
        m_out.append(run.m_firstEntry ? ",\r\n  [" : "\r\n  [");
        for (uint32_t i = 0; i < run.m_count; ++i) {
            const PdfXrefEntry& entry = m_doc.xref().entryAt(run, i);
            PdfSyntax(i ? "," : "", "\r\n    [ ", run.m_firstObjNum + i, ", ", uint32_t{entry.gen}, ", \"",
                      entry.letter(), "\" ]")
                .appendTo(m_out);
        }
        m_out.append("\r\n  ]");
    }
    m_out.append("\r\n]");
}
