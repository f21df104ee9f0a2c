#!/bin/sh
# Installs the library from the build folder $1 into a folder of its own, and builds and runs two programs with it.
set -e
sources=$(dirname "$0")
rm -rf "$1/package"
cmake --install "$1" --prefix "$1/package/installed"
cmake -G Ninja -S "$sources" -B "$1/package/build" -DCMAKE_PREFIX_PATH="$1/package/installed"
cmake --build "$1/package/build"
