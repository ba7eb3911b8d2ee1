// Plays the back end for tests of remote input: sends its standard input through the pipe of an id, and says where the
// pointer is and whether the control key is down, before and after it hangs up.
#include <windows.h>
#include <stdio.h>

static void print_state(void) {
  POINT pointer;
  Sleep(500);
  GetCursorPos(&pointer);
  printf("%ld,%ld %s\n", pointer.x, pointer.y, GetAsyncKeyState(VK_CONTROL) & 0x8000 ? "control" : "free");
}

int main(int count, char **arguments) {
  char name[128], text[4096];
  snprintf(name, sizeof name, "\\\\.\\pipe\\vendaliss-input-%s", count > 1 ? arguments[1] : "");
  HANDLE pipe = INVALID_HANDLE_VALUE;
  for (int tries = 0; tries < 600 && pipe == INVALID_HANDLE_VALUE; tries++, Sleep(30))
    pipe = CreateFileA(name, GENERIC_READ | GENERIC_WRITE, 0, NULL, OPEN_EXISTING, 0, NULL);
  DWORD length = 0;
  if (!ReadFile(pipe, text, sizeof text, &length, NULL)) return 1;
  printf("%.*s", (int)length, text);
  const size_t read = fread(text, 1, sizeof text, stdin);
  WriteFile(pipe, text, read, &length, NULL);
  print_state();
  CloseHandle(pipe);
  print_state();
  return 0;
}
