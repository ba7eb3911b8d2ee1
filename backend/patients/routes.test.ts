/*
 * Runs the patient API end to end: a test server is started and a table of HTTP calls goes to the
 * first doctor's port with his token, then status and JSON are compared. The calls run against one
 * practice and build on each other. The first rows create cards 1 and 2, and later rows relate,
 * edit, pin, delete and restore them. A row that is moved, added or removed can therefore change
 * what the rows after it should answer.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startTestServer } from '../server/testing.ts';
import { jean } from './testing.ts';

test('other programs reach the patients of a doctor by their addresses', async () => {
  const practice = await startTestServer();
  // Registered before the first request, so the server stops even when an expectation fails
  // halfway through the table.
  onTestFinished(() => practice.stop());
  const [{ port, token }] = practice.doctors;
  // Splits "GET patients/2" at its space into method and path, so a call must not contain a second
  // space.
  const ask = async (call: string, body?: unknown) => {
    const [method, path] = call.split(' ');
    // Without a body, `JSON.stringify(undefined)` is itself undefined: the request goes out with
    // neither body nor content type.
    const answer = await fetch(`http://127.0.0.1:${port}/api/${path}`, {
      method,
      headers: { authorization: token, ...(body !== undefined && { 'content-type': 'application/json' }) },
      body: JSON.stringify(body),
    });
    // An answer that isn't JSON, an empty one for instance, becomes null. A null in the table
    // therefore stands for that or for a JSON null.
    return [answer.status, await answer.json().catch(() => null)];
  };
  // Shares Jean's surname, so a search for "mull" finds both cards. No birth date is stored for
  // her: 1990-01-01 comes from the first eight digits of the number.
  const ana = { ...jean, name: 'Ana', matricule: '1990010112385', additionalInsurance: 'DKV' };
  const contact = { name: 'Paul Kirsch', email: 'paul@kirsch.example' };
  // Sent for card 2 and read back from card 1, where the same relation appears as "ward".
  const ofJean = { relatedPatientId: 1, relationType: 'guardian' };
  const unknown = { ...ofJean, relationType: 'friend' };
  // The number as a JSON number and the flag as null: a sync must still find card 2 with them, but
  // not once the first name differs.
  const asRead = { ...ana, matricule: 1990010112385, noMatricule: null };

  // Objects need to match only in the keys given here, while arrays must also have the same
  // length, so `[]` means no entries. In the PUT rows an undefined `additionalInsurance` is
  // dropped from the JSON and "DKV" stays; an empty string clears it to null.
  const cases: [call: string, body: unknown, status: number, answer: unknown][] = [
    ['POST patients', jean, 201, 1],
    ['POST patients', jean, 201, { error: 'exists', conflicts: [{ patientId: 1 }] }],
    ['POST patients', ana, 201, 2],
    ['GET patients', undefined, 200, [{ id: 2, prescriptionsCount: 0 }, { id: 1 }]],
    ['GET patients/search?q=mull&limit=1&limit=30', undefined, 200, [{ id: 2 }]],
    ['GET patients/search?q=mull&limit=many', undefined, 200, [{ id: 2 }, { id: 1 }]],
    ['GET patients/search', undefined, 200, []],
    ['POST patients/by-ids', { ids: [1, '1', 0, null, 'x'] }, 200, [{ id: 1 }]],
    ['POST patients/by-ids', {}, 200, []],
    ['GET patients/by-matricule/1990010112385', undefined, 200, { id: 2 }],
    ['GET patients/by-matricule/1990010112393', undefined, 200, { id: null }],
    ['GET patients/2', undefined, 200, { id: 2, surname: 'Müller', house_number: '12' }],
    ['GET patients/2', undefined, 200, { birth_date: '1990-01-01', stored: { birth_date: null } }],
    ['GET patients/9', undefined, 200, null],

    ['POST patients/contacts', contact, 201, { id: 1, ...contact }],
    ['POST patients/contacts', { name: 'Paul' }, 201, null],
    ['GET patients/contacts/search?q=kirsch', undefined, 200, [{ id: 1 }]],
    ['POST patients/2/contact-relations', { contactId: '1', relationType: 'other' }, 200, { created: true }],
    ['POST patients/1/contact-relations', { contactId: 1, relationType: 'friend' }, 200, { created: false }],
    ['POST patients/1/contact-relations', { contactId: 9, relationType: 'other' }, 200, { created: false }],
    ['POST patients/2/relations/preview', { relations: [ofJean] }, 200, []],
    [
      'PUT patients/2/relations',
      { relations: [unknown, ofJean], base: 'none' },
      200,
      { success: true, added: 0 },
    ],
    ['GET patients/1/relations', undefined, 200, [{ relatedPatientId: 2, relationType: 'ward' }]],
    ['GET patients/2/payer-organizations', undefined, 200, []],
    ['PUT patients/2/payer-organizations', { organizationIds: [] }, 200, { success: true }],

    ['PUT patients/2', { ...ana, additionalInsurance: undefined, city: 'Wiltz' }, 200, { changes: 1 }],
    ['GET patients/2', undefined, 200, { city: 'Wiltz', additional_insurance: 'DKV' }],
    ['PUT patients/2', { ...ana, additionalInsurance: '' }, 200, { changes: 1 }],
    ['GET patients/2', undefined, 200, { additional_insurance: null }],
    ['POST patients/sync', [ana], 200, null],
    ['POST patients/sync', { ...asRead, surname: 'Anen' }, 200, { id: 2, surname: 'Anen' }],
    ['POST patients/sync', { ...asRead, name: 'Lena' }, 200, null],

    ['POST pinned-patients/2', undefined, 200, null],
    ['GET pinned-patients', undefined, 200, [{ patient_id: 2, patient_name: 'Ana' }]],
    ['DELETE pinned-patients/2', undefined, 200, null],
    ['DELETE pinned-patients', undefined, 200, null],
    ['GET patients/2/invoices-count', undefined, 200, { count: 0 }],
    ['GET patients/2/usage', undefined, 200, { invoices: 0, fixedDataSeenBy: [] }],
    ['GET patients/2/usage-details/files', undefined, 200, []],
    ['DELETE patients/2?force=perhaps', undefined, 200, { deleted: true }],
    ['GET patients/deleted', undefined, 200, [{ id: 2 }]],
    ['POST patients/2/restore', {}, 200, { success: true }],
    ['GET patients/deleted', undefined, 200, []],
  ];
  // One call at a time, since running them together would lose the order that the ids and answers
  // depend on.
  for (const [call, body, status, answer] of cases) {
    // `call` stands on both sides only so that a failure shows which row it was.
    expect({ call, answer: await ask(call, body) }).toMatchObject({ call, answer: [status, answer] });
  }
});
