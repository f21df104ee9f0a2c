/*
 * Prints the version text from C; fails when puts does.
 */
#include <qorcv.h>
#include <stdio.h>

int main(void)
{
    return puts(qorcvGetLibVersion()->versionText) < 0;
}
