#pragma once

class LogBase;

// Changes bytes in place without changing their number: the encryption that archives lay under a source or a sink.
class DataTransform {
  public:
    virtual ~DataTransform() = default;
    // Unless a class overrides them, the bytes stay as they are, and the answer is true.
    virtual bool _transformDecode(unsigned char* data, unsigned int n, LogBase& log);
    virtual bool _transformEncode(unsigned char* data, unsigned int n, LogBase& log);
};
