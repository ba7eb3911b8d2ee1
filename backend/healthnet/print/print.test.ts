/*
 * Runs the printing operations on a practice with one billed memo and checks the text of the memo,
 * the court request, the title and the report. Later steps build on earlier ones: the report saved
 * first is the base of the two edits, and the memo is looked up among the patient's documents at
 * the end.
 */
import { expect, test } from 'vitest';
import { findPatientDocument, listPatientDocuments } from '../../record/record.ts';
import { exchangePractice } from '../testing-exchange.ts';

test('a course is printed from its title to the request to the court', async () => {
  const { ask, billed, ...here } = await exchangePractice();
  here.db.run`UPDATE doctors SET bank_accounts = '[{"id":1,"is_cns":1,"details":"LU00 1234"}]'`;
  const { id, number, ordonnanceId } = await billed(1, [8]);
  // Tags and runs of white space become single spaces, so the expected texts don't depend on the
  // markup.
  const textOf = ({ html }: { html: string }) => html.replace(/<[^>]*>|\s+/g, ' ').replace(/ +/g, ' ');
  const memo = textOf(await ask('get-printed-healthnet-memo', { id }));
  // The 50,00 is split into 44,00 and 6,00, and the court paper below claims the 6,00.
  for (const part of ['ZD11 Bilan diététique initial Cabinet 50,00 44,00 6,00', 'LU00 1234', 'tiers payant'])
    expect(memo).toContain(part);
  const court = textOf(await ask('get-printed-healthnet-memo', { id, paper: 'tribunal' }));
  expect(court).toContain(`6,00 € (six euros) pour le mémoire d'honoraire N° ${number}`);
  const title = textOf(await ask('get-printed-healthnet-decision', { id: ordonnanceId! }));
  expect(title).toMatch(/TITRE|Titre de prise en charge.*DIE202601010001/s);
  const values = { obj: '<b>Bouger</b>' };
  await ask('save-healthnet-report', { id: ordonnanceId!, kind: 'rap1', values });
  const report = await ask('get-printed-healthnet-report', { id: ordonnanceId!, kind: 'rap1' });
  expect(report.html).not.toContain('<b>Bouger');
  expect(textOf(report)).toContain('MULLER Élise, rue Haute');
  // Two people fill in one report.
  const edit = { id: ordonnanceId!, kind: 'rap1' as const, base: { values: { obj: '<b>Bouger</b>' } } };
  // Both edits start from the same base, which has neither poids nor taille. The second must not
  // wipe out the poids that the first one saved.
  await ask('save-healthnet-report', { ...edit, values: { poids: '80' } });
  const { reports } = await ask('save-healthnet-report', { ...edit, values: { taille: '175' } });
  expect(reports.rap1).toEqual({ ...values, poids: '80', taille: '175' });

  expect(listPatientDocuments(here, 1).map(({ kind }) => kind)).toContain('cnsMemo');
  const found = findPatientDocument(here, { patientId: 1, kind: 'cnsMemo', documentId: id });
  expect(found?.title).toBe(`Mémoire d'honoraires N° ${number}`);
});
