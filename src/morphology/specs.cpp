// The specs of flat and compound morphology: their sizes, their initialisers and the modes. A flat spec is one
// structuring element, a compound one that element and its turned twin. Neither depends on the region or, but for the
// classic ones of 1-bit images, on the pixels.

#include "frame/checks.h"
#include "frame/entry.h"
#include "morphology/element.h"
#include "morphology/sizes.h"
#include "qorcv/morphology.h"

namespace qor::morphology {
namespace {

// A classic spec of 1-bit images has no room for runs; those functions list them in their buffer.
enum class Runs { listed, unlisted };

// Lays an element into `memory` and, if wanted, its runs straight behind the call that builds it,
// from the same workspace. The sides are narrowed to 32 bits here, so the initialisers with 64-bit
// sizes refuse masks of too many cells before they come this far.
template<class Size>
const StructuringElement* build(Workspace& memory, const uint8_t* mask, Size size, Runs runs,
                                Orientation orientation = Orientation::asGiven)
{
    StructuringElement& element = buildElement(memory, mask, int32_t(size.width), int32_t(size.height), orientation);
    if (runs == Runs::listed) element.listRuns(memory);
    return &element;
}

// The element is the first thing taken from the workspace over the spec; a flat spec has no head
// of its own in front of it.
template<class Size>
void buildFlat(void* spec, const uint8_t* mask, Size size, Runs runs)
{
    Workspace memory(spec);
    build(memory, mask, size, runs);
}

// The head is taken before both elements, so that it lies where `setMode` looks for it through
// `headOf`.
template<class Size>
void buildCompound(void* spec, const uint8_t* mask, Size size, Runs runs)
{
    Workspace memory(spec);
    CompoundSpec& compound = *memory.take<CompoundSpec>(1);
    // A braced list is worked out from left to right, so the element as given is laid down before
    // the turned one. The assignment replaces the whole head: a mode set before does not outlast
    // another initialisation.
    compound = {build(memory, mask, size, runs), build(memory, mask, size, runs, Orientation::turned)};
}

// The sizes of compound morphology, from those of a stage. The buffer holds an image with a margin for `reaches` masks.
template<class Size>
Bytes compoundSpecBytes(Size mask, Bytes stageSpec)
{
    // `| 1` rounds a side up to an odd number. A mask of 4 x 3 counts as 5 x 3, which gives 15
    // bytes on top of the two stage specs and the fixed 64.
    return Bytes(mask.width | 1) * (mask.height | 1) + 2 * stageSpec + 64;
}
// `& ~1` gives twice the half of a side, the margin at both ends together. A region of 100 x 50
// with a mask of 5 x 4 and two reaches grows by 2 * 4 each way, to 108 x 58. The product is made
// in 64 bits, so 32-bit sizes do not overflow in it.
template<class Size>
QoriRegionSizeL grown(Size roi, Size mask, int reaches)
{
    return {roi.width + reaches * int64_t(mask.width & ~1), roi.height + reaches * int64_t(mask.height & ~1)};
}
// `pixelBytes` is that of a whole pixel with its channels. Each row is rounded up to 32 bytes: 108
// pixels of 3 bytes take 352 instead of 324, and 58 such rows 20416, to which the buffers of two
// stages are added.
Bytes compoundBufferBytes(QoriRegionSizeL image, int pixelBytes, Bytes stageBuffer)
{
    return image.height * roundedUp(Bytes(image.width) * pixelBytes, 32) + 2 * stageBuffer;
}

// ---- Classic

struct Sizes
{
    // Wider than the 32-bit results of the classic functions, so that `answerSizes` can still see
    // a size that does not fit.
    Bytes spec, buffer;
};

template<class T, int channels>
Sizes flat(QoriRegionSize roi, QoriRegionSize mask)
{
    return {flatSpecBytes(mask.width, mask.height),
            flatBufferBytes(roi.width, roi.height, mask.width, mask.height, sizeof(T), channels)};
}

// Unlike for the other types, the height of the region plays no part here.
Sizes flatOfBits(QoriRegionSize roi, QoriRegionSize mask)
{
    return {bitSpecBytes(mask.width, mask.height), bitBufferBytes(roi.width, mask.width, mask.height)};
}

// The stage is asked about the region as it is, while the image between the stages gets a margin
// for one mask.
template<auto stageSizes, int pixelBytes>
Sizes twoStages(QoriRegionSize roi, QoriRegionSize mask)
{
    const Sizes stage = stageSizes(roi, mask);
    return {compoundSpecBytes(mask, stage.spec), compoundBufferBytes(grown(roi, mask, 1), pixelBytes, stage.buffer)};
}
template<class T, int channels>
constexpr auto compound = twoStages<flat<T, channels>, sizeof(T) * channels>;
// The image between the stages is counted with a byte for each 1-bit pixel.
constexpr auto compoundOfBits = twoStages<flatOfBits, 1>;

template<auto sizesFor>
QorResult answerSizes(QoriRegionSize roi, QoriRegionSize mask, int32_t* specSize, int32_t* bufferSize)
{
    if (!specSize || !bufferSize) return qorResultNullPointer;
    if (isEmpty(roi) || isEmpty(mask)) return qorResultBadSize;
    const Sizes sizes = sizesFor(roi, mask);
    // One test covers both sizes, and it comes before either is written: on any failure the
    // caller's two values stay as they were.
    if (std::max(sizes.spec, sizes.buffer) > INT32_MAX) return qorResultSizeOver32Bit;
    *specSize = int32_t(sizes.spec);
    *bufferSize = int32_t(sizes.buffer);
    return qorResultOk;
}

// `runs` is given in the table of entries, but `Spec` is left to the signature of the entry. That
// type alone decides between one element and two.
template<Runs runs, class Spec>
QorResult initialise(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize, Spec* spec, uint8_t* buffer)
{
    // The buffer has to be there, though nothing is written to it; the region is likewise checked
    // and then left aside.
    if (!mask || !spec || !buffer) return qorResultNullPointer;
    if (isEmpty(roi) || isEmpty(maskSize)) return qorResultBadSize;
    if constexpr (std::is_same_v<Spec, QoriMorphAdvState>) buildCompound(spec, mask, maskSize, runs);
    else buildFlat(spec, mask, maskSize, runs);
    return qorResultOk;
}

// ---- With 64-bit sizes

bool isTooLarge(QoriRegionSizeL roi) { return std::max(roi.width, roi.height) > INT32_MAX; }
// Counts the cells with odd sides, as the spec sizes do. A mask of 46340 x 46340 would fit with
// 2147395600 cells, but it counts as 46341 x 46341, which is 2147488281 and over the limit.
bool hasTooManyCells(QoriRegionSizeL mask) { return Bytes(mask.width | 1) * (mask.height | 1) > INT32_MAX; }

// `valueBytesOf` has to give something other than 0 for a supported type; 1-bit pixels are let
// through by name. Callers take a result that is not zero as the fault to pass on.
QorResult checkPixels(QorPixelType type, int32_t channels)
{
    if (type != qorPixel1u && !valueBytesOf(type)) return qorResultDataTypeUnsupported;
    return channels == 1 || channels == 3 || channels == 4 ? qorResultOk : qorResultChannelsUnsupported;
}

// A pixel of 1 bit counts as a byte.
int countedBytes(QorPixelType type) { return std::max(valueBytesOf(type), 1); }

// Takes the bytes of one value and the channels apart, whereas `compoundBufferBytes` wants their
// product.
Bytes stageBufferBytes(QoriRegionSizeL roi, QoriRegionSizeL mask, QorPixelType type, int32_t channels)
{
    return flatBufferBytesL(roi.width, roi.height, mask.width, mask.height, countedBytes(type), channels);
}

QorResult checkFlatQuery(QoriRegionSizeL roi, QoriRegionSizeL mask, QorPixelType type, int32_t channels, int64_t* size)
{
    if (!size) return qorResultNullPointer;
    // The order of the tests decides which fault is told: a region that is too wide and has no
    // height is reported as too large here, but as empty by `initialiseFlatL`.
    if (isTooLarge(roi)) return qorResultSizeOver32Bit;
    if (isEmpty(roi) || isEmpty(mask)) return qorResultBadSize;
    if (const QorResult fault = checkPixels(type, channels)) return fault;
    // A side of the mask is refused as empty, too, if it is so when cut to 32 bits.
    if (isEmpty(QoriRegionSize{int32_t(mask.width), int32_t(mask.height)})) return qorResultBadSize;
    // The sides are not cut for this test. A mask of 2^32 + 5 by 1 passes the one above as 5 by 1
    // and is refused here.
    return hasTooManyCells(mask) ? qorResultSizeOver32Bit : qorResultOk;
}

QorResult flatSpecSizeL(QoriRegionSizeL roi, QoriRegionSizeL mask, int64_t* size)
{
    // The query has no pixel type, so 8-bit pixels of one channel fill the parameters of the
    // shared check.
    if (const QorResult fault = checkFlatQuery(roi, mask, qorPixel8u, 1, size)) return fault;
    return answerSize(size, flatSpecBytesL(roi.width, mask.width, mask.height));
}

QorResult flatBufferSizeL(QoriRegionSizeL roi, QoriRegionSizeL mask, QorPixelType type, int32_t channels, int64_t* size)
{
    if (const QorResult fault = checkFlatQuery(roi, mask, type, channels, size)) return fault;
    return answerSize(size, stageBufferBytes(roi, mask, type, channels));
}

QorResult initialiseFlatL(QoriRegionSizeL roi, const uint8_t* mask, QoriRegionSizeL maskSize, QoriMorphSpecL* spec)
{
    if (!mask || !spec) return qorResultNullPointer;
    if (isEmpty(roi) || isEmpty(maskSize)) return qorResultBadSize;
    // Has to come before the building, which narrows the sides of the mask to 32 bits.
    if (isTooLarge(roi) || hasTooManyCells(maskSize)) return qorResultSizeOver32Bit;
    buildFlat(spec, mask, maskSize, Runs::listed);
    return qorResultOk;
}

QorResult checkCompound(QoriRegionSizeL roi, QoriRegionSizeL mask, QorPixelType type, int32_t channels)
{
    if (isEmpty(roi) || isEmpty(mask)) return qorResultBadSize;
    if (isTooLarge(roi)) return qorResultSizeOver32Bit;
    if (const QorResult fault = checkPixels(type, channels)) return fault;
    // The region must still fit when it has grown by two masks. A width of 2147483640 does so by
    // itself, but with a mask 5 wide it becomes 2147483648, one too many.
    return hasTooManyCells(mask) || isTooLarge(grown(roi, mask, 2)) ? qorResultSizeOver32Bit : qorResultOk;
}

QorResult compoundSpecSizeL(QoriRegionSizeL roi, QoriRegionSizeL mask, QorPixelType type, int32_t channels,
                            int64_t* size)
{
    if (!size) return qorResultNullPointer;
    if (const QorResult fault = checkCompound(roi, mask, type, channels)) return fault;
    // The stage is measured for the largest region it may meet, and for a mask with its sides
    // rounded up to odd numbers.
    const Bytes stage = flatSpecBytesL(grown(roi, mask, 2).width, mask.width | 1, mask.height | 1);
    return answerSize(size, compoundSpecBytes(mask, stage));
}

QorResult compoundBufferSizeL(QoriRegionSizeL roi, QoriRegionSizeL mask, QorPixelType type, int32_t channels,
                              int64_t* size)
{
    if (!size) return qorResultNullPointer;
    if (const QorResult fault = checkCompound(roi, mask, type, channels)) return fault;
    Bytes stage = 0; // a smaller region may report more
    // Tries the region as it is and with a margin for one and for two masks, and keeps the largest
    // answer for both stages.
    for (const int reaches : {0, 1, 2})
        stage = std::max(stage, stageBufferBytes(grown(roi, mask, reaches), mask, type, channels));
    return answerSize(size, compoundBufferBytes(grown(roi, mask, 2), countedBytes(type) * channels, stage));
}

QorResult initialiseCompoundL(QoriRegionSizeL roi, const uint8_t* mask, QoriRegionSizeL maskSize, QorPixelType type,
                              int32_t channels, QoriMorphAdvSpecL* spec)
{
    // Comes before the test for null, so a region that is too large is reported even if the mask
    // or the spec is missing. `checkCompound` repeats it after its test for emptiness.
    if (isTooLarge(roi)) return qorResultSizeOver32Bit;
    if (!mask || !spec) return qorResultNullPointer;
    if (const QorResult fault = checkCompound(roi, maskSize, type, channels)) return fault;
    // The runs are listed for 1-bit pixels as well, unlike in the classic spec: the type is
    // checked but does not shape what is built.
    buildCompound(spec, mask, maskSize, Runs::listed);
    return qorResultOk;
}

// To be called after the initialiser, which writes the head anew.
template<class Spec>
QorResult setMode(int32_t mode, Spec* spec)
{
    if (!spec) return qorResultNullPointer;
    // Either flag, both or none will do; any other bit is refused and leaves the old mode in
    // place. The new mode replaces the old one, so 0 clears both flags.
    if (mode & ~(CompoundSpec::unturned | CompoundSpec::unclamped)) return qorResultModeUnsupported;
    headOf<CompoundSpec>(spec).mode = mode;
    return qorResultOk;
}

} // namespace

// Dilation and erosion share their functions, since their specs and buffers are the same. Among
// the classic initialisers, those for 1-bit images alone leave the runs unlisted.
ENTRY(qoriMorphologyBorderGetSize_1u_C1R, answerSizes<flatOfBits>)
ENTRY(qoriMorphologyBorderGetSize_8u_C1R, answerSizes<flat<uint8_t, 1>>)
ENTRY(qoriMorphologyBorderGetSize_8u_C3R, answerSizes<flat<uint8_t, 3>>)
ENTRY(qoriMorphologyBorderGetSize_8u_C4R, answerSizes<flat<uint8_t, 4>>)
ENTRY(qoriMorphologyBorderGetSize_16u_C1R, answerSizes<flat<uint16_t, 1>>)
ENTRY(qoriMorphologyBorderGetSize_16s_C1R, answerSizes<flat<int16_t, 1>>)
ENTRY(qoriMorphologyBorderGetSize_32f_C1R, answerSizes<flat<float, 1>>)
ENTRY(qoriMorphologyBorderGetSize_32f_C3R, answerSizes<flat<float, 3>>)
ENTRY(qoriMorphologyBorderGetSize_32f_C4R, answerSizes<flat<float, 4>>)
ENTRY(qoriMorphologyBorderInit_1u_C1R, initialise<Runs::unlisted>)
ENTRY(qoriMorphologyBorderInit_8u_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_8u_C3R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_8u_C4R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_16u_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_16s_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_32f_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_32f_C3R, initialise<Runs::listed>)
ENTRY(qoriMorphologyBorderInit_32f_C4R, initialise<Runs::listed>)

ENTRY(qoriMorphAdvGetSize_1u_C1R, answerSizes<compoundOfBits>)
ENTRY(qoriMorphAdvGetSize_8u_C1R, answerSizes<compound<uint8_t, 1>>)
ENTRY(qoriMorphAdvGetSize_8u_C3R, answerSizes<compound<uint8_t, 3>>)
ENTRY(qoriMorphAdvGetSize_8u_C4R, answerSizes<compound<uint8_t, 4>>)
ENTRY(qoriMorphAdvGetSize_16u_C1R, answerSizes<compound<uint16_t, 1>>)
ENTRY(qoriMorphAdvGetSize_16s_C1R, answerSizes<compound<int16_t, 1>>)
ENTRY(qoriMorphAdvGetSize_32f_C1R, answerSizes<compound<float, 1>>)
ENTRY(qoriMorphAdvGetSize_32f_C3R, answerSizes<compound<float, 3>>)
ENTRY(qoriMorphAdvGetSize_32f_C4R, answerSizes<compound<float, 4>>)
ENTRY(qoriMorphAdvInit_1u_C1R, initialise<Runs::unlisted>)
ENTRY(qoriMorphAdvInit_8u_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_8u_C3R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_8u_C4R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_16u_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_16s_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_32f_C1R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_32f_C3R, initialise<Runs::listed>)
ENTRY(qoriMorphAdvInit_32f_C4R, initialise<Runs::listed>)

ENTRY(qoriDilateGetSpecSize_L, flatSpecSizeL)
ENTRY(qoriDilateGetBufferSize_L, flatBufferSizeL)
ENTRY(qoriDilateInit_L, initialiseFlatL)
ENTRY(qoriErodeGetSpecSize_L, flatSpecSizeL)
ENTRY(qoriErodeGetBufferSize_L, flatBufferSizeL)
ENTRY(qoriErodeInit_L, initialiseFlatL)
ENTRY(qoriMorphGetSpecSize_L, compoundSpecSizeL)
ENTRY(qoriMorphGetBufferSize_L, compoundBufferSizeL)
ENTRY(qoriMorphInit_L, initialiseCompoundL)
ENTRY(qoriMorphSetMode, setMode<QoriMorphAdvState>)
ENTRY(qoriMorphSetMode_L, setMode<QoriMorphAdvSpecL>)

} // namespace qor::morphology
