// Rows that the caller keeps combined down their columns.
//
// Every output is the sum of the values at its place in the rows of its window, weighted by the taps, over the divisor.
// As along rows, the order of additions depends on the output's place: the functions `sumColumns` tell it.

#include "filters/pipeline/lowprecision.h"
#include "filters/pipeline/weights.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"

#include "qorcv/pipeline.h"

namespace qor::filters::pipeline {
namespace {

// Applies sums down the columns for an image of dst.height rows. src lists dst.height + taps - 1
// row pointers, and output row y takes those from y to y + taps - 1. A caller either gives one or
// two sums for the whole image through the call operators, or a recipe through forRows where the
// split depends on the row.
template<class Src, class Dst, int K>
struct ColumnPass
{
    const Src* const* src;
    ptrdiff_t taps;
    Image<Dst> dst;

    ptrdiff_t width() const { return dst.values(); }

    // For each row, the recipe calls run(from, to, sum) for every stretch whose values take one sum.
    template<class Recipe>
    void forRows(const Recipe& recipe) const
    {
        for (ptrdiff_t y = 0; y < dst.height; ++y) {
            const auto where = downColumns<K>(src + y);
            // The row that joins the window for the next output. The last output has none, so the
            // index stops at the last pointer: with 4 output rows and 3 taps there are 6 pointers,
            // and y = 3 takes index 5 instead of 6.
            const Src* next = src[std::min(y + taps, dst.height + taps - 2)]; // fetched meanwhile
            recipe(y, [&](ptrdiff_t from, ptrdiff_t to, const auto& sum) {
                // Recipes pass their stretches without looking whether anything is in them. A
                // width that is a multiple of the block leaves the last one empty.
                if (from >= to) return;
                computeRow(dst.row(y), from, to, [=](auto at) {
                    prefetch(next + at.x);
                    return sum(Samples{at, where});
                });
            });
        }
    }

    template<class Sum>
    void operator()(const Sum& sum) const
    {
        forRows([&](ptrdiff_t, auto run) { run(0, width(), sum); });
    }

    // One sum for so many values from the first on, another for the rest.
    template<class First, class Others>
    void operator()(ptrdiff_t count, const First& first, const Others& others) const
    {
        forRows([&](ptrdiff_t, auto run) {
            run(0, count, first);
            run(count, width(), others);
        });
    }
};

// Sums over w.k are multiplied by w.f at the end, those over w.t are not, so the two can round
// differently even with the same order of additions. Exchanging one for the other would change
// results.
template<int K>
void sumColumns(const ColumnPass<int16_t, int16_t, K>& pass, const Weights<K, int16_t>& w)
{
    const ptrdiff_t n = pass.width(), blocks = n / 16 * 16;
    auto first = [=](auto x) { return inTurn(w.n(), w.t, x); };
    if constexpr (K == 3) {
        // With a small total and at least five values behind the last block, the whole row takes
        // the main order. A width of 39 leaves 7 and qualifies, one of 35 leaves 3 and is split
        // below.
        if (w.total() < 65535 && n >= 16 && n - blocks >= 5) return pass(first);
        auto fours = [=](auto x) { return w.f * fused<1, 0, 2>(w.k, x); };
        auto single = [=](auto x) { return singleOfThree(w, x); };
        // With a total too large for the case above, a width of 39 is split into 0 to 32, 32 to 36
        // and 36 to 39.
        pass.forRows([&](ptrdiff_t, auto run) {
            run(0, blocks, first);
            run(blocks, n / 4 * 4, fours);
            run(n / 4 * 4, n, single);
        });
    } else if constexpr (K == 5) {
        pass(blocks, first, [=](auto x) { return singleOfFive(w, x); });
    } else {
        pass(blocks, first, [=](auto x) { return w.f * inLanes<16, false, false>(w.n(), w.k, x); });
    }
}

// Three taps, the outer ones alike.
template<class W, class X>
auto symmetricThree(const W& w, X x)
{
    // Adds the outer samples before weighing them, so w.t[2] is never read. It holds just for
    // equal outer taps, which the callers compare beforehand.
    return fma(w.t[1], x(1), w.t[0] * (x(0) + x(2)));
}

template<int K>
void sumColumns(const ColumnPass<int16_t, uint8_t, K>& pass, const Weights<K, int16_t>& w)
{
    const ptrdiff_t n = pass.width();
    if constexpr (K == 3) {
        if (n <= 256) {
            // Zero for unequal outer taps, which sends the whole row to the other sum.
            const ptrdiff_t blocks = w.taps[0] == w.taps[2] ? n / 8 * 8 : 0;
            auto symmetric = [=](auto x) { return symmetricThree(w, x); };
            auto others = [=](auto x) { return fused<1, 0, 2>(w.t, x); };
            return pass.forRows([&](ptrdiff_t y, auto run) {
                // The first output row does not use the symmetric sum even if the taps allow it.
                // With 20 values and equal outer taps, row 0 takes the other order throughout,
                // while later rows take the symmetric one up to 16 and the other for the last
                // four.
                const ptrdiff_t count = y > 0 ? blocks : 0;
                run(0, count, symmetric);
                run(count, n, others);
            });
        }
    }
    // Reached by kernels of other lengths, and by those of three taps when a row has more than 256
    // values.
    pass([=](auto x) { return inTurn(w.n(), w.t, x); });
}

template<int K>
void sumColumns(const ColumnPass<int16_t, int8_t, K>& pass, const Weights<K, int16_t>& w)
{
    const ptrdiff_t n = pass.width();
    auto others = [=](auto x) { return w.f * addRounded(0.0f, 0, w.n(), w.k, x); };
    if constexpr (K == 3) {
        auto symmetric = [=](auto x) { return symmetricThree(w, x); };
        auto general = [=](auto x) { return fused<1, 0, 2>(w.t, x); };
        pass.forRows([&](ptrdiff_t y, auto run) {
            // The first row is cut at a multiple of four, later ones at a multiple of eight. With
            // 14 values, row 0 has 12 in the first stretch and 2 in the last, the rows after it 8
            // and 6.
            const ptrdiff_t blocks = y > 0 ? n / 8 * 8 : n / 4 * 4;
            if (y > 0 && w.taps[0] == w.taps[2]) run(0, blocks, symmetric);
            else run(0, blocks, general);
            run(blocks, n, others);
        });
    } else if constexpr (K == 5) {
        auto first = [=](auto x) { return fused<4, 3, 2, 1, 0>(w.t, x); };
        pass(n / 8 * 8, first, others);
    } else {
        auto first = [=](auto x) { return inTurn(w.n(), w.t, x); };
        pass(n / 16 * 16, first, others);
    }
}

// Whole groups of eight terms go to as many partial sums, neighbours are joined, and the others follow from the last
// on.
template<class Taps, class X>
auto inEightsFromTheLast(ptrdiff_t n, const Taps& k, X x)
{
    using V = decltype(x(0));
    V p[8];
    std::fill_n(p, 8, V(0));
    // With 19 terms, 16 go to the partial sums, so that p[0] gets terms 0 and 8, and then terms
    // 18, 17 and 16 are added in this order. With fewer than eight terms the partial sums stay 0
    // and the last loop does all the work.
    const ptrdiff_t whole = n / 8 * 8;
    for (ptrdiff_t i = 0; i < whole; i += 8)
        for (int j = 0; j < 8; ++j) p[j] = fma(k[i + j], x(i + j), p[j]);
    V sum = ((p[0] + p[1]) + (p[2] + p[3])) + ((p[4] + p[5]) + (p[6] + p[7]));
    for (ptrdiff_t i = n - 1; i >= whole; --i) sum = fma(k[i], x(i), sum);
    return sum;
}

template<int K>
void sumColumns(const ColumnPass<uint16_t, uint16_t, K>& pass, const Weights<K, uint16_t>& w)
{
    const ptrdiff_t n = pass.width();
    auto first = [=](auto x) { return w.f * inTurn(w.n(), w.k, x); };
    if constexpr (K == 3) {
        pass(n / 4 * 4, first, [=](auto x) { return singleOfThree(w, x); });
    } else if constexpr (K == 5) {
        pass(n / 8 * 8, first, [=](auto x) { return singleOfFive(w, x); });
    } else {
        auto eight = [=](auto x) { return w.f * addRounded(0.0f, 0, w.n(), w.k, x); };
        auto others = [=](auto x) { return w.f * inEightsFromTheLast(w.n(), w.k, x); };
        // A width of 29 is split into 0 to 16, 16 to 24 and 24 to 29.
        pass.forRows([&](ptrdiff_t, auto run) {
            run(0, n / 16 * 16, first);
            run(n / 16 * 16, n / 8 * 8, eight);
            run(n / 8 * 8, n, others);
        });
    }
}

// Nothing is multiplied by w.f here, as the float functions have no divisor and pass 1 for it.
template<int K>
void sumColumns(const ColumnPass<float, float, K>& pass, const Weights<K, float>& w)
{
    if constexpr (K == 3) pass([=](auto x) { return fused<1, 0, 2>(w.k, x); });
    else if constexpr (K == 5) pass([=](auto x) { return fused<4, 3, 2, 1, 0>(w.k, x); });
    else {
        auto first = [=](auto x) { return inTurn(w.n(), w.k, x); };
        auto others = [=](auto x) { return addRounded(w.k[0] * x(0), 1, w.n(), w.k, x); };
        pass(pass.width() / 16 * 16, first, others);
    }
}

template<class Src, class Dst, class Tap>
void filterColumns(const Src* const* src, const Image<Dst>& dst, const Tap* taps, int kernelSize, int divisor)
{
    runQuietlyIf<std::is_integral_v<Dst>>([&] { // these are clamped from below when they are converted
        withWeights(taps, kernelSize, divisor, [&]<int K>(const Weights<K, Tap>& weights) {
            // The types of source and output select the overload of sumColumns, and K selects the
            // branch within it.
            sumColumns(ColumnPass<Src, Dst, K>{src, kernelSize, dst}, weights);
        });
    });
}

// Whole blocks of sixteen values are narrow sums, the others wide ones.
void filterColumnsInIntegers(const int16_t* const* src, const Image<int16_t>& dst, const int16_t* taps, int kernelSize,
                             int divisor)
{
    withLength<3, 5>(kernelSize, [&](auto K) {
        const IntegerKernel<K> kernel(taps, kernelSize, divisor);
        const ColumnPass<int16_t, int16_t, K> pass{src, kernelSize, dst};
        // For such kernels the narrow sum serves the whole row, also behind the last block of
        // sixteen, provided that the image has more than two rows. Otherwise a width of 35 has 32
        // narrow sums and 3 wide ones.
        const bool allNarrow = areSymmetricSixteenths(taps, kernelSize, divisor) && dst.height > 2;
        const ptrdiff_t n = dst.values(), blocks = allNarrow ? n : n / 16 * 16;
        auto narrow = [=](auto x) { return narrowSum(kernel, x); };
        auto wide = [=](auto x) { return wideSum(kernel, x); };
        pass(blocks, narrow, wide);
    });
}

// The checks that the column functions share; `filter` does the work after them. The order of the
// checks decides which fault is reported when there are several. The buffer must not be null, but
// nothing is stored in it.
template<class Src, class Dst, class Tap, int channels, auto filter = filterColumns<Src, Dst, Tap>>
QorResult columnPipeline(const Src* const* src, Dst* dst, int dstStep, QoriRegionSize roi, const Tap* taps,
                         int kernelSize, int divisor, uint8_t* buffer)
{
    if (!src || !dst || !taps) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    // The kernel size is checked later, so it can still be zero or negative here. The bound keeps
    // the search below from running backwards: 4 rows and a size of -5 would give -2. The sum is
    // made in ptrdiff_t, where two large ints do not overflow.
    const ptrdiff_t rows = std::max<ptrdiff_t>(0, ptrdiff_t(roi.height) + kernelSize - 1);
    // A null among the row pointers counts before a bad kernel size or step, and is found before
    // any row is read.
    if (std::find(src, src + rows, nullptr) != src + rows) return qorResultNullPointer;
    if (kernelSize < 1) return qorResultBadSize;
    const auto to = imageOf<channels>(dst, dstStep, roi);
    if (const QorResult fault = checkSteps(to)) return fault;
    if (!buffer) return qorResultNullPointer;
    if (divisor == 0) return qorResultBadArgument;

    filter(src, to, taps, kernelSize, divisor);
    return qorResultOk;
}

template<int channels>
QorResult floatColumnPipeline(const float* const* src, float* dst, int dstStep, QoriRegionSize roi, const float* taps,
                              int kernelSize, uint8_t* buffer)
{
    // The divisor of 1 leaves the sums as they are and passes the check for zero.
    return columnPipeline<float, float, float, channels>(src, dst, dstStep, roi, taps, kernelSize, 1, buffer);
}

} // namespace

// The types are those of the source rows, the output and the taps. The two functions with Low in
// their names share the checks but replace the float sums by filterColumnsInIntegers.
ENTRY(qoriFilterColumnPipeline_16s_C1R, columnPipeline<int16_t, int16_t, int16_t, 1>)
ENTRY(qoriFilterColumnPipeline_16s_C3R, columnPipeline<int16_t, int16_t, int16_t, 3>)
ENTRY(qoriFilterColumnPipeline_16s8u_C1R, columnPipeline<int16_t, uint8_t, int16_t, 1>)
ENTRY(qoriFilterColumnPipeline_16s8u_C3R, columnPipeline<int16_t, uint8_t, int16_t, 3>)
ENTRY(qoriFilterColumnPipeline_16s8s_C1R, columnPipeline<int16_t, int8_t, int16_t, 1>)
ENTRY(qoriFilterColumnPipeline_16s8s_C3R, columnPipeline<int16_t, int8_t, int16_t, 3>)
ENTRY(qoriFilterColumnPipeline_16u_C1R, columnPipeline<uint16_t, uint16_t, uint16_t, 1>)
ENTRY(qoriFilterColumnPipeline_16u_C3R, columnPipeline<uint16_t, uint16_t, uint16_t, 3>)
ENTRY(qoriFilterColumnPipeline_32f_C1R, floatColumnPipeline<1>)
ENTRY(qoriFilterColumnPipeline_32f_C3R, floatColumnPipeline<3>)
ENTRY(qoriFilterColumnPipeline_Low_16s_C1R, columnPipeline<int16_t, int16_t, int16_t, 1, filterColumnsInIntegers>)
ENTRY(qoriFilterColumnPipeline_Low_16s_C3R, columnPipeline<int16_t, int16_t, int16_t, 3, filterColumnsInIntegers>)

} // namespace qor::filters::pipeline
