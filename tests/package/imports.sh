#!/bin/sh
# The library $1 allocates nothing, and takes nothing from the runtimes of C++ and of the compiler.
set -e
imports=$(nm -D --undefined-only "$1")
! echo "$imports" | grep -E ' _Z|@(GCC|GLIBCXX|CXXABI)_|alloc|memalign'
