#pragma once
#include "companion.h"

typedef struct {
  HANDLE process, input;
  /** Holds the back end and all that it has started. */
  HANDLE job;
} BackEnd;

/** The command line for the version that the file "current" names, or NULL if none is there. */
wchar_t *back_end_command(const wchar_t *app, const wchar_t *data);
bool start_back_end(wchar_t *command, const wchar_t *data, BackEnd *back_end);
/** Ends what is still running, and returns the back end's exit code. */
DWORD end_back_end(BackEnd *back_end);
