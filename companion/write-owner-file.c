#include "companion.h"
#include <sddl.h>

/** Writes the input into a file that only the caller's account and Windows itself can open. Readers see it whole. */
int write_owner_file(const Options *options) {
  const wchar_t *part = format(L"%ls.%lu.new", options->detail, GetCurrentProcessId());
  // The folder's own rights aren't inherited.
  const wchar_t *rights = format(L"D:P(A;;FA;;;%ls)(A;;FA;;;SY)", sid_text(own_sid()));
  SECURITY_ATTRIBUTES security = {sizeof security, NULL, false};
  if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(rights, SDDL_REVISION_1,
                                                            &security.lpSecurityDescriptor, NULL))
    return fail(L"The file's rights can't be set: %ls", message_of(GetLastError()));
  const HANDLE file = CreateFileW(part, GENERIC_WRITE, 0, &security, CREATE_NEW, FILE_ATTRIBUTE_NORMAL, NULL);
  if (file == INVALID_HANDLE_VALUE) return fail(L"%ls: %ls", part, message_of(GetLastError()));
  DWORD length;
  char *text = read_input(&length);
  bool is_written = write_all(file, text, length) && FlushFileBuffers(file);
  SecureZeroMemory(text, length);
  CloseHandle(file);
  is_written = is_written && MoveFileExW(part, options->detail, MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH);
  if (is_written) return 0;
  const wchar_t *reason = message_of(GetLastError());
  DeleteFileW(part);
  return fail(L"%ls: %ls", options->detail, reason);
}
