// The products of EcField for processors with the BMI2 and ADX instructions: mulx leaves the flags alone, and adcx and
// adox carry in two separate chains, so the two halves of each partial product are added side by side. No instruction's
// time depends on the numbers, and nothing branches.
//
//   void ecMul…(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f)
//   void ecSqr…(uint64_t* r, const uint64_t* a, const EcField* f)
//
// The modulus is the first member of EcField, negInverse follows it.
//
// The arguments come as on Linux, also on Windows: see EcAdx.h. Nothing below the stack pointer is used.

#if defined(__x86_64__)

#ifdef __ELF__
#define ELF_ONLY(...) __VA_ARGS__
#else
#define ELF_ONLY(...)
#endif

#define NEG_INVERSE 72

.macro function name
    .globl \name
    ELF_ONLY(.hidden \name)
    ELF_ONLY(.type \name, @function)
    .p2align 5
\name:
    ELF_ONLY(.cfi_startproc)
.endm

.macro endFunction name
    ELF_ONLY(.cfi_endproc)
    ELF_ONLY(.size \name, . - \name)
.endm

.macro save registers:vararg
    .irp register, \registers
    push \register
    ELF_ONLY(.cfi_adjust_cfa_offset 8)
    ELF_ONLY(.cfi_rel_offset \register, 0)
    .endr
.endm

.macro restore registers:vararg
    .irp register, \registers
    pop \register
    ELF_ONLY(.cfi_adjust_cfa_offset -8)
    ELF_ONLY(.cfi_restore \register)
    .endr
.endm

// c0 … += rdx · the limbs at `from`, one limb for each register but the last. Both carries are left pending.
.macro addRow from, c0, c1, more:vararg
    mulx \from, %rax, %rbx
    adcx %rax, \c0
    adox %rbx, \c1
    .ifnb \more
    addRow 8+\from, \c1, \more
    .endif
.endm

// The same when the registers above c0 hold nothing yet: c0 has the upper half of the product before.
.macro firstRow from, c0, c1, more:vararg
    mulx \from, %rax, \c1
    adcq %rax, \c0
    .ifnb \more
    firstRow 8+\from, \c1, \more
    .else
    adcq $0, \c1
    .endif
.endm

// t0 … t7 = a·b, the limbs of a at rsi and those of b at rcx.
.macro multiply4 t0, t1, t2, t3, t4, t5, t6, t7
    movq (%rcx), %rdx
    xorl %eax, %eax
    mulx (%rsi), \t0, \t1
    firstRow 8(%rsi), \t1, \t2, \t3, \t4
    addRow4 8(%rcx), \t1, \t2, \t3, \t4, \t5
    addRow4 16(%rcx), \t2, \t3, \t4, \t5, \t6
    addRow4 24(%rcx), \t3, \t4, \t5, \t6, \t7
.endm

.macro addRow4 limb, c0, c1, c2, c3, c4
    movq \limb, %rdx
    xorq \c4, \c4
    addRow 0(%rsi), \c0, \c1, \c2, \c3, \c4
    movl $0, %eax
    adcx %rax, \c4
.endm

// t0 … t7 = a², the limbs of a at rsi: the products of different limbs once, then doubled while the squares are added.
.macro square4 t0, t1, t2, t3, t4, t5, t6, t7
    movq (%rsi), %rdx
    xorl %eax, %eax
    mulx 8(%rsi), \t1, \t2
    firstRow 16(%rsi), \t2, \t3, \t4
    movq 8(%rsi), %rdx
    xorq \t5, \t5
    addRow 16(%rsi), \t3, \t4, \t5
    movl $0, %eax
    adcx %rax, \t5
    movq 16(%rsi), %rdx
    mulx 24(%rsi), %rax, \t6
    addq %rax, \t5
    adcq $0, \t6

    xorq \t7, \t7
    movq (%rsi), %rdx
    mulx %rdx, \t0, %rax
    adcx \t1, \t1
    adox %rax, \t1
    addSquare 8(%rsi), \t2, \t3
    addSquare 16(%rsi), \t4, \t5
    addSquare 24(%rsi), \t6, \t7
.endm

.macro addSquare limb, c0, c1
    movq \limb, %rdx
    mulx %rdx, %rax, %rbx
    adcx \c0, \c0
    adox %rax, \c0
    adcx \c1, \c1
    adox %rbx, \c1
.endm

// ---- Modulo 2^256 − 2^224 + 2^192 + 2^96 − 1 ----

// (c0 … c3) = ((c0 … c3) + c0·p) / 2^64, the result in c1, c2, c3, c0. −1/p is 1 modulo 2^64, so c0 itself is the factor
// that clears the lowest limb; rbp holds the highest limb of p.
.macro reduceStepP256 c0, c1, c2, c3
    movq \c0, %rdx
    movq \c0, %rax
    shlq $32, %rax
    shrq $32, \c0
    addq %rax, \c1
    adcq \c0, \c2
    mulx %rbp, %rax, \c0
    adcq %rax, \c3
    adcq $0, \c0
.endm

// r8 … r15 reduced to the number at rdi.
.macro reduceP256
    movq $0xFFFFFFFF00000001, %rbp
    reduceStepP256 %r8, %r9, %r10, %r11
    reduceStepP256 %r9, %r10, %r11, %r8
    reduceStepP256 %r10, %r11, %r8, %r9
    reduceStepP256 %r11, %r8, %r9, %r10
    xorl %edx, %edx
    addq %r12, %r8
    adcq %r13, %r9
    adcq %r14, %r10
    adcq %r15, %r11
    adcq $0, %rdx
    // Less p, unless that is negative.
    movl $0xFFFFFFFF, %eax
    movq %r8, %r12
    movq %r9, %r13
    movq %r10, %r14
    movq %r11, %r15
    subq $-1, %r8
    sbbq %rax, %r9
    sbbq $0, %r10
    sbbq %rbp, %r11
    sbbq $0, %rdx
    cmovcq %r12, %r8
    cmovcq %r13, %r9
    cmovcq %r14, %r10
    cmovcq %r15, %r11
    movq %r8, (%rdi)
    movq %r9, 8(%rdi)
    movq %r10, 16(%rdi)
    movq %r11, 24(%rdi)
.endm

    .text

function ecMulP256Adx
    save %rbx, %rbp, %r12, %r13, %r14, %r15
    movq %rdx, %rcx
    multiply4 %r8, %r9, %r10, %r11, %r12, %r13, %r14, %r15
    reduceP256
    restore %r15, %r14, %r13, %r12, %rbp, %rbx
    ret
endFunction ecMulP256Adx

function ecSqrP256Adx
    save %rbx, %rbp, %r12, %r13, %r14, %r15
    square4 %r8, %r9, %r10, %r11, %r12, %r13, %r14, %r15
    reduceP256
    restore %r15, %r14, %r13, %r12, %rbp, %rbx
    ret
endFunction ecSqrP256Adx

// ---- Modulo 2^255 − 19, for Field25519: (uint64_t* r, const uint64_t* a, const uint64_t* b) and (r, a). 2^256 is 38. ----

.macro reduce25519
    movl $38, %edx
    xorl %eax, %eax
    mulx %r12, %rax, %rbx
    adcx %rax, %r8
    adox %rbx, %r9
    mulx %r13, %rax, %rbx
    adcx %rax, %r9
    adox %rbx, %r10
    mulx %r14, %rax, %rbx
    adcx %rax, %r10
    adox %rbx, %r11
    mulx %r15, %rax, %r12
    adcx %rax, %r11
    movl $0, %eax
    adox %rax, %r12
    adcx %rax, %r12
    imulq %rdx, %r12
    addq %r12, %r8
    adcq $0, %r9
    adcq $0, %r10
    adcq $0, %r11
    // After a last carry the rest is small.
    cmovcq %rdx, %rax
    addq %rax, %r8
    movq %r9, 8(%rdi)
    movq %r10, 16(%rdi)
    movq %r11, 24(%rdi)
    movq %r8, (%rdi)
.endm

function ecMul25519Adx
    save %rbx, %r12, %r13, %r14, %r15
    movq %rdx, %rcx
    multiply4 %r8, %r9, %r10, %r11, %r12, %r13, %r14, %r15
    reduce25519
    restore %r15, %r14, %r13, %r12, %rbx
    ret
endFunction ecMul25519Adx

function ecSqr25519Adx
    save %rbx, %r12, %r13, %r14, %r15
    square4 %r8, %r9, %r10, %r11, %r12, %r13, %r14, %r15
    reduce25519
    restore %r15, %r14, %r13, %r12, %rbx
    ret
endFunction ecSqr25519Adx

// ---- Any modulus of four or six limbs, by Montgomery's method: for each limb of b, add a times it and then the multiple
// of the modulus that clears the lowest limb, which drops out. The sum stays below twice the modulus and `top` is 0 or 1. ----

.macro endRow last, top
    movl $0, %eax
    adcx %rax, \last
    adox %rax, \top
    adcx %rax, \top
.endm

.macro step4 limb, c0, c1, c2, c3, c4, top
    movq \limb, %rdx
    xorq \top, \top
    addRow 0(%rsi), \c0, \c1, \c2, \c3, \c4
    endRow \c4, \top
    movq NEG_INVERSE(%rbp), %rdx
    imulq \c0, %rdx
    xorl %eax, %eax
    addRow 0(%rbp), \c0, \c1, \c2, \c3, \c4
    endRow \c4, \top
.endm

.macro step6 limb, c0, c1, c2, c3, c4, c5, c6, top
    movq \limb, %rdx
    xorq \top, \top
    addRow 0(%rsi), \c0, \c1, \c2, \c3, \c4, \c5, \c6
    endRow \c6, \top
    movq NEG_INVERSE(%rbp), %rdx
    imulq \c0, %rdx
    xorl %eax, %eax
    addRow 0(%rbp), \c0, \c1, \c2, \c3, \c4, \c5, \c6
    endRow \c6, \top
.endm

.macro clear registers:vararg
    .irp register, \registers
    xorq \register, \register
    .endr
.endm

function ecMul4Adx
    save %rbx, %rbp, %r12, %r13, %r14
    movq %rcx, %rbp
    movq %rdx, %rcx
    clear %r8, %r9, %r10, %r11, %r12
    step4 0(%rcx), %r8, %r9, %r10, %r11, %r12, %r13
    step4 8(%rcx), %r9, %r10, %r11, %r12, %r13, %r8
    step4 16(%rcx), %r10, %r11, %r12, %r13, %r8, %r9
    step4 24(%rcx), %r11, %r12, %r13, %r8, %r9, %r10
    movq %r12, %rax
    movq %r13, %rbx
    movq %r8, %rcx
    movq %r9, %rdx
    subq (%rbp), %r12
    sbbq 8(%rbp), %r13
    sbbq 16(%rbp), %r8
    sbbq 24(%rbp), %r9
    sbbq $0, %r10
    cmovcq %rax, %r12
    cmovcq %rbx, %r13
    cmovcq %rcx, %r8
    cmovcq %rdx, %r9
    movq %r12, (%rdi)
    movq %r13, 8(%rdi)
    movq %r8, 16(%rdi)
    movq %r9, 24(%rdi)
    restore %r14, %r13, %r12, %rbp, %rbx
    ret
endFunction ecMul4Adx

function ecMul6Adx
    save %rbx, %rbp, %r12, %r13, %r14, %r15
    movq %rcx, %rbp
    movq %rdx, %rcx
    clear %r8, %r9, %r10, %r11, %r12, %r13, %r14
    step6 0(%rcx), %r8, %r9, %r10, %r11, %r12, %r13, %r14, %r15
    step6 8(%rcx), %r9, %r10, %r11, %r12, %r13, %r14, %r15, %r8
    step6 16(%rcx), %r10, %r11, %r12, %r13, %r14, %r15, %r8, %r9
    step6 24(%rcx), %r11, %r12, %r13, %r14, %r15, %r8, %r9, %r10
    step6 32(%rcx), %r12, %r13, %r14, %r15, %r8, %r9, %r10, %r11
    step6 40(%rcx), %r13, %r14, %r15, %r8, %r9, %r10, %r11, %r12
    movq %r14, %rax
    movq %r15, %rbx
    movq %r8, %rcx
    movq %r9, %rdx
    movq %r10, %rsi
    movq %r11, %r13
    subq (%rbp), %r14
    sbbq 8(%rbp), %r15
    sbbq 16(%rbp), %r8
    sbbq 24(%rbp), %r9
    sbbq 32(%rbp), %r10
    sbbq 40(%rbp), %r11
    sbbq $0, %r12
    cmovcq %rax, %r14
    cmovcq %rbx, %r15
    cmovcq %rcx, %r8
    cmovcq %rdx, %r9
    cmovcq %rsi, %r10
    cmovcq %r13, %r11
    movq %r14, (%rdi)
    movq %r15, 8(%rdi)
    movq %r8, 16(%rdi)
    movq %r9, 24(%rdi)
    movq %r10, 32(%rdi)
    movq %r11, 40(%rdi)
    restore %r15, %r14, %r13, %r12, %rbp, %rbx
    ret
endFunction ecMul6Adx

// ---- Modulo 2^521 − 1 ----

// The lowest limb of each row is done and goes to the stack.
.macro row9 limb, c0, c1, c2, c3, c4, c5, c6, c7, c8, c9
    movq \limb(%rcx), %rdx
    xorq \c9, \c9
    addRow 0(%rsi), \c0, \c1, \c2, \c3, \c4, \c5, \c6, \c7, \c8, \c9
    movl $0, %eax
    adcx %rax, \c9
    movq \c0, \limb(%rsp)
.endm

// high = the product's limb 9 + i, is replaced by the sum's limb i. `below` has what the limb before sends up.
.macro foldLimb offset, high, below, above
    mulx \high, \high, \above
    adcx \offset(%rsp), \high
    adox \below, \high
.endm

// The product's limbs 0 to 8 are on the stack, 9 to 16 in rdi, r8 … r14; limb 17 is 0. Reduces them into the array whose
// address lies above the nine limbs, and takes these off the stack.
.macro reduceP521
    // 2^576 is 2^55.
    movq $1 << 55, %rdx
    movl $0, %ecx
    xorl %eax, %eax
    foldLimb 0, %rdi, %rcx, %rbx
    foldLimb 8, %r8, %rbx, %rax
    foldLimb 16, %r9, %rax, %rbx
    foldLimb 24, %r10, %rbx, %rax
    foldLimb 32, %r11, %rax, %rbx
    foldLimb 40, %r12, %rbx, %rax
    foldLimb 48, %r13, %rax, %rbx
    foldLimb 56, %r14, %rbx, %rax
    adcx 64(%rsp), %rax
    adox %rcx, %rax
    movl $0, %ebx
    adcx %rcx, %rbx
    adox %rcx, %rbx

    // What is above 521 bits is added at the bottom, and one more, which is taken back unless the sum reaches 2^521.
    shlq $55, %rbx
    movq %rax, %rdx
    shrq $9, %rdx
    leaq 1(%rbx, %rdx), %rdx
    andl $0x1FF, %eax
    addq %rdx, %rdi
    adcq $0, %r8
    adcq $0, %r9
    adcq $0, %r10
    adcq $0, %r11
    adcq $0, %r12
    adcq $0, %r13
    adcq $0, %r14
    adcq $0, %rax
    movl %eax, %edx
    shrl $9, %edx
    xorl $1, %edx
    andl $0x1FF, %eax
    movq 72(%rsp), %rcx
    subq %rdx, %rdi
    movq %rdi, (%rcx)
    sbbq $0, %r8
    movq %r8, 8(%rcx)
    sbbq $0, %r9
    movq %r9, 16(%rcx)
    sbbq $0, %r10
    movq %r10, 24(%rcx)
    sbbq $0, %r11
    movq %r11, 32(%rcx)
    sbbq $0, %r12
    movq %r12, 40(%rcx)
    sbbq $0, %r13
    movq %r13, 48(%rcx)
    sbbq $0, %r14
    movq %r14, 56(%rcx)
    sbbq $0, %rax
    movq %rax, 64(%rcx)
    addq $72, %rsp
    ELF_ONLY(.cfi_adjust_cfa_offset -72)
.endm

function ecMulP521Adx
    save %rbx, %rbp, %r12, %r13, %r14, %r15, %rdi
    subq $72, %rsp
    ELF_ONLY(.cfi_adjust_cfa_offset 72)
    movq %rdx, %rcx
    movq (%rcx), %rdx
    xorl %eax, %eax
    mulx (%rsi), %r8, %r9
    firstRow 8(%rsi), %r9, %r10, %r11, %r12, %r13, %r14, %r15, %rbp, %rdi
    movq %r8, (%rsp)
    row9 8, %r9, %r10, %r11, %r12, %r13, %r14, %r15, %rbp, %rdi, %r8
    row9 16, %r10, %r11, %r12, %r13, %r14, %r15, %rbp, %rdi, %r8, %r9
    row9 24, %r11, %r12, %r13, %r14, %r15, %rbp, %rdi, %r8, %r9, %r10
    row9 32, %r12, %r13, %r14, %r15, %rbp, %rdi, %r8, %r9, %r10, %r11
    row9 40, %r13, %r14, %r15, %rbp, %rdi, %r8, %r9, %r10, %r11, %r12
    row9 48, %r14, %r15, %rbp, %rdi, %r8, %r9, %r10, %r11, %r12, %r13
    row9 56, %r15, %rbp, %rdi, %r8, %r9, %r10, %r11, %r12, %r13, %r14
    row9 64, %rbp, %rdi, %r8, %r9, %r10, %r11, %r12, %r13, %r14, %r15

    reduceP521
    restore %rdi, %r15, %r14, %r13, %r12, %rbp, %rbx
    ret
endFunction ecMulP521Adx

// The limb at `offset` times those above it; `last` is the new highest limb.
.macro crossRow offset, last, regs:vararg
    movq \offset(%rsi), %rdx
    xorq \last, \last
    addRow 8+\offset(%rsi), \regs
    movl $0, %eax
    adcx %rax, \last
.endm

.macro doubleOnStack offset, addend
    movq \offset(%rsp), %rbp
    adcx %rbp, %rbp
    adox \addend, %rbp
    movq %rbp, \offset(%rsp)
.endm

.macro addSquareOnStack limb, offset
    movq \limb(%rsi), %rdx
    mulx %rdx, %rax, %rbx
    doubleOnStack \offset, %rax
    doubleOnStack 8+\offset, %rbx
.endm

// As in square4, the products of different limbs come first. Limb k of the product is in r(7 + k) up to limb 8, then in
// rdi, r8 … r14, which the lower limbs have left for the stack by then.
function ecSqrP521Adx
    save %rbx, %rbp, %r12, %r13, %r14, %r15, %rdi
    subq $72, %rsp
    ELF_ONLY(.cfi_adjust_cfa_offset 72)
    movq (%rsi), %rdx
    xorl %eax, %eax
    mulx 8(%rsi), %r8, %r9
    firstRow 16(%rsi), %r9, %r10, %r11, %r12, %r13, %r14, %r15, %rdi
    movq %r8, 8(%rsp)
    movq %r9, 16(%rsp)
    crossRow 8, %r8, %r10, %r11, %r12, %r13, %r14, %r15, %rdi, %r8
    movq %r10, 24(%rsp)
    movq %r11, 32(%rsp)
    crossRow 16, %r9, %r12, %r13, %r14, %r15, %rdi, %r8, %r9
    movq %r12, 40(%rsp)
    movq %r13, 48(%rsp)
    crossRow 24, %r10, %r14, %r15, %rdi, %r8, %r9, %r10
    movq %r14, 56(%rsp)
    movq %r15, 64(%rsp)
    crossRow 32, %r11, %rdi, %r8, %r9, %r10, %r11
    crossRow 40, %r12, %r9, %r10, %r11, %r12
    crossRow 48, %r13, %r11, %r12, %r13
    crossRow 56, %r14, %r13, %r14

    movq (%rsi), %rdx
    xorl %eax, %eax
    mulx %rdx, %rax, %rbx
    movq %rax, (%rsp)
    doubleOnStack 8, %rbx
    addSquareOnStack 8, 16
    addSquareOnStack 16, 32
    addSquareOnStack 24, 48
    movq 32(%rsi), %rdx
    mulx %rdx, %rax, %rbx
    doubleOnStack 64, %rax
    adcx %rdi, %rdi
    adox %rbx, %rdi
    addSquare 40(%rsi), %r8, %r9
    addSquare 48(%rsi), %r10, %r11
    addSquare 56(%rsi), %r12, %r13
    movq 64(%rsi), %rdx
    mulx %rdx, %rax, %rbx
    adcx %r14, %r14
    adox %rax, %r14
    reduceP521
    restore %rdi, %r15, %r14, %r13, %r12, %rbp, %rbx
    ret
endFunction ecSqrP521Adx

#endif

#if defined(__linux__) && defined(__ELF__)
    .section .note.GNU-stack, "", @progbits
#endif
