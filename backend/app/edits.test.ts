/*
 * Tries the operations that have `stored` against stale edits: an edit carries the record as it
 * was read, as `base`, is accepted while that still matches, and is refused with
 * `changed_meanwhile` once the record has changed. The `edits` table holds, by operation name,
 * functions that prepare a record and return a changed input with a way to read the record again.
 * The last test runs each entry in a practice of its own with one patient. Another test compares
 * the table's names with the operations themselves, so that a new one can't be forgotten.
 */
import { expect, test } from 'vitest';
import { type DocumentKind, documentKinds } from '#shared/documents/kinds/kinds.ts';
import { fileDetailsOf } from '#shared/files/file-details.ts';
import { isObject } from '#shared/json.ts';
import { groupLabRequests } from '#shared/letters/lab-requests.ts';
import { groupMedications } from '#shared/prescriptions/prescription.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { setIsServer } from '../core/data/installation.ts';
import { insert, sql } from '../core/database.ts';
import type { Operations } from '../core/operation.ts';
import { sampleBodies } from '../documents/demo/samples.ts';
import { storeDocument } from '../files/store-document.ts';
import { operations } from './operations.ts';
import { type Ask, type TestDoctor, testPractice } from './testing.ts';

/**
 * `read` is called before the edit for the base, after it for the present state, and once more
 * after the refusal. It must therefore ask anew each time, and return nothing that changes by
 * itself between two calls.
 */
type Edit = {
  /** The operation's input, without the record that it started from. */
  input: object;
  /** Reads the record as the screen does that edits it. */
  read(): Promise<unknown>;
};

/**
 * The agenda entries await this before they add a person or a reason: the server flag is set
 * first, then the offline agenda is chosen.
 */
async function openAgenda(ask: Ask): Promise<void> {
  setIsServer(true);
  await ask('choose-offline-agenda');
}

/**
 * Serves three operations, which get the same input under different names: a duration of 30
 * minutes in place of 20. The reason is found by its id, so it doesn't matter what else the list
 * holds.
 */
async function editReason({ ask }: TestDoctor): Promise<Edit> {
  await openAgenda(ask);
  const { id } = await ask('add-agenda-reason', { reasonName: 'Contrôle', durationMinutes: 20 });
  const read = async () => (await ask('agenda-reasons')).find((reason) => reason.id === id);
  return { input: { id, durationMinutes: 30 }, read };
}

/** For each operation with `stored`, a record that somebody edits. */
const edits: Record<string, (doctor: TestDoctor, patientId: number) => Promise<Edit>> = {
  async 'update-memo'({ ask }, patientId) {
    const { id } = await ask('add-memo', { patientId, text: 'Allergie' });
    // The patient is new, so the first memo of his history is the one that was just added.
    const read = async () => (await ask('get-patient-aggregate-history', { patientId })).memos[0];
    return { input: { memoId: id, text: 'Allergie au latex' }, read };
  },
  async 'update-medications-list'({ ask }, patientId) {
    const medicationBlocks = [{ line1: 'Tisane de thym', line2: '1 le soir' }];
    const { id } = await ask('add-medications-list', {
      patientId,
      medicationBlocks,
      attached_text: 'À jeun',
    });
    // The history gives medications and texts separately. `groupMedications` takes both, and its
    // first group is the base.
    const read = async () => {
      const { medicationsList, texts } = await ask('get-patient-aggregate-history', { patientId });
      return groupMedications(medicationsList, texts)[0];
    };
    // `attached_text` is left out, so the input changes only the second line of the block, from '1
    // le soir' to '2 le soir'.
    return { input: { id, medicationBlocks: [{ line1: 'Tisane de thym', line2: '2 le soir' }] }, read };
  },
  async 'update-text'({ ask }, patientId) {
    const { id } = await ask('add-text', { patientId, text: 'Repos' });
    // Texts are looked up by their id, whereas memos are taken by position.
    const read = async () => (await ask('get-patient-aggregate-history', { patientId })).texts[id];
    return { input: { id, text: 'Repos au lit' }, read };
  },
  async 'update-analyses'({ ask }, patientId) {
    // Takes the first two codes of the official list: the record starts with one, and the edit
    // sends both. The list must therefore hold at least two.
    const [one, two] = (await ask('get-cns-codes-official-analyses')).map(({ id }) => ({ cnsCodeId: id }));
    const { id } = await ask('add-analyses', { patientId, analysesBlocks: [one!] });
    const read = async () =>
      groupLabRequests((await ask('get-patient-aggregate-history', { patientId })).analysesList)[0];
    return { input: { id, analysesBlocks: [one!, two!] }, read };
  },
  async 'update-prescription-template-text'({ ask }) {
    // The answer is the id itself, not an object that holds one as with memos and texts.
    const id = await ask('add-prescription-template-text', { name: 'Repos', text: 'Repos' });
    // The base is the whole answer of this call; no single template is picked out of it.
    const read = () => ask('get-prescription-template-text');
    return { input: { id, name: 'Repos', text: 'Repos au lit' }, read };
  },
  async 'update-prescription-template-medicaments'({ ask }) {
    const blocks = [{ line1: 'Tisane de thym', line2: '1 le soir' }];
    const id = await ask('add-prescription-template-medicaments', { name: 'Sommeil', blocks });
    const read = () => ask('get-prescription-template-medicaments');
    return {
      input: { id, name: 'Sommeil', blocks: [{ line1: 'Tisane de thym', line2: '2 le soir' }] },
      read,
    };
  },
  async 'update-prescription-template-analyses'({ ask }) {
    const [one, two] = (await ask('get-cns-codes-official-analyses')).map(({ id }) => ({ cnsCodeId: id }));
    const id = await ask('add-prescription-template-analyses', { name: 'Bilan', blocks: [one!] });
    const read = () => ask('get-prescription-template-analyses');
    return { input: { id, name: 'Bilan', blocks: [one!, two!] }, read };
  },
  async 'update-consultation-data-template'({ ask }) {
    // A type counts as active unless its flag is exactly 0, so a missing flag passes. Types for
    // health parameters and ICD-10 are left out, as the template below is plain text.
    const [type] = (await ask('get-consultation-data-types')).filter(
      (each) => each.is_active !== 0 && !each.is_health_parameters && !each.is_icd10,
    );
    const template = { consultation_data_type_id: type!.id, name: 'Rhume', text: 'Nez qui coule' };
    const id = await ask('add-consultation-data-template', template);
    const read = async () => (await ask('get-consultation-data-templates'))[0];
    // The later `text` replaces the template's own, while the type and the name are sent
    // unchanged.
    return { input: { id, ...template, text: 'Nez bouché' }, read };
  },
  async 'set-email-account-signature'({ db, ask }) {
    const account = { email: 'a@cabinet.lu', provider: 'imap', imap_host: 'localhost' };
    // The account is written straight into the table, without an operation.
    const id = insert(db, 'email_accounts', account);
    const read = async () => {
      const { signature } = (await ask('get-email-accounts'))[0]!;
      // The base is an object with the signature alone, so the account's other fields take no part
      // in the comparison.
      return { signature };
    };
    return { input: { id, signature: 'Dr Weber' }, read };
  },
  async 'set-invoice-email-settings'({ ask }) {
    const read = () => ask('get-invoice-email-settings');
    const { templates } = await read();
    // Only the subject of the invoice's template changes; the other templates go back as they were
    // read.
    const invoice = { ...templates.invoice, subject: 'Votre facture' };
    return { input: { senderAccountId: null, templates: { ...templates, invoice } }, read };
  },
  async 'update-agenda-person'({ ask }) {
    await openAgenda(ask);
    const { id } = await ask('add-agenda-person', { name: 'Salle 1' });
    const read = async () => (await ask('agenda-persons')).find((person) => person.id === id);
    return { input: { id, name: 'Salle 2' }, read };
  },
  'update-agenda-reason': editReason,
  'update-doctor-reason': editReason,
  'update-doctor-reason-persons': editReason,
  async 'update-cns-code'({ ask }) {
    const code = { code: 'ZZ1', desc: 'Certificat', coefficient: '10,00' };
    await ask('add-cns-codes', code);
    // The code itself identifies the record, both here and in the input, so the edit keeps 'ZZ1'
    // and changes the description.
    const read = async () => (await ask('get-cns-codes')).find((each) => each.code === 'ZZ1');
    return { input: { ...code, desc: 'Certificat privé' }, read };
  },
  async 'update-cns-codes-templates'({ ask }) {
    await ask('add-cns-codes-templates', { name: 'Suivi', codes: '[]' });
    // The answer to the add isn't used, so the new template is taken as the last of the list, and
    // its id comes from a first read.
    const read = async () => (await ask('get-cns-codes-templates')).at(-1);
    // `codes` is JSON as text: an empty list becomes one with the code C1.
    return { input: { id: (await read())!.id, name: 'Suivi', codes: '[{"code":"C1"}]' }, read };
  },
  async 'update-cns-index'({ ask }) {
    // Nothing is added here: the practice must already have an index, whose nomenclature names the
    // record to edit.
    const read = async () => (await ask('get-cns-indexes'))[0];
    const history = [{ valid_from: '2000-01-01', cns_index: '4,5' }];
    return { input: { nomenclature: (await read())!.nomenclature, history }, read };
  },
  async 'update-custom-invoice-recipient'({ ask }) {
    const { id } = await ask('create-custom-invoice-recipient', { name: 'Maison médicale', address: 'Esch' });
    const read = async () => (await ask('get-custom-invoice-recipients'))[0];
    return { input: { id, name: 'Maison médicale', address: 'Diekirch' }, read };
  },
  async 'update-custom-invoice'({ ask }) {
    const recipient = await ask('create-custom-invoice-recipient', {
      name: 'Maison médicale',
      address: 'Esch',
    });
    const invoice = {
      recipient_id: recipient.id,
      issue_date: '2026-03-02',
      intro_text: 'Gardes',
      quantity_header: 'Heures',
      unit_price_header: 'Prix',
      items: [{ date: '2026-03-01', quantity: 8, unitPrice: 50 }],
    };
    const { id } = await ask('create-custom-invoice', invoice);
    const read = async () => (await ask('get-custom-invoices'))[0];
    // The whole invoice is sent again, and only the later `intro_text` differs from what was
    // created.
    return { input: { id, ...invoice, intro_text: 'Gardes de mars' }, read };
  },
  ...Object.fromEntries(
    (Object.keys(documentKinds) as DocumentKind[]).map((kind) => {
      // The stem gives the names of the operations that add, read and update a kind, so each
      // document kind gets its entry here without being listed by hand.
      const { stem } = recordKinds[kind];
      const body = sampleBodies('2026-03-02')[kind];
      const edit = async ({ ask }: TestDoctor, patientId: number) => {
        const added = await ask(`add-${stem}-by-patient-id`, { patientId, ...body });
        const id = added.lastInsertRowId;
        // False when the body has no `data` object; the input then keeps the body as it is, and
        // the new `createdAt` is the only change. Otherwise a copy of `data` with other remarks
        // replaces the sample's, which itself stays untouched.
        const data = 'data' in body && isObject(body.data) && { ...body.data, remarques: 'Revu' };
        return {
          input: { id, ...body, createdAt: '2026-03-04 10:00:00', ...(data && { data }) },
          read: () => ask(`get-${stem}`, { id }),
        };
      };
      return [`update-${stem}`, edit];
    }),
  ),
  // The test's patient is himself the record here, so nothing needs to be added.
  async 'update-patient'({ ask }, id) {
    return { input: { id, phone: '621 123 456' }, read: () => ask('get-patient', { id }) };
  },
  async 'set-patient-payer-organizations'({ ask }, id) {
    const { id: organization } = await ask('add-payer-organization', { name: 'Ville' });
    const read = () => ask('get-patient-payer-organizations', { id });
    return { input: { id, organizationIds: [organization] }, read };
  },
  async 'update-payer-organization'({ ask }, id) {
    const { id: organization } = await ask('add-payer-organization', { name: 'Ville' });
    // The organization is read through the patient, so it must be assigned to him before `read`
    // can find it.
    await ask('set-patient-payer-organizations', { id, organizationIds: [organization] });
    const read = async () => (await ask('get-patient-payer-organizations', { id }))[0];
    return { input: { id: organization, name: 'Ville d’Esch' }, read };
  },
  async 'update-file'(doctor, patientId) {
    const { fileId, files } = await addFile(doctor, patientId);
    return {
      input: { fileId, description: 'À revoir' },
      // The base is what `fileDetailsOf` makes of the patient's only file, not the file as the
      // history lists it.
      read: async () => fileDetailsOf((await files())[0]!),
    };
  },
  async 'set-file-content'(doctor, patientId) {
    const { fileId } = await addFile(doctor, patientId);
    const read = async () => {
      const { content } = await doctor.ask('get-file', { fileId });
      // The content alone is the base, taken out of a larger answer.
      return { content };
    };
    return { input: { fileId, content: 'Glucose 95' }, read };
  },
  async 'update-perio-exam'({ ask }, patientId) {
    const { lastInsertRowId: id } = await ask('add-perio-exam', { patientId });
    const read = async () => (await ask('get-perio-exams', { patientId }))[0];
    return { input: { id, patientId, examType: 'bpe' }, read };
  },
};

/** `files` reads the patient's files as his record shows them. */
async function addFile(doctor: TestDoctor, patient: number) {
  const parts = [{ name: 'lettre.txt', bytes: Buffer.from('Lettre') }] as const;
  const fileId = await storeDocument(doctor, { source: 'upload', parts, patient });
  const files = async () => (await doctor.ask('get-patient-aggregate-history', { patientId: patient })).files;
  return { fileId, files };
}

/**
 * Returns the id of the new row, which the test hands to each entry. The uuid is marked with
 * `sql`, so that the database works it out instead of storing the words.
 */
const addPatient = ({ db }: TestDoctor) =>
  insert(db, 'patients', {
    uuid: sql`make_uuid()`,
    matricule: '1893120105732',
    title: '',
    name: 'Jean',
    surname: 'Muller',
    address: '',
  });

/** The service answers these; `manage.test.ts` tries them. */
const online = ['update-practice-reason'];

// Fails both ways: when an operation with `stored` has no entry, and when an entry's operation has
// none. A name that stands in both the table and `online` counts twice and fails as well. Sorting
// makes the order irrelevant.
test('each edit with a stored record is tried here', () => {
  const all = Object.entries(operations as Operations).filter(([, { stored }]) => stored);
  expect([...Object.keys(edits), ...online].sort()).toEqual(all.map(([name]) => name).sort());
});

test.each(Object.entries(edits))(
  '%s takes the record as its screen has read it, and refuses it once it has changed',
  async (name, prepare) => {
    const doctor = testPractice();
    const { input, read } = await prepare(doctor, addPatient(doctor));
    // The names come from the table as plain strings, which the typed `ask` wouldn't accept.
    const ask = doctor.ask as (name: string, input: object) => Promise<unknown>;
    const base = await read();
    // A `read` that finds nothing gives undefined, and the edit would then run without a base and
    // prove nothing.
    expect(base).toBeInstanceOf(Object);
    await ask(name, { ...input, base });
    const present = await read();
    // If the edit changed nothing that `read` shows, the old base would still match and the next
    // call couldn't be refused.
    expect(present).not.toEqual(base);
    // The same base a second time is out of date. The refusal brings the present record along, in
    // the very form in which `read` returns it.
    await expect(ask(name, { ...input, base })).rejects.toMatchObject({
      code: 'changed_meanwhile',
      detail: { present },
    });
    // A refused edit must leave the record as it was.
    expect(await read()).toEqual(present);
    // Another program that knows nothing of it.
    await ask(name, input);
  },
);
