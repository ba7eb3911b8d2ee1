import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { pairs } from '#shared/patients/same-person.fixture.ts';
import { resultFiles, type SentResult } from '#stand-ins/lab-program.ts';
import { type Ask, askAs } from '../../app/testing.ts';
import { enqueue } from '../../db/outbox.ts';
import { filesRootOfDoctor, readDocument, storeDocument } from '../../files/files.ts';
import { type ServedDoctor, startTestServer } from '../../server/testing.ts';
import { completeOlderRequest } from './older-rows.ts';
import type { RegiboxKnownState } from './receipts.ts';

const ELISE = { matricule: '1985031512345' };
const ANNA = { matricule: '1990020212345', surname: 'WEBER' };
const JOS = { matricule: '1962110754321', surname: 'THILL' };

let server: Awaited<ReturnType<typeof startTestServer>>;
let here: ServedDoctor;
let ask: Ask;

beforeEach(async () => {
  server = await startTestServer();
  [here] = server.doctors;
  ask = askAs(here.doctor, null);
  const cards = [
    ['Müller', ELISE.matricule],
    ['Thill', JOS.matricule],
    ['Thill', '1962110711111'],
    ['Parti', '1950010122222'],
  ];
  for (const [surname, matricule] of cards)
    here.db.run`INSERT INTO patients (surname, matricule, title, name, address)
      VALUES (${surname}, ${matricule}, '', '', '')`;
  here.db.run`UPDATE patients SET deleted_at = '2026-01-01' WHERE surname = 'Parti'`;
  mkdirSync(filesRootOfDoctor(here.doctor), { recursive: true });
});
afterEach(() => server.stop());

/** Posts a delivery as another program would: a multipart form, with the token alone. */
async function post(
  files: { pdf?: Buffer; xml?: Buffer },
  more: Record<string, string> = {},
  token = here.token,
) {
  const form = new FormData();
  if (files.pdf) form.set('file', new Blob([new Uint8Array(files.pdf)]), 'a.pdf');
  if (files.xml) form.set('xmlFile', new Blob([new Uint8Array(files.xml)]), 'a.xml');
  const fields = {
    fileName: 'a.pdf',
    xmlFileName: 'a.xml',
    regiboxPath: 'C:\\in',
    regiboxOrigin: 'C:\\in',
    ...more,
  };
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  const address = `http://127.0.0.1:${here.port}/api/files/regibox`;
  const response = await fetch(address, { method: 'POST', body: form, headers: { authorization: token } });
  return { status: response.status, ...((await response.json()) as { id: number; changed: boolean }) };
}
const send = (result: SentResult, more?: Record<string, string>) => post(resultFiles(result), more);
const rows = () => here.db.all<Record<string, unknown>>`SELECT * FROM files ORDER BY id`;
const filesOnDisk = () =>
  readdirSync(filesRootOfDoctor(here.doctor), { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
const notices = () => ask('get-notifications', {});

test('a delivery reaches its patient once, however often and under whatever name it comes', async () => {
  const { id } = await send(ELISE);
  const repeats = await Promise.all([
    send(ELISE),
    send(ELISE, { fileName: 'b.pdf', regiboxOrigin: 'D:\\copy' }),
  ]);
  expect(repeats).toMatchObject(Array(2).fill({ id, changed: false }));
  expect(await notices()).toMatchObject([
    { patient_id: 1, child_file_type: 'xml', regibox_reference: 'R-1', regibox_titles: '["HEMATOLOGIE"]' },
  ]);
  expect(readFileSync((await readDocument(here, id)).path)).toEqual(resultFiles(ELISE).pdf);
  expect(filesOnDisk()).toHaveLength(2);
  expect(await ask('get-patient-analyses', { patientId: 1 })).toMatchObject([
    { content: expect.stringContaining('Hémoglobine') },
  ]);
  expect(await ask('get-regibox-files', { unread: true, months: 1 })).toMatchObject([
    { id, hasLabData: true },
  ]);
  expect(await ask('get-regibox-known-names', { receipts: '2' })).toMatchObject({
    receipts: [{ stem: 'a' }, { stem: 'b' }],
  });
});

test('refuses a stranger and a form without files', async () => {
  expect(await post(resultFiles(ELISE), {}, 'wrong')).toMatchObject({ status: 403 });
  for (const files of [{}, { pdf: Buffer.alloc(0) }])
    expect(await post(files)).toEqual({ status: 400, error: 'No file uploaded' });
  expect(rows()).toEqual([]);
});

test('never guesses a patient', async () => {
  const { pdf, xml } = resultFiles(ELISE);
  const unnumbered = '<Record><Patient><Person><LastName>THILL</LastName></Person></Patient></Record></File>';
  here.db.run`INSERT INTO patients (surname, matricule, title, name, address)
    VALUES ('Weber', ${ANNA.matricule}, '', 'Anna', '')`;
  const cases: [files: Parameters<typeof post>[0], fields: Record<string, string>, owner: number | null][] = [
    [resultFiles({ matricule: '1999010100000' }), { matricule: ELISE.matricule }, null],
    [resultFiles({ matricule: '1950010122222' }), {}, null],
    [{ xml: Buffer.from(xml.toString('latin1').replace('</File>', unnumbered)) }, {}, null],
    // A newborn under his mother's number.
    [resultFiles({ ...ANNA, name: 'Bébé', reference: 'R-0' }), {}, null],
    [resultFiles({ ...ANNA, name: 'Anna Maria' }), {}, 5],
    [{ pdf, xml: Buffer.from('<!DOCTYPE File><File/>') }, { matricule: ELISE.matricule }, null],
    [{ pdf: Buffer.from('1') }, { matriculePrefix: '19621107', surname: 'THILL' }, null],
    [{ pdf: Buffer.from('2') }, { matriculePrefix: '%', surname: 'MÜLLER' }, null],
    [{ pdf: Buffer.from('3') }, { matriculePrefix: '19850315', surname: 'MÜLLER' }, 1],
    // Another patient's result under the same name and reference replaces nothing.
    [resultFiles({ ...ELISE, value: 14 }), {}, 1],
    [resultFiles(JOS), {}, 2],
    // Only the XML was overwritten: it goes to its own patient, without the previous one's document.
    [{ pdf: resultFiles(JOS).pdf, xml: resultFiles({ ...ELISE, reference: 'R-2' }).xml }, {}, 1],
  ];
  for (const [files, fields] of cases) await post(files, fields);
  expect((await notices()).map((notice) => notice.patient_id)).toEqual(cases.map(([, , owner]) => owner));
});

test('files only what can’t be a relative’s under the same number, also after somebody has filed the last', async () => {
  const numbered = pairs.filter(({ lab }) => lab);
  const owners = [];
  for (const [index, { card, given, title }] of numbered.entries()) {
    const { surname, maidenName, name, matricule } = card;
    here.db.run`UPDATE patients SET surname = ${surname}, maiden_name = ${maidenName}, name = ${name},
      matricule = ${matricule} WHERE id = 1`;
    const ownerOf = async (reference: string) => {
      const result = { matricule: String(matricule), surname: given.surname!, name: given.name!, reference };
      const { id } = await send(result, { fileName: `${reference}.pdf`, xmlFileName: `${reference}.xml` });
      const owner = here.db.value`SELECT patient_id FROM files WHERE id = ${id}`;
      if (owner === null) await ask('move-file', { fileId: id, patientId: 1 });
      return owner === null ? 'waits' : 'filed';
    };
    owners.push([title, await ownerOf(`${index}`), await ownerOf(`${index}-again`)]);
  }
  expect(owners).toEqual(numbered.map(({ title, lab }) => [title, lab, lab]));
});

/** One XML with the records of several results. */
function joined(...results: SentResult[]): Buffer {
  const [first, ...others] = results.map((result) => resultFiles(result).xml.toString('latin1'));
  const records = others.map((xml) => xml.slice(xml.indexOf('<Record>'), xml.indexOf('</File>')));
  return Buffer.from(first!.replace('</File>', `${records.join('')}</File>`), 'latin1');
}

test('a file with the values of two patients becomes a result for each, and its PDF waits', async () => {
  const xml = joined(ELISE, { ...JOS, value: 7.1 }, { ...ELISE, title: 'CHIMIE' });
  const files = { pdf: resultFiles(JOS).pdf, xml };
  await post(files, { matricule: JOS.matricule });
  const filed = [
    { patient_id: 1, type: 'xml' },
    { patient_id: 2, type: 'xml' },
    { patient_id: null, type: 'pdf' },
  ];
  expect(rows()).toMatchObject(filed);
  const holds = async (patientId: number, value: string) =>
    JSON.stringify(await ask('get-patient-analyses', { patientId })).includes(value);
  expect([await holds(1, '13.5'), await holds(1, '7.1')]).toEqual([true, false]);
  expect([await holds(2, '13.5'), await holds(2, '7.1')]).toEqual([false, true]);

  expect(await post(files)).toMatchObject({ changed: false });
  expect(rows()).toHaveLength(3);
  const { receipts } = (await ask('get-regibox-known-names', { receipts: '2' })) as RegiboxKnownState;
  const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');
  expect(receipts).toContainEqual(expect.objectContaining({ pdf: digestOf(files.pdf), xml: digestOf(xml) }));
});

test.each([
  ['19791102', false],
  ['02111979', false],
  ['021179', false],
  ['1979110299999', false],
  ['1979110200001', false],
  // An older number, and a mistyped one.
  ['19791102123', true],
  ['1979110212345', true],
])('under %s, a result with another family name is for the same card: %s', async (matricule, isNumber) => {
  here.db
    .run`UPDATE patients SET surname = 'Erstthal', name = 'Maria', matricule = ${matricule} WHERE id = 1`;
  const [own, other] = ['ERSTTHAL', 'ZWEITTHAL'].map((surname) => ({ matricule, surname, name: 'Maria' }));
  await post({ xml: resultFiles({ ...own!, reference: 'R-1' }).xml });
  await post({ xml: resultFiles({ ...other!, reference: 'R-2' }).xml });
  await post({ xml: joined({ ...own!, reference: 'R-3' }, { ...other!, reference: 'R-3' }) });
  expect(rows().map(({ patient_id }) => patient_id)).toEqual(isNumber ? [1, 1, 1] : [1, null, 1, null]);
});

test.each([
  ['Marie Léa', 'Marie Lia'],
  ['Bébé 1 Élise', 'Bébé 2 Élise'],
])(
  'within one request, a mother’s result, that of %s and that of %s replace only their own',
  async (...twins) => {
    const [lea, lia] = twins.map((name) => ({ ...ELISE, name }));
    here.db.run`UPDATE patients SET name = 'Élise' WHERE id = 1`;
    for (const result of [{ ...ELISE, value: 7.1 }, { ...lea! }, { ...lia! }, { ...lea!, value: 8 }])
      await send(result);
    await post({ xml: joined({ ...lea!, reference: 'R-2' }, { ...lia!, reference: 'R-2' }) });
    const roots = here.db.all<{ id: number; patient: number | null }>`
    SELECT id, patient_id AS patient FROM files WHERE parent_id IS NULL`;
    expect(roots.map(({ patient }) => patient)).toEqual([1, null, null, null, null]);
    for (const { id } of roots) await ask('move-file', { fileId: id, patientId: 1 });
    expect(await listedResults()).toEqual([1, 2, 3, 4, 5]);
  },
);

test('a PDF that is printed for somebody else isn’t filed with the XML that came later under its name', async () => {
  const [anna, jos] = ['19900202123', '19621107543'].map(withCheckDigits) as [string, string];
  here.db.run`UPDATE patients SET name = 'Jos', matricule = ${jos} WHERE id = 2`;
  here.db
    .run`INSERT INTO patients (surname, matricule, title, name, address) VALUES ('Weber', ${anna}, '', 'Anna', '')`;
  const { xml } = resultFiles({ ...ANNA, matricule: anna, name: 'Anna' });
  const printed = (surname: string, matricule = '') => resultFiles({ surname, matricule }).pdf;
  const apart = [null, 5];
  const cases: [pdf: Buffer, owners: (number | null)[]][] = [
    [printed('THILL', jos.replace(/^(....)(....)(...)/, '$1 $2 $3 ')), apart],
    [printed('Jos THILL 07.11.1962'), apart],
    [printed('Dr Jos THILL, Anna WEBER', jos), [5]],
    [printed('Culture'), [5]],
    [Buffer.from('%PDF-1.4 cut off'), [5]],
    // The doctor has the other patient's family name, and this one her first name.
    [printed('Dr Luc WEBER, Patient : THILL Anna', jos), apart],
  ];
  for (const [index, [pdf, owners]] of cases.entries()) {
    const names = { fileName: `${index}.pdf`, xmlFileName: `${index}.xml` };
    const at = { pdfModifiedAt: '2026-03-05T09:00:00', xmlModifiedAt: '2026-03-05T14:00:00' };
    await post({ pdf }, { ...names, ...at });
    await post(
      { pdf, xml: Buffer.from(`${xml.toString('latin1')}<!-- ${index} -->`, 'latin1') },
      { ...names, ...at },
    );
    const roots = here.db.all<{ patient_id: number | null }>`SELECT patient_id FROM files
      WHERE parent_id IS NULL AND name LIKE ${`${index}.%`} ORDER BY id`;
    expect([index, roots.map(({ patient_id }) => patient_id)]).toEqual([index, owners]);
  }
});

test('a PDF goes neither with the XML of a twin nor with that of the newborn under the same number', async () => {
  const [marie, lena] = ['20200202123', '20200202124'].map(withCheckDigits) as [string, string];
  for (const [name, matricule] of [
    ['Marie Anna', marie],
    ['Marie Léna', lena],
  ])
    here.db
      .run`INSERT INTO patients (surname, matricule, title, name, address) VALUES ('Weber', ${matricule}, '', ${name}, '')`;
  const modified = { pdfModifiedAt: '2026-03-05T09:00:00', xmlModifiedAt: '2026-03-05T14:00:00' };
  const cases = [
    [{ matricule: marie, name: 'Marie Anna' }, `Weber Marie Lena ${lena}`, false],
    [{ matricule: marie, name: 'Marie Anna' }, 'Weber Marie Lena 02.02.2020', false],
    [{ matricule: marie, name: 'Marie Anna' }, 'Weber Marie 02.02.2020', true],
    [{ matricule: marie, name: 'Léo' }, `Weber Marie Anna ${marie}`, false],
    [{ matricule: marie, name: 'Léo' }, `Weber Léo ${marie}`, true],
    [{ matricule: marie, name: 'Bébé Marie Anna' }, `Marie Anna Weber ${marie}`, false],
  ] as const;
  for (const [index, [patient, text, isOne]] of cases.entries()) {
    const { xml } = resultFiles({ surname: 'Weber', ...patient, reference: `${index}` });
    const { pdf } = resultFiles({ surname: text, matricule: '' });
    await post({ pdf, xml }, { fileName: `twin${index}.pdf`, xmlFileName: `twin${index}.xml`, ...modified });
    const roots = here.db.all`SELECT id FROM files WHERE parent_id IS NULL AND name LIKE ${`twin${index}.%`}`;
    expect([index, roots.length === 1]).toEqual([index, isOne]);
  }
});

test('a final result replaces the partial one and keeps what users chose, but never the reverse', async () => {
  const { id } = await send({ ...ELISE, status: 'Partiel', value: 11 });
  const { notification_id } = (await notices())[0]!;
  await ask('mark-notification-read', { id: notification_id });
  await ask('set-notification-status', { id: notification_id, status: 'important' });
  await ask('move-file', { fileId: id, patientId: 2 });
  await ask('update-file', { fileId: id, contentType: 3 });

  expect(await send(ELISE)).toMatchObject({ id, changed: true });
  expect(await notices()).toMatchObject([
    {
      read_at: null,
      status: 'important',
      patient_id: 2,
      content_type: 3,
      regibox_examination_status: 'Complet',
    },
  ]);
  // The partial one's bytes go after the answer.
  await expect.poll(filesOnDisk).toHaveLength(2);
  expect((await send({ ...ELISE, status: 'Partiel', value: 10 })).id).toBeGreaterThan(
    Number(rows()[1]!.regibox_backup_id),
  );
  expect(readFileSync((await readDocument(here, id)).path)).toEqual(resultFiles(ELISE).pdf);
});

type Sent = Partial<SentResult> & { as?: string; written?: string };
test.each<[string, sent: Sent[], listed: number[]]>([
  ['values under one heading', [{}, { analysis: 'Frottis' }], [1, 2]],
  ['values under one heading and name', [{ as: 'a' }, { as: 'a', analysis: 'Frottis' }], [1, 2]],
  ['radiology reports', [{ analysis: null }, { analysis: null, title: 'THORAX' }], [1, 2]],
  [
    'radiology reports under one name',
    [
      { as: 'a', analysis: null },
      { as: 'a', analysis: null, title: 'THORAX' },
    ],
    [1, 2],
  ],
  ['a correction', [{}, { analysis: 'Frottis' }, { value: 14 }], [2, 3]],
  // The first row gets the third delivery, which is thus the newest.
  ['a correction under a name of before', [{ as: 'a' }, { value: 14 }, { as: 'a', value: 15 }], [1]],
  ['a partial result and the final one', [{ status: 'Partiel' }, {}], [2]],
  ['a partial result without any value and the final one', [{ status: 'Partiel', analysis: null }, {}], [2]],
  [
    'a partial result, its rest under the same name, and the first values again',
    [{ as: 'a', status: 'Partiel' }, { as: 'a', analysis: 'Frottis' }, { as: 'b' }],
    [2, 3],
  ],
  ['a partial result and the final one, which corrects it', [{ status: 'Partiel', value: 7.1 }, {}], [2]],
  [
    'a partial culture, the final one with its germ, and another germ',
    [{ status: 'Partiel', culture: 'Bacilles' }, { culture: 'E. coli' }, { culture: 'Proteus' }],
    [2, 3],
  ],
  [
    'a partial culture without a germ yet, and the final one with it',
    [{ status: 'Partiel', analysis: 'Culture', value: 'en cours' }, { culture: 'E. coli' }],
    [2],
  ],
  ['a partial culture and another part', [{ status: 'Partiel', culture: 'Bacilles' }, {}], [1, 2]],
  [
    'a partial result with an abnormal value and another part',
    [{ status: 'Partiel', value: 7.1 }, { analysis: 'Frottis' }],
    [1, 2],
  ],
  [
    'a partial result with an abnormal value that comes last',
    [{ analysis: 'Frottis' }, { status: 'Partiel', value: 7.1 }],
    [1, 2],
  ],
  ['two laboratories’ requests of one number', [{}, { laboratory: 'Labo B' }], [1, 2]],
  ...(['Partiel', 'Corrigé', 'Final'] as const).map((status): [string, Sent[], number[]] => [
    `a partial result, the complete one and its correction as "${status}"`,
    [{ status: 'Partiel' }, {}, { status, value: 14 }],
    [2, 3],
  ]),
  ['a result and its older version, which comes late', [{}, { value: 14, written: '2026-03-04' }], [1, 2]],
])('of %s, the record lists what no later one repeats', async (_, sent, listed) => {
  for (const [index, { as = `${index}`, written = '2026-03-05', ...result }] of sent.entries()) {
    const modified = { pdfModifiedAt: `${written}T09:00:00`, xmlModifiedAt: `${written}T09:00:00` };
    await send({ ...ELISE, ...result }, { fileName: `${as}.pdf`, xmlFileName: `${as}.xml`, ...modified });
  }
  expect(await listedResults()).toEqual(listed);
});

/** The results that the record shows, numbered in the order of their rows. */
async function listedResults() {
  const { files } = await ask('get-patient-aggregate-history', { patientId: 1 });
  return files.toReversed().flatMap(({ is_superseded }, index) => (is_superseded ? [] : index + 1));
}

test('a result stays in sight for what somebody noted on it, but not for its import’s title', async () => {
  const { id } = await send({ ...ELISE, status: 'Partiel' });
  await send(ELISE, { fileName: 'b.pdf', xmlFileName: 'b.xml' });
  expect(await listedResults()).toEqual([2]);
  await ask('update-file', { fileId: id, description: 'Rappeler la patiente' });
  expect(await listedResults()).toEqual([1, 2]);
  here.db.run`UPDATE files SET batch_id = 1 WHERE id = ${id}`;
  expect(await listedResults()).toEqual([2]);
});

test('results from before their analyses were compared are read in the background', async () => {
  await send(ELISE);
  await send({ ...ELISE, value: 14 }, { fileName: 'b.pdf', xmlFileName: 'b.xml' });
  here.db.run`UPDATE files SET regibox_analyses = NULL`;
  expect(await listedResults()).toEqual([1, 2]);
  enqueue(here, completeOlderRequest, 'lab-request', { reference: 'R-1' });
  await vi.waitFor(async () => expect(await listedResults()).toEqual([2]));
});

test('a result completed with an old modification time is dated by its arrival', async () => {
  const times = (day: string) => ({
    fileCreatedAt: `2026-03-${day} 10:00:00`,
    pdfFileCreatedAt: '2026-03-05 10:00:00',
    xmlModifiedAt: '2026-03-05T09:00:00',
    pdfModifiedAt: '2026-03-05T09:00:00',
  });
  await send({ ...ELISE, status: 'Partiel' }, times('05'));
  expect(rows()[0]).toMatchObject({ created_at: '2026-03-05 09:00:00' });
  await send(ELISE, times('08'));
  expect(rows()[0]).toMatchObject({
    created_at: '2026-03-08 10:00:00',
    regibox_seen_at: '2026-03-05 10:00:00',
  });
});

test.each(['pdf', 'xml'] as const)('the %s that came first is joined by its twin', async (first) => {
  const { id } = await post({ [first]: resultFiles(ELISE)[first] }, { namesPath: 'Radiologie' });
  expect(rows()).toMatchObject([{ content_type: first === 'pdf' ? 2 : 1 }]);
  await ask('update-file', { fileId: id, title: 'Bilan' });
  await send(ELISE, { namesPath: 'Radiologie' });
  expect(await notices()).toMatchObject([
    { file_type: 'pdf', child_file_type: 'xml', file_title: 'Bilan', patient_id: 1, content_type: 1 },
  ]);
});

test('a deleted delivery stays deleted', async () => {
  const { id } = await send(ELISE);
  await ask('delete-file', { fileId: id });
  expect(await send(ELISE, { regiboxOrigin: 'D:\\copy' })).toMatchObject({ id, uuid: null, changed: false });
  expect([rows(), filesOnDisk()]).toEqual([[], []]);
});

test('recognises deliveries from before there were receipts, stored or deleted', async () => {
  const fileCreatedAt = '2020-01-02 03:04:05';
  const storeOld = (result: SentResult) => {
    const { pdf, xml } = resultFiles(result);
    const parts = [
      { name: 'a.pdf', bytes: pdf },
      { name: 'a.xml', bytes: xml },
    ] as const;
    return storeDocument(here, { source: 'regibox', parts, details: { createdAt: fileCreatedAt } });
  };
  const id = await storeOld(ELISE);
  expect(await send(ELISE)).toMatchObject({ id, changed: false });
  await ask('delete-file', { fileId: await storeOld(JOS) });
  expect(await send(JOS, { fileCreatedAt, pdfFileCreatedAt: fileCreatedAt })).toMatchObject({
    id: null,
    changed: false,
  });

  const unnumbered = { matricule: '0000000000000', surname: 'Weiß', name: 'Anna' };
  const waiting = await send(unnumbered);
  here.db.run`UPDATE files SET regibox_person = 'weiß anna' WHERE id = ${waiting.id}`;
  expect(await send(unnumbered, { regiboxOrigin: 'D:\\copy' })).toMatchObject({
    id: waiting.id,
    changed: false,
  });
});

test('the practice’s first matching rule gives the label, whichever doctor made it', async () => {
  const colleague = askAs(server.doctors[1].doctor, null);
  const add = (word: string, fileTypeId: number) =>
    colleague('change-regibox-type-rules', { change: { kind: 'regibox-rule-add', word, fileTypeId } });
  await Promise.all([add('lns', 2), add('HÔPITAL', 3)]);
  await expect(add('a/b', 1)).rejects.toMatchObject({ code: 'type_rule_invalid' });
  const ruleUuid = (await ask('get-regibox-type-rules', {})).rules[1]!.uuid;
  await ask('change-regibox-type-rules', { change: { kind: 'regibox-rule-move', ruleUuid, direction: -1 } });
  await send(ELISE, { rulesPath: 'LNS/Hôpital'.normalize('NFD'), contentType: '1' });
  expect(rows()[0]).toMatchObject({ content_type: 3 });
  // Its values count as blood values all the same.
  const { sources } = await ask('get-lab-trend-sources', { patientId: 1 });
  expect([sources.length, await ask('get-patient-analyses', { patientId: 1 })]).toMatchObject([1, [{}]]);
});
