/*
 * Lets tests call flat and compound morphology functions in one way, and computes by plain loops
 * the image that they should give. A Form gathers what differs between pixel formats; Prepared
 * asks for sizes, initialises a spec from a mask, and its run picks the function by operation and
 * api. byDefinition takes the same case through one or two passes of stageByDefinition, and
 * differenceOf makes hats and gradients. Both sides must get the same mask, mode and border word,
 * whose bits 0-3 name the edge, 4-7 the sides in memory and 8-11 further sides for a first stage.
 */
#pragma once

// Flat and compound morphology for the tests: every function behind one signature, and the operations by definition.
//
//     const Prepared prepared(form, classic, opening, mask, roi);      // a spec and a buffer
//     prepared.run({src, srcStep, dst, dstStep, roi, border, &value});
//     const TestImage expected = byDefinition(source, classic, opening, mode, mask, border, &value);

#include "support/border.h"
#include "support/pixels.h"

#include <functional>
#include <qorcv.h>

namespace kit {

// The order is relied on: Form::functions is indexed by these values, and operation <= erosion
// picks out the two flat operations. A new one needs its place in FORM and in the status tables of
// the tests as well.
enum Operation { dilation, erosion, opening, closing, topHat, blackHat, gradient };
constexpr Operation operations[] = {dilation, erosion, opening, closing, topHat, blackHat, gradient};
enum Api { classic, large };

// ---- Masks

struct Cells
{
    // The cells lie row by row without padding, width * height bytes; a byte other than 0 is a
    // member.
    int width, height;
    std::vector<uint8_t> bytes;

    int members() const { return int(bytes.size() - std::count(bytes.begin(), bytes.end(), 0)); }
    // An even side is raised by one, so the product exceeds the number of cells there are: a full
    // 2x2 mask has 4 members against 3 * 3 = 9, a full 3x3 mask has 9 against 9.
    bool isFullAndOdd() const { return members() == (width | 1) * (height | 1); }
};

inline Cells cellsOf(int width, int height, auto isMember)
{
    Cells mask{width, height, {}};
    // Members get varied bytes from 1 to 255, so a kernel that took 1 or 255 alone for a member
    // would be noticed. The remainder is taken before 1 is added, hence never 0: x = 5, y = 5
    // gives 1 + 255 % 255 = 1.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) mask.bytes.push_back(isMember(x, y) ? 1 + (x * 50 + y) % 255 : 0);
    return mask;
}
inline Cells full(int width, int height)
{
    return cellsOf(width, height, [](int, int) { return true; });
}
inline Cells ring(int radius, int hole = 0)
{
    return cellsOf(2 * radius + 1, 2 * radius + 1, [=](int x, int y) {
        // Squared distance from the centre. With radius 1 the corners have 2 > 1 and drop out,
        // which leaves a plus of 5 cells; a hole of 4 also drops the cells with less than 16.
        const int square = (x - radius) * (x - radius) + (y - radius) * (y - radius);
        return square <= radius * radius && square >= hole * hole;
    });
}
inline Cells scattered(int width, int height)
{
    Random random(width);
    return cellsOf(width, height, [&](int, int) { return random.value(0, 1); });
}

// One for each way through the kernels.
inline std::vector<Cells> allKindsOfMasks()
{
    // Members fill just the rectangle, so the mask can have empty rows and columns around them. An
    // empty rectangle, as in box(3, 4, {}), gives a mask without members, for which
    // stageByDefinition copies the source.
    auto box = [](int width, int height, QoriRegion at) {
        return cellsOf(width, height, [=](int x, int y) {
            return x >= at.x && x < at.x + at.width && y >= at.y && y < at.y + at.height;
        });
    };
    return {full(1, 1),
            box(3, 4, {}),
            full(2, 2),
            full(3, 3),
            full(5, 5),
            full(5, 3),
            full(9, 20),
            full(1, 9),
            full(71, 1),
            full(12, 1),
            full(28, 2),
            box(4, 4, {0, 0, 3, 3}),
            box(9, 8, {0, 6, 2, 2}),
            box(5, 19, {3, 0, 2, 9}),
            ring(1),
            ring(5),
            ring(6, 4),
            scattered(6, 4),
            scattered(11, 8),
            scattered(70, 1),
            {3, 1, {1, 0, 1}},
            box(3, 3, {2, 0, 1, 1})};
}

// ---- The functions

struct Arguments
{
    // Untyped pointers and 64-bit steps and sizes let one struct serve both apis. Callers fill it
    // by position, so the order of the fields is part of its use.
    const void* src;
    int64_t srcStep;
    void* dst;
    int64_t dstStep;
    QoriRegionSizeL roi;
    QoriBorderWord border;
    const void* value;
    // Bit offsets reach the library only through the second constructor of Function; the first
    // ignores them.
    int32_t srcOffset = 0, dstOffset = 0;
    const void* spec = nullptr;
    uint8_t* buffer = nullptr;
};

struct Function : std::function<QorResult(const Arguments&)>
{
    // Step is deduced from the function pointer, and the 64-bit steps and sizes are converted to
    // it. Where Step has 32 bits, a larger number is cut, so tests must give such functions
    // numbers that fit.
    template<class T, class Step, class Size, class Value, class Spec>
    Function(QorResult (*run)(const T*, Step, T*, Step, Size, QoriBorderWord, Value, const Spec*, uint8_t*))
        : function([run](const Arguments& a) {
              return run((const T*)a.src, a.srcStep, (T*)a.dst, a.dstStep, {Step(a.roi.width), Step(a.roi.height)},
                         a.border, valueOf<Value>(a), (const Spec*)a.spec, a.buffer);
          })
    {
    }
    template<class T, class Step, class Size, class Value, class Spec>
    Function(QorResult (*run)(const T*, Step, int32_t, T*, Step, int32_t, Size, QoriBorderWord, Value, const Spec*,
                              uint8_t*))
        : function([run](const Arguments& a) {
              return run((const T*)a.src, a.srcStep, a.srcOffset, (T*)a.dst, a.dstStep, a.dstOffset,
                         {Step(a.roi.width), Step(a.roi.height)}, a.border, valueOf<Value>(a), (const Spec*)a.spec,
                         a.buffer);
          })
    {
    }

private:
    template<class Value>
    static Value valueOf(const Arguments& a)
    {
        // A function that takes the border value by pointer gets the pointer as it is, null
        // included, so that its refusal can be tested. One that takes it by value gets the pixel
        // read here, or 0 for null.
        if constexpr (std::is_pointer_v<Value>) return Value(a.value);
        else return a.value ? *(const Value*)a.value : 0;
    }
};

using Query = QorResult(QoriRegionSize, QoriRegionSize, int32_t*, int32_t*);
template<class Spec>
using Initialiser = QorResult(QoriRegionSize, const uint8_t*, QoriRegionSize, Spec*, uint8_t*);

// The size queries and initialisers here are the classic ones, which differ by format. The large
// ones take type and channels as arguments instead, so Prepared calls them by name.
struct Form
{
    const char* name;
    QorPixelType type;
    int channels;
    Query *flatSizes, *compoundSizes;
    Initialiser<QoriMorphBorderSpec>* initialiseFlat;
    Initialiser<QoriMorphAdvState>* initialiseCompound;
    // Indexed by Operation, then by Api. FORM therefore lists the operations in the order of the
    // enum, and BOTH puts the Border function before the one with _L.
    Function functions[7][2];
};

// clang-format off
#define BOTH(operation, form) {qori##operation##Border_##form, qori##operation##_##form##_L}
// The flat initialiser is wrapped in a lambda so that its spec passes through AnySpec and takes
// whatever pointer type the function declares, while the field keeps one type for all forms. The
// lambda must capture nothing, or it would not convert to a function pointer.
#define FORM(form, type, channels)                                                                                     \
    Form{#form, type, channels, qoriMorphologyBorderGetSize_##form, qoriMorphAdvGetSize_##form,                        \
         [](auto roi, auto mask, auto size, auto spec, auto buffer) {                                                  \
             return qoriMorphologyBorderInit_##form(roi, mask, size, AnySpec{spec}, buffer);                           \
         },                                                                                                            \
         qoriMorphAdvInit_##form,                                                                                      \
         {BOTH(Dilate, form), BOTH(Erode, form), BOTH(MorphOpen, form), BOTH(MorphClose, form),                        \
          BOTH(MorphTophat, form), BOTH(MorphBlackhat, form), BOTH(MorphGradient, form)}}
// clang-format on

struct AnySpec
{
    // Converts to whichever pointer type the called function expects, without checking what the
    // memory holds.
    void* memory;
    template<class Spec>
    operator Spec*() const
    {
        return (Spec*)memory;
    }
};

// Prepared and Row keep references to these objects, so a form passed to them has to live at least
// as long as they do.
inline const Form bits = FORM(1u_C1R, qorPixel1u, 1), bytes1 = FORM(8u_C1R, qorPixel8u, 1),
                  bytes3 = FORM(8u_C3R, qorPixel8u, 3), bytes4 = FORM(8u_C4R, qorPixel8u, 4),
                  words = FORM(16u_C1R, qorPixel16u, 1), shorts = FORM(16s_C1R, qorPixel16s, 1),
                  floats1 = FORM(32f_C1R, qorPixel32f, 1), floats3 = FORM(32f_C3R, qorPixel32f, 3),
                  floats4 = FORM(32f_C4R, qorPixel32f, 4);

// A spec and a buffer of exactly the reported sizes, at odd addresses. The spec is made for another region.
class Prepared
{
public:
    // The spec is sized for the region other and the buffer for roi. The second arguments shift
    // with the region, 1 to 8 for the spec and 1 to 63 for the buffer: 16x2 gives 1 and 3.
    Prepared(const Form& form, Api api, Operation operation, const Cells& mask, QoriRegionSize roi, int mode = 0)
        : form(form), api(api), operation(operation), spec(sizesFor(other, mask).first, 1 + roi.width % 8),
          buffer(sizesFor(roi, mask).second, 1 + roi.height % 63)
    {
        const WorkBuffer cells(mask.bytes.size(), WorkBuffer::atPage); // gone before the spec is used
        std::copy(mask.bytes.begin(), mask.bytes.end(), cells.data());
        EXPECT_EQ(initialise(cells.data(), mask.width, mask.height), qorResultOk);
        // Mode 0 makes no call, so the state is tested as the initialiser leaves it.
        if (mode == 0) return;
        EXPECT_EQ(api == classic ? qoriMorphSetMode(mode, AnySpec{spec.data()})
                                 : qoriMorphSetMode_L(mode, AnySpec{spec.data()}),
                  qorResultOk);
    }

    // The result points into this object, which must outlive it. Any spec or buffer set by the
    // caller is replaced.
    Arguments completed(Arguments arguments) const
    {
        arguments.spec = spec.data();
        arguments.buffer = buffer.data();
        return arguments;
    }
    QorResult run(const Arguments& arguments) const { return form.functions[operation][api](completed(arguments)); }

private:
    static constexpr QoriRegionSize other{3, 200};

    bool isFlat() const { return operation <= erosion; }

    // Called twice by the constructor, which keeps the first half of one result and the second
    // half of the other. The sizes start at 0 and stay so if a query stores nothing.
    std::pair<int64_t, int64_t> sizesFor(QoriRegionSize roi, const Cells& mask) const
    {
        if (api == classic) {
            int32_t spec = 0, buffer = 0;
            (isFlat() ? form.flatSizes : form.compoundSizes)(roi, {mask.width, mask.height}, &spec, &buffer);
            return {spec, buffer};
        }
        const QoriRegionSizeL region{roi.width, roi.height}, size{mask.width, mask.height};
        int64_t spec = 0, buffer = 0;
        // Erosion takes its sizes from the dilation queries. The flat spec size needs neither type
        // nor channels; the compound one needs both.
        if (isFlat()) qoriDilateGetSpecSize_L(region, size, &spec);
        else qoriMorphGetSpecSize_L(region, size, form.type, form.channels, &spec);
        (isFlat() ? qoriDilateGetBufferSize_L : qoriMorphGetBufferSize_L)(region, size, form.type, form.channels,
                                                                          &buffer);
        return {spec, buffer};
    }

    // Of the four ways only the large flat one has separate initialisers for erosion and dilation;
    // only the classic ones take a buffer.
    QorResult initialise(const uint8_t* mask, int width, int height) const
    {
        const AnySpec memory{spec.data()};
        const QoriRegionSizeL region{other.width, other.height};
        if (api == large && isFlat())
            return (operation == erosion ? qoriErodeInit_L : qoriDilateInit_L)(region, mask, {width, height}, memory);
        if (api == large) return qoriMorphInit_L(region, mask, {width, height}, form.type, form.channels, memory);
        if (isFlat()) return form.initialiseFlat(other, mask, {width, height}, memory, buffer.data());
        return form.initialiseCompound(other, mask, {width, height}, memory, buffer.data());
    }

    // These three must stay declared before spec and buffer: members are initialised in order of
    // declaration, and sizesFor reads them to size the other two.
    const Form& form;
    const Api api;
    const Operation operation;
    const WorkBuffer spec, buffer;
};

// ---- The definition

constexpr QoriBorderWord withFirstStage(QoriBorderWord word) { return (word & 0xFF) | (word >> 4 & 0xF0); }

// The pixels that an operation may read beyond the sides in memory.
inline Around reachOf(Api api, Operation operation, const Cells& mask, QoriBorderWord border, QoriRegionSize roi)
{
    // The large two-stage operations run their first stage on a region grown by half a mask on the
    // sides in memory, so they read further out than one mask reaches.
    const bool grows = api == large && operation > erosion && operation != gradient;
    auto reach = [&](QoriBorderWord side, int m, bool mayBeShort) {
        // A side counts if either stage has it in memory, since withFirstStage moves bits 8-11
        // down onto bits 4-7: 0x241 becomes 0x41 | 0x20 = 0x61.
        if (!(withFirstStage(border) & side)) return 0;
        // An even mask reaches less to the left and top: width 4 covers -1 to 2, so 3 / 2 = 1 on
        // the left and 4 / 2 = 2 on the right. A large opening under width 5 needs 2 + 2 = 4.
        return (mayBeShort ? (m - 1) / 2 : m / 2) + (grows && border & side ? m / 2 : 0);
    };
    auto isShort = [&](int n) {
        // Large compound operations may turn the mask, which swaps the short and the long half. In
        // a region one pixel wide, mirroring can bring the long right half back onto the left, so
        // that needs the full reach too.
        return !(api == large && operation > erosion) && !(n == 1 && (border & 15) == qoriEdgeMirror);
    };
    return {reach(qoriEdgeMemLeft, mask.width, isShort(roi.width)),
            reach(qoriEdgeMemTop, mask.height, isShort(roi.height)), reach(qoriEdgeMemRight, mask.width, false),
            reach(qoriEdgeMemBottom, mask.height, false)};
}

// One stage, for the region together with `more` pixels around it.
template<class T>
TestImage<T> stageByDefinition(const TestImage<T>& src, Operation operation, const Cells& mask, bool turned,
                               QoriBorderWord border, const T* value, Around more = {})
{
    // The start of the search, which any pixel in range beats or equals. For floats lowest() is
    // needed, as min() is the smallest positive number.
    const T neutral = operation == dilation ? std::numeric_limits<T>::lowest() : std::numeric_limits<T>::max();
    // x and y count from the region, standsFor from the grown area, hence the shift there and
    // back. With 2 more pixels on the left, x = -2 is asked for as 0 and read from column -2.
    auto pixel = [&](int x, int y, int c) {
        const ptrdiff_t column = standsFor(x + more.left, more.left + src.width + more.right, border,
                                           border & qoriEdgeMemLeft, border & qoriEdgeMemRight);
        const ptrdiff_t row = standsFor(y + more.top, more.top + src.height + more.bottom, border,
                                        border & qoriEdgeMemTop, border & qoriEdgeMemBottom);
        if (column != constantPixel && row != constantPixel) return src.at(column - more.left, row - more.top, c);
        return (border & 15) == qoriEdgeConstant ? value[c] : neutral;
    };
    std::vector<QoriPos> members;
    for (int i = 0; i < mask.width * mask.height; ++i) {
        const int x = i % mask.width - (mask.width - 1) / 2, y = i / mask.width - (mask.height - 1) / 2;
        // Turning negates the positions and inserts them at the front, so the list still runs row
        // by row from the top left. For floats this order can show in the result.
        if (mask.bytes[i])
            members.insert(turned ? members.begin() : members.end(), turned ? QoriPos{-x, -y} : QoriPos{x, y});
    }

    TestImage<T> result(src.width, src.height, src.channels, {.around = more});
    for (int y = result.top(); y < result.bottom(); ++y)
        for (int x = result.left(); x < result.right(); ++x)
            for (int c = 0; c < src.channels; ++c) {
                T best = neutral;
                for (const QoriPos member : members) {
                    const T v = pixel(x + member.x, y + member.y, c);
                    // The new value wins unless best is strictly better, so a NaN replaces best
                    // and is replaced by the next member: 1, NaN, 0 dilates to 0. Swapping the
                    // operands would change this.
                    best = (operation == dilation ? best > v : best < v) ? best : v;
                }
                // Without members the search would leave neutral everywhere. A one-cell mask is
                // copied too, because the search would turn minus infinity into lowest() in a
                // dilation.
                result.at(x, y, c) = members.empty() || mask.bytes.size() == 1 ? src.at(x, y, c) : best;
            }
    return result;
}

template<class T>
TestImage<T> differenceOf(const TestImage<T>& a, const TestImage<T>& b, bool clamped)
{
    using Limits = std::numeric_limits<T>;
    TestImage<T> result(a.width, a.height, a.channels);
    for (int y = 0; y < a.height; ++y)
        for (int x = 0; x < a.width * a.channels; ++x) {
            // Small integers are subtracted as int and saturated afterwards: 16-bit 30000 - -10000
            // = 40000 becomes 32767, and 8-bit 10 - 20 becomes 0 instead of wrapping.
            auto difference = a.row(y)[x] - b.row(y)[x];
            if constexpr (std::is_integral_v<T>) difference = std::clamp<int>(difference, Limits::min(), Limits::max());
            // With clamped set a NaN becomes 0 as well, since it is not greater than 0.
            result.row(y)[x] = !clamped || difference > 0 ? difference : 0;
        }
    return result;
}

// Sides of a first stage count for the large opening, closing and hats alone.
template<class T>
TestImage<T> byDefinition(const TestImage<T>& src, Api api, Operation operation, int mode, const Cells& mask,
                          QoriBorderWord border, const T* value)
{
    // Bit 0 of the mode keeps the mask as it is in the second stage; without it the mask is turned
    // by half a turn.
    const bool turned = !(mode & 1), classicFloats = api == classic && std::is_floating_point_v<T>;
    auto oneStage = [&](Operation stage, bool turned) {
        return stageByDefinition(src, stage, mask, turned, border, value);
    };
    auto twoStages = [&](Operation first, Operation second) {
        // A word without an edge, such as 0xF0, serves the first stage but gives the second edge
        // 5. Classic calls drop the sides here, because between then holds nothing around the
        // region.
        const QoriBorderWord edge = border & 15 ? border & 15 : 5, sides = api == large ? border & 0xF0 : 0;
        // Width and height need different margins: a 5x3 mask with all sides in memory adds 2
        // columns left and right and 1 row above and below.
        const Around across = inMemory(sides, mask.width / 2), down = inMemory(sides, mask.height / 2);
        const TestImage<T> between =
            stageByDefinition(src, first, mask, false, api == large ? withFirstStage(border) : border, value,
                              {across.left, down.top, across.right, down.bottom});
        return stageByDefinition(between, second, mask, turned, edge | sides, value);
    };
    // Large hats keep negative differences only with bit 2 of the mode set. Classic hats cut them
    // to 0 for floats, while signed integers keep them.
    const bool hatIsClamped = api == large ? !(mode & 4) : classicFloats;
    switch (operation) {
    case opening: return twoStages(erosion, dilation);
    case closing: return twoStages(dilation, erosion);
    case topHat: return differenceOf(src, twoStages(erosion, dilation), hatIsClamped);
    case blackHat: return differenceOf(twoStages(dilation, erosion), src, hatIsClamped);
    case gradient:
        // Both stages read the source itself, so no intermediate image or margin is involved.
        return differenceOf(oneStage(dilation, false), oneStage(erosion, api == large && turned), classicFloats);
    default: return oneStage(operation, false);
    }
}

// A case, and how it is named in a failure.
struct Case
{
    Api api;
    Operation operation;
    Cells mask;
    QoriRegionSize roi;
    QoriBorderWord border;
    int mode = 0;

    friend std::ostream& operator<<(std::ostream& out, const Case& c)
    {
        return out << (c.api == classic ? "classic" : "large") << " operation " << c.operation << ", mode " << c.mode
                   << ", mask " << c.mask.width << "x" << c.mask.height << " of " << c.mask.members() << ", region "
                   << c.roi.width << "x" << c.roi.height << ", border 0x" << std::hex << c.border << std::dec;
    }
};

// Any size that the kernels tell apart, any of the edges with any sides in memory, and any mode.
inline Case randomCase(Random& random, Operation operation, const Cells& mask, int wide,
                       std::vector<QoriBorderWord> edges)
{
    // Returns a copy, so a temporary array may be passed. The candidates in braces are drawn from
    // left to right before one is chosen, which keeps the sequence of draws fixed.
    auto among = [&](const auto& values) { return values[random.value(0, int(values.size()) - 1)]; };
    const Api api = Api(random.value(0, 1));
    const int width = among(std::array{random.value(1, 3), random.value(1, 70), random.value(wide, wide + 40)});
    const int height = among(std::array{random.value(1, 3), random.value(1, 3 * mask.height + 2)});
    // The classic gradient refuses this edge. The list is the function's own copy, and it must
    // hold some other edge, or among would have nothing to choose from.
    if (api == classic && operation == gradient) std::erase(edges, qoriEdgeNeutral);
    QoriBorderWord border = among(edges) | among(std::array{0, random.value(0, 15) << 4});
    if (api == large && operation > erosion) border |= among(std::array{0, random.value(0, 15) << 8});
    // One case in ten replaces the whole word, first-stage sides included, by all sides in memory
    // and no edge.
    if (random.value(0, 9) == 0) border = qoriEdgeMemAll;
    return {api, operation, mask, {width, height}, border, operation > erosion ? among(std::array{0, 0, 1, 4, 5}) : 0};
}

} // namespace kit
