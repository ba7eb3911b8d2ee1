#include "back-end.h"
#include <stdlib.h>

static wchar_t *version_folder(const wchar_t *app, const char *version) {
  wchar_t *folder = version ? format(L"%ls\\versions\\%hs", app, version) : NULL;
  return folder && is_file(format(L"%ls\\node.exe", folder)) ? folder : NULL;
}

/** As the package's start script does: after an update, the earlier version watches the new one's first start. */
wchar_t *back_end_command(const wchar_t *app, const wchar_t *data) {
  char text[256] = "";
  const HANDLE file = open_file(format(L"%ls\\current", app), GENERIC_READ, OPEN_EXISTING, NULL);
  DWORD length = 0;
  if (file == INVALID_HANDLE_VALUE) return NULL;
  ReadFile(file, text, sizeof text - 1, &length, NULL);
  CloseHandle(file);
  const char *version = strtok(text, " \r\n"), *earlier = strtok(NULL, " \r\n");
  const wchar_t *watching = version_folder(app, earlier);
  const wchar_t *folder = watching ? watching : version_folder(app, version);
  if (!folder) return NULL;
  const wchar_t *update = watching ? format(L"--after-update %hs ", version) : L"";
  const wchar_t *end = data[0] && data[wcslen(data) - 1] == L'\\' ? L"\\" : L"";
  return format(L"\"%ls\\node.exe\" \"--env-file=%ls\\services.env\" \"%ls\\dist\\backend\\main.mjs\" %ls"
                L"--service --data \"%ls%ls\"",
                folder, folder, folder, update, data, end);
}

/** For what the back end writes before it has a log of its own. */
static HANDLE open_error_log(const wchar_t *data, SECURITY_ATTRIBUTES *inherited) {
  enum { LARGEST = 1000000 };
  const wchar_t *path = format(L"%ls\\service-errors.log", data);
  WIN32_FILE_ATTRIBUTE_DATA found;
  if (GetFileAttributesExW(path, GetFileExInfoStandard, &found) && found.nFileSizeLow > LARGEST) DeleteFileW(path);
  return open_file(path, FILE_APPEND_DATA, OPEN_ALWAYS, inherited);
}

bool start_back_end(wchar_t *command, const wchar_t *data, BackEnd *back_end) {
  SECURITY_ATTRIBUTES inherited = {sizeof inherited, NULL, true};
  HANDLE input;
  if (!CreatePipe(&input, &back_end->input, &inherited, 0)) return false;
  SetHandleInformation(back_end->input, HANDLE_FLAG_INHERIT, 0);
  const HANDLE none = open_file(L"NUL", GENERIC_WRITE, OPEN_EXISTING, &inherited);
  const HANDLE errors = open_error_log(data, &inherited);

  back_end->job = CreateJobObjectW(NULL, NULL);
  JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits = {0};
  limits.BasicLimitInformation.LimitFlags = JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE;
  SetInformationJobObject(back_end->job, JobObjectExtendedLimitInformation, &limits, sizeof limits);

  STARTUPINFOW start = {
      .cb = sizeof start,
      .dwFlags = STARTF_USESTDHANDLES,
      .hStdInput = input,
      .hStdOutput = none,
      .hStdError = errors == INVALID_HANDLE_VALUE ? none : errors,
  };
  PROCESS_INFORMATION process;
  const DWORD flags = CREATE_NO_WINDOW | CREATE_SUSPENDED;
  const bool is_started = CreateProcessW(NULL, command, NULL, NULL, true, flags, NULL, NULL, &start, &process);
  CloseHandle(input);
  CloseHandle(none);
  if (errors != INVALID_HANDLE_VALUE) CloseHandle(errors);
  if (!is_started) {
    CloseHandle(back_end->input);
    CloseHandle(back_end->job);
    return false;
  }
  AssignProcessToJobObject(back_end->job, process.hProcess);
  ResumeThread(process.hThread);
  CloseHandle(process.hThread);
  back_end->process = process.hProcess;
  return true;
}

DWORD end_back_end(BackEnd *back_end) {
  DWORD code = 1;
  TerminateJobObject(back_end->job, 1);
  WaitForSingleObject(back_end->process, 10000);
  GetExitCodeProcess(back_end->process, &code);
  CloseHandle(back_end->process);
  CloseHandle(back_end->input);
  CloseHandle(back_end->job);
  return code;
}
