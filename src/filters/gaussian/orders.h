// The orders of addition of the Gaussian. Only who needs its last bit has to read this.
//
// A float sum depends on the order of its additions, and callers rely on the filter's results to the bit. The order
// depends on the kernel size, the pixel type and the place in the row, never on addresses.
#pragma once

#include "border/border.h"
#include "frame/sums.h"

namespace qor::filters::gaussian {

// Half of a symmetric kernel: the taps of the pairs, the outermost first, then that of the centre. Those of a known
// size are kept in registers; 0 stands for any size.
template<int size>
struct HalfKernel
{
    Kernel<(size + 1) / 2, float> taps;

    ptrdiff_t radius() const { return taps.length() - 1; }
};

// The sum of two elements at one place of their rows; integers are added as such.
template<class T>
float pairSum(One at, const T* a, const T* b)
{
    return float(a[at.x] + b[at.x]);
}
template<class T>
Wide pairSum(SixteenFrom at, const T* a, const T* b)
{
    auto eightSums = [=](ptrdiff_t x) { return toFloats(loadAs<int32_t>(a + x) + loadAs<int32_t>(b + x)); };
    return {eightSums(at.x), eightSums(at.x + 8)};
}
inline Wide pairSum(SixteenFrom at, const float* a, const float* b) { return at(a) + at(b); }

// What the taps of half a kernel meet in a window: x(i) is a pair of samples, or the centre for i = radius.
template<class Samples>
auto folded(Samples x, ptrdiff_t radius)
{
    return [=](ptrdiff_t i) { return i == radius ? x(i) : pairSum(x.at, x.where(i), x.where(2 * radius - i)); };
}

// The sum of a window, added up in the given order.
template<int... order, int size>
auto foldedSum(const HalfKernel<size>& k)
{
    return [k](auto window) { return fused<order...>(k.taps, folded(window, k.radius())); };
}

// The order of all sums but a few.
template<int size>
auto mainOrder(const HalfKernel<size>& k)
{
    if constexpr (size == 3) return foldedSum<1, 0>(k);
    else if constexpr (size == 5) return foldedSum<1, 0, 2>(k);
    else if constexpr (size == 7) return foldedSum<1, 0, 2, 3>(k);
    else
        return [k](auto window) {
            const ptrdiff_t r = k.radius();
            const auto x = folded(window, r);
            return fma(k.taps[r], x(r), addFused(k.taps[0] * x(0), 1, r, k.taps, x));
        };
}

// Runs the values of a stretch that fill no block. Blocks follow each other from the first value on; in a long stretch,
// from the next multiple of eight.
template<class T, class Run, class Sum>
void runSingles(const Run& run, ptrdiff_t from, ptrdiff_t to, const Sum& sum)
{
    const ptrdiff_t block = sizeof(T) == 1 ? 8 : 4, aligned = (from + 7) / 8 * 8;
    const bool isLong = sizeof(T) == 1 ? to - aligned >= 32 : to - from >= 29;
    const ptrdiff_t first = isLong ? aligned : from;
    run(from, first, sum);
    run(to - (to - first) % block, to, sum);
}

// The recipe for the sums along a row: the main order everywhere, then again those that have another.
template<class T, int channels, int size, class Run>
void sumAlongRow(const Run& run, const HalfKernel<size>& k, ptrdiff_t width, const Ends& ends)
{
    constexpr bool isFloat = std::is_same_v<T, float>, isGray = !isFloat && channels == 1;
    const ptrdiff_t r = k.radius(), n = width * channels;
    const bool leftEnd = ends.low == 0 && width >= 2 * r, rightEnd = ends.high == 0 && width >= 2 * r; // made up

    run(0, n, mainOrder(k));
    if constexpr (size == (isFloat ? 5 : 7)) {
        const auto sum = [k](auto window) {
            if constexpr (isFloat) return foldedSum<2, 0, 1>(k)(window);
            else return foldedSum<2, 1>(k)(window) + foldedSum<3, 0>(k)(window);
        };
        const ptrdiff_t left = leftEnd ? r * channels : 0, right = rightEnd ? n - r * channels : n;
        runSingles<T>(run, 0, left, sum);
        runSingles<T>(run, left, right, sum);
        runSingles<T>(run, right, n, sum);
    } else if constexpr (size == 3 && isGray) {
        if (leftEnd) run(0, foldedSum<0, 1>(k));
        if (rightEnd) run(n - 1, foldedSum<0, 1>(k));
    } else if constexpr (size == 5 && isGray) {
        if (leftEnd) run(0, foldedSum<1, 2, 0>(k)), run(1, foldedSum<1, 2, 0>(k));
        if (ends.edge == Edge::constant) {
            if (leftEnd) run(0, foldedSum<0, 2, 1>(k));
            if (rightEnd) run(n - 2, foldedSum<1, 2, 0>(k));
            if (rightEnd) run(n - 1, foldedSum<0, 2, 1>(k));
        } else if (rightEnd) {
            if (ends.edge == Edge::replicate) run(n - 2, foldedSum<0, 2, 1>(k));
            else run(n - 2, foldedSum<2, 0, 1>(k));
        }
    }
}

// The recipe for the n sums of an output row.
template<int size, class Run>
void sumDownColumns(const Run& run, const HalfKernel<size>& k, ptrdiff_t n)
{
    const ptrdiff_t blocks = size == 5 ? roundedDown(n, 4) : n;
    run(0, blocks, mainOrder(k));
    if (size == 5 && blocks < n) run(blocks, n, foldedSum<2, 0, 1>(k));
}

} // namespace qor::filters::gaussian
