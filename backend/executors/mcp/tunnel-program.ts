import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { z } from 'zod';
import { userDataFile } from '../../core/data/installation.ts';
import { readJsonIfWhole } from '../../core/files/files.ts';
import { callService, isServiceSetUp } from '../../network/services.ts';

/** The program that leads a tunnel to this computer. It is somebody else's, and downloaded when it is first needed. */

const table = z.object({
  /** Where the archives are, ending in a slash. */
  address: z.url(),
  /** The program's file inside each archive. */
  executable: z.string().regex(/^[\w.-]+$/),
  /** By operating system and processor, such as "win32-x64". */
  archives: z.record(z.string(), z.object({ file: z.string(), sha256: z.string().regex(/^[\da-f]{64}$/i) })),
});
type ProgramTable = z.output<typeof table>;

const installFolder = () => userDataFile('mcp', 'tunnel-client');
const MOST_MINUTES = 3;

export type ProgramFailure = 'platform' | 'download' | 'checksum';

/** Returns the program's path, after downloading it if need be; see README.md for the table. */
export async function tunnelProgram(
  onDownload: () => void,
): Promise<{ path: string } | { failure: ProgramFailure }> {
  const { data } = table.safeParse(readJsonIfWhole(userDataFile('mcp', 'tunnel-programs.json')));
  const archive = data?.archives[`${process.platform}-${process.arch}`];
  if (!data || !archive) return { failure: 'platform' };
  const path = join(installFolder(), data.executable);
  if (existsSync(path)) return { path };
  onDownload();
  downloading ??= download(data, archive).finally(() => {
    downloading = undefined;
  });
  const failure = await downloading;
  return failure ? { failure } : { path };
}

/** All tunnels run the same program, so those that start together share one download. */
let downloading: Promise<ProgramFailure | null> | undefined;

async function download(
  { address, executable }: ProgramTable,
  { file, sha256 }: ProgramTable['archives'][string],
): Promise<ProgramFailure | null> {
  const bytes = await callService('mcpTunnel', {
    address: isServiceSetUp('mcpTunnel') ? undefined : address,
    path: file,
    timeoutMs: MOST_MINUTES * 60_000,
  }).then(
    ({ ok, body }) => (ok ? body : null),
    () => null,
  );
  if (!bytes) return 'download';
  if (createHash('sha256').update(bytes).digest('hex') !== sha256.toLowerCase()) {
    console.error(`[mcp tunnel] the downloaded file is not ${file} — not used`);
    return 'checksum';
  }
  return (await unpack(bytes, executable)) ? null : 'download';
}

/** The folder appears whole or not at all. */
async function unpack(archive: Uint8Array, executable: string): Promise<boolean> {
  const { unzipSync } = await import('fflate');
  const part = `${installFolder()}.part`;
  rmSync(part, { recursive: true, force: true });
  mkdirSync(part, { recursive: true });
  try {
    for (const [name, bytes] of Object.entries(unzipSync(archive))) {
      // A name with a path could lead out of the folder.
      if (!name || name !== basename(name) || name.includes('\\')) continue;
      const isText = /\.(txt|json)$/.test(name) || ['LICENSE', 'NOTICE'].includes(name);
      writeFileSync(join(part, name), bytes, { mode: isText ? 0o644 : 0o755 });
    }
    if (!existsSync(join(part, executable))) return false;
    rmSync(installFolder(), { recursive: true, force: true });
    renameSync(part, installFolder());
    return true;
  } catch (error) {
    console.error('[mcp tunnel] download not unpacked:', (error as Error).message);
    return false;
  } finally {
    rmSync(part, { recursive: true, force: true });
  }
}
