// Dilation and erosion of packed 1-bit images. A row is too short for a pass of its own, so a band of rows with their
// margins is copied into the buffer, one behind the other, as one string of bits. A cell of the mask is then an offset
// into it, and a pass joins a few shifted strings; what a shift drags in from the next row lands in columns that nobody
// copies out. Rows are copied by whole bytes, in and out: the passes shift them from where they begin in a byte of the
// source to where they do so in the destination.

#include "morphology/bits.h"

#include "border/border.h"
#include "frame/entry.h"
#include "morphology/oddities.h"
#include "morphology/sizes.h"
#include "morphology/source.h"
#include "qorcv/morphology.h"

namespace qor::morphology {
namespace {

template<class Byte = const uint8_t>
BitsFrom<Byte> rowOf(const Plane& plane, ptrdiff_t y)
{
    return {plane.first + y * plane.step, plane.bitOffset};
}

// Sets or clears the bits [from, to) of a row in the band, and up to a register of those behind them.
void fillBits(uint8_t* row, ptrdiff_t from, ptrdiff_t to, uint8_t bits)
{
    uint8_t* const first = row + from / 8;
    replaceBits(*first, bits, 0xFF << from % 8);
    for (uint8_t* next = first + 1; next < row + (to + 7) / 8; next += 32) {
        store(next, filled(bits));
    }
}

// Rows of the source with their margins. As whole bytes are copied, a row begins at the same bit of a byte as in the
// source: the first one like it from bit `least` on. That is where the results begin in a byte of the destination, and
// results can begin sooner than the rows that they come from, but not later.
class PaddedRows
{
public:
    PaddedRows(const Call& call, const StructuringElement& element, uint8_t neutral, int least)
        : src(call.src), roi(call.roi), border(call.border), before(element.anchor.x),
          begin(least + ((src.bitOffset - before - least) & 7)), end(begin + roi.width + element.width - 1),
          hasSameMargins(border.columns.edge != Edge::replicate || holdsOriginals(element, Edge::replicate)),
          value(call.edge() == qoriEdgeConstant ? -(*(const uint8_t*)call.value != 0) : neutral)
    {
    }

    ptrdiff_t start() const { return begin; } // in bits, up to 14
    ptrdiff_t stride() const { return (end + 7) / 8; }

    // Writes up to a register further than the row goes. `replacesRow` tells that another row was there.
    void write(ptrdiff_t y, uint8_t* out, bool replacesRow) const
    {
        const ptrdiff_t source = border.rows.source(y, roi.height);
        if (source == madeUp) return fillBits(out, 0, end, value);

        const BitsFrom<const uint8_t> row = rowOf(src, source);
        auto marginAt = [&](BitsFrom<const uint8_t> pixel) -> uint8_t {
            return hasSameMargins ? value : -(*pixel.firstByte() >> pixel.firstBit() & 1);
        };
        const ptrdiff_t first = begin + before, from = border.columns.low ? begin : first;
        const ptrdiff_t to = border.columns.high ? end : first + roi.width;
        uint8_t* const copied = out + from / 8;
        const bool keepsMargins = replacesRow && hasSameMargins; // but for the bits that come with the copied bytes
        if (!keepsMargins) fillBits(out, 0, from, marginAt(row));
        std::copy_n((row + (from - first)).firstByte(), (to + 7) / 8 - from / 8, copied);
        replaceBits(*copied, marginAt(row), (1 << from % 8) - 1);
        if (to == end) return;
        if (keepsMargins) replaceBits(out[to / 8], value, 0xFF << to % 8);
        else fillBits(out, to, end, marginAt(row + (roi.width - 1)));
    }

private:
    const Plane src;
    const QoriRegionSizeL roi;
    const Border border;
    const ptrdiff_t before, begin, end;
    const bool hasSameMargins;
    const uint8_t value;
};

// The bytes behind a band that are written or read, and what it takes besides to align it and the runs.
constexpr ptrdiff_t overrun = 32, bandAlignment = 32, bandSlack = overrun + bandAlignment + alignof(Run);

// Bands fit the first cache, unless too many of their rows would then be those that two bands share. The buffer always
// has room for the runs and for two bands as high as the mask.
ptrdiff_t rowsOfBand(ptrdiff_t width, ptrdiff_t stride, const StructuringElement& element)
{
    constexpr ptrdiff_t cachedBytes = 16 << 10;
    const ptrdiff_t height = element.height, wanted = std::max(cachedBytes / stride, 5 * height);
    const auto room = ptrdiff_t(leastBitBufferBytes(width, element.width, height) - element.runs.size_bytes());
    return std::clamp((room / 2 - bandSlack) / stride, height, wanted);
}

// The results for a band of `pitch` bits a row, which begin as many bits sooner than its rows as are skipped.
template<class Pass>
Line<Pass> lineOfBand(const uint8_t* band, ptrdiff_t pitch, ptrdiff_t skipped, ptrdiff_t results,
                      const StructuringElement& element, uint8_t* room)
{
    auto tapAt = [=, anchor = element.anchor](QoriPos cell) {
        return BitsFrom<const uint8_t>{band, (anchor.y + cell.y) * pitch + anchor.x + cell.x};
    };
    if (!element.isBox())
        return lineOfRuns<Pass>(element, room, results, 1, [=](QoriPos cell) { return tapAt(cell) + skipped; });

    const QoriRegion& box = element.bounds;
    Line<Pass> line(room, skipped + results + (box.height - 1) * pitch + box.width - 1);
    line.add(tapAt({box.x, box.y}));
    line.widen(box.height, pitch);
    line.skip(skipped); // not before: down a box, whole bytes are joined
    line.widen(box.width, 1);
    return line;
}

// Copies `count` bits from the byte at `from`, where they begin at the same bit as in `to`. No other bit changes.
void copyAligned(BitsFrom<uint8_t> to, const uint8_t* from, ptrdiff_t count)
{
    uint8_t* const out = to.firstByte();
    const ptrdiff_t end = to.firstBit() + count, last = (end - 1) / 8;
    const int inFirst = 0xFF << to.firstBit(), inLast = 0xFF >> (-end & 7);
    if (last == 0) return replaceBits(*out, *from, inFirst & inLast);
    replaceBits(*out, *from, inFirst);
    std::copy_n(from + 1, last - 1, out + 1);
    replaceBits(out[last], from[last], inLast);
}

template<class Best>
void filter(const Call& call, StructuringElement element)
{
    const auto [width, height] = call.roi;
    if (element.onlyCopies()) {
        for (ptrdiff_t y = 0; y < height; ++y)
            combineBits(rowOf<uint8_t>(call.dst, y), rowOf(call.src, y), width, [](auto, auto bits) { return bits; });
        return;
    }

    Workspace work(call.buffer);
    if (element.runs.empty() && !element.isBox()) element.listRuns(work);
    const int firstResult = call.dst.bitOffset & 7; // the bit where a row of results begins
    const PaddedRows rows(call, element, Best::neutral, firstResult);
    const ptrdiff_t stride = rows.stride(), bandRows = rowsOfBand(width, stride, element);
    uint8_t* const band = work.take<uint8_t>(bandRows * stride + overrun, bandAlignment);
    uint8_t* const room = work.take<uint8_t>(bandRows * stride + overrun, bandAlignment);

    const ptrdiff_t shared = element.height - 1, pitch = 8 * stride;
    for (ptrdiff_t top = 0, count; top < height; top += count) {
        count = std::min<ptrdiff_t>(bandRows - shared, height - top);
        const ptrdiff_t kept = top > 0 ? shared : 0; // from the band before
        std::copy_n(band + (bandRows - kept) * stride, kept * stride, band);
        for (ptrdiff_t i = kept; i < count + shared; ++i)
            rows.write(top - element.anchor.y + i, band + i * stride, top > 0);
        const ptrdiff_t length = (count - 1) * pitch + firstResult + width, skipped = rows.start() - firstResult;
        const uint8_t* const results = lineOfBand<BitPass<Best>>(band, pitch, skipped, length, element, room).settle();
        for (ptrdiff_t i = 0; i < count; ++i)
            copyAligned(rowOf<uint8_t>(call.dst, top + i), results + i * stride, width);
    }
}

QorResult runOnBits(const Call& call, Stage stage, const StructuringElement& element)
{
    if (call.hasNegativeOffset() || isEmpty(call.roi)) return qorResultBadSize;
    if (call.longerSide() > INT32_MAX) return qorResultSizeOver32Bit;
    if (const QorResult fault = call.checkSteps()) return fault;
    if (!suitsOneStage(call.border) || call.edge() == qoriEdgeMirror) return qorResultBorderUnsupported;
    if (checksValueBeforeInPlace(stage) && call.lacksValue()) return qorResultNullPointer;
    if (call.src.first == call.dst.first) return qorResultInPlaceUnsupported;
    if (call.lacksValue()) return qorResultNullPointer;
    if (!element.cells) return qorResultSpecMismatch; // a spec of zeros
    if (stage == Stage::erosion) filter<AllBits>(call, element);
    else filter<AnyBit>(call, element);
    return qorResultOk;
}

void subtractBits(const Call& call, const Plane& a, const Plane& b, bool)
{
    auto combine = [&](const Plane& other, auto rule) {
        for (ptrdiff_t y = 0; y < call.roi.height; ++y)
            combineBits(rowOf<uint8_t>(call.dst, y), rowOf(other, y), call.roi.width, rule);
    };
    if (&a == &call.dst) combine(b, [](auto own, auto other) { return own & ~other; });
    else combine(a, [](auto own, auto other) { return other & ~own; });
}

constexpr Form packedForm{qorPixel1u, 1, 1, 1, runOnBits, subtractBits};

template<Operation operation, class Spec>
QorResult classicBits(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst, int32_t dstStep,
                      int32_t dstBitOffset, QoriRegionSize roi, QoriBorderWord border, uint8_t value, const Spec* spec,
                      uint8_t* buffer)
{
    const Plane from{(uint8_t*)src, srcStep, srcBitOffset}, to{dst, dstStep, dstBitOffset};
    return operation({packedForm, true, from, to, {roi.width, roi.height}, border, &value, spec, buffer});
}

template<Operation operation, class Spec>
QorResult largeBits(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst, int64_t dstStep,
                    int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* value,
                    const Spec* spec, uint8_t* buffer)
{
    const Plane from{(uint8_t*)src, srcStep, srcBitOffset}, to{dst, dstStep, dstBitOffset};
    uint8_t copy[1];
    return operation({packedForm, false, from, to, roi, border, copiedValue(value, border, copy), spec, buffer});
}

} // namespace

ENTRY(qoriDilateBorder_1u_C1R, classicBits<dilation>)
ENTRY(qoriDilate_1u_C1R_L, largeBits<dilation>)
ENTRY(qoriErodeBorder_1u_C1R, classicBits<erosion>)
ENTRY(qoriErode_1u_C1R_L, largeBits<erosion>)
ENTRY(qoriMorphOpenBorder_1u_C1R, classicBits<opening>)
ENTRY(qoriMorphOpen_1u_C1R_L, largeBits<opening>)
ENTRY(qoriMorphCloseBorder_1u_C1R, classicBits<closing>)
ENTRY(qoriMorphClose_1u_C1R_L, largeBits<closing>)
ENTRY(qoriMorphTophatBorder_1u_C1R, classicBits<topHat>)
ENTRY(qoriMorphTophat_1u_C1R_L, largeBits<topHat>)
ENTRY(qoriMorphBlackhatBorder_1u_C1R, classicBits<blackHat>)
ENTRY(qoriMorphBlackhat_1u_C1R_L, largeBits<blackHat>)
ENTRY(qoriMorphGradientBorder_1u_C1R, classicBits<gradient>)
ENTRY(qoriMorphGradient_1u_C1R_L, largeBits<gradient>)

} // namespace qor::morphology
