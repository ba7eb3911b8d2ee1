/*
 * Gathers facts about the computer in three probes: the system itself, the receiver with the
 * listening ports, and the running vendor programs. In each, run asks PowerShell on Windows and
 * returns plain facts, and write turns them into report lines, or none if there are no facts. On
 * other platforms the scripts are skipped. The probes differ when a query fails: system leaves two
 * facts null, dicom keeps the message beside its other facts, and runtime lets the error through.
 */
import { arch, hostname, machine as machineType, version as osVersion, release } from 'node:os';
import { version } from '../../core/processes/version.ts';
import { reachableAddresses } from '../receiver/operations.ts';
import { getReceiverState } from '../receiver/receiver.ts';
import { getReceiverSettings } from '../receiver/settings.ts';
import { looksDental } from './dental-lists.ts';
import { MOST_ROWS, only, type Probe, type Row, rowsOf, textIn, textOrNull, yesNo } from './probe.ts';

/**
 * isAdmin and windowsEdition are null off Windows and after a failed query. arch describes the
 * machine and processArch the Node.js binary, so they can differ, as with a 32-bit program on
 * 64-bit Windows.
 */
interface SystemFacts {
  platform: string;
  isWindows: boolean;
  arch: string;
  processArch: string;
  osRelease: string;
  osVersion: string;
  hostname: string;
  isAdmin: boolean | null;
  windowsEdition: string | null;
}

export const system: Probe<SystemFacts> = {
  title: 'SYSTEM',
  async run({ isWindows, ask }) {
    // One JSON object answers both questions, so a failed query loses both answers.
    const script = `$user = New-Object Security.Principal.WindowsPrincipal ([Security.Principal.WindowsIdentity]::GetCurrent())
$os = Get-CimInstance Win32_OperatingSystem
[ordered]@{ IsAdmin = $user.IsInRole([Security.Principal.WindowsBuiltInRole]::Administrator)
  Edition = $os.Caption + ' (' + $os.Version + ')' } | ConvertTo-Json -Compress`;
    // What this process knows of itself is worth reading without the rest.
    const [said] = isWindows ? await ask(script, { timeoutMs: 15_000 }).catch((): Row[] => []) : [];
    return {
      ...{ platform: process.platform, isWindows, arch: machineType(), processArch: arch() },
      ...{ osRelease: release(), osVersion: osVersion(), hostname: hostname() },
      isAdmin: typeof said?.IsAdmin === 'boolean' ? said.IsAdmin : null,
      windowsEdition: textOrNull(said?.Edition),
    };
  },
  write: (facts) =>
    facts
      ? [
          `  host           : ${facts.hostname}`,
          `  os             : ${facts.windowsEdition ?? facts.platform} (release ${facts.osRelease})`,
          `  platform/arch  : ${facts.platform} / ${facts.arch}`,
          `  ZUV process arch: ${facts.processArch}`,
          `  ZUV / Node.js  : ${version} / ${process.versions.node}`,
          `  admin rights   : ${facts.isAdmin === null ? 'unknown' : yesNo(facts.isAdmin)}`,
        ]
      : [],
};

/**
 * listeningPorts is null if the ports weren't read. listeningPortsError then tells a failed query
 * from a platform where none was made.
 */
interface ReceiverFacts {
  settings: { enabled: boolean; aeTitle: string; port: number };
  running: boolean;
  ips: { address: string; iface: string }[];
  listeningPorts: { port: number; process: string }[] | null;
  listeningPortsError: string | null;
}

/** This program's own receiver, and what else listens on this computer. */
export const dicom: Probe<ReceiverFacts> = {
  title: 'DICOM',
  async run({ isWindows, ask }) {
    const { enabled, aeTitle, port } = getReceiverSettings();
    // Sorting with -Unique keeps one row for a port that listens on several addresses. A process
    // that has ended in the meantime gives an empty name, not an error.
    const script = `Get-NetTCPConnection -State Listen | Sort-Object LocalPort -Unique | ForEach-Object {
  $owner = Get-Process -Id $_.OwningProcess -ErrorAction SilentlyContinue
  [ordered]@{ Port = $_.LocalPort; Process = [string]$owner.ProcessName }
} | ConvertTo-Json -Compress`;
    const read = (row: Row) => ({ port: Number(row.Port), process: textIn(row.Process) });
    // The second handler of then turns a failure into data, so the receiver's own facts still
    // reach the report.
    const ports = !isWindows
      ? { listeningPorts: null, listeningPortsError: null }
      : await ask(script, { timeoutMs: 20_000 }).then(
          (rows) => ({ listeningPorts: rows.map(read), listeningPortsError: null }),
          (error: Error) => ({ listeningPorts: null, listeningPortsError: error.message }),
        );
    // Read after the port query, which may take up to 20 seconds, so that the state isn't older
    // than the port list.
    const { running } = getReceiverState();
    return { settings: { enabled, aeTitle, port }, running, ips: await reachableAddresses(), ...ports };
  },
  write(facts) {
    if (!facts) return [];
    const { settings, running, ips, listeningPorts, listeningPortsError } = facts;
    // With the receiver on port 104, this keeps 104 and 11112 but not 445. The total in the report
    // counts the unfiltered ports, so it can exceed the rows shown.
    const shown = (listeningPorts ?? []).filter(({ port }) => port === settings.port || port >= 1024);
    return [
      `  ZUV receiver running : ${yesNo(running)}`,
      `  enabled in settings  : ${yesNo(settings.enabled)}`,
      `  AE title / port      : ${settings.aeTitle} / ${settings.port}`,
      `  LAN IPs              : ${ips.map(({ address, iface }) => `${address} (${iface})`).join(', ') || '(none)'}`,
      listeningPortsError === null
        ? `  listening ports      : ${listeningPorts?.length ?? 0} total`
        : `  listening ports      : ERROR ${listeningPortsError}`,
      ...shown
        .slice(0, MOST_ROWS)
        .map(
          ({ port, process }) => `      ${port}${port === settings.port ? ' <- ZUV DICOM' : ''} ${process}`,
        ),
    ];
  },
};

/**
 * services and processes hold just the entries that look dental, while totalServices counts the
 * whole listing.
 */
interface RunningPrograms {
  services: {
    name: string;
    displayName: string;
    status: string;
    startMode: string | null;
    binaryPath: string | null;
  }[];
  processes: { name: string; path: string | null }[];
  totalServices: number;
}

export const runtime: Probe<RunningPrograms> = {
  title: 'VENDOR SERVICES & PROCESSES',
  async run({ isWindows, lists, ask }) {
    if (!isWindows) return { services: [], processes: [], totalServices: 0 };
    // -Unique folds processes with the same name and path into one row, so the list shows
    // programs, not running copies. Windows gives no path for processes that this account may not
    // inspect.
    const script = `[ordered]@{
  Services = @(Get-CimInstance Win32_Service | Select-Object Name, DisplayName, State, StartMode, PathName)
  Processes = @(Get-CimInstance Win32_Process | Select-Object Name, ExecutablePath -Unique)
} | ConvertTo-Json -Compress -Depth 3`;
    // A failed query isn't caught, so it rejects run and can't be mistaken for a computer without
    // vendor programs.
    const found = only(await ask(script, { timeoutMs: 40_000 }), 'service enumeration returned no data');
    const services = rowsOf(found.Services).map((row) => ({
      name: textIn(row.Name),
      displayName: textIn(row.DisplayName),
      status: textIn(row.State),
      startMode: textOrNull(row.StartMode),
      binaryPath: textOrNull(row.PathName),
    }));
    // A service matches by name, display name or path, a process by name alone. The total is taken
    // before the filter, so a report without matches still shows how many services were searched.
    return {
      services: services.filter((one) => looksDental(lists, one.name, one.displayName, one.binaryPath)),
      processes: rowsOf(found.Processes)
        .map((row) => ({ name: textIn(row.Name), path: textOrNull(row.ExecutablePath) }))
        .filter(({ name }) => looksDental(lists, name)),
      totalServices: services.length,
    };
  },
  write: (found) =>
    found
      ? [
          `  services on machine: ${found.totalServices}; dental-matched: ${found.services.length}`,
          ...found.services.flatMap(({ name, displayName, status, startMode, binaryPath }) => [
            `  [${status}/${startMode ?? '?'}] ${name} — ${displayName}`,
            ...(binaryPath ? [`      ${binaryPath}`] : []),
          ]),
          `  -- running dental processes: ${found.processes.length} --`,
          ...found.processes.map(({ name, path }) => `  ${name}${path ? ` — ${path}` : ''}`),
        ]
      : [],
};
