#pragma once
// The serial port as a console that works before everything else.
#include <stdint.h>

extern uint16_t serial_base; // 0: none is set up

// Sets the port up that "earlyprintk" or, failing that, "console" names on the command line.
void early_uart_configure();
void early_uart_init(uint16_t port, uint32_t baud);
void serial_put_byte(uint8_t byte);
