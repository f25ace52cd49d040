/*
 * Builds small JPEG and TIFF files in memory and reads TIFF files back for comparison. JPEG files
 * are strings joined from segments. TiffMaker appends each piece and hands out its offset, so a
 * piece has to be made before the directory that refers to it, and finish() comes last to enter
 * the first directory. TiffReading follows those offsets again and returns the contents without
 * them, so files with different layouts compare equal if they hold the same.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "xml/ClsXml.h"
#include "xml/xmp/ClsXmp.h"

// Images for tests: the smallest files that have what a test needs.

struct Image : DataBuffer {
    Image() = default;
    explicit Image(const std::string& bytes) { append(bytes.data(), static_cast<unsigned int>(bytes.size())); }
    std::string bytes() const { return std::string(reinterpret_cast<const char*>(getData2()), getSize()); }
};

inline std::string packet(const std::string& title) {
    return "<?xpacket begin='' id='x'?>\n<x:xmpmeta xmlns:x=\"adobe:ns:meta/\"><rdf:RDF "
           "xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"><rdf:Description rdf:about=\"\" "
           "xmlns:dc=\"http://purl.org/dc/elements/1.1/\"><dc:title>" +
           title + "</dc:title></rdf:Description></rdf:RDF></x:xmpmeta> \n <?xpacket end='w'?>";
}

// ---- JPEG ----

inline std::string segment(int marker, const std::string& body) {
    // The length counts its own two bytes but not the marker, high byte first: an empty body gives
    // 00 02. Two bytes hold at most 65535, so a body may have up to 65533.
    const size_t size = body.size() + 2;
    return std::string("\xFF") + static_cast<char>(marker) + static_cast<char>(size >> 8) + static_cast<char>(size) +
           body;
}
inline std::string app1(const std::string& id, const std::string& data) {
    return segment(0xE1, id + std::string(1, '\0') + data);
}
const char* const kXmpId = "http://ns.adobe.com/xap/1.0/";
const std::string kJpegStart = "\xFF\xD8";
// The length is given because the text has zero bytes in it. Behind the scan header come a stuffed
// FF 00, an FF E1 that looks like one more segment, and bytes after the end marker.
const std::string kPicture = std::string("\xFF\xDA\0\2picture \xFF\0\xFF\xE1 data\xFF\xD9 behind", 30);

// ---- TIFF ----

// Builds a file from its end: what a directory points to comes before it.
class TiffMaker {
  public:
    struct Field {
        unsigned int tag;
        unsigned int type;
        unsigned int count;
        std::string value;  // or the offset
    };

    explicit TiffMaker(bool littleEndian) : m_littleEndian(littleEndian) {
        m_file = (littleEndian ? "II" : "MM") + number(42, 2) + number(0, 4);
    }

    std::string number(uint32_t value, int width) const {
        std::string bytes;
        for (int i = 0; i < width; ++i) {
            int shift = 8 * (m_littleEndian ? i : width - 1 - i);
            bytes += static_cast<char>(value >> shift);
        }
        return bytes;
    }
    uint32_t put(const std::string& bytes) {
        m_file += bytes;
        return static_cast<uint32_t>(m_file.size() - bytes.size());
    }
    Field field(unsigned int tag, unsigned int type, const std::vector<uint32_t>& values) {
        std::string bytes;
        for (uint32_t value : values) bytes += number(value, type == 3 ? 2 : type == 4 ? 4 : 1);
        return field(tag, type, static_cast<unsigned int>(values.size()), bytes);
    }
    Field text(unsigned int tag, const std::string& value) {
        return field(tag, 2, static_cast<unsigned int>(value.size()), value);
    }
    uint32_t directory(const std::vector<Field>& fields, uint32_t next = 0) {
        std::string bytes = number(static_cast<uint32_t>(fields.size()), 2);
        for (const Field& f : fields) bytes += number(f.tag, 2) + number(f.type, 2) + number(f.count, 4) + f.value;
        return put(bytes + number(next, 4));
    }
    std::string finish(uint32_t firstDirectory) {
        m_file.replace(4, 4, number(firstDirectory, 4));
        return m_file;
    }

  private:
    Field field(unsigned int tag, unsigned int type, unsigned int count, std::string bytes) {
        // An entry has four bytes for its value. Two shorts fit, but three take six bytes, so they
        // go into the file and their offset takes their place. Shorter values get zeros behind
        // them in either byte order.
        if (bytes.size() > 4) bytes = number(put(bytes), 4);
        bytes.resize(4);
        return {tag, type, count, bytes};
    }

    bool m_littleEndian;
    std::string m_file;
};

// All that a TIFF file holds, whatever lies where.
class TiffReading {
  public:
    explicit TiffReading(const std::string& file) : m_file(file) {}
    std::string all() const {
        std::string result;
        // The first argument is copied before directory() stores the next offset in the same
        // variable. Only a zero ends the loop, so the chain must not lead back.
        for (uint32_t at = number(4, 4); at;) result += directory(at, at) + "\n";
        return result;
    }

  private:
    uint32_t number(size_t at, int width) const {
        uint32_t value = 0;
        for (int i = 0; i < width; ++i) {
            size_t p = at + static_cast<size_t>(m_file[0] == 'I' ? width - 1 - i : i);
            value = value << 8 | static_cast<unsigned char>(m_file.at(p));
        }
        return value;
    }
    std::vector<uint32_t> numbers(size_t entry) const {
        int width = number(entry + 2, 2) == 3 ? 2 : number(entry + 2, 2) == 4 ? 4 : 1;
        uint32_t count = number(entry + 4, 4);
        size_t at = count * static_cast<uint32_t>(width) > 4 ? number(entry + 8, 4) : entry + 8;
        std::vector<uint32_t> values;
        for (uint32_t i = 0; i < count; ++i) values.push_back(number(at + i * static_cast<size_t>(width), width));
        return values;
    }
    std::string directory(uint32_t at, uint32_t& next) const {
        std::string result;
        uint32_t count = number(at, 2);
        std::vector<uint32_t> offsets;
        for (size_t entry = at + 2; count--; entry += 12) {
            uint32_t tag = number(entry, 2), unused;
            std::vector<uint32_t> values = numbers(entry);
            result += std::to_string(tag) + ":";
            if (tag == 34665 || tag == 34853 || tag == 40965) {
                result += "(" + directory(values.at(0), unused) + ")";
            } else if (tag == 273 || tag == 324) {
                offsets = values;
            } else if (tag == 279 || tag == 325) {
                // Sizes need the offsets read before them, so 273 has to precede 279, and 324
                // precede 325. Tile sizes 5, 0 and 6 give "tile1//tile2!/", where the empty part
                // is the tile left out.
                for (size_t i = 0; i < values.size(); ++i) result += m_file.substr(offsets.at(i), values[i]) + "/";
            } else {
                for (uint32_t value : values) result += static_cast<char>(value);
            }
            result += " ";
        }
        // The loop has used up count, so it is read again: four entries in a directory at 8 put
        // the next offset at 8 + 2 + 48 = 58.
        next = number(at + 2 + number(at, 2) * size_t{12}, 4);
        return result;
    }

    // Only a reference: the string must outlive this object, which a temporary does within one
    // full expression.
    const std::string& m_file;
};
