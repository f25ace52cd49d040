#pragma once

class CodePageTable;

// The mapping tables of the code pages, each direction built when it is first asked for and then shared by all threads.
// False when memory is short; the table is null for a code page that has none.
bool ensureTableToUnicode(int codePage, const CodePageTable*& table);
bool ensureTableFromUnicode(int codePage, const CodePageTable*& table);

bool hasCodePageTable(int codePage);

// Frees them all; only while nobody uses one.
void releaseCodePageTables();
