#pragma once

#include <cstdint>
#include <string>
#include <vector>

// A gray picture, row by row from the top.
struct Picture
{
    int width = 0, height = 0;
    std::vector<uint8_t> pixels;
};

// Reads an uncompressed BMP of 8 or 24 bits. Throws std::runtime_error where the file is none.
Picture readBmp(const std::string& path);

// Writes a BMP of 8 bits.
void writeBmp(const std::string& path, const Picture& picture);
