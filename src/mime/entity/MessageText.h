#pragma once

class DataBuffer;

// Messages as text, as members with texts give and take them.
//
// Every part keeps its labels. Its 8-bit letters are in the charset that its label names, and in the text they are
// Unicode; what the header and parts without a label say is in the first charset that the message names, or else in
// UTF-8. Bytes that are no letters there become two characters each that Unicode reserves for such uses, so that no
// text has them: U+FDD8 and U+FDE0 for 80, to U+FDDF and U+FDEF for FF. So a message that becomes text and then a
// message again has the same bytes. There is one exception: Latin-1 in a message that names no charset comes back as
// UTF-8.

bool messageToText(DataBuffer& message);  // in place

// Letters that a charset lacks make their part UTF-8, with that label. Replaces `message`, which mostly borrows
// the text instead of copying it: the text has to outlast it.
bool textToMessage(const char* utf8, unsigned int size, DataBuffer& message);
