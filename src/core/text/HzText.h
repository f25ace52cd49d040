#pragma once

class DataBuffer;

// HZ: GB 2312 in seven bits, between "~{" and "~}". Output is appended.

// To GBK. Bytes of more than seven bits stay as they are: some call plain GB text so. False when a character lacks its
// second byte, or when "~" stands before something else; they are dropped.
bool hzToGbk(const unsigned char* data, unsigned int n, DataBuffer& out);
// From GB 2312 in EUC.
void gb2312ToHz(const unsigned char* data, unsigned int n, DataBuffer& out);
