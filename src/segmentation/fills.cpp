// Flood fills: a region is grown from a seed pixel and painted.

#include "frame/arithmetic.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/segmentation.h"
#include "segmentation/runs.h"

namespace qor::segmentation {
namespace {

// Three public fills differ only in which pixels may join: those equal to the seed, those within a
// fixed range around it, or those close to a neighbour. Each checks its arguments, turns the rule
// into a comparison object and hands it to Fill, which grows the region run by run and reports
// area, bounds and new value. Fill either paints a run as soon as it is taken or records it in a
// set and paints later, depending on whether painted pixels could disturb later comparisons. The
// caller's buffer holds that set, if there is one, and the runs still waiting.
template<class T>
std::array<T, 1> pixelOf(T value)
{
    return {value};
}
// A pointer picks this overload, as the more specialised one. It reads three values at once, so
// the callers run check before they call it.
template<class T>
std::array<T, 3> pixelOf(const T* values)
{
    return {values[0], values[1], values[2]};
}

// The order decides which fault is reported when several apply: pointers, then the image, then the
// seed. The seed comes last because its test relies on the image's width and height.
template<class T, class... Given>
QorResult check(const Image<T>& image, QoriPos seed, const QoriFillRegion* region, const uint8_t* buffer,
                Given... values)
{
    if (!region || !buffer || (!channelsOf(values) || ...)) return qorResultNullPointer;
    if (const QorResult fault = checkImages(image)) return fault;
    if (seed.x < 0 || seed.x >= image.width || seed.y < 0 || seed.y >= image.height) return qorResultValueOutOfRange;
    return qorResultOk;
}

template<class T, size_t channels>
struct Fill
{
    Image<T> image;
    QoriPos seed;
    std::array<T, channels> newVal;
    bool diagonal;
    QoriFillRegion* region;
    uint8_t* buffer;

    // A register rarely holds a whole number of three-channel pixels, so each step advances by
    // whole pixels only and the next store overwrites the surplus. With eight floats and three
    // channels, whole is 6: a run of 5 pixels, 15 values, is stored at 0 and at 6, and the last 3
    // values are copied singly. Every store thus starts at channel 0 and stays within the run.
    void paint(Run run) const
    {
        constexpr ptrdiff_t whole = perRegister<T> / channels * channels;
        const Register<T> v = repeated(newVal);
        T *pixels = pixelsOf(image, run), *end = pixels + run.length * channels;
        for (; end - pixels >= perRegister<T>; pixels += whole) store(pixels, v);
        std::copy_n(elements(v).data(), end - pixels, pixels);
    }

    // Painted pixels must not be compared any more: either they don't join, or they are painted when all comparisons
    // with them are done, and a set tells that they have joined.
    template<class Joins, class SeedJoins, class Taken>
    void grow(const Joins& joins, const SeedJoins& seedJoins, const Taken& taken, Run* waiting) const
    {
        constexpr bool atOnce = std::is_same_v<Taken, NoSet>;
        auto take = [&](Run run) {
            // Runs count pixels but the set counts values, hence the factor. With three channels,
            // a run of 2 pixels from pixel 4 takes elements 12 up to but not including 18.
            if constexpr (atOnce) paint(run);
            else taken.add(channels * run.first, channels * (run.first + run.length));
        };
        auto done = [&](Run run) {
            if constexpr (!atOnce) paint(run);
        };
        const RunFinder<T, channels, SeedJoins, Taken> seedFinder{image, seedJoins, taken};
        const RunFinder<T, channels, Joins, Taken> finder{image, joins, taken};
        // Only the first run, through the seed, is found with seedJoins; growRegion finds the
        // others with finder.
        const Region found = growRegion(finder, seedFinder.through(seed.x, seed.y), diagonal, waiting, take, done);
        *region = {double(found.area),
                   {},
                   {int32_t(found.left), int32_t(found.top), int32_t(found.right - found.left),
                    int32_t(found.bottom - found.top)}};
        // The braces above have cleared the value, so channels that the image lacks stay 0.
        std::copy_n(newVal.data(), channels, region->value);
    }

    // The run of the seed may follow a rule of its own.
    template<class Joins, class SeedJoins>
    void growWithSet(const Joins& joins, const SeedJoins& seedJoins) const
    {
        // The set must be taken first, since the waiting runs get all that is left of the buffer.
        Workspace memory(buffer);
        const ptrdiff_t elements = image.values() * image.height;
        const ElementSet taken(memory.take<uint8_t>(ElementSet::bytes(elements)), elements);
        grow(joins, seedJoins, taken, memory.rest<Run>());
    }

    // A set is needed only if the new value lies within the limits in every channel. With limits
    // 90 and 110, painting 100 needs it, while 200 can be painted at once because it no longer
    // joins.
    void growBetween(const std::array<T, channels>& low, const std::array<T, channels>& high) const
    {
        runQuietlyIf<std::is_same_v<T, float>>([&] { // the new value may be a NaN
            const Between<T> limits{repeated(low), repeated(high)};
            bool newValJoins = image.height > 1; // the only run of a single row is found before it is painted
            for (size_t c = 0; c < channels; ++c) newValJoins &= limits.one(newVal[c], newVal[c], c);
            if (newValJoins) growWithSet(limits, limits);
            else grow(limits, limits, NoSet(), Workspace(buffer).rest<Run>());
        });
    }
};
// Lets Fill{...} deduce its type; the array made by pixelOf settles the number of channels.
template<class T, size_t channels>
Fill(Image<T>, QoriPos, std::array<T, channels>, bool, QoriFillRegion*, uint8_t*) -> Fill<T, channels>;

template<class T, int channels, bool diagonal>
QorResult fillEqual(T* image, int32_t step, QoriRegionSize roi, QoriPos seed, GivenPixel<T, channels> newVal,
                    QoriFillRegion* region, uint8_t* buffer)
{
    const auto pixels = imageOf<channels>(image, step, roi);
    if (const QorResult fault = check(pixels, seed, region, buffer, newVal)) return fault;

    const Fill fill{pixels, seed, pixelOf(newVal), diagonal, region, buffer};
    std::array<T, channels> value;
    // The seed's value is copied before the fill starts, because painting overwrites it.
    std::copy_n(pixels.row(seed.y) + seed.x * channels, channels, value.data());
    // Where the seed already has the new value, image and region stay untouched. Otherwise the new
    // value differs from the limits in some channel, so growBetween paints without a set.
    if (value != fill.newVal) fill.growBetween(value, value);
    return qorResultOk;
}

template<class T, int channels, bool diagonal>
QorResult fillRange(T* image, int32_t step, QoriRegionSize roi, QoriPos seed, GivenPixel<T, channels> newVal,
                    GivenPixel<T, channels> lowDiff, GivenPixel<T, channels> upDiff, QoriFillRegion* region,
                    uint8_t* buffer)
{
    const auto pixels = imageOf<channels>(image, step, roi);
    if (const QorResult fault = check(pixels, seed, region, buffer, newVal, lowDiff, upDiff)) return fault;

    // The limits are fixed around the seed's value and don't move as the region grows.
    auto low = pixelOf(lowDiff), high = pixelOf(upDiff);
    for (int c = 0; c < channels; ++c) {
        const T value = pixels.row(seed.y)[seed.x * channels + c];
        if constexpr (std::is_same_v<T, float>) {
            low[c] = value - low[c];
            high[c] = value + high[c];
        } else {
            // The difference and sum are formed as int, so they can leave the range of T before
            // they are clamped. For 8 bits, 10 - 20 becomes 0 and 250 + 20 becomes 255.
            low[c] = saturated<T>(value - low[c]);
            high[c] = saturated<T>(value + high[c]);
        }
    }
    Fill{pixels, seed, pixelOf(newVal), diagonal, region, buffer}.growBetween(low, high);
    return qorResultOk;
}

template<class T, int channels, bool diagonal>
QorResult fillGradient(T* image, int32_t step, QoriRegionSize roi, QoriPos seed, GivenPixel<T, channels> newVal,
                       GivenPixel<T, channels> lowDiff, GivenPixel<T, channels> upDiff, QoriFillRegion* region,
                       uint8_t* buffer)
{
    const auto pixels = imageOf<channels>(image, step, roi);
    if (const QorResult fault = check(pixels, seed, region, buffer, newVal, lowDiff, upDiff)) return fault;

    // Pixels are compared with their neighbours here, so paint could change a later result
    // whatever the new value is. That is why both branches below use a set.
    const Fill fill{pixels, seed, pixelOf(newVal), diagonal, region, buffer};
    const auto down = pixelOf(lowDiff), up = pixelOf(upDiff);
    if constexpr (std::is_same_v<T, float>) {
        // Negative tolerances are refused before anything is painted or reported. The integer
        // types used here are unsigned and need no such test.
        for (int c = 0; c < channels; ++c)
            if (down[c] < 0 || up[c] < 0) return qorResultValueOutOfRange;
        runQuietly([&] { // the new value may be a NaN, and tolerances infinite
            std::array<float, channels> offset, low, high;
            // A band around its middle. From -down to up it would round otherwise, in one row of some 300; images of
            // whole numbers don't show it.
            for (int c = 0; c < channels; ++c) {
                // Down 2 and up 6 give offset -2 and limits -4 and 4: a difference plus the offset
                // keeps to them exactly when the difference lies from -2 to 6. The test for
                // equality also keeps two infinite tolerances from giving a NaN.
                offset[c] = down[c] == up[c] ? 0 : 0.5f * (down[c] - up[c]);
                high[c] = 0.5f * (down[c] + up[c]);
                low[c] = -high[c];
                if (std::isinf(offset[c])) offset[c] = 0, low[c] = -down[c], high[c] = up[c]; // no limit on one side
            }
            fill.growWithSet(NearFloat<>{repeated(offset), repeated(low), repeated(high)},
                             NearFloat<true>{repeated(offset), repeated(low), repeated(high)});
        });
    } else {
        const Near<T> near{repeated(down), repeated(up)};
        fill.growWithSet(near, near);
    }
    return qorResultOk;
}

QorResult gradientBufferSize(QoriRegionSize roi, int32_t* size)
{
    // Has to cover the set and the waiting runs of growWithSet. A region of 100 by 50 asks for
    // 5304 + 80000 + 64 = 85368 bytes.
    const Bytes width = roi.width, height = roi.height;
    return answerBufferSize(roi, size, (width + 2) * (height + 2) + 16 * width * height + 64);
}

} // namespace

// 4Con goes with diagonal false and 8Con with true, and a mix-up would still compile.
ENTRY(qoriFloodFillGetSize, fillBufferSize)
ENTRY(qoriFloodFillGetSize_Grad, gradientBufferSize)
ENTRY(qoriFloodFill_4Con_8u_C1IR, fillEqual<uint8_t, 1, false>)
ENTRY(qoriFloodFill_8Con_8u_C1IR, fillEqual<uint8_t, 1, true>)
ENTRY(qoriFloodFill_4Con_16u_C1IR, fillEqual<uint16_t, 1, false>)
ENTRY(qoriFloodFill_8Con_16u_C1IR, fillEqual<uint16_t, 1, true>)
ENTRY(qoriFloodFill_4Con_32s_C1IR, fillEqual<int32_t, 1, false>)
ENTRY(qoriFloodFill_8Con_32s_C1IR, fillEqual<int32_t, 1, true>)
ENTRY(qoriFloodFill_4Con_32f_C1IR, fillEqual<float, 1, false>)
ENTRY(qoriFloodFill_8Con_32f_C1IR, fillEqual<float, 1, true>)
ENTRY(qoriFloodFill_4Con_8u_C3IR, fillEqual<uint8_t, 3, false>)
ENTRY(qoriFloodFill_8Con_8u_C3IR, fillEqual<uint8_t, 3, true>)
ENTRY(qoriFloodFill_4Con_16u_C3IR, fillEqual<uint16_t, 3, false>)
ENTRY(qoriFloodFill_8Con_16u_C3IR, fillEqual<uint16_t, 3, true>)
ENTRY(qoriFloodFill_4Con_32f_C3IR, fillEqual<float, 3, false>)
ENTRY(qoriFloodFill_8Con_32f_C3IR, fillEqual<float, 3, true>)
ENTRY(qoriFloodFill_Range4Con_8u_C1IR, fillRange<uint8_t, 1, false>)
ENTRY(qoriFloodFill_Range8Con_8u_C1IR, fillRange<uint8_t, 1, true>)
ENTRY(qoriFloodFill_Range4Con_16u_C1IR, fillRange<uint16_t, 1, false>)
ENTRY(qoriFloodFill_Range8Con_16u_C1IR, fillRange<uint16_t, 1, true>)
ENTRY(qoriFloodFill_Range4Con_32f_C1IR, fillRange<float, 1, false>)
ENTRY(qoriFloodFill_Range8Con_32f_C1IR, fillRange<float, 1, true>)
ENTRY(qoriFloodFill_Range4Con_8u_C3IR, fillRange<uint8_t, 3, false>)
ENTRY(qoriFloodFill_Range8Con_8u_C3IR, fillRange<uint8_t, 3, true>)
ENTRY(qoriFloodFill_Range4Con_16u_C3IR, fillRange<uint16_t, 3, false>)
ENTRY(qoriFloodFill_Range8Con_16u_C3IR, fillRange<uint16_t, 3, true>)
ENTRY(qoriFloodFill_Range4Con_32f_C3IR, fillRange<float, 3, false>)
ENTRY(qoriFloodFill_Range8Con_32f_C3IR, fillRange<float, 3, true>)
ENTRY(qoriFloodFill_Grad4Con_8u_C1IR, fillGradient<uint8_t, 1, false>)
ENTRY(qoriFloodFill_Grad8Con_8u_C1IR, fillGradient<uint8_t, 1, true>)
ENTRY(qoriFloodFill_Grad4Con_16u_C1IR, fillGradient<uint16_t, 1, false>)
ENTRY(qoriFloodFill_Grad8Con_16u_C1IR, fillGradient<uint16_t, 1, true>)
ENTRY(qoriFloodFill_Grad4Con_32f_C1IR, fillGradient<float, 1, false>)
ENTRY(qoriFloodFill_Grad8Con_32f_C1IR, fillGradient<float, 1, true>)
ENTRY(qoriFloodFill_Grad4Con_8u_C3IR, fillGradient<uint8_t, 3, false>)
ENTRY(qoriFloodFill_Grad8Con_8u_C3IR, fillGradient<uint8_t, 3, true>)
ENTRY(qoriFloodFill_Grad4Con_16u_C3IR, fillGradient<uint16_t, 3, false>)
ENTRY(qoriFloodFill_Grad8Con_16u_C3IR, fillGradient<uint16_t, 3, true>)
ENTRY(qoriFloodFill_Grad4Con_32f_C3IR, fillGradient<float, 3, false>)
ENTRY(qoriFloodFill_Grad8Con_32f_C3IR, fillGradient<float, 3, true>)

} // namespace qor::segmentation
