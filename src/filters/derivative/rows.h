// Derivatives, a row at a time. Each row of the source is filtered along itself once, for all derivatives together,
// into a ring; whoever takes a row of a derivative forms it down the columns of that ring.
//
//     deriveRows<5>(strip, memory, [&](ptrdiff_t y, const auto& row) { row.copyTo(out, width); }, sobelY);
//     gradientRows(qoriDerivScharr, 3, strip, memory, [&](ptrdiff_t y, const auto& dx, const auto& dy) { ... });
#pragma once

#include "filters/derivative/kernels.h"
#include "filters/ring.h"
#include "frame/shuffles.h"

#include <tuple>

namespace qor::filters::derivative {

// The type that holds every derivative of a pixel type.
template<class Pixel>
using Derived = std::conditional_t<std::is_same_v<Pixel, float>, float, int16_t>;

// The columns [from, to) of an image that goes on beyond its edges.
template<class Pixel>
struct Strip
{
    Image<const Pixel> image;
    Border border;
    Pixel value;
    ptrdiff_t from, to;
};

// Rows are derived in whole blocks of columns. Those beyond the strip get values that mean nothing.
constexpr int derivedBlock = 16;
constexpr ptrdiff_t derivedPitch(ptrdiff_t width) { return (width + derivedBlock - 1) & -derivedBlock; }

// The memory for so many derivatives of a strip, at any address.
template<class Pixel>
constexpr Bytes derivedRowsBytes(ptrdiff_t width, int K, int derivatives)
{
    return rowBytes<Derived<Pixel>>(derivedPitch(width), derivatives) * K + 32;
}

// One row of a derivative, as long as the call lasts that it was handed to. Its column 0 is the strip's first.
template<int K, class Down, class T>
struct DerivedRow
{
    std::array<const T*, K> window; // its rows, each filtered along itself

    Register<T> operator()(ptrdiff_t x) const
    {
        return std::apply([x](auto... row) { return Down()(load(row + x)...); }, window);
    }

    void copyTo(T* out, ptrdiff_t n) const
    {
        const DerivedRow row = *this; // a copy that no store can change
        ptrdiff_t x = 0;
        for (; x + perRegister<T> <= n; x += perRegister<T>) store(out + x, row(x));
        if (x < n) storeFirst(out + x, row(x), n - x);
    }
};

// Filters the rows of a strip along themselves with some factors, whose results lie `pitch` apart.
template<int K, class Pixel, class... Factors>
class AlongRows
{
public:
    using T = Derived<Pixel>;

    explicit AlongRows(const Strip<Pixel>& strip) : strip(strip), pitch(derivedPitch(strip.to - strip.from)) {}

    [[gnu::flatten, gnu::noinline]] void filter(ptrdiff_t y, T* out)
    {
        if (y == madeUp) {
            ((out = std::fill_n(out, pitch, ofConstantRow(Factors()))), ...);
            return;
        }
        // A block is read where it lies, unless its windows leave the memory.
        const Pixel* row = strip.image.row(y);
        const ptrdiff_t from = strip.from, to = strip.to, apart = pitch, step = strip.image.step;
        const ptrdiff_t whole = std::min(to, readableTo() - reach - derivedBlock + 1);
        for (ptrdiff_t x = from; x < to;) {
            if (x - reach < readableFrom() || x >= whole) {
                filterBlock(patched(row, x), out + (x - from), apart);
                x += derivedBlock;
            }
            for (; x < whole; x += derivedBlock) {
                prefetch(row + x, step);
                filterBlock(row + (x - reach), out + (x - from), apart);
            }
        }
    }

private:
    static constexpr ptrdiff_t reach = K / 2;
    using Neighbours = std::array<Register<T>, K>;

    ptrdiff_t readableFrom() const { return -std::min(strip.border.columns.low, reach); }
    ptrdiff_t readableTo() const { return strip.image.width + std::min(strip.border.columns.high, reach); }

    static void filterBlock(const Pixel* first, T* out, ptrdiff_t pitch)
    {
        for (int x = 0; x < derivedBlock; x += perRegister<T>) {
            Neighbours b;
            for (int i = 0; i < K; ++i) b[i] = loadAs<T>(first + x + i);
            ptrdiff_t factor = 0;
            (store(out + factor++ * pitch + x, std::apply(Factors(), b)), ...);
        }
    }

    // A copy of the pixels that the windows of the block at x cover.
    const Pixel* patched(const Pixel* row, ptrdiff_t x)
    {
        const ptrdiff_t n = strip.image.width, from = x - reach, to = std::min(x + derivedBlock, n) + reach;
        const ptrdiff_t left = std::max(from, readableFrom()), right = std::min(to, readableTo());
        copyPixels(patch, row, from, left, n, 1, strip.border.columns, &strip.value);
        std::copy(row + left, row + right, patch + (left - from));
        copyPixels(patch + (right - from), row, right, to, n, 1, strip.border.columns, &strip.value);
        return patch;
    }

    // Where the weights sum up to 0 this is 0, also for an infinite border value.
    template<class Factor>
    T ofConstantRow(Factor factor) const
    {
        auto ofEqualNeighbours = [&](T value) {
            Neighbours b;
            b.fill(filled(value));
            return std::apply(factor, b)[0];
        };
        return ofEqualNeighbours(1) == 0 ? T(0) : ofEqualNeighbours(strip.value);
    }

    const Strip<Pixel> strip;
    const ptrdiff_t pitch;
    Pixel patch[derivedBlock + 2 * reach] = {};
};

// Calls take(y, row of each derivative) for the rows of a strip, from the top. By then row y of the source is needed no
// more. `memory` has `derivedRowsBytes`.
template<int K, class Pixel, class Take, class... Along, class... Down>
void deriveRows(const Strip<Pixel>& strip, void* memory, const Take& take, const Derivative<Along, Down>&...)
{
    using T = Derived<Pixel>;
    const ptrdiff_t pitch = derivedPitch(strip.to - strip.from), stride = pitch * ptrdiff_t(sizeof...(Along));
    const T* window[K];
    const Ring<T> ring{Workspace(memory).take<T>(K * stride, 32), stride, K, window};
    AlongRows<K, Pixel, Along...> along(strip);

    auto make = [&](ptrdiff_t y, T* out) { along.filter(y, out); };
    auto write = [&](ptrdiff_t y, const T* const* results) {
        auto partOfEach = [&](ptrdiff_t derivative) {
            std::array<const T*, K> rows;
            for (int i = 0; i < K; ++i) rows[i] = results[i] + derivative * pitch;
            return rows;
        };
        [&]<size_t... i>(std::index_sequence<i...>) { take(y, DerivedRow<K, Down, T>{partOfEach(i)}...); }
        (std::index_sequence_for<Down...>());
    };
    filterRows(ring, strip.image.height, K / 2, strip.border.rows, make, write);
}

// The same for both parts of the gradient: right minus left, and lower minus upper. Only Sobel's kernel has a size
// of 5.
template<class Pixel, class Take>
void gradientRows(QoriDerivKernel kernel, int size, const Strip<Pixel>& strip, void* memory, const Take& take)
{
    if (size == 5) deriveRows<5>(strip, memory, take, sobelNegatedX, sobelY);
    else if (kernel == qoriDerivSobel) deriveRows<3>(strip, memory, take, sobelNegatedX, sobelY);
    else if (kernel == qoriDerivScharr) deriveRows<3>(strip, memory, take, scharrX, scharrY);
    else deriveRows<3>(strip, memory, take, centralX, centralY);
}

// The square of a gradient's length, for floats and their registers.
template<class V>
V squaredLength(V gx, V gy)
{
    return fma(gx, gx, gy * gy);
}

} // namespace qor::filters::derivative
