#include <iostream>
#include <qorcv.h>

int main() { std::cout << qorcvGetLibVersion()->versionText << '\n'; }
