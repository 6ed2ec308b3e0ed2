#pragma once
#include "boot/runtime/boot-parameters.h"

// Sets the mode that the setup header asks for, with a menu if that is its wish, and describes the screen.
void set_video_mode(boot_params &parameters);
