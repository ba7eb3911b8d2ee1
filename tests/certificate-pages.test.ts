/*
 * Lays out the printed pages in a hidden browser and checks that texts stay in their boxes and
 * sheets on their pages, with both little and far too much content. Nearly everything goes through
 * pageOf, which turns a body into a row, renders it and makes it printable. The resulting HTML is
 * either measured in the browser or turned into a PDF, which is then read by a library or by
 * command line tools. Tests that need such tools are skipped where they aren't installed.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { testPractice } from '#backend/app/testing.ts';
import { sampleBodies } from '#backend/documents/demo/samples.ts';
import { convertToPdfA1b } from '#backend/documents/documents.ts';
import { pageHeaderTemplate } from '#backend/printing/operations.ts';
import { HiddenBrowser } from '#desktop/hidden.ts';
import { ScreenServer } from '#desktop/server.ts';
import { localDay } from '#shared/dates.ts';
import { emptyState } from '#shared/documents/forms/field-values.ts';
import { filled } from '#shared/documents/forms/filled.fixture.ts';
import { writeBody } from '#shared/documents/forms/form-state.ts';
import { formOfType, loadForm } from '#shared/documents/forms/load-form.ts';
import { type DocumentKind, documentKinds, typesOf } from '#shared/documents/kinds/kinds.ts';
import { requestKinds } from '#shared/documents/kinds/request-kinds.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { doctor, patient } from '#shared/documents/pages/people.fixture.ts';
import { renderRecord } from '#shared/documents/pages/render.ts';
import { rowOf } from '#shared/documents/pages/row-of.ts';
import { printable } from '#shared/documents/print.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';

const server = new ScreenServer({ screens: import.meta.dirname, answer: async () => {} });
let hidden: HiddenBrowser;
beforeAll(async () => {
  // The browser is built from the server's port, so the server has to listen first.
  await server.listen();
  hidden = new HiddenBrowser(server.port);
});
afterAll(async () => {
  await hidden.close();
  server.close();
});

const bodies = sampleBodies('2026-03-02');
const short: PageContext = { patient, doctor, cnsSoftwareIdentifier: 'soft', isPreview: true };
/**
 * The long names also contain markup and braces, so such characters pass through the layout along
 * with the extra length.
 */
const long: PageContext = {
  ...short,
  patient: {
    ...patient,
    surname: 'Kovačević-Dos Santos <b> de la Fontaine',
    maiden_name: 'Wolff-Schleich {date}',
    name: 'Marie-Françoise Joséphine Éléonore',
  },
  doctor: {
    ...doctor,
    surname: 'Schmit-Hoffmann de la Fontaine-Kovačević',
    name: 'Marie-Christine Joséphine Anne',
    specialty_v2_text: 'Médecin spécialiste en rééducation et en réadaptation fonctionnelles',
    rue: 'avenue de la Grande-Duchesse Joséphine-Charlotte, Centre médical',
    fax: '26 00 00 01',
    email: 'secretariat.cabinet.schmit-hoffmann@centre-medical-du-nord.example',
  },
  signature: {
    image: `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 50 30"><path d="M2 28 15 2l9 26L48 2" fill="none" stroke="navy"/></svg>')}`,
    widthMm: 50,
  },
};

/** The form with every box ticked and far too much in every free text. */
async function overfilled(kind: DocumentKind): Promise<object> {
  const form = await loadForm(kind);
  // These print short values in the flow of their text.
  const isShort = (recordKinds[kind] as RecordKind).isSentToCns || kind === 'certPresence';
  // Undefined leaves the choice of text to filled. Otherwise a sentence of 38 characters, repeated
  // 60 times, gives 2280 for each free text.
  const state = filled(
    form.fields,
    isShort ? undefined : 'Un texte bien trop long pour sa case. '.repeat(60),
  );
  // Spread after the state, so it replaces any generated number: 6 characters padded with 30 zeros
  // to 36.
  return writeBody(form, { ...state, accidentNumber: 'U2026/'.padEnd(36, '0') });
}

/**
 * The row is made for the context's own patient, so row and page agree. As createdAt comes last,
 * it wins over one in the body.
 */
const pageOf = async (kind: DocumentKind, context: PageContext, body: object = bodies[kind]) =>
  printable(
    await renderRecord(
      kind,
      rowOf(kind, { ...body, createdAt: '2026-03-02 23:45:00' }, context.patient),
      context,
    ),
  );

/** Each type of each request, whose pages are drawn from the field lists. */
const requests = (Object.keys(requestKinds) as DocumentKind[]).flatMap((kind) =>
  (typesOf(kind)?.keys ?? ['']).map((type) => [kind, type] as const),
);

// A kind without types still gets one case, with the empty string as its type.
test.each(requests)(
  '%s %s stays in its boxes, empty and with too much in every field',
  async (kind, type) => {
    const form = formOfType(await loadForm(kind), type);
    const state = filled(form.fields, 'Un texte bien trop long pour sa case. '.repeat(200));
    const revealing = {
      demande: 'initiale',
      kind: 'obtention',
      statutPatient: 'apparente',
      projet: 'domicile',
    };
    const empty = await pageOf(kind, short, writeBody(form, emptyState(form.fields, { now: new Date() })));
    // The revealing choices are spread last, so they replace whatever filled put in those fields.
    const full = await pageOf(kind, long, writeBody(form, { ...state, ...revealing }));
    // Splitting gives one part more than there are sheets, on both sides alike, so equal counts
    // mean that the long texts added no sheet.
    expect(full.split('class="sheet"').length).toBe(empty.split('class="sheet"').length);
    // The function's source is pasted into the page and called there, so overflowing can't use
    // anything from this module.
    for (const html of [empty, full]) expect(await hidden.evaluate(html, `(${overflowing})()`)).toEqual([]);
  },
);

// Takes the kinds that the test above leaves out.
test.each(Object.keys(documentKinds).filter((kind) => !(kind in requestKinds)) as DocumentKind[])(
  '%s keeps its sheets, and its texts their places',
  async (kind) => {
    const full = await overfilled(kind);
    const cases = [await pageOf(kind, short), await pageOf(kind, long, full)];
    for (const html of cases) expect(await hidden.evaluate(html, `(${overflowing})()`)).toEqual([]);
    const printed = await PDFDocument.load(await hidden.pdf(cases[1]!));
    // Here the extra part is subtracted: three sections split into four parts, so the PDF must
    // have three pages. A section that ran over would add a page.
    expect(printed.getPageCount()).toBe(cases[1]!.split('<section class="sheet">').length - 1);
  },
);

test.each(['certScolaire', 'certPresence'] as const)(
  '%s prints the whole of a long letterhead',
  async (kind) => {
    // Sixteen lines, from Ligne 0 to Ligne 15, replace the doctor's usual details.
    const details = Array.from({ length: 16 }, (_, line) => `<p>Ligne ${line}</p>`).join('');
    const html = await pageOf(kind, { ...short, doctor: { ...doctor, details } });
    expect(await hidden.evaluate(html, `(${overflowing})()`)).toEqual([]);
  },
);

/** Runs in the page: the start of each text that reaches out of its box or blank. */
function overflowing(): string[] {
  // A box that contains other boxes is passed over, and the inner ones are measured instead.
  return [...document.querySelectorAll('.box:not(:has(.box)), .blank, .block, .doctor-details')].flatMap(
    (field) => {
      // A range measures the content itself. The element's own rectangle would not show text that
      // flows out of it.
      const text = document.createRange();
      text.selectNodeContents(field);
      const [room, taken] = [field.getBoundingClientRect(), text.getBoundingClientRect()];
      // Up to 3 pixels over the top, bottom or right edge are tolerated, so a text ending 4 pixels
      // below its box is reported.
      const isOutside =
        taken.top < room.top - 3 || taken.bottom > room.bottom + 3 || taken.right > room.right + 3;
      // A field with nothing but white space is never reported.
      return field.textContent.trim() && isOutside ? [field.textContent.slice(0, 60)] : [];
    },
  );
}

/**
 * spawnSync sets error when a program can't be started, not when it exits with a failure, so this
 * tells whether it is installed and ignores how it answers -v.
 */
const has = (...programs: string[]) => programs.every((program) => !spawnSync(program, ['-v']).error);

test.runIf(has('pdftoppm', 'dmtxread')).each([
  ['certTravail', {}, 'DMCMAL01', patient.matricule],
  ['certMaternite', {}, 'DMCMAT01', patient.matricule],
  ['certFamiliales', { parentPatientMatricule: '1960010112345' }, 'DMCRF01', '1960010112345'],
  ['certFamiliales', {}, 'DMCRF01', patient.matricule],
] as const)('a scanner reads the code of %s %j', async (kind, body, form, insured) => {
  const pdf = await hidden.pdf(await pageOf(kind, short, { ...bodies[kind], ...body }));
  // At the 254 dpi used below, 10 pixels are 1 mm. The cut-out thus starts 160 mm from the left
  // and 20 mm from the top, and is 40 mm wide and 30 mm high.
  const corner = ['-x', '1600', '-y', '200', '-W', '400', '-H', '300'];
  const scan = execFileSync('pdftoppm', ['-gray', '-r', '254', '-l', '1', ...corner, '-'], { input: pdf });
  // The insured number is that of the parent if the body names one, and otherwise the patient's.
  // The day is today's, not the createdAt that pageOf sets.
  expect(execFileSync('dmtxread', ['-N1'], { input: scan, encoding: 'utf8' })).toBe(
    `${form}#AGIsoft#U#M${insured}#P90123456#D${localDay().replaceAll('-', '')}#NP1#V001`,
  );
});

test.runIf(has('pdftotext'))(
  'the page header counts the pages, also on sheets without a margin',
  async () => {
    const input = await hidden.pdf(await pageOf('certTravail', short), { header: pageHeaderTemplate() });
    const text = execFileSync('pdftotext', ['-', '-'], { input, encoding: 'utf8' });
    // The whole list is compared, so each of the three pages must carry its number once and in
    // order.
    expect(text.match(/\. Page \d de \d/g)).toEqual([1, 2, 3].map((page) => `. Page ${page} de 3`));
  },
);

test.runIf(has('pdftoppm', 'qpdf'))(
  'PDF/A is a sound file that looks the same without its transparency',
  async () => {
    // Adds a translucent background and a translucent group of text, so that the conversion has
    // more to flatten than the half-clear signature.
    const translucent = `<div style="height:20mm;background:rgb(0 0 255 / 20%)"></div>
<div style="opacity:.3;font-size:40pt"><p>Copie</p><p style="background:red">Copie</p></div>`;
    const html = (
      await pageOf('certTravail', { ...long, signature: { image: halfClearPicture, widthMm: 50 } })
    ).replace('</body>', `${translucent}</body>`);
    const pdf = await hidden.pdf(html);
    const converted = await convertToPdfA1b(pdf, { title: 'Certificat <č>' });
    const file = join(testPractice().folder, 'a.pdf');
    writeFileSync(file, converted);
    // Throws if qpdf exits with an error, which fails the test.
    execFileSync('qpdf', ['--check', file]);
    // Latin-1 turns each byte into one character, so the patterns can search the binary file.
    const text = Buffer.from(converted).toString('latin1');
    expect(text).toMatch(/^%PDF-1\.4\n.*\/CIDSet/s);
    // No soft mask, no transparency group and no fill opacity below 1 may remain. An opacity of
    // exactly 1 is allowed.
    expect(text).not.toMatch(/\/SMask \d|\/ca 0?\.|\/Group/);

    // Both files are drawn at 30 dpi. The raw pictures of all pages come through one pipe, so the
    // buffer is raised to 16 MiB.
    const [before, after] = [pdf, converted].map((input) =>
      execFileSync('pdftoppm', ['-r', '30', '-'], { input, maxBuffer: 2 ** 24 }),
    );
    // Compares the pictures byte by byte. Differences of up to 40 don't count, and fewer than 200
    // bytes may differ by more.
    expect(before!.filter((shade, at) => Math.abs(shade - after![at]!) > 40).length).toBeLessThan(200);

    // Without updateMetadata: false, the library would write its own producer into the document on
    // loading and hide what the conversion left there.
    const forCns = await PDFDocument.load(await convertToPdfA1b(pdf, { title: 'x', ccss: true }), {
      updateMetadata: false,
    });
    // With ccss set, the title is absent although one was passed in.
    expect([forCns.getTitle(), forCns.getCreationDate(), forCns.getProducer()]).toEqual([
      undefined,
      undefined,
      'zuv',
    ]);
  },
);

/** Two pixels: navy, and black that is fully transparent. */
const halfClearPicture =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAYAAAD0In+KAAAAD0lEQVR4nGNgYGj4zwAEAAgEAYASpy1ZAAAAAElFTkSuQmCC';
