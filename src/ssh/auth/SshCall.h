#pragma once

#include "core/base/MethodCall.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "ssh/auth/SshClientConnection.h"

// The frame of a public method that works on the network.
class SshCall : public MethodCall {
  public:
    SshCall(ClsBase& object, const char* name, ProgressEvent* event)
        : MethodCall(object, name),
          monitor(event, object.get_HeartbeatMs(), object.get_PercentDoneScale(), 0),
          params(monitor.getPm()),
          log(object.getLogBase()) {}

    // Passes on a number that is negative after a failure.
    int endsWithNumber(int result) {
        ends(result >= 0);
        return result;
    }
    // A transfer that succeeds is all done.
    bool endsTransfer(bool ok) {
        if (ok) monitor.consumeRemaining(log);
        return ends(ok);
    }

    ProgressMonitorPtr monitor;
    SocketParams params;
    LogBase& log;
};

// It holds the object's transport, which an event handler might let go of.
class SshClientConnection::Call : public SshCall {
  public:
    Call(SshClientConnection& object, const char* name, ProgressEvent* event = nullptr)
        : SshCall(object, name, event), transport(object.transport()) {
        object.logCallHeader(*this);
    }

    SshTransportRef transport;
};
