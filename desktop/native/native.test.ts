/*
 * Checks the desktop services on Linux from the caller's side. Most tests put a small script in
 * the place of a desktop program such as zenity or xdg-open, call the native object, then compare
 * its answer and the arguments the script was given. They share one native object, opened before
 * the first test and closed after the last. A script serves until another is put under its name,
 * so the order within a test matters.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { showMessage } from '../message-window.ts';
import { fakePrograms } from './fake-programs.ts';
import { type Native, openNative } from './native.ts';

/**
 * Quotes, a line break, a bar, a leading dash and shell syntax: each would show a place where a
 * name is split, quoted or read as an option.
 */
const oddNames = ['/tmp/Été « n° 1 ».pdf', `/tmp/l'"un"\nl'autre|.pdf`, '/tmp/-rf $(x) `y`.pdf'];

describe.runIf(process.platform === 'linux')('the desktop of a Linux machine', () => {
  const programs = fakePrograms();
  let native: Native;
  beforeAll(async () => {
    native = await openNative({ dataFolder: programs.folder, applicationName: 'Vuzo' });
  });
  afterAll(async () => {
    await native.close();
    programs.remove();
  });

  // Has to run before the tests that put a zenity, since it relies on there being none.
  it('says what to install when there are no dialogs', async () => {
    await expect(native.dialogs.open({})).rejects.toThrow('zenity is missing: install the package zenity');
  });

  it('answers the real paths of chosen files, whatever their names', async () => {
    // The script cuts the 12 characters of '--separator=' off to find the border, as the real
    // program would use it. console.log adds a line end, which must not end up in the last name.
    programs.put(
      'zenity',
      `const border = args.find((option) => option.startsWith('--separator=')).slice(12);
       console.log(${JSON.stringify(oddNames)}.join(border));`,
    );
    const filters = [
      { name: 'PDF', extensions: ['pdf', 'p7m'] },
      { name: 'Tout', extensions: ['*'] },
    ];
    expect(await native.dialogs.open({ title: 'Choisir "la" pièce', many: true, filters })).toEqual(oddNames);
    expect(programs.calls('zenity')[0]).toEqual(
      expect.arrayContaining([
        '--title=Choisir "la" pièce',
        '--multiple',
        '--file-filter=PDF | *.[pP][dD][fF] *.[pP]7[mM]',
        '--file-filter=Tout | *',
      ]),
    );
  });

  it('proposes a plain file name for saving, and answers where', async () => {
    programs.put('zenity', `console.log('/tmp/Mémoire 2025.csv');`);
    // The slash would point into a folder, so it is proposed as a hyphen. The answer is the path
    // the dialog prints, not the proposal.
    expect(await native.dialogs.save({ name: 'Mémoire 2025/117.csv' })).toBe('/tmp/Mémoire 2025.csv');
    expect(programs.calls('zenity')[0]).toContain('--filename=Mémoire 2025-117.csv');
  });

  it('takes a cancelled dialog for no answer, and a dialog that could not open for a failure', async () => {
    programs.put('zenity', 'process.exitCode = 1');
    expect(await native.dialogs.open({ many: true })).toEqual([]);
    expect(await native.dialogs.save({})).toBeNull();
    expect(await native.dialogs.folder({})).toBeNull();
    // The exit code is 1 as for a cancelled dialog; the complaint alone tells the two apart.
    programs.put('zenity', `console.error('Gtk-WARNING: cannot open display: '); process.exitCode = 1`);
    await expect(native.dialogs.folder({})).rejects.toThrow('there is no display');
  });

  it('shows a message without a window of the application', async () => {
    programs.put('zenity', '');
    await showMessage('Vuzo', 'Le disque <C:> est plein.');
    expect(programs.calls('zenity')[0]).toEqual(
      expect.arrayContaining(['--no-markup', '--text=Le disque <C:> est plein.']),
    );
  });

  it('takes a message away once it is out of date', async () => {
    programs.put('zenity', 'setTimeout(() => {}, 5000);');
    const over = new AbortController();
    const shown = showMessage('Vuzo', 'Vuzo démarre', over.signal);
    // The abort must come after the dialog has started, or the test would not show that an open
    // one is taken away.
    await vi.waitFor(() => expect(programs.calls('zenity')).toHaveLength(1), { timeout: 60_000 });
    over.abort();
    await shown;
  });

  it('opens addresses of the web, of mail and of telephones only', async () => {
    programs.put('xdg-open');
    await native.shell.openAddress('mailto:a@example.lu?subject="Rendez-vous"');
    for (const address of [
      'file:///etc/passwd',
      'javascript:alert(1)',
      '--help',
      'ssh://-oProxyCommand=x',
      '',
    ]) {
      await expect(native.shell.openAddress(address)).rejects.toThrow('not an address to open');
    }
    // The exact list also proves that the refused addresses didn't reach the program. The quotes
    // arrive encoded as %22.
    expect(programs.calls('xdg-open')).toEqual([['mailto:a@example.lu?subject=%22Rendez-vous%22']]);
  });

  it('opens a path as it is, never as an option, and tells why it could not', async () => {
    const folder = join(programs.folder, '-été "x" $(y)');
    mkdirSync(folder);
    const document = join(folder, 'lettre.pdf');
    writeFileSync(document, '');
    programs.put('xdg-open');
    await native.shell.openPath(document);
    await native.shell.showInFolder(document); // without a file manager to ask, the folder opens
    expect(programs.calls('xdg-open')).toEqual([[document], [folder]]);

    // The script still ends with 0 at this point, so the error for the missing file can't come
    // from xdg-open.
    await expect(native.shell.openPath(join(folder, 'autre.pdf'))).rejects.toThrow('ENOENT');
    programs.put('xdg-open', 'process.exitCode = 3');
    await expect(native.shell.openPath(document)).rejects.toThrow('no program is installed for it');
  });

  it('fails the call under way when the helper dies, and answers the next one', async () => {
    // The script's parent is the helper, so this kills the helper in the middle of the request.
    // The second call then needs a new one.
    programs.put('zenity', `process.kill(process.ppid, 'SIGKILL')`);
    await expect(native.dialogs.folder({})).rejects.toThrow('the desktop helper ended');
    programs.put('zenity', `console.log('/tmp')`);
    expect(await native.dialogs.folder({})).toBe('/tmp');
  });

  it('leaves no process behind when it closes during a dialog', async () => {
    const other = await openNative({ dataFolder: programs.folder, applicationName: 'Vuzo' });
    const pids = join(programs.folder, 'pids');
    programs.put(
      'zenity',
      `fs.writeFileSync(${JSON.stringify(pids)}, process.pid + ' ' + process.ppid); setInterval(() => {}, 1000);`,
    );
    // The expectation is attached before the close, so the rejection has a handler when it comes;
    // it is awaited further down.
    const dialog = expect(other.dialogs.folder({})).rejects.toThrow('the desktop helper ended');
    // Reading throws until the script has written the file, and waitFor tries again. The space
    // shows that both numbers are there.
    await vi.waitFor(() => expect(readFileSync(pids, 'utf8')).toContain(' '), 60_000);
    await other.close();
    await dialog;
    for (const pid of readFileSync(pids, 'utf8').split(' ')) {
      // An ended process keeps its folder in /proc until its parent has collected it, but its exe
      // link no longer resolves.
      await vi.waitFor(() => expect(existsSync(`/proc/${pid}/exe`)).toBe(false), 60_000);
    }
    // After a close the helper isn't started again, unlike after its sudden end.
    await expect(other.dialogs.folder({})).rejects.toThrow('closed');
  });
});
