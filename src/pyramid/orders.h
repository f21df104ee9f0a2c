// The orders in which a layer going down adds its float products. They decide the last bit of results, and differ with
// the pixel type, the kernel size and the direction. Nothing else depends on them.
#pragma once

#include "frame/sums.h"
#include "pyramid/rows.h"

namespace qor::pyramid {

template<class Work>
void withKernel(const Layer& layer, const Work& work)
{
    withLength<3, 5, 7>(layer.kernelSize, [&](auto n) { work(Kernel<n, float>(layer.taps, layer.kernelSize)); });
}

// The rows of a window as samples.
template<int N>
auto rowsUnder(const Kernel<N, float>&, const float* const* window)
{
    return downColumns<N>(window);
}

// A window folded at its centre, as taps and as samples: term d is the sum of the two samples at that distance, term 0
// the centre alone.
template<int fixed, class X>
struct Folded
{
    const Kernel<fixed, float>& k;
    X x;

    float operator[](ptrdiff_t d) const { return k[k.radius() + d]; }
    auto operator()(ptrdiff_t d) const { return d == 0 ? x(k.radius()) : x(k.radius() - d) + x(k.radius() + d); }
};
template<int fixed, class X>
Folded(const Kernel<fixed, float>&, X) -> Folded<fixed, X>;

// ---- Float images

template<int channels, int fixed, class X>
auto floatsAlongRow(const Kernel<fixed, float>& k, X x)
{
    if constexpr (fixed == 3) {
        return fused<1, 0, 2>(k, x);
    } else if constexpr (channels == 3) {
        const Folded terms{k, x};
        auto sum = fused<1, 2, 0>(terms, terms);
        for (ptrdiff_t d = k.radius(); d > 2; --d) sum = fma(terms[d], terms(d), sum);
        return sum;
    } else if constexpr (fixed == 5) {
        return inTurn(5, k, x);
    } else { // groups of six, each from its last term to its first
        decltype(x(0)) sum = 0;
        ptrdiff_t i = 0;
        for (; i + 6 < k.length(); i += 6)
            sum = sum + fused<5, 4, 3, 2, 1, 0>(&k.taps[i], [&](ptrdiff_t j) { return x(i + j); });
        return addRounded(sum, i, k.length(), k, x);
    }
}

template<int fixed, class X>
auto floatsDownColumn(const Kernel<fixed, float>& k, X x)
{
    if constexpr (fixed == 3) return fused<1, 0, 2>(k, x);
    else if constexpr (fixed == 5) return fused<1, 0, 2>(Folded{k, x}, Folded{k, x});
    else return addRounded(k[0] * x(0), 1, k.length(), k, x);
}

// ---- Integer images. Their filtered rows are whole numbers of up to 23 bits, so two of them add up exactly as floats.

template<int fixed, class X>
auto integersDownColumn(const Kernel<fixed, float>& k, X x)
{
    const Folded terms{k, x};
    if constexpr (fixed == 5) return fused<2, 1, 0>(terms, terms);
    else return inTurn(k.radius() + 1, terms, terms);
}

template<int fixed, class X>
int64_t exactlyDownColumn(const Kernel<fixed, float>& k, X x)
{
    int64_t sum = 0;
    for (ptrdiff_t i = 0; i < k.length(); ++i) sum += int64_t(k[i]) * int64_t(x(i));
    return sum;
}

// For the values of a row behind its last whole group of eight.
template<int fixed, class X>
int64_t restDownColumn(const Kernel<fixed, float>& k, X x)
{
    const Folded terms{k, x};
    if constexpr (fixed == 3) return int64_t(fused<0, 1>(terms, terms));
    else if constexpr (fixed == 5) return int64_t(fused<1, 2, 0>(terms, terms));
    else return exactlyDownColumn(k, x);
}

} // namespace qor::pyramid
