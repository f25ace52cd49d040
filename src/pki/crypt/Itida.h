#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// The form in which Egyptian e-invoices are signed: the names, in upper case, and the values of a JSON document, each
// in quotes, with nothing between them. An array's name stands before it, and again before each element.
//
// With the log's option ItidaCanonFirstDoc, of a document with "documents" only the first of these counts. Appends.
bool canonicalizeItida(const DataBuffer& json, StringBuffer& out, LogBase& log);
