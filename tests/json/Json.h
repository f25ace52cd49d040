/*
 * Helpers that build JSON handles from text and turn them back into text, so that a test can
 * compare whole documents as strings. Load results are dropped here, so a failed load shows only
 * in what the handle gives afterwards.
 */
#pragma once

#include <string>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "json/ClsJsonArray.h"
#include "json/ClsJsonObject.h"
#include "support/Owned.h"
#include "support/Texts.h"

using JsonObject = Owned<ClsJsonObject>;
using JsonArray = Owned<ClsJsonArray>;

inline JsonObject jsonObject(const std::string& text) {
    JsonObject json(ClsJsonObject::createNewCls());
    LogNull log;
    /* Empty text skips the load and leaves the object as created. The size is passed along so that
       zero bytes inside the text count. */
    if (!text.empty()) json->load(text.data(), static_cast<unsigned int>(text.size()), log);
    return json;
}

inline JsonArray jsonArray(const char* text) {
    JsonArray json(ClsJsonArray::createNewCls());
    /* Load also takes the path of a file, which the charset tests use. */
    if (*text) json->Load(XString(text));
    return json;
}

template <class Handle>
std::string emitted(const Handle& json) {
    XString text;
    return json->Emit(text) ? text.getUtf8() : "(failed)";
}

template <class Handle>
std::string errorText(const Handle& json) {
    return lastErrorText(*json);
}
