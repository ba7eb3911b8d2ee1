import { createHash, randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { localMoment } from '#shared/dates.ts';
import { readLabReport } from '#shared/labs/report.ts';
import { resultFiles, type SentResult } from '#stand-ins/lab-program.ts';
import { testPractice } from '../../app/testing.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import { assignFileToPatient } from '../../patients/patients.ts';
import { metadataOf } from './delivery.ts';
import { rememberRegiboxGoneNames } from './receipts.ts';
import { placePosted } from './save-delivery.ts';
import { collectedScope } from './scope.ts';

const matricules = { A: '1985031512345', B: '1962110754321', C: '1970010133333', stranger: '1999010100000' };
type Person = keyof typeof matricules;
const HOUR = 3600 * 1000;

/** A file of a result, and when the laboratory wrote it. */
interface Half {
  of: Person;
  bytes: Buffer;
  at: number;
}
interface Posting {
  name?: string;
  folder?: string;
  matricule?: string;
}

/** A lab inbox whose rows are written without their bytes, so that thousands of deliveries take seconds. */
function labInbox() {
  const { db, doctor } = testPractice();
  // Thousands of commits wait for no disk here.
  db.run`PRAGMA synchronous = OFF`;
  for (const name of ['A', 'B', 'C'] as const)
    db.run`INSERT INTO patients (surname, matricule, title, name, address)
      VALUES (${name}, ${matricules[name]}, '', '', '')`;
  const owners = new Map<string, Person>();
  return {
    half(of: Person, side: 'pdf' | 'xml', at = 0, more: Partial<SentResult> = {}): Half {
      const bytes = resultFiles({ matricule: matricules[of], surname: of, ...more })[side];
      owners.set(digestOf(bytes), of);
      return { of, bytes, at };
    },
    post(document?: Half, xml?: Half, { name = 'a', folder = 'C:\\in', matricule }: Posting = {}) {
      const posted = {
        document: document && { name: `${name}.pdf`, type: 'pdf', ...timed(document) },
        xml: xml && { name: `${name}.xml`, type: 'xml', ...timed(xml) },
        scope: collectedScope(folder, folder),
        folder,
        contentType: 1,
      };
      const parts = [posted.document ?? [], posted.xml ?? []].flat().map(({ bytes, ...part }) => ({
        ...part,
        uuid: randomBytes(16),
        path: '',
        size: bytes.length,
        sha256: digestOf(bytes),
      }));
      const metadata = metadataOf(xml && readLabReport(xml.bytes), xml ? null : matricule);
      return db.transaction(() => placePosted({ db, doctor }, posted, metadata, parts)).id;
    },
    /** Each stored result: its patient, and whose its document and XML are. */
    stored: (id?: number) =>
      db.all<{ id: number; patient: Person | null; digests: string }>`
        SELECT root.id, surname AS patient, concat_ws(',', root.regibox_sha256, twin.regibox_sha256) AS digests
        FROM files AS root LEFT JOIN files AS twin ON twin.parent_id = root.id
        LEFT JOIN patients ON patients.id = root.patient_id
        WHERE root.parent_id IS NULL AND root.id = coalesce(${id}, root.id) ORDER BY root.id`.map(
        ({ digests, ...result }) => ({
          ...result,
          owners: digests.split(',').map((digest) => owners.get(digest)!),
        }),
      ),
    file: (id: number, patient: Person) =>
      assignFileToPatient(
        db,
        id,
        db.value<number>`SELECT id FROM patients WHERE surname = ${patient}` ?? null,
      ),
    remove(id: number) {
      const files = db.all<never>`SELECT * FROM files WHERE ${id} IN (id, parent_id)`;
      rememberRegiboxGoneNames(db, files, 'deleted');
      db.run`DELETE FROM files WHERE ${id} IN (id, parent_id)`;
    },
  };
}

const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');
const timed = ({ bytes, at }: Half) => {
  const time = localMoment(new Date(Date.UTC(2026, 0, 1) + at));
  return { bytes, arrivedAt: time, modifiedAt: time };
};

type Inbox = ReturnType<typeof labInbox>;
const LATER = 48 * HOUR;
const cases: Record<string, [run: (inbox: Inbox) => void, stored: string[]]> = {
  'a new PDF beside an old XML': [
    ({ post, half }) => {
      post(half('A', 'pdf'), half('A', 'xml'));
      post(half('B', 'pdf'), half('A', 'xml'));
      post(half('B', 'pdf'), half('B', 'xml'));
    },
    ['A: A+A', 'null: B', 'B: B'],
  ],
  'a new XML beside an old PDF': [
    ({ post, half }) => {
      post(half('A', 'pdf'), half('A', 'xml'));
      post(half('A', 'pdf'), half('B', 'xml'));
      post(half('B', 'pdf'), half('B', 'xml'));
    },
    ['A: A+A', 'B: B', 'null: B'],
  ],
  'a PDF that somebody filed': [
    ({ post, half, file }) => {
      file(post(half('A', 'pdf'))!, 'A');
      post(half('A', 'pdf'), half('B', 'xml'));
      post(half('A', 'pdf'), half('A', 'xml'));
    },
    ['A: A+A', 'B: B'],
  ],
  'a PDF that names its patient': [
    ({ post, half }) => {
      post(half('A', 'pdf'), undefined, { matricule: matricules.A });
      post(half('A', 'pdf'), half('stranger', 'xml'));
    },
    ['A: A', 'null: stranger'],
  ],
  'an old XML without a PDF': [
    ({ post, half }) => {
      post(undefined, half('A', 'xml'));
      post(half('B', 'pdf', LATER), half('A', 'xml'));
    },
    ['A: A', 'null: B'],
  ],
  'an old PDF without a patient': [
    ({ post, half }) => {
      post(half('A', 'pdf'));
      post(half('A', 'pdf'), half('B', 'xml', LATER));
    },
    ['null: A', 'B: B'],
  ],
  'halves of a deleted result': [
    ({ post, half, remove }) => {
      remove(post(half('A', 'pdf'), half('A', 'xml'))!);
      post(half('A', 'pdf'), half('B', 'xml'));
      post(half('C', 'pdf'), half('A', 'xml'));
      remove(post(undefined, half('C', 'xml'), { name: 'b' })!);
      post(half('B', 'pdf', LATER), half('C', 'xml'), { name: 'b' });
    },
    ['B: B', 'null: C', 'null: B'],
  ],
  'parts of one request, each of them complete': [
    ({ post, half }) => {
      for (const title of ['HEMATOLOGIE', 'BACTERIOLOGIE', 'HEMATOLOGIE'])
        post(half('A', 'pdf', 0, { title }), half('A', 'xml', 0, { title }));
      post(half('A', 'pdf', 0, { value: 9 }), half('A', 'xml', 0, { value: 9 }));
    },
    ['A: A+A', 'A: A+A'],
  ],
  'a sheet that concerns two patients': [
    ({ post, half }) => {
      const sheet = half('A', 'pdf');
      post(sheet, undefined, { name: 'a', matricule: matricules.A });
      post(sheet, undefined, { name: 'b', matricule: matricules.B });
      post(sheet, undefined, { name: 'b', matricule: matricules.B, folder: 'D:\\copy' });
      post(sheet, half('C', 'xml'), { name: 'c' });
    },
    ['A: A', 'B: A', 'null: A+C'],
  ],
  'such a sheet, after it was deleted for one of them': [
    ({ post, half, remove }) => {
      const sheet = half('A', 'pdf');
      remove(post(sheet, undefined, { name: 'a', matricule: matricules.A })!);
      post(sheet, undefined, { name: 'a', matricule: matricules.A, folder: 'D:\\copy' });
      post(sheet, undefined, { name: 'b', matricule: matricules.B });
    },
    ['B: A'],
  ],
};

/** What lies in the laboratory's folder under one name. */
class ReusedName {
  pdf?: Half;
  xml?: Half;
  result: { of: Person; reference: string } = { of: 'A', reference: '' };

  constructor(readonly name: string) {}

  get isWhole(): boolean {
    return this.pdf?.of === this.xml?.of;
  }
}

test.each(Object.entries(cases))('%s', (_, [run, expected]) => {
  const inbox = labInbox();
  run(inbox);
  expect(inbox.stored().map(({ patient, owners }) => `${patient}: ${owners.join('+')}`)).toEqual(expected);
});

test('of 2,000 deliveries in any order, none lands with another patient', () => {
  const dice = new Dice(35);
  const { half, post, stored, file, remove } = labInbox();
  const people = Object.keys(matricules) as Person[];
  const folders = Array.from({ length: 30 }, (_, index) => new ReusedName(`result${index}`));
  let now = 0;
  let serial = 0;
  const ids: number[] = [];

  for (let delivery = 0; delivery < 2000; delivery++) {
    now += dice.between(0, 6) * HOUR;
    const lying = dice.oneOf(folders);
    if (dice.chance(0.5)) {
      // Two halves of one day belong together, so a half result keeps its name for that long.
      if (!lying.isWhole) now += 25 * HOUR;
      lying.result = { of: dice.oneOf(people), reference: `R${serial++}` };
    }
    const { of, reference } = lying.result;
    const version = { reference, status: dice.oneOf(['Partiel', 'Complet'] as const), value: serial++ };
    const written = dice.oneOf([['pdf', 'xml'], ['pdf', 'xml'], ['pdf'], ['xml']] as const);
    for (const side of written) lying[side] = half(of, side, now, version);

    const matricule = !lying.xml && dice.chance(0.5) ? matricules[of] : undefined;
    const id = post(lying.pdf, lying.xml, { name: lying.name, matricule })!;
    if (dice.chance(0.2)) post(lying.pdf, lying.xml, { name: lying.name, folder: 'D:\\copy' });
    ids.push(id);
    const [result] = stored(id);
    if (result && !result.patient && result.owners[0] !== 'stranger') file(id, result.owners[0]!);
    if (dice.chance(0.1)) remove(dice.oneOf(ids));
  }
  const results = stored();
  const isMixedUp = ({ patient, owners }: (typeof results)[number]) =>
    patient && owners.some((owner) => owner !== patient);
  expect(results.filter(isMixedUp)).toEqual([]);
});
