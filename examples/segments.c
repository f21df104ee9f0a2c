/* Cuts a picture into segments: its even areas are the seeds, and grow until they meet on the ridges of its gradient.
 */
#include "picture.h"

#include <stdio.h>
#include <stdlib.h>

enum { line = 65535 }; /* the label of the boundaries */

/* The brightest less the darkest pixel of each 3x3 square. */
static void findGradient(const uint8_t* image, uint8_t* gradient, QoriRegionSize size)
{
    const uint8_t square[] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
    const QoriRegionSize squareSize = {3, 3};
    int32_t stateSize, bufferSize;
    CHECK(qoriMorphAdvGetSize_8u_C1R(size, squareSize, &stateSize, &bufferSize));
    QoriMorphAdvState* state = allocate(stateSize);
    uint8_t* buffer = allocate(bufferSize);
    CHECK(qoriMorphAdvInit_8u_C1R(size, square, squareSize, state, buffer));
    CHECK(qoriMorphGradientBorder_8u_C1R(image, size.width, gradient, size.width, size, qoriEdgeReplicate, 0, state,
                                         buffer));
    free(state);
    free(buffer);
}

/* Gives each even area that is not too small a label of its own, and returns their number. */
static int32_t findSeeds(const uint8_t* gradient, uint16_t* labels, QoriRegionSize size)
{
    enum { steepest = 10, largestSpeckle = 60 };
    for (size_t i = 0; i < (size_t)size.width * size.height; ++i) labels[i] = gradient[i] <= steepest;

    const int32_t step = size.width * (int32_t)sizeof *labels;
    int32_t specklesBufferSize, labelsBufferSize, count;
    CHECK(qoriMarkSpecklesGetBufferSize(size, qorPixel16u, 1, &specklesBufferSize));
    CHECK(qoriLabelMarkersGetBufferSize_16u_C1R(size, &labelsBufferSize));
    uint8_t* buffer = allocate(specklesBufferSize > labelsBufferSize ? specklesBufferSize : labelsBufferSize);
    CHECK(qoriMarkSpeckles_16u_C1IR(labels, step, size, 0, largestSpeckle, 0, qoriNormL1, buffer));
    CHECK(qoriLabelMarkers_16u_C1IR(labels, step, size, 1, line - 1, qoriNormInf, &count, buffer));
    free(buffer);
    return count;
}

static void flood(const uint8_t* gradient, uint16_t* labels, QoriRegionSize size)
{
    int32_t bufferSize;
    CHECK(qoriSegmentWatershedGetBufferSize_8u16u_C1R(size, &bufferSize));
    uint8_t* buffer = allocate(bufferSize);
    CHECK(qoriSegmentWatershed_8u16u_C1IR(gradient, size.width, labels, size.width * (int32_t)sizeof *labels, size,
                                          qoriNormL1, qoriSegmentByQueues | qoriSegmentLines4, buffer));
    free(buffer);
}

int main(int argc, char** argv)
{
    Picture picture = openPicture(argc, argv);
    const QoriRegionSize size = picture.size;
    uint8_t* gradient = allocate(picture.pixels);
    uint16_t* labels = allocate(picture.pixels * sizeof *labels);
    findGradient(picture.gray, gradient, size);
    printf("%d segments\n", (int)findSeeds(gradient, labels, size));
    flood(gradient, labels, size);

    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x)
            if (labels[(size_t)y * size.width + x] == line) drawPixel(&picture, x, y, (Colour){255, 40, 40});
    free(gradient);
    free(labels);
    closePicture(&picture, "segments.png");
}
