// PVK files are read on Windows only.

#include "core/base/MethodCall.h"
#include "pki/keys/ClsPrivateKey.h"

// Runs a whole public method that fails, so each refusal is logged under its own name.
static bool refuse(ClsBase& object, const char* method) {
    MethodCall call(object, method);
    object.mlog().LogError("This function only exists on Windows.");
    return call.ends(false);
}

bool ClsPrivateKey::LoadPvk(const DataBuffer&, const XString&) { return refuse(*this, "LoadPvk"); }

bool ClsPrivateKey::LoadPvkFile(const XString&, const XString&) { return refuse(*this, "LoadPvkFile"); }

// Logs nothing: loadAnything takes false as a cue to try DER.
bool ClsPrivateKey::loadPvk(const DataBuffer&, const XString&, LogBase&) { return false; }
