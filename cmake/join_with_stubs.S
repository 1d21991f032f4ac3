// The jump stubs of one room, for x86-64. Each name has a slot, which is null until kiv_bind_libraries() has filled them
// all. The stubs use r11 alone, which carries no argument.
#include <cet.h>

        .section .note.GNU-stack, "", @progbits

        // The slots have their pages to themselves, because these become read-only.
        .bss
        .balign 4096
.Lslots:

.macro libraries names:vararg
        .section .rodata
.Llibraries:
        .irp name, \names
        .asciz "\name"
        .endr
        .byte 0
.Lnames:
.endm

// Leaves the library's address for the name in r11.
.macro stub label, name
        .section .rodata
        .asciz "\name"
        .bss
.Lslot_\name:
        .zero 8
        .text
        .type \label, @function
\label:
        .cfi_startproc
        _CET_ENDBR
        cmpq $0, .Lslot_\name(%rip)
        jne 1f
        call bind_libraries
1:      mov .Lslot_\name(%rip), %r11
        .cfi_endproc
.endm

.macro function name
        .globl \name
        stub \name, \name
        jmp *%r11
.endm

// The room gets a variable of its own, whose function calls whatever the library's variable holds at that moment.
.macro function_pointer name
        stub through_\name, \name
        jmp *(%r11)
        .section .data.rel.ro, "aw"
        .balign 8
        .globl \name
\name:  .quad through_\name
.endm

.macro finish
        .section .rodata
        .byte 0
        .bss
        .balign 4096
.endm

// Keeps every register that may carry an argument of the call that is under way.
        .text
        .type bind_libraries, @function
bind_libraries:
        .cfi_startproc
        .irp register, rax, rdi, rsi, rdx, rcx, r8, r9
        push %\register
        .cfi_adjust_cfa_offset 8
        .endr
        sub $136, %rsp
        .cfi_adjust_cfa_offset 136
        .irp n, 0, 1, 2, 3, 4, 5, 6, 7
        movups %xmm\n, 16 * \n(%rsp)
        .endr
        lea .Llibraries(%rip), %rdi
        lea .Lnames(%rip), %rsi
        lea .Lslots(%rip), %rdx
        call kiv_bind_libraries@PLT
        .irp n, 0, 1, 2, 3, 4, 5, 6, 7
        movups 16 * \n(%rsp), %xmm\n
        .endr
        add $136, %rsp
        .cfi_adjust_cfa_offset -136
        .irp register, r9, r8, rcx, rdx, rsi, rdi, rax
        pop %\register
        .cfi_adjust_cfa_offset -8
        .endr
        ret
        .cfi_endproc
