// The pixels that a measure looks at: one channel of an image or of two, all of them or those that a mask selects. They
// are read a register at a time, in their order in the row.
#pragma once

#include "frame/checks.h"
#include "frame/marks.h"
#include "frame/shuffles.h"

#include <array>
#include <bit>

namespace qor::stats {

template<class T>
constexpr bool isFloat = std::is_same_v<T, float>;

// The usual checks. Some functions look at their sources' steps completely before those of the other images.
template<bool sourcesFirst, class T, size_t n, class... Others>
[[gnu::always_inline]] inline QorResult checkWithSources(const std::array<Image<T>, n>& sources,
                                                         const Image<Others>&... others)
{
    if ((!others.first || ...)) return qorResultNullPointer;
    if (sourcesFirst)
        if (const QorResult fault = checkImages(sources.front(), sources.back())) return fault;
    return checkImages(sources.front(), sources.back(), others...);
}

// The channel of interest, or that of a gray image.
struct OnlyChannel
{
    explicit OnlyChannel(int) {}
    static constexpr ptrdiff_t index = 0;
};
template<class T, int channels>
using Channel = std::conditional_t<channels == 3, ChannelOfThree<T>, OnlyChannel>;

// A row of one image or of two, with its mask.
template<class T, int images, int channels, bool masked>
struct PixelRow
{
    const Channel<T, channels>& channel;
    std::array<const T*, images> first;
    std::array<ptrdiff_t, images> toNext; // bytes to the next row; none behind the last
    const uint8_t* mask;

    // The pixels from x on that fill a register: all of them, or only the first or the last `count`. The others are not
    // selected; behind the first ones they are 0, and their memory need not exist.
    enum class Extent { whole, first, last };
    template<Extent extent>
    struct Group
    {
        static constexpr bool partial = extent == Extent::first;

        const PixelRow& row;
        ptrdiff_t x, count;

        Register<T> operator()(int image) const
        {
            const T* p = row.first[image] + x * channels;
            // The same pixels of the next row are fetched ahead: beyond the caches that doubles the speed.
            if constexpr (!partial && sizeof(T) * channels > 1)
                for (int i = 0; i < channels; i += 2) prefetch(p, row.toNext[image] + 64 * i);
            if constexpr (channels == 1) {
                return partial ? loadFirst(p, count) : load(p);
            } else if constexpr (partial) {
                constexpr ptrdiff_t lanes = perRegister<T>;
                T whole[3 * lanes];
                for (ptrdiff_t i = 0; i < 3 * lanes; i += lanes)
                    store(whole + i, loadFirst(p + i, std::clamp<ptrdiff_t>(3 * count - i, 0, lanes)));
                return row.channel(whole);
            } else {
                return row.channel(p);
            }
        }

        Mask<T> unselected() const
        {
            using Lane = std::make_unsigned_t<Element<Mask<T>>>;
            if constexpr (extent == Extent::last)
                return row.from(x).unselected() | firstLanes<T>(perRegister<T> - count);
            else if constexpr (!masked) return partial ? ~firstLanes<T>(count) : Mask<T>{};
            else if constexpr (partial) return loadAs<Lane>(elements(loadFirst(row.mask + x, count)).data()) == 0;
            else return loadAs<Lane>(row.mask + x) == 0;
        }
        int countSelected() const { return std::popcount(~bitsOf(Register<int8_t>(unselected()))) / int(sizeof(T)); }
        Register<T> keepSelected(Register<T> values) const
        {
            // Floats are chosen: behind an `&` GCC 16 makes no maximum instruction, and norms take twice as long.
            if constexpr (std::is_same_v<T, float>) return unselected() ? Register<T>{} : values;
            else return Register<T>(Mask<T>(values) & ~unselected());
        }
    };

    Group<Extent::whole> from(ptrdiff_t x) const { return {*this, x, perRegister<T>}; }
    Group<Extent::first> from(ptrdiff_t x, ptrdiff_t count) const { return {*this, x, count}; }
    Group<Extent::last> upTo(ptrdiff_t end, ptrdiff_t count) const { return {*this, end - perRegister<T>, count}; }

    bool selects(ptrdiff_t x) const { return !masked || mask[x]; }
    auto one(ptrdiff_t x) const
    {
        return [this, x](int image) { return first[image][x * channels + channel.index]; };
    }
    ptrdiff_t countSelected(ptrdiff_t width) const
    {
        if (!masked) return width;
        ptrdiff_t selected = 0;
        for (ptrdiff_t x = 0; x < width; x += 64) selected += std::popcount(marksAt(mask + x, width - x));
        return selected;
    }
};

// The region to be measured.
template<class T, int count, int channels, bool masked>
struct Area
{
    std::array<Image<const T>, count> images;
    Image<const uint8_t> mask;
    Channel<T, channels> channel;
    ptrdiff_t width = images[0].width, height = images[0].height;

    PixelRow<T, count, channels, masked> row(ptrdiff_t y) const
    {
        PixelRow<T, count, channels, masked> row{channel, {}, {}, masked ? mask.row(y) : nullptr};
        for (int i = 0; i < count; ++i) {
            row.first[i] = images[i].row(y);
            row.toNext[i] = y + 1 < height ? images[i].step : 0;
        }
        return row;
    }
};

} // namespace qor::stats
