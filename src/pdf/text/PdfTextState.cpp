/*
 * Collects the operands of a content stream until an operator takes them, and follows the text
 * position together with counts of how it changed.
 */
#include "pdf/text/PdfTextState.h"

#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"

bool PdfArgStack::consumeArg(PdfScanner& scanner, LogBase& log) {
    constexpr size_t kLongest = 119;
    if (m_idx == kMostArgs) return failWith(log, "Arg stack overflow.");
    const PdfText token = scanner.rest().substr(0, scanner.rest().find_first_of(" \t\n\r()[]"));
    if (token.size() > kLongest) {
        log.LogError("Arg too long");
        logRawPdfBytesQP("arg", token, kLongest, log);
        return false;
    }
    m_args[m_idx++] = token;
    return scanner.advance(token.size());
}

void PdfArgStack::logOpWithArgs(const char* op, LogBase& log) const {
    if (!log.m_verboseLogging) return;
    PdfSyntax line;
    for (int i = 0; i < m_idx; ++i) line.add(m_args[i], ' ');
    logRawPdfBytesQP(op, line.add(op), PdfText::npos, log);
}

bool PdfTextState::setMatrix(const PdfArgStack& args) {
    if (args.stackSize() != 6) return false;
    bool changed = false;
    // All six numbers are stored, but only a difference counts: when 1 0 0 1 72 700 is set twice
    // in a row, the second time leaves both counters alone.
    for (int i = 0; i < 6; ++i) {
        const float value = args.floatArgAt(i);
        if (m_tm[i] != value) changed = true;
        m_tm[i] = value;
    }
    if (changed) {
        ++m_tmChanges;
        m_lineMoves = 0;
    }
    return true;
}

// The matrix doesn't scale the move.
void PdfTextState::moveToStartOfNextLine(float tx, float ty) {
    m_tm[kX] += tx;
    m_tm[kY] += ty;
    // A move along the line, such as 12 0, leaves the count as it is.
    if (ty != 0) ++m_lineMoves;
}
