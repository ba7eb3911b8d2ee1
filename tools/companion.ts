// Builds the companion program for Windows, on any system that has the compiler.
import { execFile } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';

const sources = join(import.meta.dirname, '..', 'companion');
const prefix = 'x86_64-w64-mingw32-';
const libraries = ['advapi32', 'shell32', 'ole32', 'oleaut32', 'mpr'];

export const buildCompanion = (program: string): Promise<void> =>
  buildProgram(
    readdirSync(sources)
      .filter((name) => /\.(c|rc)$/.test(name))
      .map((name) => join(sources, name)),
    program,
  );

/** The program needs no library but those of Windows. */
export async function buildProgram(files: string[], program: string): Promise<void> {
  // Each call has a folder of its own, so builds that run at the same time don't share object
  // files.
  const folder = mkdtempSync(join(tmpdir(), 'companion-'));
  try {
    // The compilers start together, and the link step below awaits them all. The object keeps the
    // source's extension, so `main.c` and `main.rc` would give `main.c.o` and `main.rc.o` rather
    // than one name twice.
    const objects = files.map(async (file) => {
      const object = join(folder, `${basename(file)}.o`);
      if (file.endsWith('.rc')) await run('windres', ['--include-dir', sources, file, object]);
      else await run('gcc', ['-std=gnu17', '-Os', '-Wall', '-Wextra', '-Werror', '-c', file, '-o', object]);
      return object;
    });
    // These stand after the objects on the command line, because the linker searches a library
    // only for symbols that are already wanted.
    const link = libraries.map((name) => `-l${name}`);
    await run('gcc', ['-static', '-s', ...(await Promise.all(objects)), '-o', program, ...link]);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function run(tool: string, args: string[]): Promise<void> {
  try {
    await promisify(execFile)(prefix + tool, args);
  } catch (error) {
    const { code, stderr, message } = error as Error & { code?: unknown; stderr?: string };
    // ENOENT means that the tool itself couldn't be started. A compiler that ran and failed has a
    // numeric exit code, and what it printed becomes the message.
    if (code !== 'ENOENT') throw new Error(stderr || message);
    throw new Error(`${prefix}${tool} is missing: tools/package/README.md says how to get it.`);
  }
}
