#pragma once

#include "core/progress/EventForwarder.h"

class _zvWeakPtr;

// Passes every event on to another one that may die first: the weak cell says whether it still lives, and stays locked
// while the event is handled. Without a target, every answer is false.
class ProgressEventPtr : public EventForwarder {
  public:
    explicit ProgressEventPtr(_zvWeakPtr* target);  // takes a reference on the cell; null is fine
    ~ProgressEventPtr() override;
    static ProgressEventPtr* createNewObject(_zvWeakPtr* target);

  private:
    ProgressEvent* beginEvent(bool* answer) override;
    void endEvent() override;

    _zvWeakPtr* m_target;
};
