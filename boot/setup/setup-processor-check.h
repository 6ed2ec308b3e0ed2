#pragma once

// Whether the kernel runs on this processor. Says why when it doesn't.
bool processor_is_suitable();
