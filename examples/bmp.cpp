/*
 * Turns BMP files into gray pixels, in rows from the top, and such pixels back into BMP files. The
 * reader loads the whole file and checks the header fields in order before it converts a pixel, so
 * that the later indexing stays inside the bytes. The writer builds the whole file in memory and
 * writes it in one go. Both rely on the same row length and header sizes.
 */
#include "bmp.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace {

constexpr int fileHeader = 14, infoHeader = 40, headers = fileHeader + infoHeader, grays = 256;

// Rows are padded to a multiple of four bytes: 5 pixels of 24 bits take 15 bytes and are stored in
// 16.
int64_t rowBytes(int64_t width, int bits) { return (width * bits / 8 + 3) / 4 * 4; }

uint8_t gray(const uint8_t* blueGreenRed)
{
    // The weights add up to 256, so white stays 255 and the result fits a byte.
    return uint8_t((blueGreenRed[0] * 29 + blueGreenRed[1] * 150 + blueGreenRed[2] * 77) / 256);
}

} // namespace

Picture readBmp(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    const std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
    const auto size = int64_t(bytes.size());
    auto number = [&](int64_t at, int length) {
        uint32_t value = 0;
        for (int i = 0; i < length; ++i) value |= uint32_t(bytes[at + i]) << 8 * i;
        return int32_t(value);
    };
    auto require = [&](bool condition, const char* fault) {
        if (!condition) throw std::runtime_error(path + ": " + fault);
    };

    require(bool(file), "cannot be read");
    require(size >= headers && bytes[0] == 'B' && bytes[1] == 'M', "is no BMP picture");
    // The casts back to unsigned keep an offset of 2^31 or more from turning negative and slipping
    // past the size checks.
    const int64_t first = uint32_t(number(10, 4)), palette = fileHeader + int64_t(uint32_t(number(14, 4)));
    const int64_t width = number(18, 4), signedHeight = number(22, 4), height = std::abs(signedHeight);
    const int bits = number(28, 2);
    require((bits == 8 || bits == 24) && number(30, 4) == 0, "is not an uncompressed BMP of 8 or 24 bits");
    require(width > 0 && height > 0 && width < 1 << 20 && height < 1 << 20, "has no usable size");
    require(first + rowBytes(width, bits) * height <= size, "ends too early");
    // A pixel byte can be any index up to 255, so all 256 entries must be there.
    require(bits == 24 || palette + 4 * grays <= size, "has no palette");

    Picture picture{int(width), int(height), std::vector<uint8_t>(width * height)};
    for (int64_t y = 0; y < height; ++y) {
        // A negative height marks rows stored from the top. Otherwise the bottom row comes first:
        // of 3 rows, row 0 is stored as row 2.
        const int64_t storedRow = signedHeight < 0 ? y : height - 1 - y;
        const uint8_t* row = &bytes[first + storedRow * rowBytes(width, bits)];
        for (int64_t x = 0; x < width; ++x)
            picture.pixels[y * width + x] = gray(bits == 24 ? row + 3 * x : &bytes[palette + 4 * row[x]]);
    }
    return picture;
}

void writeBmp(const std::string& path, const Picture& picture)
{
    const int64_t step = rowBytes(picture.width, 8), first = headers + 4 * grays;
    // The zeros also serve as row padding and as the header fields that are not set below.
    std::vector<uint8_t> bytes(first + step * picture.height);
    auto put = [&](int at, int64_t value) {
        for (int i = 0; i < 4; ++i) bytes[at + i] = uint8_t(value >> 8 * i);
    };
    bytes[0] = 'B';
    bytes[1] = 'M';
    put(2, int64_t(bytes.size()));
    put(10, first);
    put(14, infoHeader);
    put(18, picture.width);
    put(22, picture.height);
    put(26, 1 | 8 << 16); // one plane of 8 bits
    put(46, grays);
    // Entry i has i for blue, green and red, so a pixel's byte is its brightness: entry 2 is
    // 0x020202.
    for (int i = 0; i < grays; ++i) put(headers + 4 * i, i * 0x010101);
    for (int y = 0; y < picture.height; ++y)
        std::copy_n(&picture.pixels[int64_t(y) * picture.width], picture.width,
                    &bytes[first + (picture.height - 1 - y) * step]);

    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), int64_t(bytes.size()));
    // The stream may hold bytes back, so a write error may show only at the flush.
    if (!file.flush()) throw std::runtime_error(path + ": cannot be written");
}
