// Sets a picture into a mirrored frame: the one named on the command line, or one drawn here.

#include "bmp.h"

#include <cmath>
#include <cstdio>
#include <exception>

#include <qorcv.h>

#include "border/border.h"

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

static Picture framed(const Picture& picture, int margin)
{
    const int width = picture.width + 2 * margin, height = picture.height + 2 * margin;
    Picture result{width, height, std::vector<uint8_t>(size_t(width) * height)};
    const qor::Image<const uint8_t> from{picture.pixels.data(), picture.width, picture.width, picture.height};
    const qor::Image<uint8_t> to{result.pixels.data(), width, width, height};
    qor::copyWithBorder<uint8_t>(from, to, margin, margin, qor::Border(qoriEdgeMirror), nullptr);
    return result;
}

int main(int count, char** words)
try {
    std::printf("%s %s\n", qorcvGetLibVersion()->libraryName, qorcvGetLibVersion()->versionText);
    const Picture picture = count > 1 ? readBmp(words[1]) : draw();
    writeBmp("picture.bmp", framed(picture, 60));
    std::printf("wrote picture.bmp\n");
} catch (const std::exception& fault) {
    std::fprintf(stderr, "%s\n", fault.what());
    return 1;
}
