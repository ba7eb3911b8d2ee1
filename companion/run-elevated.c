#include "companion.h"
#include <sddl.h>
#include <stdio.h>

/*
 * The person's own process, which knows the password, starts this program again with administrator rights. The two
 * talk over a pipe: the password goes one way, the result the other. So the one with more rights reads and writes no
 * file that somebody else could have put in its way.
 */

/** The administrator may be another person, who has typed his own password into the prompt. */
static HANDLE create_pipe(const wchar_t *name) {
  SECURITY_ATTRIBUTES security = {sizeof security, NULL, false};
  const wchar_t *rights = format(L"D:P(A;;GA;;;%ls)(A;;GA;;;BA)", sid_text(own_sid()));
  if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(rights, SDDL_REVISION_1,
                                                            &security.lpSecurityDescriptor, NULL))
    return INVALID_HANDLE_VALUE;
  return CreateNamedPipeW(name, PIPE_ACCESS_DUPLEX | FILE_FLAG_OVERLAPPED | FILE_FLAG_FIRST_PIPE_INSTANCE,
                          PIPE_TYPE_BYTE | PIPE_REJECT_REMOTE_CLIENTS, 1, 65536, 65536, 0, &security);
}

static bool wait_for_client(HANDLE pipe, HANDLE process) {
  OVERLAPPED connection = {.hEvent = CreateEventW(NULL, true, false, NULL)};
  if (!ConnectNamedPipe(pipe, &connection)) {
    const HANDLE events[] = {connection.hEvent, process};
    if (GetLastError() == ERROR_IO_PENDING && WaitForMultipleObjects(2, events, false, INFINITE) != WAIT_OBJECT_0) {
      CancelIo(pipe);
      return false;
    }
  }
  ULONG client = 0;
  return GetNamedPipeClientProcessId(pipe, &client) && client == GetProcessId(process);
}

/** A pipe that is opened for overlapped work takes no plain reads and writes. */
static DWORD transfer(HANDLE pipe, char *bytes, DWORD length, bool is_write) {
  OVERLAPPED work = {.hEvent = CreateEventW(NULL, true, false, NULL)};
  DWORD done = 0;
  const bool is_begun =
      is_write ? WriteFile(pipe, bytes, length, NULL, &work) : ReadFile(pipe, bytes, length, NULL, &work);
  if (is_begun || GetLastError() == ERROR_IO_PENDING) GetOverlappedResult(pipe, &work, &done, true);
  CloseHandle(work.hEvent);
  return done;
}

/** Fails if the file exists: then the one who asked for the step has given up. */
static bool begin_step(const wchar_t *status, DWORD process) {
  const HANDLE file = open_file(status, GENERIC_WRITE, CREATE_NEW, NULL);
  if (file == INVALID_HANDLE_VALUE) return false;
  char digits[16];
  write_all(file, digits, snprintf(digits, sizeof digits, "%lu", process));
  CloseHandle(file);
  return true;
}

static int write_result(const wchar_t *path, const char *result) {
  const HANDLE file = open_file(path, GENERIC_WRITE, CREATE_NEW, NULL);
  const bool is_written = file != INVALID_HANDLE_VALUE && write_all(file, result, strlen(result));
  if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
  return is_written ? 0 : fail(L"The result can't be written: %ls", message_of(GetLastError()));
}

static char *failure(const wchar_t *code, const wchar_t *message) {
  Json *json = json_begin();
  json_flag(json, "success", false);
  json_text(json, "errorCode", code);
  json_text(json, "message", message);
  return json_end(json);
}

/** What needs no administrator to be seen is said before anybody is asked for rights. */
static const char *obstacle(const Options *options) {
  if (wcscmp(options->command, L"register") != 0) return NULL;
  Json *json = json_begin();
  json_flag(json, "success", false);
  json_text(json, "account", account_of(own_sid()));
  if (!is_file(format(L"%ls\\current", options->app))) {
    json_text(json, "errorCode", L"install_missing");
    json_text(json, "path", options->app);
    return json_end(json);
  }
  const Policies policies = read_policies(own_sid());
  const bool is_denied = policies.denied[0];
  if (!is_denied && !policies.conflict[0]) return NULL;
  json_text(json, "errorCode", is_denied ? L"gpo_denied" : L"gpo_conflict");
  json_text(json, "gpo", is_denied ? policies.denied : policies.conflict);
  return json_end(json);
}

int run_elevated(const Options *options) {
  const char *problem = obstacle(options);
  if (problem) return write_result(options->result, problem);
  if (options->ports[wcsspn(options->ports, L"0123456789,-")]) return fail(L"These are no ports: %ls", options->ports);
  DWORD length;
  char *password = read_input(&length);

  const wchar_t *name = format(L"\\\\.\\pipe\\vuzo-step-%lu-%llu", GetCurrentProcessId(), GetTickCount64());
  const HANDLE pipe = create_pipe(name);
  if (pipe == INVALID_HANDLE_VALUE) return fail(L"No pipe: %ls", message_of(GetLastError()));
  const wchar_t *command = service_command(options->app, options->data);
  const HANDLE process =
      start_as_administrator(format(L"elevated %ls --pipe %ls --account %ls --ports \"%ls\" %ls", options->command,
                                    name, sid_text(own_sid()), options->ports, wcsstr(command, L" --app ")));
  if (!process) {
    const DWORD error = GetLastError();
    if (error == ERROR_CANCELLED) return ERROR_CANCELLED;
    return write_result(options->result, failure(L"unknown", message_of(error)));
  }
  if (!begin_step(options->status, GetProcessId(process))) return fail(L"Nobody waits for this step any more");
  if (!wait_for_client(pipe, process)) return fail(L"The step with administrator rights didn't begin");

  transfer(pipe, (char *)&length, sizeof length, true);
  transfer(pipe, password, length, true);
  SecureZeroMemory(password, length);
  static char result[65536];
  for (DWORD held = 0, read; (read = transfer(pipe, result + held, sizeof result - 1 - held, false)) > 0;) held += read;
  WaitForSingleObject(process, 10000);
  if (!result[0]) return fail(L"The step with administrator rights ended without a result");
  if (strstr(result, "\"success\":true") && options->return_marker[0] && !DeleteFileW(options->return_marker) &&
      GetLastError() != ERROR_FILE_NOT_FOUND)
    return write_result(options->result, failure(L"marker_failed", message_of(GetLastError())));
  return write_result(options->result, result);
}
