#pragma once
// Hands the firmware's log of measurements to the kernel.

void stub_tpm_log_save();
