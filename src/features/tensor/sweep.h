// The structure tensor: the means of dx dx, dx dy and dy dy over a square window. One sweep down a strip of columns
// turns rows of the gradient into rows of tensors, and hands each to a last step while all of it is still in the cache.
#pragma once

#include "filters/box/sums.h"
#include "filters/derivative/rows.h"
#include "frame/rounding.h"

namespace qor::features::tensor {

using namespace filters::box;
using namespace filters::derivative;

template<class V>
struct Tensor
{
    V xx, xy, yy;

    V trace() const { return xx + yy; }
    V determinant() const { return fma(yy, xx, -(xy * xy)); }
};

// The ring keeps the gradient: two planes where its products would take three.
struct Products
{
    static constexpr int planes = 2, sums = 3, block = derivedBlock;

    static void add(auto& total, const auto& gradient)
    {
        const auto [dx, dy] = gradient;
        total = {fma(dx, dx, total[0]), fma(dx, dy, total[1]), fma(dy, dy, total[2])};
    }
};

// Whose gradient is taken, and with what kernel of `size` x `size` pixels.
template<class Pixel>
struct Gradient
{
    Image<const Pixel> image;
    Border border;
    Pixel borderValue;
    QoriDerivKernel kernel;
    int size;
};

// Where a side of `border` is in memory, products are formed there too, as far as the windows reach. Beyond the others
// they are made up from those that were formed.
struct Window
{
    ptrdiff_t size;
    Border border;
    Tensor<float> borderValue;
};

// n is a multiple of `derivedBlock`.
template<int K, class Down, class T>
void storeAsFloats(DerivedRow<K, Down, T> row, float* out, ptrdiff_t n)
{
    if constexpr (std::is_same_v<T, float>) {
        row.copyTo(out, n);
    } else {
        for (ptrdiff_t x = 0; x < n; x += derivedBlock) {
            const auto [low, high] = widened<int32_t>(row(x));
            store(out + x, Wide(toFloats(low), toFloats(high)));
        }
    }
}

template<class Pixel>
constexpr Bytes stripBytes(ptrdiff_t width, int kernelSize, ptrdiff_t window)
{
    return WindowSums<Products>::bytes(width, window, window)
           + derivedRowsBytes<Pixel>(width + window - 1, kernelSize, 2);
}

template<class Pixel, class LastStep>
void sweepStrip(const Gradient<Pixel>& gradient, const Window& window, ptrdiff_t from, ptrdiff_t to, Workspace memory,
                const LastStep& lastStep)
{
    const Image<const Pixel>& image = gradient.image;
    const WindowLine columns(window.size, image.width, window.border.columns);
    const WindowLine rows(window.size, image.height, window.border.rows);
    void* forSums = memory.take<char>(ptrdiff_t(WindowSums<Products>::bytes(to - from, window.size, window.size)));
    const auto [xx, xy, yy] = window.borderValue;
    WindowSums<Products> windows(columns, rows, from, to, {xx, xy, yy}, forSums);

    auto write = [&, scale = 1 / (float(window.size) * float(window.size))](ptrdiff_t y, const auto& sums) {
        lastStep(y, from, to - from, [=](auto at) {
            const auto sum = sums(at);
            return Tensor<decltype(sum[0] * scale)>{sum[0] * scale, sum[1] * scale, sum[2] * scale};
        });
    };
    // The gradient is that of the region grown by the products in memory.
    const auto grown = image.part(columns.begin, rows.begin, columns.end - columns.begin, rows.end - rows.begin);
    const Strip<Pixel> strip{grown, gradient.border, gradient.borderValue, windows.left - columns.begin,
                             windows.right - columns.begin};
    gradientRows(gradient.kernel, gradient.size, strip, memory.rest<char>(), [&](ptrdiff_t, auto dx, auto dy) {
        storeAsFloats(dx, windows.nextRow(), windows.pitch);
        storeAsFloats(dy, windows.nextRow() + windows.pitch, windows.pitch);
        windows.enter(write);
    });
}

// Calls lastStep(y, x, n, tensor) for stretches of n pixels from (x, y) on, until the image is covered; tensor(at) is a
// formula for their tensors. Exceptions are masked: padding is computed, too.
//
// With a window of up to 5 a strip fits on the stack. Else it may take `stripBytes` of the buffer.
template<class Pixel, class LastStep>
void sweep(const Gradient<Pixel>& gradient, const Window& window, uint8_t* buffer, const LastStep& lastStep)
{
    constexpr ptrdiff_t usualWidth = 480;
    uint8_t forSmallStrips[size_t(stripBytes<float>(usualWidth + derivedBlock, 5, 5))];

    const ptrdiff_t width = gradient.image.width, widest = std::max(usualWidth, 4 * window.size);
    const ptrdiff_t strips = (width + widest - 1) / widest;
    runQuietly([&] {
        for (ptrdiff_t i = 1, from = 0, to; i <= strips; ++i, from = to) {
            to = i < strips ? roundedDown(width * i / strips, derivedBlock) : width;
            const bool small = stripBytes<Pixel>(to - from, gradient.size, window.size) <= Bytes(sizeof forSmallStrips);
            sweepStrip(gradient, window, from, to, Workspace(small ? forSmallStrips : buffer), lastStep);
        }
    });
}

} // namespace qor::features::tensor
