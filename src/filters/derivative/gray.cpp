// Three colour channels of a gradient become one, by a norm of the three values.

#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/derivative.h"

#include <algorithm>
#include <cmath>

namespace qor::filters::derivative {
namespace {

// A NaN in the first channel stays; one in the others is passed over.
template<class T>
T largest(T c0, T c1, T c2)
{
    if constexpr (std::is_floating_point_v<T>) {
        const float a0 = std::abs(c0), a1 = std::abs(c1), a2 = std::abs(c2), m = a1 > a0 ? a1 : a0;
        return a2 > m ? a2 : m;
    } else {
        return std::max(std::max(c0, c1), c2);
    }
}

// The mean of whole numbers, by a factor just below a third; the sum of floats.
template<class T>
T sum(T c0, T c1, T c2)
{
    if constexpr (std::is_floating_point_v<T>) return std::abs(c0) + std::abs(c1) + std::abs(c2);
    else if constexpr (sizeof(T) == 1) return T(((c0 + c1 + c2) * 1365 + 2048) >> 12);
    else return T(((c0 + c1 + c2) * 5461 + 8192) >> 14);
}

// Whole numbers are rounded in the present mode.
template<class T>
T rootOfMeanSquare(T c0, T c1, T c2)
{
    if constexpr (std::is_floating_point_v<T>) {
        return std::sqrt(std::fma(c2, c2, std::fma(c0, c0, c1 * c1)) / 3);
    } else {
        using Exact = std::conditional_t<sizeof(T) == 1, int, double>; // squares of 16-bit values need 34 bits
        const Exact e0 = c0, e1 = c1, e2 = c2;
        return T(int(std::nearbyint(std::sqrt(float(e0 * e0 + e1 * e1 + e2 * e2) / 3))));
    }
}

template<class T, T norm(T, T, T)>
void gray(const Image<const T>& src, const Image<T>& dst)
{
    auto convert = [](const T* p, T* out, ptrdiff_t n) {
        for (ptrdiff_t x = 0; x < n; ++x) out[x] = norm(p[3 * x], p[3 * x + 1], p[3 * x + 2]);
    };
    const Output output(dst);
    for (ptrdiff_t y = 0; y < dst.height; ++y) {
        if constexpr (std::is_floating_point_v<T>) {
            T part[1024]; // on its way past the caches
            for (ptrdiff_t x = 0; x < dst.width; x += std::size(part)) {
                const ptrdiff_t n = std::min<ptrdiff_t>(std::size(part), dst.width - x);
                convert(src.row(y) + 3 * x, part, n);
                output.compute(dst.row(y) + x, 0, n, [p = &part[0]](auto at) { return at(p); });
            }
        } else {
            convert(src.row(y), dst.row(y), dst.width);
        }
    }
}

template<class T>
QorResult gradientToGray(const T* src, int srcStep, T* dst, int dstStep, QoriRegionSize roi, QoriNormCode norm)
{
    const auto from = imageOf<3>(src, srcStep, roi);
    const auto to = imageOf(dst, dstStep, roi);
    if (const QorResult fault = checkImages(from, to)) return fault;

    switch (norm) {
    case qoriNormInf: gray<T, largest>(from, to); return qorResultOk;
    case qoriNormL1: gray<T, sum>(from, to); return qorResultOk;
    case qoriNormL2:
        if constexpr (std::is_floating_point_v<T>) gray<T, rootOfMeanSquare>(from, to);
        else runWith(controlWith(_MM_ROUND_NEAREST), [&] { gray<T, rootOfMeanSquare>(from, to); });
        return qorResultOk;
    }
    return qorResultBadArgument;
}

} // namespace

ENTRY(qoriGradientColorToGray_8u_C3C1R, gradientToGray<uint8_t>)
ENTRY(qoriGradientColorToGray_16u_C3C1R, gradientToGray<uint16_t>)
ENTRY(qoriGradientColorToGray_32f_C3C1R, gradientToGray<float>)

} // namespace qor::filters::derivative
