// Inpainting. The masked pixels are filled from the rim of the mask inward, each with a weighted mean of the known
// pixels in a disk around it; once filled, it is known itself. There are two kinds of weights.
//
// A filled pixel feeds the next ones, so that a last bit can grow into many gray levels: the grouping of every product
// and the order of every sum are part of the result.

#include "distance/inpaint/windows.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/distance.h"

namespace qor::distance::inpaint {
namespace {

// ---- One channel of the pixels in a window: the weighted mean is gathered, and then the value settled

template<class Window>
class Filling
{
public:
    using Int = typename Window::Int;
    using Real = typename Window::Real;

    Filling(const Window& window, int32_t* plane) : plane(plane), cross(window.cross(plane, Int{}))
    {
        // Without a pixel beside to fall back on, even the tiniest weights count, and must not be rivalled.
        weights = hasKnownBeside() ? Real{} + 1e-30f : Real{};
    }

    // The weight of an unknown donor is 0.
    void add(Real weight, Int donor)
    {
        weights += weight;
        values += weight * toFloats(valueOf(donor));
    }

    auto isWeak() const { return weights < 1e-4f; }

    // Weak weights say next to nothing, and the known ones of the four pixels beside decide: they join the sums of a
    // clipped window, and replace that of the values in a whole one. Where nothing is known, the mean is 0.
    Real mean() const
    {
        Real w = weights, sum = values;
        if constexpr (Window::isClipped) {
            for (const Int donor : {cross.above, cross.left, cross.right, cross.below})
                if (isWeak() && isKnown(donor)) w += 1, sum += toFloats(valueOf(donor));
        } else {
            Int known{}, total{};
            for (const Int donor : {cross.above, cross.left, cross.right, cross.below})
                known -= isKnown(donor), total += valueOf(donor);
            const Int isReplaced = isWeak() & hasKnownBeside();
            w = choose(isReplaced, w + 255 * toFloats(known), w);
            sum = choose(isReplaced, 255 * toFloats(total), sum);
        }
        return w > 0 ? sum / w : Real{};
    }

    // Makes the pixel known with this value.
    template<class Gradients>
    void settle(const Window& window, Int value) const
    {
        const Int donor = donorOf(value);
        window.put(plane, metAll<Gradients>(donor, cross), allMet<Gradients>(cross, donor));
    }

private:
    auto hasKnownBeside() const { return isKnown(cross.above | cross.left | cross.right | cross.below); }

    int32_t* plane;
    Cross<Int> cross;
    Real weights, values{};
};

// ---- Weights by distances: a neighbour counts the more, the nearer it is, the more alike its distance is, and the
// closer it lies to the direction in which the distances rise. The channels share the weights.

template<int... channel>
struct ByDistances
{
    using Gradients = SignedGradients;
    static constexpr int planes = sizeof...(channel);

    static constexpr float slopeUnit = 4096;

    // The slope of the distances along an axis, as an integer of 16 bits.
    template<class Real>
    static auto slope(Real before, Real behind, bool isCentral)
    {
        const Real scaled = (behind - before) * (isCentral ? slopeUnit / 2 : slopeUnit);
        return truncated(smaller(larger(scaled, float(INT16_MIN)), float(INT16_MAX)));
    }

    // The mean is shifted by up to the root of 2, by the direction of the neighbours' weighted gradients.
    static int32_t shifted(float mean, float a, float b)
    {
        const float length = float(root(double(a) * a + double(b) * b));
        return std::clamp(int32_t((a + b) / (length + 1e-20) + 0.5 + mean), 0, 255);
    }
    static Ints shifted(Floats mean, Floats a, Floats b)
    {
        const auto means = elements(mean), as = elements(a), bs = elements(b);
        int32_t values[8];
        for (int i = 0; i < 8; ++i) values[i] = shifted(means[i], as[i], bs[i]);
        return load(values);
    }

    template<class Window>
    static void fill(const State& state, const Window& window)
    {
        using Int = typename Window::Int;
        using Real = typename Window::Real;
        const Real own = window.centre(state.distances);
        const Cross<Real> beside = window.cross(state.distances, own);
        const Int slopeX = slope(beside.left, beside.right, window.isCentral(horizontal));
        const Int slopeY = slope(beside.above, beside.below, window.isCentral(vertical));

        auto weigh = [=](const auto& q, Real distance) {
            const Real likeness = 1 / slopeUnit / (1 + magnitude(distance - own));
            const Real alignment = larger(toFloats(magnitude(slopeX * q.dx + slopeY * q.dy)), 2.5e-25f);
            if constexpr (Window::isClipped) return likeness / (root(q.d2) * q.d2) * alignment;
            else return likeness * q.factor * alignment;
        };

        Filling<Window> fillings[] = {{window, state.donorsOf(channel)}...};
        Real a[planes] = {}, b[planes] = {}; // the weighted gradients, each times the offset along its axis
        auto add = [&](const auto& q, Real distance, auto... donors) {
            const Real weight = isKnown((donors & ...)) ? weigh(q, distance) : Real{};
            (fillings[channel].add(weight, donors), ...);
            ((a[channel] += weight * toFloats(gradientOf<horizontal>(donors) * q.dx)), ...);
            ((b[channel] += weight * toFloats(gradientOf<vertical>(donors) * q.dy)), ...);
        };
        window.forNeighbours(add, state.distances, state.donorsOf(channel)...);

        for (int c = 0; c < planes; ++c) {
            const auto isWeak = fillings[c].isWeak();
            const Int value = shifted(fillings[c].mean(), isWeak ? Real{} : a[c], isWeak ? Real{} : b[c]);
            fillings[c].template settle<Gradients>(window, value);
        }
    }
};

// ---- Weights by level lines: a neighbour counts the more, the nearer it is, and the closer the step from it runs to
// its own level line. Each channel is a picture of its own.

struct ByLevelLines
{
    using Gradients = AbsoluteGradients;
    static constexpr int planes = 1;

    template<class Window>
    static void fill(const State& state, const Window& window)
    {
        using Int = typename Window::Int;
        using Real = typename Window::Real;
        auto weigh = [](const auto& q, Int donor) {
            const Real h = toFloats(gradientOf<horizontal>(donor)), v = toFloats(gradientOf<vertical>(donor));
            const Real across = magnitude(h * toFloats(q.dy) - v * toFloats(q.dx)), g2 = h * h + v * v;
            // Stands for the quotient where `across` is 0, as it is for all unknown donors.
            const Real least = isKnown(donor) ? Real{} + 1e-6f : Real{};
            if constexpr (Window::isClipped)
                return (across != 0 ? across / root(q.d2 * g2) : least) * (1 / fma(q.d2, q.d2, 1.0f));
            else return larger(across / root(g2), least) * q.factor; // all other quotients are larger; 0 / 0 is not
        };

        Filling<Window> filling(window, state.donors);
        auto add = [&](const auto& q, Int donor) { filling.add(weigh(q, donor), donor); };
        window.forNeighbours(add, state.donors);
        filling.template settle<Gradients>(window, truncated(filling.mean() + 0.5f));
    }
};

// ---- A run

// Fills as many channels as the weights have planes, from the first on. `picture` is the box.
template<class Weights, int channels>
void fillAll(const State& state, const Image<uint8_t> picture)
{
    makeDonors<typename Weights::Gradients, Weights::planes, channels>(state, picture);

    for (const Turn *turn = state.turns, *end = turn + state.count; turn < end;) {
        const Turn* next = turn + 1;
        if (turn->isClipped()) {
            Weights::fill(state, ClippedWindow(state, turn->place));
        } else {
            const WholeWindows windows(state, turn, end);
            Weights::fill(state, windows);
            next = turn + windows.pixels();
        }
        for (; turn < next; ++turn) {
            const auto [x, y] = state.positionOf(turn->place);
            for (int c = 0; c < Weights::planes; ++c)
                picture.row(y)[channels * x + c] = uint8_t(valueOf(state.donorsOf(c)[turn->place]));
        }
    }
}

template<int channels>
void fillBox(const State& state, Image<uint8_t> picture)
{
    if (state.guide == byDistances)
        fillAll<std::conditional_t<channels == 1, ByDistances<0>, ByDistances<0, 1, 2>>, channels>(state, picture);
    else
        for (int c = 0; c < channels; ++c, ++picture.first) fillAll<ByLevelLines, channels>(state, picture);
}

template<int channels>
QorResult run(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
              QoriInpaintState* block, uint8_t* buffer)
{
    if (!src || !dst || !block) return qorResultNullPointer;
    const State& state = *stateIn(block);
    if (roi.width != state.roi.width || roi.height != state.roi.height) return qorResultBadSize;
    const auto from = imageOf<channels>(src, srcStep, roi);
    const auto to = imageOf<channels>(dst, dstStep, roi);
    if (const QorResult fault = checkSteps(from, to)) return fault;
    if (state.count > 0 && !buffer) return qorResultNullPointer;
    if (channels > state.channels) return qorResultSpecMismatch;

    if (src != dst)
        for (ptrdiff_t y = 0; y < to.height; ++y) std::copy_n(from.row(y), to.values(), to.row(y));
    if (state.count == 0) return qorResultOk;

    runQuietly([&] { fillBox<channels>(state, state.boxOf(to)); }); // unknown neighbours divide 0 by 0
    return qorResultOk;
}

} // namespace

ENTRY(qoriInpaint_8u_C1R, run<1>)
ENTRY(qoriInpaint_8u_C3R, run<3>)

} // namespace qor::distance::inpaint
