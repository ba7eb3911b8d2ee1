import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MissingPackageError, type Printer, type Printers, type PrintOptions } from '../desktop.ts';
import type { Helper } from './helper.ts';

/** Millimetres. */
const sheets = { A4: { width: 210, height: 297 }, A5: { width: 148, height: 210 } };

/** Windows prints through its helper, everything else through the CUPS spooler's own commands. */
export function systemPrinters(helper: Helper): Printers {
  if (process.platform !== 'win32') return { list: listSpooler, print: sendToSpooler };
  return {
    list: () => helper.request('listPrinters', {}),
    async print(pdf, options = {}) {
      const folder = await mkdtemp(join(tmpdir(), 'print-'));
      try {
        const path = join(folder, 'document.pdf');
        await writeFile(path, pdf);
        const page = typeof options.page === 'string' ? sheets[options.page] : options.page;
        await helper.request('print', { ...options, path, page });
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },
  };
}

/** A computer without a spooler has no printers, which is no failure. */
function listSpooler(): Promise<Printer[]> {
  const questions = ['-e', '-d', '-l', '-p'];
  return new Promise((resolve) => {
    execFile('lpstat', questions, { env: { ...process.env, LC_ALL: 'C' } }, (_error, output) => {
      const byDefault = /^system default destination: (\S+)$/m.exec(output)?.[1];
      const names = output.split('\n').filter((line) => /^\S+$/.test(line));
      const details = output.split(/^printer /m);
      resolve(
        names.map((name) => {
          const own = details.find((detail) => detail.startsWith(`${name} `));
          const displayName = /^\s+Description: (.+)$/m.exec(own ?? '')?.[1] ?? name;
          return { name, displayName, isDefault: name === byDefault };
        }),
      );
    });
  });
}

const sides = { simplex: 'one-sided', longEdge: 'two-sided-long-edge', shortEdge: 'two-sided-short-edge' };

/** The document goes through a pipe: nothing of a patient is left on the disk. */
function sendToSpooler(pdf: Uint8Array, options: PrintOptions = {}): Promise<void> {
  const { printer, copies, duplex, page, resolution } = options;
  const dots = [resolution?.horizontal, resolution?.vertical].filter(Boolean).join('x');
  const choices = [
    ...(printer ? ['-d', printer] : []),
    ...(copies ? ['-n', String(copies)] : []),
    ...(duplex ? ['-o', `sides=${sides[duplex]}`] : []),
    ...(page
      ? ['-o', `media=${typeof page === 'string' ? page : `Custom.${page.width}x${page.height}mm`}`]
      : []),
    ...(dots ? ['-o', `printer-resolution=${dots}dpi`] : []),
  ];
  return new Promise((resolve, reject) => {
    const env = { ...process.env, LC_ALL: 'C' };
    const spooler = execFile('lp', choices, { env }, (error, _output, complaint) => {
      if (!error) resolve();
      else if (error.code === 'ENOENT') reject(new MissingPackageError('lp', 'cups-client'));
      else reject(new Error(complaint.trim().replace(/^lp: (Error - )?/, '') || error.message));
    });
    spooler.stdin?.on('error', () => {}); // refused before it was read whole: the exit above tells why
    spooler.stdin?.end(pdf);
  });
}
