#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

// A file that came with a form.
class UploadedFile : public ZelvaneObject {
  public:
    int heapUsage() override { return m_data.heapUsage(); }

    StringBuffer m_contentType;
    StringBuffer m_fileName;
    StringBuffer m_fieldName;
    DataBuffer m_data;    // empty when the content went to a file
    XString m_savedPath;  // that file's; else empty
};
