#pragma once

class FtpListing;
class StringBuffer;

// Each appends, in UTF-8.

// <remoteDir>, with a <file> or <dir> for each entry, and local times.
void appendRemoteDirXml(const FtpListing& listing, StringBuffer& out);
// <nlst>, with an <e> for each name.
void appendNlstXml(const FtpListing& listing, StringBuffer& out);
// A name as the content of an element, or as the value of an attribute. What XML can't hold becomes U+FFFD.
void appendNameAsXml(const char* name, bool inAttribute, StringBuffer& out);
