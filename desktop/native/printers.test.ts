/*
 * Puts fake `lpstat` and `lp` programs in place and checks what printing starts them with, what it
 * hands them and how it reads their answers. All cases share one set of programs and run in order.
 * The first counts on neither program being there yet; the later ones put in what they need.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, describe, expect, it, vi } from 'vitest';
import { fakePrograms } from './fake-programs.ts';
import { systemPrinters } from './printers.ts';

describe.skipIf(process.platform === 'win32')('printing through the spooler', () => {
  const programs = fakePrograms();
  afterAll(programs.remove);
  const printers = systemPrinters();
  const pdf = new TextEncoder().encode('%PDF-1.7 …');

  it('finds no printers without a spooler, and says what printing needs', async () => {
    expect(await printers.list()).toEqual([]);
    await expect(printers.print(pdf)).rejects.toThrow('install the package cups-client');
  });

  it('lists the printers by the names people gave them, and knows the default', async () => {
    // `Brother` is also the beginning of `Brother_2`, so the details of one must not be taken for
    // those of the other. The empty description of the second makes its name the displayed one.
    programs.put(
      'lpstat',
      `process.stdout.write(${JSON.stringify(
        'Brother\nBrother_2\nsystem default destination: Brother_2\n' +
          'printer Brother is idle.  enabled since Sat Dec 26 08:38:39 2026\n\tDescription: Brother – réception\n' +
          'printer Brother_2 disabled since Sat Dec 26 08:38:39 2026 -\n\tPaused\n\tDescription: \n',
      )})`,
    );
    expect(await printers.list()).toEqual([
      { name: 'Brother', displayName: 'Brother – réception', isDefault: false },
      { name: 'Brother_2', displayName: 'Brother_2', isDefault: true },
    ]);
  });

  it('hands over the document itself with what was chosen for it', async () => {
    programs.put('lp', `fs.writeFileSync(__dirname + '/printed', standardInput())`);
    await printers.print(pdf);
    // The odd printer name has to stay one argument behind `-d`, and an empty resolution adds no
    // option.
    await printers.print(pdf, { printer: '-o x', copies: 2, duplex: 'longEdge', page: 'A5', resolution: {} });
    await printers.print(pdf, {
      duplex: 'simplex',
      page: { width: 62, height: 100 },
      resolution: { horizontal: 600, vertical: 1200 },
    });
    expect(programs.calls('lp')).toEqual([
      [],
      ['-d', '-o x', '-n', '2', '-o', 'sides=two-sided-long-edge', '-o', 'media=A5'],
      ['-o', 'sides=one-sided', '-o', 'media=Custom.62x100mm', '-o', 'printer-resolution=600x1200dpi'],
    ]);
    expect(programs.read('printed')).toBe('%PDF-1.7 …');
  });

  it("fails with the spooler's own reason, even when it left the document unread", async () => {
    // Five million bytes are more than a pipe holds, so the program exits with most of them
    // unwritten. The broken pipe must not hide the message, which arrives without its `lp: Error -
    // ` prefix.
    programs.put('lp', `console.error('lp: Error - The printer or class does not exist.'); process.exit(1)`);
    await expect(printers.print(new Uint8Array(5_000_000))).rejects.toThrow(
      /^The printer or class does not exist\.$/,
    );
  });

  it('gives up on a printer that doesn’t answer within a minute, and ends what waits for it', async () => {
    programs.put(
      'lp',
      `fs.writeFileSync(__dirname + '/pid', String(process.pid)); setInterval(() => {}, 1000)`,
    );
    // `setImmediate` stays real, because the loop below needs it while the program starts.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const printed = expect(printers.print(pdf)).rejects.toThrow('the printer does not answer');
    while (!existsSync(join(programs.folder, 'pid'))) await new Promise(setImmediate);
    vi.advanceTimersByTime(60_000);
    vi.useRealTimers();
    await printed;
    const pid = Number(programs.read('pid'));
    // Signal 0 only asks whether the process exists. It may outlive the rejection briefly, hence
    // the repeated attempts.
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
  });
});
