.section .noise, "a"
    .incbin "noise"
