import { addDays, localDay } from '#shared/dates.ts';
import { type DemoPractice, Dice } from '../core/data/demo-practice.ts';
import { sql } from '../core/database.ts';
import { demoMedicines } from '../reference/reference.ts';
import { insertMedicationsList, pairIdsOf } from './medication-lists.ts';
import { saveTemplate } from './templates.ts';
import { insertText } from './texts.ts';

/** Sample data, not medical advice. A medicine is found in the drug list by the start of its name. */
const treatments = {
  Hypertension: [
    ['Amlodipine 5', '1 comprimé le matin, pendant 3 mois'],
    ['Atorvastatine 20', '1 comprimé le soir, pendant 3 mois'],
  ],
  Angine: [
    ['Amoxicilline 1 g', '1 comprimé matin et soir, pendant 6 jours'],
    ['Paracétamol 1 g', '1 comprimé si douleur, au plus 3 par jour'],
  ],
  Lombalgie: [
    ['Ibuprofène 400', '1 comprimé aux repas, 3 fois par jour, pendant 5 jours'],
    ['Pantoprazole 40', '1 comprimé le matin, pendant 5 jours'],
  ],
} as const;

/** Templates, and prescriptions for the adults with the fullest records: one of them last month's, to be renewed. */
export function* seedDemo({ doctors }: DemoPractice): Iterable<number> {
  const dice = new Dice(18);
  for (const here of doctors) {
    const line = demoMedicines(here);
    const blocksOf = (name: keyof typeof treatments) =>
      treatments[name].map(([start, line2]) => line(start, line2));
    const adults = here.db.all<{ id: number; age: number }>`
      SELECT id, (julianday('now') - julianday(birth_date)) / 365.25 AS age FROM patients WHERE age >= 18
      ORDER BY (SELECT count(*) FROM consultation_data WHERE patient_id = patients.id) DESC, id LIMIT 20`;
    const ago = (days: number) => ({
      created_at: `${addDays(localDay(), -days)} 10:20:00`,
      isImport: true,
    });
    const stockings = 'Bas de contention, classe 2\nUne paire, à renouveler une fois';
    here.db.transaction(() => {
      for (const name of ['Hypertension', 'Angine', 'Lombalgie'] as const)
        saveTemplate(here, 'medicaments', { name }, () => ({ itemIds: pairIdsOf(here, blocksOf(name)) }));
      saveTemplate(here, 'text', { name: 'Bas de contention' }, () => ({
        columns: sql`, text = ${stockings}`,
      }));
      for (const { id, age } of adults) {
        const acute = blocksOf(dice.oneOf(['Angine', 'Lombalgie'] as const));
        insertMedicationsList(here, id, { medicationBlocks: acute, ...ago(dice.between(130, 300)) });
        if (age < 55) continue;
        insertText(here, id, { text: stockings, ...ago(dice.between(60, 120)) });
        insertMedicationsList(here, id, {
          medicationBlocks: blocksOf('Hypertension'),
          ...ago(dice.between(28, 35)),
        });
      }
    });
  }
  yield 1;
}
