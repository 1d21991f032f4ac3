// Handlers as Vorn/vm has them, for the test of handler_jumps itself: one that jumps on, and with CALLS one that
// cannot, since a local whose address is known elsewhere is still alive.
struct Instruction {
    const void* handler;
    long operand;
};
using Next = const Instruction*;
using Handler = void (*)(long*, Next);

void note(long*);

static inline Next add(long* frame, Next op) {
    *frame += op->operand;
    if (*frame < 0) note(frame);
    return op + 1;
}

template <auto Body> void thread(long* frame, Next op) {
#if CALLS
    long kept = *frame;
    note(&kept);
#endif
    op = Body(frame, op);
    return Handler(op->handler)(frame, op);
}

extern const Handler handlers[] = {thread<add>};
