/*
 * Each destructor calls stopEvents() first, while the class's overrides and function pointers
 * still exist; a base destructor would run too late.
 */
#include "api/frame/CallbackAdapters.h"

DsoBaseProgressU::~DsoBaseProgressU() { stopEvents(); }
DsoFtp2ProgressU::~DsoFtp2ProgressU() { stopEvents(); }
DsoHttpProgressU::~DsoHttpProgressU() { stopEvents(); }
DsoZipProgressU::~DsoZipProgressU() { stopEvents(); }
DsoTarProgressU::~DsoTarProgressU() { stopEvents(); }
DsoRadiZivProgressU::~DsoRadiZivProgressU() { stopEvents(); }
DsoSFtpProgressU::~DsoSFtpProgressU() { stopEvents(); }
