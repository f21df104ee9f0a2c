#pragma once

// ENTRY(name, implementation) exports the public function `name`. The exported function jumps through the slot
// `name_arraddr` with every argument untouched. The slot has the type of the public declaration, so an implementation
// with another signature does not compile.
#define ENTRY(name, ...)                                                                                               \
    extern "C" [[gnu::used]] constinit decltype(&name) const name##_arraddr = __VA_ARGS__;                             \
    asm(".pushsection .text\n"                                                                                         \
        ".globl " #name "\n"                                                                                           \
        ".type " #name ", @function\n" #name ": jmp *" #name "_arraddr(%rip)\n"                                        \
        ".size " #name ", . - " #name "\n"                                                                             \
        ".popsection\n");
