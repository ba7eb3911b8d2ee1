/*
 * Follows the clues in the vendors' configuration files to their COM classes, image folders,
 * database and driver folders. findClues does the pure text work first, and its Clues then feed
 * the run of the four probes here. Each run sends PowerShell scripts through ask and shapes the
 * JSON answers into facts, which write turns into report lines. imageStore, odbc and driverTrees
 * keep the message of a failure in their facts, whereas com lets the error through. Values from
 * the files enter the scripts through literal or lineLiteral, not as bare text.
 */
import { literal } from '../../core/processes/programs.ts';
import {
  by,
  lineLiteral,
  type Machine,
  MOST_ROWS,
  mark,
  only,
  type Probe,
  type Row,
  rowsOf,
  textIn,
  textOrNull,
  textsOf,
} from './probe.ts';
import type { ConfigFile, FoundPath } from './vendor-files.ts';

/** What the vendors' own files tell about their programs. */
export interface Clues {
  comClasses: { clsid: string; label: string }[];
  /**
   * Without trailing backslashes, without duplicates and without drive roots.
   */
  storeFolders: string[];
  /**
   * The name of an ODBC data source; a default stands in if no file names one.
   */
  dataSource: string;
  driverRoots: string[];
}

/**
 * Works on text that is already read, so it touches neither disk nor registry. A file without
 * content adds nothing.
 */
export function findClues(configs: ConfigFile[], paths: FoundPath[]): Clues {
  const texts = configs.flatMap(({ content }) => content ?? []);
  // matchAll needs the g flag in each pattern. The m flag lets ^ match at every line, so a key
  // counts only at the start of its line.
  const all = (pattern: RegExp) => texts.flatMap((text) => [...text.matchAll(pattern)]);
  const classes = all(/^[ \t]*CLSID_([^=\r\n]*?)[ \t]*=[ \t]*(\{[\da-f-]{36}\})/gim);
  // Without the i flag, the keys must be written exactly so. The drive letter is required, which
  // leaves out relative paths and network paths that start with two backslashes.
  const stored = all(/^[ \t]*(?:File|Path|Datafile|Inifile)[ \t]*=[ \t]*([A-Za-z]:\\[^\r\n]*)/gm);
  // Only the first hit counts, in the order of configs.
  const [source] = all(/^[ \t]*ODBCSrc[ \t]*=[ \t]*(\S[^\r\n]*)/gm);
  const isDriverFolder = ({ exists, isDir, path }: FoundPath) =>
    exists && isDir && /xios|trophy|carestream|sirona/i.test(path);
  // In the map, a repeated id keeps its first place but takes the last label. The length test
  // drops drive roots, because 'D:\' has been cut to 'D:'.
  return {
    comClasses: [...new Map(classes.map(([, label = '', clsid = '']) => [clsid, { clsid, label }])).values()],
    storeFolders: [...new Set(stored.map(([, path = '']) => folderOf(path.trim())))].filter(
      (folder) => folder.length > 3,
    ),
    dataSource: source?.[1]?.trim() ?? 'PDATA_SQLEXPRESS',
    driverRoots: paths.filter(isDriverFolder).map(({ path }) => path),
  };
}

/**
 * A last part with an extension of two to four characters counts as a file, so 'D:\Data\a.ini' and
 * 'D:\Data\' both give 'D:\Data'.
 */
const folderOf = (path: string) =>
  /\.[a-z\d]{2,4}$/i.test(path) ? path.replace(/\\[^\\]*$/, '') : path.replace(/\\+$/, '');

interface ComClass {
  clsid: string;
  label: string;
  registered: boolean;
  inprocServer: string | null;
  localServer: string | null;
  threadingModel: string | null;
  progId: string | null;
  typeLib: string | null;
  typeLibPath: string | null;
}

export const com: Probe<ComClass[], Clues> = {
  title: 'SENSOR COM COMPONENTS (from SIDEXIS.INI [HARDWARE])',
  async run({ isWindows, ask }, { comClasses }) {
    if (!isWindows || !comClasses.length) return [];
    // The 64-bit view is searched first, so a class registered in both views reports its 64-bit
    // entries. For a type library the script takes the first version, the first language, and
    // win32 before win64. Joining the ids with spaces works because the pattern in findClues
    // admits none within an id.
    const script = `$views = 'Registry64', 'Registry32' | ForEach-Object { [Microsoft.Win32.RegistryKey]::OpenBaseKey('LocalMachine', $_) }
function Find-View($path) { $views | Where-Object { $_.OpenSubKey($path) } | Select-Object -First 1 }
function Read-Value($view, $path, $name) { $key = $view.OpenSubKey($path); if ($key) { [string]$key.GetValue($name) } }
function Find-Library($id) {
  $path = 'SOFTWARE\\Classes\\TypeLib\\' + $id
  $view = Find-View $path
  if (-not $view) { return }
  $path += '\\' + ($view.OpenSubKey($path).GetSubKeyNames() | Select-Object -First 1)
  # Beside the languages stand the keys FLAGS and HELPDIR.
  $path += '\\' + ($view.OpenSubKey($path).GetSubKeyNames() | Where-Object { $_ -match '^[0-9a-f]+$' } | Select-Object -First 1)
  'win32', 'win64' | ForEach-Object { Read-Value $view ($path + '\\' + $_) '' } | Where-Object { $_ } | Select-Object -First 1
}
${literal(comClasses.map(({ clsid }) => clsid).join(' '))} -split ' ' | ForEach-Object {
  $path = 'SOFTWARE\\Classes\\CLSID\\' + $_
  $view = Find-View $path
  $class = [ordered]@{ Clsid = $_; Registered = [bool]$view }
  if ($view) {
    $class.Inproc = Read-Value $view ($path + '\\InprocServer32') ''
    $class.Threading = Read-Value $view ($path + '\\InprocServer32') 'ThreadingModel'
    $class.Local = Read-Value $view ($path + '\\LocalServer32') ''
    $class.ProgId = Read-Value $view ($path + '\\ProgID') ''
    $class.TypeLib = Read-Value $view ($path + '\\TypeLib') ''
    if ($class.TypeLib) { $class.TypeLibPath = Find-Library $class.TypeLib }
  }
  $class
} | ConvertTo-Json -Compress`;
    const rows = await ask(script, { timeoutMs: 30_000 });
    only(rows, 'COM component lookup returned no data');
    // Starts from the clues, not from the rows, so a class without a row still appears, as
    // unregistered. The script returns each Clsid as it was sent, which lets the strict comparison
    // find it.
    return comClasses.map(({ clsid, label }) => {
      const row = rows.find(({ Clsid }) => Clsid === clsid) ?? {};
      return {
        ...{ clsid, label, registered: row.Registered === true },
        inprocServer: textOrNull(row.Inproc),
        localServer: textOrNull(row.Local),
        threadingModel: textOrNull(row.Threading),
        progId: textOrNull(row.ProgId),
        typeLib: textOrNull(row.TypeLib),
        typeLibPath: textOrNull(row.TypeLibPath),
      };
    });
  },
  write: (all = []) => [
    '  (a registered TypeLib would mean the sensor can be driven directly, without Sidexis)',
    ...(all.length ? [] : ['  (no CLSID_* entries found in any vendor ini)']),
    ...all.flatMap((one) => [
      `  ${mark(one.registered)} ${one.label}  ${one.clsid}`,
      `      ProgID    : ${one.progId ?? '—'}`,
      `      InprocSrv : ${one.inprocServer ?? '—'} (${one.threadingModel ?? '?'})`,
      ...(one.localServer ? [`      LocalSrv  : ${one.localServer}`] : []),
      `      TypeLib   : ${one.typeLib ?? '— none registered'}`,
      ...(one.typeLibPath ? [`      TypeLibPath: ${one.typeLibPath}`] : []),
    ]),
  ],
};

/**
 * error is null if the query worked, even when the folder doesn't exist. sample and dirs hold at
 * most PEEK entries each.
 */
interface FolderPeek {
  path: string;
  exists: boolean;
  sample: { name: string; sizeBytes: number; modified: string }[];
  dirs: string[];
  error: string | null;
}

const PEEK = 12;
/**
 * Spliced into the scripts right after a date and a dot. The conversion has to come first: the Z
 * in the format is a plain letter, so a local time would be passed off as UTC.
 */
const UTC = "ToUniversalTime().ToString('yyyy-MM-ddTHH:mm:ssZ')";

export const imageStore: Probe<FolderPeek[], Clues> = {
  title: 'VENDOR IMAGE STORE',
  // The folders are asked in parallel. peekInto turns its failures into facts, so one lost share
  // doesn't reject the others.
  run: (machine, { storeFolders }) => Promise.all(storeFolders.map((folder) => peekInto(machine, folder))),
  // Masking happens here and not in run: the facts still hold the plain names, so any other output
  // of them needs maskName too. 'Scan_012.tif' is shown as 'AAAA_000.AAA'.
  write: (all = []) => [
    '  (first few entries only — the store sits on a slow network share, so it is not walked;',
    '   file names are masked: A=letter, 0=digit — the naming scheme is what matters here)',
    ...all.flatMap(({ path, exists, sample, dirs, error }) => [
      `  ${mark(exists)} ${path}`,
      ...(error === null ? [] : [`      ERROR: ${error}`]),
      ...(exists && !sample.length ? ['      (no files in this folder)'] : []),
      ...(dirs.length ? [`      subdirs: ${dirs.map(maskName).join(' | ')}`] : []),
      ...sample.map(
        ({ name, sizeBytes, modified }) =>
          `      ${modified}  ${String(sizeBytes).padStart(9)}  ${maskName(name)}`,
      ),
    ]),
  ],
};

/** Names of images may hold those of patients. */
const maskName = (name: string) => name.replace(/\p{L}/gu, 'A').replace(/\p{N}/gu, '0');

/** In a process of its own, because a folder on a lost network share doesn't answer. */
async function peekInto({ ask }: Machine, path: string): Promise<FolderPeek> {
  const nothing = { path, exists: false, sample: [], dirs: [] };
  // -LiteralPath keeps brackets in a folder name from acting as wildcards. Select-Object -First
  // ends the listing early, which spares a large folder on a slow share.
  const script = `$folder = ${literal(path)}
$answer = [ordered]@{ Exists = Test-Path -LiteralPath $folder -PathType Container }
if ($answer.Exists) {
  $answer.Files = @(Get-ChildItem -LiteralPath $folder -File -Force | Select-Object -First ${PEEK} | ForEach-Object {
    [ordered]@{ Name = $_.Name; Size = $_.Length; Modified = $_.LastWriteTime.${UTC} } })
  $answer.Folders = @(Get-ChildItem -LiteralPath $folder -Directory -Force | Select-Object -First ${PEEK} | ForEach-Object { $_.Name })
}
$answer | ConvertTo-Json -Compress -Depth 3`;
  try {
    const found = only(await ask(script, { timeoutMs: 20_000 }), 'directory peek returned no data');
    const sample = rowsOf(found.Files).map(fileIn);
    return { ...nothing, exists: found.Exists === true, sample, dirs: textsOf(found.Folders), error: null };
  } catch (error) {
    // exists stays false here although the folder may exist, since a query that timed out can't
    // tell.
    return { ...nothing, error: (error as Error).message };
  }
}

/**
 * Shared by the folder peek and the driver walk, so both scripts must name their properties Name,
 * Size and Modified.
 */
const fileIn = (row: Row) => ({
  name: textIn(row.Name),
  sizeBytes: Number(row.Size),
  modified: textIn(row.Modified),
});

/**
 * tables is null if the connection failed, and empty if it opened but listed no tables.
 */
interface VendorDatabase {
  dsn: { name: string; driver: string | null; platform: string | null }[];
  sqlInstances: string[];
  tables: string[] | null;
  connectionTried: string;
  connectionError: string | null;
}

export const odbc: Probe<VendorDatabase, Clues> = {
  title: 'VENDOR DATABASE (ODBC)',
  async run({ ask }, { dataSource }) {
    // This text is for the report; the script builds its own connection string from dataSource.
    const connectionTried = `DSN=${dataSource};Trusted_Connection=Yes;`;
    // The builder quotes a name that would add settings of its own to the connection.
    const script = `$answer = [ordered]@{ Sources = @(Get-OdbcDsn | Select-Object Name, DriverName, Platform) }
$answer.Instances = @('Registry64', 'Registry32' | ForEach-Object {
  $key = [Microsoft.Win32.RegistryKey]::OpenBaseKey('LocalMachine', $_).OpenSubKey('SOFTWARE\\Microsoft\\Microsoft SQL Server')
  if ($key) { $key.GetValue('InstalledInstances') }
} | Sort-Object -Unique)
try {
  Add-Type -AssemblyName System.Data
  $wanted = New-Object Data.Odbc.OdbcConnectionStringBuilder
  $wanted.Add('Dsn', ${lineLiteral(dataSource)})
  $wanted.Add('Trusted_Connection', 'Yes')
  $connection = New-Object Data.Odbc.OdbcConnection $wanted.ConnectionString
  try {
    $connection.Open()
    $answer.Tables = @($connection.GetSchema('Tables').Rows | Where-Object { $_['TABLE_TYPE'] -eq 'TABLE' } |
      ForEach-Object { [string]$_['TABLE_NAME'] })
  } finally { $connection.Dispose() }
} catch { $answer.Problem = $_.Exception.GetBaseException().Message }
$answer | ConvertTo-Json -Compress -Depth 3`;
    try {
      // A process can load only ODBC drivers of its own bitness, so a 32-bit driver needs a 32-bit
      // PowerShell.
      const rows = await ask(script, { timeoutMs: 45_000, bitness: 32 });
      const found = only(rows, 'the database probe returned no data');
      // Problem is in the answer only if the script's outer catch ran. The sources and instances
      // are collected before connecting, so they survive a failed connection.
      return {
        dsn: rowsOf(found.Sources).map((row) => ({
          name: textIn(row.Name),
          driver: textOrNull(row.DriverName),
          platform: textOrNull(row.Platform),
        })),
        sqlInstances: textsOf(found.Instances),
        tables: found.Problem === undefined ? textsOf(found.Tables) : null,
        ...{ connectionTried, connectionError: textOrNull(found.Problem) },
      };
    } catch (error) {
      const nothing = { dsn: [], sqlInstances: [], tables: null, connectionTried };
      return { ...nothing, connectionError: (error as Error).message };
    }
  },
  // An empty list is truthy, so a database without tables shows a count of 0 and not the error
  // line.
  write: (found) =>
    found
      ? [
          `  connection tried: ${found.connectionTried}`,
          `  SQL instances   : ${found.sqlInstances.join(', ') || '(none)'}`,
          '  -- DSNs --',
          ...found.dsn.map(
            ({ name, driver, platform }) => `     ${name} | ${driver ?? '?'} | ${platform ?? '?'}`,
          ),
          ...(found.tables
            ? [
                `  -- tables (${found.tables.length}) --`,
                ...found.tables.slice(0, MOST_ROWS).map((table) => `     ${table}`),
              ]
            : [`  connection ERROR: ${found.connectionError}`]),
        ]
      : [],
};

interface DriverTree {
  root: string;
  exists: boolean;
  entries: { relativePath: string; sizeBytes: number; modified: string; interesting: boolean }[];
  truncated: boolean;
  error: string | null;
}

const DEEPEST = 5;
/**
 * The script asks for one file more than this, so 401 rows mean a cut listing, while exactly 400
 * mean a complete one.
 */
const MOST_FILES = 400;

export const driverTrees: Probe<DriverTree[], Clues> = {
  title: 'SENSOR DRIVER DIRECTORIES',
  run: (machine, { driverRoots }) => Promise.all(driverRoots.map((root) => listTree(machine, root))),
  write: (all = []) => [
    '  (looking for a .tlb/.olb type library — decides whether the COM route is feasible)',
    ...all.flatMap(({ root, exists, entries, truncated, error }) => [
      `  ${mark(exists)} ${root}${truncated ? ' [listing truncated]' : ''}`,
      ...(error === null ? [] : [`      ERROR: ${error}`]),
      ...entries.map(
        ({ interesting, sizeBytes, relativePath }) =>
          `      ${interesting ? '*' : ' '} ${String(sizeBytes).padStart(9)}  ${relativePath}`,
      ),
    ]),
  ],
};

async function listTree({ ask }: Machine, root: string): Promise<DriverTree> {
  // Get-Item gives the full path, whose length is then cut from the FullName of each file:
  // 'C:\Drv\bin\a.tlb' under 'C:\Drv' becomes 'bin\a.tlb'. Subfolders that can't be read are
  // skipped without an error.
  const script = `$root = (Get-Item -LiteralPath ${literal(root)} -Force).FullName
$files = Get-ChildItem -LiteralPath $root -File -Recurse -Depth ${DEEPEST} -Force -ErrorAction SilentlyContinue |
  Select-Object -First ${MOST_FILES + 1} | ForEach-Object {
    [ordered]@{ Name = $_.FullName.Substring($root.Length).TrimStart('\\'); Size = $_.Length
      Modified = $_.LastWriteTime.${UTC} } }
[ordered]@{ Files = @($files) } | ConvertTo-Json -Compress -Depth 3`;
  try {
    const found = only(await ask(script, { timeoutMs: 40_000 }), 'driver tree walk returned no data');
    const files = rowsOf(found.Files).map(fileIn);
    // The name from fileIn is a relative path here, hence the renaming. Files ending in .tlb or
    // .olb are marked as interesting.
    const entries = files.slice(0, MOST_FILES).map(({ name, ...file }) => {
      return { relativePath: name, ...file, interesting: /\.[to]lb$/i.test(name) };
    });
    // Sorting follows the cut, so it orders just the files kept, not the whole tree.
    entries.sort(
      by(
        ({ interesting }) => interesting,
        ({ relativePath }) => relativePath,
      ),
    );
    return { root, exists: true, entries, truncated: files.length > MOST_FILES, error: null };
  } catch (error) {
    // exists is true without a new test, because findClues passes on only folders that were found
    // to exist. The failure shows in error alone.
    return { root, exists: true, entries: [], truncated: false, error: (error as Error).message };
  }
}
