// Reconstruction: a marker image grows under its mask, or shrinks above it, until nothing changes.
//
// Along a row, each pixel takes the value that reaches it from the side, limited by the masks on the way. Such steps
// compose, so a register goes at once: join each pixel with those 1, 2, 4, ... places before it, then with the carry.

#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/scan.h"
#include "qorcv/morphology.h"

#include <algorithm>
#include <utility>

namespace qor::morphology {
namespace {

// A marker that grows: larger values spread, and the mask holds them down.
template<class T>
struct Growing
{
    using Pixel = T;
    using Limits = std::numeric_limits<T>;
    static constexpr T noSeed = Limits::has_infinity ? -Limits::infinity() : Limits::min();
    static constexpr T noLimit = Limits::has_infinity ? Limits::infinity() : Limits::max();
    static Register<T> join(Register<T> a, Register<T> b) { return larger(a, b); }
    static Register<T> limit(Register<T> mask, Register<T> v) { return smaller(mask, v); }
};

// A marker that shrinks: the same with both ends exchanged.
template<class T>
struct Shrinking
{
    using Pixel = T;
    static constexpr T noSeed = Growing<T>::noLimit, noLimit = Growing<T>::noSeed;
    static Register<T> join(Register<T> a, Register<T> b) { return smaller(a, b); }
    static Register<T> limit(Register<T> mask, Register<T> v) { return larger(mask, v); }
};

// One sweep along a row of the marker, from its first pixel or from its last.
template<class Way, bool backward>
struct Sweep
{
    using T = typename Way::Pixel;
    using V = Register<T>;
    using Row = Along<backward ? -1 : 1>;
    static constexpr int lanes = perRegister<T>;

    // v: what reaches each pixel from within the register; mask: the strictest limit on the way.
    static void join(V& v, V& mask, V movedV, V movedMask)
    {
        v = Way::join(v, Way::limit(mask, movedV));
        mask = Way::limit(mask, movedMask);
    }
    template<int places = 1>
    static void joinInHalves(V& v, V& mask, V noSeed, V noLimit)
    {
        if constexpr (places < lanes / 2) {
            join(v, mask, Row::template movedInHalves<places>(v, noSeed),
                 Row::template movedInHalves<places>(mask, noLimit));
            joinInHalves<2 * places>(v, mask, noSeed, noLimit);
        }
    }
    static V fromFirstHalf(V v, V none) { return Row::template moved<lanes / 2>(Row::lastOfHalves(v), none); }

    // Joins the row with another one, perhaps itself, and sweeps it. Tells whether it has changed. (Inlined, it gets
    // GCC to warn of reads before the copies, which there are none of.)
    template<bool widened>
    [[gnu::noinline]] static bool run(T* row, const T* maskRow, const T* other, ptrdiff_t width)
    {
        if (width < lanes) {
            T whole[3][lanes];
            std::fill_n(whole[0], 3 * lanes, Way::noSeed);
            std::copy_n(row, width, whole[0]);
            std::copy_n(maskRow, width, whole[1]);
            std::copy_n(other, width, whole[2]);
            const bool changed = run<widened>(whole[0], whole[1], whole[2], lanes);
            std::copy_n(whole[0], width, row);
            return changed;
        }

        const V noSeed = filled(Way::noSeed), noLimit = filled(Way::noLimit);
        V carry = noSeed;
        Mask<T> changes{};
        for (ptrdiff_t done = 0; done < width; done += lanes) {
            // The last register overlaps the one before it: sweeping twice does no harm.
            const ptrdiff_t start = std::min(done, width - lanes), x = backward ? width - lanes - start : start;
            if (start < done) carry = filled(row[backward ? x + lanes : x - 1]);

            const V old = load(row + x), seed = Way::join(old, noSeed);              // a NaN is no seed
            V mask = Way::limit(load(maskRow + x), noLimit), near = load(other + x); // and limits nothing
            if constexpr (widened) {
                const V left = x > 0 ? load(other + x - 1) : Along<1>::moved(near, noSeed);
                const V right = x + lanes < width ? load(other + x + 1) : Along<-1>::moved(near, noSeed);
                near = Way::join(near, Way::join(left, right));
            }
            V v = Way::join(near, seed);

            // Soon most pixels are settled: where a single step changes nothing, the whole sweep doesn't either.
            const V next = Way::limit(mask, Way::join(v, Row::moved(seed, carry)));
            if (sameBits(next, old)) {
                v = old;
            } else {
                v = Way::limit(mask, v); // now within each half, then across them, and from the registers before
                joinInHalves(v, mask, noSeed, noLimit);
                join(v, mask, fromFirstHalf(v, noSeed), fromFirstHalf(mask, noLimit));
                v = Way::join(v, Way::limit(mask, carry));
                store(row + x, v);
                changes |= v != old;
            }
            carry = Row::last(v);
        }
        return any(changes);
    }
};

template<class Way, class T = typename Way::Pixel>
void reconstruct(const Image<const T>& mask, const Image<T>& marker, bool diagonal, uint8_t* due)
{
    const ptrdiff_t height = marker.height;
    auto sweep = [&](ptrdiff_t y, ptrdiff_t neighbour, bool backward, bool widened) {
        const auto run =
            backward ? (widened ? Sweep<Way, true>::template run<true> : Sweep<Way, true>::template run<false>)
                     : (widened ? Sweep<Way, false>::template run<true> : Sweep<Way, false>::template run<false>);
        return run(marker.row(y), mask.row(y), marker.row(neighbour), marker.width);
    };

    // Joins each row with the one before it, downwards or upwards. A row is due when it has changed in the last pass,
    // when the row that this pass took after it has, or when the row before it has changed now.
    ptrdiff_t changedRows = 0;
    bool bothWays = true;
    for (int pass = 0;; ++pass) {
        const bool upwards = pass % 2, everyRow = pass < 2;
        const ptrdiff_t changedBefore = std::exchange(changedRows, 0);
        ptrdiff_t before = upwards ? height - 1 : 0;
        bool changed = false;
        for (ptrdiff_t n = 0; n < height; ++n) {
            const ptrdiff_t y = upwards ? height - 1 - n : n;
            if (everyRow || due[y] || changed) {
                changed = sweep(y, before, upwards, diagonal && y != before);
                if (bothWays) changed |= sweep(y, y, !upwards, false);
                due[y] = changed;
                due[before] |= changed;
                changedRows += changed;
            }
            before = y;
        }
        if (changedRows == 0 && pass > 0) return; // the only seed may lie in the last row
        if (pass == 1) bothWays = false;
        else if (upwards && changedRows > 0.9 * changedBefore) bothWays = true;
    }
}

template<class Way, class T = typename Way::Pixel>
QorResult reconstructImage(const T* mask, int32_t maskStep, T* marker, int32_t markerStep, QoriRegionSize roi,
                           uint8_t* buffer, QoriNormCode norm)
{
    const auto limits = imageOf(mask, maskStep, roi);
    const auto image = imageOf(marker, markerStep, roi);
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(limits, image)) return fault;
    if (!countsNeighbours(norm)) return qorResultBadArgument;

    reconstruct<Way>(limits, image, norm == qoriNormInf, buffer);
    return qorResultOk;
}

QorResult bufferSize(QoriRegionSize roi, QorPixelType type, int32_t channels, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    const Bytes width = roi.width, height = roi.height;
    Bytes bytes = 0;
    if (type == qorPixel8u) bytes = 4 * width + height + 161;
    else if (type == qorPixel16u) bytes = 2 * (4 * width + height) + 322;
    else if (type == qorPixel32f) bytes = 16 * width + height + 164;
    else if (type == qorPixel64f) bytes = 32 * width + height + 168;
    else return qorResultDataTypeUnsupported;
    if (channels != 1) return qorResultChannelCountUnsupported;
    return answerSize(size, bytes);
}

} // namespace

ENTRY(qoriMorphReconstructGetBufferSize, bufferSize)
ENTRY(qoriMorphReconstructDilate_8u_C1IR, reconstructImage<Growing<uint8_t>>)
ENTRY(qoriMorphReconstructDilate_16u_C1IR, reconstructImage<Growing<uint16_t>>)
ENTRY(qoriMorphReconstructDilate_32f_C1IR, reconstructImage<Growing<float>>)
ENTRY(qoriMorphReconstructDilate_64f_C1IR, reconstructImage<Growing<double>>)
ENTRY(qoriMorphReconstructErode_8u_C1IR, reconstructImage<Shrinking<uint8_t>>)
ENTRY(qoriMorphReconstructErode_16u_C1IR, reconstructImage<Shrinking<uint16_t>>)
ENTRY(qoriMorphReconstructErode_32f_C1IR, reconstructImage<Shrinking<float>>)
ENTRY(qoriMorphReconstructErode_64f_C1IR, reconstructImage<Shrinking<double>>)

} // namespace qor::morphology
