// How large the work buffers of the passes are.

#include "filters/pipeline/sizes.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include "qorcv/pipeline.h"

namespace qor::filters::pipeline {
namespace {

// `bytes` is a function that counts the bytes for one kind of pass, given as a template argument
// so that each entry gets its own instance with the same checks.
template<auto bytes>
QorResult bufferSize(QoriRegionSize roi, int kernelSize, int* size)
{
    // Comes first, so a null `size` is reported even if the region is bad too. Both early returns
    // leave *size unwritten.
    if (!size) return qorResultNullPointer;
    // The region must be valid even where the count depends on the kernel alone.
    if (isEmpty(roi) || kernelSize < 1) return qorResultBadSize;
    // Counts that take two arguments depend on the row's width as well. The choice has to be made
    // at compile time, because the call with the wrong number of arguments would not compile.
    if constexpr (std::is_invocable_v<decltype(bytes), Bytes, Bytes>)
        return answerSize(size, bytes(roi.width, kernelSize));
    else return answerSize(size, bytes(kernelSize));
}

} // namespace

// The row counts must cover what rowPipeline takes from its buffer, 3 * (kernelSize - 1) *
// channels source pixels' values: 5 taps over three channels of int16_t need 36 values, or 72
// bytes. That holds for the Low rows too, which run through the same function. Row counts are
// given the source type, column counts the destination type, as in 16s8u with uint8_t.
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_8u16s_C1R, bufferSize<rowPipelineBytes<uint8_t, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_8u16s_C3R, bufferSize<rowPipelineBytes<uint8_t, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16s_C1R, bufferSize<rowPipelineBytes<int16_t, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16s_C3R, bufferSize<rowPipelineBytes<int16_t, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16u_C1R, bufferSize<rowPipelineBytes<uint16_t, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16u_C3R, bufferSize<rowPipelineBytes<uint16_t, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_32f_C1R, bufferSize<rowPipelineBytes<float, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_32f_C3R, bufferSize<rowPipelineBytes<float, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C1R, bufferSize<lowPrecisionRowBytes<1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C3R, bufferSize<lowPrecisionRowBytes<3>>)

ENTRY(qoriFilterColumnPipelineGetBufferSize_16s_C1R, bufferSize<columnPipelineBytes<int16_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s_C3R, bufferSize<columnPipelineBytes<int16_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8u_C1R, bufferSize<columnPipelineBytes<uint8_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8u_C3R, bufferSize<columnPipelineBytes<uint8_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8s_C1R, bufferSize<columnPipelineBytes<int8_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8s_C3R, bufferSize<columnPipelineBytes<int8_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16u_C1R, bufferSize<columnPipelineBytes<uint16_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16u_C3R, bufferSize<columnPipelineBytes<uint16_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_32f_C1R, bufferSize<columnPipelineBytes<float, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_32f_C3R, bufferSize<columnPipelineBytes<float, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_Low_16s_C1R, bufferSize<lowPrecisionColumnBytes<1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_Low_16s_C3R, bufferSize<lowPrecisionColumnBytes<3>>)

} // namespace qor::filters::pipeline
