// Finds the edges in a picture: the one named on the command line, or one drawn here.

#include "bmp.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include <qorcv.h>

// A ring that darkens outwards, over tiles of 40 pixels with slow gradients. The values run from
// 60 to 159 and so fit a byte.
static Picture draw()
{
    Picture picture{640, 480, std::vector<uint8_t>(640 * 480)};
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            const double distance = std::hypot(x - 320, y - 240);
            const bool inRing = distance > 90 && distance < 170, inTile = (x / 40 + y / 40) % 2;
            picture.pixels[y * picture.width + x] = uint8_t(inRing ? 250 - distance : inTile ? 60 + x / 8 : 90 + y / 8);
        }
    return picture;
}

static void require(QorResult result)
{
    // Only negative results are errors; a warning above 0 passes.
    if (result < 0) throw std::runtime_error("the library answers " + std::to_string(result));
}

// Smoothed first, or the noise would look like edges.
static Picture edges(const Picture& picture)
{
    const QoriRegionSize size{picture.width, picture.height};
    int32_t lowpassBytes = 0, laplacianBytes = 0;
    require(qoriFilterLowpassGetBufferSize_8u_C1R(size, qoriMask5x5, &lowpassBytes));
    require(qoriFilterLaplacianGetBufferSize_8u16s_C1R(size, qoriMask5x5, &laplacianBytes));
    // A work buffer keeps nothing between calls, so one of the larger size serves both filters.
    std::vector<uint8_t> buffer(std::max(lowpassBytes, laplacianBytes));

    // The copy leaves the caller's picture as it was. Its pixels are smoothed in place, then read
    // by the second filter, and at last overwritten with the result.
    Picture result = picture;
    uint8_t* pixels = result.pixels.data();
    std::vector<int16_t> laplacian(result.pixels.size());
    require(qoriFilterLowpassBorder_8u_C1R(pixels, size.width, pixels, size.width, size, qoriMask5x5, qoriEdgeReplicate,
                                           0, buffer.data()));
    // Steps count bytes, and an element of the destination has two: hence twice the width.
    require(qoriFilterLaplacianBorder_8u16s_C1R(pixels, size.width, laplacian.data(), 2 * size.width, size, qoriMask5x5,
                                                qoriEdgeReplicate, 0, buffer.data()));
    // The sign only tells the side of an edge, so it is dropped. Half the strength is kept, up to
    // 255: -100 gives 50, and -600 gives 255 instead of wrapping round.
    for (size_t i = 0; i < laplacian.size(); ++i) pixels[i] = uint8_t(std::min(std::abs(laplacian[i]) / 2, 255));
    return result;
}

// The handler encloses the whole body, so a failure in reading, filtering or writing ends in one
// message and exit status 1.
int main(int count, char** words)
try {
    std::printf("%s %s\n", qorcvGetLibVersion()->libraryName, qorcvGetLibVersion()->versionText);
    const Picture picture = count > 1 ? readBmp(words[1]) : draw();
    writeBmp("picture.bmp", edges(picture));
    std::printf("wrote picture.bmp\n");
} catch (const std::exception& fault) {
    std::fprintf(stderr, "%s\n", fault.what());
    return 1;
}
