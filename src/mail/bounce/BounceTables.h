#pragma once

// The phrases by which automatic mail is known. Each table ends with an empty text. Their order decides which entry is
// found first, and misspellings are those of the senders. Case doesn't count unless it is said to.

// Subjects that call for a look at the body. One with "*" is a pattern for the whole, any other its beginning.
extern const char* const BounceSubjectList[];
// The same for senders; beginnings count in their own case.
extern const char* const BounceFromAddrList[];
// What the failed address follows. "[text]" in front: the body must have that, too; "[[text]": and before it.
extern const char* const BounceDataMarkers[];
// In the body, in their own case.
extern const char* const AutoReplyIndicators[];
// In the subject.
extern const char* const AutoReplySubjectIndicators[];
extern const char* const VirusIndicators[];
extern const char* const SenderBlockedIndicators[];
extern const char* const MailboxFullIndicators[];
extern const char* const SoftBounceIndicators[];
extern const char* const NetworkProblems[];
// Of delays.
extern const char* const TransientIndicators[];
// Of requests to confirm.
extern const char* const SpamFilterIndicators[];
// The first word with "@" is the failed address then.
extern const char* const ScanIndicators[];
extern const char* const CannotDetermineRecipientStrings[];
extern const char* const UnsubscribeBodyIndicators[];
extern const char* const UnsubscribeSubjectIndicators[];
// In the subject.
extern const char* const AbuseIndicators[];
