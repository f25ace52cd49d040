#include "windows/card/CardModule.h"

#include <cstdlib>

#include "core/platform/Win32.h"

namespace cardmod {

void* allocate(size_t size) { return reallocate(nullptr, size); }
void* reallocate(void* block, size_t size) { return size == 0 || size > UINT32_MAX ? nullptr : realloc(block, size); }
void release(void* block) { free(block); }

}  // namespace cardmod

extern "C" char zvGuardedReturn[];

// The system asks this about whatever passes through zvGuardedCall unhandled.
extern "C" __attribute__((used)) EXCEPTION_DISPOSITION zvGuardHandler(EXCEPTION_RECORD* record, void* frame, CONTEXT*,
                                                                      DISPATCHER_CONTEXT* dispatcher) {
    CONTEXT scratch;
    RtlUnwindEx(frame, zvGuardedReturn, record, reinterpret_cast<void*>(cardmod::kFailed), &scratch,
                dispatcher->HistoryTable);
    return ExceptionContinueSearch;
}

// The compiler has no __try. A module that has crashed may have left any register changed, so all that a caller keeps
// are saved here. The frame: 80 bytes of arguments, 160 of vectors, and 8 to align it.
asm(R"(
    .text
    .globl zvGuardedCall
    .globl zvGuardedReturn
    .seh_proc zvGuardedCall
zvGuardedCall:
    .irp r, rbp, rbx, rsi, rdi, r12, r13, r14, r15
    pushq %\r
    .seh_pushreg %\r
    .endr
    subq $248, %rsp
    .seh_stackalloc 248
    .irp n, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15
    movaps %xmm\n, 16 * \n - 16(%rsp)
    .seh_savexmm %xmm\n, 16 * \n - 16
    .endr
    .seh_endprologue
    .seh_handler zvGuardHandler, @except

    movq %rcx, %rax
    .irp at, 32, 40, 48, 56, 64, 72
    movq \at(%rdx), %rcx
    movq %rcx, \at(%rsp)
    .endr
    movq (%rdx), %rcx
    movq 16(%rdx), %r8
    movq 24(%rdx), %r9
    movq 8(%rdx), %rdx
    call *%rax
zvGuardedReturn:
    .irp n, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15
    movaps 16 * \n - 16(%rsp), %xmm\n
    .endr
    addq $248, %rsp
    .irp r, r15, r14, r13, r12, rdi, rsi, rbx, rbp
    popq %\r
    .endr
    ret
    .seh_endproc
)");
