// Weighted sums in an exact order. Taps k[i] meet samples x(i), which lie along a row or across rows. A float sum
// depends on the order of its additions: each order stands here once, for one output and for sixteen.
//
//     computeRow(out, 0, width, [=, column = downColumns<3>(rows)](auto at) {
//         return fused<1, 0, 2>(k, Samples{at, column}); // row 1 * k[1] + row 0 * k[0] + row 2 * k[2]
//     });
#pragma once

#include "frame/image.h"
#include "frame/lanes.h"

#include <algorithm>
#include <bit>

namespace qor {

// The samples of the outputs at one place: x(i) is sample i as a float, for one output or for sixteen.
template<class At, class Where>
struct Samples
{
    At at;
    Where where; // where(i): the row whose elements are the samples i

    auto operator()(ptrdiff_t i) const { return at(where(i)); }
    auto address(ptrdiff_t i) const { return where(i) + at.x; } // of that sample, or of the first of the sixteen
};
template<class At, class Where>
Samples(At, Where) -> Samples<At, Where>;

// The taps of a kernel: N of them, which stay in registers, or any number for N = 0.
template<int N, class T>
struct Kernel
{
    Held<N, T> taps;
    ptrdiff_t anyLength;

    Kernel(const T* taps, ptrdiff_t length) : taps(held<N>(taps)), anyLength(length) {}

    ptrdiff_t length() const { return N ? N : anyLength; }
    ptrdiff_t radius() const { return length() / 2; }
    T operator[](ptrdiff_t i) const { return taps[i]; }
};

// Samples that lie across rows.
template<class Rows>
struct DownColumns
{
    Rows rows;
    auto operator()(ptrdiff_t i) const { return rows[i]; }
};
// N rows, kept in registers, or any number for N = 0.
template<int N, class T>
auto downColumns(const T* const* rows)
{
    return DownColumns<Held<N, const T*>>{held<N>(rows)};
}

// Samples that lie along a row, a pixel apart.
template<class T>
struct AlongRow
{
    const T* first;
    ptrdiff_t channels;
    const T* operator()(ptrdiff_t i) const { return first + i * channels; }
};
template<class T>
AlongRow(const T*, ptrdiff_t) -> AlongRow<T>;

// The first product listed, the others fused onto it in the order listed.
template<int first, int... others, class Taps, class X>
auto fused(const Taps& k, X x)
{
    auto sum = k[first] * x(first);
    ((sum = fma(k[others], x(others), sum)), ...);
    return sum;
}

// Terms [from, to) one by one onto a start, with one rounding each.
template<class Start, class Taps, class X>
auto addFused(Start start, ptrdiff_t from, ptrdiff_t to, const Taps& k, X x)
{
    decltype(x(0)) sum = start;
#pragma GCC unroll 8 // else long sums take up to a tenth longer
    for (ptrdiff_t i = from; i < to; ++i) sum = fma(k[i], x(i), sum);
    return sum;
}

// Terms [from, to) one by one onto a start, with two roundings each.
template<class Start, class Taps, class X>
auto addRounded(Start start, ptrdiff_t from, ptrdiff_t to, const Taps& k, X x)
{
    decltype(x(0)) sum = start;
#pragma GCC unroll 8
    for (ptrdiff_t i = from; i < to; ++i) sum = sum + k[i] * x(i);
    return sum;
}

// The first product, the others fused onto it in turn.
template<class Taps, class X>
auto inTurn(ptrdiff_t n, const Taps& k, X x)
{
    return addFused(k[0] * x(0), 1, n, k, x);
}

// The first product; then groups of three terms, each summed from its last term to its first; the rest fused.
template<class Taps, class X>
auto inThrees(ptrdiff_t n, const Taps& k, X x)
{
    auto sum = k[0] * x(0);
    ptrdiff_t i = 1;
    for (; i + 3 <= n; i += 3) sum = sum + fma(k[i], x(i), fma(k[i + 1], x(i + 1), k[i + 2] * x(i + 2)));
    return addFused(sum, i, n, k, x);
}

// The whole groups of `lanes` terms go to as many partial sums, which are then joined; the rest follows one by one.
template<int lanes, bool fuseGroups, bool fuseRest, class Taps, class X>
auto inLanes(ptrdiff_t n, const Taps& k, X x)
{
    static_assert(lanes % 8 == 0);
    using V = decltype(x(0));
    V sum = 0;
    const ptrdiff_t whole = n / lanes * lanes;
    if (whole > 0) {
        V partial[lanes];
        std::fill_n(partial, lanes, V(0));
        for (ptrdiff_t i = 0; i < whole; i += lanes)
            for (int j = 0; j < lanes; ++j)
                partial[j] = fuseGroups ? fma(k[i + j], x(i + j), partial[j]) : partial[j] + k[i + j] * x(i + j);
        for (int j = 8; j < lanes; ++j) partial[j % 8] = partial[j % 8] + partial[j];
        for (int j = 0; j < 4; ++j) partial[j] = partial[j] + partial[j + 4];
        sum = (partial[0] + partial[2]) + (partial[1] + partial[3]);
    }
    return fuseRest ? addFused(sum, whole, n, k, x) : addRounded(sum, whole, n, k, x);
}

// 16-bit taps for `exactSum`.
template<int N>
struct ExactTaps : Kernel<N, int16_t>
{
    bool narrow; // no sum of theirs leaves 32 bits

    // Straight from the array, GCC loads a pair at once: through `[]` nine taps take a seventh longer.
    int pair(ptrdiff_t i) const { return std::bit_cast<int>(std::array{this->taps[i], this->taps[i + 1]}); }
    int single(ptrdiff_t i) const { return uint16_t(this->taps[i]); } // paired with 0
};

template<class Sample, int N>
ExactTaps<N> exactTaps(const int16_t* taps, ptrdiff_t n)
{
    using Limits = std::numeric_limits<Sample>;
    Bytes least = 0, most = 0; // with 0 among the samples, these bound every part of the sum as well
    for (ptrdiff_t i = 0; i < n; ++i) {
        least += taps[i] * (taps[i] > 0 ? Limits::min() : Limits::max());
        most += taps[i] * (taps[i] > 0 ? Limits::max() : Limits::min());
    }
    using Int = std::numeric_limits<int32_t>;
    return {{taps, n}, Int::min() <= least && most <= Int::max()};
}

// Sixteen sums of 32 bits, which wrap, in the woven order.
struct IntegerSums
{
    Register<uint32_t> low{}, high{};

    // Adds a times the first of a pair of taps, and b times the second.
    void add(Register<int16_t> a, Register<int16_t> b, int taps)
    {
        const auto samples = interleavedInHalves(a, b);
        const auto both = Register<int16_t>(filled(taps));
        low += Register<uint32_t>(pairProducts(samples.low, both));
        high += Register<uint32_t>(pairProducts(samples.high, both));
    }
    Woven floats() const { return {toFloats(Ints(low)), toFloats(Ints(high))}; }
};

// Sample i of sixteen outputs as words.
template<class Where>
Register<int16_t> wordsOf(const Samples<SixteenFrom, Where>& x, ptrdiff_t i)
{
    Register<int16_t> words = loadAs<int16_t>(x.address(i));
    asm("" : "+x"(words)); // else they are read and widened anew for each half: up to a twelfth slower
    return words;
}

// Rare. A call, vectors or much code here would push the taps of the usual sum out of their registers: up to a sixth
// slower.
template<int N, class Where>
[[gnu::always_inline]] inline Woven longExactSum(ptrdiff_t from, ptrdiff_t to, const ExactTaps<N>& k,
                                                 Samples<SixteenFrom, Where> x)
{
    float rounded[16];
#pragma GCC unroll 1
    for (int j = 0; j < 16; ++j) {
        int64_t sum = 0;
        for (ptrdiff_t i = from; i < to; ++i) {
            oneByOne();
            sum += int64_t(k[i]) * x.address(i)[j];
        }
        rounded[j] = float(sum);
    }
    return woven(sixteen(rounded));
}

// The terms [from, to) summed as integers and rounded once, however large.
template<int N, class Where>
Woven exactSum(ptrdiff_t from, ptrdiff_t to, const ExactTaps<N>& k, Samples<SixteenFrom, Where> x)
{
    if (!k.narrow) [[unlikely]]
        return longExactSum(from, to, k, x);
    IntegerSums sums;
    ptrdiff_t i = from;
#pragma GCC unroll 4 // else small pictures take up to a fifth longer
    for (; i + 1 < to; i += 2) sums.add(wordsOf(x, i), wordsOf(x, i + 1), k.pair(i));
    if (i < to) sums.add(wordsOf(x, i), wordsOf(x, i), k.single(i));
    return sums.floats();
}
template<int N, class Where>
float exactSum(ptrdiff_t from, ptrdiff_t to, const ExactTaps<N>& k, Samples<One, Where> x)
{
    int64_t sum = 0;
    for (ptrdiff_t i = from; i < to; ++i) sum += int64_t(k[i]) * *x.address(i);
    return float(sum);
}

// A row of sums over windows, whose order of additions may change along it:
//
//     const RowOfSums run(rows, y, out); // `rows` is a WindowRows
//     run(0, width, sum);                // sum(x) forms each value from its samples
//     run(0, otherSum);                  // the first one once more
template<class Rows, class T>
class RowOfSums
{
public:
    RowOfSums(const Rows& rows, ptrdiff_t y, T* out) : rows(rows), parts(rows.parts(y, copy)), out(out) {}
    RowOfSums(const RowOfSums&) = delete; // `parts` points into `copy`

    // The values [from, to).
    template<class Sum>
    void operator()(ptrdiff_t from, ptrdiff_t to, const Sum& sum) const
    {
        for (const auto& part : parts) {
            const ptrdiff_t first = std::max(from, part.from), last = std::min(to, part.to);
            if (first >= last) continue;
            const AlongRow where{part.window, rows.channels};
            computeRow(out, first, last, [=, step = rows.image.step](auto at) {
                // The next row is fetched meanwhile: the processor's own fetching starts anew at every page. For a
                // copy, this only touches the same few lines each time.
                prefetch(where.first + at.x, step);
                return sum(Samples{at, where});
            });
            if (last == to) break;
        }
    }
    // A single value.
    template<class Sum>
    void operator()(ptrdiff_t x, const Sum& sum) const
    {
        const auto* part = parts.data();
        while (x >= part->to) ++part;
        store(out + x, sum(Samples{One{x}, AlongRow{part->window, rows.channels}}));
    }

private:
    const Rows& rows;
    typename Rows::Copy copy;
    const decltype(rows.parts(0, copy)) parts;
    T* const out;
};

} // namespace qor
