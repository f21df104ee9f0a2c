// Floats, sixteen at a time. A formula is written once, as a lambda that runs on `float` and on `Wide`: each operation
// rounds alike, so a result does not depend on the way in which it was computed.
#pragma once

#include "frame/shuffles.h"

#include <limits>

namespace qor {

// How sixteen consecutive elements lie in two registers: one after the other, or as `unpacklo` and `unpackhi` leave
// them (0-3 and 8-11, 4-7 and 12-15). Packing to 16 bits undoes the latter by itself.
enum class Order { natural, woven };

// The answer of a comparison, element by element.
template<Order order>
struct Choice
{
    Mask<float> low, high;
};

template<Order order>
struct Sixteen
{
    Floats low, high;

    Sixteen() = default;
    Sixteen(Floats low, Floats high) : low(low), high(high) {}
    Sixteen(float all) : low(filled(all)), high(low) {}

    friend Sixteen operator+(Sixteen a, Sixteen b) { return {a.low + b.low, a.high + b.high}; }
    friend Sixteen operator-(Sixteen a, Sixteen b) { return {a.low - b.low, a.high - b.high}; }
    friend Sixteen operator-(Sixteen v) { return {-v.low, -v.high}; }
    friend Sixteen operator*(Sixteen a, Sixteen b) { return {a.low * b.low, a.high * b.high}; }
    friend Sixteen fma(Sixteen a, Sixteen b, Sixteen c)
    {
        return {fma(a.low, b.low, c.low), fma(a.high, b.high, c.high)};
    }
    friend Sixteen smaller(Sixteen a, Sixteen b) { return {smaller(a.low, b.low), smaller(a.high, b.high)}; }
    friend Sixteen root(Sixteen v) { return {root(v.low), root(v.high)}; }
    friend Choice<order> operator<(Sixteen a, Sixteen b) { return {a.low < b.low, a.high < b.high}; }
    friend Choice<order> operator!=(Sixteen a, Sixteen b) { return {a.low != b.low, a.high != b.high}; }
    friend Sixteen choose(Choice<order> which, Sixteen yes, Sixteen no)
    {
        return {choose(which.low, yes.low, no.low), choose(which.high, yes.high, no.high)};
    }
};

using Wide = Sixteen<Order::natural>;
using Woven = Sixteen<Order::woven>;

inline Woven woven(Wide v) { return {halves<0, 2>(v.low, v.high), halves<1, 3>(v.low, v.high)}; }
inline Wide inOrder(Wide v) { return v; }
inline Wide inOrder(Woven v)
{
    const Woven back = woven({v.low, v.high}); // weaving twice undoes it
    return {back.low, back.high};
}

template<class T>
Wide sixteen(const T* p)
{
    return {loadAs<float>(p), loadAs<float>(p + 8)};
}

// Rounds in the caller's rounding mode and saturates; NaN gives the lowest value. Floats are stored as they are.
template<class T>
void store(T* p, float v)
{
    if constexpr (std::is_same_v<T, float>) {
        *p = v;
    } else {
        using Limits = std::numeric_limits<T>;
        *p = T(std::max<int>(rounded(smaller<float>(Limits::max(), v)), Limits::min()));
    }
}

template<class T, Order order>
void store(T* p, Sixteen<order> v)
{
    if constexpr (std::is_same_v<T, float>) {
        const Wide ordered = inOrder(v);
        store(p, ordered.low);
        store(p + 8, ordered.high);
    } else {
        // A NaN passes the minimum as its second operand, and converts to the lowest integer.
        constexpr float highest = std::numeric_limits<T>::max();
        const Ints low = rounded(smaller(highest, v.low)), high = rounded(smaller(highest, v.high));
        using Word = std::conditional_t<sizeof(T) == 2, T, int16_t>;
        const auto words = order == Order::natural ? packed<Word>(low, high) : packedInHalves<Word>(low, high);
        if constexpr (sizeof(T) == 2) store(p, words);
        else storePacked(p, words);
    }
}

// Sixteen numbers of 32 bits, in order. Integers saturate.
template<class T, class Value>
void store(T* p, Pair<Value> v)
{
    if constexpr (std::is_same_v<T, Value>) store(p, v.low), store(p + 8, v.high);
    else if constexpr (sizeof(T) == 2) store(p, packed<T>(v.low, v.high));
    else storePacked(p, packed<int16_t>(v.low, v.high));
}

// Sixteen values, each half changed by the same function: for formulas that need integers on their way.
template<class Values, class Function>
auto halfByHalf(const Values& v, const Function& f)
{
    return Pair<Element<decltype(f(v.low))>>{f(v.low), f(v.high)};
}

// Sixteen integers of 16 bits, which wrap. A formula for `Wide` runs on them, too.
struct Words
{
    Register<uint16_t> bits;

    Words() = default;
    Words(Register<uint16_t> bits) : bits(bits) {}
    Words(Register<int16_t> values) : bits(Register<uint16_t>(values)) {}
    Words(int each) : bits(filled(uint16_t(each))) {}

    Register<int16_t> values() const { return Register<int16_t>(bits); }

    friend Words operator+(Words a, Words b) { return a.bits + b.bits; }
    friend Words operator-(Words a, Words b) { return a.bits - b.bits; }
    friend Words operator*(Words a, Words b) { return a.bits * b.bits; }
    friend Words fma(Words a, Words b, Words c) { return a * b + c; }
};

inline void store(int16_t* p, Words v) { store(p, v.values()); }
inline void store(uint8_t* p, Words v) { storePacked(p, v.values()); }

// What a formula calls to read the element at its place in a row: one, or sixteen from there on.
struct One
{
    ptrdiff_t x;
    template<class T>
    float operator()(const T* row) const
    {
        return row[x];
    }
};
struct SixteenFrom
{
    ptrdiff_t x;
    template<class T>
    Wide operator()(const T* row) const
    {
        return sixteen(row + x);
    }
};

// out[x] = value(at) for x in [from, to), where at(row) is row[x]. No byte is touched that these outputs don't need,
// unless the formula takes a `SixteenFrom` alone: it then reads sixteen elements of a shorter row as well. `out` may be
// a row that `value` reads, at x or further on: the last sixteen outputs, which overlap those before them, are computed
// first and stored last. Without `flatten`, GCC calls long sums: they take two to four times as long.
template<class T, class Value>
[[gnu::flatten]] void computeRow(T* out, ptrdiff_t from, ptrdiff_t to, const Value& formula)
{
    const Value value = formula; // no store can change what a copy reads: else short sums take a tenth longer
    if (to - from < 16) {
        if constexpr (std::is_invocable_v<Value, One>) {
            for (ptrdiff_t x = from; x < to; ++x) {
                oneByOne();
                store(out + x, value(One{x}));
            }
        } else {
            T few[16];
            store(few, value(SixteenFrom{from}));
            std::copy_n(few, to - from, out + from);
        }
        return;
    }
    const auto last = value(SixteenFrom{to - 16});
    for (ptrdiff_t x = from; x < to - 16; x += 16) store(out + x, value(SixteenFrom{x}));
    store(out + to - 16, last);
}

} // namespace qor
