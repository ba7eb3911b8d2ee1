#pragma once
#include "companion.h"

typedef struct {
  HANDLE process, input;
  /** Holds the back end and all that it has started. */
  HANDLE job;
} BackEnd;

/** Starts the version that the file "current" names. Returns false if none can be started. */
bool start_back_end(const wchar_t *app, const wchar_t *data, BackEnd *back_end);
/** Ends what is still running, and returns the back end's exit code. */
DWORD end_back_end(BackEnd *back_end);
