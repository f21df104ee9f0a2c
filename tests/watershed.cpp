// Every label is part of the result, on ties too. So each method has a twin here that follows its rules pixel by pixel.

#include <qorcv/segmentation.h>

#include "segmentation/watershed/boundaries.h"
#include "segmentation/watershed/lines.h"
#include "segmentation/watershed/marching.h"
#include "support/faults.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <unistd.h>

using namespace kit;
namespace inner = qor::segmentation::watershed;

namespace {

constexpr int32_t byQueues = qoriSegmentByQueues, bySweeps = qoriSegmentBySweeps;
constexpr int32_t lines4 = qoriSegmentLines4, lines8 = qoriSegmentLines8;
// Both flags together are a case of their own. The byte sweeps then leave corners out and the
// float sweeps and the gradient method include them, while the queues look at corners between
// seeds but not while they grow.
constexpr int32_t lineFlags[] = {0, lines4, lines8, lines4 | lines8};
constexpr float infinite = std::numeric_limits<float>::infinity(), largest = std::numeric_limits<float>::max();

struct Place
{
    int x, y;

    Place operator+(Place step) const { return {x + step.x, y + step.y}; }
    bool operator==(const Place&) const = default;
};
using Steps = std::vector<Place>;
// The order counts: it decides which neighbour is queued first, and so which label wins a tie.
const Steps four{{-1, 0}, {1, 0}, {0, -1}, {0, 1}};
const Steps eight{{-1, 0}, {1, 0}, {0, -1}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

// A plain image for the twins. operator[] does not check its place, whereas `at` gives the
// caller's value for one outside, which lets the rules treat the border as a line or as
// unlabelled.
template<class T>
struct Grid
{
    int width, height;
    std::vector<T> values;

    Grid(int width, int height, T value = {}) : width(width), height(height), values(width * height, value) {}
    // The first row sets the width, so the rows must be equally long.
    Grid(std::initializer_list<std::vector<T>> rows) : width(rows.begin()->size()), height(rows.size())
    {
        for (const auto& row : rows) values.insert(values.end(), row.begin(), row.end());
    }

    T& operator[](Place p) { return values[p.y * width + p.x]; }
    const T& operator[](Place p) const { return values[p.y * width + p.x]; }
    bool has(Place p) const { return p.x >= 0 && p.x < width && p.y >= 0 && p.y < height; }
    T at(Place p, T outside) const { return has(p) ? (*this)[p] : outside; }
    // In raster order. Several twins change labels while they walk these places and depend on
    // having passed the upper and left neighbours.
    std::vector<Place> places() const
    {
        std::vector<Place> all;
        for (int i = 0; i < width * height; ++i) all.push_back({i % width, i / width});
        return all;
    }
};
using Labels = Grid<int>;

// ---- The twins

// A watershed's lines. `isLater` compares two pixels; `gapsLast` leaves the last column's vertical pairs to the end.
void drawLines(Labels& m, int line, bool corners, bool gapsLast, std::function<bool(Place, Place)> isLater)
{
    // Marks the later of two pixels, and on a tie the second. It returns whether that was the
    // second, which callers pass as the current pixel, so true means that the current pixel is now
    // a line and needs no more comparisons.
    auto marksSecond = [&](Place p, Place q) {
        m[isLater(p, q) ? p : q] = line;
        return !isLater(p, q);
    };
    // Compares a pixel with one above it. A place outside reads as a line, so the top row and the
    // sides need no cases of their own.
    auto marksLower = [&](Place p, Place q) { return m.at(p, line) != line && m[p] != m[q] && marksSecond(p, q); };
    const int last = m.width - 1;
    // A single column has no corners, and its vertical pairs are then not put off either.
    corners = corners && m.width > 1;
    for (int y = 0; y < m.height; ++y) {
        int x = 0;
        for (; x < last; ++x)
            if (!marksLower({x, y - 1}, {x, y}) && m[{x, y}] != m[{x + 1, y}] && marksSecond({x, y}, {x + 1, y})) ++x;
        // x is past `last` if the final pixel was marked from its left, and then there is nothing
        // to compare.
        if (x == last && !(corners && gapsLast)) marksLower({x, y - 1}, {x, y});
        // Corners follow once the row's sides are done, so they see the marks those made. The
        // upper left comes before the upper right, which is tried only if the pixel is still
        // unmarked.
        for (x = 0; corners && x <= last; ++x)
            if (m[{x, y}] != line && !marksLower({x - 1, y - 1}, {x, y})) marksLower({x + 1, y - 1}, {x, y});
    }
    for (int y = 1; corners && gapsLast && y < m.height; ++y)
        if (m[{last, y}] != line) marksLower({last, y - 1}, {last, y});
}

// Sweeps over an 8-bit relief, with a flag for each pixel and each row that is to be checked again.
struct KeySweeps
{
    // `first` spreads labels and schedules nothing, `set` also flags the neighbours of what
    // changed, and `check` visits just the flagged pixels.
    enum Pass { first, set, check };

    const Grid<uint8_t>& relief;
    Labels& labels;
    const int norm, width = relief.width, height = relief.height;
    // Norms 0 and 2 connect eight neighbours, 1 and 3 four.
    const bool diagonals = norm == 0 || norm == 2;
    // The start means not reached. It is far above 255 << 23, the greatest key of a seed.
    Grid<int64_t> keys{width, height, int64_t(1) << 40};
    // A parent of {0, 0} is the pixel itself, so one that nothing has reached compares its label
    // with itself and counts as unchanged.
    Grid<Place> parents{width, height};
    Grid<char> isSeed{width, height}, recheck{width, height};
    // Row y has its flag at y + 1, which leaves room to flag the rows above the first and below
    // the last without a check.
    std::vector<char> rowFlags = std::vector<char>(height + 2, true);
    bool changed = false;

    // A step costs 1 in norms 0 and 1, 64 in norm 3, and 11 straight or 15 diagonal in norm 2. The
    // neighbour must lie in the grid.
    int64_t offer(Place p, Place step) const
    {
        return keys[p + step] + (norm == 3 ? 64 : norm != 2 ? 1 : step.x && step.y ? 15 : 11);
    }

    // Takes the cheapest offer from the listed neighbours and then the label of the parent. The
    // list must not lead outside the grid.
    void examine(Place p, const Steps& list, Pass pass)
    {
        // In a check pass seeds are not sorted out here, yet they keep their labels: their key is
        // already as low as their relief allows, and they are their own parent.
        if (pass == check ? !recheck[p] : isSeed[p]) return;
        Place choice = list[0];
        // Strictly less, so on a tie the earlier step in the list wins.
        for (const Place step : list)
            if (offer(p, step) < offer(p, choice)) choice = step;
        int64_t key = offer(p, choice);
        // With one horizontal and one vertical neighbour, norm 3 solves for the arrival of a front
        // from both. d is the difference of the offers. For d = 0 the root is about 90.5, so 64 -
        // 45.25 rounds to 19 and the cost falls from 64 to 45, close to 64 / sqrt(2). At d = 64
        // the gain would be 0, so the formula joins the plain step smoothly.
        if (norm == 3 && list.size() == 2)
            if (const double d = std::abs(offer(p, list[0]) - offer(p, list[1])); d < 64)
                key -= std::lround(64 - (d + std::sqrt(8192 - d * d)) / 2);
        // The relief sits above 23 bits of path length, so a way over lower ground outranks a
        // shorter one. A pixel cannot be cheaper than its own level, which is where a rise
        // swallows the path so far.
        key = std::max(key, int64_t(relief[p]) << 23);

        const bool falls = key < keys[p];
        if (falls) keys[p] = key, parents[p] = choice;
        // A label can also change without a better key, when the parent was taken over by another
        // seed.
        const bool changes = falls || labels[p] != labels[p + parents[p]];
        labels[p] = labels[p + parents[p]];
        if (changes && pass != first) {
            changed = true;
            // The pixel's own flag is cleared afterwards. It comes back if a neighbour changes
            // later.
            for (const Place step : diagonals ? eight : four)
                if (recheck.has(p + step)) recheck[p + step] = true;
        }
        recheck[p] = false;
    }

    // With side -1 rows are taken downwards and hear the row above; with side 1 upwards, hearing
    // the row below. The row without such a neighbour is left out.
    bool sweep(Pass pass, int side)
    {
        // Each of these lists puts its preferred step first, as ties go to the earlier one. The
        // first pixel of a row hears only the neighbouring row, and on the way back only norm 3
        // looks at that row again.
        const Place w{-1, 0}, e{1, 0}, v{0, side}, vw{-1, side}, ve{1, side};
        const Steps start{v}, end = diagonals ? Steps{w, vw, v} : Steps{w, v},
                              back = norm == 3 ? Steps{e, v} : Steps{e};
        // In later passes upwards, the eastern diagonal comes before the western. The last column
        // is given `end` and keeps its preference for the west.
        const Steps middle = !diagonals ? end : pass == check && side > 0 ? Steps{w, ve, v, vw} : Steps{w, vw, v, ve};
        bool any = changed = false;
        for (int y = side < 0 ? 1 : height - 2; y >= 0 && y < height; y -= side) {
            if (pass == check && !rowFlags[y + 1]) continue;
            // With four neighbours, `changed` is carried over from row to row in the set pass.
            // Rows after the first change are then flagged whether or not they changed themselves.
            if (pass == check || diagonals) changed = false;
            for (int x = 0; x < width; ++x) examine({x, y}, x == 0 ? start : x < width - 1 ? middle : end, pass);
            for (int x = width - 2; x >= 0; --x) examine({x, y}, back, pass);
            // The row itself is done and its neighbours become due if something changed. A sweep
            // visits one of them next, the other waits for the opposite sweep.
            if (pass != first) rowFlags[y + 1] = false, rowFlags[y] |= changed, rowFlags[y + 2] |= changed;
            any |= changed;
        }
        return any;
    }

    void run(int32_t flag, int line)
    {
        for (const Place p : labels.places())
            if (labels[p]) isSeed[p] = true, keys[p] = int64_t(relief[p]) << 23;
        // The top row has no row above and is settled along itself, before the downward sweep
        // starts at row 1.
        for (int x = 1; x < width; ++x) examine({x, 0}, {{-1, 0}}, first);
        for (int x = width - 2; x >= 0; --x) examine({x, 0}, {{1, 0}}, first);
        sweep(first, -1);
        sweep(set, 1);
        // The upward sweep decides: if it changes nothing, the loop ends, whatever the downward
        // one did just before.
        do sweep(check, -1);
        while (sweep(check, 1));
        // Corners count only if lines8 stands alone, and the last column's vertical pairs are left
        // to the end.
        if (flag & (lines4 | lines8))
            drawLines(labels, line, !(flag & lines4), true, [&](Place p, Place q) { return keys[p] > keys[q]; });
    }
};

// Sweeps over a float relief, with a flag for each row.
struct FloatSweeps
{
    // `level` is the highest relief on the way from the seed, `distance` the path since that level
    // was reached. They are compared in this order, like the upper and lower part of a byte key.
    struct Pixel
    {
        float level = 0;
        int64_t distance = 0;
        Place parent{};
    };

    const Grid<float>& relief;
    Labels& labels;
    const int norm, width = relief.width, height = relief.height;
    Grid<Pixel> pixels{width, height};
    Grid<char> isSeed{width, height};
    std::vector<char> rowFlags = std::vector<char>(height + 2, false);

    // A NaN compares false with everything, so it is ranked as the lowest level instead.
    float floorAt(Place p) const { return std::isnan(relief[p]) ? -infinite : relief[p]; }

    // Gives the best labelled neighbour, or nothing. Unlike in the byte sweeps, the list may lead
    // outside, which reads as unlabelled.
    std::optional<Pixel> candidate(Place p, const Steps& list) const
    {
        std::optional<Pixel> best;
        for (const Place step : list) {
            if (!labels.at(p + step, 0)) continue;
            // One less than a step costs, because examine adds 1 to what it takes: 10 and 14
            // become 11 and 15, 255 becomes 256.
            const int weight = norm == 3 ? 255 : norm != 2 ? 0 : step.x && step.y ? 14 : 10;
            const Pixel offer{pixels[p + step].level, pixels[p + step].distance + weight, step};
            if (!best || best->level > offer.level) {
                best = offer;
            } else if (best->level == offer.level) {
                // Taken before `best` may be replaced, since both distances are needed afterwards.
                const double sum = best->distance + offer.distance, gap = std::abs(best->distance - offer.distance);
                if (offer.distance < best->distance) best = offer;
                // The front from two sides as in the byte sweeps, at 256 a step; 131072 is 2 * 256
                // * 256. For two neighbours at distance 0 the sum is 510 and the root about 362,
                // which gives 436 - 255 = 181 where one neighbour alone gives 255.
                if (norm == 3 && gap <= 255)
                    best->distance = int64_t(0.5 * (sum + std::sqrt(131072 - gap * gap)) + 0.5) - 255;
            }
        }
        return best;
    }

    bool examine(Place p, const Steps& list)
    {
        const std::optional<Pixel> offer = candidate(p, list);
        if (isSeed[p] || !offer) return false;
        Pixel& own = pixels[p];
        const float r = floorAt(p);
        const int64_t d = offer->distance + 1;
        const bool isLower = own.level > offer->level;
        // The pixel is new, or stands above its own relief and can come down. If its relief is
        // higher than the offer, the distance starts again at 0, else it goes on from the
        // neighbour.
        if (!labels[p] || (isLower && own.level != r)) {
            own = r > offer->level ? Pixel{r, 0, offer->parent} : Pixel{offer->level, d, offer->parent};
        } else if (isLower && own.distance > 1) {
            own = {r, 0, offer->parent};
        } else if (own.level == offer->level && own.distance > d) {
            own = {offer->level, d, offer->parent};
        } else {
            // No better offer, but the parent may have changed its label since. The pixel then
            // follows it and derives level and distance from it again.
            const Pixel parent = pixels[p + own.parent];
            if (labels[p] == labels[p + own.parent]) return false;
            if (own.level == parent.level) own.distance = parent.distance + 1;
            else own = {r > parent.level ? r : parent.level, 0, own.parent};
        }
        labels[p] = labels[p + own.parent];
        return true;
    }

    // The top row hears the row above it, which is not there.
    bool sweep(int side, bool all)
    {
        bool any = false;
        // Downward sweeps start at the top row and upward ones at the last but one.
        for (int y = side < 0 ? 0 : height - 2; y >= 0 && y < height; y -= side) {
            if (!all && !rowFlags[y + 1]) continue;
            bool changed = false;
            // Both runs along the row hear the neighbouring row. A downward sweep goes left to
            // right first, an upward one right to left.
            for (const int way : {-side, side}) {
                const Place behind{-way, 0}, v{0, side};
                const Steps start{v}, rest = norm % 2 ? Steps{behind, v} : Steps{behind, {-way, side}, v, {way, side}};
                for (int i = 0; i < width; ++i) changed |= examine({way > 0 ? i : width - 1 - i, y}, i ? rest : start);
            }
            // Unlike in the byte sweeps, a row that changed stays due itself.
            rowFlags[y + 1] = changed, rowFlags[y] |= changed, rowFlags[y + 2] |= changed;
            any |= changed;
        }
        return any;
    }

    void run(int32_t flag, int line)
    {
        for (const Place p : labels.places())
            if (labels[p]) isSeed[p] = true, pixels[p].level = floorAt(p);
        sweep(-1, true);
        sweep(1, true);
        // Ends as soon as a sweep in either direction changes nothing.
        while (sweep(-1, false) && sweep(1, false)) {
        }
        // Here lines8 brings in the corners even beside lines4, and the last column is treated in
        // turn with the others.
        if (flag & (lines4 | lines8))
            drawLines(labels, line, flag & lines8, false, [&](Place p, Place q) {
                const Pixel &a = pixels[p], &b = pixels[q];
                return a.level > b.level || (a.level == b.level && a.distance > b.distance);
            });
    }
};

void floodByQueues(const Grid<uint8_t>& relief, Labels& labels, int norm, int32_t flag, int line)
{
    // The distinct labels around a place, without unlabelled pixels and lines. Places outside read
    // as lines and drop out too.
    auto labelsAround = [&](Place p, const Steps& steps) {
        std::set<int> found;
        for (const Place step : steps) found.insert(labels.at(p + step, line));
        found.erase(0), found.erase(line);
        return found;
    };
    const Steps& reach = norm ? four : eight;
    const bool withLines = flag & (lines4 | lines8);
    std::vector<std::deque<Place>> queues(256);
    for (const Place p : labels.places()) {
        if (!labels[p]) continue;
        // Seeds enclosed by labels are not queued. This is decided before the seed may become a
        // line, so such a pixel still spreads.
        if (std::any_of(reach.begin(), reach.end(), [&](Place step) { return labels.at(p + step, line) == 0; }))
            queues[relief[p]].push_back(p);
        // Of two touching seeds, the first in raster order becomes the line. The second then sees
        // a line instead of a rival and keeps its label.
        for (const int other : labelsAround(p, flag & lines8 ? eight : four))
            if (withLines && other != labels[p]) labels[p] = line;
    }
    for (int level = 0; level < 256; ++level)
        for (auto& queue = queues[level]; !queue.empty(); queue.pop_front())
            for (const Place step : reach) {
                const Place p = queue.front(), q = p + step;
                if (labels.at(q, line)) continue;
                // A pixel below the present level joins the present queue, because the lower
                // queues have been emptied and are not visited again.
                queues[std::max<int>(relief[q], level)].push_back(q);
                const std::set<int> found = labelsAround(q, flag & lines4 ? four : eight);
                // Without lines the pixel takes the label of the one that reached it. With them it
                // needs exactly one label around: two make it a line, and so does none, which
                // happens beside lines.
                labels[q] = !withLines ? labels[p] : found.size() == 1 ? *found.begin() : line;
            }
}

template<class Level>
Labels flooded(const Grid<Level>& relief, Labels labels, int norm, int32_t flag, int line)
{
    // A single column is swept with the costs and neighbours of norm 1. The queues keep the norm
    // as given.
    const int sweepNorm = relief.width == 1 ? 1 : norm;
    // Floats have sweeps alone; for bytes the queues win if both methods are asked for.
    if constexpr (std::is_same_v<Level, float>) FloatSweeps{relief, labels, sweepNorm}.run(flag, line);
    else if (flag & byQueues) floodByQueues(relief, labels, norm, flag, line);
    else KeySweeps{relief, labels, sweepNorm}.run(flag, line);
    return labels;
}

// Pixels join in the order of their colour difference to a neighbour. While it runs, 255 stands
// for the border and for pixels that wait in the queue, 254 for a line.
Labels grownByGradient(const TestImage<uint8_t>& source, const Labels& seeds, int norm, int32_t flag)
{
    Labels m = seeds;
    auto difference = [&](Place p, Place q) {
        int most = 0;
        for (int c = 0; c < source.channels; ++c)
            most = std::max(most, std::abs(source.at(p.x, p.y, c) - source.at(q.x, q.y, c)));
        return most;
    };
    // This admits 254, so a line can also hand on its value, though it loses ties below.
    auto isLabelled = [&](Place p) { return m[p] > 0 && m[p] < 255; };
    const Steps& reach = norm ? four : eight;
    std::multimap<int, Place> queue; // equal levels stay in the order of their coming
    // The outermost pixels become 255 for good. What is queued therefore lies inside, and its
    // neighbours can be read without a check.
    for (const Place p : m.places())
        if (!m.has(p + Place{-1, -1}) || !m.has(p + Place{1, 1})) m[p] = 255;
    for (const Place p : m.places()) {
        int least = 256;
        for (const Place step : reach)
            if (m[p] == 0 && isLabelled(p + step)) least = std::min(least, difference(p, p + step));
        // Marking at once keeps a pixel from being queued twice, and it does not count as labelled
        // for those after it.
        if (least < 256) queue.insert({least, p}), m[p] = 255;
    }
    // If nothing can grow, the seeds come back as they were, with the border unmarked.
    if (queue.empty()) return seeds;

    while (!queue.empty()) {
        const Place p = queue.extract(queue.begin()).mapped();
        int best = 256;
        for (const Place step : reach)
            if (const int d = difference(p, p + step); isLabelled(p + step))
                if (d < best || (d == best && m[p + step] < 254)) m[p] = m[p + step], best = d;
        // A neighbour with another label, lines and waiting pixels aside, turns the pixel into a
        // line. Without line flags the list is empty.
        for (const Place step : flag& lines8 ? eight : flag& lines4 ? four : Steps{})
            if (m[p + step] > 0 && m[p + step] < 254 && m[p + step] != m[p]) m[p] = 254;
        for (const Place step : reach)
            if (m[p + step] == 0) queue.insert({difference(p, p + step), p + step}), m[p + step] = 255;
    }
    return m;
}

Labels bounded(Labels m, int value, int norm)
{
    // Neighbours to the left and above have been treated already, and a marked one is ignored,
    // which keeps boundaries one pixel wide. With the value 9, the row 1 2 2 1 becomes 1 9 2 9:
    // the second 2 sees a 9 to its left and stays.
    for (const Place p : m.places())
        for (const Place step : norm ? Steps{{-1, 0}, {0, -1}} : Steps{{-1, 0}, {0, -1}, {-1, -1}, {1, -1}})
            if (const int other = m.at(p + step, value); other != value && other != m[p]) m[p] = value;
    return m;
}

// ---- The library

template<class T, class Value>
TestImage<T> testImageOf(const Grid<Value>& grid, int gap = 3)
{
    const TestImage<T> image(grid.width, grid.height, 1, {.gap = gap});
    for (int y = 0; y < grid.height; ++y) std::copy_n(&grid[{0, y}], grid.width, image.row(y));
    return image;
}

template<class Label>
testing::AssertionResult holds(const TestImage<Label>& image, const Labels& labels)
{
    return samePixels(image, [&](int x, int y, int) { return labels[{x, y}]; });
}

// Joins a relief and a label type with their two library functions. `line`, the greatest label, is
// the value that the library draws lines with.
template<class LevelType, class LabelType, auto queryFunction, auto runFunction>
struct Watershed
{
    using Level = LevelType;
    using Label = LabelType;
    static constexpr auto query = queryFunction;
    static constexpr auto run = runFunction;
    static constexpr int line = std::numeric_limits<Label>::max();

    static TestImage<Label> of(const Grid<Level>& relief, const Labels& seeds, int norm, int32_t flag)
    {
        const auto src = testImageOf<Level>(relief, 0);
        const auto marker = testImageOf<Label>(seeds);
        int32_t size = 0;
        EXPECT_EQ(query(src.size(), &size), 0);
        // The placement of the buffer changes with the parity of width plus height, so random
        // sizes try both.
        const WorkBuffer buffer(size, (relief.width + relief.height) % 2 ? 1 : WorkBuffer::atPage);
        const Traps traps;
        EXPECT_EQ(run(src.data(), src.step(), marker.data(), marker.step(), src.size(), norm, flag, buffer.data()), 0);
        return marker;
    }
};
using Bytes = Watershed<uint8_t, uint8_t, qoriSegmentWatershedGetBufferSize_8u_C1R, qoriSegmentWatershed_8u_C1IR>;
using Words =
    Watershed<uint8_t, uint16_t, qoriSegmentWatershedGetBufferSize_8u16u_C1R, qoriSegmentWatershed_8u16u_C1IR>;
using Reals =
    Watershed<float, uint16_t, qoriSegmentWatershedGetBufferSize_32f16u_C1R, qoriSegmentWatershed_32f16u_C1IR>;

// ---- Random cases

constexpr int rounds = 300;

// Tiny, of any shape, large enough for the rarer ties, or with more than 64 blocks in a row.
QoriRegionSize randomSize(Random& random, int round)
{
    if (round % 16 == 0) return {random.value(500, 600), random.value(1, 8)};
    const int most = round % 2 ? 80 : 10;
    return {random.value(1, most), random.value(1, most)};
}

// From none to every second pixel. Some hold the two largest labels.
Labels randomSeeds(Random& random, QoriRegionSize size, int line)
{
    Labels seeds(size.width, size.height);
    // The four limits range from almost no seeds to as many draws as pixels. Draws may hit the
    // same pixel again.
    const int pixels = size.width * size.height, most[] = {2, 5, pixels / 30 + 2, pixels};
    for (int n = random.value(0, most[random.value(0, 3)]); n > 0; --n)
        seeds.values[random.value(0, pixels - 1)] = random.value(0, 9) ? random.value(1, 6) * (line / 7) : line - n % 2;
    return seeds;
}

// Noise of one to five levels, or of all; at the lower end of the range, or at the upper.
void fillRelief(Random& random, std::span<uint8_t> values)
{
    // Five rounds in six have five levels at most, for many ties. With top 4 the values are 0 to 4
    // or 251 to 255.
    const int top = random.value(0, 5) ? random.value(0, 4) : 255, base = random.value(0, 1) * (255 - top);
    for (uint8_t& value : values) value = uint8_t(base + random.value(0, top));
}
void fillRelief(Random& random, std::span<float> values)
{
    const float odd[] = {0.0f, -0.0f, NAN, -NAN, infinite, -infinite, largest};
    // In half of the rounds up to 60 percent of the values are special ones. The ordinary ones
    // start at -1, so both signs occur.
    const int top = random.value(0, 5) ? random.value(0, 4) : 255, oddOnes = random.value(0, 1) * random.value(1, 60);
    for (float& value : values)
        value = random.value(1, 100) <= oddOnes ? odd[random.value(0, 6)] : random.value(0, top) - 1;
}

template<class Kind>
void compareWithTwin(int32_t method, int norms)
{
    Random random(1);
    // Stops after the first failing round, since later ones would only bury its message.
    for (int round = 0; round < rounds && !testing::Test::HasFailure(); ++round) {
        const QoriRegionSize size = randomSize(random, round);
        Grid<typename Kind::Level> relief(size.width, size.height);
        fillRelief(random, relief.values);
        const Labels seeds = randomSeeds(random, size, Kind::line);
        for (int norm = 0; norm < norms; ++norm) {
            // Only this draw differs between norms; relief and seeds are shared.
            const int32_t flag = method | lineFlags[random.value(0, 3)];
            SCOPED_TRACE(testing::Message() << "round " << round << ", norm " << norm << ", flag " << flag);
            EXPECT_TRUE(holds(Kind::of(relief, seeds, norm, flag), flooded(relief, seeds, norm, flag, Kind::line)));
        }
    }
}

TEST(Watershed, SweepsBytesByTheRules) { compareWithTwin<Bytes>(bySweeps, 4); }
TEST(Watershed, SweepsBytesWithWideLabelsByTheRules) { compareWithTwin<Words>(bySweeps, 4); }
TEST(Watershed, SweepsFloatsByTheRules) { compareWithTwin<Reals>(bySweeps, 4); }
// The queues accept norms 0 and 1 alone.
TEST(Watershed, QueuesByTheRules) { compareWithTwin<Bytes>(byQueues, 2); }
TEST(Watershed, QueuesWithWideLabelsByTheRulesAlsoWhenAskedForBoth) { compareWithTwin<Words>(byQueues | bySweeps, 2); }

TEST(Watershed, GivesWorkedExamples)
{
    constexpr int X = 255;
    const Grid<uint8_t> flat(5, 3, 9);
    const Labels twoCorners{{1, 0, 0, 0, 2}, {0, 0, 0, 0, 0}, {0, 0, 0, 0, 0}};
    // In the first case label 1 has to come over 200 and label 2 over 50, so the pixels between go
    // to 2. In the second, both sides offer the pixel of 9 exactly its own level; the run from the
    // left comes first and an equal key does not replace it. With queues the pixel goes to the
    // seed beside it.
    const struct
    {
        const char* shows;
        Grid<uint8_t> relief;
        Labels seeds;
        int norm, flag;
        Labels result;
    } cases[] = {
        {"the lower pass wins", {{200, 10, 10, 10, 50, 10}}, {{1, 0, 0, 0, 0, 2}}, 2, bySweeps, {{1, 2, 2, 2, 2, 2}}},
        {"a slope keeps its first parent", {{0, 5, 9, 0}}, {{1, 0, 0, 2}}, 1, bySweeps, {{1, 1, 1, 2}}},
        {"queues label what they touch", {{0, 5, 9, 0}}, {{1, 0, 0, 2}}, 1, byQueues, {{1, 1, 2, 2}}},
        {"unlike floats", {{0, 1, 1, 0}}, {{1, 0, 0, 2}}, 1, bySweeps, {{1, 1, 2, 2}}},
        {"sides", flat, twoCorners, 0, bySweeps | lines4, {{1, 1, X, 2, 2}, {1, 1, X, 2, 2}, {1, 1, 1, X, 2}}},
        {"corners", flat, twoCorners, 0, bySweeps | lines8, {{1, 1, X, 2, 2}, {1, 1, X, 2, 2}, {1, 1, X, X, 2}}},
        {"the last column is closed", {{0, 0}, {0, 0}}, {{0, 2}, {1, 0}}, 1, bySweeps | lines8, {{X, 2}, {X, X}}},
        {"later passes up prefer the east",
         {{1, 0, 1, 1, 1, 0, 0}, {0, 1, 0, 1, 0, 1, 0}},
         {{0, 0, 0, 0, 0, 0, 0}, {1, 0, 0, 0, 0, 0, 2}},
         0,
         bySweeps,
         {{1, 1, 1, 2, 2, 2, 2}, {1, 1, 1, 1, 2, 2, 2}}},
        {"marching looks only at what is due",
         {{1, 2}, {1, 1}, {2, 0}},
         {{2, 0}, {0, 0}, {0, 1}},
         3,
         bySweeps,
         {{2, 2}, {2, 1}, {2, 1}}}};
    for (const auto& c : cases) EXPECT_TRUE(holds(Bytes::of(c.relief, c.seeds, c.norm, c.flag), c.result)) << c.shows;

    // The run from the left gives the third pixel level 1 and distance 1 with label 1. The offer
    // of level 0 from the right cannot lower its level, and a distance of 1 is not reset. For
    // bytes the key would fall by that 1, which is why label 2 wins there.
    EXPECT_TRUE(holds(Reals::of({{0, 1, 1, 0}}, {{1, 0, 0, 2}}, 1, bySweeps), {{1, 1, 1, 2}}));
    EXPECT_TRUE(holds(Reals::of({{0, 1, 1, 0}}, {{1, 0, 0, 2}}, 1, bySweeps | lines4), {{1, 1, 65535, 2}}));
    // Infinity must rank above the largest finite value. The middle pixel is first reached over
    // infinity and is then won over the lower wall on the right.
    EXPECT_TRUE(holds(Reals::of({{0, infinite, 0, largest, 0}}, {{1, 0, 0, 0, 2}}, 1, bySweeps), {{1, 1, 2, 2, 2}}));
}

// Random images show these once in thousands.
TEST(Watershed, KeepsTheRarestRules)
{
    // Seeds are numbered from 1 in the order of `places`. The first argument only carries the
    // type.
    auto expectTwin = []<class Kind>(Kind, const Grid<typename Kind::Level>& relief, int norm,
                                     std::vector<Place> places) {
        Labels seeds(relief.width, relief.height);
        for (size_t i = 0; i < places.size(); ++i) seeds[places[i]] = 1 + i;
        EXPECT_TRUE(holds(Kind::of(relief, seeds, norm, bySweeps), flooded(relief, seeds, norm, bySweeps, Kind::line)));
    };

    // The last column prefers the west in the later passes up, too.
    const Grid<uint8_t> tall{{1, 0, 2, 0}, {1, 2, 0, 1}, {2, 2, 2, 1}, {0, 0, 2, 1}, {1, 0, 2, 0},
                             {0, 2, 0, 0}, {2, 1, 0, 2}, {1, 0, 2, 1}, {2, 0, 0, 2}};
    expectTwin(Bytes{}, tall, 0, {{0, 5}, {2, 3}, {1, 2}, {0, 1}});

    // A row of floats that is not due stays as it is, though a sweep would change it.
    const Grid<float> reals{
        {1, 0, 1, 1, 1, 1}, {1, 1, 0, 1, 0, 1}, {1, 1, 1, 1, 0, 1}, {0, 1, 0, 1, 0, 1}, {0, 1, 1, 0, 0, 0}};
    expectTwin(Reals{}, reals, 3, {{5, 4}, {3, 0}, {4, 3}, {1, 3}});

    // A valley of diagonal steps, which a higher seed floods first, crosses into the next word of due blocks at 512.
    for (const int rival : {508, 516}) {
        Grid<uint8_t> zigzag(541, 2, 9);
        // The zeros touch at their corners, so norm 0 can follow them across the whole width. The
        // rival's own pixel is raised to 5 to stand in that way.
        for (int x = 0; x < zigzag.width; ++x) zigzag[{x, x % 2}] = x == rival ? 5 : 0;
        // The low seed lies on the valley floor on the other side of 512, so its flood has to
        // cross over before it meets the rival.
        expectTwin(Bytes{}, zigzag, 0, {{rival < 512 ? 540 : 480, 0}, {rival, 0}});
    }
}

// If the two zeros were not one level, two labels would chase each other round a ring of parents for ever.
TEST(Watershed, EndsOnZerosOfBothSigns)
{
    constexpr float Z = -0.0f;
    // clang-format off
    const Grid<float> relief{{-9, -9, -2, -9,  9, -2, -9, -9,  9,  9,  9,  9,  9,  9},
                             {-9,  9,  9, -9, -2, -9,  9, -9,  9,  9, -2, -2, -9,  9},
                             { 0,  Z, -2,  Z,  Z,  0, -1, -9,  Z, -2, -9,  9, -1, -1},
                             { 9, -9,  9,  Z,  Z, -9, -2,  9,  9,  9, -1, -1,  9,  0},
                             { 9,  9,  9,  9, -9, -2,  9, -9, -1, -2,  9,  Z,  9, -9},
                             {-1, -1, -9,  9, -9,  0, -9,  Z,  9, -9, -2, -9,  9, -1},
                             {-1,  9, -2, -2, -9,  9,  9,  Z, -2,  0, -9, -9, -9,  0}};
    // clang-format on
    Labels seeds(14, 7);
    seeds[{0, 1}] = 1, seeds[{4, 2}] = 2, seeds[{1, 3}] = 3, seeds[{0, 6}] = 4;
    alarm(10); // ends the program
    const auto result = Reals::of(relief, seeds, qoriNormL1, bySweeps);
    // Cancelled before the twin runs, so the limit covers the library alone.
    alarm(0);
    EXPECT_TRUE(holds(result, flooded(relief, seeds, qoriNormL1, bySweeps, Reals::line)));
}

TEST(Watershed, SeedOnANaNStopsAtAWall)
{
    Grid<float> relief(21, 9);
    // Both labels offer the wall its own level of 100 at distance 0. The first sweep brings label
    // 1 there, and an equal offer does not replace it, so column 10 belongs to 1.
    for (int y = 0; y < 9; ++y) relief[{10, y}] = 100;
    relief[{0, 0}] = NAN;
    Labels seeds(21, 9);
    seeds[{0, 0}] = 1, seeds[{20, 8}] = 2;
    EXPECT_TRUE(
        samePixels(Reals::of(relief, seeds, qoriNormL1, bySweeps), [](int x, int, int) { return x <= 10 ? 1 : 2; }));
}

TEST(Watershed, LongWaysDoNotWrap)
{
    auto expectSplit = [](auto kind, int width, int firstOfSecond) {
        using Kind = decltype(kind);
        Labels seeds(width, 1);
        seeds.values.front() = 1, seeds.values.back() = 2;
        const auto result = Kind::of({width, 1, 255}, seeds, qoriNormFastMarching, bySweeps);
        EXPECT_TRUE(samePixels(result, [&](int x, int, int) { return x < firstOfSecond ? 1 : 2; }));
    };
    // The relief alone makes a key of 255 << 23 = 2139095040, about 8.4 million below 2^31.
    // Halfway, 200000 steps of 64 add 12.8 million, which would wrap a signed 32-bit key.
    expectSplit(Bytes{}, 400'000, 200'000);
    expectSplit(Reals{}, 8'400'000, 4'200'000); // 256 a step: the first seed's distance would pass 2^31
}

// Every queue holds seeds, and opens a chunk that it does not fill.
TEST(Watershed, QueuesOfAllLevelsFitTheBuffer)
{
    for (const QoriRegionSize size : {QoriRegionSize{1, 300}, {16, 16}, {23, 23}, {33, 31}, {32, 32}}) {
        Grid<uint8_t> relief(size.width, size.height);
        Labels seeds(size.width, size.height);
        // Two successive pixels share a level, and exactly one of them is a seed, as x + y changes
        // parity from one to the next. Levels wrap at 256 on the larger sizes.
        for (const Place p : seeds.places())
            relief[p] = (p.y * size.width + p.x) / 2, seeds[p] = (p.x + p.y) % 2 * (1 + p.y % 9);
        EXPECT_TRUE(holds(Bytes::of(relief, seeds, 1, byQueues), flooded(relief, seeds, 1, byQueues, 255)));
    }
}

TEST(Gradient, GrowsByTheRules)
{
    Random random(2);
    for (int round = 0; round < rounds * 2 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        const QoriRegionSize size = randomSize(random, round);
        const int channels = random.value(0, 1) ? 1 : 3, norm = random.value(0, 1),
                  flag = lineFlags[random.value(0, 3)];
        const TestImage<uint8_t> src(size.width, size.height, channels, {.gap = 0});
        // With a gap of 0 the image is filled as one run of bytes, channels included.
        fillRelief(random, {src.data(), size_t(src.step() * size.height)});
        const Labels seeds = randomSeeds(random, size, 255);
        const auto marker = testImageOf<uint8_t>(seeds);

        const auto query =
            channels == 1 ? qoriSegmentGradientGetBufferSize_8u_C1R : qoriSegmentGradientGetBufferSize_8u_C3R;
        const auto run = channels == 1 ? qoriSegmentGradient_8u_C1IR : qoriSegmentGradient_8u_C3IR;
        int32_t bytes = 0;
        EXPECT_EQ(query(size, &bytes), 0);
        const WorkBuffer buffer(bytes);
        EXPECT_EQ(run(src.data(), src.step(), marker.data(), marker.step(), size, norm, flag, buffer.data()), 0);
        EXPECT_TRUE(holds(marker, grownByGradient(src, seeds, norm, flag)));
    }
}

// Two to five labels, the boundary's among them, in runs of random length.
Labels randomSegments(Random& random, int width, int height, int unit)
{
    Labels labels(width, height);
    // At a run of 12 a new label is drawn for one pixel in twelve on average and may repeat the
    // old one; at 1 it is drawn for each pixel. Runs continue from one row into the next.
    const int top = random.value(1, 4), run = random.value(0, 1) ? 1 : 12;
    int label = 0;
    for (int& value : labels.values) value = label = random.value(1, run) == 1 ? random.value(0, top) * unit : label;
    return labels;
}

template<class Label>
void compareBoundaries(QorResult run(Label*, int32_t, QoriRegionSize, Label, QoriNormCode), int unit)
{
    Random random(3);
    // Going through the widths one by one makes rows end at every offset within a vector.
    for (int width = 1; width <= 200; ++width)
        for (const int norm : {0, 1}) {
            const Labels labels = randomSegments(random, width, random.value(1, 9), unit);
            const auto marker = testImageOf<Label>(labels);
            // The boundary value may equal one of the segments' own labels. Those pixels then
            // count as boundary from the start.
            const Label value = Label(random.value(0, 3) * unit);
            EXPECT_EQ(run(marker.data(), marker.step(), marker.size(), value, norm), 0);
            EXPECT_TRUE(holds(marker, bounded(labels, value, norm))) << "norm " << norm;
        }
}

TEST(Boundaries, FollowTheRasterRule)
{
    compareBoundaries(qoriBoundSegments_8u_C1IR, 63);
    compareBoundaries(qoriBoundSegments_16u_C1IR, 0x3F00);
}

// ---- Sizes and statuses

TEST(Segmentation, ReportsBufferSizes)
{
    const struct
    {
        QorResult (*query)(QoriRegionSize, int32_t*);
        int32_t of640x480, of1x1;
    } cases[] = {{Bytes::query, 5'224'692, 323},
                 {Words::query, 5'534'136, 323},
                 {Reals::query, 2'765'346, 103},
                 {qoriSegmentGradientGetBufferSize_8u_C1R, 5'222'515, 132},
                 {qoriSegmentGradientGetBufferSize_8u_C3R, 5'222'515, 132}};
    for (const auto& c : cases) {
        int32_t size = 0;
        EXPECT_EQ(c.query({640, 480}, &size), 0);
        EXPECT_EQ(size, c.of640x480);
        EXPECT_EQ(c.query({1, 1}, &size), 0);
        // The null pointer is reported ahead of the empty size.
        EXPECT_EQ(c.query({0, 1}, nullptr), qorResultNullPointer);
        EXPECT_EQ(c.query({1, 0}, &size), qorResultBadSize);
        EXPECT_EQ(c.query({16384, 16384}, &size), qorResultSizeOver32Bit);
        EXPECT_EQ(c.query({INT32_MAX, INT32_MAX}, &size), qorResultSizeOver32Bit);
        // The refused queries must leave the earlier result alone.
        EXPECT_EQ(size, c.of1x1);
    }
}

template<class Level, class Label>
void expectRefusals(QorResult run(const Level*, int32_t, Label*, int32_t, QoriRegionSize, QoriNormCode, int32_t,
                                  uint8_t*),
                    int channels, std::initializer_list<std::array<int32_t, 3>> normsFlagsAndStatuses)
{
    struct Arguments
    {
        const Level* src;
        int32_t srcStep;
        Label* marker;
        int32_t markerStep;
        QoriRegionSize roi;
        QoriNormCode norm;
        int32_t flag;
        uint8_t* buffer;
    };
    const Level src[48] = {};
    Label marker[16] = {0, 0, 0, 0, 0, 1};
    // One byte is enough, because a refused call has no business in its buffer.
    uint8_t buffer[1];
    // Steps without any gap, so taking 3 off makes them too small. For wider types the result is
    // misaligned as well, which must then come second.
    const int32_t srcStep = 4 * channels * sizeof(Level), markerStep = 4 * sizeof(Label);
    auto call = [&](const Arguments& a) {
        return run(a.src, a.srcStep, a.marker, a.markerStep, a.roi, a.norm, a.flag, a.buffer);
    };
    std::vector<Fault<Arguments>> faults{{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                                         {qorResultNullPointer, [](auto& a) { a.marker = nullptr; }},
                                         {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
                                         {qorResultBadSize, [](auto& a) { a.roi.height = 0; }},
                                         {qorResultStepTooSmall, [](auto& a) { a.srcStep -= 3; }},
                                         {qorResultStepTooSmall, [](auto& a) { a.markerStep -= 3; }}};
    // 16 | 2 = 18 is long enough for the row but no multiple of a float's size.
    if (sizeof(Level) > 1) faults.push_back({qorResultStepMisaligned, [](auto& a) { a.srcStep |= 2; }});
    if (sizeof(Label) > 1) faults.push_back({qorResultStepMisaligned, [](auto& a) { a.markerStep |= 1; }});
    for (const auto& [norm, flag, status] : normsFlagsAndStatuses) {
        // Norm or flag is wrong from the start, so the faults added to it have to be reported
        // ahead of it.
        Arguments refused{src, srcStep, marker, markerStep, {4, 4}, norm, flag, buffer};
        expectFaults(refused, call, faults);
        EXPECT_EQ(call(refused), status) << norm << ", " << flag;
        refused.roi.width = 1; // which sweeps as norm 1, whatever was asked
        EXPECT_EQ(call(refused), status) << norm << ", " << flag;
    }
    // The one seed is still the only label, so nothing was flooded.
    EXPECT_EQ(std::count(marker, marker + 16, 0), 15);
}

TEST(Segmentation, RefusesInOrder)
{
    constexpr int32_t bad = qorResultBadArgument, unsupported = qorResultModeUnsupported;
    // Norm 2 is valid for the sweeps, but with both methods set the queues decide and refuse it.
    expectRefusals(Bytes::run, 1, {{2, byQueues | bySweeps, bad}, {-1, byQueues, bad}, {4, bySweeps, bad}});
    // Line flags without a method are refused as well.
    expectRefusals(Words::run, 1, {{1, lines4, bad}, {-1, bySweeps, bad}});
    // For floats the queue flag is reported ahead of the bad norm.
    expectRefusals(Reals::run, 1, {{9, byQueues | bySweeps, unsupported}, {1, 0, bad}, {4, bySweeps, bad}});
    expectRefusals(qoriSegmentGradient_8u_C1IR, 1, {{2, 0, bad}});
    expectRefusals(qoriSegmentGradient_8u_C3IR, 3, {{-1, 0, bad}});

    uint16_t marker[4] = {};
    // Each call mends the fault that the one before reported, while norm 2 stays wrong to the end.
    // The step of 3 is short and odd and counts as short; 5 is just odd.
    EXPECT_EQ(qoriBoundSegments_16u_C1IR(nullptr, 0, {0, 1}, 9, 2), qorResultNullPointer);
    EXPECT_EQ(qoriBoundSegments_16u_C1IR(marker, 0, {0, 1}, 9, 2), qorResultBadSize);
    EXPECT_EQ(qoriBoundSegments_16u_C1IR(marker, 3, {2, 1}, 9, 2), qorResultStepTooSmall);
    EXPECT_EQ(qoriBoundSegments_16u_C1IR(marker, 5, {2, 1}, 9, 2), qorResultStepMisaligned);
    EXPECT_EQ(qoriBoundSegments_16u_C1IR(marker, 4, {2, 1}, 9, 2), bad);
}

// ---- What no exported function reaches

// The keys of a relief before any sweep.
struct Started
{
    TestImage<uint8_t> relief, marker;
    qor::Image<uint8_t> labels = qor::imageOf(marker.data(), marker.step(), marker.size());
    WorkBuffer buffer{1 << 16};
    qor::Workspace memory{buffer.data()};
    inner::KeyPlanes planes{qor::imageOf<1, const uint8_t>(relief.data(), relief.step(), relief.size()), labels,
                            memory};
};

template<QoriNormCode norm>
void expectRowBetweenSeeds()
{
    SCOPED_TRACE(norm);
    // Rows 1 and 3 are unlabelled. Row 1 lies between two rows of relief 1, so their offers tie
    // and the upper label 1 wins. Row 3 has relief 1 above and 0 below, so the lower label 3 wins.
    Started s{testImageOf<uint8_t>(Grid<uint8_t>{{1, 1, 1, 1}, {0, 0, 0, 0}, {1, 1, 1, 1}, {0, 0, 0, 0}, {0, 0, 0, 0}}),
              testImageOf<uint8_t>(Labels{{1, 1, 1, 1}, {0, 0, 0, 0}, {2, 2, 2, 2}, {0, 0, 0, 0}, {3, 3, 3, 3}})};
    const inner::Agenda agenda(s.memory, 4, 5);
    // One row is swept at a time, with offers from the rows on both sides of it.
    auto sweep = [&](int y, bool all) {
        const inner::OfferOfBothSides<norm> offer{s.planes, y};
        return agenda.sweep(y, all, inner::RowOfPixels(s.planes, s.labels, y, offer));
    };
    EXPECT_FALSE(sweep(1, false)); // nothing is due
    EXPECT_TRUE(sweep(1, true) && sweep(3, true));
    EXPECT_TRUE(holds(s.marker, {{1, 1, 1, 1}, {1, 1, 1, 1}, {2, 2, 2, 2}, {3, 3, 3, 3}, {3, 3, 3, 3}}));
}

TEST(Watershed, SingleRowTakesTheLowerSideAndOnATieTheUpper)
{
    expectRowBetweenSeeds<qoriNormL1>();
    expectRowBetweenSeeds<qoriNormL2>();
    expectRowBetweenSeeds<qoriNormFastMarching>();
}

TEST(Boundaries, TwoBandsGiveWhatTheWholeImageGives)
{
    Random random(4);
    const Labels segments = randomSegments(random, 40, 20, 1);
    const auto levels = testImageOf<uint8_t>(randomSegments(random, 40, 20, 1));

    Started banded{levels, testImageOf<uint8_t>(segments)};
    // The cut falls between rows 6 and 7. In the single pass of `bounded`, row 7 compares itself
    // with a row 6 that is already marked, and the second band has to give the same.
    inner::markBoundaries<uint8_t>(banded.labels, 0, 7, 255, true);
    inner::markBoundaries<uint8_t>(banded.labels, 7, 20, 255, true);
    EXPECT_TRUE(holds(banded.marker, bounded(segments, 255, qoriNormInf)));

    Started lined{levels, testImageOf<uint8_t>(segments)};
    const inner::WatershedLines<uint8_t, inner::KeyPlanes> lines{lined.labels, lined.planes};
    lines.drawBySidesAndCorners(0, 7, true);
    lines.drawBySidesAndCorners(7, 20, true);
    Labels whole = segments;
    // Reads the library's own starting keys, so the twin orders pixels exactly as the library
    // does.
    auto key = [&](Place p) { return lined.planes.keys[p.y * lined.planes.pitch + p.x]; };
    // The last column is not put off here, unlike in the twin of the full byte sweeps, because the
    // two bands treat it in turn.
    drawLines(whole, 255, true, false, [&](Place p, Place q) { return key(p) > key(q); });
    EXPECT_TRUE(holds(lined.marker, whole));
}

} // namespace
