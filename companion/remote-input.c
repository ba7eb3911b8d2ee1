#include "companion.h"
#include <sddl.h>
#include <shellapi.h>
#include <stdio.h>
#include <stdlib.h>

/*
 * Input with administrator rights, for the windows that take no other. "remote-input ID SID" asks for the rights, and
 * starts this program again as "remote-input-elevated ID SID", which serves the pipe of that id to that account alone.
 */

/** The one that asked may have given up meanwhile. */
enum { LONGEST_WAIT = 30000, LONGEST_LINE = 65536 };

static wchar_t **own_arguments(void) {
  int count = 0;
  wchar_t **arguments = CommandLineToArgvW(GetCommandLineW(), &count);
  return count == 4 ? arguments : NULL;
}

/** Letters, digits and hyphens need no quotes on a command line. */
static bool is_plain(const wchar_t *text) {
  return text[0] && wcsspn(text, L"-0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ") == wcslen(text);
}

int remote_input(const Options *options) {
  (void)options;
  wchar_t **arguments = own_arguments();
  if (!arguments || !is_plain(arguments[2]) || !is_plain(arguments[3])) return fail(L"remote-input ID SID");
  // From now on the caller tries the pipe.
  write_all(GetStdHandle(STD_OUTPUT_HANDLE), "started\n", 8);
  const HANDLE process =
      start_as_administrator(format(L"remote-input-elevated %ls %ls", arguments[2], arguments[3]));
  if (!process) {
    const DWORD error = GetLastError();
    return error == ERROR_CANCELLED ? (int)error : fail(L"No administrator rights: %ls", message_of(error));
  }
  WaitForSingleObject(process, INFINITE);
  return 0;
}

static const struct {
  const char *code;
  WORD key;
} named_keys[] = {
    {"NumpadAdd", 107}, {"NumpadSubtract", 109}, {"NumpadMultiply", 106}, {"NumpadDivide", 111},
    {"NumpadDecimal", 110}, {"NumpadEnter", 13}, {"Enter", 13}, {"Escape", 27}, {"Backspace", 8}, {"Tab", 9},
    {"Space", 32}, {"Delete", 46}, {"Insert", 45}, {"Home", 36}, {"End", 35}, {"PageUp", 33}, {"PageDown", 34},
    {"ArrowUp", 38}, {"ArrowDown", 40}, {"ArrowLeft", 37}, {"ArrowRight", 39}, {"ShiftLeft", 160},
    {"ShiftRight", 161}, {"ControlLeft", 162}, {"ControlRight", 163}, {"AltLeft", 164}, {"AltRight", 165},
    {"MetaLeft", 91}, {"MetaRight", 92}, {"ContextMenu", 93}, {"CapsLock", 20}, {"NumLock", 144},
    {"ScrollLock", 145}, {"Pause", 19}, {"PrintScreen", 44}, {"Minus", 189}, {"Equal", 187},
    {"BracketLeft", 219}, {"BracketRight", 221}, {"Backslash", 220}, {"IntlBackslash", 226}, {"Semicolon", 186},
    {"Quote", 222}, {"Backquote", 192}, {"Comma", 188}, {"Period", 190}, {"Slash", 191},
};

/** The virtual key for the code of a browser's keyboard event, or 0. */
static WORD key_of(const char *code) {
  const size_t length = strlen(code);
  if (length == 4 && strncmp(code, "Key", 3) == 0) return code[3];
  if (length == 6 && strncmp(code, "Digit", 5) == 0) return code[5];
  if (length == 7 && strncmp(code, "Numpad", 6) == 0) return VK_NUMPAD0 + code[6] - '0';
  if (code[0] == 'F' && length <= 3 && atoi(code + 1) > 0) return VK_F1 + atoi(code + 1) - 1;
  for (size_t each = 0; each < ARRAYSIZE(named_keys); each++)
    if (strcmp(code, named_keys[each].code) == 0) return named_keys[each].key;
  return 0;
}

/** What is held down, by virtual key. The mouse's buttons are among them. */
static bool held[256];

static void send_mouse(DWORD flags, int data, int x, int y) {
  INPUT input = {.type = INPUT_MOUSE, .mi = {.dx = x, .dy = y, .mouseData = data, .dwFlags = flags}};
  SendInput(1, &input, sizeof input);
}

static void press_button(int button, bool is_down) {
  const DWORD down = button == 3 ? MOUSEEVENTF_RIGHTDOWN : button == 2 ? MOUSEEVENTF_MIDDLEDOWN : MOUSEEVENTF_LEFTDOWN;
  held[button == 3 ? VK_RBUTTON : button == 2 ? VK_MBUTTON : VK_LBUTTON] = is_down;
  send_mouse(is_down ? down : down * 2, 0, 0, 0);
}

static void press_key(WORD key, bool is_down) {
  if (!key || key > 255) return;
  const bool is_extended = (key >= VK_PRIOR && key <= VK_DELETE) || (key >= VK_LWIN && key <= VK_APPS) ||
                           key == VK_DIVIDE || key == VK_RCONTROL || key == VK_RMENU;
  INPUT input = {.type = INPUT_KEYBOARD, .ki = {.wVk = key, .wScan = MapVirtualKeyW(key, MAPVK_VK_TO_VSC)}};
  input.ki.dwFlags = (is_extended ? KEYEVENTF_EXTENDEDKEY : 0) | (is_down ? 0 : KEYEVENTF_KEYUP);
  held[key] = is_down;
  SendInput(1, &input, sizeof input);
}

static void release_all(void) {
  const BYTE buttons[] = {0, VK_LBUTTON, VK_MBUTTON, VK_RBUTTON};
  for (int button = 1; button <= 3; button++)
    if (held[buttons[button]]) press_button(button, false);
  for (WORD key = VK_BACK; key < 256; key++)
    if (held[key]) press_key(key, false);
}

static void type_text(const wchar_t *text) {
  for (; *text; text++) {
    const bool is_line_end = *text == L'\n';
    INPUT inputs[2] = {{.type = INPUT_KEYBOARD}, {.type = INPUT_KEYBOARD}};
    for (int each = 0; each < 2; each++) {
      inputs[each].ki.wVk = is_line_end ? VK_RETURN : 0;
      inputs[each].ki.wScan = is_line_end ? 0 : *text;
      inputs[each].ki.dwFlags = (is_line_end ? 0 : KEYEVENTF_UNICODE) | (each ? KEYEVENTF_KEYUP : 0);
    }
    SendInput(2, inputs, sizeof *inputs);
  }
}

/** The value of a member. The back end writes no spaces, and puts the one text that may hold anything last. */
static const char *member(const char *line, const char *name) {
  char quoted[16];
  snprintf(quoted, sizeof quoted, "\"%s\":", name);
  const char *found = strstr(line, quoted);
  return found ? found + strlen(quoted) : "";
}

static int number_of(const char *line, const char *name) { return atoi(member(line, name)); }

/** Decodes a JSON text in UTF-8. */
static wchar_t *text_of(const char *line, const char *name) {
  const char *at = member(line, name);
  wchar_t *text = to_wide(*at == '"' ? at + 1 : ""), *end = text;
  for (const wchar_t *from = text; *from && *from != L'"'; from++) {
    if (*from != L'\\') {
      *end++ = *from;
      continue;
    }
    from++;
    if (*from == L'u') {
      const wchar_t digits[5] = {from[1], from[2], from[3], from[4], 0};
      *end++ = wcstol(digits, NULL, 16);
      from += 4;
    } else *end++ = *from == L'n' ? L'\n' : *from == L't' ? L'\t' : *from == L'r' ? L'\r' : *from;
  }
  *end = 0;
  return text;
}

static void inject(const char *line) {
  const char *type = member(line, "t");
  const bool is_down = strncmp(member(line, "down"), "true", 4) == 0;
  if (strncmp(type, "\"move\"", 6) == 0) {
    // The system counts 65536 steps across the primary screen.
    const int width = GetSystemMetrics(SM_CXSCREEN), height = GetSystemMetrics(SM_CYSCREEN);
    const int x = (number_of(line, "x") * 65536 + width - 1) / width;
    const int y = (number_of(line, "y") * 65536 + height - 1) / height;
    send_mouse(MOUSEEVENTF_MOVE | MOUSEEVENTF_ABSOLUTE, 0, x, y);
  } else if (strncmp(type, "\"button\"", 8) == 0) press_button(number_of(line, "button"), is_down);
  else if (strncmp(type, "\"wheel\"", 7) == 0) {
    const int dx = number_of(line, "dx"), dy = number_of(line, "dy");
    if (dy) send_mouse(MOUSEEVENTF_WHEEL, -dy * WHEEL_DELTA, 0, 0);
    if (dx) send_mouse(MOUSEEVENTF_HWHEEL, dx * WHEEL_DELTA, 0, 0);
  } else if (strncmp(type, "\"key\"", 5) == 0) press_key(key_of(to_utf8(text_of(line, "code"))), is_down);
  else if (strncmp(type, "\"text\"", 6) == 0) type_text(text_of(line, "value"));
}

static void serve(HANDLE pipe) {
  static char line[LONGEST_LINE];
  size_t length = 0;
  char piece[4096];
  for (DWORD read; ReadFile(pipe, piece, sizeof piece, &read, NULL) && read > 0;) {
    for (DWORD at = 0; at < read; at++) {
      if (piece[at] != '\n') {
        if (length < sizeof line - 1) line[length++] = piece[at];
        continue;
      }
      line[length] = 0;
      length = 0;
      inject(line);
    }
  }
}

static DWORD WINAPI give_up(void *is_connected) {
  Sleep(LONGEST_WAIT);
  if (!*(volatile bool *)is_connected) ExitProcess(3);
  return 0;
}

int remote_input_elevated(const Options *options) {
  (void)options;
  wchar_t **arguments = own_arguments();
  PSID account;
  if (!arguments || !ConvertStringSidToSidW(arguments[3], &account)) return 3;
  SECURITY_ATTRIBUTES security = {sizeof security, NULL, false};
  const wchar_t *rights = format(L"D:P(A;;GRGW;;;%ls)", sid_text(account));
  if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(rights, SDDL_REVISION_1, &security.lpSecurityDescriptor, NULL))
    return 3;
  const HANDLE pipe = CreateNamedPipeW(format(L"\\\\.\\pipe\\vendaliss-input-%ls", arguments[2]),
                                       PIPE_ACCESS_DUPLEX | FILE_FLAG_FIRST_PIPE_INSTANCE,
                                       PIPE_TYPE_BYTE | PIPE_REJECT_REMOTE_CLIENTS, 1, 4096, 65536, 0, &security);
  if (pipe == INVALID_HANDLE_VALUE) return 3;
  static volatile bool is_connected = false;
  CreateThread(NULL, 0, give_up, (void *)&is_connected, 0, NULL);
  // Places come in real pixels, whatever the scale of the screen.
  SetProcessDPIAware();
  if (!ConnectNamedPipe(pipe, NULL) && GetLastError() != ERROR_PIPE_CONNECTED) return 3;
  is_connected = true;
  if (write_all(pipe, "ready\n", 6)) serve(pipe);
  release_all();
  return 0;
}
