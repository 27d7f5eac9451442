#ifdef __SANITIZE_ADDRESS__

/// Fontconfig keeps the patterns of fonts that Qt has asked it for.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }

#endif
