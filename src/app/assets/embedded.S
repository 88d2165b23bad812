    .section .rodata
    .global tavrel_front_end, tavrel_front_end_end
    .balign 16
tavrel_front_end:
    .incbin FRONT_END_PACK
tavrel_front_end_end:
    .section .note.GNU-stack, "", %progbits
