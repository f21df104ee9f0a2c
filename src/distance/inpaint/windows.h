// The two ways to look around masked pixels. A sum over neighbours depends on the order of its terms, so it cannot be
// spread over the lanes of a register. Instead each lane takes a masked pixel of its own, and a formula reads the same
// for eight pixels as for one. Both kinds of window offer:
//
//     centre(plane)                     what a plane holds at the pixel
//     cross(plane, beyond)              what it holds beside the pixel; `beyond` where that is outside the picture
//     put(plane, centre, cross)         writes these five
//     isCentral(axis)                   whether both pixels beside it along the axis are inside the picture
//     forNeighbours(visit, planes...)   calls `visit(offset, what each plane holds there...)`, in row order
#pragma once

#include "distance/inpaint/donors.h"
#include "frame/shuffles.h"

namespace qor::distance::inpaint {

// Up to eight pixels of one round whose disks lie inside the picture. Spare lanes repeat the last one.
class WholeWindows
{
public:
    using Int = Ints;
    using Real = Floats;
    static constexpr bool isClipped = false;

    struct Offset
    {
        Int dx, dy;
        float factor;
    };

    // Takes turns from `first` on while they have its rank.
    WholeWindows(const State& state, const Turn* first, const Turn* end) : state(state), pitch(state.pitch())
    {
        for (int lane = 0; lane < 8; ++lane) {
            count += first + count < end && first[count].rank == first->rank;
            places[lane] = first[count - 1].place;
        }
    }
    int pixels() const { return count; }

    bool isCentral(Axis) const { return true; }

    template<class T>
    Register<T> centre(const T* plane) const
    {
        return four(plane, 0)[0];
    }
    template<class T>
    Cross<Register<T>> cross(const T* plane, Register<T>) const
    {
        const auto row = four(plane, -1);
        return {four(plane, -pitch)[0], row[0], row[2], four(plane, pitch)[0]};
    }

    template<class Visit, class... T>
    void forNeighbours(Visit visit, const T*... planes) const
    {
        for (const Neighbour *q = state.disk.data(), *end = q + state.disk.size(); q < end;) {
            const int n = std::min(q->inRow, 4);
            auto visitEach = [&](const auto&... values) {
                for (int i = 0; i < 4; ++i)
                    if (i < n) visit(Offset{filled(q[i].dx), filled(q[i].dy), q[i].factor}, values[i]...);
            };
            visitEach(four(planes, q->dy * pitch + q->dx)...);
            q += n;
        }
    }

    void put(int32_t* plane, Int centre, const Cross<Int>& cross) const
    {
        auto scatter = [&](ptrdiff_t offset, Int v) {
            const auto values = elements(v);
            for (int lane = 0; lane < 8; ++lane) plane[places[lane] + offset] = values[lane];
        };
        scatter(-pitch, cross.above);
        scatter(-1, cross.left);
        scatter(0, centre);
        scatter(1, cross.right);
        scatter(pitch, cross.below);
    }

private:
    // For each pixel the element at an offset from its place, and the three behind that.
    template<class T>
    std::array<Register<T>, 4> four(const T* plane, ptrdiff_t offset) const
    {
        std::array<Register<T>, 4> values;
        for (int i = 0; i < 4; ++i) values[i] = loadHalves(&plane[places[i] + offset], &plane[places[i + 4] + offset]);
        transposeHalves(values.data());
        return values;
    }

    const State& state;
    const ptrdiff_t pitch;
    ptrdiff_t places[8];
    int count = 0;
};

// One pixel near the edge of the picture. Its disk has the reach for a radius.
class ClippedWindow
{
public:
    using Int = int32_t;
    using Real = float;
    static constexpr bool isClipped = true;

    struct Offset
    {
        Int dx, dy;
        float d2; // the square of its length
    };

    ClippedWindow(const State& state, uint32_t place) : reach(state.reach), pitch(state.pitch()), place(place)
    {
        const auto [x, y] = state.positionOf(place);
        room = {y, x, state.box.width - 1 - x, state.box.height - 1 - y};
    }

    bool isCentral(Axis axis) const { return axis == horizontal ? room.left && room.right : room.above && room.below; }

    template<class T>
    T centre(const T* plane) const
    {
        return plane[place];
    }
    template<class T>
    Cross<T> cross(const T* plane, T beyond) const
    {
        const T* const p = plane + place;
        return {room.above ? p[-pitch] : beyond, room.left ? p[-1] : beyond, room.right ? p[1] : beyond,
                room.below ? p[pitch] : beyond};
    }

    template<class Visit, class... T>
    void forNeighbours(Visit visit, const T*... planes) const
    {
        for (int dy = -std::min(reach, room.above); dy <= std::min(reach, room.below); ++dy)
            for (int dx = -std::min(reach, room.left); dx <= std::min(reach, room.right); ++dx)
                if (const float d2 = float(dx * dx + dy * dy); d2 <= float(reach * reach))
                    visit(Offset{dx, dy, d2}, planes[place + dy * pitch + dx]...);
    }

    void put(int32_t* plane, Int centre, const Cross<Int>& cross) const
    {
        int32_t* const p = plane + place;
        *p = centre;
        if (room.above) p[-pitch] = cross.above;
        if (room.left) p[-1] = cross.left;
        if (room.right) p[1] = cross.right;
        if (room.below) p[pitch] = cross.below;
    }

private:
    const int reach;
    const ptrdiff_t pitch, place;
    Cross<int> room; // the pixels between this one and each edge
};

} // namespace qor::distance::inpaint
