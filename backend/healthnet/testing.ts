/*
 * Builds the starting point for tests of dietitian billing: a practice whose doctors are
 * dietitians, a prescription as input, and a course with a title. A test makes the practice first
 * and hands its `ask` to `authorisedCourse`, which creates an empty record and then fills it under
 * the returned id. Dates count from today, so the title stays valid whenever the tests run.
 */
import type { Desktop } from '#desktop/desktop.ts';
import { addDays, localDay } from '#shared/dates.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { billingPractice } from '../billing/testing.ts';
import type { Database } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';

/** A practice with a dietitian, each of whose acts costs 50 €. */
export function dietitianPractice() {
  const practice = billingPractice();
  // Only `secure` exists at run time, despite the cast. Code under test that reaches for another
  // member gets undefined.
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  makeDietitian(practice.db);
  return practice;
}

/**
 * The first update has no WHERE, so it turns every doctor in the database into a dietitian.
 */
export const makeDietitian = (db: Database): void =>
  db.script(`
    UPDATE doctors SET specialty_v2_text = 'Diététicien', code_prestataire = '39000012';
    DELETE FROM cns_index_history WHERE nomenclature = 39;
    UPDATE cns_indexes SET cns_index = '50,00' WHERE nomenclature = 39;
  `);

/** A prescription of five days ago, as it is typed. */
export const typedOrdonnance = {
  date: addDays(localDay(), -5),
  prescriberCode: '90 0000-34',
  prescriberName: 'Dr Weber',
  prescriberAddress: 'rue Haute, Luxembourg',
  type: 'TI',
  pathologies: ['EX1'],
  actes: [
    { code: 'ZD11', count: 1 },
    { code: 'ZD12', count: 1 },
    { code: 'ZD13', count: 4 },
  ],
} as const;

/** Creates a course with a title that the patient brought along. */
export async function authorisedCourse(
  { ask }: Pick<ReturnType<typeof dietitianPractice>, 'ask'>,
  patientId = 1,
  date: string = typedOrdonnance.date,
): Promise<OrdonnanceRecord> {
  const { id } = await ask('create-healthnet-ordonnance', { patientId });
  // The spreads copy the readonly arrays of `typedOrdonnance` into mutable ones. `validTo` counts
  // from today, not from `date`: the default title runs from 5 days ago to 300 days ahead.
  return ask('save-healthnet-titre', {
    ...typedOrdonnance,
    pathologies: [...typedOrdonnance.pathologies],
    actes: [...typedOrdonnance.actes],
    id,
    date,
    titre: 'DIE 20260101 0001',
    titreBy: 'patient',
    validFrom: date,
    validTo: addDays(localDay(), 300),
    taux: 88,
  });
}
