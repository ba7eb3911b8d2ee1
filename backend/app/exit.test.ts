/*
 * Runs `exit` in a child process with a file call that never finishes, and checks that the process
 * ends and that its own exit listener has run.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';

test.skipIf(process.platform === 'win32')(
  'the application ends while a disk hangs, and can start again',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'exit-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    // Opening it waits for a writer, as a call to a hanging disk waits for an answer.
    execFileSync('mkfifo', [join(folder, 'hangs')]);
    // The SIGTERM listener would keep that signal from ending the process if it were still there.
    // Writing 'again' stands for starting the application again.
    const program = `
    import { open, writeFileSync } from 'node:fs';
    import { exit } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, 'exit.ts')))};
    process.on('SIGTERM', () => {});
    process.once('exit', () => writeFileSync('again', ''));
    open('hangs', () => {});
    void exit(0);`;
    const ending = spawn(process.execPath, ['--input-type=module', '-e', program], {
      cwd: folder,
      stdio: 'inherit',
    });
    // A child that still hangs must not outlive the test.
    onTestFinished(() => void ending.kill('SIGKILL'));
    await once(ending, 'exit');
    expect(existsSync(join(folder, 'again'))).toBe(true);
  },
);
