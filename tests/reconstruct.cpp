/*
 * Checks the in-place morphological reconstruction of qorcv for four pixel types, both growing
 * (dilate) and shrinking (erode) a marker within the limits of a mask. The two image tests go
 * through forEachFunction, which hands each function to a generic lambda, and reconstruct, which
 * asks for the buffer size and makes the call. Random images are compared with the plain reference
 * loop in spread, while the labyrinth has an answer known beforehand. The other tests call the
 * library directly with fixed input for signed zeros, error codes and buffer sizes. The marker is
 * input and output at once, so whatever is expected has to be ready before the call.
 */
#include "support/memory.h"
#include "support/pixels.h"

#include <qorcv.h>

using namespace kit;

namespace {

template<class T>
using Reconstruct = QorResult(const T* mask, int32_t maskStep, T* marker, int32_t markerStep, QoriRegionSize roi,
                              uint8_t* buffer, QoriNormCode norm);

template<class T>
struct Function
{
    Reconstruct<T>* run;
    QorPixelType type;
    // True where the marker rises and the mask is an upper limit, false where it falls and the
    // mask is a lower one.
    bool grows;
};

// One of each for every pixel type.
template<class Work>
void forEachFunction(Work work)
{
    work(Function<uint8_t>{qoriMorphReconstructDilate_8u_C1IR, qorPixel8u, true});
    work(Function<uint8_t>{qoriMorphReconstructErode_8u_C1IR, qorPixel8u, false});
    work(Function<uint16_t>{qoriMorphReconstructDilate_16u_C1IR, qorPixel16u, true});
    work(Function<uint16_t>{qoriMorphReconstructErode_16u_C1IR, qorPixel16u, false});
    work(Function<float>{qoriMorphReconstructDilate_32f_C1IR, qorPixel32f, true});
    work(Function<float>{qoriMorphReconstructErode_32f_C1IR, qorPixel32f, false});
    work(Function<double>{qoriMorphReconstructDilate_64f_C1IR, qorPixel64f, true});
    work(Function<double>{qoriMorphReconstructErode_64f_C1IR, qorPixel64f, false});
}

template<class T>
QorResult reconstruct(const Function<T>& function, const TestImage<T>& mask, const TestImage<T>& marker,
                      QoriNormCode norm)
{
    int32_t size = 0;
    EXPECT_EQ(qoriMorphReconstructGetBufferSize(mask.size(), function.type, 1, &size), qorResultOk);
    // Made with just the size the library asked for, so the tests run the function on no more than
    // it claims to need.
    const WorkBuffer buffer(size);
    return function.run(mask.data(), mask.step(), marker.data(), marker.step(), mask.size(), buffer.data(), norm);
}

// Limits the marker by the mask, then replaces each pixel by the extreme of its neighbours, limited in the same way,
// until nothing changes.
template<class T>
void spread(const TestImage<T>& mask, const TestImage<T>& marker, QoriNormCode norm, bool grows)
{
    // Gives the larger value for largest, otherwise the smaller. Callers pass grows to take from a
    // neighbour and !grows to apply the mask, so one loop serves both directions.
    auto extreme = [](T a, T b, bool largest) { return (a < b) == largest ? b : a; };
    const int pixels = marker.width * marker.height;
    // Limiting first matters: a marker of 9 over a mask of 3 could otherwise hand its 9 to a
    // neighbour visited earlier, where only 3 may arrive.
    for (int y = 0; y < marker.height; ++y)
        for (int x = 0; x < marker.width; ++x) marker.at(x, y) = extreme(marker.at(x, y), mask.at(x, y), !grows);
    bool changed = true;
    // Pixels are updated in place, so one pass can carry a value far along its own direction.
    // Turning round after each pass does the same for ways that lead back.
    for (bool forwards = true; changed; forwards = !forwards) {
        changed = false;
        for (int n = 0; n < pixels; ++n) {
            // Backwards, the first pixel is the last of the image: with 3x2 pixels, n = 0 gives at
            // = 5, thus x = 2 and y = 1.
            const int at = forwards ? n : pixels - 1 - n, x = at % marker.width, y = at / marker.width;
            T value = marker.at(x, y);
            for (int j = std::max(y - 1, 0); j <= std::min(y + 1, marker.height - 1); ++j)
                for (int i = std::max(x - 1, 0); i <= std::min(x + 1, marker.width - 1); ++i)
                    if (norm == qoriNormInf || i == x || j == y) value = extreme(value, marker.at(i, j), grows);
            value = extreme(value, mask.at(x, y), !grows);
            // When growing, a NaN in the mask would be written back in each pass and never equal
            // itself, so the loop would not end. The caller therefore passes infinities in place
            // of NaNs.
            changed |= value != marker.at(x, y);
            marker.at(x, y) = value;
        }
    }
}

} // namespace

TEST(Reconstruct, SpreadsUnderTheMaskUntilNothingChanges)
{
    forEachFunction([]<class T>(const Function<T>& function) {
        using Limits = std::numeric_limits<T>;
        // As a mask value, top leaves the marker unlimited. For integer types infinity is just 0,
        // and it is used only where the type has one.
        const T top = function.grows ? Limits::max() : Limits::lowest(), infinity = Limits::infinity();
        Random random(3);
        for (const QoriNormCode norm : {qoriNormInf, qoriNormL1})
            for (int width = 1; width <= 70; ++width)
                for (const int height : {1, 2, random.value(3, 12)}) {
                    SCOPED_TRACE(testing::Message() << "type " << function.type << ", grows " << function.grows
                                                    << ", norm " << norm << ", " << width << "x" << height);
                    TestImage<T> mask(width, height), marker(width, height);
                    random.fill(mask, 0, 9);
                    for (int y = 0; y < height; ++y)
                        for (int x = 0; x < width; ++x) { // few seeds and open ways make long detours
                            if (random.value(0, 2) == 0) mask.at(x, y) = top;
                            // About one pixel in thirty is a seed, the others hold the value that
                            // spreads nothing. Seeds reach 12 while the ordinary mask ends at 9,
                            // so some have to be cut by the mask when growing.
                            marker.at(x, y) = random.value(0, 30) ? (function.grows ? 0 : 9) : random.value<T>(0, 12);
                        }
                    TestImage<T> expectedMask = mask, expected = marker;
                    if constexpr (Limits::has_infinity) { // a NaN limits nothing and is no seed
                        // Even n puts a NaN into the marker, odd n into the mask. When growing,
                        // the reference gets -infinity for the marker and +infinity for the mask,
                        // when shrinking the reverse. If both hit the only pixel of a 1x1 image,
                        // growing has to return -infinity and not NaN.
                        for (int n = 0; n < 2 + width / 10; ++n) {
                            // Roughly a quarter of the draws are sent to the first column, where a
                            // pixel has no left neighbour.
                            const int x = random.value(0, 3) ? random.value(0, width - 1) : 0;
                            const int y = random.value(0, height - 1);
                            (n % 2 ? mask : marker).at(x, y) = Limits::quiet_NaN();
                            (n % 2 ? expectedMask : expected).at(x, y) = n % 2 == function.grows ? infinity : -infinity;
                        }
                    }
                    spread(expectedMask, expected, norm, function.grows);
                    // A failed ASSERT leaves only this lambda, so the remaining sizes are skipped
                    // but the next function is still tested.
                    ASSERT_EQ(reconstruct(function, mask, marker, norm), qorResultOk);
                    ASSERT_TRUE(samePixels(marker, expected));
                }
    });
}

TEST(Reconstruct, WindsThroughALabyrinth)
{
    forEachFunction([]<class T>(const Function<T>& function) {
        SCOPED_TRACE(testing::Message() << "type " << function.type << ", grows " << function.grows);
        // When shrinking the two swap: low is 200 and high is 0, so "high" means reached by the
        // seed, not the larger number.
        const T low = function.grows ? 0 : 200, high = 200 - low;
        const int width = 101, height = 62;
        TestImage<T> mask(width, height), marker(width, height);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) { // walls with a gap at alternating ends
                // Odd rows are walls, open at x = 0 for y = 1, 5, ... 61 and at x = 100 for y = 3,
                // 7, ... 59. From the seed in row 61 the only way up runs through the full length
                // of each even row, alternately to the right and to the left.
                const bool wall = y % 2 && x != (y % 4 == 1 ? 0 : width - 1);
                mask.at(x, y) = wall ? low : high;
                marker.at(x, y) = low;
            }
        marker.at(0, height - 1) = high; // the only seed lies in the gap of the last row
        ASSERT_EQ(reconstruct(function, mask, marker, qoriNormL1), qorResultOk);
        // Each open pixel can be reached and walls stay low, so the finished marker equals the
        // mask.
        EXPECT_TRUE(samePixels(marker, mask));
    });
}

TEST(Reconstruct, KeepsTheZeroThatComesFirst)
{
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1})
        for (const float first : {0.0f, -0.0f}) {
            // Infinite limits cut nothing, so the outcome depends only on how two equal zeros of
            // different sign are treated.
            const float open = std::numeric_limits<float>::infinity();
            float marker[] = {first, -first};
            const float mask[] = {open, open}, floor[] = {-open, -open}, expected[] = {first, first};
            // For float: 16 bytes a column, one a row and 164 more. The same sum gives 16 * 640 +
            // 480 + 164 = 10884 in TellsItsBufferSize.
            const WorkBuffer buffer(16 * 2 + 1 + 164);
            qoriMorphReconstructDilate_32f_C1IR(mask, 8, marker, 8, {2, 1}, buffer.data(), norm);
            EXPECT_TRUE(sameValues(marker, expected));
            // The first call should have overwritten this zero, so its opposite sign is put back
            // before shrinking.
            marker[1] = -first;
            qoriMorphReconstructErode_32f_C1IR(floor, 8, marker, 8, {2, 1}, buffer.data(), norm);
            EXPECT_TRUE(sameValues(marker, expected));
        }
}

TEST(Reconstruct, RefusesWhatItCannotWorkOn)
{
    uint16_t pixels[64] = {};
    uint8_t buffer[512];
    auto run = [&](uint16_t* mask, int maskStep, uint16_t* marker, int markerStep, QoriRegionSize roi, uint8_t* work,
                   int norm) {
        return qoriMorphReconstructDilate_16u_C1IR(mask, maskStep, marker, markerStep, roi, work, norm);
    };
    // Many of these calls are wrong in more than one way, which pins the order of the checks:
    // pointers, then size, then steps, then the norm. Four pixels of two bytes need a step of 8,
    // so 7 is too small and 9 is large enough but not a multiple of the pixel size.
    EXPECT_EQ(run(nullptr, 8, pixels, 8, {4, 4}, buffer, 1), qorResultNullPointer);
    EXPECT_EQ(run(pixels, 8, nullptr, 8, {4, 4}, buffer, 1), qorResultNullPointer);
    EXPECT_EQ(run(pixels, 8, pixels, 8, {0, 4}, nullptr, 1), qorResultNullPointer);
    EXPECT_EQ(run(pixels, 8, pixels, 8, {0, 4}, buffer, 5), qorResultBadSize);
    EXPECT_EQ(run(pixels, 7, pixels, 8, {4, 4}, buffer, 5), qorResultStepTooSmall);
    EXPECT_EQ(run(pixels, 8, pixels, -8, {4, 4}, buffer, 5), qorResultStepTooSmall);
    EXPECT_EQ(run(pixels, 8, pixels, 9, {4, 4}, buffer, 5), qorResultStepMisaligned);
    EXPECT_EQ(run(pixels, 8, pixels, 8, {4, 4}, buffer, 2), qorResultBadArgument);
    EXPECT_EQ(run(pixels, 8, pixels, 8, {4, 4}, buffer, -1), qorResultBadArgument);
}

TEST(Reconstruct, TellsItsBufferSize)
{
    auto size = [](QoriRegionSize roi, int type, int channels = 1) {
        int32_t bytes = 0;
        const QorResult result = qoriMorphReconstructGetBufferSize(roi, type, channels, &bytes);
        // Folds both results into one number for the comparisons below, which relies on success
        // being zero.
        return result ? result : bytes;
    };
    EXPECT_EQ(size({640, 480}, qorPixel8u), 3201);
    EXPECT_EQ(size({640, 480}, qorPixel16u), 6402);
    EXPECT_EQ(size({640, 480}, qorPixel32f), 10884);
    EXPECT_EQ(size({640, 480}, qorPixel64f), 21128);
    // Again the first fault decides: size before type, type before channel count.
    EXPECT_EQ(size({0, 5}, 2, 3), qorResultBadSize);
    EXPECT_EQ(size({5, 5}, 2, 3), qorResultDataTypeUnsupported);
    EXPECT_EQ(size({5, 5}, qorPixel8u, 3), qorResultChannelCountUnsupported);
    EXPECT_EQ(size({INT32_MAX, 1}, qorPixel64f), qorResultSizeOver32Bit);
    EXPECT_EQ(qoriMorphReconstructGetBufferSize({0, 5}, 1, 1, nullptr), qorResultNullPointer);
}
