/*
 * Compares the library's background subtraction with a slow model of one pixel that works through
 * the same float arithmetic step by step. State owns the buffer in which the library keeps what it
 * has learnt; PlainPixel keeps the same knowledge for a single pixel in plain fields. Both get the
 * same colours at the same rate, and then the marks and the background picture must agree byte for
 * byte. Each result rests on the frames before it, so both sides must see every frame once and in
 * the same order. Further tests fix thresholds, a total weight of zero, and the order of the
 * argument checks.
 */
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <qorcv/stats.h>

#include <numeric>

using namespace kit;

namespace {

// A state may be made for fewer components than numGaussians says here: those for 2 and 3 below
// are accepted with this model.
const QoriBackgroundMixtureModel example{.frameWindow = 50,
                                         .numGaussians = 5,
                                         .initialVariance = 15,
                                         .minVariance = 4,
                                         .maxVariance = 75,
                                         .backgroundMatchFactor = 16,
                                         .backgroundWeightShare = 0.75f,
                                         .updateMatchFactor = 9,
                                         .weightDecay = 0,
                                         .shadowMaskValue = 127,
                                         .detectShadows = 1,
                                         .shadowBrightnessMin = 0.5f};

struct Component
{
    float weight, mean[3], variance;
};

// What the model does with one pixel, step by step.
struct PlainPixel
{
    // Only the first `count` are in use, kept by falling weight as new and matched ones move
    // forward. A component whose weight has decayed stays in the list with weight 0.
    Component components[5];
    int count = 0;

    // The order of rounding matters: the middle product is rounded first, then each of the others
    // is fused in. Another order can change the last bit and tip a comparison with a threshold.
    static float product(const float* x, const float* y)
    {
        return std::fma(x[2], y[2], std::fma(x[0], y[0], x[1] * y[1]));
    }

    // Returns the mark of the pixel, 0 for background, the shadow value or 255, and updates the
    // components on the way.
    int learn(const float* colour, const QoriBackgroundMixtureModel& model, double learningRate)
    {
        const float rate = float(learningRate), keep = 1 - rate, pruning = float(model.weightDecay * learningRate);
        // A model given later may allow fewer components; those at the end are then dropped.
        count = std::min(count, model.numGaussians);
        int remaining = count;
        float total = 0;
        bool background = false, matched = false;
        // Each pruned component lowers `remaining`, so the last one is not visited in this pass
        // and keeps its old weight.
        for (int k = 0; k < remaining; ++k) {
            Component& c = components[k];
            float weight = std::fma(c.weight, keep, -pruning);
            if (!matched) {
                float away[3];
                for (int i = 0; i < 3; ++i) away[i] = c.mean[i] - colour[i];
                const float distance = product(away, away);
                // `total` holds the weights in front of this component only. Being background and
                // being matched are separate: at variance 15 the limits are 240 and 135, so a gray
                // 8 away (3 * 64 = 192) is background but still gets a component of its own.
                if (total < model.backgroundWeightShare && distance < model.backgroundMatchFactor * c.variance)
                    background = true;
                if (distance < model.updateMatchFactor * c.variance) {
                    matched = true;
                    weight += rate;
                    // With a rate of 0 a component of weight 0 can match, and 0 / 0 would turn its
                    // mean and variance into NaN.
                    const float part = weight == 0 ? 0 : rate / weight;
                    for (int i = 0; i < 3; ++i) c.mean[i] = std::fma(-away[i], part, c.mean[i]);
                    c.variance = std::fma(distance - c.variance, part, c.variance);
                    c.variance = std::min(std::max(c.variance, model.minVariance), model.maxVariance);
                    c.weight = weight;
                    // The weight is stored before the swaps because `c` refers to a place in the
                    // array, which holds another component afterwards. Hence also the `continue`.
                    for (int j = k; j > 0 && weight >= components[j - 1].weight; --j)
                        std::swap(components[j], components[j - 1]);
                    // Unlike the others, a matched component keeps a weight below the limit; it is
                    // just left out of the total.
                    if (weight < pruning) --remaining;
                    else total += weight;
                    continue;
                }
            }
            c.weight = weight < pruning ? 0 : weight;
            if (weight < pruning) --remaining;
            else total += weight;
        }
        if (total != 0)
            for (int k = 0; k < remaining; ++k) components[k].weight /= total;
        // A full list loses its last component to the new colour. Scaling the others by `keep`
        // makes room for the new weight: 1 becomes 0.875 beside 0.125.
        if (!matched) {
            if (count < model.numGaussians) ++count;
            for (int k = 0; k < count - 1; ++k) components[k].weight *= keep;
            components[count - 1] = {count == 1 ? 1 : rate, {colour[0], colour[1], colour[2]}, model.initialVariance};
            for (int j = count - 1; j > 0; --j)
                if (!(components[j - 1].weight > rate)) std::swap(components[j], components[j - 1]);
        }
        // Shadows are sought after the new component has been added. With the example model a
        // first frame is therefore marked 127, as each colour matches itself at brightness 1,
        // except black, which gets 255.
        if (background) return 0;
        return model.detectShadows && isShadow(colour, model) ? model.shadowMaskValue : 255;
    }

    // A shadow is a darker version of a component's mean. The colour is projected onto the mean:
    // gray 60 against 100 gives 18000 / 30000 = 0.6, and the mean scaled by 0.6 must lie close to
    // the colour.
    bool isShadow(const float* colour, const QoriBackgroundMixtureModel& model) const
    {
        float total = 0;
        for (int k = 0; k < count; ++k) {
            const Component& c = components[k];
            const float size = product(c.mean, c.mean), projected = product(colour, c.mean);
            // A black mean has no direction to project onto. It ends the search, so components
            // behind it are not tried.
            if (size == 0) return false;
            if (projected <= size && projected >= model.shadowBrightnessMin * size) {
                const float brightness = projected / size;
                float away[3];
                for (int i = 0; i < 3; ++i) away[i] = std::fma(brightness, c.mean[i], -colour[i]);
                if (product(away, away) < model.backgroundMatchFactor * c.variance * brightness * brightness)
                    return true;
            }
            total += c.weight;
            if (total > model.backgroundWeightShare) return false;
        }
        return false;
    }

    // Averages the heaviest components up to and including the one that takes the total past the
    // share. No weight, or a mean that is not above 0, gives black.
    int background(int channel, const QoriBackgroundMixtureModel& model) const
    {
        float total = 0, sum = 0;
        for (int k = 0; k < count && total <= model.backgroundWeightShare; ++k) {
            total += components[k].weight;
            sum = std::fma(components[k].weight, components[k].mean[channel], sum);
        }
        return total != 0 && sum / total > 0 ? int(std::min(std::nearbyint(sum / total), 255.0f)) : 0;
    }
};

// The state lies at the start of the buffer, which must outlive each use of get().
struct State : WorkBuffer
{
    State(QoriRegionSize size, int components, const QoriBackgroundMixtureModel& model, int offset = 1)
        : WorkBuffer(bytes(size, components), offset)
    {
        EXPECT_EQ(qoriFGMMInit_8u_C3R(size, components, &model, get()), qorResultOk);
    }
    QoriBackgroundMixtureState* get() const { return reinterpret_cast<QoriBackgroundMixtureState*>(data()); }

    static int bytes(QoriRegionSize size, int components)
    {
        int bytes = 0;
        EXPECT_EQ(qoriFGMMGetBufferSize_8u_C3R(size, components, &bytes), qorResultOk);
        return bytes;
    }
};

} // namespace

// Few colours with noise, which change suddenly; a model that is changed on the way, and learning rates of both kinds.
TEST(Background, LearnsPixelByPixel)
{
    Random random(17);
    for (int width = 1; width <= 70; width += width < 20 ? 1 : 5)
        for (const int height : {1, 3}) {
            SCOPED_TRACE(testing::Message() << width << "x" << height);
            QoriBackgroundMixtureModel model = example;
            const TestImage<uint8_t> frame(width, height, 3), marks(width, height), picture(width, height, 3);
            // The state has room for 5 components, the most that the changes below ask for.
            const State state(frame.size(), 5, model, width % 2 ? WorkBuffer::atPage : width);
            std::vector<PlainPixel> pixels(width * height);
            for (int t = 1; t <= 60; ++t) {
                const bool changes = t % 20 == 0;
                if (changes) {
                    model.numGaussians = random.value(1, 5);
                    model.weightDecay = float(random.value(0, 3)) / 2;
                    model.detectShadows = random.value(0, 3) > 0;
                    model.minVariance = random.value(0.0f, 10.0f);
                }
                for (int y = 0; y < height; ++y)
                    for (int x = 0; x < width; ++x) {
                        // Most pixels have a brightness of 200, giving 80, 120, 160 plus noise, or
                        // 120, 160, 200 when t / 7 is odd. Kind 0 varies the brightness to produce
                        // shadows, and kind 1 is black.
                        const int kind = random.value(0, 7), brightness = kind ? 200 : random.value(0, 255);
                        for (int c = 0; c < 3; ++c)
                            frame.at(x, y, c) =
                                kind == 1 ? 0 : uint8_t((c + t / 7 % 2 + 2) * brightness / 5 + random.value(0, 6));
                    }
                const double given = t % 3 ? -1 : random.value(0, 4) / 8.0;
                // A negative rate leaves the choice to the library: 1/2 for the first frame, 1/4
                // for the second, and 1/50 from frame 25 on. The 50 is the example's frameWindow,
                // which the changes leave alone.
                const double rate = given >= 0 && t > 1 ? given : 1.0 / std::min(2 * t, 50);
                // Without a model the library must go on with the one it was given last, as
                // `model` does here.
                ASSERT_EQ(qoriFGMMForeground_8u_C3R(frame.data(), int(frame.step()), marks.data(), int(marks.step()),
                                                    frame.size(), state.get(), changes ? &model : nullptr, given),
                          qorResultOk);
                // The comparison is also what teaches the plain pixels, so the lambda must run
                // exactly once for each pixel.
                ASSERT_TRUE(samePixels(marks,
                                       [&](int x, int y, int) {
                                           const uint8_t* p = &frame.at(x, y);
                                           const float colour[] = {float(p[0]), float(p[1]), float(p[2])};
                                           return uint8_t(pixels[y * width + x].learn(colour, model, rate));
                                       }))
                    << "frame " << t;
                ASSERT_EQ(qoriFGMMBackground_8u_C3R(picture.data(), int(picture.step()), frame.size(), state.get()), 0);
                ASSERT_TRUE(samePixels(
                    picture, [&](int x, int y, int c) { return uint8_t(pixels[y * width + x].background(c, model)); }))
                    << "frame " << t;
            }
        }
}

TEST(Background, TellsShadowsFromForeground)
{
    const QoriRegionSize size{1, 1};
    for (int gray = 0; gray < 256; ++gray) {
        const State state(size, 2, example);
        const uint8_t first[] = {100, 100, 100}, second[] = {uint8_t(gray), uint8_t(gray), uint8_t(gray)};
        uint8_t mark;
        qoriFGMMForeground_8u_C3R(first, 3, &mark, 1, size, state.get(), nullptr, -1);
        qoriFGMMForeground_8u_C3R(second, 3, &mark, 1, size, state.get(), nullptr, 0);
        // Against gray 100, 8 steps away give 192 < 240 and 9 give 243, so 92 to 108 are
        // background. Down to 50, half the brightness, the rest is shadow; brighter grays never
        // are. The rate of 0 keeps the first colour's weight at 1.
        EXPECT_EQ(mark, gray < 50 || gray > 108 ? 255 : gray < 92 ? 127 : 0) << gray;
    }
}

// A decay above 1 makes weights negative. Here they cancel each other out.
TEST(Background, IsBlackWithoutWeight)
{
    QoriBackgroundMixtureModel model = example;
    model.weightDecay = 2;
    const QoriRegionSize size{1, 1};
    const State state(size, 3, model);
    uint8_t mark, picture[] = {1, 1, 1};
    // Gray 100 starts with weight 1 and has 0.875 beside 0.125 for gray 200. The third frame
    // prunes gray 100 to 0, scales gray 200 to 0.1 and adds gray 10. The fourth prunes gray 10 and
    // takes gray 100 to 0 - 0.2 + 0.1 = -0.1. The weights 0, -0.1 and 0.1 add up to 0, while the
    // weighted sum is 10.
    const std::pair<uint8_t, double> frames[] = {{100, -1}, {200, 0.125}, {10, 0.2}, {100, 0.1}};
    for (const auto& [gray, rate] : frames) {
        const uint8_t frame[] = {gray, gray, gray};
        qoriFGMMForeground_8u_C3R(frame, 3, &mark, 1, size, state.get(), nullptr, rate);
    }
    qoriFGMMBackground_8u_C3R(picture, 3, size, state.get());
    EXPECT_TRUE(sameValues(picture, std::array<uint8_t, 3>{}));
}

TEST(Background, RaisesNoExceptionOfItsOwn)
{
    Random random(3);
    const TestImage<uint8_t> frame(11, 8, 3), marks(11, 8);
    const State state(frame.size(), 3, example);
    const Traps traps;
    for (int t = 0; t < 5; ++t) {
        // The first frame is all black, so the squared length of every mean is 0.
        random.fill(frame, 0, 20 * t);
        EXPECT_EQ(qoriFGMMForeground_8u_C3R(frame.data(), int(frame.step()), marks.data(), int(marks.step()),
                                            frame.size(), state.get(), nullptr, -1),
                  qorResultOk);
        // The picture overwrites the frame, which is filled anew in the next turn.
        EXPECT_EQ(qoriFGMMBackground_8u_C3R(frame.data(), int(frame.step()), frame.size(), state.get()), qorResultOk);
    }
}

TEST(Background, SizesAndFaults)
{
    EXPECT_EQ(State::bytes({1, 1}, 1), 640);
    EXPECT_EQ(State::bytes({1920, 1080}, 5), 250906208);
    int bytes = 0;
    EXPECT_EQ(qoriFGMMGetBufferSize_8u_C3R({7680, 4320}, 6, &bytes), qorResultSizeOver32Bit);
    // There is no room for a state here, so the size must be refused before anything is written.
    const WorkBuffer nothing(0, WorkBuffer::atPage);
    EXPECT_EQ(qoriFGMMInit_8u_C3R({7680, 4320}, 6, &example, (QoriBackgroundMixtureState*)nothing.data()),
              qorResultSizeOver32Bit);
    EXPECT_EQ(qoriFGMMGetBufferSize_8u_C3R({1, 1}, 256, &bytes), qorResultBadArgument);

    const QoriRegionSize size{4, 4};
    const State state(size, 2, example);
    std::vector<uint8_t> frame(48), marks(16), picture(48);
    std::iota(frame.begin(), frame.end(), 100);
    QoriBackgroundMixtureModel model = example;
    auto run = [&](QoriRegionSize size, int frameStep, int marksStep, int components) {
        model.numGaussians = components;
        return qoriFGMMForeground_8u_C3R(frame.data(), frameStep, marks.data(), marksStep, size, state.get(), &model,
                                         -1);
    };
    // Most of these calls have several faults at once, and the status shows which is checked
    // first: a step of 0, then a size other than the state's, then steps too short for a row, and
    // last the number of components.
    EXPECT_EQ(run({0, 4}, 0, 4, 0), qorResultStepTooSmall);
    EXPECT_EQ(run({5, 4}, 1, 1, 0), qorResultBadSize);
    EXPECT_EQ(run(size, 11, 4, 0), qorResultStepTooSmall);
    EXPECT_EQ(run(size, 12, 3, 0), qorResultStepTooSmall);
    EXPECT_EQ(run(size, 12, 4, 0), qorResultBadArgument);
    EXPECT_EQ(run(size, 12, 4, 3), qorResultBadArgument);

    // An empty window asks for the quickest learning, not for an infinite rate.
    model.frameWindow = 0;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(run(size, 12, 4, 2), qorResultOk);
    EXPECT_EQ(qoriFGMMBackground_8u_C3R(picture.data(), 12, size, state.get()), qorResultOk);
    // One frame learnt three times is its own background. Rows of 12 bytes leave no gaps, so the
    // vectors can be compared whole.
    EXPECT_EQ(picture, frame);
}
