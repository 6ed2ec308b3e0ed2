#pragma once

// Old machines wrap addresses at 1 MiB until this line is switched on. False when no way to do so worked.
bool enable_address_line_20();
