// How large the work buffers of the passes are.

#include "filters/pipeline/sizes.h"
#include "frame/entry.h"

#include "qorcv/pipeline.h"

namespace qor {
namespace {

template<auto bytes>
QorResult bufferSize(QoriRegionSize roi, int kernelSize, int* size)
{
    if (!size) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1 || kernelSize < 1) return qorResultBadSize;
    if constexpr (std::is_invocable_v<decltype(bytes), Bytes, Bytes>)
        return answerSize(size, bytes(roi.width, kernelSize));
    else return answerSize(size, bytes(kernelSize));
}

} // namespace
} // namespace qor

ENTRY(qoriFilterRowBorderPipelineGetBufferSize_8u16s_C1R, qor::bufferSize<qor::rowPipelineBytes<uint8_t, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_8u16s_C3R, qor::bufferSize<qor::rowPipelineBytes<uint8_t, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16s_C1R, qor::bufferSize<qor::rowPipelineBytes<int16_t, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16s_C3R, qor::bufferSize<qor::rowPipelineBytes<int16_t, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16u_C1R, qor::bufferSize<qor::rowPipelineBytes<uint16_t, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_16u_C3R, qor::bufferSize<qor::rowPipelineBytes<uint16_t, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_32f_C1R, qor::bufferSize<qor::rowPipelineBytes<float, 1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_32f_C3R, qor::bufferSize<qor::rowPipelineBytes<float, 3>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C1R, qor::bufferSize<qor::lowPrecisionRowBytes<1>>)
ENTRY(qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C3R, qor::bufferSize<qor::lowPrecisionRowBytes<3>>)

ENTRY(qoriFilterColumnPipelineGetBufferSize_16s_C1R, qor::bufferSize<qor::columnPipelineBytes<int16_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s_C3R, qor::bufferSize<qor::columnPipelineBytes<int16_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8u_C1R, qor::bufferSize<qor::columnPipelineBytes<uint8_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8u_C3R, qor::bufferSize<qor::columnPipelineBytes<uint8_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8s_C1R, qor::bufferSize<qor::columnPipelineBytes<int8_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16s8s_C3R, qor::bufferSize<qor::columnPipelineBytes<int8_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16u_C1R, qor::bufferSize<qor::columnPipelineBytes<uint16_t, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_16u_C3R, qor::bufferSize<qor::columnPipelineBytes<uint16_t, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_32f_C1R, qor::bufferSize<qor::columnPipelineBytes<float, 1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_32f_C3R, qor::bufferSize<qor::columnPipelineBytes<float, 3>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_Low_16s_C1R, qor::bufferSize<qor::lowPrecisionColumnBytes<1>>)
ENTRY(qoriFilterColumnPipelineGetBufferSize_Low_16s_C3R, qor::bufferSize<qor::lowPrecisionColumnBytes<3>>)
