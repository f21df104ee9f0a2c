// Derivatives, a row at a time. Each row of the source is filtered along itself once, for all derivatives together,
// into a ring; whoever takes a row of a derivative forms it down the columns of that ring.
//
//     deriveRows<5>(strip, memory, [&](ptrdiff_t y, const auto& row) { row.copyTo(out, width); }, sobelY);
//     gradientRows(qoriDerivScharr, 3, strip, memory, [&](ptrdiff_t y, const auto& dx, const auto& dy) { ... });
#pragma once

#include "filters/derivative/kernels.h"
#include "filters/ring.h"
#include "frame/scan.h"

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

// Rows of derivatives are padded to whole blocks, with values that mean nothing.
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
        ptrdiff_t x = 0;
        for (; x + perRegister<T> <= n; x += perRegister<T>) store(out + x, (*this)(x));
        if (x < n) storeFirst(out + x, (*this)(x), n - x);
    }
};

// Filters the rows of a strip along themselves with some factors, whose results lie `pitch` apart.
template<int K, class Pixel, class... Factors>
class AlongRows
{
public:
    using T = Derived<Pixel>;

    explicit AlongRows(const Strip<Pixel>& strip)
        : strip(strip), pitch(derivedPitch(strip.to - strip.from)),
          pixelsAround(strip.border.columns, strip.from, strip.to, strip.image.width, strip.value)
    {
    }

    void filter(ptrdiff_t y, T* out) const
    {
        if (y == madeUp) {
            ((out = std::fill_n(out, pitch, ofConstantRow(Factors()))), ...);
            return;
        }
        const ptrdiff_t n = strip.to - strip.from, apart = pitch, step = strip.image.step;
        auto filterAt = [=, around = pixelsAround.in(strip.image.row(y))](const Pixel* p, T* to, RowPart part) {
            prefetch(p, step);
            const Neighbours b = around(p, part);
            ptrdiff_t factor = 0;
            (store(to + factor++ * apart, std::apply(Factors(), b)), ...);
        };

        // A row is read where it lies. Only its first and last register have neighbours that may not be in memory.
        const Pixel* row = strip.image.row(y) + strip.from;
        if (n >= lanes + reach) {
            forEachRegister<lanes, reach>(
                n, [=](ptrdiff_t x, ptrdiff_t, RowPart part) { filterAt(row + x, out + x, part); });
        } else {
            Pixel patch[2 * (lanes + reach)] = {};
            copyPixels(patch, strip.image.row(y), strip.from - reach, strip.to + reach, strip.image.width, 1,
                       strip.border.columns, &strip.value);
            for (ptrdiff_t x = 0; x < n; x += lanes) filterAt(patch + reach + x, out + x, RowPart::inside);
        }
    }

private:
    static constexpr int reach = K / 2, lanes = perRegister<T>;
    using Neighbours = std::array<Register<T>, K>;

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
    const PixelsAround<K, Register<T>, Pixel> pixelsAround;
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
    std::fill_n(ring.memory, K * stride, 0); // for the padding, which is read, too
    const AlongRows<K, Pixel, Along...> along(strip);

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
