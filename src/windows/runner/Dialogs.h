#pragma once

#include <string>

#include "core/progress/ProgressEvent.h"
#include "core/strings/XString.h"
// The system's header comes last.
#include "core/platform/Win32.h"

// The windows of a self-extracting program, which share a title. A question answers false when the user gives up.
class Dialogs {
  public:
    explicit Dialogs(const XString& title);

    // Shows the folder, and lets the user choose another one unless it is fixed.
    bool askWhereTo(const XString& caption, bool isFixed, XString& folder) const;
    bool askPassword(bool wasWrong, XString& password) const;
    void tell(const char* text, bool isFailure) const;

    // Open for as long as it lives. It stops the work when the user asks for that.
    class Progress : public ProgressEvent {
      public:
        explicit Progress(const Dialogs& dialogs);
        ~Progress() override;
        bool wasCancelled() const { return m_isCancelled; }

        void pevAbortCheck(bool& abort) override;
        void pevPercentDone(int percent, bool& abort) override;
        void pevProgressInfo(const char* name, const char* value) override;

      private:
        static INT_PTR CALLBACK onMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

        bool m_isCancelled = false;
        HWND m_window;
    };

  private:
    std::wstring m_title;
};
