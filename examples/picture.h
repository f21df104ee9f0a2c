/* What the examples share: a picture to work on, one to draw into, and an end at the first failure. */
#ifndef PICTURE_H
#define PICTURE_H

#include <qorcv.h>
#include <stddef.h>

/* Rows have no gaps: the step of `gray` is the width. */
typedef struct
{
    QoriRegionSize size;
    size_t pixels;
    uint8_t* gray;   /* to work on */
    uint8_t* canvas; /* red, green and blue, to draw into; at first the gray picture */
} Picture;

typedef struct
{
    uint8_t red, green, blue;
} Colour;

/* The PNG, JPEG, BMP, ... file that the command line names, or a drawn picture if it names none. */
Picture openPicture(int argc, char** argv);
/* Writes the canvas as a PNG file, and frees the picture. */
void closePicture(Picture* picture, const char* name);

/* What lies outside the picture is left out. */
void drawPixel(const Picture* picture, int x, int y, Colour colour);
void drawDot(const Picture* picture, int x, int y, Colour colour);
void drawLine(const Picture* picture, QoriPos from, QoriPos to, Colour colour);

/* These print one line and end the program where they fail. */
void fail(const char* format, ...);
void* allocate(size_t bytes); /* filled with zeros */
#define CHECK(call) check(call, #call)
void check(QorResult status, const char* call);

#endif
