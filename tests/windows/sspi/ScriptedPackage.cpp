#include "windows/sspi/ScriptedPackage.h"

#include <gtest/gtest.h>

#include "core/strings/StringBuffer.h"
#include "support/SystemStandIns.h"
#include "windows/sspi/MsSspi.h"

namespace {

ScriptedPackage* script = nullptr;

std::string narrow(const std::wstring& text) {
    StringBuffer utf8;
    Win32::appendUtf8(text, utf8);
    return utf8.getString();
}
std::string narrow(const unsigned short* units, size_t length) { return narrow({units, units + length}); }

SECURITY_STATUS WINAPI query(SEC_WCHAR* package, SecPkgInfoW** info) {
    if (!script || narrow(package) == script->missing) return SEC_E_SECPKG_NOT_FOUND;
    *info = new SecPkgInfoW{};
    (*info)->cbMaxToken = 100;
    ++script->openHandles;
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI freeInfo(void* info) {
    delete static_cast<SecPkgInfoW*>(info);
    --script->openHandles;
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI acquire(SEC_WCHAR*, SEC_WCHAR* package, ULONG, void*, void* identity, SEC_GET_KEY_FN, void*,
                               CredHandle*, TimeStamp*) {
    const auto* given = static_cast<SEC_WINNT_AUTH_IDENTITY_W*>(identity);
    script->package = narrow(package);
    script->user = !given ? "logged on"
                          : narrow(given->Domain, given->DomainLength) + "\\" + narrow(given->User, given->UserLength) +
                                ":" + narrow(given->Password, given->PasswordLength);
    ++script->openHandles;
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI step(CredHandle*, CtxtHandle* context, SEC_WCHAR* target, ULONG wanted, ULONG, ULONG,
                            SecBufferDesc* in, ULONG, CtxtHandle*, SecBufferDesc* out, ULONG* granted, TimeStamp*) {
    EXPECT_EQ(wanted, ULONG{ISC_REQ_REPLAY_DETECT});
    *granted = ~ULONG{};
    if (script->statuses.empty()) return SEC_E_INTERNAL_ERROR;
    const SECURITY_STATUS status = script->statuses.front();
    script->statuses.pop_front();
    if (FAILED(status)) return status;
    script->target = target ? narrow(target) : "";
    script->openHandles += !context;
    const std::string given = in ? std::string(static_cast<char*>(in->pBuffers->pvBuffer), in->pBuffers->cbBuffer) : "";
    out->pBuffers->cbBuffer =
        (script->package + "(" + given + ")").copy(static_cast<char*>(out->pBuffers->pvBuffer), 99);
    return status;
}

SECURITY_STATUS WINAPI complete(CtxtHandle*, SecBufferDesc* token) {
    static_cast<char*>(token->pBuffers->pvBuffer)[token->pBuffers->cbBuffer++] = '!';
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI freeHandle(SecHandle*) {
    --script->openHandles;
    return SEC_E_OK;
}

SecurityFunctionTableW* WINAPI functions() {
    static SecurityFunctionTableW table{};
    table.QuerySecurityPackageInfoW = query;
    table.FreeContextBuffer = freeInfo;
    table.AcquireCredentialsHandleW = acquire;
    table.InitializeSecurityContextW = step;
    table.CompleteAuthToken = complete;
    table.FreeCredentialsHandle = table.DeleteSecurityContext = freeHandle;
    return &table;
}

const StandInFunction standIn("InitSecurityInterfaceW", functions);

}  // namespace

ScriptedPackage::ScriptedPackage(std::deque<int> all) : statuses(std::move(all)) { script = this; }

ScriptedPackage::~ScriptedPackage() {
    EXPECT_EQ(openHandles, 0);
    script = nullptr;
}
