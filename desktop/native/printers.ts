import { type ExecFileException, execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  MissingPackageError,
  type Printer,
  type Printers,
  type PrintOptions,
  SilentPrinterError,
} from '../desktop.ts';
import { Helper } from './helper.ts';

/** Millimetres. */
const sheets = { A4: { width: 210, height: 297 }, A5: { width: 148, height: 210 } };

/** The longest that printing may stand still, in milliseconds. A printer that sleeps takes half a minute to start. */
const SILENCE = 60_000;

/** Windows prints through a helper, everything else through the CUPS spooler's own commands. */
export function systemPrinters(): Printers & { close(): Promise<void> } {
  return process.platform === 'win32'
    ? windowsPrinters()
    : { list: listSpooler, print: sendToSpooler, close: async () => {} };
}

/** A printer that doesn't answer stops the helper that waits for it, so this one does nothing else. */
function windowsPrinters() {
  const helper = new Helper();
  let running = 0;
  /** Requests whose printer makes files and asks for a name, however long that takes. */
  const asking = new Set<object>();
  let timer: NodeJS.Timeout | undefined;
  const waitOn = () => {
    clearTimeout(timer);
    if (running && !asking.size) timer = setTimeout(() => helper.abandon(new SilentPrinterError()), SILENCE);
  };
  /** It works on one request after the other, so all of them wait for the same printer. */
  const ask: Helper['request'] = async (name, input) => {
    // Whoever asks while it waits gives it no further minute.
    if (running++ === 0) waitOn();
    try {
      return await helper.request(name, input, (progress) => {
        if (progress === 'asking') asking.add(input);
        else asking.delete(input);
        waitOn();
      });
    } finally {
      running--;
      asking.delete(input);
      waitOn();
    }
  };
  return {
    list: () => ask('listPrinters', {}),
    async print(pdf: Uint8Array, options: PrintOptions = {}) {
      const folder = await mkdtemp(join(tmpdir(), 'print-'));
      try {
        const path = join(folder, 'document.pdf');
        await writeFile(path, pdf);
        const page = typeof options.page === 'string' ? sheets[options.page] : options.page;
        await ask('print', { ...options, path, page });
      } finally {
        await rm(folder, { recursive: true, force: true });
      }
    },
    close: () => helper.close(),
  };
}

/** A computer without a spooler has no printers, which is no failure. */
async function listSpooler(): Promise<Printer[]> {
  const { output } = await runSpooler('lpstat', ['-e', '-d', '-l', '-p']);
  const byDefault = /^system default destination: (\S+)$/m.exec(output)?.[1];
  const names = output.split('\n').filter((line) => /^\S+$/.test(line));
  const details = output.split(/^printer /m);
  return names.map((name) => {
    const own = details.find((detail) => detail.startsWith(`${name} `));
    const displayName = /^\s+Description: (.+)$/m.exec(own ?? '')?.[1] ?? name;
    return { name, displayName, isDefault: name === byDefault };
  });
}

const sides = { simplex: 'one-sided', longEdge: 'two-sided-long-edge', shortEdge: 'two-sided-short-edge' };

async function sendToSpooler(pdf: Uint8Array, options: PrintOptions = {}): Promise<void> {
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
  const { error, complaint } = await runSpooler('lp', choices, pdf);
  if (error?.code === 'ENOENT') throw new MissingPackageError('lp', 'cups-client');
  if (error) throw new Error(complaint.trim().replace(/^lp: (Error - )?/, '') || error.message);
}

const CHUNK = 65_536;

/** The document goes through a pipe: nothing of a patient is left on the disk. */
function runSpooler(program: 'lp' | 'lpstat', choices: string[], document?: Uint8Array) {
  return new Promise<{ error: ExecFileException | null; output: string; complaint: string }>(
    (resolve, reject) => {
      const env = { ...process.env, LC_ALL: 'C' };
      const spooler = execFile(program, choices, { env }, (error, output, complaint) => {
        clearTimeout(timer);
        resolve({ error, output, complaint });
      });
      const timer = setTimeout(() => {
        reject(new SilentPrinterError());
        spooler.kill('SIGKILL');
      }, SILENCE);
      spooler.stdin?.on('error', () => {}); // refused before it was read whole: the exit above tells why
      for (let at = 0; document && at < document.length; at += CHUNK)
        spooler.stdin?.write(document.subarray(at, at + CHUNK), (error) => error || timer.refresh());
      spooler.stdin?.end();
    },
  );
}
