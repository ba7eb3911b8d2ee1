#pragma once
#define _WIN32_WINNT 0x0A00
#define WIN32_LEAN_AND_MEAN
#include <windows.h>
#include <stdbool.h>
#include <stdint.h>
#include <wchar.h>

/** What was given after the program's name. What is missing is an empty text. */
typedef struct {
  const wchar_t *command, *detail, *app, *data, *result, *status, *return_marker, *pipe, *account, *ports;
} Options;

// Commands. Each returns the exit code.
int service_status(const Options *options);
int service_control(const Options *options);
int run_elevated(const Options *options);
int elevated_step(const Options *options);
int write_owner_file(const Options *options);
int session_drives(const Options *options);
int firewall_status(const Options *options);
int remote_input(const Options *options);
int remote_input_elevated(const Options *options);
int service(const Options *options);

/** The exit codes of the back end, and of the service. */
enum { RESTART_BACK_END = 76, UPDATE_INTERRUPTED = 77 };

// text.c
wchar_t *format(const wchar_t *pattern, ...);
wchar_t *to_wide(const char *utf8);
char *to_utf8(const wchar_t *text);
/** Windows' words for an error number. */
wchar_t *message_of(DWORD error);
/** Writes a line to the standard error, and returns the exit code of a failure. */
int fail(const wchar_t *pattern, ...);
/** The whole standard input, ended by a zero byte. */
char *read_input(DWORD *length);
int64_t milliseconds_now(void);

// json.c
typedef struct Json Json;
/** Begins an object. Members are added in the order of their calls. */
Json *json_begin(void);
/** NULL leaves the member out. */
void json_text(Json *json, const char *name, const wchar_t *value);
void json_number(Json *json, const char *name, int64_t value);
void json_flag(Json *json, const char *name, bool value);
void json_null(Json *json, const char *name);
/** In a list, members have no name. */
void json_open(Json *json, const char *name, char bracket);
void json_close(Json *json, char bracket);
/** Ends the object, and returns it in UTF-8. */
char *json_end(Json *json);
/** Ends the object, and writes it to the standard output. */
int json_print(Json *json);

// account.c
/** The account of this process. */
PSID own_sid(void);
PSID sid_of(const wchar_t *account);
/** "COMPUTER\name", or NULL. */
wchar_t *account_of(PSID sid);
wchar_t *sid_text(PSID sid);

// administrator.c
/** Starts this program again, once the prompt for administrator rights is answered. NULL leaves the last error. */
HANDLE start_as_administrator(const wchar_t *arguments);

// logon-right.c
typedef enum { RIGHT_UNKNOWN, RIGHT_MISSING, RIGHT_HELD } Right;
/** Whether an account, or a group of this process, may log on as a service. */
Right logon_right(PSID account);
/** Returns a Windows error number. */
DWORD change_logon_right(PSID account, bool is_granted);
/** The account to which the application has granted the right, so that it can take it back. */
bool was_right_granted(PSID account);
void note_right_granted(PSID account, bool is_granted);

// group-policy.c
/** The names of group policies. An empty text means none. */
typedef struct {
  wchar_t conflict[256], denied[256];
  const wchar_t *errors[8];
  size_t error_count;
} Policies;
/** What the group policies of this computer say about the logon as a service. */
Policies read_policies(PSID account);

// registration.c
#define SERVICE_NAME L"Vuzo"
#define SERVICE_KEY L"SYSTEM\\CurrentControlSet\\Services\\" SERVICE_NAME
/** Starts the back end at once when the service waits after a crash. */
enum { CONTROL_START_NOW = 128 };
typedef struct {
  /** NULL if there is none, or it can't be opened: then `error` says why. */
  SC_HANDLE handle;
  DWORD error;
  /** False if the caller may not read it. */
  bool is_readable;
  const wchar_t *account, *command;
  /** The registered program is this one, and runs this application. */
  bool is_own_program, is_own_account, is_account_unknown;
  DWORD start_type;
  SERVICE_STATUS_PROCESS now;
} Registration;
Registration open_registration(const wchar_t *app, PSID account, DWORD access);
bool read_service_state(Registration *registration);
/** Waits until the service has another state than the given one, and returns the state. */
DWORD wait_while(Registration *registration, DWORD state, DWORD seconds);
/** The command line that Windows runs as the service. */
wchar_t *service_command(const wchar_t *app, const wchar_t *data);
/** The data folder of a registered command line. */
const wchar_t *data_of(const wchar_t *command);
wchar_t *own_path(void);

// service-crash.c
/** When the back end has crashed, and when it starts again, in milliseconds since 1970. */
typedef struct {
  int64_t at, restart_at;
} Crash;
void note_crash(const wchar_t *data, const Crash *crash);
bool read_crash(const wchar_t *data, Crash *crash);

// files.c
/** Others may read, write and delete it meanwhile. `security` is NULL for the usual rights. */
HANDLE open_file(const wchar_t *path, DWORD access, DWORD creation, SECURITY_ATTRIBUTES *security);
bool write_all(HANDLE file, const char *bytes, size_t length);
bool is_file(const wchar_t *path);
