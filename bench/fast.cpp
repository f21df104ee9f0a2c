/*
 * Times the FAST corner search with growing sets of options, several circles and arcs, and the
 * conversion of its map into a list of corners. A Search object bundles the pictures with the spec
 * and buffer they need, and is itself the closure that gets timed. Each case runs on a regular
 * pattern of squares, with few corners, and on noise.
 */
#include "support/bench.h"

#include <qorcv.h>

using namespace bench;

namespace {

// Each set contains the one before it, so the difference between two times is the cost of the
// added step.
constexpr int32_t mapOnly = qoriFastNCircle, scored = mapOnly | qoriFastNScore, suppressed = scored | qoriFastNSuppress,
                  directed = suppressed | qoriFastNOrientation;

// Bright squares 50 pixels wide, one every 100.
void drawSquares(Picture<uint8_t> image)
{
    for (int y = 0; y < image.size.height; ++y)
        for (int x = 0; x < image.size.width; ++x) image.row(y)[x] = x % 100 < 50 && y % 100 < 50 ? 200 : 50;
}

// A search of the whole image with the threshold 20, in square tiles if their side is given.
struct Search
{
    Search(Picture<uint8_t> src, Picture<uint8_t> map, Picture<uint8_t> scores, int radius, int arcLength,
           int32_t options, int tile = 0)
        : src(src), map(map), scores(scores), roi(tile ? QoriRegionSize{tile, tile} : src.size)
    {
        // The order matters: the first size is needed for the block, the block for the spec, and
        // the initialised spec for the size of the buffer. The buffer need only serve one tile,
        // while the spec covers the whole image.
        int32_t size = 0;
        qoriFastNGetSize(src.size, radius, arcLength, 36, options, qorPixel8u, 1, &size);
        block.resize(size);
        qoriFastNInit(src.size, radius, arcLength, 36, options, 20, qorPixel8u, 1, spec());
        qoriFastNGetBufferSize(spec(), roi, &size);
        buffer.resize(size);
    }
    // Derived from `block` on each call, not stored, so that a copied or moved Search uses its own
    // memory.
    QoriFastNSpec* spec() { return reinterpret_cast<QoriFastNSpec*>(block.data()); }

    QorResult operator()()
    {
        QorResult result = qorResultOk;
        // The source pointer stays at the image's origin and {x, y} tells where the tile is, while
        // map and scores are passed from the tile's own corner. Tiles at the far edges are not
        // cut, so the side must divide the image's: 24 goes 80 times into 1920 and 45 times into
        // 1080.
        for (int y = 0; y < src.size.height; y += roi.height)
            for (int x = 0; x < src.size.width; x += roi.width)
                result = qoriFastN_8u_C1R(src.data, src.step, map.row(y) + x, map.step, scores.row(y) + x, scores.step,
                                          &count, {x, y}, roi, spec(), buffer.data());
        return result;
    }

    Picture<uint8_t> src, map, scores;
    QoriRegionSize roi;
    std::vector<uint8_t> block, buffer;
    int32_t count = 0;
};

// `prepare` turns the images into the work to be timed.
template<class Prepare>
void onSquaresAndNoise(const std::string& name, Prepare prepare)
{
    for (const bool squares : {true, false})
        measure<uint8_t, uint8_t, uint8_t>(name + (squares ? ", squares" : ", noise"),
                                           [=](auto src, auto map, auto scores) {
                                               // For noise the source is left as the harness
                                               // supplies it.
                                               if (squares) drawSquares(src);
                                               return prepare(src, map, scores);
                                           });
}

void search(const std::string& what, int radius, int arcLength, int32_t options, int tile = 0)
{
    // `images` expands to source, map and scores, the first three arguments of the constructor.
    onSquaresAndNoise("qoriFastN_8u_C1R, radius " + std::to_string(radius) + ", arc " + std::to_string(arcLength) + ", "
                          + what,
                      [=](auto... images) { return Search(images..., radius, arcLength, options, tile); });
}

} // namespace

void bench::cases()
{
    search("map", 3, 9, mapOnly);
    search("scores", 3, 9, scored);
    search("suppressed", 3, 9, suppressed);
    search("directions", 3, 9, directed);
    search("suppressed in tiles of 24", 3, 9, suppressed, 24);
    search("suppressed", 1, 5, suppressed);
    search("suppressed", 3, 12, suppressed);
    search("suppressed", 5, 15, suppressed);
    search("suppressed", 7, 21, suppressed);
    search("suppressed", 9, 27, suppressed);
    search("directions", 9, 27, directed);

    onSquaresAndNoise("qoriFastN2DToVec_8u", [](auto src, auto map, auto scores) {
        Search found(src, map, scores, 3, 9, directed);
        // The search has to run here, as it fills the map and the scores that the conversion reads
        // and the count that sizes `corners`. The closure below then takes a copy of `found`, spec
        // included.
        found();
        return [=, corners = std::vector<QoriFastNCorner>(found.count)]() mutable {
            return qoriFastN2DToVec_8u(map.data, map.step, scores.data, scores.step, corners.data(), map.size,
                                       int32_t(corners.size()), &found.count, found.spec());
        };
    });
}
