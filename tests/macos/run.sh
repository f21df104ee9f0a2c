#!/bin/sh
# run.sh PROGRAMS BUILD: builds the library for macOS in the folder BUILD, checks how it presents itself, and runs the
# tests in the folder PROGRAMS on it. For them its machine code, unchanged, becomes a library that Linux loads.
set -e
tests=$(dirname "$0")
programs=$1
build=$2

cmake --no-warn-unused-cli -G Ninja -B "$build" -DBUILD_TESTING=OFF --toolchain "$tests/toolchain.cmake"
cmake --build "$build"
rm -rf "$build/installed" "$build/linux"
cmake --install "$build" --prefix "$build/installed" >"$build/installed.txt"
(
    cd "$build/installed/lib"
    llvm-otool-19 -L libqorcore.dylib libqorcvz6.dylib
    llvm-nm-19 --defined-only --extern-only --just-symbol-name libqorcore.dylib
) | diff "$tests/identity.txt" -

# relink NAME [LIBRARY...]: makes a library in BUILD/linux of NAME, which uses the others. The whole file becomes its
# code: there are no variables, so all lies in memory as it does in the file. The linker is told which places hold
# pointers, and where the exported functions begin.
relink()
{
    library=$build/$1
    soname=$(objdump -p "$programs/$1.so" | awk '$1 == "SONAME" { print $2 }')
    shift
    {
        echo ".balign 4096; image: .incbin \"$library\""
        llvm-objdump-19 --macho --dyld-info "$library" | awk '
            $5 == "rebase" { print ".reloc image + " $3 ", R_X86_64_64, image + " $6 }
            $5 == "bind" { print ".reloc image + " $3 ", R_X86_64_64, " substr($8, 2) }'
        llvm-objdump-19 --macho --exports-trie "$library" | awk '
            /^0x/ { name = substr($2, 2); print ".globl " name "; .type " name ", @function; " name " = image + " $1 }'
    } >"$library.s"
    cc -shared -fvisibility=hidden -Wl,-soname,"$soname",-z,notext,-z,noexecstack -o "$build/linux/$soname" \
        "$library.s" "$tests/system.c" "$@" -lm
}
mkdir "$build/linux"
relink libqorcore
relink libqorcvz6 "$build"/linux/libqorcore.*
sh "$tests/../package/exports.sh" "$build"/linux/libqorcvz6.* "$tests/../../include"

# Programs look here before they look where the usual form is. None may find that one.
LD_LIBRARY_PATH=$(cd "$build/linux" && pwd)
export LD_LIBRARY_PATH
found=$(ldd "$programs"/test_* "$programs"/example_* | grep -o '/.*/libqor[^ ]*' | sort -u)
[ "$found" = "$(ls "$LD_LIBRARY_PATH"/*)" ] || { echo "The tests would run on: $found" >&2; exit 1; }

# The tests left out look at files of the usual form.
ctest --test-dir "$programs" --output-on-failure --parallel "$(nproc)" --exclude-regex '^(exports|imports|package)$'
