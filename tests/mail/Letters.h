#pragma once

#include <vector>

#include "mime/MimeTest.h"

// Messages that are easily changed on their way, as bytes.
inline std::vector<std::string> letters() {
    const std::string type = "Content-Type: text/plain; charset=", eightBit = "|Content-Transfer-Encoding: 8bit||";
    std::string bytes;
    for (int c = 0x80; c < 0x100; c++) bytes += static_cast<char>(c);
    std::vector<std::string> all = {
        "Subject: Ger\xE4t|" + type + "iso-8859-1" + eightBit + "Ger\xE4t|",
        "Return-Path: <>|Subject: Gerät||Gerät||.|..|. |||",
        "Subject: \xE4|Content-Type: multipart/mixed; boundary=b||--b|" + type + "windows-1251" + eightBit +
            "\xC4\xE0|--b|Content-Type: application/pdf" + eightBit + bytes + "|--b|" + type + "utf-8" + eightBit +
            "Да|--b--|",
        "Subject: s|" + type + "utf-8" + eightBit + "stray \xE4, and ä|",
        "Subject: s|" + type + "euc-tw" + eightBit + "\xA4\xA4\x8E\xA2\xA1\xA1|",
        "Subject: s|" + type + "iso-2022-jp||\x1B$B0l\x1B(B|",
        "Subject: s||" + std::string(998, 'x') + "|",
    };
    for (std::string& letter : all) letter = lines(letter);
    return all;
}
