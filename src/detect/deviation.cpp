// The standard deviation over a rectangle at every pixel: the root of the mean square less the squared mean. Both means
// come from four corners of a table, so the size of the rectangle costs nothing; the time goes to memory.
#include "qorcv/detect.h"

#include "detect/table.h"
#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include <bit>

namespace qor::detect {
namespace {

// Where the caller's rectangle lies, how many pixels it holds, and how many columns a table has beyond the region's.
struct Upright
{
    static Corners corners(QoriRegion rect, const auto& table) { return cornersOf(rect, false, table); }
    static int64_t pixels(QoriRegion rect) { return int64_t(rect.width) * rect.height; }
    static int64_t extraColumns(QoriRegion rect) { return int64_t(rect.x) + rect.width; }
};
struct Tilted
{
    // x and y count steps along the tilted sides. The left corner is subtracted before the right one.
    static Corners corners(QoriRegion rect, const auto& table)
    {
        Corners corners = cornersOf({rect.x - rect.y, rect.x + rect.y, rect.width, rect.height}, true, table);
        std::swap(corners.across, corners.down);
        return corners;
    }
    static int64_t pixels(QoriRegion rect) { return 2 * Upright::pixels(rect); }
    static int64_t extraColumns(QoriRegion rect) { return int64_t(rect.x) + rect.y + rect.width + rect.height - 1; }
};

// The sums over the rectangles of one row of pixels.
template<class T>
struct RectangleSums
{
    const T* row;
    Corners corners;

    Register<T> operator()(auto at) const
    {
        auto corner = [&](ptrdiff_t offset) { return at(cornerAt(row, offset)); };
        return inPairs(corner(corners.origin), corner(corners.across), corner(corners.down), corner(corners.opposite));
    }
    // Only the lowest corner meets elements that no row before has read. A whole row ahead is slower.
    void prefetchAhead(ptrdiff_t x) const { prefetch(row + x, corners.opposite + 2048); }
};

// The means are products with `share`, the rounded reciprocal of the number of pixels.
template<AnyRegister V>
V variance(V sum, V squares, Element<V> share)
{
    const V mean = sum * share;
    return fma(-mean, mean, squares * share);
}

// Rounding may leave a variance below 0. NaN and -0 pass.
Floats deviationOf(Floats variance) { return root(larger(0.0f, variance)); }

// The two formulas: a float through doubles, and an integer through floats.
struct InDoubles
{
    double share;

    template<class T>
    Floats operator()(const RectangleSums<T>& sums, const RectangleSums<double>& squares, auto at) const
    {
        const Pair<double> sum = widened<double>(sums(at));
        return deviationOf(
            toFloats(variance(sum.low, squares(at), share), variance(sum.high, squares(at.skip(4)), share)));
    }
};

struct Scaled
{
    float share, scale;

    Ints operator()(const RectangleSums<int32_t>& sums, const RectangleSums<int32_t>& squares, auto at) const
    {
        const Floats deviation = deviationOf(variance(toFloats(sums(at)), toFloats(squares(at)), share));
        return truncated(fma(deviation, filled(scale), filled(0.5f)));
    }
};

// 2^-factor, kept among the normal floats: an infinity would make NaN of a deviation of 0, and beyond either end the
// results stay the same.
float scaleOf(int32_t factor) { return std::bit_cast<float>((127 - std::clamp(factor, -127, 126)) << 23); }

// `formulaFor(pixels)` is asked once the rectangle is known to be sound.
template<class Shape, class T, class Square, class Result, class MakeFormula>
QorResult writeDeviations(const T* src, int32_t srcStep, const Square* sqr, int32_t sqrStep, const Image<Result>& dst,
                          QoriRegion rect, MakeFormula formulaFor)
{
    const ptrdiff_t columns = dst.width + Shape::extraColumns(rect);
    const Image<const T> sumTable{src, srcStep, columns, dst.height};
    const Image<const Square> squareTable{sqr, sqrStep, columns, dst.height};
    if (!src || !sqr || !dst.first) return qorResultNullPointer;
    if (isEmpty(dst)) return qorResultBadSize;
    if (const QorResult fault = checkSteps(sumTable, squareTable, dst)) return fault;
    if (rect.x < 0 || rect.y < 0 || isEmpty(rect)) return qorResultBadSize;

    const auto formula = formulaFor(Shape::pixels(rect));
    const Corners sumCorners = Shape::corners(rect, sumTable), squareCorners = Shape::corners(rect, squareTable);
    const Output output(dst);
    for (ptrdiff_t y = 0; y < dst.height; ++y) {
        const RectangleSums<T> sums{sumTable.row(y), sumCorners};
        const RectangleSums<Square> squares{squareTable.row(y), squareCorners};
        output.combine(dst.row(y), 0, dst.width, [=](auto at) {
            sums.prefetchAhead(at.x);
            squares.prefetchAhead(at.x);
            return formula(sums, squares, at);
        });
    }
    return qorResultOk;
}

template<class Shape, class T>
QorResult deviations(const T* src, int32_t srcStep, const double* sqr, int32_t sqrStep, float* dst, int32_t dstStep,
                     QoriRegionSize roi, QoriRegion rect)
{
    return writeDeviations<Shape>(src, srcStep, sqr, sqrStep, imageOf(dst, dstStep, roi), rect,
                                  [](int64_t pixels) { return InDoubles{1 / double(pixels)}; });
}

template<class Shape>
QorResult scaledDeviations(const int32_t* src, int32_t srcStep, const int32_t* sqr, int32_t sqrStep, int32_t* dst,
                           int32_t dstStep, QoriRegionSize roi, QoriRegion rect, int32_t scaleFactor)
{
    return writeDeviations<Shape>(src, srcStep, sqr, sqrStep, imageOf(dst, dstStep, roi), rect, [=](int64_t pixels) {
        return Scaled{1 / float(pixels), scaleOf(scaleFactor)};
    });
}

} // namespace

ENTRY(qoriRectStdDev_32f_C1R, deviations<Upright, float>)
ENTRY(qoriRectStdDev_32s32f_C1R, deviations<Upright, int32_t>)
ENTRY(qoriRectStdDev_32s_C1RSfs, scaledDeviations<Upright>)
ENTRY(qoriTiltedRectStdDev_32f_C1R, deviations<Tilted, float>)
ENTRY(qoriTiltedRectStdDev_32s32f_C1R, deviations<Tilted, int32_t>)
ENTRY(qoriTiltedRectStdDev_32s_C1RSfs, scaledDeviations<Tilted>)

} // namespace qor::detect
