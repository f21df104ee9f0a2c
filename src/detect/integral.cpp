// Integral images, row by row. An element of an upright table is the one above it plus the running sum of its row of
// pixels; one of a tilted table follows from the two rows above, and from none of its own row. A table of squares is
// made like one of sums, from the same row of pixels while that is in the cache.
#include "qorcv/detect.h"

#include "detect/table.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/scan.h"

namespace qor::detect {
namespace {

// The running sums of eight elements. For floats this tree of additions is part of the results.
template<AnyRegister V>
V runningSums(V v)
{
    v += Along<1>::movedInHalves<1>(v, V{});
    v += Along<1>::movedInHalves<2>(v, V{});
    return v + halves<0, 2>(V{}, Along<1>::lastOfHalves(v));
}

// What a table adds up: the term of one pixel, and the running sums of eight.
struct OfPixels
{
    static auto term(auto pixel) { return +pixel; }
    static Floats sumsAt(const float* p) { return runningSums(load(p)); }

    // Bytes need no scan: one instruction adds the first 1, 3, 5 and 7 of them, another the first 2, 4, 6 and 8.
    static Ints sumsAt(const uint8_t* p)
    {
        using Quarters = Register<uint64_t>;
        const Quarters bytes = filled(valueAt<uint64_t>(p)), even = {0xFFFF, 0xFFFF'FFFF, 0xFFFF'FFFF'FFFF, UINT64_MAX};
        auto sumOf = [](Quarters kept) { return sumsOfEight(Register<uint8_t>(kept)); };
        return Ints(sumOf(bytes & even >> 8) | sumOf(bytes & even) << 32);
    }
};
struct OfSquares
{
    static int32_t term(uint8_t pixel) { return uint16_t(pixel * pixel); }
    static Ints sumsAt(const uint8_t* p)
    {
        const auto words = Register<int16_t>(loadAs<int32_t>(p));
        return runningSums(pairProducts(words, words));
    }
};

// Eight numbers as registers of a table's type.
template<class T, AnyRegister V>
auto converted(V v)
{
    if constexpr (std::is_same_v<T, double>) {
        const auto [low, high] = widened<double>(v);
        return std::array{low, high};
    } else {
        return std::array{__builtin_convertvector(v, Register<T>)};
    }
}

struct Upright
{
    static constexpr int extra = 1; // rows and columns beyond those of the source

    // The sum of the row so far grows by eight pixels at once, and by the last few singly: floats round accordingly.
    template<class Terms, class Pixel, class T>
    static void makeRow(const Pixel* pixels, ptrdiff_t width, const Image<T>& table, ptrdiff_t y)
    {
        table.row(y)[0] = table.row(y - 1)[0];
        const T* above = table.row(y - 1) + 1;
        T* out = table.row(y) + 1;

        Register<T> before = {};
        ptrdiff_t x = 0;
#pragma GCC unroll 2 // else up to a third slower, by where the loop happens to lie
        for (; x + 8 <= width; x += 8) {
            const auto sums = converted<T>(Terms::sumsAt(pixels + x));
            for (ptrdiff_t at = x; const Register<T> sum : sums) {
                store(out + at, (before + sum) + load(above + at));
                at += perRegister<T>;
            }
            before += Along<1>::last(sums.back());
        }
        for (T sum = elements(before)[0]; x < width; ++x) {
            oneByOne();
            sum += T(Terms::term(pixels[x]));
            out[x] = sum + above[x];
        }
    }
};

struct Tilted
{
    static constexpr int extra = 2;

    // The cones to the left and right in the row above overlap in the one two rows up, and lack the tip of two pixels.
    // The first and the last column are copies. Floats are added as doubles, and round once.
    template<class Terms, class T>
    static void makeRow(const uint8_t* pixels, ptrdiff_t width, const Image<T>& table, ptrdiff_t y)
    {
        using Sum = std::conditional_t<std::is_same_v<T, float>, double, T>;
        const T *above = table.row(y - 1), *twoAbove = table.row(y - 2);
        T* out = table.row(y);
        auto cone = [=](ptrdiff_t x, auto read, auto tip) {
            return ((read(above + x - 1) - read(twoAbove + x)) + read(above + x + 1)) + tip;
        };
        auto one = [](const T* p) { return Sum(*p); };

        out[0] = above[1];
        ptrdiff_t x = 1;
        if constexpr (std::is_same_v<T, float>) { // the compiler's own vectors spend too long on conversions
            auto four = [](const float* p) { return loadAs<double>(p); };
            for (; x + 8 <= width; x += 8) {
                const auto tips = widened<double>(loadAs<int32_t>(pixels + x - 1) + loadAs<int32_t>(pixels + x));
                store(out + x, toFloats(cone(x, four, tips.low), cone(x + 4, four, tips.high)));
            }
        }
        for (; x < width; ++x) out[x] = T(cone(x, one, Terms::term(pixels[x - 1]) + Terms::term(pixels[x])));
        out[width] = T(cone(width, one, Terms::term(pixels[width - 1])));
        out[width + 1] = above[width];
    }
};

// A table in the making.
template<class Shape, class Terms, class T>
struct Table
{
    Image<Wrapping<T>> image;
    Wrapping<T> added;

    Table(T* first, int32_t step, QoriRegionSize roi, T added)
        : image{reinterpret_cast<Wrapping<T>*>(first), step, ptrdiff_t(roi.width) + Shape::extra,
                ptrdiff_t(roi.height) + Shape::extra},
          added(added)
    {
    }
    void start() const
    {
        for (int y = 0; y < Shape::extra; ++y) std::fill_n(image.row(y), image.width, added);
    }
    template<class Pixel>
    void addRow(const Image<const Pixel>& src, ptrdiff_t y) const
    {
        Shape::template makeRow<Terms>(src.row(y), src.width, image, y + Shape::extra);
    }
};

template<class Pixel, class... Tables>
QorResult integrate(const Image<const Pixel>& src, const Tables&... tables)
{
    if (const QorResult fault = checkImages(src, tables.image...)) return fault;
    (tables.start(), ...);
    for (ptrdiff_t y = 0; y < src.height; ++y) (tables.addRow(src, y), ...);
    return qorResultOk;
}

template<class Shape, class T, class Pixel = uint8_t>
QorResult integral(const Pixel* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, T val)
{
    return integrate(imageOf(src, srcStep, roi), Table<Shape, OfPixels, T>(dst, dstStep, roi, val));
}

QorResult integralOfFloats(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi)
{
    return integral<Upright>(src, srcStep, dst, dstStep, roi, 0.0f);
}

template<class Shape, class T, class Square>
QorResult withSquares(const uint8_t* src, int32_t srcStep, T* dst, int32_t dstStep, Square* sqr, int32_t sqrStep,
                      QoriRegionSize roi, T val, Square valSqr)
{
    return integrate(imageOf(src, srcStep, roi), Table<Shape, OfPixels, T>(dst, dstStep, roi, val),
                     Table<Shape, OfSquares, Square>(sqr, sqrStep, roi, valSqr));
}

} // namespace

ENTRY(qoriIntegral_8u32s_C1R, integral<Upright, int32_t>)
ENTRY(qoriIntegral_8u32f_C1R, integral<Upright, float>)
ENTRY(qoriIntegral_32f_C1R, integralOfFloats)
ENTRY(qoriSqrIntegral_8u32s_C1R, withSquares<Upright, int32_t, int32_t>)
ENTRY(qoriSqrIntegral_8u32s64f_C1R, withSquares<Upright, int32_t, double>)
ENTRY(qoriSqrIntegral_8u32f64f_C1R, withSquares<Upright, float, double>)

ENTRY(qoriTiltedIntegral_8u32s_C1R, integral<Tilted, int32_t>)
ENTRY(qoriTiltedIntegral_8u32f_C1R, integral<Tilted, float>)
ENTRY(qoriTiltedSqrIntegral_8u32s_C1R, withSquares<Tilted, int32_t, int32_t>)
ENTRY(qoriTiltedSqrIntegral_8u32s64f_C1R, withSquares<Tilted, int32_t, double>)
ENTRY(qoriTiltedSqrIntegral_8u32f64f_C1R, withSquares<Tilted, float, double>)

} // namespace qor::detect
