import { existsSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { literal } from '../../core/processes/programs.ts';
import { looksDental } from './dental-lists.ts';
import { by, dentalMark, type Machine, mark, only, type Probe, textIn, textOrNull } from './probe.ts';
import twainProbe from './twain-probe.cs?raw';

interface TwainFiles {
  dsm: { path: string; bitness: 32 | 64; kind: string; exists: boolean }[];
  sources: DataSource[];
  scannedDirs: { path: string; exists: boolean; error: string | null }[];
}

interface DataSource {
  path: string;
  name: string;
  bitness: 32 | 64;
  vendorDir: string;
  sizeBytes: number;
  modified: string;
  fileVersion: string | null;
  productName: string | null;
  peMachine: string | null;
  looksDental: boolean;
}

const managers = [
  { path: 'C:\\Windows\\twain_32.dll', bitness: 32, kind: 'legacy DSM (twain_32.dll)' },
  { path: 'C:\\Windows\\twain.dll', bitness: 32, kind: 'legacy DSM (twain.dll)' },
  { path: 'C:\\Windows\\System32\\TWAINDSM.dll', bitness: 64, kind: 'modern DSM (64-bit)' },
  { path: 'C:\\Windows\\SysWOW64\\TWAINDSM.dll', bitness: 32, kind: 'modern DSM (32-bit)' },
] as const;

/** The managers and data sources on the disk. */
export const twain: Probe<TwainFiles> = {
  title: 'TWAIN',
  async run(machine) {
    const dsm = managers.map((manager) => ({ ...manager, exists: existsSync(manager.path) }));
    if (!machine.isWindows) return { dsm, sources: [], scannedDirs: [] };
    const found = await Promise.all(
      machine.lists.twainFolders.map(async ({ path, bitness }) => {
        if (!existsSync(path)) return { path, exists: false, error: null, sources: [] };
        return listSources(machine, path, bitness).then(
          (sources) => ({ path, exists: true, error: null, sources }),
          (error: Error) => ({ path, exists: true, error: error.message, sources: [] }),
        );
      }),
    );
    const first = by<DataSource>(
      (source) => source.looksDental,
      (source) => source.name,
    );
    return {
      dsm,
      sources: found.flatMap(({ sources }) => sources).sort(first),
      scannedDirs: found.map(({ path, exists, error }) => ({ path, exists, error })),
    };
  },
  write(files) {
    if (!files) return [];
    return [
      '  -- Data Source Managers --',
      ...files.dsm.map(
        ({ exists, bitness, path, kind }) => `  ${mark(exists)} ${bitness}-bit  ${path}  (${kind})`,
      ),
      '  -- Data sources (.ds files on disk) --',
      ...(files.sources.length ? [] : ['  (none found)']),
      ...files.sources.flatMap((one) => {
        const about = [
          `vendor dir: ${one.vendorDir}`,
          `version: ${one.fileVersion ?? '?'}`,
          `product: ${one.productName ?? '?'}`,
        ].join(' | ');
        const file = `dir:${one.bitness}-bit PE:${one.peMachine ?? '?'}  ${one.name}`;
        return [`  ${dentalMark(one)}${file}  | ${about}`, `      ${one.path}`];
      }),
      '  -- Scanned dirs --',
      ...files.scannedDirs.map(
        ({ path, exists, error }) => `  ${mark(exists)} ${path}${error === null ? '' : ` ERROR: ${error}`}`,
      ),
    ];
  },
};

async function listSources({ ask, lists }: Machine, folder: string, bitness: 32 | 64) {
  const script = `Get-ChildItem -LiteralPath ${literal(folder)} -Filter '*.ds' -File -Recurse | ForEach-Object {
  [ordered]@{ Path = $_.FullName; Name = $_.Name; Size = $_.Length; Modified = $_.LastWriteTime.ToString('s')
    Version = $_.VersionInfo.FileVersion; Product = $_.VersionInfo.ProductName; Folder = $_.Directory.Name }
} | ConvertTo-Json -Compress`;
  const rows = await ask(script, { timeoutMs: 20_000 });
  return Promise.all(
    rows.map(async (row): Promise<DataSource> => {
      const [path, name, vendorDir] = [textIn(row.Path), textIn(row.Name), textIn(row.Folder)];
      const productName = textOrNull(row.Product);
      return {
        ...{ path, name, bitness, vendorDir, productName },
        sizeBytes: Number(row.Size),
        modified: textIn(row.Modified),
        fileVersion: textOrNull(row.Version),
        peMachine: await peMachineOf(path),
        looksDental: looksDental(lists, name, vendorDir, productName),
      };
    }),
  );
}

const peMachines: Record<number, string | undefined> = { 332: 'x86', 34404: 'x64', 43620: 'arm64' };

/** For which processor a Windows program is built, or null if its file can't be read. */
export async function peMachineOf(path: string): Promise<string | null> {
  try {
    const file = await open(path);
    try {
      const read = async (length: number, position: number) => {
        const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position);
        return bytesRead === length ? buffer : null;
      };
      const start = await read(64, 0);
      if (start?.readUInt16LE(0) !== 0x5a4d) return 'unknown';
      const header = await read(6, start.readUInt32LE(60));
      if (header?.readUInt32LE(0) !== 0x4550) return 'unknown';
      return peMachines[header.readUInt16LE(4)] ?? 'unknown';
    } finally {
      await file.close();
    }
  } catch {
    return null;
  }
}

interface TwainEnumeration {
  dsm: string;
  bitness: 32 | 64;
  ok: boolean;
  sources: {
    productName: string;
    manufacturer: string;
    productFamily: string;
    version: string;
    supportedGroups: string;
  }[];
  /** What the manager said in place of a list. */
  raw: string | null;
  error: string | null;
}

/** The data sources that the managers offer to programs. */
export const twainEnum: Probe<TwainEnumeration[]> = {
  title: 'TWAIN SOURCES REPORTED BY THE DSM',
  run: (machine) =>
    Promise.all([
      probeTwainSources(machine, 'TWAINDSM.dll', 64),
      probeTwainSources(machine, 'TWAINDSM.dll', 32),
      probeTwainSources(machine, 'twain_32.dll', 32),
    ]),
  write: (all = []) => [
    '  (these ProductName strings are what the capture code must use to select a source)',
    ...all.flatMap((one) => [
      `  -- ${one.dsm} (${one.bitness}-bit PowerShell) --`,
      ...(one.error === null ? [] : [`     ERROR: ${one.error}`]),
      ...(one.error === null && !one.sources.length
        ? [`     no sources; DSM said: ${one.raw || '(nothing)'}`]
        : []),
      ...one.sources.map((source) =>
        [
          `     ProductName="${source.productName}"`,
          `manufacturer="${source.manufacturer}"`,
          `family="${source.productFamily}"`,
          `version=${source.version}`,
          `groups=${source.supportedGroups}`,
        ].join(' | '),
      ),
    ]),
  ],
};

async function probeTwainSources({ ask }: Machine, dsm: string, bitness: 32 | 64): Promise<TwainEnumeration> {
  // A manager wants a window, to which its sources' dialogs would belong.
  const script = `$answer = try {
  Add-Type -AssemblyName System.Windows.Forms
  Add-Type -TypeDefinition ${literal(twainProbe.replaceAll('__DSMDLL__', dsm))}
  $form = New-Object Windows.Forms.Form
  $form.ShowInTaskbar = $false
  try { @{ ok = $true; raw = [TwainProbe]::Run($form.Handle); err = $null } } finally { $form.Dispose() }
} catch { @{ ok = $false; raw = $null; err = $_.Exception.Message } }
$answer | ConvertTo-Json -Compress`;
  const nothing = { dsm, bitness, ok: false, sources: [], raw: null };
  try {
    const rows = await ask(script, { timeoutMs: 60_000, bitness, isSingleThreaded: true });
    const { ok, raw, err } = only(rows, 'the TWAIN probe returned no data');
    if (ok !== true) return { ...nothing, error: textIn(err) };
    const said = textIn(raw);
    if (said === 'NO_SOURCES' || /^(OPENDSM|GETFIRST)_FAILED/.test(said))
      return { ...nothing, ok: said === 'NO_SOURCES', raw: said, error: null };
    return { ...nothing, ok: true, sources: sourcesIn(said), raw: said, error: null };
  } catch (error) {
    return { ...nothing, error: (error as Error).message };
  }
}

const sourcesIn = (said: string) =>
  said
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => {
      const [productName = '', manufacturer = '', productFamily = '', version = '', supportedGroups = ''] =
        line.trim().split('\t');
      return { productName, manufacturer, productFamily, version, supportedGroups };
    });
