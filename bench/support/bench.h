#pragma once

// Measures functions on images: nanoseconds per pixel, and the time against a memcpy that reads and writes as many
// bytes. Both are the best of many runs. A benchmark file defines cases(), with a line for each case:
//
//     void bench::cases()
//     {
//         measure<uint8_t, int16_t>("qoriSomething_8u16s_C1R", [](auto src, auto dst) {
//             return qoriSomething_8u16s_C1R(src.data, src.step, dst.data, dst.step, src.size);
//         });
//     }
//
// The function is given an image for each type: 1920x1080 with one channel, or as in {.channels = 3, .width = 640,
// .height = 480} behind it. Where something must be prepared, it does so and returns the function to be timed:
//
//     [](auto src, auto dst) {
//         return [=, buffer = std::vector<uint8_t>(size)]() mutable { return qoriSomething(..., buffer.data()); };
//     }

#include <algorithm>
#include <chrono>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <limits>
#include <string>
#include <tuple>
#include <vector>

#include <benchmark/benchmark.h>
#include <qorcv/types.h>

namespace bench {

void cases();

struct Format
{
    int channels = 1;
    int width = 1920, height = 1080;
};
constexpr Format small{.width = 64, .height = 48}; // where rows cost more than pixels

// An image; 64 pixels on each side of it are in memory.
template<class T>
struct Picture
{
    T* data;
    int step;
    QoriRegionSize size;
    int channels;

    T* row(int y) const { return reinterpret_cast<T*>(reinterpret_cast<uint8_t*>(data) + ptrdiff_t(y) * step); }
};

// Memory for an image of noise. Its rows, and those of images made after it, start at different offsets in a page:
// rows at the same offset delay each other.
template<class T>
class Noise
{
public:
    explicit Noise(Format format)
        : format(format), step(int((format.width + 2 * margin) * pixelBytes() + 63) / 64 * 64 | 64)
    {
        static int made = 0;
        memory.resize(size_t(step) * (format.height + 2 * margin) + 2 * 4096);
        uint8_t* page = memory.data() + (4096 - uintptr_t(memory.data()) % 4096);
        first = reinterpret_cast<T*>(page + made++ % 4 * 1088 + size_t(step) * margin + margin * pixelBytes());

        uint32_t state = 1;
        for (int y = -margin; y < format.height + margin; ++y)
            for (int x = -margin * format.channels; x < (format.width + margin) * format.channels; ++x)
                picture().row(y)[x] = T((state = state * 1664525 + 1013904223) >> 24);
    }

    Picture<T> picture() const { return {first, step, {format.width, format.height}, format.channels}; }
    size_t bytes() const { return pixelBytes() * format.width * format.height; }

private:
    static constexpr int margin = 64;
    size_t pixelBytes() const { return sizeof(T) * format.channels; }

    Format format;
    int step;
    std::vector<uint8_t> memory;
    T* first;
};

// Seconds that the quickest of the runs took; `more` tells whether there is another. Short work is done so many times a
// run, or reading the clock would count, too.
template<class More, class Work>
double quickest(More more, Work& work, int times = 1)
{
    using Clock = std::chrono::steady_clock;
    double best = std::numeric_limits<double>::max();
    while (more()) {
        const auto start = Clock::now();
        for (int i = 0; i < times; ++i) work();
        best = std::min(best, std::chrono::duration<double>(Clock::now() - start).count() / times);
    }
    return best;
}

inline double copyTime(size_t bytes, int times)
{
    std::vector<uint8_t> from(bytes + 64, 1), to(bytes + 2048);
    auto copy = [&] {
        std::memcpy(to.data() + 1984, from.data(), bytes);
        benchmark::DoNotOptimize(to.data());
        benchmark::ClobberMemory();
    };
    return quickest([runs = 30]() mutable { return runs-- > 0; }, copy, times);
}

template<class Work>
void time(benchmark::State& state, Work work, Format format, size_t bytesMoved)
{
    auto run = [&] {
        if constexpr (std::is_void_v<decltype(work())>) work();
        else if (const QorResult result = work(); result < 0) state.SetLabel("status " + std::to_string(result));
        benchmark::ClobberMemory();
    };
    const int times = 1 + int(100'000 / bytesMoved);
    const double best = quickest([&] { return state.KeepRunning(); }, run, times);
    state.counters["ns/pixel"] = best * 1e9 / format.width / format.height;
    state.counters["memcpys"] = best / copyTime(bytesMoved / 2, times);
}

template<class... Elements, class Work>
void measure(const std::string& name, Work work, Format format = {})
{
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
        std::tuple<Noise<Elements>...> images{Noise<Elements>(format)...};
        std::apply(
            [&](auto&... noise) {
                const size_t bytes = (noise.bytes() + ...);
                if constexpr (std::invocable<decltype(work(noise.picture()...))>)
                    time(state, work(noise.picture()...), format, bytes);
                else
                    time(
                        state, [&] { return work(noise.picture()...); }, format, bytes);
            },
            images);
    })->MinTime(0.1);
}

} // namespace bench
