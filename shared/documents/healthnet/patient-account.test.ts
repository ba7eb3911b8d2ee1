/*
 * Checks the line that `patientAccount` makes of a practice's bank text and its stored accounts. A
 * request to pay is cut off the front of the text, its lines are joined with commas, and the
 * accounts count only if no text is left.
 */
import { expect, test } from 'vitest';
import { patientAccount } from './patient-account.ts';

/**
 * Where both are stored, LU07 wins although LU34 comes first, because its id is above 100.
 */
const forCns = { id: 1, is_cns: 1, details: 'LU34' };
const forPatients = { id: 101, details: 'LU07' };

test.each<[string | null, object[], string]>([
  ['<p>À virer sur le compte LU23</p>', [forCns], 'LU23'],
  ['<p>À virer sur le compte :</p><p></p><p>LU23</p>', [], 'LU23'],
  ['<p>Prière de régler endéans les 10 jours sur un de nos comptes :</p><p>LU23</p>', [], 'LU23'],
  ['À virer sur mon compte LU23 (compte courant)', [], 'LU23 (compte courant)'],
  ['LU23 à virer au compte BCEE', [], 'LU23 à virer au compte BCEE'],
  [
    '<p><b>CCPL LU23</b></p><p><br></p><p>du {date}, {matricule}</p>',
    [],
    'CCPL LU23, du 05/03/2026, 1985031512345',
  ],
  ['CCPL LU23,\nBIL LU66', [], 'CCPL LU23, BIL LU66'],
  ['<p></p>', [forCns, forPatients], 'LU07'],
  [null, [forCns, { id: 101 }], 'LU34'],
  [null, [{ id: 1, is_cns: 1 }], ''],
])('a patient of whom %s and %j say where to pay reads %s', (bank_details, accounts, expected) => {
  const doctor = { bank_details, bank_accounts: JSON.stringify(accounts) };
  expect(patientAccount(doctor, { matricule: 1985031512345, date: '05/03/2026' })).toBe(expected);
});
