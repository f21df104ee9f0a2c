// One pass at a time, along rows and down columns.

#include <qorcv.h>

#include "support/bench.h"

namespace {

// A kernel of n taps is the first n of these: 1 4 6 for three, 1 4 6 4 1 for five. The sums are
// 11, 16 and 31 for three, five and nine taps.
constexpr int weights[] = {1, 4, 6, 4, 1, 4, 6, 4, 1};

// The row pass reads a picture by pointer and step but writes through a list of row pointers. The
// list, the kernel and the buffer are made ahead of the timed calls. Src decides the type of the
// kernel and, together with channels, the arguments of the call.
template<class Src, class Dst, int channels, class Filter>
void measureRows(const std::string& name, Filter filter)
{
    for (const int taps : {3, 5, 9})
        bench::measure<Src, Dst>("rows " + name + ", " + std::to_string(taps) + " taps",
                                 [=](auto src, auto dst) {
                                     using Tap = std::conditional_t<std::is_same_v<Src, uint8_t>, int16_t, Src>;
                                     // One pointer per output row. The closure copies this list,
                                     // not the pixels, so the runs write to dst itself.
                                     std::vector<Dst*> rows;
                                     for (int y = 0; y < dst.size.height; ++y) rows.push_back(dst.row(y));
                                     // The weights are converted from int to Tap: int16_t for
                                     // uint8_t pixels, otherwise the pixel type itself.
                                     return [=, kernel = std::vector<Tap>(weights, weights + taps),
                                             buffer = std::vector<uint8_t>(4096)]() mutable {
                                         // The border value for three channels goes in as a
                                         // pointer to these zeros; one channel takes a plain
                                         // number.
                                         const Src values[3] = {};
                                         // The pack is empty for float, whose functions take no
                                         // divisor; for integers it puts 16 between the border
                                         // value and the buffer.
                                         auto run = [&](auto value, auto... divisor) {
                                             return filter(src.data, src.step, rows.data(), src.size, kernel.data(),
                                                           taps, taps / 2, qoriEdgeReplicate, value, divisor...,
                                                           buffer.data());
                                         };
                                         // This has to be if constexpr: a filter accepts one of
                                         // the four argument lists, and the other calls would not
                                         // compile with it.
                                         if constexpr (std::is_same_v<Src, float> && channels == 1) return run(0.0f);
                                         else if constexpr (std::is_same_v<Src, float>) return run(values);
                                         else if constexpr (channels == 1) return run(Src(0), 16);
                                         else return run(values, 16);
                                     };
                                 },
                                 {.channels = channels});
}

// The column pass turns the layout round: it reads through row pointers and writes by pointer and
// step. It takes no border arguments, so the list of rows has to supply what the kernel reaches
// beyond the output.
template<class Src, class Dst, class Filter>
void measureColumns(const std::string& name, Filter filter)
{
    for (const int taps : {3, 5, 9})
        bench::measure<Src, Dst>("columns " + name + ", " + std::to_string(taps) + " taps", [=](auto src, auto dst) {
            std::vector<const Src*> rows;
            // An output of n rows under t taps spans n + t - 1 source rows: 10 rows with 5 taps
            // take 14.
            for (int y = 0; y < dst.size.height + taps - 1; ++y) rows.push_back(src.row(y));
            return [=, kernel = std::vector<Src>(weights, weights + taps),
                    buffer = std::vector<uint8_t>(65536)]() mutable {
                auto run = [&](auto... divisor) {
                    return filter(rows.data(), dst.data, dst.step, dst.size, kernel.data(), taps, divisor...,
                                  buffer.data());
                };
                // As for the rows, the divisor is left out for float at compile time, because the
                // signatures differ.
                if constexpr (std::is_same_v<Src, float>) return run();
                else return run(16);
            };
        });
}

} // namespace

void bench::cases()
{
    // The pixel types can't be deduced from Filter, so they are spelled out and must match the
    // function's own.
    measureRows<uint8_t, int16_t, 1>("8u16s C1", qoriFilterRowBorderPipeline_8u16s_C1R);
    measureRows<int16_t, int16_t, 1>("16s C1", qoriFilterRowBorderPipeline_16s_C1R);
    measureRows<uint16_t, uint16_t, 1>("16u C1", qoriFilterRowBorderPipeline_16u_C1R);
    measureRows<float, float, 1>("32f C1", qoriFilterRowBorderPipeline_32f_C1R);
    // The types are those of the plain 16s form, so only the name keeps the two results apart.
    measureRows<int16_t, int16_t, 1>("low precision C1", qoriFilterRowBorderPipeline_Low_16s_C1R);
    measureRows<uint8_t, int16_t, 3>("8u16s C3", qoriFilterRowBorderPipeline_8u16s_C3R);
    measureRows<int16_t, int16_t, 3>("16s C3", qoriFilterRowBorderPipeline_16s_C3R);
    measureRows<uint16_t, uint16_t, 3>("16u C3", qoriFilterRowBorderPipeline_16u_C3R);
    measureRows<float, float, 3>("32f C3", qoriFilterRowBorderPipeline_32f_C3R);
    measureRows<int16_t, int16_t, 3>("low precision C3", qoriFilterRowBorderPipeline_Low_16s_C3R);

    measureColumns<int16_t, int16_t>("16s", qoriFilterColumnPipeline_16s_C1R);
    measureColumns<int16_t, uint8_t>("16s8u", qoriFilterColumnPipeline_16s8u_C1R);
    measureColumns<int16_t, int8_t>("16s8s", qoriFilterColumnPipeline_16s8s_C1R);
    measureColumns<uint16_t, uint16_t>("16u", qoriFilterColumnPipeline_16u_C1R);
    measureColumns<float, float>("32f", qoriFilterColumnPipeline_32f_C1R);
    measureColumns<int16_t, int16_t>("low precision", qoriFilterColumnPipeline_Low_16s_C1R);
}
