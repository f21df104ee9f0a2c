/* Cuts a picture into segments: the deep basins of its smoothed gradient are the seeds, and grow until they meet on the
   ridges between them. */
#include "picture.h"

#include <stdio.h>
#include <stdlib.h>

enum { line = 65535 }; /* the label of the boundaries */

/* Evens out textures, whose every grain would become a segment. */
static void smooth(uint8_t* image, QoriRegionSize size)
{
    enum { kernelSize = 13 };
    const float sigma = 2;
    int32_t specSize, bufferSize;
    CHECK(qoriFilterGaussianGetBufferSize(size, kernelSize, qorPixel8u, 1, &specSize, &bufferSize));
    QoriFilterGaussianSpec* spec = allocate(specSize);
    uint8_t* buffer = allocate(bufferSize);
    CHECK(qoriFilterGaussianInit(size, kernelSize, sigma, qoriEdgeReplicate, qorPixel8u, 1, spec, buffer));
    CHECK(qoriFilterGaussianBorder_8u_C1R(image, size.width, image, size.width, size, 0, spec, buffer));
    free(spec);
    free(buffer);
}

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

/* Fills each basin of a relief by `depth`, or until it flows over. */
static void fillBasins(const uint8_t* relief, uint8_t* filled, QoriRegionSize size, int depth)
{
    for (size_t i = 0; i < (size_t)size.width * size.height; ++i)
        filled[i] = relief[i] + depth < 255 ? relief[i] + depth : 255;

    int32_t bufferSize;
    CHECK(qoriMorphReconstructGetBufferSize(size, qorPixel8u, 1, &bufferSize));
    uint8_t* buffer = allocate(bufferSize);
    CHECK(qoriMorphReconstructErode_8u_C1IR(relief, size.width, filled, size.width, size, buffer, qoriNormInf));
    free(buffer);
}

/* Gives each basin that is deep enough a label of its own, and returns their number. */
static int32_t findSeeds(const uint8_t* gradient, uint16_t* labels, QoriRegionSize size)
{
    enum { depth = 10 }; /* less gives more segments */
    const size_t pixels = (size_t)size.width * size.height;
    uint8_t *filled = allocate(pixels), *fuller = allocate(pixels);
    fillBasins(gradient, filled, size, depth); /* the shallow ones are gone now */
    fillBasins(filled, fuller, size, 1);       /* and this rises only on the floors of the others */
    for (size_t i = 0; i < pixels; ++i) labels[i] = fuller[i] > filled[i];

    int32_t bufferSize, count;
    CHECK(qoriLabelMarkersGetBufferSize_16u_C1R(size, &bufferSize));
    uint8_t* buffer = allocate(bufferSize);
    CHECK(qoriLabelMarkers_16u_C1IR(labels, size.width * (int32_t)sizeof *labels, size, 1, line - 1, qoriNormInf,
                                    &count, buffer));
    free(filled);
    free(fuller);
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
    smooth(picture.gray, size);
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
