#pragma once
// Signatures of root hashes, checked without the kernel's help against the certificates of this machine.
struct VeritySettings;

int verity_signature_is_trusted(const VeritySettings *verity); // 1 or 0
