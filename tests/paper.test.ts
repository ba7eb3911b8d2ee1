/*
 * Turns printed invoices into PDF and page layout with a hidden browser and checks them as paper.
 * One test scans the sheet into pixels, measures where its lines lie and reads its code back. The
 * others fill the fields with long texts and ask the browser which of them spill over. Both share
 * one screen server and one browser, and the server listens before the browser gets its port.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { billingPractice, invoiceOf } from '#backend/billing/testing.ts';
import { HiddenBrowser } from '#desktop/hidden.ts';
import { ScreenServer } from '#desktop/server.ts';
import { localDay } from '#shared/dates.ts';

const server = new ScreenServer({ screens: import.meta.dirname, answer: async () => {} });
let hidden: HiddenBrowser;
beforeAll(async () => {
  await server.listen();
  hidden = new HiddenBrowser(server.port);
});
afterAll(async () => {
  await hidden.close();
  server.close();
});

/**
 * An error is set only if the program couldn't be started, so an unusual exit code still counts as
 * installed. Without both programs the scan test is skipped.
 */
const canScan = ['pdftoppm', 'dmtxread'].every((program) => !spawnSync(program, ['-v']).error);

test.runIf(canScan)(
  'a scanner finds the lines of a memoire in their places, and reads its code',
  async () => {
    const { folder, ask } = billingPractice();
    // The amount is in cents and matches the 53,68 of the invoice.
    const payment = { paidByPatient: 5368, method: 'cash' };
    const { invoiceId: id } = await ask('add-invoice-as-paid-by-patient', {
      ...invoiceOf(['53,68']),
      ...payment,
    });
    const { html } = await ask('get-printed-invoice', { id, externalDocumentId: 'note' });
    // Ten dots to the millimetre.
    const scan = execFileSync('pdftoppm', ['-gray', '-r', '254', '-'], {
      input: await hidden.pdf(html),
      maxBuffer: 2 ** 24,
    });
    // The image is a binary PGM: a short text header with width, height and 255, then one byte for
    // each dot. Latin-1 maps each byte to one character, so the length of the match is also the
    // offset of the first dot.
    const [header = '', width] = /^P5\s(\d+)\s\d+\s255\s/.exec(scan.toString('latin1', 0, 30)) ?? [];
    // With a width of 2100, the dot at x 2026 and y 90 is byte 191,026 after the header.
    const isBlack = (x: number, y: number) => scan[header.length + y * Number(width) + x]! < 128;
    // The form stands 9 mm below the edge, in the middle of the sheet.
    const down = (x: number) => linesIn(2970, (y) => isBlack(x, y)).map((mm) => mm - 9);
    // A margin of 6.25 mm on both sides of a 210 mm sheet leaves 197.5 mm for the form.
    const across = (y: number) => linesIn(2100, (x) => isBlack(x, y)).map((mm) => mm - 6.25);
    // With no decimals, closeTo accepts a difference below half a millimetre.
    const near = (places: number[]) => places.map((mm) => expect.closeTo(mm, 0));

    // Seventeen lines, 6 mm apart, from 94 to 190 mm.
    const rows = Array.from({ length: 17 }, (_, row) => 94 + 6 * row);
    // Dot 2026 lies 196.35 mm into the form, inside the last narrow column between 192.5 and 197,
    // so the scan meets the horizontal lines there. Row 1095 lies at 100.5 mm, just below the line
    // at 100, and crosses the vertical ones.
    expect(down(2026)).toEqual(near([0, 14.5, 37.5, 72.5, 85.5, ...rows, 260, 266, 272, 279.5]));
    expect(across(1095)).toEqual(near([0, 6, 10.5, 22, 40, 56, 72, 94, 166, 174, 192.5, 197]));

    const file = join(folder, 'scan.pgm');
    writeFileSync(file, scan);
    // The search is limited to one corner of the sheet and ends at the first code found.
    const corner = ['-x', '75%', '-y', '80%'];
    expect(execFileSync('dmtxread', ['-N1', ...corner, file], { encoding: 'utf8' })).toBe(
      `DMMHRB01#AGI#Unote#M1985031512345#P10000001#D${localDay().replaceAll('-', '')}#Q1#NP1#AN0#AP0#V001`,
    );
  },
);

/** Returns the positions, in millimetres, at which a scan line across the sheet meets black. */
function linesIn(dots: number, isBlack: (dot: number) => boolean): number[] {
  const all = Array.from({ length: dots }, (_, dot) => dot);
  // Keeps only the first dot of each black run, so a thick line counts once. If dots 90 to 92 are
  // black, the result is 9.13 mm, which is 0.13 after the 9 mm margin and passes as 0.
  return all.filter((dot) => isBlack(dot) && !isBlack(dot - 1)).map((dot) => (dot + 1.3) / 10);
}

test.each([
  ['memoire', true, false],
  ['letter', false, false],
  ['letter about a direct payment', false, true],
])('long texts stay in their fields of a %s', async (_kind, v2, isPaidDirectly) => {
  const { ask, db } = billingPractice();
  await ask('change-billing-settings', { invoiceNumberFormat: 'matricule-date' });
  const accounts = [1, 2, 3, 4, 5].map((bank) => `<p>Banque ${bank}</p><p>IBAN LU00 0000 0000 0000 0000</p>`);
  await ask('set-bank-details', { value: accounts.join('') });
  const address = `Caisse de maladie des fonctionnaires et employés communaux${'\nService'.repeat(7)}`;
  const { id: payerId } = await ask('create-payer', { short_name: 'Caisse', address });
  const act = {
    code: 'C1',
    desc: 'Acte',
    tarif: '1,00',
    numeroSeance: '12',
    identifiantExecutant: '1234567890123',
  };
  // As many as a sheet holds at its usual size.
  const data = JSON.stringify(Array(v2 ? 10 : 13).fill(act));
  // The payer with the eight-line address is used, so the address field is put to the test as
  // well.
  const invoice = { patient_id: 1, data, totalAmount: 1000, v2, payerId };
  const { invoiceId: id } = await ask('add-invoice-as-other-payer', invoice);
  await ask('mark-invoices-as-deleted', { ids: [id] });
  if (isPaidDirectly) {
    await ask('set-show-bank-details-in-pid', { value: true });
    db.run`UPDATE invoices SET is_pid = 1, paid_by_patient_at = created_at WHERE id = ${id}`;
  }
  const { html } = await ask('get-printed-invoice', { id });
  // The function travels as source text and runs in the page, so it can't use anything else from
  // this module.
  expect(await hidden.evaluate(html, `(${overflowing})()`)).toEqual([]);
});

/** Runs in the page: the texts that reach out of their field, or are broken within a number. */
function overflowing(): string[] {
  // Only the innermost boxes are measured, as an outer one would repeat the texts of those inside
  // it.
  return [...document.querySelectorAll('.box:not(:has(.box))')].flatMap((field) => {
    const text = document.createRange();
    text.selectNodeContents(field);
    const room = field.getBoundingClientRect();
    const taken = text.getBoundingClientRect();
    const words = field.textContent.trim();
    // Up to 3 pixels are tolerated above and below. With a field ending at 120, text down to 123
    // passes and text down to 124 is reported. The sides aren't compared.
    const isOutside = taken.top < room.top - 3 || taken.bottom > room.bottom + 3;
    // A text of digits alone that is taller than 16 pixels has wrapped onto a second line.
    const isBroken = /^\d+$/.test(words) && taken.height > 16;
    return words && (isOutside || isBroken) ? [words] : [];
  });
}
