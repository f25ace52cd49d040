#include "ssh/sftp/entries/ClsSFtpFile.h"

#include "objects/ClsDateTime.h"

ClsSFtpFile* ClsSFtpFile::createNewCls() { return new (std::nothrow) ClsSFtpFile; }

void ClsSFtpFile::get_SizeStr(XString& out) const {
    out.clear();
    out.appendInt64(attrs().m_size);
}

void ClsSFtpFile::getTime(const Attr::Time& time, ZelvaneSysTime& out) {
    if (time.unixTime())
        time.getSysTimeUTC(out);
    else
        out.getCurrentGmt();
    out.toLocalSysTime();
}

void ClsSFtpFile::getTimeText(const Attr::Time& time, XString& out) {
    ZelvaneSysTime local;
    getTime(time, local);
    out.clear();
    local.getRfc822StringX(out);
}

ClsDateTime* ClsSFtpFile::newDateTime(const Attr::Time& time) {
    ClsDateTime* const object = ClsDateTime::createNewCls();
    if (object) getTime(time, *object->getZelvaneSysTime());
    return object;
}
