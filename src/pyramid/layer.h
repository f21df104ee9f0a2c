// The state of a layer, down or up. It begins at the caller's address with a header; the taps follow, and all the rest
// is room for the rows of a run. The reported sizes are far larger than these need, but for the smallest regions.
#pragma once

#include "frame/checks.h"
#include "frame/registers.h"

namespace qor::pyramid {

// Hands out memory piece by piece, like a `Workspace` that knows its end. Take all pieces, then ask whether it
// `suffices`, and only then touch them. The answer does not depend on the address.
class Room
{
public:
    static constexpr int alignment = 32;

    // `bytes` count from the first aligned address on.
    Room(void* from, int64_t bytes) : first(Workspace(from).rest<char>(alignment)), capacity(bytes) {}

    template<class T, int multiple = alignof(T)>
    T* take(Bytes count)
    {
        const Bytes start = roundedUp(used, multiple);
        used = start + count * ptrdiff_t(sizeof(T));
        return suffices() ? reinterpret_cast<T*>(first + ptrdiff_t(start)) : nullptr;
    }
    bool suffices() const { return used <= capacity; }

private:
    char* first;
    Bytes capacity, used = 0;
};

struct [[gnu::packed]] LayerHeader
{
    int64_t bytes; // of the whole state, as reported
    int32_t kernelSize;
    float rate;
    bool isPlainBinomial; // the caller's own taps were 1 4 6 4 1
};

struct Layer : LayerHeader
{
    float* taps;    // normalised and symmetric; whole numbers for integer images
    int16_t* words; // for integer images: the same taps, and a 0 behind them

    explicit Layer(void* state) : LayerHeader(valueAt<LayerHeader>(state))
    {
        Workspace memory(static_cast<char*>(state) + sizeof(LayerHeader));
        taps = memory.take<float>(kernelSize);
        words = memory.take<int16_t>(kernelSize + 1);
    }

    ptrdiff_t radius() const { return kernelSize / 2; }

    Room room() const
    {
        int16_t* end = words + kernelSize + 1;
        const int64_t before = sizeof(LayerHeader) + ((char*)end - (char*)taps) + Room::alignment - 1;
        return {end, bytes - before};
    }
};

// An image with a side no longer than the kernel.
template<class Size>
bool isSmall(const Size& size, ptrdiff_t kernelSize)
{
    return std::min(size.width, size.height) <= kernelSize;
}

// What runs check before they hold the destination's size against the source's.
template<class T>
QorResult checkRun(const Image<const T>& src, const Image<T>& dst, void* state)
{
    if (!src.first || !dst.first || !state) return qorResultNullPointer;
    if (isEmpty(src)) return qorResultBadSize;
    if (const QorResult fault = checkSteps(src, dst)) return fault;
    const float rate = valueAt<LayerHeader>(state).rate;
    return rate > 1 && rate <= 10 ? qorResultOk : qorResultBadArgument;
}

} // namespace qor::pyramid
