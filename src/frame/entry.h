#pragma once

// ENTRY(name, implementation) exports the public function `name`. The exported function jumps through the slot
// `name_arraddr` with every argument untouched. The slot has the type of the public declaration, so an implementation
// with another signature does not compile; of an overloaded function or a template, the one that fits is taken.
#define ENTRY(name, ...)                                                                                               \
    extern "C" [[gnu::used]] constinit decltype(&name) const name##_arraddr = __VA_ARGS__;                             \
    asm(ENTRY_CODE(#name));

#ifdef __APPLE__ // symbols begin with an underscore, and have neither type nor size
#define ENTRY_CODE(name) ".text\n.globl _" name "\n_" name ": jmp *_" name "_arraddr(%rip)\n"
#else
#define ENTRY_CODE(name)                                                                                               \
    ".pushsection .text\n"                                                                                             \
    ".globl " name "\n"                                                                                                \
    ".type " name ", @function\n" name ": jmp *" name "_arraddr(%rip)\n"                                               \
    ".size " name ", . - " name "\n"                                                                                   \
    ".popsection\n"
#endif
