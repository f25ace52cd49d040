#pragma once

class DataBuffer;
class LogBase;
class StringBuffer;

// The form in which Egyptian e-invoices are signed: the names, in upper case, and the values of a JSON document, each
// in quotes, with nothing between them. An array's name stands before it, and again before each element; an array in an
// array has none. In a value, only quotes are escaped. So {"name":"a","items":[1,[2,3]]} gives
//     "NAME""a""ITEMS""ITEMS""1""ITEMS""2""3"
//
// With the log's option ItidaCanonFirstDoc, of a document with "documents" only the first of these counts. Appends.
bool canonicalizeItida(const DataBuffer& json, StringBuffer& out, LogBase& log);
