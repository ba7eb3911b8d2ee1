#include "companion.h"
#include <objbase.h>
#include <shellapi.h>

HANDLE start_as_administrator(const wchar_t *arguments) {
  SHELLEXECUTEINFOW start = {
      .cbSize = sizeof start,
      .fMask = SEE_MASK_NOCLOSEPROCESS | SEE_MASK_NOASYNC | SEE_MASK_FLAG_NO_UI,
      // Without a window in front, the prompt only blinks in the taskbar.
      .hwnd = GetForegroundWindow(),
      .lpVerb = L"runas",
      .lpFile = own_path(),
      .lpParameters = arguments,
      .nShow = SW_HIDE,
  };
  CoInitializeEx(NULL, COINIT_APARTMENTTHREADED | COINIT_DISABLE_OLE1DDE);
  return ShellExecuteExW(&start) ? start.hProcess : NULL;
}
