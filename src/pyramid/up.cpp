// A layer up interpolates along rows and then down columns, with the weights of spread.h. Along a row every value has
// weights of its own: they stand in tables that are made once a call. The samples of eight neighbouring values lie
// within a register, so a term is one load and one permutation. Down the columns a weight serves a whole row.

#include "frame/entry.h"
#include "frame/rounding.h"
#include "pyramid/double.h"
#include "pyramid/levels.h"
#include "pyramid/weighing.h"
#include "qorcv/pyramid.h"

namespace qor::pyramid {
namespace {

// ---- The two passes

template<class T, int channels, class Sums>
class Interpolation
{
    using Value = typename Sums::Value;
    using RowWeight = typename Sums::RowWeight;
    using ColumnWeight = typename Sums::ColumnWeight;
    using Weights = typename Sums::Weights;

    // Eight values of a destination row. Value i has its first sample at `start + places[i]` in the line.
    struct Block
    {
        ptrdiff_t start;
        uint8_t places[8];
        float inverses[8];
    };

public:
    Interpolation(const Image<const T>& src, const Image<T>& dst, const Layer& layer, Room& room)
        : layer(layer), terms(mostTerms(layer)), blockCount((dst.values() + 7) / 8),
          linePixels(layer.radius() + src.width + terms),
          weights(room.take<RowWeight, Room::alignment>(Bytes(8) * blockCount * terms)),
          widened(room, std::min(terms, src.height), dst.values()), blocks(room.take<Block>(blockCount)),
          window(room.take<const Value*>(terms)), columnWeights(room.take<ColumnWeight>(terms)),
          line(room.take<float>(linePixels * channels + 7)),
          fractions(room.take<float>(Sums::needsFractions ? linePixels * channels + 7 : 0))
    {
    }

    void run(const Image<const T>& src, const Image<T>& dst) const
    {
        makeTables(src.width, dst.values());
        widened.clear();
        auto widen = [&](ptrdiff_t y, Value* out) {
            copyLine<channels>(src, y, layer.radius(), terms, line);
            withLength<2, 3>(terms, [&](auto fixed) { alongLine<fixed>(out); });
        };

        const Output output(dst);
        Spread spread(layer);
        for (ptrdiff_t y = 0; y < dst.height; ++y) {
            const Reach reach =
                spread.reach<Weights>(y, [&](ptrdiff_t i, Term term) { columnWeights[i] = Sums::columnWeight(term); });
            for (ptrdiff_t i = 0; i < reach.count; ++i)
                window[i] = widened.row(mirrored(reach.first + i, src.height), widen);
            withLength<2, 3>(reach.count, [&](auto fixed) {
                // A function, since its type carries a fixed count into formulas that lie behind a call.
                auto count = [fixed, any = reach.count] { return fixed ? fixed : any; };
                Sums::combine(downColumns<fixed>(window), held<fixed>(columnWeights), count, reach.inverse(Sums::unit),
                              dst.row(y), dst.values(), output);
            });
        }
    }

private:
    const Layer& layer;
    ptrdiff_t terms, blockCount, linePixels;
    RowWeight* weights; // for each block, a register for each term; 0 where a value has fewer
    RecentRows<Value> widened;
    Block* blocks;
    const Value** window;
    ColumnWeight* columnWeights;
    float* line;      // a source row with its mirrored ends; a register can be read at each value
    float* fractions; // of the samples in the line

    void makeTables(ptrdiff_t srcWidth, ptrdiff_t dstValues) const
    {
        Spread spread(layer);
        if constexpr (Sums::needsFractions)
            for (ptrdiff_t i = 0; i < linePixels; ++i)
                std::fill_n(fractions + i * channels, channels, spread.landing(i - layer.radius()).fraction);

        std::fill_n(weights, 8 * blockCount * terms, 0);
        for (ptrdiff_t b = 0; b < blockCount; ++b) {
            Block& block = blocks[b];
            ptrdiff_t firsts[8];
            for (int lane = 0; lane < 8; ++lane) {
                const ptrdiff_t value = std::min(8 * b + lane, dstValues - 1);
                const Reach reach = spread.reach<Weights>(value / channels, [&](ptrdiff_t i, Term term) {
                    weights[(b * terms + i) * 8 + lane] = Sums::rowWeight(term);
                });
                const ptrdiff_t first = std::min(reach.first, srcWidth); // far out, floats may go astray
                firsts[lane] = (layer.radius() + first) * channels + value % channels;
                block.inverses[lane] = reach.inverse(Sums::unit);
            }
            block.start = *std::min_element(firsts, firsts + 8);
            for (int lane = 0; lane < 8; ++lane) block.places[lane] = uint8_t(firsts[lane] - block.start);
        }
    }

    template<int fixed>
    void alongLine(Value* out) const
    {
        const Interpolation self = *this; // a copy that no store can change: else 16-bit colour takes 4 % longer
        const ptrdiff_t count = fixed ? fixed : terms;
        for (ptrdiff_t b = 0; b < self.blockCount; ++b) {
            const Block& block = self.blocks[b];
            const Ints places = loadAs<int32_t>(block.places);
            Register<Value> sum{};
            for (ptrdiff_t i = 0; i < count; ++i) {
                auto term = [&](const float* from) {
                    return permuted(load(from + block.start + i * channels), places);
                };
                sum = Sums::addTerm(sum, load(self.weights + (b * count + i) * 8), term(self.line),
                                    Sums::needsFractions ? term(self.fractions) : Floats{});
            }
            store(out + 8 * b, Sums::divided(sum, load(block.inverses)));
        }
    }
};

// ---- Runs

// A source that overlaps the destination is first copied into the state.
template<class Way, class T>
QorResult enlarge(Image<const T> src, const Image<T>& dst, const Layer& layer)
{
    Room room = layer.room();
    const Way way(src, dst, layer, room);
    if (!room.suffices()) return qorResultBadSize;
    if (overlap(src, dst)) {
        T* const copy = room.take<T>(Bytes(src.values()) * src.height);
        if (!room.suffices()) return qorResultBadSize;
        for (ptrdiff_t y = 0; y < src.height; ++y) std::copy_n(src.row(y), src.values(), copy + y * src.values());
        src.first = copy;
        src.step = src.values() * sizeof(T);
    }
    runQuietly([&] { way.run(src, dst); });
    return qorResultOk;
}

template<class T, int channels, class Size = QoriRegionSize>
QorResult layerUp(const T* source, IntOf<Size> srcStep, Size srcSize, T* destination, IntOf<Size> dstStep, Size dstSize,
                  QoriPyramidLayerUpState* state)
{
    const Image<const T> src = imageOf<channels>(source, srcStep, srcSize);
    const Image<T> dst = imageOf<channels>(destination, dstStep, dstSize);
    if (const QorResult fault = checkRun(src, dst, state)) return fault;
    const Layer layer(state);
    if (!isFiner(dst, src, layer.rate)) return qorResultBadSize;

    if constexpr (sizeof(T) == 1 || (sizeof(T) == 4 && channels == 1))
        if (canDouble(src, dst, layer)) return enlarge<Doubling<T, channels>>(src, dst, layer);
    if constexpr (sizeof(T) == 1) {
        if (isWhole(layer.rate)) return enlarge<Interpolation<T, channels, ByteSums<channels, false>>>(src, dst, layer);
        return enlarge<Interpolation<T, channels, ByteSums<channels, true>>>(src, dst, layer);
    } else {
        using Weights = std::conditional_t<std::is_same_v<Size, QoriRegionSizeL>, ByShares, BySlope>;
        return enlarge<Interpolation<T, channels, FloatSums<T, Weights>>>(src, dst, layer);
    }
}

} // namespace

ENTRY(qoriPyramidLayerUp_8u_C1R, layerUp<uint8_t, 1>)
ENTRY(qoriPyramidLayerUp_8u_C3R, layerUp<uint8_t, 3>)
ENTRY(qoriPyramidLayerUp_16u_C1R, layerUp<uint16_t, 1>)
ENTRY(qoriPyramidLayerUp_16u_C3R, layerUp<uint16_t, 3>)
ENTRY(qoriPyramidLayerUp_32f_C1R, layerUp<float, 1>)
ENTRY(qoriPyramidLayerUp_32f_C3R, layerUp<float, 3>)
ENTRY(qoriPyramidLayerUp_32f_C1R_L, layerUp<float, 1, QoriRegionSizeL>)

} // namespace qor::pyramid
