#pragma once

// Receives strings one by one. The base ignores them.
class StringConsumer {
  public:
    virtual ~StringConsumer() = default;
    virtual void consume(const char* /*s*/) {}
};
