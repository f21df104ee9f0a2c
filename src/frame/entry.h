#pragma once

// ENTRY(name, implementation) exports the public function `name`. The exported function jumps through the slot
// `name_arraddr` with every argument untouched. The slot has the type of the public declaration, so an implementation
// with another signature does not compile.
#define ENTRY(name, ...)                                                                                               \
    extern "C" {                                                                                                       \
    [[gnu::used]] decltype(&name) name##_arraddr = __VA_ARGS__;                                                        \
    }                                                                                                                  \
    asm(".text\n.globl " #name "\n.type " #name ", @function\n" #name ":\n jmp *" #name "_arraddr(%rip)\n");
