#include "companion.h"

HANDLE open_file(const wchar_t *path, DWORD access, DWORD creation, SECURITY_ATTRIBUTES *security) {
  const DWORD share = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  return CreateFileW(path, access, share, security, creation, FILE_ATTRIBUTE_NORMAL, NULL);
}

bool write_all(HANDLE file, const char *bytes, size_t length) {
  for (DWORD written = 0; length > 0; bytes += written, length -= written)
    if (!WriteFile(file, bytes, (DWORD)length, &written, NULL) || written == 0) return false;
  return true;
}

bool is_file(const wchar_t *path) {
  const DWORD attributes = GetFileAttributesW(path);
  return attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY);
}
