/*
 * Gives the example programs their picture, their drawing and their way to stop. Opening loads or
 * computes gray pixels and copies them into a canvas of three bytes a pixel; the drawing functions
 * change only that canvas, and closing writes it and frees both. Lines and dots go through the one
 * function that checks the bounds. Failures end in a single function that does not return, so
 * callers need no error paths.
 */
#include "picture.h"

#include <math.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>

void fail(const char* format, ...)
{
    va_list values;
    va_start(values, format);
    vfprintf(stderr, format, values);
    va_end(values);
    fputc('\n', stderr);
    exit(EXIT_FAILURE);
}

void* allocate(size_t bytes)
{
    /* calloc may answer a request for 0 bytes with null, which would look like a lack of memory,
       so at least one byte is asked for. */
    void* memory = calloc(bytes ? bytes : 1, 1);
    if (!memory) fail("There is no memory for %zu bytes.", bytes);
    return memory;
}

void check(QorResult status, const char* call)
{
    /* Warnings are above 0 and pass. The text of the call is cut at its first bracket, so only the
       function's name is printed. */
    if (status < 0) fail("%.*s answers %d.", (int)strcspn(call, "("), call, (int)status);
}

/* A house under the sun, on tiled ground. */
static int scene(int x, int y)
{
    /* The first test that matches wins, so the door and windows must come before the wall. `aside`
       mirrors the house about x = 200: one window test gives two windows, at x from 116 to 155 and
       from 245 to 284. */
    const int inWindowRow = y >= 200 && y < 240, aside = abs(x - 200);
    if (hypot(x - 480, y - 80) < 45) return 250;
    if (aside < 20 && y >= 220 && y < 290) return 40;
    if (aside >= 45 && aside < 85 && inWindowRow) return 70;
    if (aside < 110 && y >= 170 && y < 290) return 215;
    /* The roof widens downwards: at y = 100 it reaches 50 to each side, and above y = 60 the limit
       is negative and nothing matches. */
    if (y < 170 && aside < (y - 60) * 5 / 4) return 60;
    if (y < 290) return 120 + y / 8;
    return ((x + 2 * y) / 90 + (y - 290) / 35) % 2 ? 50 : 125;
}

Picture openPicture(int argc, char** argv)
{
    int width = 600, height = 360, channels;
    uint8_t* file = NULL;
    /* The last argument asks for one gray channel, whatever the file has. Without a name, `file`
       stays null and the scene is drawn. */
    if (argc > 1 && !(file = stbi_load(argv[1], &width, &height, &channels, 1))) {
        const char* reason = stbi_failure_reason(); /* empty for a PNG file that ends between two chunks */
        fail("%s cannot be read as a picture: %s.", argv[1], reason && *reason ? reason : "it is cut short or damaged");
    }

    const size_t pixels = (size_t)width * height;
    const Picture picture = {{width, height}, pixels, allocate(pixels), allocate(3 * pixels)};
    for (size_t i = 0; i < pixels; ++i) {
        picture.gray[i] = file ? file[i] : (uint8_t)scene((int)(i % width), (int)(i / width));
        memset(picture.canvas + 3 * i, picture.gray[i], 3);
    }
    stbi_image_free(file);
    return picture;
}

void closePicture(Picture* picture, const char* name)
{
    /* A row step of 0 means rows without gaps. */
    if (!stbi_write_png(name, picture->size.width, picture->size.height, 3, picture->canvas, 0))
        fail("%s cannot be written.", name);
    printf("wrote %s\n", name);
    free(picture->gray);
    free(picture->canvas);
}

void drawPixel(const Picture* picture, int x, int y, Colour colour)
{
    /* Lines and dots rely on this test, as their points may lie outside. */
    if (x < 0 || x >= picture->size.width || y < 0 || y >= picture->size.height) return;
    memcpy(picture->canvas + 3 * ((size_t)y * picture->size.width + x), &colour, 3);
}

void drawDot(const Picture* picture, int x, int y, Colour colour)
{
    for (int i = 0; i < 9; ++i) drawPixel(picture, x + i % 3 - 1, y + i / 3 - 1, colour);
}

void drawLine(const Picture* picture, QoriPos from, QoriPos to, Colour colour)
{
    /* One step for each pixel of the longer side leaves no gaps: from (0, 0) to (4, 2) takes 4
       steps. The minimum of 1 avoids a division by zero where both ends are the same. */
    const double dx = to.x - from.x, dy = to.y - from.y, steps = fmax(1, fmax(fabs(dx), fabs(dy)));
    for (int i = 0; i <= steps; ++i)
        drawPixel(picture, from.x + (int)lround(dx * i / steps), from.y + (int)lround(dy * i / steps), colour);
}
