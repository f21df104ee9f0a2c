/* Follows the corners of a picture into a moved copy of it. Draws a stroke for each, and checks the shift it found. */
#include "picture.h"

#include <math.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* The shift is in pixels, to the right and, being negative in y, upwards. The search and the final
   check both have to use the same values as the copy. */
enum { shiftX = 13, shiftY = -6, topLevel = 3, window = 21 };

/* Repeats the nearest valid index: for a size of 10, -3 gives 0 and 12 gives 9. */
static int clamp(int i, int size) { return i < 0 ? 0 : i < size ? i : size - 1; }

static uint8_t* movedCopy(const Picture* picture)
{
    const int width = picture->size.width, height = picture->size.height;
    uint8_t* copy = allocate(picture->pixels);
    for (int y = 0; y < height; ++y) {
        /* Each target pixel looks up its source, so the shift is subtracted: (113, 94) in the copy
           comes from (100, 100). The strips that the shift uncovers repeat the pixels of the
           nearest side. */
        const uint8_t* row = picture->gray + (size_t)clamp(y - shiftY, height) * width;
        for (int x = 0; x < width; ++x) copy[(size_t)y * width + x] = row[clamp(x - shiftX, width)];
    }
    return copy;
}

/* Level 0 is the image itself; each further one is half as wide and high. */
static QoriPyramidLevels* makePyramid(uint8_t* image, QoriRegionSize size)
{
    int32_t blockSize, bufferSize, layerSize, layerBufferSize;
    CHECK(qoriPyramidGetSize(&blockSize, &bufferSize, topLevel, size, 2));
    CHECK(qoriPyramidLayerDownGetSize_8u_C1R(size, 5, &layerSize, &layerBufferSize, 2));
    /* The two initialisers below get the same buffer, which has room for both needs together. */
    uint8_t *layerBlock = allocate(layerSize), *buffer = allocate((size_t)bufferSize + layerBufferSize);

    const int16_t kernel[] = {1, 4, 6, 4, 1};
    QoriPyramidLevels* p;
    QoriPyramidLayerDownState* layer;
    CHECK(qoriPyramidInit(&p, topLevel, size, allocate(blockSize), buffer, 2));
    CHECK(qoriPyramidLayerDownInit_8u_C1R(&layer, size, kernel, 5, qoriPyramidBilinear, layerBlock, buffer, 2));
    /* Level 0 borrows the caller's image, which must outlive the pyramid. */
    p->images[0] = image;
    p->steps[0] = size.width;
    /* Each level is made from the one before, so the order must be ascending. The layer's state
       lies in `layerBlock`, which can be freed only after the last level. */
    for (int i = 1; i <= p->topLevel; ++i) {
        p->images[i] = allocate((size_t)p->sizes[i].width * p->sizes[i].height);
        p->steps[i] = p->sizes[i].width;
        CHECK(qoriPyramidLayerDown_8u_C1R(p->images[i - 1], p->steps[i - 1], p->sizes[i - 1], p->images[i], p->steps[i],
                                          p->sizes[i], layer));
    }
    free(layerBlock);
    free(buffer);
    return p;
}

static void freePyramid(QoriPyramidLevels* pyramid)
{
    /* Starts at 1, because level 0 belongs to the caller. The levels must go first, as their
       pointers are in the descriptor that is freed last. */
    for (int i = 1; i <= pyramid->topLevel; ++i) free(pyramid->images[i]);
    free(pyramid); /* it lies at the start of its block */
}

/* The peaks of corner strength that reach a twentieth of the highest one, away from the sides. */
static QoriPos32f* findCorners(const Picture* picture, int32_t* count)
{
    const QoriRegionSize size = picture->size;
    /* The step is in bytes, four for each float. The list has room for one peak in nine pixels:
       24000 for a picture of 600 x 360. */
    const int32_t step = size.width * (int32_t)sizeof(float), room = (int32_t)(picture->pixels / 9);
    int32_t strengthBufferSize, peaksBufferSize;
    CHECK(qoriMinEigenValGetBufferSize_8u32f_C1R(size, 3, 5, &strengthBufferSize));
    CHECK(qoriFindPeaks3x3GetBufferSize_32f_C1R(size.width, &peaksBufferSize));
    uint8_t* buffer = allocate((size_t)strengthBufferSize + peaksBufferSize);
    float *strength = allocate(picture->pixels * sizeof(float)), highest;
    QoriPos* peaks = allocate(room * sizeof *peaks);
    CHECK(qoriMinEigenVal_8u32f_C1R(picture->gray, size.width, strength, step, size, qoriEigenSobel, 3, 5, buffer));
    /* Only the highest value is needed, as the threshold for the peaks depends on it. */
    CHECK(qoriMinMaxIndx_32f_C1R(strength, step, size, NULL, &highest, NULL, NULL));
    CHECK(
        qoriFindPeaks3x3_32f_C1R(strength, step, size, highest / 20, peaks, room, count, qoriNormInf, window, buffer));

    QoriPos32f* corners = allocate(*count * sizeof *corners);
    /* Peaks are whole pixels, but the tracker works with fractions. The caller frees the list. */
    for (int i = 0; i < *count; ++i) corners[i] = (QoriPos32f){(float)peaks[i].x, (float)peaks[i].y};
    free(buffer);
    free(strength);
    free(peaks);
    return corners;
}

static int ascending(const void* a, const void* b)
{
    /* Compares instead of subtracting, as a difference such as 0.3 would become 0 when turned into
       an int. */
    return (*(const float*)a > *(const float*)b) - (*(const float*)a < *(const float*)b);
}

/* Sorts the caller's values in place and needs at least one. Of an even number it takes the upper
   middle one: the third of four. A few badly tracked corners hardly move it, as they would a mean. */
static float median(float* values, int count)
{
    qsort(values, count, sizeof *values, ascending);
    return values[count / 2];
}

int main(int argc, char** argv)
{
    Picture picture = openPicture(argc, argv);
    /* Corners keep a window's width from each side, so a picture of 63 pixels leaves only 21 in
       the middle. */
    if (picture.size.width < 3 * window || picture.size.height < 3 * window) fail("The picture is too small to track.");
    uint8_t* moved = movedCopy(&picture);
    QoriPyramidLevels *first = makePyramid(picture.gray, picture.size), *second = makePyramid(moved, picture.size);

    int32_t count, stateSize;
    QoriPos32f *from = findCorners(&picture, &count), *to = allocate(count * sizeof *to);
    /* The library rejects a count below 1, so this case ends here with a clearer message. */
    if (count == 0) fail("The picture has no corners to track.");
    memcpy(to, from, count * sizeof *to); /* the first guess: nothing has moved */

    CHECK(qoriOpticalFlowPyrLKGetSize(window, picture.size, qorPixel8u, 0, &stateSize));
    uint8_t* block = allocate(stateSize);
    int8_t* isLost = allocate(count);
    float* errors = allocate(count * sizeof *errors);
    QoriOpticalFlowPyrLKState* state;
    CHECK(qoriOpticalFlowPyrLKInit_8u_C1R(&state, picture.size, window, 0, block));
    /* `to` goes in as the guess and comes out as the positions found. */
    CHECK(qoriOpticalFlowPyrLK_8u_C1R(first, second, from, to, isLost, errors, count, window, first->topLevel, 30,
                                      0.01f, state));

    float *dx = allocate(count * sizeof *dx), *dy = allocate(count * sizeof *dy);
    int tracked = 0;
    for (int i = 0; i < count; ++i) {
        /* Lost corners and poor matches are left out of both the drawing and the medians. */
        if (isLost[i] || errors[i] > 10) continue;
        const QoriPos start = {lroundf(from[i].x), lroundf(from[i].y)}, end = {lroundf(to[i].x), lroundf(to[i].y)};
        drawLine(&picture, start, end, (Colour){255, 200, 0});
        drawDot(&picture, start.x, start.y, (Colour){255, 40, 40});
        /* The differences keep their fractions; only the drawn ends are rounded. `tracked` rises
           after both are stored, so dx and dy stay packed without gaps. */
        dx[tracked] = to[i].x - from[i].x;
        dy[tracked++] = to[i].y - from[i].y;
    }
    if (tracked == 0) fail("No corner could be tracked.");
    const float x = median(dx, tracked), y = median(dy, tracked);
    printf("%d of %d corners tracked: the picture has moved by (%.2f, %.2f)\n", tracked, (int)count, x, y);
    /* Allows a tenth of a pixel in distance: (13.05, -6.02) is off by about 0.05 and passes,
       (13.1, -6.1) by 0.14 and fails. A failure ends the program before the picture is written. */
    if (hypotf(x - shiftX, y - shiftY) > 0.1f) fail("The true shift is (%d, %d).", shiftX, shiftY);

    freePyramid(first);
    freePyramid(second);
    /* The tracker's state is not listed, since it lies in `block`. The gray pixels are left to
       closePicture. */
    void* const others[] = {moved, from, to, block, isLost, errors, dx, dy};
    for (size_t i = 0; i < sizeof others / sizeof *others; ++i) free(others[i]);
    closePicture(&picture, "track.png");
}
