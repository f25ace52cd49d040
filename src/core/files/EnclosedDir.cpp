#include "core/files/EnclosedDir.h"

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogBase.h"

bool EnclosedDir::createDraft(const char* name, StringBuffer& draft, ZelvaneHandle& file, LogBase& log) {
    constexpr int kMostTries = 100;
    draft.setString(name);
    Creation creation = createIfFree(name, file, log);
    for (int i = 0; creation == kNameTaken && i < kMostTries; ++i) {
        draft.rollback(static_cast<unsigned int>(_zvFilePath::finalPart(name) - name));
        draft.append("zvz_");
        FileSys::AppendRandomStr(draft);
        draft.append(".tmp");
        creation = createIfFree(draft.getString(), file, log);
    }
    m_refused = creation == kDenied;
    if (creation == kCreated) {
        file.useLargeBuffer();
        return true;
    }
    log.LogLastErrorOS();
    log.LogError("Failed to create file.");
    log.LogData("name", name);
    return false;
}
