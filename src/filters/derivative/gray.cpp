// Three colour channels of a gradient become one, by a norm of the three values.

#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "frame/shuffles.h"
#include "qorcv/derivative.h"

#include <algorithm>
#include <cmath>

namespace qor::filters::derivative {
namespace {

// A NaN in the first channel stays; one in the others is passed over.
template<class V>
V largest(V c0, V c1, V c2)
{
    if constexpr (std::is_integral_v<V>) return std::max(std::max(c0, c1), c2);
    else return larger(magnitude(c2), larger(magnitude(c1), magnitude(c0)));
}

// The mean of whole numbers, by a factor just below a third; the sum of floats.
template<class V>
V sum(V c0, V c1, V c2)
{
    if constexpr (!std::is_integral_v<V>) return magnitude(c0) + magnitude(c1) + magnitude(c2);
    else if constexpr (sizeof(V) == 1) return V(((c0 + c1 + c2) * 1365 + 2048) >> 12);
    else return V(((c0 + c1 + c2) * 5461 + 8192) >> 14);
}

// Whole numbers are rounded in the present mode.
template<class V>
V rootOfMeanSquare(V c0, V c1, V c2)
{
    if constexpr (!std::is_integral_v<V>) {
        return root(fma(c2, c2, fma(c0, c0, c1 * c1)) / 3);
    } else {
        using Exact = std::conditional_t<sizeof(V) == 1, int, double>; // squares of 16-bit values need 34 bits
        const Exact e0 = c0, e1 = c1, e2 = c2;
        return V(int(std::nearbyint(std::sqrt(float(e0 * e0 + e1 * e1 + e2 * e2) / 3))));
    }
}

// The norms of as many pixels as fill a register.
template<class T, class Norm>
Register<T> normsAt(const T* pixels, const Norm& norm)
{
    const auto v0 = ChannelOfThree<T>(0)(pixels), v1 = ChannelOfThree<T>(1)(pixels), v2 = ChannelOfThree<T>(2)(pixels);
    if constexpr (std::is_floating_point_v<T>) {
        return norm(v0, v1, v2);
    } else { // of a loop over whole numbers the compiler makes vectors by itself
        const auto c0 = elements(v0), c1 = elements(v1), c2 = elements(v2);
        T norms[perRegister<T>];
        for (int i = 0; i < perRegister<T>; ++i) norms[i] = norm(c0[i], c1[i], c2[i]);
        return load(norms);
    }
}

template<class T, class Norm>
void gray(const Image<const T>& src, const Image<T>& dst, const Norm& norm)
{
    const Output output(dst);
    for (ptrdiff_t y = 0; y < dst.height; ++y) {
        const T* const p = src.row(y);
        T* const out = dst.row(y);
        if (dst.width >= perRegister<T>)
            output.combine(out, 0, dst.width, [p](auto at) { return normsAt(p + 3 * at.x, Norm()); });
        else
            for (ptrdiff_t x = 0; x < dst.width; ++x) out[x] = norm(p[3 * x], p[3 * x + 1], p[3 * x + 2]);
    }
}

template<class T>
QorResult gradientToGray(const T* src, int srcStep, T* dst, int dstStep, QoriRegionSize roi, QoriNormCode norm)
{
    const auto from = imageOf<3>(src, srcStep, roi);
    const auto to = imageOf(dst, dstStep, roi);
    if (const QorResult fault = checkImages(from, to)) return fault;

    switch (norm) {
    case qoriNormInf: gray(from, to, [](auto... c) { return largest(c...); }); return qorResultOk;
    case qoriNormL1: gray(from, to, [](auto... c) { return sum(c...); }); return qorResultOk;
    case qoriNormL2:
        auto convert = [&] { gray(from, to, [](auto... c) { return rootOfMeanSquare(c...); }); };
        if constexpr (std::is_floating_point_v<T>) convert();
        else runWith(controlWith(_MM_ROUND_NEAREST), convert);
        return qorResultOk;
    }
    return qorResultBadArgument;
}

} // namespace

ENTRY(qoriGradientColorToGray_8u_C3C1R, gradientToGray<uint8_t>)
ENTRY(qoriGradientColorToGray_16u_C3C1R, gradientToGray<uint16_t>)
ENTRY(qoriGradientColorToGray_32f_C3C1R, gradientToGray<float>)

} // namespace qor::filters::derivative
