#include "back-end.h"
#include "companion.h"

/*
 * The Windows service: runs the back end, starts it again after a crash or an update, and ends it through its standard
 * input. README.md lists what the back end's exit codes mean.
 */

enum {
  /** After so long a run, a crash counts as the first one again. */
  STEADY_MS = 600000,
  /** The back end ends long work first, such as a backup. */
  STOP_MS = 15 * 60000,
};
/** The waits after a first, second and later crash. */
static const DWORD delays_ms[] = {1000, 5000, 15000, 60000};

static const wchar_t *app, *data;
static SERVICE_STATUS_HANDLE status_handle;
static HANDLE stop_asked, start_now;

static void report(DWORD state, DWORD own_code) {
  static DWORD checkpoint;
  const bool is_pending = state == SERVICE_START_PENDING || state == SERVICE_STOP_PENDING;
  SERVICE_STATUS status = {
      .dwServiceType = SERVICE_WIN32_OWN_PROCESS,
      .dwCurrentState = state,
      .dwControlsAccepted = state == SERVICE_RUNNING ? SERVICE_ACCEPT_STOP | SERVICE_ACCEPT_PRESHUTDOWN : 0,
      .dwWin32ExitCode = own_code ? ERROR_SERVICE_SPECIFIC_ERROR : NO_ERROR,
      .dwServiceSpecificExitCode = own_code,
      .dwCheckPoint = is_pending ? ++checkpoint : 0,
      .dwWaitHint = is_pending ? 30000 : 0,
  };
  SetServiceStatus(status_handle, &status);
}

static DWORD WINAPI control(DWORD code, DWORD type, void *event, void *context) {
  (void)type, (void)event, (void)context;
  if (code == SERVICE_CONTROL_STOP || code == SERVICE_CONTROL_PRESHUTDOWN) SetEvent(stop_asked);
  else if (code == CONTROL_START_NOW) SetEvent(start_now);
  else if (code != SERVICE_CONTROL_INTERROGATE) return ERROR_CALL_NOT_IMPLEMENTED;
  return NO_ERROR;
}

static bool is_stopping(void) { return WaitForSingleObject(stop_asked, 0) == WAIT_OBJECT_0; }

/** Returns the exit code. */
static DWORD run(wchar_t *command) {
  BackEnd back_end;
  // Its disk may not be there yet, or a virus scanner may hold the program.
  if (!start_back_end(command, data, &back_end)) return 1;
  const HANDLE events[] = {back_end.process, stop_asked};
  if (WaitForMultipleObjects(2, events, false, INFINITE) != WAIT_OBJECT_0) {
    write_all(back_end.input, "quit\n", 5);
    const ULONGLONG end = GetTickCount64() + STOP_MS;
    do report(SERVICE_STOP_PENDING, 0);
    while (WaitForSingleObject(back_end.process, 5000) == WAIT_TIMEOUT && GetTickCount64() < end);
  }
  return end_back_end(&back_end);
}

static void wait_after_crash(DWORD delay_ms) {
  const int64_t now = milliseconds_now();
  note_crash(data, &(Crash){now, now + delay_ms});
  ResetEvent(start_now);
  const HANDLE events[] = {start_now, stop_asked};
  WaitForMultipleObjects(2, events, false, delay_ms);
  note_crash(data, NULL);
}

static void WINAPI service_main(DWORD count, wchar_t **arguments) {
  (void)count, (void)arguments;
  stop_asked = CreateEventW(NULL, true, false, NULL);
  start_now = CreateEventW(NULL, false, false, NULL);
  status_handle = RegisterServiceCtrlHandlerExW(SERVICE_NAME, control, NULL);
  note_crash(data, NULL);
  report(SERVICE_START_PENDING, 0);
  for (size_t crashes = 0; !is_stopping();) {
    const ULONGLONG started_at = GetTickCount64();
    wchar_t *command = back_end_command(app, data);
    if (!command) return report(SERVICE_STOPPED, UPDATE_INTERRUPTED);
    report(SERVICE_RUNNING, 0);
    const DWORD code = run(command);
    if (code == 0 || is_stopping()) break;
    if (code == RESTART_BACK_END) continue;
    if (GetTickCount64() - started_at > STEADY_MS) crashes = 0;
    wait_after_crash(delays_ms[crashes < ARRAYSIZE(delays_ms) ? crashes : ARRAYSIZE(delays_ms) - 1]);
    crashes++;
  }
  report(SERVICE_STOPPED, 0);
}

int service(const Options *options) {
  app = options->app;
  data = options->data;
  const SERVICE_TABLE_ENTRYW table[] = {{(wchar_t *)SERVICE_NAME, service_main}, {NULL, NULL}};
  if (StartServiceCtrlDispatcherW(table)) return 0;
  return fail(L"Only Windows starts this command: %ls", message_of(GetLastError()));
}
