/*
 * Runs the library's two Hough transforms on drawn and random edge images and compares their
 * output, element for element and in order, with plain reference versions written here. The
 * references keep votes in sparse maps instead of fixed arrays, so an index beyond an
 * accumulator's ends needs no special care. They repeat the rounding of each step, because one
 * vote in a neighbouring cell can change a peak or the course of a walk. The found... helpers ask
 * for the sizes, call the library into arrays with a marked spare entry, and hand the written part
 * to the tests.
 */
#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <map>
#include <optional>

#include <qorcv.h>

using namespace kit;

namespace {

using Edges = TestImage<uint8_t>;
using Lines = std::vector<std::array<float, 2>>;  // rho, theta
using Segments = std::vector<std::array<int, 4>>; // x and y of both ends
using Region = std::array<QoriPolarPos, 2>;

constexpr float degree = 3.14159265f / 180;
// Infinite distances stay infinite after the division by a finite step, so any cell passes, while
// infinite angles are clamped to 0 and 3.14159.
constexpr Region everywhere{{{-INFINITY, -INFINITY}, {INFINITY, INFINITY}}};

// Holds the SSE rounding mode for one scope. The destructor sets round to nearest, not the mode
// found before, so an inner scope would end the mode of an outer one.
struct Rounding
{
    explicit Rounding(unsigned mode) { _MM_SET_ROUNDING_MODE(mode); }
    ~Rounding() { _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST); }
};

// ---- Images

template<class IsEdge>
void draw(const Edges& edges, IsEdge isEdge)
{
    // Calls isEdge once for each pixel, row by row, so a predicate that draws random numbers gives
    // the same image for the same seed. A bool is stored as 0 or 1.
    for (int y = 0; y < edges.height; ++y)
        for (int x = 0; x < edges.width; ++x) edges.at(x, y) = isEdge(x, y);
}

// Noise of any value, from none to all pixels, and a few dotted lines.
void scribble(const Edges& edges, Random& random)
{
    const int percent = std::array{0, 2, 10, 50, 100}[random.value(0, 4)];
    draw(edges, [&](int, int) { return random.value(0, 99) < percent ? random.value(1, 255) : 0; });
    for (int n = random.value(0, 3); n > 0; --n) {
        const int x0 = random.value(0, edges.width - 1), x1 = random.value(0, edges.width - 1);
        const int y0 = random.value(0, edges.height - 1), y1 = random.value(0, edges.height - 1);
        // There are always 101 samples. On a line shorter than that, several fall on one pixel,
        // which then has several chances of being set.
        for (int i = 0; i <= 100; ++i)
            if (random.value(0, 3)) edges.at(x0 + (x1 - x0) * i / 100, y0 + (y1 - y0) * i / 100) = 128;
    }
}

// Thin ones, and widths on both sides of 32 and 64.
QoriRegionSize anySize(Random& random)
{
    return {random.value(1, random.value(0, 3) ? 70 : 3), random.value(1, random.value(0, 3) ? 40 : 3)};
}

// Fine steps, one pixel, and coarse ones up to the limit; from 2 to some 300 angles.
QoriPolarPos anySteps(Random& random, float coarsest)
{
    // Both arrays are filled before one entry of each is picked, so each call takes the same
    // number of random values. A step of 0.01 gives int(314.159) + 1 = 315 angles, and 3.14 gives
    // int(1.0005) + 1 = 2.
    const float rho[] = {random.value(0.3f, 2.0f), 1, random.value(1.0f, coarsest), coarsest};
    const float theta[] = {degree, 0.01f, random.value(0.05f, 0.5f), random.value(0.5f, 3.14f)};
    return {rho[random.value(0, 3)], theta[random.value(0, 3)]};
}

// ---- The definitions

std::vector<QoriPos> pointsOf(const Edges& edges)
{
    // The row by row order matters to expectedSegments, which picks points by their index in this
    // list.
    std::vector<QoriPos> points;
    for (int y = 0; y < edges.height; ++y)
        for (int x = 0; x < edges.width; ++x)
            if (edges.at(x, y)) points.push_back({x, y});
    return points;
}

// Cosine and sine of each angle, over the step of distance.
std::vector<std::array<double, 2>> normalsOf(QoriPolarPos delta, double scale)
{
    std::vector<std::array<double, 2>> normals;
    // The reciprocal is a float and is rounded as such before it is widened. A division in double
    // would give slightly different normals.
    scale *= 1 / delta.rho;
    // The angle is summed up in float, so its rounding errors add up with k. It can differ from k
    // * delta.theta, which is used for the region's bounds and for the reported angle.
    float phi = 0;
    for (int k = 0; k <= int(3.14159 / delta.theta); ++k, phi += delta.theta)
        normals.push_back({std::cos(double(phi)) * scale, std::sin(double(phi)) * scale});
    return normals;
}

// All lines, from a whole accumulator.
Lines expectedLines(const Edges& edges, QoriPolarPos delta, int threshold, std::optional<Region> region = {})
{
    // The index of distance 0. For 1 x 22 pixels and a step of 7.9, 47 / 7.9 is cut to 5
    // distances, and (5 - 1) / 2 gives 2.
    const int center = (int(float(2 * (edges.width + edges.height) + 1) / delta.rho) - 1) / 2;
    // Both bounds are inclusive. Cells are compared by whole index after truncation, so a region
    // with equal corners still holds one cell. It reads the region unchecked and may be called
    // only if there is one.
    auto inRegion = [&](int k, int i) {
        const auto [first, last] = *region;
        auto clamped = [](double theta) { return float(std::clamp(theta, 0.0, 3.14159)); };
        return clamped(first.theta) <= k * delta.theta && k * delta.theta <= clamped(last.theta)
               && std::trunc(center + first.rho / delta.rho) <= i && i <= std::trunc(center + last.rho / delta.rho);
    };

    std::map<std::pair<int, int>, int> cells; // by angle and distance
    const auto normals = normalsOf(delta, 1024);
    const auto points = pointsOf(edges);
    for (int k = 0; k < int(normals.size()); ++k)
        for (const auto [x, y] : points) {
            const int c = int(normals[k][0]), s = int(normals[k][1]);
            // The two forms differ on purpose. With a region the sum is exact in integers; without
            // one it passes through float, which cannot hold every integer above 2^24.
            const int sum = region ? x * c + y * s : int(float(x) * float(c) + float(y) * float(s));
            // Adding half of 1024 before the shift rounds to the nearest distance, with halves
            // going up: 1535 gives 1, 1536 gives 2, -512 gives 0 and -513 gives -1.
            const int i = center + ((sum + 512) >> 10);
            if (!region || inRegion(k, i)) ++cells[{k, i}];
        }

    // Cells without votes, outside the region or beyond the accumulator count as 0. Looking them
    // up must not insert them, since the loop below is walking the same map.
    auto votesAt = [&](int k, int i) { return cells.contains({k, i}) ? cells.at({k, i}) : 0; };
    std::vector<std::array<int, 3>> peaks;
    for (const auto& [cell, votes] : cells) {
        const auto [k, i] = cell;
        // Strict towards the lower neighbours and not strict towards the higher ones, so that of
        // two equal cells side by side just the first is a peak.
        if (votes > threshold && votes > votesAt(k, i - 1) && votes >= votesAt(k, i + 1) && votes > votesAt(k - 1, i)
            && votes >= votesAt(k + 1, i))
            peaks.push_back({-votes, k, i});
    }
    // Votes are stored negated, so ascending order puts the strongest line first. Equal votes are
    // ordered by angle, then by distance.
    std::sort(peaks.begin(), peaks.end());
    Lines lines;
    for (const auto& [votes, k, i] : peaks) lines.push_back({delta.rho * (i - center), delta.theta * k});
    return lines;
}

// The volatile values keep the formula between the two changes of the rounding mode.
template<class Formula>
float towardZero(float a, float b, Formula formula)
{
    const volatile float first = a, second = b;
    const Rounding rounding(_MM_ROUND_TOWARD_ZERO);
    const volatile float result = formula(first, second);
    return result;
}

// Reaching the threshold is enough here, unlike for whole lines, which must exceed it. The length
// is the larger of the differences in x and y, so ten pixels in a row have length 9. The gap is
// the longest run of empty pixels that a walk crosses.
struct Wanted
{
    int threshold, length, gap;
};

// Draws the points in pseudorandom order and lets each vote for all angles. As soon as one of its
// cells reaches the threshold, it walks from that point both ways along the line, takes the pixels
// met out of play and keeps the segment if it is long enough.
Segments expectedSegments(const Edges& image, QoriPolarPos delta, Wanted wanted)
{
    const Edges inPlay = image;
    const auto normals = normalsOf(delta, 1);
    std::vector<std::map<int, int>> cells(normals.size());
    // The distance is cut towards zero, in the float steps and again in the conversion to int, so
    // 0.9 and -0.9 share cell 0. Negative distances are plain map keys and need no center.
    auto cell = [&](size_t n, QoriPos p) -> int& {
        auto distance = [p](float c, float s) { return std::fma(c, float(p.x), s * float(p.y)); };
        return cells[n][int(towardZero(float(normals[n][0]), float(normals[n][1]), distance))];
    };
    // The change of the minor coordinate for one pixel along the major one, in 1/65536 of a pixel.
    // 0.5 over 1 gives 32768. The divisor's sign is dropped because pixelAt puts it into the
    // direction of the step.
    auto slope = [](float minor, float major) {
        return int64_t(towardZero(minor, major, [](float a, float b) { return 65536 * a / std::abs(b); }));
    };

    Segments segments;
    uint64_t random = UINT64_MAX;
    for (auto points = pointsOf(image); !points.empty();) {
        // The low half is multiplied and the high half is added as a carry. The generator advances
        // for each drawn point, even one that is then skipped, and the segments depend on this
        // exact sequence.
        random = (random & 0xFFFFFFFF) * 4164903690 + (random >> 32);
        // Swapping with the last point makes removal cheap, but it also reorders the rest, so
        // later draws depend on it.
        std::swap(points[(random & 0xFFFFFFFF) % points.size()], points.back());
        const QoriPos seed = points.back();
        points.pop_back();
        // An earlier walk may have taken this pixel, which leaves the image but not the list. It
        // must not vote again.
        if (!inPlay.at(seed.x, seed.y)) continue;

        std::vector<int> votes;
        for (size_t n = 0; n < normals.size(); ++n) votes.push_back(++cell(n, seed));
        // Of equal counts the first is taken, so the smallest angle wins. Below the threshold, the
        // votes stay and the pixel remains in play for later walks.
        const size_t best = std::max_element(votes.begin(), votes.end()) - votes.begin();
        if (votes[best] < wanted.threshold) continue;

        const float c = float(normals[best][0]), s = float(normals[best][1]);
        // The line runs along (-s, c). The coordinate that changes faster moves by one whole pixel
        // per step, so no pixel is left out; the other is in 16.16 fixed point, with 32768 added
        // to round to the nearest. The 64 bits are needed: column 40000 times 65536 is
        // 2,621,440,000, more than an int holds.
        auto pixelAt = [&](int i) -> QoriPos {
            if (std::abs(s) > std::abs(c))
                return {seed.x + (-s > 0 ? i : -i), int((seed.y * 65536LL + 32768 + i * slope(c, s)) >> 16)};
            return {int((seed.x * 65536LL + 32768 + i * slope(-s, c)) >> 16), seed.y + (c > 0 ? i : -i)};
        };
        QoriPos ends[2];
        std::vector<QoriPos> met;
        // Both walks start at the seed, which is still in play, so both ends are set even if
        // nothing else is met. A walk stops at the image's border or once the gap exceeds the
        // limit, and its end stays at the last set pixel.
        for (const int k : {0, 1})
            for (int i = 0, gap = 0; gap <= wanted.gap; i += k ? -1 : 1) {
                const QoriPos p = pixelAt(i);
                if (p.x < 0 || p.y < 0 || p.x >= image.width || p.y >= image.height) break;
                gap = inPlay.at(p.x, p.y) ? 0 : gap + 1;
                if (gap == 0) met.push_back(ends[k] = p);
            }

        const bool isLong = std::max(std::abs(ends[1].x - ends[0].x), std::abs(ends[1].y - ends[0].y)) >= wanted.length;
        for (const QoriPos p : met)
            if (std::exchange(inPlay.at(p.x, p.y), 0) && isLong)
                for (size_t n = 0; n < normals.size(); ++n) --cell(n, p);
        if (isLong) segments.push_back({ends[0].x, ends[0].y, ends[1].x, ends[1].y});
    }
    return segments;
}

// ---- The calls

// The first `count` results. Those behind them must still be `unwritten`.
template<class Results>
Results written(Results results, int count, typename Results::value_type unwritten)
{
    if (count < 0 || count > std::ssize(results)) return results; // equals nothing that is expected
    EXPECT_EQ(std::count(results.begin() + count, results.end(), unwritten), std::ssize(results) - count);
    results.resize(count);
    return results;
}

// What a call must return when it has room for fewer results. The minimum keeps it from growing a
// shorter list with zeros.
template<class Results>
Results firstOf(Results results, size_t most)
{
    results.resize(std::min(results.size(), most));
    return results;
}

Lines foundLines(const Edges& edges, QoriPolarPos delta, int threshold, int room, std::optional<Region> region = {})
{
    // The count starts at -1, so a call that fails to set it is noticed in written().
    int32_t size = 0, count = -1;
    EXPECT_EQ(qoriHoughLineGetSize_8u_C1R(edges.size(), delta, room, &size), qorResultOk);
    const WorkBuffer buffer(size);
    // One entry more than the library is told of, to reveal a write past the room given.
    Lines lines(room + 1, {-7, -7});
    auto* const out = reinterpret_cast<QoriPolarPos*>(lines.data());
    const Traps traps;
    EXPECT_EQ(region ? qoriHoughLine_Region_8u32f_C1R(edges.data(), edges.step(), edges.size(), delta, out,
                                                      region->data(), room, &count, threshold, buffer.data())
                     : qoriHoughLine_8u32f_C1R(edges.data(), edges.step(), edges.size(), delta, threshold, out, room,
                                               &count, buffer.data()),
              qorResultOk);
    return written(lines, count, {-7, -7});
}

// Runs only the search, not the setup, in the caller's rounding mode, and checks that the mode is
// still in force afterwards. A negative room is passed on as it is, while the array keeps its
// spare entry.
Segments foundSegments(const Edges& edges, QoriPolarPos delta, Wanted wanted, int room, QorResult status = qorResultOk,
                       unsigned callersMode = _MM_ROUND_NEAREST)
{
    int32_t specSize = 0, bufferSize = 0, count = -1;
    EXPECT_EQ(qoriHoughProbLineGetSize_8u_C1R(edges.size(), delta, &specSize, &bufferSize), qorResultOk);
    const WorkBuffer memory(specSize), buffer(bufferSize);
    auto* const spec = reinterpret_cast<QoriHoughProbLineSpec*>(memory.data());
    Segments segments(std::max(room, 0) + 1, {-7, -7, -7, -7});
    const Traps traps;
    EXPECT_EQ(qoriHoughProbLineInit_8u32f_C1R(edges.size(), delta, 77, spec), qorResultOk);
    const Rounding rounding(callersMode);
    EXPECT_EQ(qoriHoughProbLine_8u32f_C1R(edges.data(), edges.step(), edges.size(), wanted.threshold, wanted.length,
                                          wanted.gap, reinterpret_cast<QoriPos*>(segments.data()), room, &count,
                                          buffer.data(), spec),
              status);
    EXPECT_EQ(_MM_GET_ROUNDING_MODE(), callersMode);
    return written(segments, count, {-7, -7, -7, -7});
}

} // namespace

TEST(HoughLines, AreThePeaksOfAWholeAccumulator)
{
    Random random(1);
    for (int n = 0; n < 300; ++n) {
        SCOPED_TRACE(n);
        const auto [width, height] = anySize(random);
        const Edges edges(width, height);
        scribble(edges, random);
        // Width plus height is the coarsest step accepted for whole lines: for 4 x 4 pixels, the
        // argument test below takes 8 and refuses 8.01.
        const QoriPolarPos delta = anySteps(random, float(width + height));
        const int threshold = n % 4 ? 1 : 6;

        const float rho = random.value<float>(-width, width + height), theta = random.value(-0.5f, 3.3f);
        Region region{{{rho, theta}, {rho + random.value(0, 40), theta + random.value(0, 2)}}};
        // Huge but finite bounds: 3e38 divided by a step such as 0.3 overflows to infinity. The
        // upper corner is made by adding to the lower one, and these changes keep that order.
        if (n % 3 == 0) region[0].rho = -1e30f;
        if (n % 5 == 0) region[1].rho = 3e38f;
        if (n % 7 == 0) region = everywhere;
        for (const auto where : {std::optional<Region>(), std::optional(region)}) {
            const Lines all = expectedLines(edges, delta, threshold, where);
            // Too little room is no error for whole lines: the status stays ok and the strongest
            // ones are returned. The segment search reports truncation instead.
            for (const int room : {1, 3, 20, int(all.size()) + 1})
                ASSERT_EQ(foundLines(edges, delta, threshold, room, where), firstOf(all, room)) << "room " << room;
        }
    }
}

TEST(HoughLines, FarFromTheOriginEachFormRoundsInItsOwnWay)
{
    const Edges edges(30000, 3);
    Random random(2);
    draw(edges, [&](int x, int) { return x > 28000 && random.value(0, 1); });
    const QoriPolarPos delta{0.7f, 0.3f};
    // At angle 0 the factor is int(1024 / 0.7) = 1462, and 29999 * 1462 = 43,858,538, where floats
    // are 4 apart. The ASSERT_NE makes sure that the image really tells the two forms apart.
    const Lines whole = expectedLines(edges, delta, 1), inRegion = expectedLines(edges, delta, 1, everywhere);
    ASSERT_NE(whole, inRegion);
    EXPECT_EQ(foundLines(edges, delta, 1, 30000), whole);
    EXPECT_EQ(foundLines(edges, delta, 1, 30000, everywhere), inRegion);
}

TEST(HoughLines, NeedMoreVotesThanTheThreshold)
{
    const Edges edges(100, 60);
    draw(edges, [](int, int y) { return y == 30; });
    // The row gives exactly 100 votes at 90 degrees, so a threshold of 99 finds it and 100 does
    // not.
    EXPECT_EQ(foundLines(edges, {1, degree}, 99, 5), (Lines{{30, 90 * degree}}));
    EXPECT_EQ(foundLines(edges, {1, degree}, 100, 5), Lines{});
    EXPECT_EQ(foundLines(edges, {1, degree}, 99, 5, Region{{{30, 90 * degree}, {30, 90 * degree}}}).size(), 1u);
}

TEST(HoughLines, CoarseStepsReachBeyondBothEndsOfTheDistances)
{
    // Five distances with the center at 2 reach only from -2 to 2 steps, but 20 / 7.9 and 21 / 7.9
    // both round to 3. The row also gives -3 at angle 3.14, where the cosine is close to -1.
    const Edges column(1, 22), row(22, 1);
    draw(column, [](int, int y) { return y >= 20; });
    draw(row, [](int x, int) { return x >= 20; });
    for (const auto where : {std::optional<Region>(), std::optional(everywhere)}) {
        EXPECT_EQ(foundLines(column, {7.9f, 1.57f}, 1, 5, where), (Lines{{0, 0}, {3 * 7.9f, 1.57f}, {0, 3.14f}}));
        EXPECT_EQ(foundLines(row, {7.9f, 1.57f}, 1, 5, where), (Lines{{3 * 7.9f, 0}, {0, 1.57f}, {-3 * 7.9f, 3.14f}}));
    }
}

TEST(HoughSegments, AreThoseOfThePlainSteps)
{
    Random random(3);
    for (int n = 0; n < 300; ++n) {
        SCOPED_TRACE(n);
        const auto [width, height] = anySize(random);
        const Edges edges(width, height, 1, {.upsideDown = n % 2 == 0});
        scribble(edges, random);
        QoriPolarPos delta = anySteps(random, float(2 * (width + height)));
        // Beyond half a turn only angle 0 is left, as int(3.14159 / 7) is 0.
        if (n % 50 == 0) delta.theta = 7;
        const Wanted wanted{random.value(1, 12), random.value(0, 12), n % 10 ? random.value(0, 4) : INT32_MAX};
        const unsigned mode = std::array{_MM_ROUND_NEAREST, _MM_ROUND_UP, _MM_ROUND_DOWN}[n % 3];

        // Computed in round to nearest, before the call changes the mode. The result must not
        // depend on the caller's mode.
        const Segments all = expectedSegments(edges, delta, wanted);
        const int count = int(all.size());
        // Room for exactly all segments is not truncation, not even when both are 0. Half of a
        // count of at least 1 is always too little.
        ASSERT_EQ(foundSegments(edges, delta, wanted, count, qorResultOk, mode), all);
        if (count == 0) continue;
        ASSERT_EQ(foundSegments(edges, delta, wanted, count / 2, qorResultOutputTruncated, mode),
                  firstOf(all, count / 2));
    }
}

TEST(HoughSegments, BridgeGapsUpToTheLimit)
{
    const Edges edges(100, 60);
    draw(edges, [](int x, int y) { return y == 30 && x != 49 && x != 50; });
    // A gap of 2 just crosses columns 49 and 50. With 1, the halves 0 to 48 and 51 to 99 each have
    // length 48, below the 50 wanted. A room of -1 must give no segments and report truncation.
    EXPECT_EQ(foundSegments(edges, {1, degree}, {90, 50, 2}, 5), (Segments{{0, 30, 99, 30}}));
    EXPECT_EQ(foundSegments(edges, {1, degree}, {90, 50, 1}, 5), Segments{});
    EXPECT_EQ(foundSegments(edges, {1, degree}, {90, 50, 2}, -1, qorResultOutputTruncated), Segments{});
}

// Far from the origin a float has few binary places left, so that every rounding shows.
TEST(HoughSegments, ReachTheLastOf65535ColumnsOrRows)
{
    Random random(4);
    for (const QoriRegionSize size : {QoriRegionSize{65535, 9}, QoriRegionSize{9, 65535}}) {
        const Edges edges(size.width, size.height);
        draw(edges, [&](int x, int y) { return x + y > 65000 && random.value(0, 1); });
        const QoriPolarPos delta{0.3f, 0.2f};
        EXPECT_EQ(foundSegments(edges, delta, {3, 2, 1}, 5000), expectedSegments(edges, delta, {3, 2, 1}));
    }
    const Edges edges(40001, 3);
    draw(edges, [](int x, int) { return x == 40000; });
    // Angle 0 is the first to collect three votes. Its cosine is positive, so the forward walk
    // goes down and the segment starts at row 2.
    EXPECT_EQ(foundSegments(edges, {1, 0.5f}, {3, 2, 0}, 5), (Segments{{40000, 2, 40000, 0}}));
}

TEST(Hough, TellsItsSizes)
{
    constexpr int32_t unwritten = -7, tooLarge = qorResultSizeOver32Bit, overflow = qorResultSizeOverflow;
    // The first two cases differ by one angle, 180 against 181, as the tiny change of step lets
    // the quotient reach 180. That adds 8 bytes to the spec and 4 * (2 * (640 + 480) + 1) = 8964
    // to the segment buffer. On overflow the size for lines is still written, wrapped to 32 bits,
    // while the sizes for segments stay untouched.
    const struct
    {
        QoriRegionSize roi;
        QoriPolarPos delta;
        std::array<int32_t, 2> lines;    // status, buffer for 100 lines
        std::array<int32_t, 3> segments; // status, spec, buffer
    } cases[] = {
        {{640, 480}, {1, degree}, {0, 1'298'704}, {0, 1456, 2'881'200}},
        {{640, 480}, {1, float(3.14159 / 180)}, {0, 1'298'712}, {0, 1464, 2'890'164}},
        {{1, 1}, {INFINITY, INFINITY}, {0, 1964}, {0, 24, 5}},
        {{30000, 30000}, {1, degree}, {overflow, -691'123'952}, {tooLarge, unwritten, unwritten}},
        {{1, 1},
         {1, 0x1p-45f},
         {overflow, int32_t(8 * int64_t(3.14159 * 0x1p45) + 2044)},
         {tooLarge, unwritten, unwritten}},
        {{1, 1}, {1e-45f, 1e-45f}, {overflow, 1964}, {tooLarge, unwritten, unwritten}},
        {{1, 1}, {6, 1e-45f}, {overflow, 1964}, {tooLarge, unwritten, unwritten}},
        {{1, 0}, {0, 1}, {qorResultBadSize, unwritten}, {qorResultBadSize, unwritten, unwritten}},
        {{1, 1}, {0, 1}, {qorResultBadArgument, unwritten}, {qorResultBadArgument, unwritten, unwritten}},
        {{1, 1}, {1, NAN}, {qorResultBadArgument, unwritten}, {qorResultBadArgument, unwritten, unwritten}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        std::array lines{0, unwritten};
        std::array segments{0, unwritten, unwritten};
        lines[0] = qoriHoughLineGetSize_8u_C1R(c.roi, c.delta, 100, &lines[1]);
        segments[0] = qoriHoughProbLineGetSize_8u_C1R(c.roi, c.delta, &segments[1], &segments[2]);
        EXPECT_EQ(lines, c.lines);
        EXPECT_EQ(segments, c.segments);
    }
    int32_t size;
    // The empty size and zero steps are invalid too, so these calls also show that null pointers
    // are checked first.
    EXPECT_EQ(qoriHoughLineGetSize_8u_C1R({}, {}, 1, nullptr), qorResultNullPointer);
    EXPECT_EQ(qoriHoughProbLineGetSize_8u_C1R({}, {}, nullptr, &size), qorResultNullPointer);
    EXPECT_EQ(qoriHoughProbLineGetSize_8u_C1R({}, {}, &size, nullptr), qorResultNullPointer);
}

TEST(HoughLines, BoundAnglesInTheCallersRoundingMode)
{
    const uint8_t pixel = 1;
    const WorkBuffer buffer(500);
    QoriPolarPos line;
    int32_t count;
    Region corners = everywhere;
    const Rounding rounding(_MM_ROUND_DOWN);
    qoriHoughLine_Region_8u32f_C1R(&pixel, 1, {1, 1}, {1, 1}, &line, corners.data(), 1, &count, 1, buffer.data());
    // The limit is converted to float in the caller's mode and written back to the corners.
    // Rounded down, it is the float just below 3.14159f.
    EXPECT_EQ(corners[1].theta, std::nextafter(3.14159f, 0.0f));
}

TEST(HoughLines, CheckTheirArgumentsInOrder)
{
    uint8_t pixels[16] = {}, memory[2000];
    QoriPolarPos line;
    int32_t count;
    struct Arguments
    {
        uint8_t *src, *buffer;
        QoriPolarPos* lines;
        int32_t* count;
        int32_t step = 4, threshold = 1, maxLines = 1;
        QoriRegionSize roi{4, 4};
        QoriPolarPos delta{8, 1};
        Region corners{{{-5, -1}, {5, 4}}};
        bool hasCorners = true;
    };
    const Arguments good{pixels, memory, &line, &count};
    std::vector<Fault<Arguments>> faults{
        {qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
        {qorResultNullPointer, [](auto& a) { a.lines = nullptr; }},
        {qorResultNullPointer, [](auto& a) { a.count = nullptr; }},
        {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
        {qorResultStepTooSmall, [](auto& a) { a.step = 0; }},
        {qorResultBadSize, [](auto& a) { a.roi.height = 0; }},
        {qorResultBadSize, [](auto& a) { a.maxLines = 0; }},
        {qorResultBadArgument, [](auto& a) { a.delta.rho = NAN; }},
        {qorResultBadArgument, [](auto& a) { a.delta.rho = 8.01f; }},
        {qorResultBadArgument, [](auto& a) { a.delta.theta = 0; }},
        {qorResultBadArgument, [](auto& a) { a.delta.theta = 3.14159f; }},
        {qorResultBadArgument, [](auto& a) { a.threshold = 0; }},
        {qorResultSizeOver32Bit, [](auto& a) { a.maxLines = 1 << 27; }},
        {qorResultSizeOver32Bit, [](auto& a) { a.delta.rho = 17 / 4.001e6f; }},
    };
    auto whole = [](const Arguments& a) {
        return qoriHoughLine_8u32f_C1R(a.src, a.step, a.roi, a.delta, a.threshold, a.lines, a.maxLines, a.count,
                                       a.buffer);
    };
    expectFaults(good, whole, faults);

    faults.insert(faults.begin(), {qorResultNullPointer, [](auto& a) { a.hasCorners = false; }});
    // The list follows the order of the checks: a missing region comes first, and reversed bounds
    // come just before the two size limits.
    faults.insert(faults.end() - 2, {{qorResultRegionReversed, [](auto& a) { a.corners[1].rho = -6; }},
                                     {qorResultRegionReversed, [](auto& a) { a.corners[0].theta = 5; }},
                                     {qorResultRegionReversed, [](auto& a) { a.corners[0].rho = NAN; }}});
    auto inRegion = [&](const Arguments& a) {
        // The call writes the clamped angles back, so each one gets its own corners. After success
        // -1 and 4 have become 0 and 3.14159; after a failure the corners are unchanged. They are
        // compared as bytes because a NaN never equals itself. Reversed bounds still set the count
        // to 0, while the other faults leave it at -1.
        Region corners = a.corners;
        count = -1;
        const QorResult status = qoriHoughLine_Region_8u32f_C1R(a.src, a.step, a.roi, a.delta, a.lines,
                                                                a.hasCorners ? corners.data() : nullptr, a.maxLines,
                                                                a.count, a.threshold, a.buffer);
        const Region expected = status == qorResultOk ? Region{{{-5, 0}, {5, 3.14159f}}} : a.corners;
        EXPECT_EQ(std::memcmp(&corners, &expected, sizeof corners), 0);
        EXPECT_EQ(count, status == qorResultOk || status == qorResultRegionReversed ? 0 : -1);
        return status;
    };
    expectFaults(good, inRegion, faults);
    EXPECT_EQ(inRegion(good), qorResultOk);
}

TEST(HoughSegments, CheckTheirArgumentsInOrder)
{
    // A step of 1 gives four angles, and 16 + 4 * 8 = 48 bytes is the size of their spec.
    uint8_t pixels[16] = {}, memory[100], specMemory[48];
    QoriPos ends[2];
    int32_t count = -1;
    struct Arguments
    {
        uint8_t *src, *buffer;
        QoriPos* ends;
        int32_t* count;
        QoriHoughProbLineSpec* spec;
        int32_t threshold = 1, length = 0, gap = 0;
        QoriRegionSize roi{4, 4};
        QoriPolarPos delta{17, 1};
    };
    const Arguments good{pixels, memory, ends, &count, reinterpret_cast<QoriHoughProbLineSpec*>(specMemory)};

    expectFaults<Arguments>(
        good, [](const Arguments& a) { return qoriHoughProbLineInit_8u32f_C1R(a.roi, a.delta, 0, a.spec); },
        {{qorResultBadSize, [](auto& a) { a.roi.width = 0; }},
         {qorResultBadArgument, [](auto& a) { a.delta.rho = -1; }},
         {qorResultNullPointer, [](auto& a) { a.spec = nullptr; }},
         {qorResultSizeOver32Bit, [](auto& a) { a.delta.theta = 1e-8f; }}});

    auto search = [&](const Arguments& a) {
        // The spec is rebuilt with the step under test but with the good size and pointer, so
        // setup succeeds and the fault is left for the search to report. This is how a step of 1e6
        // passes here and is refused there.
        EXPECT_EQ(qoriHoughProbLineInit_8u32f_C1R(good.roi, a.delta, 0, good.spec), qorResultOk);
        return qoriHoughProbLine_8u32f_C1R(a.src, 4, a.roi, a.threshold, a.length, a.gap, a.ends, 1, a.count, a.buffer,
                                           a.spec);
    };
    expectFaults<Arguments>(good, search,
                            {{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.ends = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.count = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.spec = nullptr; }},
                             {qorResultBadSize, [](auto& a) { a.roi.height = 0; }},
                             {qorResultBadArgument, [](auto& a) { a.threshold = 0; }},
                             {qorResultBadArgument, [](auto& a) { a.length = -1; }},
                             {qorResultBadArgument, [](auto& a) { a.gap = -1; }},
                             {qorResultBadArgument, [](auto& a) { a.delta.rho = 1e6f; }},
                             {qorResultSizeOver32Bit, [](auto& a) { a.roi.width = 65536; }},
                             {qorResultSizeOver32Bit, [](auto& a) { a.roi.height = 65536; }},
                             {qorResultSizeOver32Bit, [](auto& a) { a.delta.rho = 1e-7f; }}});
    // None of the refused calls may have written the count.
    EXPECT_EQ(count, -1);
}
