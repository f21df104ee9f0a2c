#ifndef QORCV_TYPES_H
#define QORCV_TYPES_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* What a call answers: 0 for success, below 0 an error, above 0 a warning. */
typedef int32_t QorResult;
enum {
    qorResultOk = 0,

    qorResultMaskEmpty = 1,            /* the mask selects no pixel */
    qorResultZeroReference = 2,        /* a relative norm whose reference norm is zero */
    qorResultSizeOverflow = 12,        /* a buffer size beyond 2^31 - 1: its low 32 bits were stored */
    qorResultOutputTruncated = 33,     /* more results were found than the caller has room for */
    qorResultKernelMadeSymmetric = 38, /* the second half of the kernel does not mirror the first, which was used */
    qorResultRegionClipped = 48,       /* a region reaches beyond the image: only the part inside was worked on */

    qorResultBadArgument = -5,
    qorResultBadSize = -6,        /* a size or a count is 0 or negative, or does not go with another one */
    qorResultRegionReversed = -7, /* the second corner of a region lies before the first */
    qorResultNullPointer = -8,
    qorResultDivideByZero = -10,
    qorResultValueOutOfRange = -11,
    qorResultSpecMismatch = -13, /* the memory holds no spec of this kind */
    qorResultModeUnsupported = -14,
    qorResultStepTooSmall = -16, /* a row step shorter than a row */
    qorResultNegativeThreshold = -19,
    qorResultMaskSizeUnsupported = -33,
    qorResultAnchorOutside = -34, /* an anchor outside its kernel */
    qorResultChannelsUnsupported = -47,
    qorResultZeroDivisor = -51,
    qorResultChannelOfInterestOutside = -52,
    qorResultChannelCountUnsupported = -53,
    qorResultMetricBelowOne = -56, /* a distance weight of 0 or less */
    qorResultDataTypeUnsupported = -59,
    qorResultStepMisaligned = -108, /* a row step that is no multiple of the element size */
    qorResultBorderUnsupported = -225,
    qorResultNormUnsupported = -229,
    qorResultKernelTypeUnsupported = -230,
    qorResultSizeOver32Bit = -232,
    qorResultInPlaceUnsupported = -9998 /* source and destination are the same image */
};

/* The type of a pixel's elements. */
typedef int32_t QorPixelType;
enum {
    qorPixel1u = 0, /* eight pixels a byte */
    qorPixel8u = 1,
    qorPixel16u = 5,
    qorPixel16s = 7,
    qorPixel32s = 11,
    qorPixel32f = 13,
    qorPixel64f = 19
};

/* What lies beyond the edges of a region: a border type, and the sides where the pixels beyond are in memory. */
typedef uint32_t QoriBorderWord;
enum {
    qoriEdgeReplicate = 1, /* the nearest edge pixel */
    qoriEdgeMirror = 3,    /* the image mirrored about its edge pixel, which is not repeated */
    qoriEdgeNeutral = 5,   /* morphology: a value that changes no result */
    qoriEdgeConstant = 6,  /* the caller's border value */

    qoriEdgeMemTop = 0x10,
    qoriEdgeMemBottom = 0x20,
    qoriEdgeMemLeft = 0x40,
    qoriEdgeMemRight = 0x80,
    qoriEdgeMemAll = 0xF0,

    /* morphology: in memory for the first of two stages only */
    qoriEdgeStage1MemTop = 0x100,
    qoriEdgeStage1MemBottom = 0x200,
    qoriEdgeStage1MemLeft = 0x400,
    qoriEdgeStage1MemRight = 0x800
};

typedef int32_t QoriMaskCode;
enum { qoriMask3x3 = 33, qoriMask5x5 = 55 };

/* The norm of neighbourhoods and distances. */
typedef int32_t QoriNormCode;
enum {
    qoriNormInf = 0, /* eight neighbours */
    qoriNormL1 = 1,  /* four neighbours */
    qoriNormL2 = 2,
    qoriNormFastMarching = 3
};

/* The norm of a gradient's magnitude; not the same values as QoriNormCode. */
typedef int32_t QoriNormFlag;
enum { qoriNormFlagL1 = 2, qoriNormFlagL2 = 4 };

/* The derivative kernel of edges and corners. */
typedef int32_t QoriDerivKernel;
enum { qoriDerivSobel = 2, qoriDerivScharr = 5, qoriDerivCentral = 8 };

/* The derivative kernel of eigenvalues. */
typedef int32_t QoriEigenKernel;
enum {
    qoriEigenSobel = 0,
    qoriEigenScharr = 1,
    qoriEigenSobelNegated = 2 /* the derivative along x with its sign changed */
};

/* A wish for speed or for accuracy. Every value is accepted, and all give the same results. */
typedef int32_t QorAccuracyHint;

typedef struct QoriRegionSize
{
    int32_t width, height;
} QoriRegionSize;

typedef struct QoriRegionSizeL
{
    int64_t width, height;
} QoriRegionSizeL;

typedef struct QoriRegion
{
    int32_t x, y, width, height;
} QoriRegion;

typedef struct QoriPos
{
    int32_t x, y;
} QoriPos;

typedef struct QoriPos32f
{
    float x, y;
} QoriPos32f;

/* A line by its distance from the origin and the angle of its normal. */
typedef struct QoriPolarPos
{
    float rho, theta;
} QoriPolarPos;

typedef struct QorVersionRecord
{
    int32_t major, minor, update, build;
    char editionCode[4];
    const char* libraryName;
    const char* versionText;
    const char* buildDate;
} QorVersionRecord;

/* An image pyramid. The initialiser sets sizes and scales; the caller fills in the images and their steps. */
typedef struct QoriPyramidLevels
{
    uint8_t** images;
    QoriRegionSize* sizes;
    double* scales; /* 1, 1 / rate, 1 / rate^2, ... */
    int32_t* steps;
    void* reserved;
    int32_t topLevel;
} QoriPyramidLevels;

typedef struct QoriPyramidLevelsL
{
    uint8_t** images;
    QoriRegionSizeL* sizes;
    double* scales;
    int64_t* steps;
    void* reserved;
    int32_t topLevel;
} QoriPyramidLevelsL;

/* Specs and states: an initialiser builds them in the caller's memory, where they stay. */
typedef struct QoriBackgroundMixtureModel QoriBackgroundMixtureModel;
typedef struct QoriBackgroundMixtureState QoriBackgroundMixtureState;
typedef struct QoriFastNSpec QoriFastNSpec;
typedef struct QoriFilterGaussianSpec QoriFilterGaussianSpec;
typedef struct QoriFilterGaussianSpecL QoriFilterGaussianSpecL;
typedef struct QoriFilterSeparableSpec QoriFilterSeparableSpec;
typedef struct QoriGrayMorphState QoriGrayMorphState;
typedef struct QoriHaarStageState QoriHaarStageState;
typedef struct QoriHoughProbLineSpec QoriHoughProbLineSpec;
typedef struct QoriInpaintState QoriInpaintState;
typedef struct QoriMorphAdvSpecL QoriMorphAdvSpecL;
typedef struct QoriMorphAdvState QoriMorphAdvState;
typedef struct QoriMorphBorderSpec QoriMorphBorderSpec;
typedef struct QoriMorphSpec1u QoriMorphSpec1u;
typedef struct QoriMorphSpecL QoriMorphSpecL;
typedef struct QoriOpticalFlowPyrLKState QoriOpticalFlowPyrLKState;
typedef struct QoriPyramidLayerDownState QoriPyramidLayerDownState;
typedef struct QoriPyramidLayerUpState QoriPyramidLayerUpState;

#ifdef __cplusplus
}

static_assert(sizeof(QoriRegionSize) == 8 && sizeof(QoriPos) == 8 && sizeof(QoriPos32f) == 8
                  && sizeof(QoriPolarPos) == 8 && sizeof(QoriRegionSizeL) == 16 && sizeof(QoriRegion) == 16
                  && sizeof(QorVersionRecord) == 48 && sizeof(QoriPyramidLevels) == 48
                  && sizeof(QoriPyramidLevelsL) == 48,
              "the records' layout is part of the interface");
#endif

#endif
