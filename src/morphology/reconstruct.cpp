// Reconstruction: a marker image grows under its mask, or shrinks above it, until nothing changes.
//
// Along a row, each pixel takes the value that reaches it from the side, limited by the masks on the way. Such steps
// compose, so a register goes at once: join each pixel with those 1, 2, 4, ... places before it, then with the carry.

#include "frame/entry.h"
#include "frame/image.h"
#include "frame/bare.h"
#include "frame/scan.h"
#include "qorcv/morphology.h"

#include <algorithm>
#include <utility>

namespace qor {
namespace {

template<class T>
__m256i differences(__m256i a, __m256i b)
{
    if constexpr (std::is_same_v<T, float>) return (__m256i)_mm256_cmp_ps((__m256)a, (__m256)b, _CMP_NEQ_UQ);
    else if constexpr (std::is_same_v<T, double>) return (__m256i)_mm256_cmp_pd((__m256d)a, (__m256d)b, _CMP_NEQ_UQ);
    else return _mm256_xor_si256(a, b);
}

// A marker that grows: larger values spread, and the mask holds them down.
template<class T>
struct Growing
{
    using Pixel = T;
    using Limits = std::numeric_limits<T>;
    static constexpr T noSeed = Limits::has_infinity ? -Limits::infinity() : Limits::min();
    static constexpr T noLimit = Limits::has_infinity ? Limits::infinity() : Limits::max();
    static __m256i join(__m256i a, __m256i b) { return bare::larger<T>(a, b); }
    static __m256i limit(__m256i mask, __m256i v) { return bare::smaller<T>(mask, v); }
};

// A marker that shrinks: the same with both ends exchanged.
template<class T>
struct Shrinking
{
    using Pixel = T;
    static constexpr T noSeed = Growing<T>::noLimit, noLimit = Growing<T>::noSeed;
    static __m256i join(__m256i a, __m256i b) { return bare::smaller<T>(a, b); }
    static __m256i limit(__m256i mask, __m256i v) { return bare::larger<T>(mask, v); }
};

// One sweep along a row of the marker, from its first pixel or from its last.
template<class Way, bool backward>
struct Sweep
{
    using T = typename Way::Pixel;
    static constexpr int lanes = 32 / sizeof(T);

    // The register moved on by some bytes, in each half of it alone.
    template<int bytes>
    static __m256i movedInHalves(__m256i v, __m256i fill)
    {
        return backward ? _mm256_alignr_epi8(fill, v, bytes) : _mm256_alignr_epi8(v, fill, 16 - bytes);
    }
    template<int bytes>
    static __m256i moved(__m256i v, __m256i before)
    {
        return backward ? movedDown<bytes>(v, before) : movedUp<bytes>(v, before);
    }
    // Each half filled with the pixel that the sweep leaves it by.
    static __m256i lastOfHalves(__m256i v)
    {
        static constexpr auto from = [] {
            std::array<uint8_t, 32> bytes;
            for (size_t i = 0; i < 32; ++i) bytes[i] = i % sizeof(T) + (backward ? 0 : 16 - sizeof(T));
            return bytes;
        }();
        return _mm256_shuffle_epi8(v, bare::load(from.data()));
    }

    // v: what reaches each pixel from within the register; mask: the strictest limit on the way.
    static void join(__m256i& v, __m256i& mask, __m256i movedV, __m256i movedMask)
    {
        v = Way::join(v, Way::limit(mask, movedV));
        mask = Way::limit(mask, movedMask);
    }
    template<int bytes = sizeof(T)>
    static void joinInHalves(__m256i& v, __m256i& mask, __m256i noSeed, __m256i noLimit)
    {
        if constexpr (bytes < 16) {
            join(v, mask, movedInHalves<bytes>(v, noSeed), movedInHalves<bytes>(mask, noLimit));
            joinInHalves<2 * bytes>(v, mask, noSeed, noLimit);
        }
    }

    // Joins the row with another one, perhaps itself, and sweeps it. Tells whether it has changed.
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

        const __m256i noSeed = bare::filled(Way::noSeed), noLimit = bare::filled(Way::noLimit);
        __m256i carry = noSeed, changes = _mm256_setzero_si256();
        for (ptrdiff_t done = 0; done < width; done += lanes) {
            // The last register overlaps the one before it: sweeping twice does no harm.
            const ptrdiff_t start = std::min(done, width - lanes), x = backward ? width - lanes - start : start;
            if (start < done) carry = bare::filled(row[backward ? x + lanes : x - 1]);

            const __m256i old = bare::load(row + x), seed = Way::join(old, noSeed);              // a NaN is no seed
            __m256i mask = Way::limit(bare::load(maskRow + x), noLimit), near = bare::load(other + x); // and limits nothing
            if constexpr (widened) {
                const __m256i left = x > 0 ? bare::load(other + x - 1) : movedUp<sizeof(T)>(near, noSeed);
                const __m256i right = x + lanes < width ? bare::load(other + x + 1) : movedDown<sizeof(T)>(near, noSeed);
                near = Way::join(near, Way::join(left, right));
            }
            __m256i v = Way::join(near, seed);

            // Soon most pixels are settled: where a single step changes nothing, the whole sweep doesn't either.
            const __m256i next = Way::limit(mask, Way::join(v, moved<sizeof(T)>(seed, carry)));
            const __m256i news = _mm256_xor_si256(next, old);
            if (_mm256_testz_si256(news, news)) {
                v = old;
            } else {
                v = Way::limit(mask, v); // now within each half, then across them, and from the registers before
                joinInHalves(v, mask, noSeed, noLimit);
                join(v, mask, moved<16>(lastOfHalves(v), noSeed), moved<16>(lastOfHalves(mask), noLimit));
                v = Way::join(v, Way::limit(mask, carry));
                _mm256_storeu_si256((__m256i*)(row + x), v);
                changes = _mm256_or_si256(changes, differences<T>(v, old));
            }
            const __m256i last = lastOfHalves(v);
            carry = _mm256_permute2x128_si256(last, last, backward ? 0x00 : 0x11);
        }
        return !_mm256_testz_si256(changes, changes);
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
    if (!mask || !marker || !buffer) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    if (std::min(maskStep, markerStep) < rowBytes<T>(roi.width, 1)) return qorResultStepTooSmall;
    if (maskStep % sizeof(T) || markerStep % sizeof(T)) return qorResultStepMisaligned;
    if (norm != qoriNormInf && norm != qoriNormL1) return qorResultBadArgument;

    reconstruct<Way>({mask, maskStep, roi.width, roi.height}, {marker, markerStep, roi.width, roi.height},
                     norm == qoriNormInf, buffer);
    return qorResultOk;
}

QorResult bufferSize(QoriRegionSize roi, QorPixelType type, int32_t channels, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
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
} // namespace qor

using namespace qor;

ENTRY(qoriMorphReconstructGetBufferSize, bufferSize)
ENTRY(qoriMorphReconstructDilate_8u_C1IR, reconstructImage<Growing<uint8_t>>)
ENTRY(qoriMorphReconstructDilate_16u_C1IR, reconstructImage<Growing<uint16_t>>)
ENTRY(qoriMorphReconstructDilate_32f_C1IR, reconstructImage<Growing<float>>)
ENTRY(qoriMorphReconstructDilate_64f_C1IR, reconstructImage<Growing<double>>)
ENTRY(qoriMorphReconstructErode_8u_C1IR, reconstructImage<Shrinking<uint8_t>>)
ENTRY(qoriMorphReconstructErode_16u_C1IR, reconstructImage<Shrinking<uint16_t>>)
ENTRY(qoriMorphReconstructErode_32f_C1IR, reconstructImage<Shrinking<float>>)
ENTRY(qoriMorphReconstructErode_64f_C1IR, reconstructImage<Shrinking<double>>)
