// Sums and maxima over the selected pixels of a region.
#pragma once

#include "frame/shuffles.h"
#include "stats/pixels.h"

#include <functional>

namespace qor::stats {

// ---- Sums of integers are exact, so their order is free.

// Holds the sum of the squares of any region.
__extension__ typedef unsigned __int128 Exact;

// A plain conversion would need the compiler's runtime library.
inline double toDouble(Exact sum) { return double(uint64_t(sum >> 64)) * 0x1p64 + double(uint64_t(sum)); }

// Sums of 32 bits, which hold so many steps, and their total.
class ExactSum
{
public:
    static constexpr int64_t stepsHeld = 16384;

    void widen()
    {
        const auto pairs = Register<uint64_t>(narrow);
        for (const uint64_t sum : elements((pairs & UINT32_MAX) + (pairs >> 32))) wide += sum;
        narrow = Sums{};
    }
    Exact total()
    {
        widen();
        return wide;
    }

protected:
    using Sums = Register<uint32_t>;
    void addSums(Sums sums) { narrow += sums; }

private:
    Sums narrow{};
    Exact wide = 0;
};

template<class T>
struct Sum : ExactSum
{
    void add(Register<T> v) { addSums((Sums(v) & UINT16_MAX) + (Sums(v) >> 16)); }
};

template<>
class Sum<uint8_t>
{
public:
    void add(Register<uint8_t> v) { sums += sumsOfEight(v); }
    void widen() {} // sums of 64 bits hold any region
    Exact total() const
    {
        Exact total = 0;
        for (const uint64_t sum : elements(sums)) total += sum;
        return total;
    }

private:
    Register<uint64_t> sums{};
};

template<class T>
struct Squares;

template<>
struct Squares<uint8_t> : ExactSum
{
    void add(Register<uint8_t> v)
    {
        const auto [even, odd] = evenAndOdd(v);
        addSums(Sums(pairProducts(even, even) + pairProducts(odd, odd)));
    }
};

template<>
struct Squares<uint16_t>
{
    Sum<uint16_t> low, high; // the halves of the squares

    void add(Register<uint16_t> v)
    {
        low.add(v * v);
        high.add(highProduct(v, v));
    }
    void widen()
    {
        low.widen();
        high.widen();
    }
    Exact total() { return low.total() + (high.total() << 16); }
};

template<class T>
class Highest
{
public:
    void add(Register<T> v) { highest = larger(highest, v); }
    void widen() {}
    T total() const { return std::ranges::max(elements(highest)); }

private:
    Register<T> highest{};
};

// ---- The order of float additions is part of the result. Eight lanes collect a row's groups of eight pixels, and a
// ---- single sum the pixels left over; both are added up in double precision.

// Which lanes meet when they are joined two by two.
struct Joining
{
    std::array<int, 4> sums;
    std::array<int, 8> highest;
};
constexpr Joining ofOne{{0, 2, 1, 3}, {0, 4, 2, 6, 1, 5, 3, 7}};
constexpr Joining ofDifference{{0, 1, 2, 3}, {0, 1, 4, 5, 2, 3, 6, 7}};
constexpr Joining ofReference{{0, 1, 2, 3}, {1, 0, 5, 4, 3, 2, 7, 6}};

template<class V, size_t n, class Join>
V joined(const std::array<V, n>& lanes, const std::array<int, n>& order, Join join)
{
    std::array<V, n> values;
    for (size_t i = 0; i < n; ++i) values[i] = lanes[order[i]];
    for (size_t left = n / 2; left; left /= 2)
        for (size_t i = 0; i < left; ++i) values[i] = join(values[2 * i], values[2 * i + 1]);
    return values[0];
}

// The pixels of a channel of interest lie in lanes of their own order.
template<int channels>
Floats asLanes(Floats pixels)
{
    return channels == 1 ? pixels : permuted(pixels, Ints{0, 3, 6, 1, 4, 7, 2, 5});
}

template<int channels>
class DoubleSum
{
public:
    void add(Floats pixels)
    {
        const auto [low, high] = widened<double>(asLanes<channels>(pixels));
        sums = low + (high + sums);
    }
    void add(float sumOfRest) { rest += sumOfRest; }
    double total(const Joining& order) const { return joined(elements(sums), order.sums, std::plus()) + rest; }

private:
    Doubles sums{};
    double rest = 0;
};

// How values enter a sum: two groups of eight together, or one value in each lane after the other.
struct Added
{
    static void pair(Floats& sum, Floats&, Floats a, Floats b) { sum += a + b; }
    static auto next(auto sum, auto x) { return sum + x; }
    static float rest(float sum, float x) { return next(sum, x); }
};
struct Squared
{
    static void pair(Floats& sum, Floats&, Floats a, Floats b) { sum += fma(a, a, b * b); }
    static auto next(auto sum, auto x) { return fma(x, x, sum); }
    static float rest(float sum, float x) { return next(sum, x); }
};
struct SquaredRestRounded : Squared
{
    static float rest(float sum, float x) { return sum + x * x; }
};
struct SquaredApart : Squared
{
    static void pair(Floats& sum, Floats& second, Floats a, Floats b)
    {
        sum = next(sum, a);
        second = next(second, b);
    }
};

template<class Rule, int channels>
class RowSums
{
public:
    void addPair(Floats a, Floats b) { Rule::pair(lanes, secondLanes, a, b); }
    void add(Floats c) { lanes = Rule::next(lanes, c); }
    void add(float x) { rest = Rule::rest(rest, x); }
    void endRow()
    {
        sums.add(lanes + secondLanes);
        sums.add(rest);
        lanes = secondLanes = Floats{};
        rest = 0;
    }
    double total(const Joining& order) const { return sums.total(order); }

private:
    DoubleSum<channels> sums;
    Floats lanes{}, secondLanes{};
    float rest = 0;
};

// Lanes that run on across rows, until they have collected 480 groups.
template<int channels>
class RunningSum
{
public:
    void addPair(Floats a, Floats b)
    {
        lanes = (lanes + a) + b;
        if (groups >= 480) flush();
        groups += 2;
    }
    void add(Floats c)
    {
        lanes += c;
        ++groups;
    }
    void add(float x) { rest += x; }
    void endRow()
    {
        sums.add(rest);
        rest = 0;
    }
    double total(const Joining& order)
    {
        flush();
        return sums.total(order);
    }

private:
    void flush()
    {
        sums.add(lanes);
        lanes = Floats{};
        groups = 0;
    }

    DoubleSum<channels> sums;
    Floats lanes{};
    float rest = 0;
    ptrdiff_t groups = 0;
};

// A NaN takes the place of what it meets, and the next value that of the NaN.
template<int channels>
class HighestFloat
{
public:
    void addPair(Floats a, Floats b)
    {
        add(a);
        add(b);
    }
    void add(Floats c) { lanes = larger(lanes, c); }
    void add(float x) { rest = larger(rest, x); }
    void endRow() {}
    double total(const Joining& order) const
    {
        const auto values = elements(asLanes<channels>(lanes));
        return larger(joined(values, order.highest, larger<float>), rest);
    }

private:
    Floats lanes{};
    float rest = 0;
};

// ---- The walk over the region

template<class T, class OfFloats, class OfIntegers>
using TotalOf = std::conditional_t<isFloat<T>, OfFloats, OfIntegers>;

// What is summed: a value formed from the pixels of one image or of two, `at(0)` and `at(1)`.
template<class Total, class Value>
struct Term
{
    Value value;
    Total sum{};

    double total(const Joining& order)
    {
        if constexpr (requires { sum.total(order); }) return sum.total(order);
        else return toDouble(sum.total());
    }
};
template<class Total, class Value>
Term<Total, Value> term(const Value& value)
{
    return {value};
}

template<class T, int images, int channels, bool masked, class... Terms>
int64_t addExactly(const Area<T, images, channels, masked>& area, Terms&... terms)
{
    int64_t selected = 0, steps = 0;
    auto add = [&](const auto& pixels) {
        (terms.sum.add(pixels.keepSelected(terms.value(pixels))), ...);
        selected += pixels.countSelected();
        if (++steps % ExactSum::stepsHeld == 0) [[unlikely]]
            (terms.sum.widen(), ...);
    };
    for (ptrdiff_t y = 0; y < area.height; ++y) {
        const auto row = area.row(y);
        ptrdiff_t x = 0;
#pragma GCC unroll 2 // else differences of bytes take a quarter longer
        for (; x + perRegister<T> <= area.width; x += perRegister<T>) add(row.from(x));
        const ptrdiff_t left = area.width - x;
        if (left > 0 && x > 0) add(row.upTo(area.width, left));
        else if (left > 0) add(row.from(0, left));
    }
    return selected;
}

// How many of the pixels behind the last whole group make one more, if there are as many; the others go one by one.
enum class LastGroup { none, ofFour, ofAll };

template<LastGroup lastGroup, int images, int channels, bool masked, class... Terms>
int64_t addInOrder(const Area<float, images, channels, masked>& area, Terms&... terms)
{
    int64_t selected = 0;
    auto add = [&](const auto& pixels) { (terms.sum.add(pixels.keepSelected(terms.value(pixels))), ...); };
    for (ptrdiff_t y = 0; y < area.height; ++y) {
        const auto row = area.row(y);
        ptrdiff_t x = 0;
#pragma GCC unroll 2 // else squares take a twentieth longer
        for (; x + 16 <= area.width; x += 16) {
            const auto a = row.from(x), b = row.from(x + 8);
            (terms.sum.addPair(a.keepSelected(terms.value(a)), b.keepSelected(terms.value(b))), ...);
        }
        if (x + 8 <= area.width) {
            add(row.from(x));
            x += 8;
        }
        const ptrdiff_t left = area.width - x, last = lastGroup == LastGroup::ofAll ? left : left / 4 * 4;
        if (lastGroup != LastGroup::none && last) {
            add(row.from(x, last));
            x += last;
        }
        for (; x < area.width; ++x)
            if (row.selects(x)) (terms.sum.add(terms.value(row.one(x))), ...);
        (terms.sum.endRow(), ...);
        selected += row.countSelected(area.width);
    }
    return selected;
}

// Sums the terms and returns the number of selected pixels.
template<LastGroup lastGroup, class T, int images, int channels, bool masked, class... Terms>
int64_t addUp(const Area<T, images, channels, masked>& area, Terms&... terms)
{
    if constexpr (isFloat<T>) return addInOrder<lastGroup>(area, terms...);
    else return addExactly(area, terms...);
}

} // namespace qor::stats
