import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Replaces the system's programs by recording fakes for one test file: nothing else is on PATH. `behaviour` is the
 * fake's script; `args` are its arguments, and `standardInput()` reads its input.
 */
export function fakePrograms() {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  process.env.PATH = folder;
  const record = (name: string) => join(folder, `${name}.calls`);
  return {
    folder,
    put(name: string, behaviour = '') {
      rmSync(record(name), { force: true });
      const script = `#!${process.execPath}
        const fs = require('node:fs');
        const args = process.argv.slice(2);
        const standardInput = () => fs.readFileSync(0);
        fs.appendFileSync(${JSON.stringify(record(name))}, JSON.stringify(args) + '\\n');
        ${behaviour}`;
      writeFileSync(join(folder, name), script, { mode: 0o755 });
    },
    /** The arguments of each call so far. */
    calls: (name: string): string[][] =>
      existsSync(record(name))
        ? readFileSync(record(name), 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line))
        : [],
    /** A file that a program has left in its own folder. */
    read: (file: string) => readFileSync(join(folder, file), 'utf8'),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}
