/* Smooths a picture and finds its edges (white), the straight segments among them (green) and its corners (red). */
#include "picture.h"

#include <stdio.h>
#include <stdlib.h>

/* The image is source and destination at once, so the later searches see the smoothed pixels,
   while the canvas keeps the ones from before. */
static void smooth(uint8_t* image, QoriRegionSize size)
{
    int32_t specSize, bufferSize;
    CHECK(qoriFilterGaussianGetBufferSize(size, 5, qorPixel8u, 1, &specSize, &bufferSize));
    QoriFilterGaussianSpec* spec = allocate(specSize);
    uint8_t* buffer = allocate(bufferSize);
    /* The filter reads the spec that is built here, so this must come first, and the spec's memory
       must stay in place until the filter has run. */
    CHECK(qoriFilterGaussianInit(size, 5, 1.0f, qoriEdgeReplicate, qorPixel8u, 1, spec, buffer));
    CHECK(qoriFilterGaussianBorder_8u_C1R(image, size.width, image, size.width, size, 0, spec, buffer));
    free(spec);
    free(buffer);
}

/* Fills one byte for each pixel; main takes whatever is not 0 as an edge. */
static void findEdges(const uint8_t* image, uint8_t* edges, QoriRegionSize size)
{
    int32_t bufferSize;
    CHECK(qoriCannyBorderGetSize(size, qoriDerivSobel, qoriMask3x3, qorPixel8u, &bufferSize));
    uint8_t* buffer = allocate(bufferSize);
    /* Canny works with two thresholds: a gradient between 40 and 100 counts only where it is
       connected to a stronger one. */
    CHECK(qoriCannyBorder_8u_C1R(image, size.width, edges, size.width, size, qoriDerivSobel, qoriMask3x3,
                                 qoriEdgeReplicate, 0, 40, 100, qoriNormFlagL2, buffer));
    free(buffer);
}

static void drawSegments(const Picture* picture, const uint8_t* edges)
{
    enum { room = 2000, votes = 40, shortest = 35, longestGap = 2 };
    const QoriRegionSize size = picture->size;
    /* One pixel of distance and one degree of angle, in radians. */
    const QoriPolarPos steps = {1, 3.14159265f / 180};
    int32_t specSize, bufferSize, count;
    CHECK(qoriHoughProbLineGetSize_8u_C1R(size, steps, &specSize, &bufferSize));
    QoriHoughProbLineSpec* spec = allocate(specSize);
    uint8_t* buffer = allocate(bufferSize);
    /* Each segment takes two points, so segment 3 has its ends at 6 and 7. */
    QoriPos ends[2 * room];
    CHECK(qoriHoughProbLineInit_8u32f_C1R(size, steps, 0, spec));
    CHECK(qoriHoughProbLine_8u32f_C1R(edges, size.width, size, votes, shortest, longestGap, ends, room, &count, buffer,
                                      spec));

    for (int i = 0; i < count; ++i) drawLine(picture, ends[2 * i], ends[2 * i + 1], (Colour){0, 255, 0});
    printf("%d straight segments\n", (int)count);
    free(spec);
    free(buffer);
}

/* Searches the gray pixels and not the canvas, so the segments drawn before cannot pass for
   corners. */
static void drawCorners(const Picture* picture)
{
    enum { radius = 3, arcLength = 9, options = qoriFastNCircle | qoriFastNScore | qoriFastNSuppress };
    const QoriRegionSize size = picture->size;
    int32_t specSize, bufferSize, count;
    CHECK(qoriFastNGetSize(size, radius, arcLength, 0, options, qorPixel8u, 1, &specSize));
    QoriFastNSpec* spec = allocate(specSize);
    CHECK(qoriFastNInit(size, radius, arcLength, 0, options, 30, qorPixel8u, 1, spec));
    /* This query reads the finished spec, so it must follow the initialiser. */
    CHECK(qoriFastNGetBufferSize(spec, size, &bufferSize));
    uint8_t *buffer = allocate(bufferSize), *map = allocate(picture->pixels), *scores = allocate(picture->pixels);
    CHECK(qoriFastN_8u_C1R(picture->gray, size.width, map, size.width, scores, size.width, &count, (QoriPos){0, 0},
                           size, spec, buffer));
    /* The search above has set `count`, which now gives the length of the list. With no corners,
       allocate still returns a pointer that can be freed. */
    QoriFastNCorner* corners = allocate(count * sizeof *corners);
    CHECK(qoriFastN2DToVec_8u(map, size.width, scores, size.width, corners, size, count, &count, spec));

    for (int i = 0; i < count; ++i) drawDot(picture, corners[i].x, corners[i].y, (Colour){255, 40, 40});
    printf("%d corners\n", (int)count);
    free(spec);
    free(buffer);
    free(map);
    free(scores);
    free(corners);
}

int main(int argc, char** argv)
{
    Picture picture = openPicture(argc, argv);
    uint8_t* edges = allocate(picture.pixels);
    smooth(picture.gray, picture.size);
    findEdges(picture.gray, edges, picture.size);

    /* Three canvas bytes share one edge byte: bytes 3 to 5 belong to pixel 1. Pixels off the edges
       are dimmed to a third, 200 to 66. This rewrites the whole canvas, so it must come before the
       segments and corners are drawn. */
    for (size_t i = 0; i < 3 * picture.pixels; ++i) picture.canvas[i] = edges[i / 3] ? 255 : picture.canvas[i] / 3;
    drawSegments(&picture, edges);
    /* Drawn last, so the corners lie over the segments. */
    drawCorners(&picture);
    free(edges);
    closePicture(&picture, "edges.png");
}
